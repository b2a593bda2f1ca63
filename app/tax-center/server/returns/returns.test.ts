/*
 * Tests the returns from the books to the finished files, mostly through the API of a running test
 * server. Most tests set up a company with `fileReturn`, which connects its accounts to the
 * proposed lines, then post a few entries and compare worksheet, trial balance or export with
 * amounts worked out by hand. Server and owner are shared, and each test that needs books creates
 * its own companies, so entries of one don't reach another. Settings that a test needs directly
 * are written to the database.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { read, utils } from '@e965/xlsx';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { closeFiscalYear } from '../../../ledger/server/year-end/year-end.ts';
import { type LineSuggestion, matchScheduleCLine, suggestLines } from '../../common/returns/line-matching.ts';
import type { ReturnForm } from '../../common/returns/official-lines.ts';
import { taxLineCatalogue } from '../../common/returns/tax-lines.ts';
import type { ReturnWorksheet, TaxCategory, TaxTrialBalance } from '../../common/returns/tax-year.ts';
import { buildTaxTrialBalance, roundToDollars, trialBalanceWorkbook } from './tax-trial-balance.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * For `closeFiscalYear`, which is called directly here and not through the API.
 */
const actor = { id: -1, ip: '' };

/** A company with the default chart, each account on the line of the return that the program proposes. */
async function fileReturn(form: ReturnForm, name?: string) {
  // The form is chosen first, then the proposals are saved like a user's own connections. The
  // count of updated accounts must equal that of the proposals, so a mapping that is silently
  // skipped fails here and not in a later amount.
  const books = await owner.createCompany(name);
  assert.equal((await books.put('/api/tax/form', { tax_form: form })).status, 200);
  const mappings = await proposals(books, form);
  assert.equal((await books.post('/api/accounts/tax-lines', { mappings })).body.updated, mappings.length);
  const { rows } = await query('SELECT id, account_name FROM accounts WHERE company_id = $1', [books.companyId]);
  // Tests name accounts as the default chart does. A name that is not in it gives an undefined id.
  const ids = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
  // Posts an entry of two lines, the debited account first, in dollars.
  const book = (date: string, debit: string, credit: string, amount: number) =>
    createTransaction(books.companyId, null, { transaction_date: date }, [
      { account_id: ids[debit], debit: amount },
      { account_id: ids[credit], credit: amount },
    ]);
  const worksheet = async (taxYear: number): Promise<ReturnWorksheet> =>
    (await books.get(`/api/tax/return-worksheet?taxYear=${taxYear}`)).body;
  // With `whole` 1 the amounts are rounded to dollars.
  const trialBalance = async (taxYear: number, whole = 0): Promise<TaxTrialBalance> =>
    (await books.get(`/api/tax/trial-balance-export?taxYear=${taxYear}&whole=${whole}`)).body;
  return { books, ids, book, worksheet, trialBalance };
}

/**
 * The three lists together hold income, expenses and balance sheet accounts, under the keys that
 * the tests read.
 */
async function readCategories(books: CompanySession, taxYear = ''): Promise<Record<string, TaxCategory[]>> {
  const read = async (list: string) => (await books.get(`/api/tax/${list}-categories?taxYear=${taxYear}`)).body;
  return {
    income: (await read('income')).income,
    expenses: (await read('expense')).expenses,
    balance: (await read('balance-sheet')).accounts,
  };
}

/**
 * Joins what the setup wizard matches with the accounts of all three lists, and lets
 * `suggestLines` turn both into lines of the form.
 */
async function proposals(books: CompanySession, form: ReturnForm): Promise<LineSuggestion[]> {
  const accounts = Object.values(await readCategories(books)).flat();
  const { body } = await books.get('/api/wizard/tax-mapping');
  return suggestLines(taxLineCatalogue().FORMS[form], accounts, body.auto_mappings);
}

/** The amounts by the printed numbers of their lines. */
const amountsOf = ({ sections }: ReturnWorksheet, column: 'amount' | 'begin' = 'amount') =>
  sections.map(({ lines }) => Object.fromEntries(lines.map((line) => [line.line, line[column]])));

