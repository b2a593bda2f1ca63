/*
 * Sends small files to the running server twice over, as people would: first without decisions, to
 * learn which lines are in doubt, then with decisions under the keys from that answer. The files
 * go along each time, because the second request is worked out from them anew. The corrected chart
 * is finally fed to the parser for master data, to show that an import accepts it. A separate test
 * covers the words taken from addresses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { extractStreetWords } from '../../common/duplicate-accounts.ts';

const session = await (await (await startTestServer()).register()).createCompany();

/**
 * Both houses have "Repairs" but only Maple House has "Rent", and the chart knows just the last
 * parts. Check 1 mentions Oak in its memo, check 3 is Bob's, whose other check is for Rent, and
 * bill 4 gives no hint.
 */
const files = {
  hierarchyFile: 'Account\nMaple House\nMaple House:Repairs\nMaple House:Rent\nOak House\nOak House:Repairs\nBank\n',
  chartOfAccountsFile:
    'Account,Type\nMaple House,Expense\nRepairs,Expense\nRent,Expense\nOak House,Expense\nBank,Bank\n',
  transactionsFile: `Type,Date,Num,Name,Memo,Account,Split,Amount
Check,01/05/2025,1,Ann,Roof of 12 Oak Street,Bank,Repairs,-50.00
Check,01/05/2025,1,Ann,Roof of 12 Oak Street,Repairs,Bank,50.00
Check,01/06/2025,2,Bob,,Bank,Rent,-10.00
Check,01/06/2025,2,Bob,,Rent,Bank,10.00
Check,01/07/2025,3,Bob,,Bank,Repairs,-20.00
Check,01/07/2025,3,Bob,,Repairs,Bank,20.00
Bill,01/08/2025,4,Cid,,Bank,Repairs,-30.00
Bill,01/08/2025,4,Cid,,Repairs,Bank,30.00
`,
  vendorTransFile: 'Type,Date,Num,Name,Memo,Account,Split,Amount\nCheck,01/05/2025,1,Ann,,Bank,Repairs,-50.00\n',
};

const path = '/api/qb-import/fix-duplicate-children';

function send(decisions: Record<string, unknown> = {}) {
  // Without decisions neither field is in the form, and that is what makes a request the first
  // one.
  const form = new FormData();
  for (const [name, value] of Object.entries(decisions)) form.append(name, JSON.stringify(value));
  for (const [name, text] of Object.entries(files)) form.append(name, new File([text], `${name}.csv`));
  return session.post(path, form);
}

test('lines that name an account of several parents are told apart, and corrected files can be imported', async () => {
  const { body } = await send();
  assert.deepEqual(
    body.reviewItems.map((item: any) => [item.suggestedPath, item.lines.length]),
    [
      ['Oak House:Repairs', 2],
      ['Maple House:Repairs', 2],
      ['Repairs-NEEDS REVIEW', 2],
    ],
  );
  // Counts transactions, not lines: checks 1 and 3 have two lines each, while the one for Rent is
  // not in doubt.
  assert.deepEqual(body.typeStats, { Check: { count: 2, items: 2 }, Bill: { count: 1, items: 1 } });
  assert.equal(body.fixedCSV, undefined);

  const [, maple, open] = body.reviewItems;
  // The Oak item gets no decision, so its suggestion applies. The skipped one keeps its bare
  // "Repairs", and the custom one takes the path after the colon.
  const confirmedMappings = { [maple.key]: '__SKIP__', [open.key]: '__CUSTOM:Maple House:Repairs' };
  const fixed = (await send({ autoDumpTypes: [], confirmedMappings })).body;
  // The sixth column is Account. The empty last value comes from the line break at the end of the
  // file.
  assert.deepEqual(
    fixed.fixedCSV.split('\r\n').map((row: string) => row.split(',')[5] ?? ''),
    ['Account', 'Bank', 'Oak House:Repairs', 'Bank', 'Rent', 'Bank', 'Repairs', 'Bank', 'Maple House:Repairs', ''],
  );
  // This list has no memo to go by, so Oak House can only come from the same check in the ledger.
  assert.match(fixed.fixedVendorCSV, /Bank,Oak House:Repairs,-50\.00/);

  const dumped = (await send({ autoDumpTypes: ['Check'], confirmedMappings: {} })).body;
  const form = new FormData();
  form.append('file', new File([dumped.fixedAccountsCSV], 'accounts.csv'));
  form.append('dataType', 'accounts');
  const { records } = (await session.post('/api/qb-import/parse-master-data', form)).body;
  // Added accounts come after those of the hierarchy, so the one for review is last, with the type
  // of the other "Repairs".
  assert.deepEqual(records.map((record: any) => `${record.account_name} ${record.account_type}`).slice(-3), [
    'Oak House:Repairs Expense',
    'Bank Bank',
    'Repairs-NEEDS REVIEW Expense',
  ]);
});

test('words of an address', () => {
  const cases: [string, string[]][] = [
    ['', []],
    ['12 Maple Street', ['maple']],
    ['Roof at Oak and Elm Court', ['roof', 'oak', 'elm', 'court']],
    ['no. 7', []],
  ];
  for (const [text, words] of cases) assert.deepEqual(extractStreetWords(text), words);
});
