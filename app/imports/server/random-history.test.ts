// Whatever entries a history has, customers and vendors owe the same as in the other product. SURVIVAL_ROUNDS tries more of them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import {
  importer,
  journalExport,
  type OtherEntry,
  openBalances,
  trialBalance,
  trialBalanceExport,
} from '../../../tools/testing/other-product.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { runReport } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

/**
 * The tests share this server and owner, but each makes a company of its own through moveIn, so
 * the entries of one history never reach the balances of another.
 */
const owner = await (await startTestServer()).register();
const seeds = Number(process.env.SURVIVAL_ROUNDS ?? 2);

/**
 * Names and types that phase 1 creates. The lines in makeHistory use these names as keys, so an
 * account added there belongs here too.
 */
const chart = {
  Checking: 'Bank',
  'Undeposited Funds': 'Other Current Asset',
  'Accounts Receivable': 'Accounts Receivable',
  'Accounts Payable': 'Accounts Payable',
  'Sales Tax Payable': 'Other Current Liability',
  Stock: 'Other Current Asset',
  'Cost of Goods Sold': 'Cost of Goods Sold',
  Sales: 'Income',
  Supplies: 'Expense',
};
const [AR, AP] = ['Accounts Receivable', 'Accounts Payable'];

/**
 * Makes sixty entries from the given random numbers, so the same seed gives the same history
 * again. The order of the draws is part of that: kind, amount, names, then month. An extra draw in
 * between changes what each seed stands for.
 */
function makeHistory(random: (limit: number) => number): OtherEntry[] {
  const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
  const customer = () => pick(['Ann', 'Bob', 'Ann:Job 1']);
  const vendor = () => pick(['Paper Co', 'Lamp Co']);
  const money = () => pick(['Checking', 'Undeposited Funds']);
  // In every kind the lines add up to zero, with debits positive: for a = 20 the first invoice has
  // 28, -20 and -8. A key such as "Accounts Receivable|Ann" names the party of that line alone,
  // for entries that have no name of their own; listOf splits it at the same bar.
  const kinds: ((a: number) => Omit<OtherEntry, 'date' | 'num'>)[] = [
    (a) => ({ type: 'Invoice', name: customer(), lines: { [AR!]: a + 8, Sales: -a, 'Sales Tax Payable': -8 } }),
    (a) => ({ type: 'Invoice', name: customer(), lines: { [AR!]: a, Sales: -a, 'Cost of Goods Sold': 3, Stock: -3 } }),
    (a) => ({ type: 'Payment', name: customer(), lines: { [money()]: a, [AR!]: -a } }),
    (a) => ({ type: 'Payment', name: customer(), lines: { Checking: a, Supplies: 1, [AR!]: -a - 1 } }),
    (a) => ({ type: 'Credit Memo', name: customer(), lines: { [AR!]: -a, Sales: a } }),
    (a) => ({ type: 'Check', name: customer(), lines: { Checking: -a, [AR!]: a } }),
    (a) => ({ type: 'Deposit', lines: { Checking: a, [`Undeposited Funds|${customer()}`]: -a } }),
    (a) => ({ type: 'Deposit', lines: { Checking: a, [`${AR}|${customer()}`]: -a } }),
    (a) => ({ type: 'Sales Receipt', name: customer(), lines: { [money()]: a, Sales: -a } }),
    (a) => ({ type: 'Bill', name: vendor(), lines: { [AP!]: -a, Supplies: a } }),
    (a) => ({ type: 'Bill', name: vendor(), lines: { [AP!]: -a - 2, Supplies: a, Stock: 2 } }),
    (a) => ({ type: 'Bill Pmt -Check', name: vendor(), lines: { [AP!]: a, Checking: -a } }),
    (a) => ({ type: 'Bill Credit', name: vendor(), lines: { [AP!]: a, Supplies: -a } }),
    (a) => ({ type: 'Check', name: vendor(), lines: { Checking: -a, [AP!]: a } }),
    (a) => ({ type: 'General Journal', lines: { [`${AR}|Ann`]: a, [`${AR}|Bob`]: -a } }),
    (a) => ({ type: 'General Journal', lines: { [`${AP}|Paper Co`]: a, [`${AP}|Lamp Co`]: -a - 1, Supplies: 1 } }),
    (a) => ({ type: 'General Journal', lines: { [`${AR}|Bob`]: a, [`${AP}|Lamp Co`]: -a } }),
  ];
  return Array.from({ length: 60 }, (_, index) => {
    // Days run from 01 for index 0 to 24 for index 59 (59 / 2.5 = 23.6), so they exist in February
    // too.
    const day = String(1 + Math.floor(index / 2.5)).padStart(2, '0');
    // Amounts are 5 to 64. The month is drawn for each entry, so the list is not in order of date:
    // the last entry may be of 24 January and the first of 1 February. The number differs for each
    // entry, which keeps two otherwise equal ones apart.
    return { ...pick(kinds)(5 + random(60)), date: `2026-0${1 + random(2)}-${day}`, num: `${100 + index}` };
  });
}

