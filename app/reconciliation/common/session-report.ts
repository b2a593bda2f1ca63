// The report of one reconciliation as a page to print.
import { type Markup, markup } from '../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import { nameOf } from './line-order.ts';
import type { OpenLine, SessionDetails } from './sessions.ts';

/**
 * Turns a session's details and lines into the text of a whole HTML page, with its styles inside.
 * `reconciliationReport` parts the lines by sign, works out the balance before the session and
 * writes the summary; `linesTable` then lists each of the two groups. Amounts are added up in
 * cents and turned into text only for output. Company name and date format come from the caller.
 */
export interface SessionReport extends SessionDetails {
  /** What the session has reconciled, oldest first. */
  lines: OpenLine[];
}

/**
 * The tables of lines have a fixed layout, so the widths of the heading cells hold for whole
 * columns. Name and memo have no width and share the rest, and long words break instead of
 * widening them.
 */
const styles = `
  @page { margin: 0.6in 0.7in; }
  * { print-color-adjust: exact; }
  body { margin: 0; color: #333; font: 10pt Arial, Helvetica, sans-serif; }
  h1 { margin: 2pt 0; font-size: 18pt; }
  p { margin: 0; }
  table { width: 100%; margin-top: 14pt; border-collapse: collapse; }
  th { border-bottom: 1pt solid #d1d5db; text-align: left; font-size: 9pt; color: #666; }
  td, th { padding: 2.5pt 6pt 2.5pt 0; vertical-align: top; }
  tr { break-inside: avoid; }
  .amount { padding-right: 0; text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums; }
  h2 { margin: 16pt 0 0; font-size: 11pt; }
  .lines { margin-top: 4pt; table-layout: fixed; }
  .lines td { overflow-wrap: break-word; }
  .day { width: 58pt; white-space: nowrap; }
  .check { width: 46pt; }
  .lines th.amount { width: 84pt; }
  .total td { border-top: 1pt solid #d1d5db; font-weight: bold; }
  .result td { border-top: 1.5pt solid #333; font-size: 12pt; font-weight: bold; }`;

export function reconciliationReport(
  report: SessionReport,
  company: string,
  formatDate: (value: string | null) => string,
): string {
  const { account_name: account, account_number: number, account_type: type, lines } = report;
  // Turns the sign for the other account types, so that −50000 cents on such an account print as a
  // positive amount.
  const sign = isDebitIncreaseType(type) ? 1 : -1;
  const money = (cents: number) => formatMoney(sign * cents);
  const cents = (value: string) => toCents(value) ?? 0;
  // Parted by the stored sign, before `sign` is applied. Lines of 0 go to the second group, so
  // each line is in exactly one and the two sums add up to that of all lines.
  const [payments, deposits] = [
    lines.filter((line) => cents(line.net_amount) < 0),
    lines.filter((line) => cents(line.net_amount) >= 0),
  ];
  const sum = (part: readonly OpenLine[]) => part.reduce((total, line) => total + cents(line.net_amount), 0);
  // Derived backwards: with 1200.00 cleared, payments of −300.00 and deposits of 500.00, it was
  // 1200.00 − 200.00 = 1000.00 before. The summary's rows thus add up to the cleared balance.
  const before = cents(report.ending_balance) - sum(lines);
  const [paymentTitle, depositTitle] = sign > 0 ? ['Payments', 'Deposits'] : ['Charges', 'Payments and credits'];
  const row = (label: string, amount: number, name = '') =>
    markup`<tr class="${name}"><td>${label}</td><td class="amount">${money(amount)}</td></tr>`;
  return markup`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Reconciliation of ${account}</title>
    <style>${styles}</style></head><body>
    <p>${company}</p><h1>Reconciliation Report</h1>
    <p>${number ? `${number} — ` : ''}${account}, statement of ${formatDate(report.statement_date)}</p>
    <p>${report.completed_at && `Completed on ${formatDate(report.completed_at)}`}</p><p>${report.notes}</p>
    <table>${row('Reconciled before', before)}${row(`${paymentTitle} (${payments.length})`, sum(payments))}
      ${row(`${depositTitle} (${deposits.length})`, sum(deposits))}${row('Cleared balance', cents(report.ending_balance), 'total')}
      ${row('Statement balance', cents(report.statement_balance))}${row('Difference', cents(report.difference), 'result')}</table>
    ${linesTable(paymentTitle!, payments, formatDate)}${linesTable(depositTitle!, deposits, formatDate)}
    </body></html>`.text;
}

function linesTable(title: string, lines: readonly OpenLine[], formatDate: (value: string) => string): Markup | null {
  // An empty group gets no table, but its row with (0) stays in the summary.
  if (lines.length === 0) return null;
  // Sizes without signs, which the heading already tells. As a group holds no mixed signs, its
  // total is the size of its sum: −12.50 and −7.50 give 20.00.
  const amountOf = (line: OpenLine) => Math.abs(toCents(line.net_amount) ?? 0);
  const total = lines.reduce((sum, line) => sum + amountOf(line), 0);
  return markup`<h2>${title}</h2><table class="lines"><thead><tr><th class="day">Date</th><th class="check">Check #</th><th>Name</th>
    <th>Memo</th><th class="amount">Amount</th></tr></thead>
    <tbody>${lines.map(
      (
        line,
      ) => markup`<tr><td>${formatDate(line.transaction_date)}</td><td>${line.reference}</td><td>${nameOf(line)}</td>
        <td>${line.entry_memo}</td><td class="amount">${formatMoney(amountOf(line), '')}</td></tr>`,
    )}<tr class="total"><td colspan="4">Total</td><td class="amount">${formatMoney(total)}</td></tr></tbody></table>`;
}
