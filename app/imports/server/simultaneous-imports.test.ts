// Two windows import the same history again and again, a third takes it back, people pay what it brought and correct entries, and
// the database is killed. Afterwards each transaction is in the books once. SURVIVAL_ROUNDS lets it go on for longer.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { readBalances } from '../../../tools/testing/books.ts';
import { journalExport, type OtherEntry } from '../../../tools/testing/other-product.ts';
import { useOwnPostgres } from '../../../tools/testing/own-postgres.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { type Answer, register } from '../../../tools/testing/session.ts';
import { areas } from '../../areas.ts';
import { query } from '../../frame/server/database.ts';
import { startServer } from '../../frame/server/internal/server.ts';

/**
 * Each round kills the database once, so this is also the number of crashes. Without the variable
 * there is one.
 */
const rounds = Number(process.env.SURVIVAL_ROUNDS ?? 1);
/**
 * The database has to be there before the server starts, since the server is started against it.
 * With port 0 the system picks a free port, which is why the test reads the address from
 * `server.url`.
 */
const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

/**
 * These names are the ones the lines of the history post to, so a new account in `makeHistory` or
 * in a correction has to be added here as well.
 */
const accountTypes = {
  Checking: 'Bank',
  'Accounts Receivable': 'Accounts Receivable',
  'Accounts Payable': 'Accounts Payable',
  Sales: 'Income',
  Fees: 'Income',
  Supplies: 'Expense',
  Freight: 'Expense',
};

/**
 * Makes the same 64 entries on each call, numbered N0 to N63. The checks at the end find an entry
 * by its number, so the numbers must stay unique.
 */
function makeHistory(): OtherEntry[] {
  const customers = ['Ann', 'Bob', 'Cid'];
  const vendors = ['Paper Co', 'Lamp Co'];
  // A positive amount is a debit and a negative one a credit, and the lines of each entry add up
  // to zero. An invoice of 20 is 20 on Accounts Receivable and -20 on Sales.
  const lines: Record<string, (amount: number, index: number) => OtherEntry['lines']> = {
    Invoice: (amount) => ({ 'Accounts Receivable': amount, Sales: -amount }),
    Payment: (amount) => ({ Checking: amount, 'Accounts Receivable': -amount }),
    'Credit Memo': (amount) => ({ 'Accounts Receivable': -amount, Sales: amount }),
    Bill: (amount) => ({ 'Accounts Payable': -amount, Supplies: amount }),
    'Bill Pmt -Check': (amount) => ({ 'Accounts Payable': amount, Checking: -amount }),
    Check: (amount) => ({ Checking: -amount, Supplies: amount }),
    'General Journal': (amount, index) => ({
      [`Accounts Receivable|${customers[index % 3]}`]: amount,
      Fees: -amount,
    }),
  };
  // The eight types repeat eight times over the 64 entries. Invoices stand here twice, so there
  // are 16 of them and 8 of each other type.
  const types = ['Invoice', 'Bill', 'Invoice', 'Payment', 'General Journal', 'Bill Pmt -Check', 'Credit Memo', 'Check'];
  return Array.from({ length: 64 }, (_, index) => {
    const type = types[index % types.length]!;
    const names = /^(Bill|Check)/.test(type) ? vendors : customers;
    // A journal entry carries its customer in the line, behind the bar in `Accounts
    // Receivable|Ann`, and a check has no name at all.
    const name = type === 'General Journal' || type === 'Check' ? '' : names[index % names.length]!;
    // Credit memos and bill payments are 5, the others 20 plus their index. Entry 0 is thus an
    // invoice of 20, and entry 63 a check of 83.
    const amount = /^(Credit Memo|Bill Pmt)/.test(type) ? 5 : 20 + index;
    // The first 32 entries fall in January, the rest in February, and the day never goes beyond
    // 28. Entry 31 gets 2026-01-04 and entry 32 gets 2026-02-05.
    const date = `2026-0${1 + Math.floor(index / 32)}-${String(1 + (index % 28)).padStart(2, '0')}`;
    return { type, date, num: `N${index}`, name, lines: lines[type]!(amount, index) };
  });
}