/**
 * Adds up the open documents of all age buckets by customer or vendor, whichever name the document
 * has. The date lies after the last possible entry, 24 February, so the whole history counts.
 */
async function agingOf(companyId: number, name: 'ar-aging' | 'ap-aging') {
  const { agingBuckets } = await runReport(companyId, name, { asOfDate: '2026-03-31' });
  const sums: Record<string, number> = {};
  for (const document of Object.values(agingBuckets).flat() as any[]) {
    const party = document.customerName ?? document.vendorName;
    // Rounded to cents after each addition, as sums of fractions drift and deepEqual compares
    // exactly.
    sums[party] = Math.round(((sums[party] ?? 0) + document.amountDue) * 100) / 100;
  }
  // Somebody whose documents cancel out, such as 20 and -20, is left out, like somebody who has
  // none.
  return Object.fromEntries(Object.entries(sums).filter(([, sum]) => sum !== 0));
}

/**
 * Prepares a new company for one history and returns what the tests work with. The job "Ann:Job 1"
 * occurs in histories but is not among the customers sent here, so the import meets a name that
 * phase 1 was not given.
 */
async function moveIn(seed: number) {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  await run('execute-phase1', {
    accounts: Object.entries(chart).map(([account_name, account_type]) => ({ account_name, account_type })),
    customers: [{ customer_name: 'Ann' }, { customer_name: 'Bob' }],
    vendors: [{ vendor_name: 'Paper Co' }, { vendor_name: 'Lamp Co' }],
  });
  /** Fails unless everybody owes and is owed what these entries come to. */
  const check = async (entries: OtherEntry[]) => {
    // These two are called for the checks they make themselves; what they return is not used here.
    await checkReceivables(books.companyId);
    await readPayables(books.companyId);
    assert.deepEqual(await agingOf(books.companyId, 'ar-aging'), openBalances(entries, AR!, '2026-12-31'));
    // A bill of 20 is -20 on Accounts Payable but 20 in the report, so the sign is turned before
    // comparing.
    const owed = Object.entries(openBalances(entries, AP!, '2026-12-31')).map(([name, amount]) => [name, -amount]);
    assert.deepEqual(await agingOf(books.companyId, 'ap-aging'), Object.fromEntries(owed));
  };
  // The tests go on drawing from the same numbers after makeHistory, so their own choices repeat
  // with the seed as well.
  return { books, send, run, random: randomNumbers(seed), check };
}

