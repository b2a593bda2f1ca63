/*
 * Drives the time endpoints end to end over HTTP against a started test server, from hand-typed
 * entries and timers to invoices, projects and contractor access. One registered owner, one
 * company and two customers are set up once and shared, so what a test leaves behind is still
 * there for the next. That matters for the invoice test, which compares the whole list of the
 * hotel's unbilled entries and would fail if an earlier test left one open. SQL is used directly
 * only to insert matters and billing rates and to move the start of a timer back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { contractorRules } from '../contractors.ts';

const owner = await (await startTestServer()).register();
const books = await owner.createCompany();
const hotel = (await books.post('/api/customers', { customerName: 'Harbour Hotel' })).body.id;
const bakery = (await books.post('/api/customers', { customerName: 'Bakery' })).body.id;

/**
 * Later keys win, so a test overrides only what it is about; the rest is 1.5 hours for the hotel
 * on 5 March. The status is not checked here: a refused request shows up as a failure on the entry
 * that is missing.
 */
const record = async (fields: object): Promise<any> =>
  (await books.post('/api/time-entries', { entry_date: '2026-03-05', hours: 1.5, customer_id: hotel, ...fields })).body
    .timeEntry;
/**
 * Gives back the whole response, not just the body, because several tests expect a refusal and
 * look at its status.
 */
const bill = (time_entry_ids: number[], more: object = {}) =>
  books.post('/api/time-entries/create-invoice', {
    customer_id: hotel,
    time_entry_ids,
    invoice_date: '2026-03-31',
    ...more,
  });
/**
 * Without a comparator `sort` orders the ids as text, 10 before 9. Expected lists have to be
 * sorted the same way, as the invoice test does with its two ids.
 */
const unbilled = async () =>
  (await books.get(`/api/time-entries/unbilled/${hotel}`)).body.timeEntries.map(({ id }: any) => id).sort();

test('hours are between 0 and 24, and cost what the rate says', async () => {
  // Zero hours count as not filled in and get another sentence than -1. The expected status
  // follows from the sentence: those ending in "found" are 404, the others 400.
  for (const [fields, sentence] of [
    [{ hours: 0 }, 'Entry date and hours are required'],
    [{ hours: -1 }, 'Hours must be between 0 and 24'],
    [{ hours: 24.01 }, 'Hours must be between 0 and 24'],
    [{ customer_id: 999_999 }, 'Customer not found'],
    [{ matter_id: 999_999 }, 'Matter not found'],
  ] as const)
    await expectRefusal(
      books.post('/api/time-entries', { entry_date: '2026-03-05', hours: 1, ...fields }),
      sentence.endsWith('found') ? 404 : 400,
      sentence,
    );
  // 24 × 33.335 is exactly 800.04. Rounding the rate to cents first would give 800.16, so this
  // also shows that the rate keeps its third decimal.
  const entry = await record({ hours: 24, hourly_rate: '33.335' });
  assert.deepEqual([entry.total_amount, entry.hours, entry.billable], ['800.04', '24', true]);
  const path = `/api/time-entries/${entry.id}`;
  // In a change, an empty field means "leave the hours", so 0 is taken as a typed value and fails
  // the range check instead of the check for required fields.
  await expectRefusal(books.put(path, { hours: 0 }), 400, 'Hours must be between 0 and 24');
  // The body leaves out the customer and sends a rate of 0. Both end up null, and without a rate
  // there is no amount either.
  const { timeEntry } = (await books.put(path, { entry_date: '2026-03-05', hours: 2, hourly_rate: 0 })).body;
  // Sends the timestamp from before the first change, as a second browser window would, and must
  // be told that the entry has changed since.
  const late = await books.put(path, { hours: 3, updated_at: entry.updated_at });
  assert.deepEqual([late.status, late.body.changedMeanwhile], [409, true]);
  assert.deepEqual([timeEntry.total_amount, timeEntry.hourly_rate, timeEntry.customer_id], [null, null, null]);
  await books.delete(path);
  await expectRefusal(books.delete(path), 404, 'Time entry not found or already invoiced');
});