test('a history that many import and take back at once is in the books once, with what people have paid and corrected', async () => {
  const books = await (await register(server.url)).createCompany();
  const { companyId } = books;
  const history = makeHistory();
  const lists = {
    accounts: Object.entries(accountTypes).map(([account_name, account_type]) => ({ account_name, account_type })),
    customers: ['Ann', 'Bob', 'Cid'].map((customer_name) => ({ customer_name })),
    vendors: ['Paper Co', 'Lamp Co'].map((vendor_name) => ({ vendor_name })),
  };
  // The history refers to accounts, customers and vendors by name, so these are brought in before
  // any window starts.
  assert.equal((await books.post('/api/qb-import/execute-phase1', lists)).status, 200);
  const accounts = new Map<string, number>(
    (await books.get('/api/accounts')).body.map((account: any) => [account.account_name, account.id]),
  );
  const nameOf = new Map([...accounts].map(([name, id]) => [id, name]));
  // What the payments of the people add up to, apart from the imported entries. It enters the
  // expected balances at the end.
  const paid = { customers: 0, vendors: 0 };
  /** As people have left them. */
  const corrected = new Map<number, OtherEntry['lines']>();
  // Counts only what succeeded. The crashes wait for these figures, and the test fails if one of
  // them is still zero at the end.
  const done = { import: 0, removal: 0, payment: 0, billPayment: 0, correction: 0 };
  let isOpen = true;

  /** Asks until there is an answer: what is sent twice counts once. */
  const settled = async (ask: () => Promise<Answer>): Promise<Answer> => {
    for (;;) {
      const answer = await ask();
      // While the database is down, 503 is the one server error that is allowed. Any other ends
      // the test with the body of the answer.
      assert.ok(answer.status < 500 || answer.status === 503, JSON.stringify(answer.body));
      if (answer.status !== 503) return answer;
      await delay(20);
    }
  };
  const listed = async (path: string) => (await settled(() => books.get(path))).body as any[];

  const importHistory = async (entries: readonly OtherEntry[]) => {
    // The form is made inside the callback, so each attempt after a 503 sends a new one. The
    // second request needs the `fileId` that the first has answered.
    const file = await settled(() => {
      const form = new FormData();
      form.set('file', new Blob([journalExport(entries)]), 'history.csv');
      return books.post('/api/qb-import/parse-transactions', form);
    });
    return settled(() => books.post('/api/qb-import/execute-phase3', { fileId: file.body.fileId }));
  };
  const build = () => settled(() => books.post('/api/qb-import/synthesize-bills-invoices', {}));

  // One window imports N0 to N39 and the other the whole history, so the first 40 entries are
  // fought over while the last 24 come from one window only.
  const windows = [history.slice(0, 40), history].map(async (entries, window) => {
    const random = randomNumbers(window + 1);
    while (isOpen) {
      const { status, body } = await importHistory(entries);
      assert.ok([200, 409].includes(status), JSON.stringify(body));
      // An import that finds everything in the books already brings nothing and is not counted.
      if (body.imported > 0) done.import += 1;
      await build();
      await delay(random(400));
    }
  });
  const remover = async () => {
    const random = randomNumbers(3);
    while (isOpen) {
      await delay(400);
      const { history: batches } = (await settled(() => books.get('/api/qb-import/history'))).body;
      // Batches without transactions are left alone, as only taking back transactions is of
      // interest here.
      const later = batches.filter((batch: any) => batch.transactions_count > 0);
      // The pause stands at the start of the loop, so going on from here does not ask without
      // rest.
      if (later.length === 0) continue;
      const { id } = later[random(later.length)];
      const { status, body } = await settled(() => books.delete(`/api/qb-import-batches/${id}`));
      // A removal that is sent again after a 503 may find the batch gone, so 404 is an orderly
      // answer too.
      assert.ok([200, 404, 409].includes(status), JSON.stringify(body));
      if (status === 200) done.removal += 1;
    }
  };

  const steps = (random: (limit: number) => number, person: number) => {
    // Each step calls this once, before `settled`, so all attempts at one payment carry the same
    // key and can be recognized as one. The number of the person keeps the keys of the two apart.
    const key = () => ({ request_key: `person-${person}-${random(1_000_000_000)}` });
    return [
      async () => {
        // More than 1 must be open, so that a payment of 1 never settles an invoice in full. One
        // of 20 with 19 paid is passed over.
        const invoices = (await listed('/api/invoices')).filter((each) => each.total_amount - each.amount_paid > 1);
        const invoice = invoices[random(invoices.length)];
        if (!invoice) return;
        const form = {
          ...key(),
          payment_date: '2026-03-05',
          payment_amount: 1,
          deposit_to_account_id: accounts.get('Checking'),
          applications: [{ invoice_id: invoice.id, amount_applied: 1 }],
        };
        const { status } = await settled(() => books.post(`/api/customers/${invoice.customer_id}/payments`, form));
        // The invoice may have been paid or taken back since the list was read. Only a payment
        // that was accepted may count in `paid`, or the expected balances would be wrong.
        if (status >= 300) return;
        paid.customers += 1;
        done.payment += 1;
      },
      async () => {
        const bills = await listed('/api/bills?status=open');
        const bill = bills[random(bills.length)];
        if (!bill) return;
        const form = {
          ...{ ...key(), vendor_id: bill.vendor_id, payment_date: '2026-03-05', amount: 2 },
          payment_account_id: accounts.get('Checking'),
          reference_number: `M${random(1_000_000_000)}`,
          allocations: [{ bill_id: bill.id, amount: 2 }],
        };
        const { status } = await settled(() => books.post('/api/bill-payments/batch', form));
        if (status >= 300) return;
        // Has to agree with the amount in the form, which is 2 for each bill payment.
        paid.vendors += 2;
        done.billPayment += 1;
      },
      async () => {
        // Each corrects entries of their own, so that the last answer is the last word.
        const entries = await query<{ id: number; number: string }>(
          `SELECT id, reference_number AS number FROM transactions
           WHERE company_id = $1 AND import_batch_id IS NOT NULL AND transaction_type IN ('Check', 'General Journal')
             AND id % 2 = $2`,
          [companyId, person % 2],
        ).catch(() => ({ rows: [] }));
        const entry = entries.rows[random(entries.rows.length)];
        const source = history.find(({ num }) => num === entry?.number);
        if (!entry || !source) return;
        const isCheck = source.type === 'Check';
        const amount = 10 + random(20);
        // A check moves from Supplies to Freight as well as changing its amount, so the balances
        // show whether the old lines are really gone.
        const lines: OtherEntry['lines'] = isCheck
          ? { Checking: -amount, Freight: amount }
          : { 'Accounts Receivable': amount, Fees: -amount };
        // The stored entry tells which customer stands on the receivable line, and the correction
        // keeps that customer. An answer without entries, as for one just taken back, leaves it
        // undefined.
        const stored = (await settled(() => books.get(`/api/transactions/${entry.id}`))).body;
        const receivable = stored.entries?.find((line: any) => line.account_id === accounts.get('Accounts Receivable'));
        const form = {
          transaction_date: source.date,
          transaction_type: source.type,
          reference_number: source.num,
          entries: Object.entries(lines).map(([name, cents]) => ({
            account_id: accounts.get(name),
            debit: Math.max(cents, 0),
            credit: Math.max(-cents, 0),
            ...(name === 'Accounts Receivable' && { entity_type: 'customer', entity_id: receivable?.entity_id }),
          })),
        };
        const { status } = await settled(() => books.put(`/api/transactions/${entry.id}`, form));
        if (status >= 300) return;
        // Kept by id and not by number: if the entry is taken back and imported again under a new
        // id, the lines of the file count for it once more.
        corrected.set(entry.id, lines);
        done.correction += 1;
      },
    ];
  };
  const people = [0, 1].map(async (person) => {
    const random = randomNumbers(31 + person);
    const all = steps(random, person);
    while (isOpen) {
      await all[random(all.length)]!();
      await delay(20);
    }
  });

  const work = [...windows, remover(), ...people];
  // The handler below is attached at once, so a failure during the rounds does not become an
  // unhandled rejection. It stops the other loops, and the error itself comes up where `failed` is
  // awaited.
  const failed = Promise.all(work);
  failed.catch(() => {
    isOpen = false;
  });
  for (let round = 0; round < rounds; round++) {
    // Waits for at most 300 times 100 ms, or until each kind of work has succeeded twice per
    // round: 2 times before the first crash, 4 before the second.
    for (let wait = 0; isOpen && wait < 300 && Object.values(done).some((count) => count < 2 * (round + 1)); wait++)
      await delay(100);
    // The loops go on through the crash, so it can hit any of them in the middle of a request. The
    // pause after the start gives them time to carry on with the restarted database.
    await postgres.crash();
    await postgres.start();
    await delay(1500);
  }
  // The loops look at this before each turn. All of them have to be finished before the books are
  // compared, or late work would change the sums.
  isOpen = false;
  await failed;
  assert.ok(
    Object.values(done).every((count) => count > 0),
    JSON.stringify(done),
  );

  // A removal may have left gaps, so the whole history is imported a last time with nobody else at
  // work. It has to fill the gaps without doubling what is there.
  assert.equal((await importHistory(history)).status, 200);
  await build();
  const { rows: entries } = await query<{ id: number; number: string }>(
    `SELECT id, reference_number AS number FROM transactions WHERE company_id = $1 AND import_batch_id IS NOT NULL`,
    [companyId],
  );
  // Sorted lists are compared instead of sets, so an entry that is there twice fails as surely as
  // one that is absent.
  assert.deepEqual(
    entries.map(({ number }) => number).sort(),
    history.map(({ num }) => num).sort(),
    'Each transaction of the file is in the books once',
  );
  // Starts from the payments alone. After 3 customer payments of 1 and 2 bill payments of 2,
  // Checking stands at 3 - 4 = -1, receivables at -3 and payables at 4.
  const expected: Record<string, number> = {
    Checking: paid.customers - paid.vendors,
    'Accounts Receivable': -paid.customers,
    'Accounts Payable': paid.vendors,
  };
  for (const { id, number } of entries) {
    const lines = corrected.get(id) ?? history.find(({ num }) => num === number)!.lines;
    for (const [line, amount] of Object.entries(lines)) {
      // Cuts off the customer behind the bar, since balances are compared by account.
      const [name = ''] = line.split('|');
      expected[name] = (expected[name] ?? 0) + amount;
    }
  }
  // Sums all lines of the company, payments included. Accounts that come to zero are left out here
  // and in the expected figures alike, so that both sides have the same keys.
  const { rows: sums } = await query<{ account_id: number; amount: number }>(
    `SELECT account_id, sum(debit - credit)::float8 AS amount FROM transaction_entries WHERE company_id = $1
     GROUP BY account_id HAVING sum(debit - credit) <> 0`,
    [companyId],
  );
  assert.deepEqual(
    Object.fromEntries(sums.map((sum) => [nameOf.get(sum.account_id), sum.amount])),
    Object.fromEntries(Object.entries(expected).filter(([, amount]) => amount !== 0)),
  );
  // The results are not used, so these three can fail the test only by throwing.
  await readBalances(companyId);
  await checkReceivables(companyId);
  await readPayables(companyId);
});
