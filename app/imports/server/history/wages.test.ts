import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importer, journalExport } from '../../../../tools/testing/other-product.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

test('paychecks of the history tell viewers no more than those that are written here', async () => {
  const books = await (await (await startTestServer()).register()).createCompany();
  const { send, run } = importer(books);
  const paycheck = {
    ...{ type: 'Paycheck', date: '2026-03-06', num: '2001', name: 'Ada Quillfeather' },
    lines: { Wages: 4321.09, 'Business Checking': -3703.32, 'Withheld Taxes': -617.77 },
  };
  // What can't be read is told with all that the file says of it.
  const broken = 'Paycheck,03/99/2026,2002,Ada Quillfeather,,Wages,4321.09,0';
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
  const secrets = /Quillfeather|4,?321\.09|617\.77/;
  const tellWages = async (reader: typeof books) => {
    const answers = await Promise.all(paths.map(async (path) => JSON.stringify((await reader.get(path)).body)));
    return paths.filter((_, place) => secrets.test(answers[place]!));
  };
  assert.deepEqual(await tellWages(viewer), []);
  assert.equal((await tellWages(books)).length, 3);
  const [entry] = (await viewer.get(`/api/transactions?${period}`)).body.transactions;
  assert.deepEqual([entry.description, entry.total_amount], ['Payroll', '3703.32']);
});
