// The open register on paper: every line that its filters leave, oldest first, in a window of its own.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { openPaper } from '../../../frame/browser/paper.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { isDebitIncreaseType } from '../../common/account-types.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import { requestLines } from './register-loading.ts';
import styles from './register-print.css' with { type: 'text' };
import { memoOf, register } from './register-state.ts';

/** The most that the server answers at once. */
const linesAtOnce = 1000;

/**
 * The lines run from oldest to newest, so the balance of the last one is the closing balance.
 */
interface PrintedLines {
  lines: RegisterLine[];
  openingBalance: number;
}

/** With a column for what decreases the balance and one for what increases it. */
export function printAccountRegisterReport(): Promise<void> {
  return printRegister(({ lines, openingBalance }) => {
    const changes = lines.map(changeOf);
    // Changes of 500, -200 and 300 cents give 800 for sign 1 and 200 for sign -1: amounts of the
    // other sign count as 0.
    const total = (sign: number) => changes.reduce((sum, cents) => sum + Math.max(sign * cents, 0), 0);
    // A line fills one of the two columns at most; the other stays blank, as do both when the
    // change is 0.
    const amount = (cents: number) => (cents > 0 ? formatMoney(cents) : '');
    return tableTemplate(
      ['Decrease', 'Increase', 'Balance'],
      ['', '', formatCurrency(openingBalance)],
      lines.map((line, index) => [amount(-changes[index]!), amount(changes[index]!), formatCurrency(line.balance)]),
      lines,
      [formatMoney(total(-1)), formatMoney(total(1)), formatCurrency(lines.at(-1)?.balance ?? openingBalance)],
    );
  });
}

/** With one column of signed amounts. */
export function printAccountRegisterReportSimple(): Promise<void> {
  return printRegister(({ lines, openingBalance }) => {
    // Signed cents from `changeOf`, matched to the lines by index. Their plain sum is the net
    // change in the total row, where the other report keeps decreases and increases apart.
    const changes = lines.map(changeOf);
    return tableTemplate(
      ['Amount', 'Balance'],
      ['', signedMoney(toCents(openingBalance))],
      lines.map((line, index) => [signedMoney(changes[index]!), signedMoney(toCents(line.balance))]),
      lines,
      [
        signedMoney(changes.reduce((sum, cents) => sum + cents, 0)),
        signedMoney(toCents(lines.at(-1)?.balance ?? openingBalance)),
      ],
    );
  });
}

/** Long registers take a while to read, so the window says how far it is. */
async function printRegister(table: (register: PrintedLines) => TemplateResult): Promise<void> {
  // The window is opened before the first request is awaited, since browsers tend to block one
  // that no longer follows directly from a click.
  const paper = openPaper();
  if (!paper) return;
  const { name, account_number: number } = register.account!;
  const { dateFrom, dateTo } = register.filters;
  // A date that isn't set leaves an empty or undefined part, which `filter(Boolean)` drops below,
  // so an end date alone reads "to" and the day.
  const days = [dateFrom && `from ${formatDateDisplay(dateFrom)}`, dateTo && `to ${formatDateDisplay(dateTo)}`];
  // Draws the whole body each time, so the table takes the place of the last progress message
  // under the same heading.
  const show = (content: string | TemplateResult) =>
    draw(
      paper.document.body,
      html`<h1>${number ? `${number} — ` : ''}${name}</h1><p>${days.filter(Boolean).join(' ')}</p>${content}`,
    );
  paper.document.title = `Register of ${name}`;
  paper.document.head.append(Object.assign(document.createElement('style'), { textContent: styles }));
  try {
    show(table(await readAllLines((page, pages) => show(`Reading page ${page} of ${pages}…`))));
    paper.print();
  } catch (error) {
    // A half-read register is not left standing; the error goes on to the caller.
    paper.close();
    throw error;
  }
}

/** Pages come with the newest lines first. */
async function readAllLines(tellProgress: (page: number, pages: number) => void): Promise<PrintedLines> {
  const pages: RegisterLine[][] = [];
  for (;;) {
    // As many pages as have been read, plus one, is the number of the next.
    const { transactions, opening_balance, pagination } = await requestLines(pages.length + 1, linesAtOnce);
    // Each page goes before those already read: pages 1, 2 and 3 end up as 3, 2, 1, which `flat`
    // joins into one run from the oldest line.
    pages.unshift(transactions);
    // An empty register may report 0 pages; it ends here too, after one request. The opening
    // balance is taken from the last answer, the one with the oldest lines.
    if (pages.length >= pagination.totalPages) return { lines: pages.flat(), openingBalance: opening_balance };
    tellProgress(pages.length + 1, pagination.totalPages);
  }
}

/** The cents by which a line changes the balance of the register's account. */
function changeOf({ debit_amount: debit, credit_amount: credit }: RegisterLine): number {
  // Counted in whole cents, so that sums don't gather rounding errors. A debit of 50.00 gives
  // 5000, which stays positive for an account that debits increase and becomes -5000 for any
  // other.
  const cents = (toCents(debit) ?? 0) - (toCents(credit) ?? 0);
  return isDebitIncreaseType(register.account!.account_type) ? cents : -cents;
}

/** '($1,234.50)' for an amount below 0. */
function signedMoney(cents: number | null): string {
  return cents !== null && cents < 0 ? `(${formatMoney(-cents)})` : formatMoney(cents ?? 0);
}

/** `amounts` has a row of figures for each line. */
function tableTemplate(
  headings: readonly string[],
  opening: readonly string[],
  amounts: readonly (readonly string[])[],
  lines: readonly RegisterLine[],
  totals: readonly string[],
): TemplateResult {
  // Used for the opening, line and total rows alike, so each needs as many texts as there are
  // headings. The five columns before them are what `colspan` covers.
  const figures = (texts: readonly string[]) => texts.map((text) => html`<td class="amount">${text}</td>`);
  return html`<table>
    <thead><tr><th>Date</th><th>Num</th><th>Type</th><th>Payee</th><th>Memo</th>
      ${headings.map((heading) => html`<th class="amount">${heading}</th>`)}</tr></thead>
    <tbody>
      <tr><td colspan="5">Opening balance</td>${figures(opening)}</tr>
      ${lines.map(
        (line, index) => html`<tr><td>${formatDateDisplay(line.transaction_date)}</td><td>${line.reference}</td>
          <td>${line.transaction_type}</td><td>${line.entity_name}</td><td>${memoOf(line)}</td>${figures(amounts[index]!)}</tr>`,
      )}
    </tbody>
    <tfoot><tr><td colspan="5">Total</td>${figures(totals)}</tr></tfoot>
  </table>`;
}
