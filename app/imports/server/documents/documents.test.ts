/*
 * Runs imports of another product's books against a real test server and looks at the documents
 * that come of them. Each test moves a fresh company in by way of moveIn, sends exported files or
 * lists through the import's routes, and compares invoices, bills and balances as the API answers
 * them. The tests share one server and one owner but no company, so none depends on what another
 * has booked. The order within a test matters: lists come before the history, and the synthesize
 * step comes after the entries it is to work on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import {
  importer,
  journalExport,
  type OtherEntry,
  trialBalanceExport,
} from '../../../../tools/testing/other-product.ts';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

/**
 * Started once, while the module loads. Companies are what keeps the tests apart.
 */
const owner = await (await startTestServer()).register();

/**
 * Names and types of the accounts that each company begins with. The entries below refer to
 * accounts by these names, and a name that is absent here counts as unknown to the import.
 */
const chart = {
  Checking: 'Bank',
  'Undeposited Funds': 'Other Current Asset',
  'Accounts Receivable': 'Accounts Receivable',
  'Accounts Payable': 'Accounts Payable',
  Sales: 'Income',
  Supplies: 'Expense',
};

/**
 * Creates a company, brings its accounts, customers and vendor in, and answers the helpers bound
 * to that company.
 */
async function moveIn() {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  const lists = {
    accounts: Object.entries(chart).map(([account_name, account_type]) => ({ account_name, account_type })),
    customers: [{ customer_name: 'Ann' }, { customer_name: 'Bob' }],
    vendors: [{ vendor_name: 'Paper Co' }],
  };
  // This has to come before the accounts are read below, since it is what creates them.
  await run('execute-phase1', lists);
  // Importing takes two requests: the first uploads the file and answers its id, the second books
  // what the file holds. The response is handed back unjudged, so a test can expect a refusal as
  // well as a success.
  const importHistory = async (entries: OtherEntry[], agreed = '') => {
    const { fileId } = await send('parse-transactions', 'history.csv', journalExport(entries));
    return books.post(`/api/qb-import/execute-phase3${agreed}`, { fileId });
  };
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  // Looks in the list that was read right after the first phase. Accounts that come later, such as
  // those in suspense, aren't found here, and an unknown name throws.
  const accountId = (name: string) => accounts.find((account) => account.account_name === name)!.id;
  // Each invoice becomes customer, total and paid amount, so 60 paid on 100 reads ['Ann', 100,
  // 60]. Sorting makes the comparison independent of the order in which the API lists them.
  const invoices = async () =>
    ((await books.get('/api/invoices')).body as any[])
      .map((invoice) => [invoice.customer_name, Number(invoice.total_amount), Number(invoice.amount_paid)])
      .sort();
  const check = async () => {
    await checkReceivables(books.companyId);
    await readPayables(books.companyId);
  };
  return { books, run, send, importHistory, accountId, invoices, check };
}

