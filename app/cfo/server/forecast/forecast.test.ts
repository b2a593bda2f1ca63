/*
 * Runs forecasts through the HTTP API of a test server and compares the closing balance of each
 * period with sums that can be done by hand. Each test opens a company of its own, fills it with
 * invoices, bills, payments, templates or adjustments, and then asks for a run. Dates count from
 * today, so a weekly forecast has its periods at days 0 to 6, 7 to 13 and so on. Only the snapshot
 * test goes to the database directly, because no route can make a snapshot older.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ForecastRun } from '../../common/forecast/forecast.ts';

/**
 * One server and one owner serve the whole file. The tests stay apart because newBooks gives each
 * of them a new company.
 */
const server = await startTestServer();
const owner = await server.register();
const today = todayLocal();
const inDays = (days: number) => addDays(today, days);

/**
 * Setup steps go through here, so that one that is refused stops the test at once and shows the
 * server's answer. Calls that are meant to fail are made without it.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

/**
 * A new company comes with its accounts, so they are looked up and not created. The helpers that
 * are returned share one customer, one vendor and these accounts.
 */
async function newBooks() {
  const books = await owner.createCompany();
  const accounts = (await books.get('/api/accounts')).body as {
    id: number;
    account_name: string;
    account_type: string;
  }[];
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const drawer = accounts.find((each) => each.account_name === 'Undeposited Funds')!.id;
  const [bank, income, rent] = [account('Bank'), account('Income'), account('Expense')];
  const book = (date: string, debit: number, credit: number, amount: number) =>
    done(
      books.post('/api/transactions', {
        transaction_date: date,
        lines: [
          { account_id: debit, debit: amount },
          { account_id: credit, credit: amount },
        ],
      }),
    );
  const customer_id = (await done(books.post('/api/customers', { customer_name: 'Harbour Hotel' }))).id;
  const vendor_id = (await done(books.post('/api/vendors', { vendor_name: 'Quarry Road' }))).id;
  const bill = (days: number, amount: number) =>
    done(
      books.post('/api/bills', {
        ...{ vendor_id, bill_date: today, due_date: inDays(days), bill_number: `B-${days}` },
        items: [{ account_id: rent, description: 'Rent', amount, quantity: 1, unit_price: amount }],
      }),
    );
  const invoice = (date: string, due_date: string, unit_price: number) =>
    done(books.post('/api/invoices', { customer_id, invoice_date: date, due_date, items: [{ unit_price }] }));
  // Payments go straight to the bank unless a test names another account, such as the drawer.
  const pay = (invoice_id: number, payment_date: string, amount: number, deposit_to_account_id = bank) =>
    done(
      books.post(`/api/customers/${customer_id}/payments`, {
        ...{ payment_date, payment_amount: amount, deposit_to_account_id },
        applications: [{ invoice_id, amount_applied: amount }],
      }),
    );
  // A forecast without a mode would take 'historical'. The tests start from 'due_date', so that no
  // lag moves a date unless they ask for it.
  const forecast = async (settings: object = {}) =>
    (await done(books.post('/api/forecasts', { name: 'Cash', payment_lag_mode: 'due_date', ...settings }))).id;
  // An empty scenario means the base case.
  const run = async (id: number, scenario = ''): Promise<ForecastRun> =>
    done(books.get(`/api/forecasts/${id}/run?scenarioId=${scenario}`));
  return { books, bank, drawer, income, rent, book, bill, invoice, pay, forecast, run };
}

const closings = ({ periods }: ForecastRun) => periods.map((period) => period.projected_closing);

test('the forecast warns of a week, a customer pays, and the warning goes', async () => {
  const { books, bank, drawer, income, book, bill, invoice, pay, forecast, run } = await newBooks();
  await book(today, bank, income, 1000);
  await bill(8, 1500);
  const late = await invoice(inDays(-40), inDays(-10), 100);
  const slow = await invoice(today, inDays(30), 900);
  const id = await forecast({ horizon_periods: 3, negative_floor: 50 });
  const first = await run(id);
  // 1000 in the bank and the overdue 100 make 1100. The bill of 1500 falls due on day 8, in the
  // second week, which leaves -400. The 900 are due on day 30, past the 21 days of this forecast.
  assert.deepEqual(closings(first), [1100, -400, -400]);
  // The warning names a period by its first day.
  assert.deepEqual(first.meta.first_negative_period, inDays(7));
  assert.equal(first.periods[0]!.lines[0]!.expected_date, inDays(-10), 'What is overdue keeps its date');

  // Their check waits in the drawer, which is as good as cash.
  await pay(slow.id, today, 900, drawer);
  const second = await run(id);
  // The 900 count from today on: 1100 + 900 is 2000, and 500 remain after the bill. That is above
  // the floor of 50, so no period is named.
  assert.deepEqual([closings(second), second.meta.first_negative_period], [[2000, 500, 500], null]);
  await pay(late.id, today, 100);
  // The overdue 100 move from what is expected to what the bank holds. Equal closings show that
  // they are neither lost nor counted twice.
  assert.deepEqual(closings(await run(id)), [2000, 500, 500]);

  const checkDate = inDays(15);
  await done(
    books.post('/api/transactions', {
      transaction_date: checkDate,
      description: 'Check to the landlord',
      lines: [
        { account_id: income, debit: 70 },
        { account_id: bank, credit: 70 },
      ],
    }),
  );
  const { periods } = await run(id);
  // Day 15 lies in the third week, so only that one falls, from 500 to 430. The check comes from
  // the books and is therefore committed.
  assert.deepEqual(
    [periods[2]!.projected_closing, periods[2]!.lines[0]!.source, periods[2]!.lines[0]!.committed],
    [430, 'entry', true],
  );
});