test("a matter names the customer, and the rate where none was typed: its own, else the timekeeper's of the day", async () => {
  const matter = async (number: string, rate: number | null) =>
    (
      await query<{ id: number }>(
        `INSERT INTO matters (company_id, customer_id, matter_number, matter_name, hourly_rate_override)
         VALUES ($1, $2, $3, 'Lease', $4) RETURNING id`,
        [books.companyId, bakery, number, rate],
      )
    ).rows[0]!.id;
  await query(
    `INSERT INTO billing_rates (company_id, user_id, role, hourly_rate, effective_from, effective_to)
     VALUES ($1, $2, 'Attorney', 200, '2026-01-01', '2026-03-05'), ($1, $2, 'Partner', 250, '2026-03-06', NULL)`,
    [books.companyId, books.userId],
  );
  const [plain, special] = [await matter('1', null), await matter('2', 90)];
  const rateOf = async (fields: object) => Number((await record(fields)).hourly_rate);
  // `record` sends the hotel as customer, yet the entry comes back with the bakery: the customer
  // of the matter wins over the one in the body.
  assert.equal((await record({ matter_id: plain })).customer_id, bakery);
  // Both ends of a rate's period count. 5 March is the last day of 200 and 6 March the first of
  // 250.
  assert.equal(await rateOf({ matter_id: plain }), 200);
  assert.equal(await rateOf({ matter_id: plain, entry_date: '2026-03-06' }), 250);
  // The matter's own 90 goes before the timekeeper's 200, which would also apply on that day.
  assert.equal(await rateOf({ matter_id: special }), 90);
  // A typed 0 is a rate, not a gap to fill from the matter, so the amount is 0.00 and neither
  // 135.00 nor null.
  assert.equal((await record({ matter_id: special, hourly_rate: 0 })).total_amount, '0.00');
});

/** A timer goes on while the test works, so its hours are known from below only. Each costs 100. */
function checkCounted({ hours, total_amount }: { hours: string; total_amount: string }, least: number): void {
  // The upper bound allows the test run itself up to an hour. The hours are passed as the message
  // so that a failure shows what was counted.
  assert.ok(Number(hours) >= least && Number(hours) < least + 1, hours);
  // Hours have at most four decimals, so times 100 they fit two without loss: 0.025 hours make
  // 2.50.
  assert.equal(total_amount, (Number(hours) * 100).toFixed(2));
}

test('each user has one timer, however often it is started', async () => {
  // Sent at the same moment, so that the requests compete for the one timer instead of finding it
  // already there.
  const starts = await Promise.all([1, 2, 3].map(() => books.post('/api/time-entries/timer/start', {})));
  const { entry } = starts.find(({ status }) => status === 200)!.body;
  assert.equal(entry.description, 'Timer entry');
  // The started timer's body has no `activeTimerId` and drops out of the list. The two refusals
  // must both name the timer that won.
  assert.deepEqual(
    starts.flatMap(({ body }) => body.activeTimerId ?? []),
    [entry.id, entry.id],
  );
  // Moves the start back instead of waiting: 90 / 3600 is 0.025 hours, the least that the stopped
  // timer may show.
  await query("UPDATE time_entries SET timer_start = timer_start - interval '90 seconds' WHERE id = $1", [entry.id]);
  const stop = () => books.put(`/api/time-entries/timer/${entry.id}/stop`, { hourly_rate: 100 });
  const { timeEntry } = (await stop()).body;
  checkCounted(timeEntry, 0.025);
  await expectRefusal(stop(), 404, 'Timer not found or already stopped');
  assert.deepEqual((await books.put('/api/time-entries/timer/stop-all')).body, {
    message: 'Stopped 0 active timer(s)',
    count: 0,
  });

  const project_id = (await books.post('/api/projects', { name: 'Kitchen' })).body.id;
  // The rate is given at the start this time, because stopping all timers takes no rate and must
  // price with the stored one.
  const begun = (await books.post('/api/time-entries/timer/start', { project_id, hourly_rate: 100 })).body.entry;
  await query("UPDATE time_entries SET timer_start = timer_start - interval '2 hours' WHERE id = $1", [begun.id]);
  assert.equal((await books.put('/api/time-entries/timer/stop-all')).body.count, 1);
  const stopped = (await books.get(`/api/time-entries/${begun.id}`)).body;
  assert.deepEqual([stopped.project_id, Number(stopped.hourly_rate)], [project_id, 100]);
  checkCounted(stopped, 2);
});