// No synthesize step runs here: the charge is there as soon as the history is in. It is then
// changed through its entry, paid in part, and from then on the entry is held fast.
test('a charge within a journal entry follows the entry until somebody has paid it', async () => {
  const { books, importHistory, accountId, invoices, check } = await moveIn();
  const date = '2026-01-05';
  // Debits are above 0 and credits below. What follows the bar is the name on that single line,
  // unlike the name of a whole entry in other tests.
  const lines = { 'Accounts Receivable|Ann': 75, Sales: -75 };
  assert.equal((await importHistory([{ type: 'General Journal', date, num: '5', lines }])).status, 200);
  assert.deepEqual(await invoices(), [['Ann', 75, 0]]);
  const [invoice] = (await books.get('/api/invoices')).body;
  // This is the form that chargeNumber builds from the line's id.
  assert.match(invoice.invoice_number, /^QBJ-\d+$/);

  const { transactions } = (await books.get('/api/transactions?limit=5')).body;
  const [entry] = transactions;
  // Sends the whole entry again, both lines included, with another amount and customer but the
  // same date and number.
  const change = (amount: number, customerId: number) =>
    books.put(`/api/transactions/${entry.id}`, {
      ...{ transaction_date: date, transaction_type: 'General Journal', reference_number: '5' },
      entries: [
        { account_id: accountId('Accounts Receivable'), debit: amount, entity_type: 'customer', entity_id: customerId },
        { account_id: accountId('Sales'), credit: amount },
      ],
    });
  const customers = (await books.get('/api/customers')).body as { id: number; customer_name: string }[];
  const bob = customers.find((customer) => customer.customer_name === 'Bob')!.id;
  assert.equal((await change(90, bob)).status, 200);
  // Still one invoice, now of Bob and over 90. A second one, or one left with Ann, would fail
  // here.
  assert.deepEqual(await invoices(), [['Bob', 90, 0]]);
  await check();

  const [charge] = (await books.get('/api/invoices')).body;
  // 40 of 90 is enough: a part payment already stops both the change and the deletion below.
  const payment = { payment_date: date, payment_amount: 40, deposit_to_account_id: accountId('Checking') };
  const applications = [{ invoice_id: charge.id, amount_applied: 40 }];
  assert.equal((await books.post(`/api/customers/${bob}/payments`, { ...payment, applications })).status, 201);
  const paid = `Invoice ${charge.invoice_number} stands for a line of this entry and was paid already. Leave that unapplied first.`;
  await expectRefusal(change(60, bob), 400, paid);
  await expectRefusal(books.delete(`/api/transactions/${entry.id}`), 400, paid);
  await check();

  // Its number says which line it stands for, and is none that the house's own go on from.
  const own = await books.post('/api/invoices', { customer_id: bob, invoice_date: date, items: [{ unit_price: 10 }] });
  assert.equal(own.body.invoice_number, 'INV-0001');
});

// The sale and its payment come in two files and so in two batches, which lets the payment be
// taken back alone.
test('a payment of a later file settles the invoice of an earlier one, until it is taken back', async () => {
  const { books, run, importHistory, invoices, check } = await moveIn();
  const sale = { 'Accounts Receivable': 100, Sales: -100 };
  await importHistory([{ type: 'Invoice', date: '2026-01-05', num: '1001', name: 'Ann', lines: sale }]);
  await run('synthesize-bills-invoices', {});
  assert.deepEqual(await invoices(), [['Ann', 100, 0]]);
  // Ann pays 60 of her 100. The name stands on the entry this time, not on the receivable line.
  const lines = { Checking: 60, 'Accounts Receivable': -60 };
  const { body } = await importHistory([{ type: 'Payment', date: '2026-02-05', num: '7', name: 'Ann', lines }]);
  await run('synthesize-bills-invoices', {});
  assert.deepEqual(await invoices(), [['Ann', 100, 60]]);
  await check();
  // This is the batch of the second file. The invoice belongs to the first and must stay, with its
  // paid amount back at 0.
  assert.equal((await books.delete(`/api/qb-import-batches/${body.batchId}`)).status, 200);
  assert.deepEqual(await invoices(), [['Ann', 100, 0]]);
  await check();
  const [invoice] = (await books.get('/api/invoices')).body;
  const next = { customer_id: invoice.customer_id, invoice_date: '2026-02-05', items: [{ unit_price: 10 }] };
  // An imported invoice number does move the count on: after 1001 comes INV-1002. Numbers
  // beginning with QBJ don't, as the test before this one shows.
  assert.equal((await books.post('/api/invoices', next)).body.invoice_number, 'INV-1002');
});