test('customers are expected when they usually pay', async () => {
  const { invoice, pay, forecast, run } = await newBooks();
  // `entries()` yields the index first: `days` runs from 0 to 3 and only spreads the invoice
  // dates, while `amount` says how many days late the payment came.
  for (const [days, amount] of [2, 3, 3, 10].entries()) {
    const { id } = await invoice(inDays(-90 - days), inDays(-60), 10);
    await pay(id, inDays(-60 + amount), 10);
  }
  await invoice(today, inDays(5), 500);
  const id = await forecast({ payment_lag_mode: 'historical' });
  const thin = (await run(id)).meta.payment_lag;
  // Four settled invoices are one too few for a history, so the run goes back to due dates and a
  // median of 0, and gives the reason.
  assert.deepEqual([thin.effective_mode, thin.company_median_days], ['due_date', 0]);
  assert.match(thin.reason!, /^Only 4 settled invoice\(s\) on file — need 5 /);

  // The fifth invoice is paid in two parts, 10 days early and 4 days late. It counts as settled
  // only with the second, and this one sets its lag.
  const last = await invoice(inDays(-80), inDays(-60), 10);
  await pay(last.id, inDays(-70), 4);
  await pay(last.id, inDays(-56), 6);
  const { meta, periods } = await run(id);
  // Its last payment came four days late: 2, 3, 3, 4, 10.
  assert.deepEqual(meta.payment_lag, {
    effective_mode: 'historical',
    company_median_days: 3,
    customers_with_own_history: 1,
  });
  // Due on day 5 and paid 3 days late makes day 8, which lies in the second week.
  const [line] = periods[1]!.lines;
  assert.deepEqual([line!.expected_date, line!.lag_days], [inDays(8), 3]);
});

test('templates, adjustments and the budget fill the months ahead', async () => {
  const { books, bank, rent, forecast, run } = await newBooks();
  const id = await forecast({ horizon_periods: 4 });
  const template = await done(
    books.post('/api/memorized-transactions', {
      ...{ transaction_type: 'journal_entry', template_name: 'Rent', frequency: 'weekly', start_date: inDays(1) },
      template_data: {
        entries: [
          { account_id: rent, debit: 100, credit: 0 },
          { account_id: bank, debit: 0, credit: 100 },
        ],
      },
    }),
  );
  // The template starts tomorrow and repeats on days 8, 15 and 22, so each of the four weeks loses
  // 100.
  assert.deepEqual(closings(await run(id)), [-100, -200, -300, -400]);
  await done(books.delete(`/api/memorized-transactions/${template.id}`));
  // The same run was asked for just before the deletion, so an answer kept from then would still
  // show the rent.
  assert.deepEqual(closings(await run(id)), [0, 0, 0, 0], 'A deleted template is in no kept answer');

  // The bare answer is returned, since some of these calls are meant to be refused and only their
  // status matters.
  const adjust = (fields: object) =>
    books.post(`/api/forecasts/${id}/adjustments`, { label: 'Grant', expected_date: today, ...fields });
  const refusals = [];
  for (const fields of [
    { amount: 0 },
    { amount: 5, recurs: 'often' },
    { amount: 5, scenario_id: 999_999 },
    { amount: 5, account_id: 999_999 },
  ])
    refusals.push((await adjust(fields)).status);
  // A zero amount, an unknown frequency and an unknown scenario are bad requests, while an unknown
  // account is not found.
  assert.deepEqual(refusals, [400, 400, 400, 404]);
  // In spite of its name it recurs weekly. From day -363, 52 steps of 7 days lead to day 1, so the
  // four weeks ahead hold one occurrence each.
  const yearly = {
    amount: -10,
    expected_date: inDays(-363),
    recurs: 'weekly',
    account_id: rent,
    confidence: 'confirmed',
  };
  const saved = await done(adjust(yearly));
  await done(adjust({ amount: 100, confidence: 'possible' }));
  // The grant of 100 comes today and 10 go out each week: 90, 80, 70, 60. The base case counts a
  // merely possible grant in full.
  assert.deepEqual(closings(await run(id)), [90, 80, 70, 60], 'What has happened already counts no more');
  const [, worst] = (await done(books.get(`/api/forecasts/${id}`))).scenarios;
  // The worst case takes the grant at 0.85, which makes 85. The weekly 10 are confirmed and stay
  // as they are instead of growing to 11, so the first week closes at 75.
  assert.deepEqual(closings(await run(id, worst.id)), [75, 65, 55, 45]);
  // Neither an amount nor a frequency is sent. The list below shows that the amount stays and that
  // the recurrence ends.
  await done(books.put(`/api/forecast-adjustments/${saved.id}`, { label: 'Insurance', account_id: rent }));
  const listed = await done(books.get(`/api/forecasts/${id}/adjustments`));
  assert.deepEqual(
    listed.map((each: any) => [each.label, each.amount, each.recurs, each.account_name !== null]),
    [
      ['Insurance', '-10.00', null, true],
      ['Grant', '100.00', null, false],
    ],
  );
  // This third adjustment belongs to the worst case only, so the count must be back at 2 once that
  // scenario is gone.
  await done(adjust({ amount: 1, scenario_id: worst.id }));
  await done(books.delete(`/api/forecast-scenarios/${worst.id}`));
  assert.equal(
    (await done(books.get(`/api/forecasts/${id}/adjustments`))).length,
    2,
    'Adjustments go with their scenario',
  );
});

