// Several people press every button of the same loans and accruals while the database is killed. Afterwards each payment and
// each period stands in the books once, and its schedule agrees. SURVIVAL_ROUNDS lets it go on for longer.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { useOwnPostgres } from '../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { type Answer, type CompanySession, register } from '../../../tools/testing/session.ts';
import { areas } from '../../areas.ts';
import { query } from '../../frame/server/database.ts';
import { startServer } from '../../frame/server/internal/server.ts';
import type { LoanDetail } from '../common/loans.ts';
import { dayOfPeriod, type Frequency } from '../common/periods.ts';

/**
 * Without the variable there is one round, with one crash.
 */
const rounds = Number(process.env.SURVIVAL_ROUNDS ?? 1);
const people = 6;
const stepsEach = 40;

/**
 * The test kills its database, so it can't share one with other tests.
 */
const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

test('every payment and every period is posted once', async () => {
  const books = await (await register(server.url)).createCompany();
  const { accounts } = await openBooks(books.companyId);
  const ids = { loans: [] as number[], schedules: [] as number[] };
  for (const [index, frequency] of (['monthly', 'weekly'] as const).entries()) {
    // The first loan is 5000.00 without interest, paid monthly; the second is 5000.01 at 7.25
    // percent, paid weekly. Zero interest and an odd cent are both covered.
    const loan = await books.post('/api/loans', {
      loan_name: `Loan ${index}`,
      original_amount: 5000 + index / 100,
      annual_interest_rate: 7.25 * index,
      term_months: 6,
      start_date: '2026-01-01',
      first_payment_date: '2026-01-31',
      payment_frequency: frequency,
      liability_account_id: accounts.Card,
      interest_expense_account_id: accounts.Travel,
      payment_account_id: accounts.Checking,
    });
    ids.loans.push(loan.body.loan.id);
    // 100 doesn't divide evenly by 7, so rounding matters, and a start on the 31st meets months
    // that are shorter.
    const schedule = await books.post('/api/accrual-schedules', {
      schedule_name: `Accrual ${index}`,
      schedule_type: 'prepaid_expense',
      source_account_id: accounts.Receivable,
      target_account_id: accounts.Rent,
      total_amount: 100,
      periods: 7,
      frequency,
      start_date: '2026-01-31',
    });
    ids.schedules.push(schedule.body.schedule.id);
  }

  for (let round = 0; round < rounds; round++) {
    let steps = 0;
    const workers = Array.from({ length: people }, async (_, person) => {
      // Each person in each round gets another number: 1 to 6 in round 0, 1001 to 1006 in round 1.
      const random = randomNumbers(1000 * round + person + 1);
      for (let step = 0; step < stepsEach; step++, steps++) {
        const { status, body } = await press(books, ids, random);
        // Refusals are expected, since people get in each other's way, but a 500 never is. 503 is
        // taken as the database being away, hence the short wait.
        assert.notEqual(status, 500, body.error);
        if (status === 503) await delay(20);
      }
    });
    // All workers count into steps. With 6 people and 40 steps each, the crash comes after 120 of
    // 240, while the others are still pressing.
    while (steps < (people * stepsEach) / 2) await delay(5);
    await postgres.crash();
    await postgres.start();
    // Nobody may press any more while the check compares tables.
    await Promise.all(workers);
    await check(books.companyId);
  }
});

/**
 * press picks with random(2), so both lists need two ids before the workers start.
 */
interface Ids {
  loans: number[];
  schedules: number[];
}

