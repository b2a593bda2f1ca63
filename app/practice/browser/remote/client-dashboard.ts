// What an accountant wants to see first in a client's books: how the client stands, and what was entered since the last visit.
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { getApiHeaders } from '../../../frame/browser/request.ts';
import { remoteClient } from '../../../frame/browser/requests/remote-client.ts';

/**
 * Fills a tile with four figures and up to eight recent entries from the books of a connected
 * client. Three requests run side by side, then the frame is drawn with a dash for each figure,
 * and two further functions put in the numbers and the table. These find their places by element
 * id in the whole document, so the frame has to be there before they run. A request that fails
 * counts as null and doesn't hold up the other two.
 */
interface Summary {
  totalCash?: number;
  accountsReceivable?: number;
  accountsPayable?: number;
  totalEquity?: number;
}

/**
 * Date, text and amount can each come under either of two names. displayRemoteClientTransactions
 * takes the first one that is present, in the order given here.
 */
interface Entry {
  date?: string;
  transaction_date?: string;
  description?: string | null;
  memo?: string | null;
  transaction_type?: string | null;
  total_amount?: number | string | null;
  amount?: number | string | null;
}

/**
 * Each row ties a key of Summary to the id of its element and its label, in the order of display.
 * `as const` keeps the keys as literal types, so that they can index a Summary.
 */
const figures = [
  ['totalCash', 'remoteClientCash', 'Cash'],
  ['accountsReceivable', 'remoteClientAR', 'Receivables'],
  ['accountsPayable', 'remoteClientAP', 'Payables'],
  ['totalEquity', 'remoteClientEquity', 'Equity'],
] as const;

/** Stays empty at home, where it takes no room. */
export async function loadRemoteClientDashboard(tile: HTMLElement): Promise<void> {
  if (!remoteClient.isOn) return;
  const answers = await latest(
    tile,
    Promise.all([read('/api/dashboard'), read('/api/reports/balance-sheet'), read('/api/transactions?limit=8')]),
  );
  // Without answers nothing is drawn, and the tile keeps what it shows.
  if (!answers) return;
  const [summary, sheet, list] = answers;
  // Must come before the two calls below, which look up the ids created here and skip what they
  // can't find.
  draw(
    tile,
    html`<header><h2>Latest entries of ${remoteClient.companyName}</h2></header>
      <dl class="figures">${figures.map(([, id, label]) => html`<div><dt>${label}</dt><dd id=${id}>–</dd></div>`)}</dl>
      <div id="remoteClientTransactions"></div>`,
  );
  // Equity comes from the balance sheet, the other three figures from the dashboard. Spreading a
  // null summary adds nothing, so its figures remain undefined and their dashes stay.
  updateRemoteClientDashboard({ ...summary, totalEquity: sheet?.totals?.totalEquity });
  displayRemoteClientTransactions(list?.transactions ?? []);
}

/** What can't be read leaves its place as it is. */
const read = (path: string): Promise<any> =>
  remoteAwareApiCall(path)
    .then((answer) => (answer.ok ? answer.json() : null))
    .catch(() => null);

/** One request, to wherever the open books are. */
export function remoteAwareApiCall(endpoint: string, options: RequestInit = {}): Promise<Response> {
  // Starts from the general headers and lays the caller's over them. Headers ignores case, so a
  // "content-type" from the caller replaces a "Content-Type" instead of standing beside it.
  const headers = new Headers(getApiHeaders());
  for (const [name, value] of new Headers(options.headers)) headers.set(name, value);
  // The merged headers come after the spread; the other way round, options.headers would push them
  // out.
  return fetch(endpoint, { ...options, headers });
}

export function updateRemoteClientDashboard(summary: Summary): void {
  for (const [name, id] of figures) {
    const place = document.getElementById(id);
    // Compares with undefined and not by truth, so that a balance of 0 is shown as an amount and
    // not left as a dash.
    if (place && summary[name] !== undefined) place.textContent = formatCurrency(summary[name]);
  }
}

/**
 * Texts fall back with ||, so an empty description gives way to the memo. Amounts fall back with
 * ??, so a total of 0 is kept and doesn't give way to `amount`.
 */
export function displayRemoteClientTransactions(entries: readonly Entry[]): void {
  const place = document.getElementById('remoteClientTransactions');
  if (!place) return;
  draw(
    place,
    entries.length === 0
      ? html`<p class="text-muted">No recent transactions found.</p>`
      : html`<table class="table"><thead><tr><th class="col-date">Date</th><th>Description</th><th class="roomy">Type</th><th class="col-amount amount">Amount</th></tr></thead>
          <tbody>${entries.map(
            (entry) => html`<tr><td>${formatDateDisplay(entry.date ?? entry.transaction_date)}</td>
              <td>${entry.description || entry.memo || 'No description'}</td>
              <td class="roomy">${entry.transaction_type || 'Journal'}</td>${amountCell(entry.total_amount ?? entry.amount ?? 0)}</tr>`,
          )}</tbody></table>`,
  );
}
