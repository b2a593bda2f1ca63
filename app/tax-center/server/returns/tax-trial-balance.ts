// The tax trial balance: every account before the year is closed, with its line of the return.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { belongsOnReturn, formYearOf, lineOnReturn } from '../../common/returns/tax-lines.ts';
import type { TaxTrialBalance } from '../../common/returns/tax-year.ts';
import { naturalAmount } from './return-worksheet.ts';
import { readTaxFigures } from './tax-figures.ts';
import { decimal, type TaxFileRow } from './tax-files.ts';

/**
 * Works in signed whole cents throughout, debits above 0 and credits below, and turns them into
 * amounts only in the answer. The flags isMissing and cents serve the totals and the list of
 * unconnected accounts, and are taken off the rows at the end.
 */
export async function buildTaxTrialBalance(
  companyId: number,
  taxYear: number,
  wholeDollars: boolean,
): Promise<TaxTrialBalance> {
  const { company, ein, period, basis, form, accounts } = await readTaxFigures(companyId, taxYear);
  // Accounts at zero drop out before any rounding. One with 30 cents therefore stays listed in
  // whole dollars, with 0 on both sides.
  const listed = accounts
    .map((account) => ({ ...account, cents: account.activity + account.endBeforeClosing }))
    .filter(({ cents }) => cents !== 0);
  const amounts = listed.map(({ cents }) => cents);
  // The whole list is rounded at once, because the correction for the sum has to see every amount.
  // The order stays the same, so the index still leads from an account to its amount.
  const shown = wholeDollars ? roundToDollars(amounts) : amounts;
  const rows = listed.map((account, index) => {
    const { account_number, account_name, account_type } = account;
    const line = lineOnReturn(account, form);
    // An account without a line counts as missing only if its type belongs on this form; for the
    // others the label simply stays blank.
    const isMissing = !line && belongsOnReturn(account_type, form);
    const cents = shown[index]!;
    return {
      account_number,
      account_name,
      account_type,
      debit: centsToNumber(Math.max(cents, 0)),
      credit: centsToNumber(Math.max(0 - cents, 0)),
      tax_line: line?.key ?? '',
      tax_line_label: line?.label ?? (isMissing ? 'NOT CONNECTED' : ''),
      isMissing,
      cents,
    };
  });
  // Adds up one side only: of 500 and -300, side 1 gives 500 and side -1 gives 300. The sums are
  // still in cents, so comparing them with === is exact.
  const sumOf = (side: 1 | -1) => rows.reduce((sum, { cents }) => sum + Math.max(side * cents, 0), 0);
  const [debits, credits] = [sumOf(1), sumOf(-1)];
  return {
    company,
    ein,
    period,
    form: form.key,
    formName: form.name,
    formYear: formYearOf(taxYear),
    basis,
    wholeDollars,
    rows: rows.map(({ isMissing: _isMissing, cents: _cents, ...row }) => row),
    totals: { debits: centsToNumber(debits), credits: centsToNumber(credits), balanced: debits === credits },
    unconnected: rows
      .filter(({ isMissing }) => isMissing)
      .map(({ account_number, account_name, account_type, cents }) => {
        // Uses the cents as shown, so in whole dollars this list agrees with the rows above.
        return { account_number, account_name, amount: naturalAmount(account_type, cents) };
      }),
  };
}

/** Each to its nearest dollar. What the rounding leaves goes to the largest amount, where it matters least. */
export function roundToDollars(amounts: readonly number[]): number[] {
  // Math.round takes halves upwards, which would make -150 into -100 but 150 into 200. Rounding
  // the absolute value treats both sides alike. Adding 0 turns the -0 that comes of -30 into a
  // plain 0.
  const nearest = (cents: number) => Math.sign(cents) * Math.round(Math.abs(cents) / 100) * 100 + 0;
  const rounded = amounts.map(nearest);
  const sumOf = (all: readonly number[]) => all.reduce((sum, cents) => sum + cents, 0);
  // Among equally large amounts the first one wins, so the same list gives the same result each
  // time.
  const largest = amounts.reduce(
    (best, cents, index) => (Math.abs(cents) > Math.abs(amounts[best]!) ? index : best),
    0,
  );
  // 150, 150 and -300 round to 200, 200 and -300, which is 100 too much; the largest, -300,
  // becomes -400 and the sum is 0 again. An empty list has no largest amount, and without the
  // check it would gain an entry that is not a number.
  if (rounded.length > 0) rounded[largest]! += nearest(sumOf(amounts)) - sumOf(rounded);
  return rounded;
}

/** The trial balance as the rows of a file, amounts as numbers. */
function trialBalanceRows(report: TaxTrialBalance): TaxFileRow[] {
  const { company, ein, period, formName, basis, wholeDollars, rows, totals } = report;
  return [
    ['Tax trial balance (pre-closing)'],
    ['Company', company],
    ['EIN', ein],
    ['Tax year', `${period.start} to ${period.end}`],
    ['Return', formName],
    ['Basis', basis],
    ['Amounts', wholeDollars ? 'Whole dollars' : 'Dollars and cents'],
    ['Generated', todayLocal()],
    [],
    ['Account number', 'Account name', 'Account type', 'Debit', 'Credit', 'Tax line', 'Tax line key'],
    ...rows.map((row) => [
      row.account_number,
      row.account_name,
      row.account_type,
      row.debit || '',
      row.credit || '',
      row.tax_line_label,
      row.tax_line,
    ]),
    [],
    ['', 'Totals', '', totals.debits, totals.credits, totals.balanced ? 'Balanced' : 'OUT OF BALANCE', ''],
  ];
}

/**
 * Numbers become text here, while the workbook keeps them as numbers. An empty side of a row is
 * already '' by then, so only the totals can show a zero.
 */
export function trialBalanceCsvRows(report: TaxTrialBalance): TaxFileRow[] {
  const write = (amount: number) => (report.wholeDollars ? String(amount) : decimal(amount));
  return trialBalanceRows(report).map((row) => row.map((cell) => (typeof cell === 'number' ? write(cell) : cell)));
}

/**
 * Widths in characters, in the order of the seven headings in trialBalanceRows. A column added
 * there needs its width here.
 */
const columnWidths = [14, 42, 20, 14, 14, 48, 16];

export async function trialBalanceWorkbook(report: TaxTrialBalance): Promise<Buffer> {
  // It takes long to load, and few ever need it.
  const { utils, write } = await import('@e965/xlsx');
  const book = utils.book_new();
  const sheet = utils.aoa_to_sheet(trialBalanceRows(report));
  sheet['!cols'] = columnWidths.map((wch) => ({ wch }));
  utils.book_append_sheet(book, sheet, 'Tax Trial Balance');
  // The second sheet exists only if some account still lacks its line.
  if (report.unconnected.length > 0) {
    const left = report.unconnected.map((account) => [account.account_number, account.account_name, account.amount]);
    const rows = [['Account number', 'Account name', 'Amount'], ...left];
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows), 'Not connected');
  }
  return write(book, { type: 'buffer', bookType: 'xlsx' });
}