// The opening balances hold 200 that no payment in these books explains, and the history then
// deposits just that sum.
test('money that waited to be deposited over there belongs to no payment, and a deposit of the history takes it', async () => {
  const { run, send, importHistory, check } = await moveIn();
  const migrationDate = '2025-12-31';
  // The three add up to 0, as a trial balance must: 200 + 50 - 250.
  const balances = { 'Undeposited Funds': 200, Checking: 50, Sales: -250 };
  const { records } = await send('parse-trial-balance', 'trial.csv', trialBalanceExport(balances), { migrationDate });
  await run('execute-phase2', { migrationDate, trialBalance: records });
  await check();
  // The deposit comes a day before the only payment, so that payment of 30 can't be what it took.
  // Undeposited funds go from 200 to 0 and then to 30.
  await importHistory([
    { type: 'Deposit', date: '2026-01-03', lines: { Checking: 200, 'Undeposited Funds|Ann': -200 } },
    {
      type: 'Payment',
      date: '2026-01-04',
      name: 'Ann',
      lines: { 'Undeposited Funds': 30, 'Accounts Receivable': -30 },
    },
  ]);
  await run('synthesize-bills-invoices', {});
  await check();
});

// Covers the way of an unknown account name from suspense to a real account, and that the choice
// is remembered for later files.
test('what no account is called waits in suspense, and the next file knows where it went', async () => {
  const { books, run, importHistory, accountId, check } = await moveIn();
  // 'Office Stuff' isn't in the chart, yet the import succeeds and keeps its 20 under the original
  // name.
  const check1 = { type: 'Check', date: '2026-01-05', num: '1', lines: { Checking: -20, 'Office Stuff': 20 } };
  assert.equal((await importHistory([check1])).status, 200);
  const { suspenseAccounts } = (await books.get('/api/qb-import/suspense-accounts')).body;
  assert.deepEqual(
    suspenseAccounts.map((account: any) => [account.original_name, account.balance]),
    [['Office Stuff', 20]],
  );
  const mapping = { suspenseAccountId: suspenseAccounts[0].id, targetAccountId: accountId('Supplies') };
  // Checking is an ordinary account. Were it accepted, the route would move balances that no
  // import had parked.
  const own = { suspenseAccountId: accountId('Checking'), targetAccountId: accountId('Supplies') };
  await expectRefusal(
    books.post('/api/qb-import/resolve-suspense', { mappings: [own] }),
    400,
    'Checking is no suspense account of an import',
  );
  await run('resolve-suspense', { mappings: [{ ...mapping, deleteSuspense: true }] });
  // The same check under another number, so it is booked as a second one. Its unknown name now
  // leads straight to Supplies, hence 20 + 20 there, -40 in Checking, and no new suspense account.
  await importHistory([{ ...check1, num: '2' }]);
  const { Supplies, Checking } = await readBalances(books.companyId);
  assert.deepEqual([Supplies, Checking], [40, -40]);
  assert.deepEqual((await books.get('/api/qb-import/suspense-accounts')).body.suspenseAccounts, []);
  await check();
});

// The year is closed only after a first history has gone in, so the second one meets a closed
// year.
test('a history in a closed year asks before it opens that year, and leaves nothing when it may not', async () => {
  const { books, importHistory } = await moveIn();
  const entry = { type: 'Check', date: '2025-06-05', num: '1', lines: { Checking: -20, Supplies: 20 } };
  await importHistory([entry]);
  assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' })).status, 200);
  const later = [{ ...entry, num: '2' }];
  // The query names no year as agreed to, and the answer is 409 rather than a booking.
  const asked = await importHistory(later, '?agreed=');
  assert.equal(asked.status, 409, JSON.stringify(asked.body));
  // Answers how many imports the history lists, not their names.
  const names = async () => (await books.get('/api/qb-import/history')).body.history.length;
  // The lists of moveIn and the first file make 2. A third would mean that the refused import had
  // left a trace.
  assert.equal(await names(), 2);
  // Agreeing names the end of the year in question. The entry is then booked and one year reported
  // as reopened.
  const { status, body } = await importHistory(later, '?agreed=2025-12-31');
  assert.deepEqual([status, body.imported, body.reopenedYears?.length], [200, 1, 1], JSON.stringify(body));
});

