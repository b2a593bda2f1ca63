import assert from 'node:assert/strict';
import test from 'node:test';
import { utils, write } from '@e965/xlsx';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
const payment_account_id = accounts.find((each) => each.account_name === 'Business Checking')!.id;

const log = async (trip: object) => (await books.post('/api/mileage', trip)).body.mileage;

test('a trip is worth the rate of its own year, and is replaced as a whole', async () => {
  const trip = await log({
    trip_date: '2024-12-30',
    distance: 12.5,
    is_round_trip: true,
    customer_id,
    purpose: 'Site',
  });
  const { id, distance, irs_rate, deductible_amount, category, distance_unit } = trip;
  assert.deepEqual(
    [Number(distance), irs_rate, deductible_amount, category, distance_unit],
    [25, '0.6700', '16.75', 'business', 'miles'],
  );
  const personal = await log({ trip_date: '2022-08-01', distance: '10', category: 'personal' });
  assert.deepEqual([personal.irs_rate, personal.deductible_amount], ['0.6250', '6.25']);

  const day = '/api/mileage?start_date=2024-12-30&end_date=2024-12-30';
  const { logs, summary } = (await books.get(day)).body;
  assert.deepEqual([logs.length, logs[0].customer_name, summary.total_miles], [1, 'Harbour Hotel', 25]);
  const all = (await books.get('/api/mileage?page=2&limit=10')).body;
  assert.deepEqual([all.logs.length, all.summary.total_miles, all.summary.business_miles], [0, 35, 25]);

  const changed = (await books.put(`/api/mileage/${id}`, { distance: 10, updated_at: trip.updated_at })).body.mileage;
  assert.deepEqual(
    [changed.trip_date, changed.deductible_amount, changed.purpose, changed.customer_id, changed.is_round_trip],
    ['2024-12-30', '6.70', null, null, false],
  );
  await expectRefusal(
    books.put(`/api/mileage/${id}`, { distance: 1, updated_at: trip.updated_at }),
    409,
    /Somebody else/,
  );
  for (const bad of [{ distance: 0 }, { distance: -5 }, { distance: 'far' }, { trip_date: '', distance: 5 }])
    await expectRefusal(
      books.post('/api/mileage', { trip_date: '2026-01-05', ...bad }),
      400,
      /date and distance are required/,
    );

  const stranger = await owner.createCompany();
  const elsewhere = { trip_date: '2026-01-05', distance: 1, customer_id };
  await expectRefusal(stranger.post('/api/mileage', elsewhere), 404, 'Customer not found');
  await expectRefusal(stranger.delete(`/api/mileage/${id}`), 404, 'Mileage log not found');

  const { by_category, monthly_business, irs_rate: rate } = (await books.get('/api/mileage/summary?year=2024')).body;
  assert.deepEqual(
    [by_category.length, by_category[0].total_miles, monthly_business[0].month, rate],
    [1, 10, 12, 0.67],
  );
  assert.deepEqual((await books.get('/api/mileage/summary?year=2001')).body.by_category, []);
  for (const each of [id, personal.id]) assert.equal((await books.delete(`/api/mileage/${each}`)).status, 200);
});

test('the expense of a trip is recorded once, for as long as its entry stands', async () => {
  const { id } = await log({ trip_date: '2026-03-02', distance: 100, end_location: 'Harbour Hotel' });
  const path = `/api/mileage/${id}/create-expense`;
  await expectRefusal(books.post(path, {}), 400, /Choose the account/);
  const payment = { payment_account_id, payment_date: '2026-03-05' };
  const answers = await Promise.all([books.post(path, payment), books.post(path, payment)]);
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [200, 400]);
  const expense = answers.find((answer) => answer.status === 200)!.body;
  assert.equal(expense.description, 'Mileage:  to Harbour Hotel (100 miles) - Business travel');
  assert.deepEqual(await readBalances(books.companyId), { 'Business Checking': -72.5, Travel: 72.5 });

  const isRecorded = async () => (await books.get('/api/mileage')).body.logs[0].expense_created;
  assert.equal(await isRecorded(), true);
  await books.post(`/api/transactions/${expense.id}/void`, {});
  assert.equal(await isRecorded(), false);
  const again = (await books.post(path, payment)).body;
  await books.delete(`/api/transactions/${again.id}`);
  assert.equal(await isRecorded(), false);
  assert.deepEqual(await readBalances(books.companyId), {});
  await books.delete(`/api/mileage/${id}`);
});