test('the default chart finds its place on every return', async () => {
  const books = await owner.createCompany();
  // Comes with the first discount.
  await books.post('/api/accounts', { accountName: 'Sales Discounts', accountType: 'Income' });
  const accounts = Object.values(await readCategories(books)).flat();
  const names = new Map(accounts.map((account) => [account.id, account.account_name]));
  const lines = async (form: ReturnForm) =>
    Object.fromEntries((await proposals(books, form)).map((each) => [names.get(each.account_id), each.tax_line]));
  const scheduleC = await lines('schedule_c');
  // The 17 are the balance sheet accounts of the default chart, which get no line on Schedule C.
  // Adding one to the chart changes this number.
  assert.equal(Object.keys(scheduleC).length, accounts.length - 17, 'All but the balance sheet');
  assert.deepEqual(
    ['Sales Revenue', 'Interest Income', 'Payroll Taxes', 'Software and Subscriptions', 'Bank Charges'].map(
      (name) => scheduleC[name],
    ),
    ['line1', 'line6', 'line23', 'line18', 'line27a'],
  );
  for (const form of ['f1120s', 'f1120', 'f1065', 'f990'] as const) {
    const found = await lines(form);
    // Collects the accounts without a proposal, so that a failure names them; the form is the
    // message.
    assert.deepEqual(
      [...names.values()].filter((name) => !(name in found)),
      [],
      form,
    );
  }
  const partnership = await lines('f1065');
  // Lines of this form carry its key as a prefix, while those of Schedule C above stand bare.
  assert.deepEqual(
    ["Owner's Equity", 'Interest Income', 'Interest Expense', 'Credit Card'].map((name) => partnership[name]),
    ['f1065:schl21', 'f1065:k5', 'f1065:line15', 'f1065:schl17'],
  );
});

test('accounts go where each return asks for them, and nowhere where it does not', () => {
  const forms = ['schedule_c', 'f1120s', 'f1120', 'f1065', 'f990'] as const;
  // The lines of each case follow the order of `forms`. Null means that the form must get no
  // proposal for the account.
  const cases: [type: string, name: string, ...lines: (string | null)[]][] = [
    ['Expense', 'Officer Compensation', null, 'line7', 'line12', null, 'ix5'],
    ['Expense', 'Charitable Contributions', null, 'k12a', 'line19', 'k13a', 'ix1'],
    ['Expense', 'Penalties and Fines', null, 'k16c', 'm5', 'k18c', 'ix24'],
    ['Expense', 'Guaranteed Payments to Partners', null, null, null, 'line10', null],
    ['Expense', 'Gas and Electric', 'line25', 'line20', 'line26', 'line21', 'ix16'],
    ['Expense', 'Home Office', 'line30', 'line20', 'line26', 'line21', 'ix24'],
    ['Expense', 'State Income Tax', null, 'line12', 'line17', 'line14', 'ix24'],
    ['Expense', 'Federal Income Tax', null, null, 'm2', null, 'ix24'],
    ['Expense', 'Freight and Shipping', 'line27a', 'line20', 'line26', 'line21', 'ix24'],
    ['Expense', 'Telephone', 'line25', 'line20', 'line26', 'line21', 'ix13'],
    ['Expense', 'Equipment Rental', 'line20a', 'line11', 'line16', 'line13', 'ix13'],
    ['Expense', 'Bank Charges', 'line27a', 'line20', 'line26', 'line21', 'ix13'],
    ['Other Income', 'Gain on Sale of Equipment', null, 'line4', 'line9', 'line6', 'viii7a'],
    ['Income', 'Merchandise Sales', 'line1', 'line1a', 'line1a', 'line1a', 'viii10a'],
  ];
  for (const [account_type, account_name, ...lines] of cases) {
    // No line is set yet, so the result comes from the matching alone.
    const account = { id: 1, account_type, account_name, tax_line: null };
    // Stands in for the wizard: its match for Schedule C, if there is one, is handed to
    // `suggestLines` for every form.
    const scheduleCLine = matchScheduleCLine(account_type, account_name);
    const matches = scheduleCLine ? [{ account_id: 1, tax_line: scheduleCLine }] : [];
    const found = forms.map((form) => {
      const [suggestion] = suggestLines(taxLineCatalogue().FORMS[form], [account], matches);
      // Cuts off the form's prefix. A bare key of Schedule C has no colon and passes unchanged.
      return suggestion?.tax_line.split(':').at(-1) ?? null;
    });
    assert.deepEqual(found, lines, account_name);
  }
});