// Sets a bill that was entered by hand beside a history with a credit and a payment for the same
// vendor, and expects the bill to stay unpaid.
test('what people have entered themselves is not paid by the history, and names that say nothing charge nobody', async () => {
  const { books, run, importHistory, invoices, check } = await moveIn();
  const vendor = (await books.get('/api/vendors')).body[0];
  const bill = { vendor_id: vendor.id, bill_date: '2026-01-02', items: [{ description: 'Paper', unit_price: 40 }] };
  assert.equal((await books.post('/api/bills', bill)).status, 201);
  // The credit of 30 would fit into the open bill of 40, which makes it a real temptation. The
  // check names nobody, and 'N:Job' is no customer of these books.
  await importHistory([
    {
      type: 'Bill Credit',
      date: '2026-01-05',
      num: 'C1',
      name: 'Paper Co',
      lines: { 'Accounts Payable': 30, Supplies: -30 },
    },
    { type: 'Check', date: '2026-01-06', num: '1', lines: { Checking: -5, Supplies: 5 } },
    { type: 'Bill Pmt -CCard', date: '2026-01-07', name: 'Paper Co', lines: { 'Accounts Payable': 3, Checking: -3 } },
    { type: 'General Journal', date: '2026-01-08', lines: { 'Accounts Receivable|N:Job': 9, Sales: -9 } },
  ]);
  const preview = (await books.get('/api/qb-import/synthesize-preview')).body;
  // Only the card payment to Paper Co counts as waiting for a document. The journal line of
  // 'N:Job' appears nowhere, though it stands on receivables.
  assert.deepEqual(preview, {
    orphan_bills: 0,
    orphan_bill_payments: 1,
    orphan_invoices: 0,
    orphan_invoice_payments: 0,
  });
  const { stats } = await run('synthesize-bills-invoices', {});
  // The credit is neither lost nor an error: it stays open, as no bill of the import is there to
  // take it.
  assert.deepEqual([stats.vendorCreditsLeftOpen, stats.vendorCreditsApplied, stats.errors], [1, 0, []]);
  const stored = (await books.get('/api/bills')).body.find((each: any) => Number(each.total_amount) === 40);
  assert.equal(Number(stored.amount_paid), 0);
  assert.deepEqual(await invoices(), []);
  await check();
});

// Follows one batch through its states: processing after the first part, failed after the second,
// and gone once it is taken back.
test('lists that come in parts leave what was brought when a later part fails, to be taken back', async () => {
  const { books, run, invoices, check } = await moveIn();
  const row = (num: string, amount: number, date = '2026-01-05') => {
    return { type: 'Invoice', date, num, name: 'Ann', item: 'Lamp', amount };
  };
  // Without a batchId the first part opens a batch, and isLast keeps that open. 'Nobody' is no
  // customer, so that row is skipped while the other two become invoices. The item 'Lamp' is
  // reported once, however many rows name it.
  const first = await run('import-detailed-bills-invoices', {
    customerTransactions: [row('1', 20), row('2', 30), { ...row('3', 5), name: 'Nobody' }],
    chunkInfo: { isLast: false },
  });
  assert.deepEqual([first.invoicesCreated, first.invoicesSkipped, first.unmatchedItemNames], [2, 1, ['Lamp']]);
  const { batchId } = first;
  const send = (customerTransactions: object[]) =>
    books.post('/api/qb-import/import-detailed-bills-invoices', {
      customerTransactions,
      chunkInfo: { batchId, isLast: true },
    });
  const statusOf = async () => {
    const { history } = (await books.get('/api/qb-import/history')).body;
    return history.find((batch: any) => batch.id === batchId)?.status;
  };
  assert.equal(await statusOf(), 'processing');
  await expectRefusal(send([row('4', 9, 'soon')]), 400, 'The date "soon" of Ann can\'t be read');
  // The unreadable date fails the batch but doesn't undo the earlier part: both invoices are still
  // there.
  assert.deepEqual([await statusOf(), (await invoices()).length], ['failed', 2]);
  // A row that is good in itself is refused too, since a failed batch takes no further parts.
  await expectRefusal(send([row('4', 9)]), 400, 'This import has ended already. Please begin a new one.');
  assert.equal((await books.delete(`/api/qb-import-batches/${batchId}`)).status, 200);
  assert.deepEqual(await invoices(), []);
  await check();
});

