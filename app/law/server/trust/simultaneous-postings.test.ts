// Many people move clients' money on days all over the month, bill and settle, while others write checks, review bank lines and
// change old entries on the same account, and the database is killed. Whatever is refused, each client's money is there.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type Answer, register } from '../../../../tools/testing/session.ts';
import { checkTrust } from '../../../../tools/testing/trust.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';

/**
 * Eight clients take 30 steps each for every survival round, so 240 steps in all when
 * SURVIVAL_ROUNDS is not set.
 */
const clients = 8;
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 30;

/**
 * The handle is kept because the test kills and restarts this database while the crowd is at work.
 */
const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());
const { books, companyId, accounts, bring, list, post } = await openReview(await register(server.url));

/**
 * For the preparation only: any answer of 300 or above ends the test with its path and body. The
 * crowd calls books directly instead, since refusals are expected there.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
};

test('books and clients’ ledgers agree on every day, and nobody pays for anybody else', async () => {
  // Set straight in the table, because flagTrustAccount refuses an account that is not marked as a
  // bank account.
  await query('UPDATE accounts SET is_bank_account = TRUE WHERE id = ANY ($1)', [
    [accounts.Savings, accounts.Checking],
  ]);
  // Moves the amount from Checking to Savings, with debit equal to credit so that the entry
  // balances.
  const entryOf = (amount: number, transaction_date: string) => ({
    transaction_date,
    entries: [
      { account_id: accounts.Savings, debit: amount },
      { account_id: accounts.Checking, credit: amount },
    ],
  });
  // Posted before Savings is made a trust account, so the crowd can later change and delete
  // entries that are older than that.
  const old: number[] = [];
  for (const amount of [300, 200]) old.push((await send('/api/transactions', entryOf(amount, '2027-01-01'))).id);
  await send('/api/trust/accounts', { account_id: accounts.Savings });
  // Signs alternate and no two amounts are alike: index 0 gives -7, index 1 gives 8, index 2 gives
  // -9.
  await bring(
    'Savings',
    Array.from({ length: 20 }, (_, index) => ['2027-01-10', index % 2 ? 7 + index : -7 - index, `LINE ${index}`]),
  );
  const customers: number[] = [];
  const matters: number[] = [];
  // The order matters: the customer at place i owns the matters at 2i and 2i + 1, and money()
  // below relies on it to pair them.
  for (const customerName of ['Ann', 'Bob', 'Cid']) {
    customers.push((await send('/api/customers', { customerName })).id);
    for (const matter_name of ['Case', 'Claim']) {
      // A percentage and an hourly rate on the same matter let both the billing steps and the
      // recovery steps use any of them.
      const matter = { customer_id: customers.at(-1), matter_name, billing_method: 'hybrid', contingency_percent: 30 };
      matters.push((await send('/api/matters', { ...matter, hourly_rate_override: 100 })).id);
    }
  }
  const court = (await send('/api/vendors', { vendorName: 'Court' })).id;

  // Kinds of steps that were answered below 300 at least once, by whichever client. Like steps, it
  // is shared by the whole crowd.
  const succeeded = new Set<string>();
  let steps = 0;
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    // An empty list gives undefined in spite of the type, so callers whose list may be empty have
    // to check.
    const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;
    // Draws from the 2nd to the 29th: after the first old entries of the 1st, and before the
    // distributions, which are dated the 30th.
    const day = () => `2027-01-${String(2 + below(28)).padStart(2, '0')}`;
    const money = () => {
      // Place 5 gives the matter at 5 and the customer at 5 >> 1 = 2, who owns it. About half of
      // the requests name the client without a matter.
      const place = below(matters.length);
      return {
        trust_account_id: accounts.Savings,
        customer_id: customers[place >> 1],
        matter_id: below(2) ? matters[place] : null,
        amount: 10 + below(90),
        entry_date: day(),
      };
    };
    // Picks one of the twelve newest rows, so that clients often meet on the same one. Table and
    // condition become part of the SQL text, so pass nothing but constants here.
    const latest = async (table: string, condition = 'TRUE') => {
      const text = `SELECT id FROM ${table} WHERE company_id = $1 AND ${condition} ORDER BY id DESC LIMIT 12`;
      // While the database is away, nothing is found.
      const found = await query<{ id: number }>(text, [companyId]).catch(() => ({ rows: [] }));
      // With 0 the step still sends its request, for an id that no row is expected to have, and
      // its refusal counts as a step like any other.
      return found.rows.length > 0 ? oneOf(found.rows).id : 0;
    };
    const taking: Record<string, () => Promise<Answer>> = {
      // Deposits are 50 to 349 and the other amounts 10 to 99, so ledgers fill up enough for
      // withdrawals to succeed while some still ask for too much.
      deposit: () => books.post('/api/trust/deposit', { ...money(), amount: 50 + below(300) }),
      refund: () => books.post('/api/trust/refund', money()),
      disburse: () => books.post('/api/trust/disbursement', { ...money(), payee: 'Expert' }),
      pay: async () => {
        // The invoice is chosen without regard to the client drawn by money(), so many requests
        // try to pay one client's invoice with another's money. The query for foreign payments at
        // the end looks for any that got through.
        const invoice_id = await latest('invoices', "status <> 'draft' AND balance_due > 0");
        const operating_account_id = accounts.Checking;
        return books.post('/api/trust/transfer-to-operating', { ...money(), invoice_id, operating_account_id });
      },
      void: async () =>
        books.post('/api/trust/void', {
          entry_id: await latest('trust_ledger_entries', 'NOT voided'),
          reason: 'Wrong',
        }),
      work: () =>
        books.post('/api/time-entries', { matter_id: oneOf(matters), entry_date: day(), hours: 1 + below(3) }),
      // Two requests, of which the second decides the step. When the bill is refused, id is
      // undefined and the patch has no bill to find.
      cost: async () => {
        const items = [{ description: 'Fee', quantity: 1, unit_price: 5 + below(20), account_id: accounts.Rent }];
        const { id } = (await books.post('/api/bills', { vendor_id: court, bill_date: day(), items })).body;
        return books.patch(`/api/bills/${id}/matter-cost`, { matter_id: oneOf(matters), cost_type: 'hard' });
      },
      bill: () => books.post(`/api/matters/${oneOf(matters)}/bill-wip`, {}),
      issue: async () => books.post(`/api/invoices/${await latest('invoices', "status = 'draft'")}/send`, {}),
      // Deletes drafts while others issue them or bill the same matters, which is what the last
      // query on hours and costs puts to the test.
      unbill: async () => books.delete(`/api/invoices/${await latest('invoices', "status = 'draft'")}`),
      settle: () =>
        books.post('/api/contingency-recoveries', { matter_id: oneOf(matters), gross_recovery: 60 + below(60) }),
      // Takes any of the newest recoveries, also one that is distributed already, so repeated and
      // simultaneous attempts occur.
      distribute: async () =>
        books.post(`/api/contingency-recoveries/${await latest('contingency_recoveries')}/distribute`, {
          trust_account_id: accounts.Savings,
          operating_account_id: accounts.Checking,
          distribution_date: '2027-01-30',
        }),
    };
    // Ordinary bookkeeping on the same accounts. All clients share the ids in old, so an entry may
    // be changed by two at once or be gone already.
    const passingBy: Record<string, () => Promise<Answer>> = {
      'plain entry': () => books.post('/api/transactions', entryOf(5, day())),
      'old entry': () => books.put(`/api/transactions/${oneOf(old)}`, entryOf(oneOf([200, 300, 400]), day())),
      'old entry gone': () => books.delete(`/api/transactions/${oneOf(old)}`),
      'bank line': async () => {
        const line = oneOf((await list()).transactions ?? []);
        // An answer of the same shape as a real one, so that the loop below treats an empty list
        // as a refusal.
        if (!line) return { status: 404, body: {}, headers: new Headers() };
        // The account has to be assigned before the line is accepted. Only the answer to the
        // confirmation counts for the step.
        await books.patch(`/api/transaction-matching/pending/${line.id}`, { assigned_account_id: accounts.Rent });
        return post('confirm', { action: 'accept', pending_transaction_ids: [line.id] });
      },
    };
    for (let step = 0; step < stepsEach; step += 1) {
      // One step in five, on average, is ordinary bookkeeping.
      const kinds = below(5) === 0 ? passingBy : taking;
      const name = oneOf(Object.keys(kinds));
      const { status, body } = await kinds[name]!();
      // Refusals are fine, and so is 503 around the crash, but a 500 means that an error went
      // unhandled.
      assert.notEqual(status, 500, `${name}: ${body.error}`);
      if (status < 300) succeeded.add(name);
      // Gives the database a moment to return, or the remaining steps would be used up while it is
      // away.
      if (status === 503) await delay(20);
      steps += 1;
    }
  };
  // Kinds that are to succeed at least once. The function handed to the crowd names those still
  // missing; hours, costs and ordinary bookkeeping are not asked for.
  const expected = ['deposit', 'refund', 'disburse', 'pay', 'void', 'bill', 'issue', 'unbill', 'settle', 'distribute'];
  const crowd = letCrowdWork(clients, work, () => expected.filter((name) => !succeeded.has(name)));
  // The crowd is not awaited yet, so the crash falls in the middle of its work: with 240 planned
  // steps, once 120 are done.
  while (steps < (clients * stepsEach) / 2) await delay(5);
  await postgres.crash();
  await postgres.start();
  // The checks below need everybody to have finished, since they compare tables that the steps
  // change.
  await crowd;

  await checkTrust(companyId);
  const { rows: foreign } = await query(
    `SELECT entry.id FROM trust_ledger_entries entry JOIN invoices invoice ON invoice.id = related_invoice_id
     WHERE entry.company_id = $1 AND NOT voided AND invoice.customer_id <> entry.customer_id`,
    [companyId],
  );
  assert.deepEqual(foreign, [], 'Each invoice was paid by its own client');
  // A cost may stand on one invoice line at most, its bill must name that line's invoice, and it
  // may not be both billed and reimbursed. IS DISTINCT FROM takes two nulls as equal, so an
  // unbilled cost passes. An hour needs exactly one line when invoiced and none otherwise.
  const { rows: twice } = await query(
    `SELECT 'cost' AS what, bill.id FROM bills bill
     LEFT JOIN LATERAL (SELECT count(*) AS lines, min(invoice_id) AS invoice_id FROM invoice_items WHERE cost_bill_id = bill.id) billed ON TRUE
     WHERE company_id = $1 AND (
       lines > 1 OR billed_on_invoice_id IS DISTINCT FROM billed.invoice_id
       OR billed_on_invoice_id IS NOT NULL AND reimbursed_by_recovery_id IS NOT NULL)
     UNION ALL
     SELECT 'hour', entry.id FROM time_entries entry
     LEFT JOIN LATERAL (SELECT count(*) AS lines FROM invoice_items WHERE time_entry_id = entry.id) billed ON TRUE
     WHERE company_id = $1 AND lines <> CASE WHEN invoiced THEN 1 ELSE 0 END`,
    [companyId],
  );
  assert.deepEqual(twice, [], 'Every hour and cost is billed or given back once');
  await checkReceivables(companyId);
});