test('the balance sheet of a return balances, whether or not anybody closes years', async () => {
  const { books, book, worksheet, trialBalance, ids } = await fileReturn('f1120s');
  // The two entries of 2024 make up the opening balance: 10,000 paid in and 6000 earned, together
  // 16,000 in the bank.
  await book('2024-02-01', 'Business Checking', "Owner's Equity", 10_000);
  await book('2024-05-01', 'Business Checking', 'Sales Revenue', 6000);
  await book('2025-03-01', 'Rent', 'Business Checking', 1200.5);
  // Posted on the last day, which must count for 2025; the rent of January 1, 2026 below must not.
  await book('2025-12-31', 'Depreciation', 'Accumulated Depreciation', 300);
  await book('2025-12-31', 'Accounts Receivable', 'Services', 4000.75);
  await book('2026-01-01', 'Rent', 'Business Checking', 99);

  const open = await worksheet(2025);
  assert.deepEqual(amountsOf(open), [
    { '1a': 4000.75 },
    { '11': 1200.5, '14': 300 },
    {},
    { '1': 14_799.5, '2a': 4000.75, '10b': 300 },
    { '24': 18_500.25 },
  ]);
  // The profit of 2024 is in the 16,000 though no year is closed, because `addEarnings` puts it
  // into retained earnings. The new lines show 0, as their accounts had no balance then.
  assert.deepEqual(amountsOf(open, 'begin').slice(3), [{ '1': 16_000, '2a': 0, '10b': 0 }, { '24': 16_000 }]);
  assert.deepEqual(open.checks, {
    labels: {
      income: 'Total income (loss)',
      deductions: 'Total deductions',
      net: 'Ordinary business income (loss)',
    },
    totalIncome: 4000.75,
    totalDeductions: 1500.5,
    net: 2500.25,
    balanceSheet: {
      begin: { assets: 16_000, liabilitiesAndEquity: 16_000, balanced: true },
      end: { assets: 18_500.25, liabilitiesAndEquity: 18_500.25, balanced: true },
    },
  });
  const before = await trialBalance(2025);
  // Before closing, the debits are 14,799.50 + 4000.75 + 1200.50 + 300. The credits are 300 +
  // 4000.75 + 10,000 and the 6000 earned before; this year's profit is not among them, as its
  // income and expenses are listed themselves.
  assert.deepEqual(
    [before.totals, before.unconnected],
    [{ debits: 20_300.75, credits: 20_300.75, balanced: true }, []],
  );

  // Years are closed in order, after the open figures were read, so the same reports can be
  // compared before and after.
  await closeFiscalYear(books.companyId, actor, '2024-12-31');
  await closeFiscalYear(books.companyId, actor, '2025-12-31');
  assert.deepEqual(amountsOf(await worksheet(2025)), amountsOf(open), 'Closings change nothing');
  assert.deepEqual((await trialBalance(2025)).rows, before.rows, 'Nor do they here');
  const { income } = await readCategories(books, '2025');
  // Closing empties the account, but the list leaves out the entries of the year-end close and
  // still shows what was earned.
  assert.equal(income!.find((account) => account.account_name === 'Services')!.total_amount, 4000.75);

  // Two ways to lose a connection: a line of another form, and a line of the right form that
  // doesn't suit the type of account.
  await books.patch(`/api/accounts/${ids.Rent}`, { tax_line: 'f1120:line16' });
  await books.patch(`/api/accounts/${ids['Accounts Receivable']}`, { tax_line: 'f1120s:line1a' });
  const broken = await worksheet(2025);
  assert.deepEqual(
    broken.unconnected.map(({ name, amount }) => [name, amount]),
    [
      ['Accounts Receivable', 4000.75],
      ['Rent', 1200.5],
    ],
    'Neither a line of another return nor one for income',
  );
  // Assets lose the 4000.75 receivable and come to 14,499.50 against 18,500.25. The rent has no
  // part in this, since earnings count it with or without a line.
  assert.equal(broken.checks.balanceSheet!.end.balanced, false);
});