test('an invoice bills each entry as it says, once, and frees what is taken off it', async () => {
  const visit = await record({ hourly_rate: 150, description: '  Site visit ' });
  // Has no rate, which makes it the entry that an invoice has to ask about before billing it at
  // nothing.
  const gift = await record({ hours: 0.3333 });
  const others = await record({ customer_id: bakery });
  const internal = await record({ billable: false });
  // One unfit entry refuses the whole request. `visit` is billed further down, so it must come out
  // of both refusals still open.
  await expectRefusal(bill([visit.id, others.id]), 409, /another customer's/);
  await expectRefusal(bill([visit.id, internal.id]), 409, /not billable/);
  const asked = await bill([visit.id, gift.id]);
  assert.deepEqual([asked.status, asked.body.missingRates], [409, [gift.id]]);

  // Three equal requests at once: one may bill the entries, the others must see them as taken.
  // Otherwise the same hours would be invoiced twice.
  const answers = await Promise.all(
    [1, 2, 3].map(() => bill([visit.id, gift.id], { allow_missing_rates: true, notes: 'March' })),
  );
  assert.deepEqual(answers.map(({ status }) => status).sort(), [200, 409, 409]);
  const { invoice_id, invoice_number } = answers.find(({ status }) => status === 200)!.body;
  const path = `/api/invoices/${invoice_id}`;
  const invoice = (await books.get(path)).body;
  // Takes the invoice whether the answer wraps it in `invoice` or is the invoice itself.
  const { items, ...head } = invoice.invoice ?? invoice;
  assert.deepEqual([head.invoice_number, head.status, Number(head.total_amount)], [invoice_number, 'draft', 225]);
  // The visit costs 1.5 × 150 = 225 and the entry without a rate 0, which makes the total above.
  // The blanks around the typed description are gone, and an entry without one gets a standard
  // text.
  assert.deepEqual(
    items.map((line: any) => [line.description, Number(line.quantity), Number(line.amount), line.time_entry_id]),
    [
      ['03/05/2026 - Site visit', 1.5, 225, visit.id],
      ['03/05/2026 - Professional services', 0.3333, 0, gift.id],
    ],
  );
  assert.deepEqual(await unbilled(), []);
  await expectRefusal(books.delete(`/api/time-entries/${visit.id}`), 404, 'Time entry not found or already invoiced');

  // Saves the invoice with its first line only. The entry behind the dropped line must be open for
  // billing again while the other stays billed.
  const kept = await books.put(path, { items: items.slice(0, 1) });
  assert.equal(kept.status, 200, JSON.stringify(kept.body));
  assert.deepEqual(await unbilled(), [gift.id]);
  // Deleting the invoice frees the entry that was still on it, so both are back in the list.
  assert.equal((await books.delete(path)).status, 200);
  assert.deepEqual(await unbilled(), [visit.id, gift.id].sort());
});

test('hours are billed without the region that forms have to name, and the invoice asks for it when it is edited', async () => {
  const region = (await books.post('/api/tracking-dimensions', { label_singular: 'Region', is_required: true })).body;
  const billed = await bill([(await record({ hourly_rate: 50 })).id]);
  assert.equal(billed.status, 200, billed.body.error);
  const path = `/api/invoices/${billed.body.invoice_id}`;
  const missing = 'Required dimension(s) missing: Region';
  await expectRefusal(books.put(path, { notes: 'Thank you', tracking_assignments: [] }), 400, missing);
  await expectRefusal(books.post('/api/invoices', { customer_id: hotel, invoice_date: '2026-03-31' }), 400, missing);
  // The dimension applies to the whole company. Left required, it would refuse the invoices that
  // the next test creates.
  await books.patch(`/api/tracking-dimensions/${region.id}`, { is_required: false });
});

test('hours are marked as billed on an invoice of their own customer only', async () => {
  const entry = await record({});
  // Adds an id that no entry has. It must neither fail the request nor be counted, so at most one
  // entry is ever updated.
  const mark = (invoice_id: number) =>
    books.post('/api/time-entries/mark-invoiced', { time_entry_ids: [entry.id, 999_999], invoice_id });
  const invoiceFor = async (customer_id: number) =>
    (
      await books.post('/api/invoices', {
        customer_id,
        invoice_date: '2026-03-31',
        items: [{ description: 'Work', quantity: 1, unit_price: 5 }],
      })
    ).body.id;
  await expectRefusal(mark(999_999), 404, 'Invoice not found');
  // The bakery's invoice exists, so the request is answered, but the hotel's entry is passed over
  // and stays free for `own` below.
  assert.equal((await mark(await invoiceFor(bakery))).body.updated, 0);
  const own = await invoiceFor(hotel);
  assert.equal((await mark(own)).body.updated, 1);
  const found = (await books.get(`/api/time-entries?invoiced=true&invoice_id=${own}&limit=10`)).body;
  assert.deepEqual([found.timeEntries[0].id, found.pagination.totalCount], [entry.id, 1]);
});

test('projects sum up what was worked on them, and keep their hours when they are archived', async () => {
  await expectRefusal(books.post('/api/projects', {}), 400, 'Project name is required');
  const { id } = (await books.post('/api/projects', { name: 'Pier', code: 'P', customer_id: hotel, hourly_rate: 0 }))
    .body;
  // Two entries of 1.5 hours each: this one is billable and costs 15.00, the next is not billable
  // and has no rate. Hence 3 hours in all, 1.5 of them billable.
  await record({ project_id: id, hourly_rate: 10 });
  await record({ project_id: id, billable: false });
  // The project of the timer test is active as well. This one comes first because the list puts
  // the latest change on top.
  const [listed] = (await books.get('/api/projects?status=active')).body;
  assert.deepEqual(
    [listed.customer_name, Number(listed.total_hours), Number(listed.billable_hours), listed.entry_count],
    ['Harbour Hotel', 3, 1.5, 2],
  );
  assert.equal((await books.get(`/api/projects/${id}`)).body.unbilled_amount, '15.00');
  // A change without name and code keeps the name but empties the code.
  const changed = (await books.put(`/api/projects/${id}`, { description: 'New' })).body;
  assert.deepEqual([changed.name, changed.code], ['Pier', null]);
  await books.delete(`/api/projects/${id}`);
  assert.equal((await books.get('/api/projects?status=cancelled')).body[0].id, id);
  assert.equal((await books.get(`/api/projects/${id}/time-entries`)).body.length, 2);
});

test('contractors record their own hours and reach nothing of the books', async () => {
  const contractor = await books.addMember('contractor');
  const colleague = await record({});
  // Where they may do everything, which opens nothing here.
  const ownCompany = await contractor.createCompany();
  const own = (await contractor.post('/api/time-entries', { entry_date: '2026-03-05', hours: 1 })).body.timeEntry;
  assert.equal((await contractor.put(`/api/time-entries/${own.id}`, { hours: 2 })).status, 200);
  const refused = await Promise.all([
    contractor.delete(`/api/time-entries/${colleague.id}`),
    contractor.post('/api/time-entries/create-invoice', { customer_id: hotel, time_entry_ids: [colleague.id] }),
    contractor.post('/api/transactions', {}),
    contractor.get('/api/transactions'),
    contractor.post('/api/customers', { customerName: 'Mine' }),
    contractor.post('/api/projects', { name: 'Mine' }),
    contractor.get('/api/dashboard'),
    contractor.get('/api/customers'),
    contractor.get(`/api/customers/${hotel}`),
    contractor.get(`/api/customers/${hotel}/statement`),
    ownCompany.get(`/api/accounts?company_id=${books.companyId}`),
  ]);
  // Compares the whole list of statuses, so that a failure shows by its position which request got
  // through.
  assert.deepEqual(
    refused.map(({ status }) => status),
    refused.map(() => 403),
  );
  assert.equal((await contractor.get('/api/projects')).status, 200);
  // However they ask, they get names alone.
  for (const query of ['', '?brief=true', '?page=1']) {
    const { body } = await contractor.get(`/api/customers/summary${query}`);
    // Checks the exact keys in their order, so a column added to the summary for contractors fails
    // here.
    assert.deepEqual(Object.keys(body[0]), ['id', 'customer_name', 'is_active']);
  }
  // Each path in the contractor rules must be the path of a registered route. A route renamed
  // without its rule would otherwise leave the rule pointing at nothing.
  const { reads, writes } = contractorRules.reach!.contractor!;
  const known = areas.flatMap((area) => area.routes ?? []).map((route) => route.path);
  assert.deepEqual(
    [...reads, ...writes].filter((path) => !known.includes(path)),
    [],
  );
});