async function press(books: CompanySession, ids: Ids, random: (limit: number) => number): Promise<Answer> {
  const loan = `/api/loans/${ids.loans[random(2)]}`;
  const schedule = ids.schedules[random(2)];
  // Of eight choices, one reverses an accrual, one posts a single schedule, two post without
  // naming any, one takes back a payment and three pay.
  const choice = random(8);
  if (choice === 0) return books.post(`/api/accrual-schedules/${schedule}/reverse`, { date: '2026-12-31' });
  if (choice === 1) return books.post('/api/accrual-schedules/post', { scheduleIds: [schedule] });
  if (choice <= 3) return books.post('/api/accrual-schedules/post', {});
  const detail = await books.get(loan);
  if (detail.status !== 200) return detail;
  const { schedule: payments } = detail.body as LoanDetail;
  const paid = payments.filter((payment) => payment.is_paid).length;
  // Takes back the latest payment. With none paid it asks for number 1, which has to be refused
  // without a 500.
  if (choice === 4) return books.delete(`${loan}/payment/${paid || 1}`);
  const extra_principal = random(4) === 0 ? 33.33 : 0;
  // Others may have read the same count and send the same payment number; this is how double
  // payments are provoked.
  return books.post(`${loan}/payment`, { payment_number: paid + 1, payment_date: '2026-02-01', extra_principal });
}

async function check(companyId: number): Promise<void> {
  await readBalances(companyId);
  const { rows: loans } = await query(
    `SELECT loan.id, original_amount - sum(principal_amount + extra_principal) FILTER (WHERE is_paid) AS owed, current_balance,
       original_amount - sum(principal_amount + extra_principal) AS unplanned,
       count(*) FILTER (WHERE is_paid)::integer AS paid, max(payment_number) FILTER (WHERE is_paid) AS last_paid,
       count(DISTINCT transaction_id)::integer AS linked,
       (SELECT count(*)::integer FROM transactions WHERE owner_type = 'loan' AND owner_id = loan.id) AS entries
     FROM loans loan JOIN loan_amortization ON loan_id = loan.id WHERE loan.company_id = $1 GROUP BY loan.id`,
    [companyId],
  );
  for (const { owed, current_balance, unplanned, paid, last_paid, linked, entries, id } of loans) {
    // With nothing paid the filtered sum is null, and so is owed.
    if (paid > 0) assert.equal(current_balance, owed, `what is owed on loan ${id}`);
    // If 3 payments are paid, the highest number is 3, so there is no gap, and 3 entries exist. An
    // entry posted twice or left without its payment would raise entries above paid. Unplanned at
    // 0.00 means that the plan repays the loan to the cent.
    assert.deepEqual(
      [unplanned, last_paid ?? 0, linked, entries],
      ['0.00', paid, paid, paid],
      `payments of loan ${id}`,
    );
  }
  // The dash after the id keeps schedule 1 from matching entries of schedule 12. The filter on
  // posting.id gives null instead of a list with a null in it when a schedule has no postings.
  const { rows: schedules } = await query(
    `SELECT schedule.start_date, frequency, periods_posted, next_accrual_date,
       array_agg(period ORDER BY period) FILTER (WHERE posting.id IS NOT NULL AND reversal_id IS NULL) AS periods,
       count(transaction_id)::integer + count(reversal_id)::integer AS known,
       (SELECT count(*)::integer FROM transactions entry WHERE entry.company_id = $1
         AND (reference_number LIKE 'ACCR-' || schedule.id || '-%' OR reference_number LIKE 'ACCR-REV-' || schedule.id || '-%')) AS entries
     FROM accrual_schedules schedule LEFT JOIN accrual_postings posting ON accrual_schedule_id = schedule.id
     WHERE schedule.company_id = $1 GROUP BY schedule.id`,
    [companyId],
  );
  for (const schedule of schedules) {
    const count: number = schedule.periods_posted;
    // With 3 posted, the periods not reversed must be exactly 1, 2 and 3.
    assert.deepEqual(
      schedule.periods ?? [],
      Array.from({ length: count }, (_, index) => index + 1),
      'each period once',
    );
    // dayOfPeriod counts from 0, so the number of posted periods points at the next one.
    assert.equal(schedule.next_accrual_date, dayOfPeriod(schedule.start_date, schedule.frequency as Frequency, count));
    // Reversals count as entries too; one that no posting refers to would show here.
    assert.equal(schedule.entries, schedule.known);
  }
}