test('half of the meals is deducted, and the rest stands where the return asks for it', async () => {
  const { books, book, worksheet } = await fileReturn('schedule_c');
  // An odd number of cents shows which half gets the extra one.
  await book('2025-05-03', 'Meals', 'Business Checking', 100.01);
  // Moves the same books to another form and connects the accounts anew. The lines are read apart
  // from the cached figures, so the worksheet follows at once although nothing was posted.
  const linesOf = async (form: ReturnForm) => {
    await books.put('/api/tax/form', { tax_form: form });
    await books.post('/api/accounts/tax-lines', { mappings: await proposals(books, form) });
    const { sections, checks } = await worksheet(2025);
    // The payment also moves the bank account, which would show up in the sections of the balance
    // sheet.
    const lines = sections.filter((section) => !section.balanceSheet).flatMap((section) => section.lines);
    return [checks.totalDeductions, ...lines.map((line) => [line.line, line.amount, line.accounts[0]!.name])];
  };
  assert.deepEqual(await linesOf('schedule_c'), [50.01, ['24b', 50.01, 'Meals (half)']]);
  // 50.01 and 50 make up the 100.01. The second line is no deduction, so the total stays at 50.01.
  assert.deepEqual(await linesOf('f1120s'), [50.01, ['20', 50.01, 'Meals (half)'], ['16c', 50, 'Meals (half)']]);
  assert.deepEqual(await linesOf('f1120'), [50.01, ['26', 50.01, 'Meals (half)'], ['5c', 50, 'Meals (half)']]);
  // This return takes the meals undivided, and the name stays as it is.
  assert.deepEqual(await linesOf('f990'), [100.01, ['24', 100.01, 'Meals']]);
});

test('on the cash basis open invoices are neither income nor assets, and the sheet balances all the same', async () => {
  const { books, book, worksheet, trialBalance } = await fileReturn('f1065');
  // The basis is part of the key of the cached figures, so accrual figures can't be returned for
  // it.
  await query("UPDATE companies SET accounting_method = 'cash' WHERE id = $1", [books.companyId]);
  const customer = await books.post('/api/customers', { customer_name: 'Harbour Hotel' });
  // Sent but never paid, so its 800 must appear neither as income nor as a receivable.
  const { status } = await books.post('/api/invoices', {
    customer_id: customer.body.id ?? customer.body.customer?.id,
    invoice_date: '2025-11-01',
    status: 'sent',
    items: [{ description: 'Consulting', quantity: 1, unit_price: 800 }],
  });
  assert.equal(status, 201);
  await book('2025-06-01', 'Business Checking', 'Services', 50);
  const sheet = await worksheet(2025);
  assert.equal(sheet.basis, 'cash');
  // The 50 received is income, cash in the bank and, through earnings that nobody closed, equity.
  assert.deepEqual(amountsOf(sheet), [{ '1a': 50 }, {}, {}, { '1': 50 }, { '21': 50 }]);
  assert.deepEqual((await trialBalance(2025)).totals, { debits: 50, credits: 50, balanced: true });
});