// Imports the first thirty entries, then all sixty, then takes the second import back. The
// balances have to fit the entries after each of these steps.
for (let seed = 1; seed <= seeds; seed++)
  test(`history ${seed}`, async () => {
    const { books, send, run, random, check } = await moveIn(seed);
    const history = makeHistory(random);
    const bring = async (entries: OtherEntry[]) => {
      // Reading and importing are two requests: the first answers with a fileId, and phase 3 takes
      // the entries from there.
      const { fileId } = await send('parse-transactions', 'history.csv', journalExport(entries));
      const { batchId, failedTransactions } = await run('execute-phase3', { fileId });
      assert.deepEqual(failedTransactions, []);
      // In about half of the cases documents are built here and then once more by the caller, so
      // building them twice must come to the same.
      if (random(2)) await run('synthesize-bills-invoices', {});
      return batchId;
    };
    const half = history.slice(0, 30);
    await bring(half);
    await run('synthesize-bills-invoices', {});
    await check(half);
    // The first thirty entries are sent a second time here. If they were not known again, their
    // balances would double and the next check would fail.
    const later = await bring(history);
    await run('synthesize-bills-invoices', {});
    await check(history);
    assert.equal((await books.delete(`/api/qb-import-batches/${later}`)).status, 200);
    // Deleting the later batch must leave what the first one brought, with its documents, as
    // nothing is built again before this check.
    await check(half);
  });

/** What the reports by customer or vendor say of it: a row for each line on the account. */
const listOf = (entries: readonly OtherEntry[], account: string) =>
  entries.flatMap(({ type, date, num = '', name = '', lines }) =>
    Object.entries(lines).flatMap(([line, amount]) =>
      line.split('|')[0] === account ? [{ type, date, num, name: line.split('|')[1] ?? name, amount }] : [],
    ),
  );

// The same kind of history, but for a company that starts from a trial balance, and with
// everything deleted at the end. Seeds begin at 101, so by default these are other histories than
// those above.
for (let seed = 1; seed <= seeds; seed++)
  test(`history ${seed} after opening balances`, async () => {
    const { books, send, run, random, check } = await moveIn(100 + seed);
    const history = makeHistory(random);
    const migrationDate = '2026-01-31';
    // The opening balances already contain January, yet the file sent below has the whole history.
    // The last check therefore also fails if January counts twice.
    const opening = trialBalance(history, migrationDate);
    const { records } = await send('parse-trial-balance', 'trial.csv', trialBalanceExport(opening), { migrationDate });
    await run('execute-phase2', { migrationDate, trialBalance: records });
    const { fileId } = await send('parse-transactions', 'history.csv', journalExport(history));
    await run('execute-phase3', { fileId });
    // The lists by customer and vendor then meet either documents that were already built or none.
    // Balances by name are compared only after those lists are in.
    if (random(2)) {
      await run('synthesize-bills-invoices', {});
      await checkReceivables(books.companyId);
      await readPayables(books.companyId);
    }
    // Sends everything in one chunk, which is therefore also the last.
    await run('import-detailed-bills-invoices', {
      customerTransactions: listOf(history, AR!),
      vendorTransactions: listOf(history, AP!),
      chunkInfo: { isLast: true },
    });
    await check(history);

    const { history: batches } = (await books.get('/api/qb-import/history')).body;
    // Takes back one batch after the other, in the order the history lists them, and reads the
    // balances after each, so that no step in between may leave the books broken.
    for (const { id } of batches) {
      const { status, body } = await books.delete(`/api/qb-import-batches/${id}`);
      assert.equal(status, 200, JSON.stringify(body));
      await readBalances(books.companyId);
      // Only after the first deletion, so the following ones have to cope with documents that were
      // built anew.
      if (id === batches[0].id) {
        // The history builds its documents again.
        await run('synthesize-bills-invoices', {});
        await checkReceivables(books.companyId);
        await readPayables(books.companyId);
      }
    }
    // One row with four counts. They are cast because count(*) is a bigint in PostgreSQL, while
    // the comparison below is with plain numbers.
    const { rows } = await query(
      `SELECT (SELECT count(*)::integer FROM transactions WHERE company_id = $1) AS entries,
         (SELECT count(*)::integer FROM invoices WHERE company_id = $1) AS invoices,
         (SELECT count(*)::integer FROM bills WHERE company_id = $1) AS bills,
         (SELECT count(*)::integer FROM customer_payments WHERE company_id = $1) AS payments`,
      [books.companyId],
    );
    assert.deepEqual(rows, [{ entries: 0, invoices: 0, bills: 0, payments: 0 }]);
  });
