/*
 * Follows a document's tax from the amounts per code to journal lines, account balances and the
 * sales tax report. One company with the Canadian codes serves the first three tests, and `codes`
 * gives them the ids by code. The resolve functions are called directly in a transaction; `post`
 * turns their lines into an entry against the receivable. The last test has a company of its own,
 * stripped of accounts, to show which ones are chosen by name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { postEntry } from '../../ledger/server/journal/journal.ts';
import { voidEntry } from '../../ledger/server/journal/void.ts';
import {
  resolveBillTaxDebitLines,
  resolveBillTaxSplit,
  resolveSalesTaxCreditLines,
  resolveTaxCodeSplit,
  type TaxLine,
} from './tax-split.ts';

const user = await (await startTestServer()).register();
const books = await user.createCompany();
const { companyId } = books;
const { accounts } = await openBooks(companyId);
await books.post('/api/tax-codes/seed-canadian');
const codes = Object.fromEntries((await books.get('/api/tax-codes')).body.map(({ code, id }: any) => [code, id]));
/**
 * Null passes through, since a purchase line that can't be claimed back has no account yet.
 */
const nameOf = async (id: number | null) =>
  id && (await query('SELECT account_name FROM accounts WHERE id = $1', [id])).rows[0].account_name;

/** Posts tax lines against the receivable: credits above 0. Answers the entry's id. */
function post(date: string, lines: readonly TaxLine[], side: 1 | -1): Promise<number> {
  // With side -1 both sides are sent below 0: 600 cents of tax become a debit of -6 on the
  // receivable against credits of -2.50 and -3.50. So one function posts sales, credits to
  // customers and purchases.
  const total = lines.reduce((sum, { cents }) => sum + cents, 0) * side;
  const posted = lines.map(({ account_id, cents, memo }) => ({
    account_id,
    memo,
    credit: centsToDecimal(cents * side),
  }));
  const header = { transaction_date: date };
  const all = [{ account_id: accounts.Receivable, debit: centsToDecimal(total) }, ...posted];
  return transaction(async (client) => (await postEntry(client, { companyId, userId: null, header, lines: all })).id);
}

test("a document's taxes reach their accounts, and the report adds them up", async () => {
  // BC divides 1200 by 5 and 7 into 500 and 700; QC divides 1498 by 5 and 9.975 into 500 and 998.
  // The amount of 0 gives no line, and the 33 without a code go to the general account.
  const sale = await transaction((client) =>
    resolveSalesTaxCreditLines(client, companyId, [
      { taxCodeId: codes.BC, cents: 1200 },
      { taxCodeId: codes.QC, cents: 1498 },
      { taxCodeId: codes.ZERO, cents: 0 },
      { taxCodeId: null, cents: 33 },
    ]),
  );
  await post('2026-01-31', sale, 1);
  // That general account is 'GST/HST Payable' here, so it holds 5 + 5 + 0.33 = 10.33. The
  // receivable is the sum, 12 + 14.98 + 0.33.
  assert.deepEqual(await readBalances(companyId), {
    Receivable: 27.31,
    'GST/HST Payable': 10.33,
    'PST Payable': 7,
    'QST Payable': 9.98,
  });
  // Falls within the period but is voided, so the report must leave it out.
  const voided = await post('2026-01-31', sale, 1);
  await transaction((client) => voidEntry(client, companyId, null, voided));
  const credit = await transaction((client) =>
    resolveSalesTaxCreditLines(client, companyId, [{ taxCodeId: codes.BC, cents: 600 }]),
  );
  await post('2026-02-01', credit, -1);
  // Of 120 cents, the 50 of GST can be claimed back. The 70 of PST and the 5 without a code are
  // costs, and have no row in the report.
  const purchase = await transaction((client) =>
    resolveBillTaxDebitLines(client, companyId, [
      { taxCodeId: codes.BC, cents: 120 },
      { taxCodeId: null, cents: 5 },
    ]),
  );
  await post('2026-03-31', purchase, -1);
  // One day after the period ends, so it must not be counted either.
  await post('2026-04-01', sale, 1);

  const { body } = await books.get('/api/reports/sales-tax?from_date=2026-01-01&to_date=2026-03-31');
  const rows = body.rows.map((row: any) => [
    row.account_name,
    row.component,
    row.collected,
    row.taken_back,
    row.claimed,
    row.owed,
  ]);
  // What is owed is collected less taken back less claimed: 10 - 2.5 = 7.5 for GST, and 27.31 - 6
  // - 0.5 = 20.81 in total. Tax typed by hand has its own row though it shares the account with
  // GST.
  assert.deepEqual(rows, [
    ['GST/HST Paid (ITC)', 'GST 5%', 0, 0, 0.5, -0.5],
    ['GST/HST Payable', 'GST 5%', 10, 2.5, 0, 7.5],
    ['GST/HST Payable', 'manual rate', 0.33, 0, 0, 0.33],
    ['PST Payable', 'PST (BC) 7%', 7, 3.5, 0, 3.5],
    ['QST Payable', 'QST 9.975%', 9.98, 0, 0, 9.98],
  ]);
  assert.deepEqual(body.total, { collected: 27.31, taken_back: 6, claimed: 0.5, owed: 20.81 });
});