test('files for the accountant: no formulas, whole dollars that balance, names that every system takes', async () => {
  // The name has a space, an ampersand and a comma, which the file name below must replace with
  // hyphens.
  const { books, book, ids } = await fileReturn('schedule_c', 'Oak & Pine, LLC');
  // A spreadsheet could take a name that begins with an equals sign for a formula, and the comma
  // makes quotes necessary in CSV.
  await query("UPDATE accounts SET account_name = '=SUM(A1), rent' WHERE id = $1", [ids.Rent]);
  await book('2025-03-01', 'Rent', 'Business Checking', 100.5);
  await book('2025-03-01', 'Travel', 'Business Checking', 200.5);
  await book('2025-04-01', 'Business Checking', 'Sales Revenue', 1000.25);
  // Cleared after posting, so that Travel has an amount and no line.
  await query('UPDATE accounts SET tax_line = NULL WHERE id = $1', [ids.Travel]);

  const worksheet = await books.get('/api/tax/return-worksheet?taxYear=2025&format=CSV');
  assert.match(worksheet.headers.get('content-disposition')!, /filename="Oak-Pine-LLC-return-worksheet-2025.csv"/);
  const text = String(worksheet.body);
  // Here the indent and the number come before the name, so the cell doesn't begin with the equals
  // sign and needs no apostrophe. In the trial balance below the name has a cell of its own and
  // gets one.
  assert.match(
    text,
    /\r\n20b,Rent or lease: other business property,100\.50\r\n," {3}6100 =SUM\(A1\), rent",100\.50\r\n/,
  );
  assert.match(text, /NOT ON THE RETURN: accounts with no tax line\r\n,6500 Travel,200\.50\r\n$/);

  const csv = await books.get('/api/tax/trial-balance-export?taxYear=2025&whole=1&format=csv');
  // 100.50 and 200.50 become 101 and 201, and the 699.25 in the bank becomes 699, which makes 1001
  // in debits. Sales of 1000.25 would round to 1000; as the largest amount they take the missing
  // dollar, so both totals are 1001.
  assert.match(String(csv.body), /\r\n6100,"'=SUM\(A1\), rent",Expense,101,,Line 20b: Rent/);
  assert.match(String(csv.body), /\r\n6500,Travel,Expense,201,,NOT CONNECTED,\r\n/);
  assert.match(String(csv.body), /\r\n,Totals,,1001,1001,Balanced,\r\n$/);
  await expectRefusal(books.get('/api/tax/trial-balance-export?format=pdf'), 400, 'format must be json, csv or xlsx');
  // Written and read back, so the test sees what a spreadsheet program would open. These amounts
  // are not rounded.
  const workbook = read(await trialBalanceWorkbook(await buildTaxTrialBalance(books.companyId, 2025, false)));
  assert.deepEqual(utils.sheet_to_json(workbook.Sheets['Not connected']!), [
    { 'Account number': '6500', 'Account name': 'Travel', Amount: 200.5 },
  ]);
  // In cents: 150 becomes 200 twice and -300 stays, which leaves 100 too much. The largest amount
  // takes it and becomes -400.
  assert.deepEqual(roundToDollars([150, 150, -300]), [200, 200, -400], 'The largest takes the rest');
});

test('the exchange file has one record for each line of Schedule C', async () => {
  const { books, book } = await fileReturn('schedule_c');
  const path = '/api/tax/export-txf?taxYear=2025';
  // Connected accounts without amounts give no records.
  assert.equal((await books.get(path)).body.recordCount, 0);
  await book('2025-04-01', 'Business Checking', 'Sales Revenue', 1000);
  // Services share a line with Sales Revenue, so both must end up in one record of 1000.50.
  await book('2025-04-02', 'Business Checking', 'Services', 0.5);
  await book('2025-05-01', 'Rent', 'Business Checking', 300);
  await book('2025-05-01', 'Bank Charges', 'Business Checking', 12);
  await book('2025-05-02', 'Cost of Goods Sold', 'Business Checking', 90);
  await book('2025-05-03', 'Meals', 'Business Checking', 40);
  await book('2025-12-31', 'Depreciation', 'Accumulated Depreciation', 70);
  const { body } = await books.get(path);
  // Each record ends with a caret line. The slice drops the header before the first one and the
  // empty piece after the last. Expenses are negative, the meals stand at their full 40, and only
  // the record for Bank Charges also names its account.
  assert.deepEqual(
    body.txfContent
      .split('^\r\n')
      .slice(1, -1)
      .map((record: string) => record.trim().split('\r\n')),
    [
      ['TS', 'N293', 'C1', 'L1', '$1000.50'],
      ['TS', 'N493', 'C1', 'L1', '$-90.00'],
      ['TS', 'N300', 'C1', 'L1', '$-300.00'],
      ['TS', 'N294', 'C1', 'L1', '$-40.00'],
      ['TS', 'N302', 'C1', 'L1', '$-12.00', 'PBank Charges'],
    ],
  );
  // Depreciation has an amount but no record, so it must be named here and not vanish from the
  // export.
  assert.deepEqual(
    [body.recordCount, body.unmappedAccounts.map((account: TaxCategory) => account.account_name)],
    [5, ['Depreciation']],
  );
  // The same books on another form get an error that points to the other two reports.
  await books.put('/api/tax/form', { tax_form: 'f1120' });
  const other = (await books.get(path)).body;
  assert.equal(other.success, false);
  assert.match(other.error, /Form 1120, use the return worksheet or the tax trial balance/);
});

