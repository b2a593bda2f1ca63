// The year's figures in the Tax Exchange Format, which tax programs import.
import { centsToDecimal } from '../../../frame/common/money.ts';
import { branding } from '../../../frame/server/branding.ts';
import { lineOnReturn } from '../../common/returns/tax-lines.ts';
import type { TxfExport } from '../../common/returns/tax-year.ts';
import { txfNamedLines, txfNumber, txfVersion } from '../../common/returns/txf-lines.ts';
import { readTaxFigures, type TaxAccount } from './tax-figures.ts';
import { taxFileName } from './tax-files.ts';

export async function exportTxf(
  companyId: number,
  taxYear: number,
  today: string,
): Promise<TxfExport | { success: false; error: string }> {
  // The figures are read before the form is checked, since only they tell which form the company
  // files.
  const { company, form, accounts } = await readTaxFigures(companyId, taxYear);
  if (form.key !== 'schedule_c')
    return {
      success: false,
      error: `Tax programs import only the lines of Schedule C in this format. For ${form.name}, use the return worksheet or the tax trial balance.`,
    };
  // An account without activity, or without a chosen line, appears neither in the records nor
  // among the unmapped ones.
  const active = accounts.filter((account) => account.activity !== 0 && account.tax_line);
  // Records follow the order of the form's lines. One line can split into several numbers, as
  // txfNumber also looks at the account's name. A group without a number gives no record; its
  // accounts are named in unmappedAccounts, which asks with the same key and name.
  const records = form.lines.flatMap(({ key }) => {
    const ofLine = active.filter((account) => lineOnReturn(account, form)?.key === key);
    const byNumber = Map.groupBy(ofLine, ({ account_name: name }) => txfNumber(key, name));
    return [...byNumber].flatMap(([number, accounts]) => (number ? recordsOf(key, number, accounts) : []));
  });
  // Expects year, month and day joined by hyphens: '2026-02-09' is written as D02/09/2026.
  const [year, month, day] = today.split('-');
  const head = [txfVersion, `A${branding.app.name}`, `D${month}/${day}/${year}`, '^'];
  return {
    success: true,
    taxYear,
    recordCount: records.length,
    txfContent: `${[...head, ...records.flat()].join('\r\n')}\r\n`,
    filename: `${taxFileName(company, 'tax', taxYear)}.txf`,
    unmappedAccounts: active
      .filter((account) => !txfNumber(lineOnReturn(account, form)?.key ?? '', account.account_name))
      .map(({ account_number, account_name, tax_line }) => ({ account_number, account_name, tax_line: tax_line! })),
  };
}

/**
 * One record for a line, or one for each of its accounts, where the return lists them. Expenses are below 0.
 * Meals keep their whole cost: tax programs take the half themselves.
 */
function recordsOf(key: string, number: number, accounts: readonly TaxAccount[]): string[][] {
  // Activity is above 0 for debits, so the sign is turned: an expense of 12345 cents is written as
  // $-123.45. A caret ends a record and a line break ends a field, so either within an account's
  // name would split the record; they become a space.
  const record = (copy: number, cents: number, name?: string) => [
    'TS',
    `N${number}`,
    'C1',
    `L${copy}`,
    `$${centsToDecimal(0 - cents)}`,
    ...(name === undefined ? [] : [`P${name.replace(/[\r\n^]+/g, ' ')}`]),
    '^',
  ];
  // Copies are numbered from 1 within one line and number, in the order of the accounts.
  if (txfNamedLines.includes(key))
    return accounts.map((account, index) => record(index + 1, account.activity, account.account_name));
  // Accounts that cancel each other out, such as 5000 and -5000, leave no record, and recordCount
  // does not count them.
  const cents = accounts.reduce((sum, account) => sum + account.activity, 0);
  return cents === 0 ? [] : [record(1, cents)];
}