async function preview(name: string, content: BlobPart) {
  const form = new FormData();
  form.append('file', new Blob([content]), name);
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  const answer = await fetch(`${server.url}/api/mileage/import/preview`, { method: 'POST', headers, body: form });
  return { status: answer.status, body: (await answer.json()) as any };
}

test('trips of a file are stored once, whoever imports them at the same time', async () => {
  const lines = [
    'Mileage log of Harbour Ltd',
    'Trip Date,Start,End,Distance,Purpose,Vehicle,Type,Deduction',
    '1/15/2026 9:30 AM,Office,Bank,"1,012.5 mi",Deposit,Van,Business,',
    '1/16/26,Office,Site,"10,0 km",Visit,Van,Personal,7.00',
    '1/16/26,Office,Site,10,Visit,Van,Personal,7.00',
    '1/17/2026,Office,Site,10,Other visit,Van,Business,$6.70',
    '1/18/2026,Office,Site,,No distance,Van,Business,',
    '2026-01-14T08:15:00Z,Office,Post,3,Letters,Van,Business,',
    'Total,,,1042.5,,,,',
  ];
  const { trips } = (await preview('TRIPS.CSV', `\uFEFF${lines.join('\r\n')}`)).body;
  assert.deepEqual(
    trips.map((trip: any) => [trip.trip_date, trip.distance, trip.category, trip.file_deduction, trip.duplicate]),
    [
      ['2026-01-15', 1012.5, 'business', null, false],
      ['2026-01-16', 10, 'personal', 7, false],
      ['2026-01-16', 10, 'personal', 7, false],
      ['2026-01-17', 10, 'business', 6.7, false],
      ['2026-01-18', null, 'business', null, false],
      ['2026-01-14', 3, 'business', null, false],
    ],
  );
  const results = await Promise.all([1, 2].map(() => books.post('/api/mileage/import/commit', { trips })));
  const counts = results.map(({ body }) => [body.imported, body.duplicates, body.errors]);
  const errors = ['2026-01-18: missing date or distance'];
  assert.deepEqual(
    counts.toSorted((a, b) => a[0] - b[0]),
    [
      [0, 5, errors],
      [4, 1, errors],
    ],
  );
  const { logs } = (await books.get('/api/mileage')).body;
  assert.deepEqual(
    logs.map((trip: any) => [trip.trip_date, trip.irs_rate, trip.deductible_amount]),
    [
      ['2026-01-17', '0.6700', '6.70'],
      ['2026-01-16', '0.7250', '0.00'],
      ['2026-01-15', '0.7250', '734.06'],
      // 2.175 by the standard rate, which the rounded amount doesn't change.
      ['2026-01-14', '0.7250', '2.18'],
    ],
  );

  const sheet = utils.aoa_to_sheet(
    [
      ['Date', 'Miles', 'Purpose', 'Vehicle'],
      [new Date('2026-01-17T00:00Z'), 10, 'Other visit', 'Van'],
    ],
    { UTC: true },
  );
  const book = utils.book_new(sheet, 'Trips');
  for (const bookType of ['xlsx', 'xls'] as const) {
    const answer = await preview(`trips.${bookType}`, write(book, { type: 'buffer', bookType }));
    assert.deepEqual([answer.body.trips[0].trip_date, answer.body.trips[0].duplicate], ['2026-01-17', true]);
  }
  const refused = [
    [await preview('trips.txt', 'x'), 'Unsupported file type .txt. Upload the .csv or .xlsx QuickBooks exports.'],
    [
      await preview('trips.csv', 'Name\nAnna'),
      'No trips were found in this file. It needs a row of headings with a date and a distance.',
    ],
  ] as const;
  for (const [answer, error] of refused) assert.deepEqual(answer, { status: 400, body: { success: false, error } });
  await expectRefusal(books.post('/api/mileage/import/commit', { trips: [] }), 400, 'No trips to import');
});