test('connections are saved in bulk, for the own accounts alone', async () => {
  const books = await owner.createCompany();
  const stranger = await owner.createCompany();
  const [own] = (await readCategories(books)).expenses!;
  const [foreign] = (await readCategories(stranger)).expenses!;
  // Only the first may be saved, and its long spelling must come back as `line8`. The others are
  // an account of another company and an id that is no number; both are skipped without failing
  // the request.
  const mappings = [
    { account_id: own!.id, tax_line: 'schedule_c:Line 8' },
    { account_id: foreign!.id, tax_line: 'line8' },
    { account_id: 'abc', tax_line: 'line8' },
  ];
  assert.deepEqual((await books.post('/api/accounts/tax-lines', { mappings })).body, { success: true, updated: 1 });
  assert.equal((await readCategories(books)).expenses![0]!.tax_line, 'line8');
  await expectRefusal(books.post('/api/accounts/tax-lines', {}), 400, 'mappings array is required');
  await expectRefusal(books.put('/api/tax/form', { tax_form: 'f1040' }), 400, 'Unknown tax form');
  // The refused form must not have been stored.
  assert.deepEqual((await books.get('/api/tax/form')).body.tax_form, null);
});

test('the readiness check names what is left to do', async () => {
  const { books, book, ids } = await fileReturn('f1120s');
  await book('2025-04-01', 'Business Checking', 'Sales Revenue', 1000);
  // One account serves two checks: it has income without a line, and its name marks it as
  // uncategorized.
  await query("UPDATE accounts SET account_name = 'Uncategorized Income', tax_line = NULL WHERE id = $1", [
    ids['Sales Revenue'],
  ]);
  const customer = await books.post('/api/customers', { customer_name: 'Harbour Hotel' });
  // A draft, which is listed with its 800 though it was never sent.
  await books.post('/api/invoices', {
    customer_id: customer.body.id ?? customer.body.customer?.id,
    invoice_date: '2025-11-01',
    status: 'draft',
    items: [{ description: 'Consulting', quantity: 1, unit_price: 800 }],
  });
  const { rows: vendors } = await query(
    "INSERT INTO vendors (company_id, vendor_name, is_1099_eligible) VALUES ($1, 'Ada', true) RETURNING id",
    [books.companyId],
  );
  // The entry names the vendor, which is how the 600 can be counted as paid to Ada.
  await createTransaction(
    books.companyId,
    null,
    { transaction_date: '2025-05-01', entity_type: 'vendor', entity_id: vendors[0].id },
    [
      { account_id: ids['Professional Fees'], debit: 600 },
      { account_id: ids['Business Checking'], credit: 600 },
    ],
  );
  const { body } = await books.get('/api/tax/readiness?taxYear=2025');
  // Each check gives its kind and then its items. A bank account that was not reconciled has no
  // amount to show, hence the null.
  assert.deepEqual(
    body.checks.map(({ kind, items }: any) => [kind, ...items.map((item: any) => [item.name, item.amount])]),
    [
      ['unconnected', ['4000 Uncategorized Income', 1000]],
      ['uncategorized', ['4000 Uncategorized Income', 1000]],
      ['unreconciled', ['1000 Business Checking', null]],
      ['drafts', ['Invoice INV-0001', 800]],
      ['contractors', ['Ada', 600]],
    ],
  );
  // The same five checks come back with nothing to do for a year without entries, so each of them
  // keeps to the year asked for.
  assert.deepEqual(
    (await books.get('/api/tax/readiness?taxYear=2024')).body.checks.map((each: any) => each.count),
    [0, 0, 0, 0, 0],
  );
});