test('a single code is divided, or says that it has nothing to divide by', async () => {
  // Answers the lines with account names in place of ids, and passes null on when there is nothing
  // to divide by.
  const split = (resolve: typeof resolveBillTaxSplit, code: number | null, cents: number) =>
    transaction(async (client) => {
      const lines = await resolve(client, companyId, code, cents);
      return lines && Promise.all(lines.map(async (line) => [await nameOf(line.account_id), line.cents, line.memo]));
    });
  const sale = (...given: [number | null, number]) =>
    split(resolveTaxCodeSplit as typeof resolveBillTaxSplit, ...given);
  // A single cent can't be split: 5 and 7 parts of it are 0.42 and 0.58, so PST gets it and GST
  // has no line at all.
  assert.deepEqual(await sale(codes.BC, 1), [['PST Payable', 1, 'Sales tax - PST (BC) 7%']]);
  // The same 1200 on a purchase: the recoverable part has its account, the rest is left for the
  // caller to place.
  assert.deepEqual(await split(resolveBillTaxSplit, codes.BC, 1200), [
    ['GST/HST Paid (ITC)', 500, 'GST 5% paid (ITC)'],
    [null, 700, 'Sales tax on bill - PST (BC) 7%'],
  ]);
  // Seeding a second company gives it a BC code of its own, whose id must mean nothing in the
  // first.
  const foreign = (await (await user.createCompany()).post('/api/tax-codes/seed-canadian')).status;
  assert.equal(foreign, 200);
  const { rows } = await query("SELECT id FROM tax_codes WHERE code = 'BC' AND company_id <> $1", [companyId]);
  // No components, no code, a foreign code, and amounts that aren't above 0: sale and purchase
  // both answer null.
  for (const [code, cents] of [
    [codes.ZERO, 100],
    [null, 100],
    [rows[0].id, 100],
    [codes.BC, 0],
    [codes.BC, -5],
  ] as const)
    assert.deepEqual([await sale(code, cents), await split(resolveBillTaxSplit, code, cents)], [null, null]);
});

test('a screen asks for the tax of a purchase', async () => {
  const resolve = async (code: string, base: unknown) =>
    (await books.post(`/api/tax-codes/${codes[code]}/resolve-purchase-tax`, { base })).body;
  // Unlike resolveBillTaxSplit, the route answers with an account for each line, so the 7 of PST
  // come under the general expense account.
  const { taxAmount, totalRate, split } = await resolve('BC', 100);
  assert.deepEqual([taxAmount, totalRate], [12, 12]);
  assert.deepEqual(
    split.map((line: any) => [line.account_name, line.amount, line.memo]),
    [
      ['GST/HST Paid (ITC)', 5, 'GST 5% paid (ITC)'],
      ['Sales Tax Expense', 7, 'Sales tax on bill - PST (BC) 7%'],
    ],
  );
  // 14.975 percent of 100 is 14.975, rounded up to the cent. The base may be text.
  assert.equal((await resolve('QC', '100.00')).taxAmount, 14.98);
  // A base that is no number counts as 0, while the rate of the code is still told.
  assert.deepEqual(await resolve('BC', 'much'), { taxAmount: 0, totalRate: 12, split: [] });
  assert.deepEqual(await resolve('ZERO', 100), { taxAmount: 0, totalRate: 0, split: [] });
});

test('sales tax is found under its usual names and never taken for another tax or a loan', async () => {
  const session = await user.createCompany();
  // Without the accounts that a new company starts with, only those added below can be found.
  await query('DELETE FROM accounts WHERE company_id = $1', [session.companyId]);
  const accountOf = async (resolve: typeof resolveBillTaxDebitLines) => {
    // One cent without a code goes straight to the general account, which shows the one that was
    // picked.
    const lines = await transaction((client) => resolve(client, session.companyId, [{ taxCodeId: null, cents: 1 }]));
    return nameOf(lines[0]!.account_id);
  };
  const payable = () => accountOf(resolveSalesTaxCreditLines);
  const expense = () => accountOf(resolveBillTaxDebitLines);
  const add = (name: string, type: string, isActive = true) =>
    query('INSERT INTO accounts (company_id, account_name, account_type, is_active) VALUES ($1, $2, $3, $4)', [
      session.companyId,
      name,
      type,
      isActive,
    ]);
  // These names only look like sales tax: 'First' holds the letters rst, 'Private' holds vat, and
  // 'Taxi' below begins with tax. Payroll tax is a different tax, and the ITC account is for
  // claims.
  const others = ['First Mortgage', 'Private Loan', 'Payroll Taxes Payable', 'GST/HST Paid (ITC)'];
  for (const name of others) await add(name, 'Other Current Liability');
  for (const name of ['Payroll Tax Expense', 'Taxi Expenses']) await add(name, 'Expense');
  // None of them fits, so both accounts are created under their standard names.
  assert.deepEqual([await payable(), await expense()], ['Sales Tax Payable', 'Sales Tax Expense']);

  // Removes the two that were just created, as they would be found again and hide the next cases.
  await query("DELETE FROM accounts WHERE company_id = $1 AND account_name LIKE 'Sales Tax%'", [session.companyId]);
  // The name is enough here: the type 'Loan' doesn't rule the account out.
  await add('VAT owed', 'Loan');
  assert.equal(await payable(), 'VAT owed');
  // Inactive, so 'VAT owed' is still the answer although this name would fit.
  await add('Sales-Tax', 'Other Current Liability', false);
  await add('Tax and licence expense', 'Expense');
  assert.deepEqual([await payable(), await expense()], ['VAT owed', 'Tax and licence expense']);
});