test('settings are read as far as they make sense, and one forecast is the default', async () => {
  const { books, forecast } = await newBooks();
  assert.deepEqual((await done(books.get('/api/reports/cash-flow-forecast'))).meta, {
    no_forecast: true,
    is_empty: true,
  });
  assert.equal((await books.post('/api/forecasts', { name: ' ' })).status, 400);
  // 'daily' is no horizon type and becomes weekly, and 200 periods are cut to 104.
  const first = await forecast({ horizon_type: 'daily', horizon_periods: 200, is_default: true, negative_floor: 5 });
  await forecast({ name: 'Year', horizon_type: 'monthly', is_default: true });
  const list = async () =>
    (await done(books.get('/api/forecasts'))).map((each: any) =>
      [each.name, each.horizon_type, each.horizon_periods, each.is_default, each.negative_floor].join(' '),
    );
  // The second default has taken the mark from the first. A forecast without a floor ends in a
  // space, because join writes null as nothing.
  assert.deepEqual(await list(), ['Year monthly 12 true ', 'Cash weekly 104 false 5.00']);
  // Creating turns an unknown type into the usual one, but a change refuses it.
  assert.equal((await books.put(`/api/forecasts/${first}`, { horizon_type: 'daily' })).status, 400);
  // Zero periods keep the stored 104, and a floor that isn't sent is cleared.
  await done(books.put(`/api/forecasts/${first}`, { is_default: true, horizon_periods: 0 }));
  assert.deepEqual(await list(), ['Cash weekly 104 true ', 'Year monthly 12 false ']);
  const stranger = await server.register();
  const other = await stranger.createCompany();
  // To another company the forecast looks as if it didn't exist.
  assert.deepEqual(
    [(await other.get(`/api/forecasts/${first}/run`)).status, (await other.delete(`/api/forecasts/${first}`)).status],
    [404, 404],
  );
});

test('a snapshot a day is measured once its periods are over', async () => {
  const { books, bank, income, book, forecast } = await newBooks();
  await book(inDays(-20), bank, income, 300);
  const id = await forecast({ horizon_periods: 2 });
  const save = () => done(books.post(`/api/forecasts/${id}/snapshot`, {}));
  assert.equal((await save()).periods_saved, 2);
  await save();
  const { rowCount } = await query('SELECT FROM cash_flow_snapshots WHERE forecast_id = $1', [id]);
  // Two saves on one day leave two rows, one per period, so the second save replaces the first.
  assert.equal(rowCount, 2);
  // As if it had been made four weeks ago, and once more when its second week had begun.
  const age = (days: number) =>
    query(
      `UPDATE cash_flow_snapshots SET made_on = made_on - $2::integer, period_start = period_start - 27,
         period_end = period_end - 27 WHERE forecast_id = $1 AND made_on > $3`,
      [id, days, inDays(-10)],
    );
  await age(28);
  await save();
  await age(14);
  const { periods } = await done(books.get(`/api/forecasts/${id}/accuracy`));
  // The 300 were booked on day -20. The first period ended on day -21 with nothing in the bank,
  // the second on day -14 with 300. Difference is actual less projected. The snapshot of day -14
  // adds no row, as both of its periods had begun by then.
  assert.deepEqual(
    periods.map((each: any) => [each.made_on, each.projected_closing, each.actual_closing, each.difference]),
    [
      [inDays(-28), 300, 0, -300],
      [inDays(-28), 300, 300, 0],
    ],
  );
});
