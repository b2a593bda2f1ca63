// Many people book, receive, pay, void and delete at once, while percents change and the books are locked and opened.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReview } from '../../../tools/testing/review.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Each call of work takes 40 steps by default, and SURVIVAL_ROUNDS multiplies that: 3 gives 120.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 40;

/**
 * One company serves all workers. Its bank account, two reps and supplier are made before the
 * crowd starts, so the steps compete for the same few rows.
 */
const books = await (await (await startTestServer()).register()).createCompany();
const bank = (await books.post('/api/accounts', { accountName: 'Bank', accountType: 'Bank' })).body.id;
const reps: number[] = [];
for (const name of ['Ann', 'Bob']) reps.push((await books.post('/api/sales-reps', { name })).body.id);
const supplier = (await books.post('/api/travel/suppliers', { name: 'Blue Cruises' })).body.supplier_value_id;

// The crowd runs first, with the books being locked and opened meanwhile. Afterwards the balances
// are compared with the bookings, the books are opened, bookings left with a warning are saved
// again, and finally runs and receipts are checked for double movements. The comparison comes
// before that repair because it covers bookings with a warning too.
test('both commission accounts hold what the bookings say, and nothing moves twice', async () => {
  const succeeded = new Set<string>();
  const work = async (seed: number) => {
    // The choices follow from the seed, but the order in which the workers' requests meet does
    // not, so a failure need not return with the same seed.
    const below = randomNumbers(seed);
    const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;
    // Days run from 1 to 28 in January to March 2027, so each is a real date, in February too.
    // Some fall before the lock date of 15 January that the lock step sets, others after it.
    const day = () => `2027-0${1 + below(3)}-${String(1 + below(28)).padStart(2, '0')}`;
    // Whole cents from 1.00 to 1,000.99.
    const money = () => (100 + below(100_000)) / 100;
    // Picking among the ten newest rows makes workers meet on the same ones. Nothing is locked, so
    // the row may have changed or gone by the time the request arrives. Without a row the id is 0,
    // and the request is sent all the same. Table and condition are put into the SQL as they are,
    // so they have to be literals of this test.
    const one = async (table: string, condition = 'TRUE') => {
      const { rows } = await query<{ id: number }>(
        `SELECT id FROM ${table} WHERE company_id = $1 AND ${condition} ORDER BY id DESC LIMIT 10`,
        [books.companyId],
      );
      return rows.length > 0 ? oneOf(rows).id : 0;
    };
    const booking = async (condition?: string) => `/api/travel/bookings/${await one('travel_bookings', condition)}`;
    // A step may well be refused, for instance because another worker was faster; it returns the
    // answer and leaves the judgement to the loop below.
    const steps: Record<string, () => Promise<Answer>> = {
      book: () =>
        books.post('/api/travel/bookings', {
          ...{
            supplier_value_id: supplier,
            sales_rep_id: oneOf(reps),
            travel_start: day(),
            commission_amount: money(),
          },
          guest_name: oneOf(['Eve', 'eve', 'Finn', 'Gus']),
        }),
      // The percent lies between 0 and 119, so values above 100 are tried too.
      edit: async () =>
        books.patch(await booking(), {
          commission_amount: money(),
          agent_commission_percent: below(120),
          travel_start: day(),
        }),
      // The amount received is drawn anew and not taken from the booking, so it will usually
      // differ from the commission that was booked.
      receive: async () =>
        books.post(`${await booking("status = 'booked'")}/receive-commission`, {
          ...{ deposit_account_id: bank, received_date: day(), amount_received: money() },
        }),
      reverse: async () => books.post(`${await booking("status = 'commission_received'")}/reverse-receipt`),
      // No status is asked for here, so bookings that were received or paid are tried as well, and
      // a void one may be set back to booked.
      cancel: async () => books.patch(await booking(), { status: oneOf(['void', 'booked']) }),
      delete: async () => books.delete(await booking()),
      // Between the preview and the payment another worker may pay, edit or void the same
      // bookings, which is the collision of interest here. One to three bookings are taken, or
      // none if the preview is empty, with a fee of 0 to 4.
      pay: async () => {
        const sales_rep_id = oneOf(reps);
        const { bookings } = (await books.get(`/api/travel/payouts/preview?sales_rep_id=${sales_rep_id}`)).body;
        const booking_ids = bookings.slice(0, 1 + below(3)).map(({ id }: { id: number }) => id);
        const adjustments = [{ description: 'Fee', amount: below(5) }];
        const run = { sales_rep_id, payment_date: day(), bank_account_id: bank, booking_ids, adjustments };
        return books.post('/api/travel/payouts', run);
      },
      'void run': async () => books.post(`/api/travel/payouts/${await one('commission_payout_runs')}/void`),
      'delete run': async () => books.delete(`/api/travel/payouts/${await one('commission_payout_runs')}`),
      // The new percent, 50 to 99, is also applied to unpaid bookings, so one request can touch
      // many rows that others are working on.
      percent: () =>
        books.patch(`/api/sales-reps/${oneOf(reps)}`, {
          ...{ default_commission_percent: 50 + below(50), apply_pct_to_unpaid_bookings: true },
        }),
      // Two times out of three the books are opened, otherwise they are locked up to 15 January.
      lock: () => books.put('/api/settings/lock-date', { lock_date: below(3) ? null : '2027-01-15' }),
    };
    // Half of the steps come from this list and half from all eleven names alike. Booking thus has
    // a chance of 1/2 × 2/5 + 1/2 × 1/11, about a quarter, which keeps up the supply for the steps
    // that need a booking.
    const often = ['book', 'book', 'receive', 'receive', 'pay'];
    for (let step = 0; step < stepsEach; step += 1) {
      const name = below(2) ? oneOf(often) : oneOf(Object.keys(steps));
      const { status, body } = await steps[name]!();
      // Refusals below 500 are part of the game; only a failure of the server breaks the test. A
      // step counts as succeeded from a status below 300.
      assert.ok(status < 500, `${name}: ${status} ${body.error}`);
      if (status < 300) succeeded.add(name);
    }
  };
  // The callback names those of these steps that have not succeeded yet, so that a run in which,
  // say, no payment ever went through can be told from a real one.
  const expected = ['edit', 'reverse', 'cancel', 'delete', 'pay', 'void run', 'delete run', 'percent', 'lock'];
  await letCrowdWork(8, work, () => expected.filter((name) => !succeeded.has(name)));

  // Receivable is what suppliers still owe, so booked ones only; payable also includes commissions
  // received but not yet paid out. The share is rounded for each booking before the sum: two
  // bookings of 10.01 at 50 percent make 5.01 each, 10.02 together, where rounding the sum would
  // give 10.01.
  const { rows: inStep } = await query(
    `SELECT COALESCE(sum(commission_amount) FILTER (WHERE status = 'booked'), 0)::float8 AS receivable,
       COALESCE(sum(round(commission_amount * agent_commission_percent / 100, 2)) FILTER (WHERE status IN ('booked', 'commission_received')), 0)::float8 AS payable
     FROM travel_bookings WHERE company_id = $1 AND NOT books_differ`,
    [books.companyId],
  );
  // Of bookings with a warning the journal says something else: there count the entries.
  const { rows: differing } = await query(
    `SELECT COALESCE(sum(debit - credit) FILTER (WHERE account_name = 'Commissions Receivable'), 0)::float8 AS receivable,
       COALESCE(sum(credit - debit) FILTER (WHERE account_name = 'Commissions Payable' AND status <> 'paid'), 0)::float8 AS payable
     FROM travel_bookings booking
       JOIN transactions entry ON owner_type = 'travel booking' AND owner_id = booking.id
       JOIN transaction_entries line ON line.transaction_id = entry.id JOIN accounts account ON account.id = account_id
     WHERE booking.company_id = $1 AND books_differ`,
    [books.companyId],
  );
  const balances = await readBalances(books.companyId);
  // The sums arrive as floating-point numbers, so they are compared as whole cents. An account
  // without a balance counts as 0.
  const cents = (amount: number) => Math.round(amount * 100);
  for (const [account, kind] of [
    ['Commissions Receivable', 'receivable'],
    ['Commissions Payable', 'payable'],
  ] as const)
    assert.equal(cents(balances[account] ?? 0), cents(inStep[0]![kind] + differing[0]![kind]), account);

  // The lock has to go first: while it stands, the journal may be unable to follow the edits
  // below.
  await books.put('/api/settings/lock-date', { lock_date: null });
  const { rows: unsettled } = await query<{ id: number }>(
    "SELECT id FROM travel_bookings WHERE company_id = $1 AND books_differ AND status IN ('booked', 'void')",
    [books.companyId],
  );
  // Only the notes are changed, yet saving has to bring the journal back in step with the booking,
  // so no warning may remain in the answer.
  for (const { id } of unsettled) {
    const { body } = await books.patch(`/api/travel/bookings/${id}`, { notes: 'Again' });
    assert.equal(body.gl_drift_warning, undefined, 'Once the books are open, they follow');
  }
  // The first half finds runs not voided whose total differs from what their entry took out of the
  // bank, credit minus debit. The second finds bookings that own more than one deposit. Both must
  // come back empty.
  const { rows: twice } = await query(
    `SELECT id FROM commission_payout_runs run WHERE company_id = $1 AND status <> 'voided' AND total_payout <> (
       SELECT sum(credit - debit) FROM transaction_entries WHERE transaction_id = run.transaction_id AND account_id = $2)
     UNION ALL
     SELECT owner_id FROM transactions
     WHERE company_id = $1 AND owner_type = 'travel booking' AND transaction_type = 'Deposit'
     GROUP BY owner_id HAVING count(*) > 1`,
    [books.companyId, bank],
  );
  assert.deepEqual(twice, [], 'Each run took its total from the bank, and no commission was received twice');
  await checkReview(books.companyId);
});
