// Reads a chart of accounts that somebody has copied from a spreadsheet, a report or a letter: in columns with or without headings,
// or a line for each account. What says nothing of an account's type is told by its number, its group or its name.
import Papa from 'papaparse';
import { suggestTypeOfEntries } from '../../imports/common/account-guess.ts';
import { accountTypeNamed, narrowedType } from '../../ledger/common/account-type-names.ts';
import type { SuggestedAccount } from './plan.ts';

/**
 * Text becomes rows of cells, and each row becomes at most one account. If a row of headings is
 * found, accountInColumns reads cells by position, otherwise accountAmong works out what each cell
 * is. Both finish in accountOf, and guessType fills in a type that the row didn't give. Rows have
 * to be handled from top to bottom, since a group heading sets the type for those after it.
 */
const headings = {
  number: /^(account )?(number|no\.?|#|code|nr\.?)$|^acct\.? ?(no\.?|#)$/i,
  name: /^(account|account name|name|title|full name)$/i,
  type: /^(account )?type$|^(class|category|group)$/i,
};
type Column = keyof typeof headings;

const number = /^\d{2,10}([.-]\d{1,8})*$/;
const group =
  /^((other |fixed |non-)?(current )?assets|((other )?current |long[- ]term )?liabilities|equity|(other )?(income|revenues?)|(other |operating )?expenses|cost of (goods sold|sales))$/i;
/** By the first digit of the usual numbers. */
const typesByNumber: Readonly<Record<string, string>> = {
  1: 'Other Current Asset',
  2: 'Other Current Liability',
  3: 'Equity',
  4: 'Income',
  5: 'Cost of Goods Sold',
  6: 'Expense',
  7: 'Expense',
  8: 'Expense',
};

export function readChartText(text: string): SuggestedAccount[] {
  const rows = rowsOf(text);
  // Asks for a second filled cell, so that a lone line such as "Account" isn't taken for headings.
  // Rows above the headings are dropped. With none found, top is -1 and the slice below starts at
  // 0, which keeps every row.
  const top = rows.findIndex((cells) => columnsOf(cells).name !== undefined && cells.filter(Boolean).length > 1);
  const columns = top < 0 ? null : columnsOf(rows[top]!);
  let groupType: string | undefined;
  return rows.slice(top + 1).flatMap((cells) => {
    const texts = cells.filter(Boolean);
    // Skips sums such as "Total Current Assets". The word boundary lets a name like "Totally
    // Tiles" through.
    if (texts.length === 0 || /^total\b/i.test(texts[0]!)) return [];
    const title = texts[0]!.replace(/:$/, '');
    // A lone cell is a group if it has a usual group name, or if it ended in a colon and names a
    // type. "Expenses:" sets the group and yields no account.
    if (texts.length === 1 && (group.test(title) || (texts[0] !== title && accountTypeNamed(title)))) {
      groupType = accountTypeNamed(title);
      return [];
    }
    // Columns need the blank cells as well, or the positions would shift. Without columns only the
    // filled cells count.
    const account = columns ? accountInColumns(cells, columns) : accountAmong(texts);
    return account.name ? [{ ...account, type: account.type || guessType(account, groupType) }] : [];
  });
}

function rowsOf(text: string): string[][] {
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== '');
  // A sign separates only if more than half of the filled lines have it, so a comma in one of
  // three names splits nothing. Tabs are tried first, as cells between them may contain commas.
  const separator = ['\t', ';', ','].find(
    (sign) => lines.filter((line) => line.includes(sign)).length > lines.length / 2,
  );
  // Papa keeps a quoted "Sales, wholesale" in one cell. Without a separator, only gaps of three or
  // more blanks divide a line, so "1400 Deposits" stays whole.
  const rows = separator
    ? Papa.parse<string[]>(lines.join('\n'), { delimiter: separator }).data
    : lines.map((line) => line.trim().split(/\s{3,}/));
  return rows.map((cells) => cells.map((cell) => cell.trim()));
}

function columnsOf(cells: readonly string[]): Partial<Record<Column, number>> {
  const found = Object.entries(headings).map(([column, names]) => [
    column,
    cells.findIndex((cell) => names.test(cell)),
  ]);
  return Object.fromEntries(found.filter(([, place]) => (place as number) >= 0));
}

function accountInColumns(cells: readonly string[], columns: Partial<Record<Column, number>>): SuggestedAccount {
  // A column that wasn't found leads to index -1 and so to an empty text.
  const at = (column: Column) => cells[columns[column] ?? -1] ?? '';
  const type = accountTypeNamed(at('type'));
  // A number may also stand in front of the name.
  const named = numberedName(at('name'));
  return accountOf(at('number') || named.number, named.name, type && narrowedType(type, named.name));
}

function accountAmong(texts: readonly string[]): SuggestedAccount {
  const [first = '', ...others] = texts;
  // A number alone in its row is kept as the name, since there is nothing else to call the
  // account.
  const isNumbered = number.test(first) && others.length > 0;
  const named = isNumbered ? { number: first, name: others[0]! } : numberedName(first);
  const rest = isNumbered ? others.slice(1) : others;
  const type = rest.map(accountTypeNamed).find(Boolean);
  if (type) return accountOf(named.number, named.name, narrowedType(type, named.name));
  // "Rent (Expense)" or "Rent - Expense"
  const [, name, ending] = /^(.+?)\s*(?:\(([^()]+)\)|[-–]\s+[^-–]+)$/.exec(named.name) ?? [];
  // Only the form in brackets captures its ending. For "Truck loan - Loan" the name is "Truck
  // loan", and the remaining " - Loan" loses its dash here. If the ending names no type, the whole
  // text remains the name.
  const endType = accountTypeNamed(ending ?? named.name.slice(name?.length ?? 0).replace(/^\s*[-–]\s*/, ''));
  return name && endType
    ? accountOf(named.number, name, narrowedType(endType, name))
    : accountOf(named.number, named.name);
}

function numberedName(text: string): { number: string; name: string } {
  // At least three digits and a blank are needed, so "24 Hour Towing" keeps its 24, while "1000 ·
  // Checking" gives 1000 and Checking. Text that doesn't match is all name.
  const [, digits = '', name = text] = /^(\d{3,10}(?:[.-]\d{1,8})*)\s*[-–·:.]?\s+(.+)$/.exec(text) ?? [];
  return { number: digits, name };
}

/** Names have no path here, and dots are no part of a number. */
function accountOf(digits: string, name: string, type = ''): SuggestedAccount {
  return { name: name.replace(/\s*:\s*/g, ' - '), number: digits.replaceAll('.', '-') || undefined, type };
}

function guessType({ number: digits = '', name }: SuggestedAccount, groupType?: string): string {
  // The group goes before the first digit, and the digit before the name. Numbers that begin with
  // 0 or 9 have no entry in the table and fall through to the name.
  const type = groupType ?? typesByNumber[digits.charAt(0)] ?? suggestTypeOfEntries(name, 0, 0);
  return narrowedType(type, name);
}
