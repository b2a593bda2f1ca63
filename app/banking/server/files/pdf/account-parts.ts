// Banks print several accounts of a customer on one statement: a part for each, with balances and lines of its own.
import { scanStatementBalances } from './balance-scan.ts';
import type { PdfLine } from './pdf-lines.ts';

export interface AccountPart {
  /** The last digits of its number; null where the statement is that of one account, and for what stands above the first. */
  account: string | null;
  lines: PdfLine[];
}

const heading = /^(?:your )?account ?(?:number|no\b\.?|#|ending in) ?:? ?[\dx*•. -]*(\d{4})(?!\d)/i;

/** One part, unless several accounts begin with a balance of their own: others are only named, as in a list of all. */
export function divideByAccount(lines: readonly PdfLine[]): AccountPart[] {
  const named = lines.map(accountOf);
  const begun = [...new Set(named)].filter((account) => account && hasOpeningBalance(linesOf(account, lines, named)));
  if (begun.length < 2) return [{ account: null, lines: [...lines] }];
  const ofBegun = named.map((account) => (begun.includes(account) ? account : null));
  return [null, ...begun].map((account) => ({ account, lines: linesOf(account, lines, ofBegun) }));
}

/** Those that follow the account's name, up to that of another one. */
function linesOf(account: string | null, lines: readonly PdfLine[], named: readonly (string | null)[]): PdfLine[] {
  let current: string | null = null;
  return lines.filter((_, index) => {
    current = named[index] ?? current;
    return current === account;
  });
}

/** Behind the name of the account, the words and the number may each have a column of their own. */
function accountOf({ cells }: PdfLine): string | null {
  const texts = cells.map(({ text }, place) => (/\d/.test(text) ? text : `${text} ${cells[place + 1]?.text ?? ''}`));
  return texts.map((text) => heading.exec(text)?.[1]).find(Boolean) ?? null;
}

const hasOpeningBalance = (lines: readonly PdfLine[]) =>
  scanStatementBalances(lines.map((line) => line.text).join('\n')).openingBalance !== null;