// The lists go in first here, and the history then tells the same three transactions as entries.
test('lists of documents and the history may come in either order', async () => {
  const { run, importHistory, invoices, check } = await moveIn();
  // In these lists the payment is below 0, and so is the bill, while the invoice is above.
  const customerTransactions = [
    { type: 'Invoice', date: '2026-01-05', num: '1', name: 'Ann', item: 'Lamp', amount: 20 },
    { type: 'Payment', date: '2026-01-09', num: '8', name: 'Ann', amount: -15 },
  ];
  const vendorTransactions = [{ type: 'Bill', date: '2026-01-05', num: 'B1', name: 'Paper Co', amount: -12 }];
  await run('import-detailed-bills-invoices', {
    customerTransactions,
    vendorTransactions,
    chunkInfo: { isLast: true },
  });
  await importHistory([
    { type: 'Invoice', date: '2026-01-05', num: '1', name: 'Ann', lines: { 'Accounts Receivable': 20, Sales: -20 } },
    { type: 'Bill', date: '2026-01-05', num: 'B1', name: 'Paper Co', lines: { 'Accounts Payable': -12, Supplies: 12 } },
    { type: 'Payment', date: '2026-01-09', num: '8', name: 'Ann', lines: { Checking: 15, 'Accounts Receivable': -15 } },
  ]);
  await run('synthesize-bills-invoices', {});
  // One invoice over 20 with 15 paid. Had the history made its own documents as well, Ann would
  // show up twice.
  assert.deepEqual(await invoices(), [['Ann', 20, 15]]);
  await check();
});

// The same sale is imported properly first, so accepting either list would bring it in once more.
test('a list by customer or vendor is no history, which would book its transactions a second time', async () => {
  const { books, importHistory } = await moveIn();
  const lines = { 'Accounts Receivable': 75, Sales: -75 };
  assert.equal(
    (await importHistory([{ type: 'Invoice', date: '2026-01-05', num: '5', name: 'Ann', lines }])).status,
    200,
  );
  // Builds the upload by hand, because these files aren't journals as journalExport writes them.
  // It only parses them and books nothing.
  const choose = (rows: readonly string[]) => {
    const form = new FormData();
    form.set('file', new Blob([rows.join('\n')]), 'list.csv');
    return books.post('/api/qb-import/parse-transactions', form);
  };
  const invoice = 'Invoice,01/05/2026,5';
  // Names stand on rows of their own above their transactions, and no column or title says that
  // they are customers.
  const belowNames = [
    ',Type,Date,Num,Account,Split,Amount',
    'Ann',
    `,${invoice},Accounts Receivable,Sales,75.00`,
    'Total Ann,,,,,,75.00',
  ];
  // Here the title gives the list away, and the name has a column.
  const withTitle = [
    'Transaction List by Customer',
    'Type,Date,Num,Name,Account,Amount',
    `${invoice},Ann,Accounts Receivable,75.00`,
  ];
  for (const list of [belowNames, withTitle])
    await expectRefusal(choose(list), 400, /This file lists transactions by customer or vendor/);
  // Only the heading and its total change, from a customer to an account. The columns stay as they
  // were, so it is what the rows are grouped by that decides.
  const byAccount = belowNames.map((row) => row.replace('Ann', '1200 · Accounts Receivable'));
  assert.equal((await choose(byAccount)).status, 200);
});
