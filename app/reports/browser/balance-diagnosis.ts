// Why a trial balance doesn't balance, found out when somebody asks.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { editTransaction } from '../../ledger/browser/transactions/transaction-editing.ts';
import type { BalanceDiagnosis } from '../common/ledgers.ts';

/**
 * The warning brings its own empty area, and runBalanceDiagnostic finds it by its id. The two ids
 * have to stay the same.
 */
export function diagnosisOffer(difference: number, asOfDate: string): TemplateResult {
  return html`<div class="message message-warning"><p>Debits and credits differ by ${money(difference)}.</p>
    <button type="button" class="btn" @click=${() => runBalanceDiagnostic(asOfDate)}>Find out why</button></div>
    <div class="stack" id="balanceDiagnosticArea"></div>`;
}

export async function runBalanceDiagnostic(asOfDate = todayLocal()): Promise<void> {
  const area = document.getElementById('balanceDiagnosticArea');
  // The area exists only where the offer was drawn. Without it no request is sent.
  if (!area) return;
  draw(area, html`<p role="status">Running diagnostic...</p>`);
  try {
    const query = new URLSearchParams({ asOfDate });
    // The answer is tied to the area, and an empty result draws nothing, so whatever the area
    // shows by then stays.
    const diagnosis = await latest(area, request<BalanceDiagnosis>('GET', `/api/reports/balance-diagnostics?${query}`));
    if (diagnosis) draw(area, findingsTemplate(diagnosis));
  } catch (error) {
    // The HTTP status is told only when the answer brought no error text of its own. In all other
    // cases the message of the error is shown.
    const status =
      error instanceof RequestError && !error.body?.error ? `Diagnostic failed (HTTP ${error.status})` : '';
    draw(area, html`<p class="text-danger" role="alert">Diagnostic failed: ${status || (error as Error).message}</p>`);
  }
}

/**
 * An amount that can't be read as cents is shown as 0.
 */
const money = (amount: number) => formatMoney(toCents(amount) ?? 0);

function findingsTemplate(found: BalanceDiagnosis): TemplateResult {
  const { unbalancedTransactions, misdatedTransactions, staleBalances } = found;
  // One line of the list: a button with date and text that opens the entry for editing, then what
  // is wrong with it. An entry with neither number nor description is called “Entry”.
  const entry = (id: number, date: string, text: string | null, what: string) =>
    html`<li><button type="button" class="btn-link" @click=${() => editTransaction(id)}>${formatDateDisplay(date)} ${text ?? 'Entry'}</button>: ${what}</li>`;
  // Without items the heading is left out as well, so only the kinds of fault that were found
  // appear.
  const list = (title: string, items: TemplateResult[]) =>
    items.length > 0 ? html`<section><h3>${title}</h3><ul>${items}</ul></section>` : nothing;
  // The good news needs all three lists to be empty; a single stale balance is enough to show the
  // findings instead.
  if (unbalancedTransactions.length + misdatedTransactions.length + staleBalances.length === 0)
    return html`<p>Every entry balances, and its lines have its date.</p>`;
  // Entries are named by their number, or by their description if they have none. The first list
  // tells by how much the sides differ, the second the day that the lines carry instead of the
  // entry's own.
  return html`${list(
    'Entries whose debits and credits differ',
    unbalancedTransactions.map(({ id, date, description, number, difference }) =>
      entry(id, date, number ?? description, money(difference)),
    ),
  )}${list(
    'Entries with lines of another day',
    misdatedTransactions.map(({ id, date, lineDate, description, number }) =>
      entry(id, date, number ?? description, formatDateDisplay(lineDate)),
    ),
  )}${list(
    'Accounts whose balance is not the sum of their lines',
    staleBalances.map(
      ({ accountName, balance, balanceOfLines }) =>
        html`<li>${accountName}: ${money(balance)} instead of ${money(balanceOfLines)}</li>`,
    ),
  )}`;
}
