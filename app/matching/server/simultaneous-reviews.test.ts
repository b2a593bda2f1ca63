// Several people review the same bank lines while rules run, statements come in again, and entries are written, changed and
// deleted in the registers. Afterwards each line is in the books at most once, and nothing that somebody else wrote is gone.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../tools/testing/bank-review.ts';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Each call of work takes 40 steps. The 60 indexes give 60 lines on Checking, and the 12 of them
 * with index % 5 === 1 give a counterpart on Savings.
 */
const clients = 8;
const stepsEach = 40;
const lineCount = 60;

const user = await (await startTestServer()).register();

test('each bank line is booked at most once, whatever many clients do at once', async () => {
  const { books, companyId, accounts, bring, post, list } = await openReview(user);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Cafe' })).body.id;
  const vendor_id = (await books.post('/api/vendors', { vendor_name: 'Paper Mill' })).body.id;
  // Invoices and bills run from 300 to 319, the very amounts that lines with index % 3 === 0 have,
  // so that each finds one partner. Index 3 is +301, money coming in like invoice number 1, and
  // index 6 is -302, money going out like bill number 2.
  for (let number = 0; number < 20; number += 1) {
    const items = [{ description: 'Paper', quantity: 1, unit_price: 300 + number, account_id: accounts.Travel }];
    await books.post('/api/invoices', { customer_id, invoice_date: '2027-01-02', status: 'sent', items });
    await books.post('/api/bills', { vendor_id, bill_date: '2027-01-02', items });
  }
  // Every amount stands for one movement, and a transfer has a line on both accounts.
  const amountOf = (index: number) => (index % 3 === 0 ? 300 + index / 3 : 1000 + index) * (index % 2 ? 1 : -1);
  // Dates, amounts and descriptions follow from the index alone, so a later call delivers exactly
  // the same statements again. That is what bringAgain relies on.
  const bringAll = async () => {
    const indexes = Array.from({ length: lineCount }, (_, index) => index);
    const dateOf = (index: number) => `2027-01-${String(3 + (index % 20)).padStart(2, '0')}`;
    // Every seventh line, from index 0 to 56, has RULED in its description and so meets the
    // condition of the rule below.
    await bring(
      'Checking',
      indexes.map((index) => [dateOf(index), amountOf(index), `SHOP${index % 7 ? '' : ' RULED'} LINE ${index}`]),
    );
    // Both sides of a transfer have the same date and opposite signs: index 6 is -302 on Checking
    // and +302 on Savings.
    const moved = indexes.filter((index) => index % 5 === 1);
    await bring(
      'Savings',
      moved.map((index) => [dateOf(index), -amountOf(index), `MOVED LINE ${index}`]),
    );
  };
  await bringAll();
  const conditions = { description_contains: 'RULED' };
  await books.post('/api/matching-rules', { name: 'Ruled', conditions, account_id: accounts.Rent, auto_confirm: true });
  // Names of what has succeeded at least once, shared by all clients. At the end it shows whether
  // the crowd really got to do the things that matter.
  const outcomes = new Set<string>();
  /** Entries that people have written themselves, by id, as long as nobody asks to delete them. */
  const written = new Set<number>();

  // A client reads a list and then acts on a line from it without any agreement with the others.
  // By the time its request arrives, somebody else may have dealt with that line, and this is the
  // situation under test.
  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // An empty list gives undefined, which is why the steps check their line before they send
    // anything.
    const pick = <Each>(options: readonly Each[]) => options[random(options.length)];
    const waiting = async () => (await list()).transactions;
    const accepted = async () => (await list('accepted')).transactions;
    // Writes by hand the entry that a bank line would lead to. Index 3 is +301, so Checking is
    // debited 301 and the other account credited 301; index 6 is -302 and turns both sides round.
    const enter = async (index: number, account: 'Travel' | 'Savings') => {
      const amount = amountOf(index);
      const [debit, credit] = [Math.max(amount, 0), Math.max(-amount, 0)];
      const entries = [
        { account_id: accounts.Checking, debit, credit },
        { account_id: accounts[account], debit: credit, credit: debit },
      ];
      const answer = await books.post('/api/transactions', { transaction_date: '2027-01-12', entries });
      written.add(answer.body.id);
      return answer;
    };

    const steps: Record<string, () => Promise<Answer | undefined>> = {
      assign: async () => {
        const line = pick(await waiting());
        const to = pick([accounts.Rent, accounts.Savings, accounts.Sales]);
        return line && books.patch(`/api/transaction-matching/pending/${line.id}`, { assigned_account_id: to });
      },
      // Takes about a quarter of the waiting lines in one request. Accepting can also pay an
      // invoice, which the answer is not asked about, so the table of payments is consulted; a
      // payment that another client caused counts just as well.
      accept: async () => {
        const ids = (await waiting()).filter(() => random(4) === 0).map((line) => line.id);
        if (ids.length === 0) return undefined;
        const answer = await post('confirm', { action: 'accept', pending_transaction_ids: ids });
        const paid = await query('SELECT FROM customer_payments WHERE company_id = $1 LIMIT 1', [companyId]);
        if (paid.rowCount > 0) outcomes.add('payInvoice');
        return answer;
      },
      undo: async () => {
        const line = pick(await accepted());
        return line && post(`undo/${line.id}`);
      },
      // Two times out of three the suggested entry is confirmed, otherwise it is rejected.
      confirmExisting: async () => {
        const line = pick((await list('matches_existing')).transactions);
        return line && post(`confirm-existing/${line.id}`, { action: random(3) ? 'confirm' : 'reject' });
      },
      run: () => post('run-matching'),
      applyRules: () => books.post('/api/matching-rules/apply'),
      rematch: async () => {
        const line = pick(await waiting());
        return line && post(`rematch/${line.id}`);
      },
      enter: () => enter(random(lineCount), random(2) ? 'Travel' : 'Savings'),
      deleteWritten: async () => {
        const id = pick([...written]);
        if (!id) return undefined;
        // The id leaves the set before the request goes out, since from then on the entry may
        // rightly be missing. No await lies between picking and removing, so two clients cannot
        // pick the same id.
        written.delete(id);
        return books.delete(`/api/transactions/${id}`);
      },
      deleteAccepted: async () => {
        // A line can be matched to an entry that a person wrote. Deleting that one here would make
        // the check for lost entries fail, so such lines are passed over.
        const line = pick((await accepted()).filter((each) => !written.has(each.imported_transaction_id ?? 0)));
        return line?.imported_transaction_id
          ? books.delete(`/api/transactions/${line.imported_transaction_id}`)
          : undefined;
      },
      // Without an answer to return, this step is neither checked for its status nor counted among
      // the outcomes.
      bringAgain: async () => {
        await bringAll();
        return undefined;
      },
    };
    for (let step = 0; step < stepsEach; step += 1) {
      const name = pick(Object.keys(steps))!;
      const answer = await steps[name]!();
      if (!answer) continue;
      // A refusal such as 404 or 409 is a proper answer when another client was faster. Only a
      // failure of the server breaks the test.
      assert.ok(answer.status < 500, `${name}: ${JSON.stringify(answer.body)}`);
      if (answer.status < 300) outcomes.add(name);
    }
  };
  // These must each have succeeded at least once, or the checks below would prove little. The list
  // is worked out when the function is called, because outcomes fills up while the crowd is at
  // work.
  const names = ['assign', 'accept', 'payInvoice', 'undo', 'confirmExisting', 'run', 'enter', 'deleteAccepted'];
  await letCrowdWork(clients, work, () => names.filter((name) => !outcomes.has(name)));

  await checkReceivables(companyId);
  await readPayables(companyId);
  // The query starts from the remembered ids and not from the table, so that an entry which has
  // vanished yields a row.
  const { rows: lost } = await query(
    'SELECT id FROM unnest($1::integer[]) AS id WHERE NOT EXISTS (SELECT FROM transactions entry WHERE entry.id = id.id)',
    [[...written]],
  );
  assert.deepEqual(lost, [], 'What people wrote themselves is still there');
  // One entry may answer a line on Checking and another on Savings, as a transfer does. Grouping
  // by bank account as well lets that pass and finds only two lines of the same account.
  const { rows: shared } = await query(
    `SELECT imported_transaction_id, bank_account_id FROM pending_transactions
     WHERE company_id = $1 AND imported_transaction_id IS NOT NULL
     GROUP BY imported_transaction_id, bank_account_id HAVING count(*) > 1`,
    [companyId],
  );
  assert.deepEqual(shared, [], 'No entry answers two lines of one account');
  // Accepting has posted only for lines that are accepted now, and never twice for one of them.
  const { rows: orphans } = await query(
    `SELECT entry.id, entry.description, owner_type FROM transactions entry
     WHERE company_id = $1 AND NOT is_voided AND (owner_type IS NULL OR owner_type IN ('payment', 'bill payment'))
       AND entry.id <> ALL ($2) AND NOT EXISTS (
         SELECT FROM pending_transactions WHERE imported_transaction_id = entry.id AND owns_entry
       )`,
    [companyId, [...written]],
  );
  assert.deepEqual(orphans, [], 'Every posted entry belongs to the line for which it was posted');
});
