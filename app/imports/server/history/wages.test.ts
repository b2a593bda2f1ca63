/*
 * Checks that wages brought by an imported history stay hidden from members who may not see them,
 * over HTTP and against a running test server. Both tests share one registered owner, but each
 * creates its own company, so their books don't mix. Each uploads a journal as a file, runs the
 * import with the `fileId` it got, and then asks the same routes as the owner and as a lesser
 * member. The first covers reading, with a viewer; the second covers changing and copying, with a
 * bookkeeper. Within a test the order matters, since later checks count on what earlier steps left
 * in the books.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importer, journalExport } from '../../../../tools/testing/other-product.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();

test('paychecks of the history tell viewers no more than those that are written here', async () => {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  const paycheck = {
    ...{ type: 'Paycheck', date: '2026-03-06', num: '2001', name: 'Ada Quillfeather' },
    lines: { Wages: 4321.09, 'Business Checking': -3703.32, 'Withheld Taxes': -617.77 },
  };
  // What can't be read is told with all that the file says of it.
  const broken = 'Paycheck,03/99/2026,2002,Ada Quillfeather,,Wages,4321.09,0';
  // The first paycheck balances: 4321.09 less 3703.32 and 617.77 is 0. The broken row has the 99th
  // of March as its date, so it can't be read and ends among the failed ones, whose raw text holds
  // the same name and wages.
  const { fileId } = await send('parse-transactions', 'history.csv', journalExport([paycheck], [broken]));
  const { batchId, imported, failedTransactions } = await run('execute-phase3', { fileId });
  assert.deepEqual([imported, failedTransactions.length], [1, 1]);

  const viewer = await books.addMember('viewer');
  const period = 'dateFrom=2026-01-01&dateTo=2026-12-31';
  const paths = [
    `/api/transactions?${period}`,
    `/api/export/journal?${period}`,
    '/api/qb-import/history',
    `/api/qb-import/batches/${batchId}/outcome`,
    '/api/audit-log',
  ];
  // The comma is optional, so the wages are found both as 4,321.09 and as 4321.09. The net pay of
  // 3703.32 is left out on purpose: viewers may see what left the bank.
  const secrets = /Quillfeather|4,?321\.09|617\.77/;
  // Answers the paths that gave something away rather than a yes or no, so a failing assertion
  // names the route.
  const tellWages = async (reader: typeof books) => {
    const answers = await Promise.all(paths.map(async (path) => JSON.stringify((await reader.get(path)).body)));
    return paths.filter((_, place) => secrets.test(answers[place]!));
  };
  assert.deepEqual(await tellWages(viewer), []);
  // The counterpart of the check above: the owner does find the secrets under three of the paths.
  // Without it, an empty list for the viewer could just as well mean that the pattern matches
  // nothing.
  assert.equal((await tellWages(books)).length, 3);
  const [entry] = (await viewer.get(`/api/transactions?${period}`)).body.transactions;
  // The name is replaced by a general word, and the total is the net pay instead of the gross
  // wages.
  assert.deepEqual([entry.description, entry.total_amount], ['Payroll', '3703.32']);
});

test('whoever may not see a paycheck of the history neither changes nor copies it, and corrections keep the secret', async () => {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  const row = (account: string, debit: string, credit: string, memo = '') =>
    `Paycheck,03/06/2026,2001,Ada Quillfeather,${memo},${account},${debit},${credit}`;
  const rows = [
    row('Wages', '4321.09', ''),
    row('Business Checking', '', '3703.32'),
    row('Sales Tax Payable', '', '617.77', 'Federal Withholding'),
  ];
  // She also sells to the company.
  const vendor = (await books.post('/api/vendors', { vendorName: 'Ada Quillfeather' })).body.id;
  const { fileId } = await send('parse-transactions', 'history.csv', journalExport([], rows));
  assert.equal((await run('execute-phase3', { fileId })).imported, 1);
  const list = async (reader: typeof books) => (await reader.get('/api/transactions')).body.transactions as any[];
  const [paycheck] = await list(books);
  const path = `/api/transactions/${paycheck.id}`;
  // Parted so that the transaction can be sent back below, once with its lines as they are and
  // once with changed ones.
  const { entries, ...header } = (await books.get(path)).body;

  const clerk = await books.addMember('bookkeeper');
  const bulk = (operation: string) => ({ operation, transactionIds: [paycheck.id] });
  const seen = (await clerk.get(path)).body;
  // The clerk may open the transaction, and is told there why it can't be changed.
  assert.match(seen.owner_refusal, /pays employees/);
  assert.deepEqual((await clerk.get(`/api/vendors/${vendor}/transactions`)).body, []);
  // All five requests are sent while the array is built, and then checked one by one. Each must be
  // refused, the last although it sends the transaction back unchanged; the steps below need the
  // paycheck as it was.
  for (const attempt of [
    clerk.post('/api/transactions/bulk', bulk('Duplicate Selected')),
    clerk.post('/api/transactions/bulk', bulk('Delete Selected')),
    clerk.post(`${path}/void`, {}),
    clerk.delete(path),
    clerk.put(path, { ...header, entries }),
  ])
    await expectRefusal(attempt, 403, /pays employees/);

  // A withholding on the wrong account is found among them, and the wages may move to another one.
  assert.equal((await books.get('/api/repair/payroll-tax-misposting')).body.total_misposted, 617.77);
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const salaries = accounts.find((account) => account.account_name === 'Salaries and Wages')!.id;
  // Only the wages move to another account; amounts and the other lines stay, so the transaction
  // still balances.
  const moved = entries.map((line: any) =>
    line.account_name.startsWith('Wages') ? { ...line, account_id: salaries } : line,
  );
  const saved = await books.put(path, { ...header, entries: moved });
  assert.equal(saved.status, 200, JSON.stringify(saved.body));
  assert.equal((await books.post('/api/transactions/bulk', bulk('Duplicate Selected'))).status, 200);
  // Two by now, the corrected paycheck and the owner's copy of it. Both must still look like
  // payroll to the clerk, though the wages no longer lie on the account that the file named.
  const shown = await list(clerk);
  assert.deepEqual(
    shown.map((entry) => [entry.description, entry.total_amount]),
    [
      ['Payroll', '3703.32'],
      ['Payroll', '3703.32'],
    ],
  );
  // Of the three lines the clerk gets one, in the original and in the copy.
  for (const { id } of shown) assert.equal((await clerk.get(`/api/transactions/${id}`)).body.entries.length, 1);
});
