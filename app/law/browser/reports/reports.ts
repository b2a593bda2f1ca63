// Three reports of a law firm, each read when it is asked for.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency, formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { formatMoney, sumCents, toCents } from '../../../frame/common/money.ts';
import { dateField, labelled } from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { WorkInProgress } from '../../common/billing.ts';
import type { ListedMatter } from '../../common/matters.ts';
import type { ClientLedger, ClientLedgers, TrustAccount } from '../../common/trust.ts';
import { matterLabel, statusBadge } from '../kit.ts';
import { lfOpenMatterDetail } from '../matters/matter.ts';
import { lfBillWip } from '../matters/matter-forms.ts';
import { readTrustAccounts } from '../trust/active-account.ts';
import { entryTypeLabels } from '../trust/entry-types.ts';

/**
 * Draws the frame once. As long as its account select is on the page, later calls return at once,
 * which keeps the chosen fields and the reports already run, and also means that the account list
 * isn't read again.
 */
export async function show(pane: HTMLElement, _place: Place): Promise<void> {
  // What was asked for stays until somebody asks anew.
  if (document.getElementById('lfRptTrust')) return;
  // A failed read counts as having no accounts. An empty array is still truthy, so the frame is
  // drawn with the option "No trust account", and the two reports that need no account can be run
  // all the same.
  const accounts = await latest(
    pane,
    readTrustAccounts().catch(() => []),
  );
  if (accounts) draw(pane, frame(accounts));
}

/**
 * The visible text is just "Run" on each of the three buttons, so the name goes into the
 * aria-label to tell them apart.
 */
const runButton = (run: () => unknown, name: string) =>
  html`<button type="button" class="btn" aria-label="Run ${name}" @click=${run}>${icon('report')}Run</button>`;

/**
 * The period starts on the first of January of the current year: the first four characters of
 * today's date, say 2031, become 2031-01-01. The ids of the three result areas are the ones that
 * the run functions hand to report, so both have to change together. Two of those functions are
 * constants declared further down, which works because this template is built only when show runs,
 * after the module has loaded.
 */
const frame = (accounts: readonly TrustAccount[]) => html`
  <section class="stack"><h2>Trust Ledger by Client</h2><div class="toolbar fields-in-line">
      ${labelled(
        'Trust account',
        html`<select class="form-select" id="lfRptTrust">${
          accounts.length > 0
            ? accounts.map((account) => html`<option value=${account.id}>${account.account_name}</option>`)
            : html`<option value="">No trust account</option>`
        }</select>`,
      )}
      ${dateField('From', 'lfRptFrom', `${todayLocal().slice(0, 4)}-01-01`)}${dateField('To', 'lfRptTo')}
      ${runButton(lfRunTrustLedgerReport, 'trust ledger by client')}</div>
    <div id="lfRptTrustLedger" class="stack"></div></section>
  <section class="stack"><h2>Work in Progress by Matter</h2>
    <div class="toolbar"><p class="text-muted">Unbilled time and costs, aged from entry date — your "money on the table" report.</p>
      ${runButton(lfRunWipReport, 'work in progress')}</div>
    <div id="lfRptWip"></div></section>
  <section class="stack"><h2>Statute-of-Limitations Watchlist</h2><div class="toolbar fields-in-line">
      ${labelled(
        'Within (days)',
        html`<select class="form-select" id="lfRptSolDays"><option>30</option><option>60</option><option selected>90</option></select>`,
      )}
      ${runButton(lfRunSolReport, 'watchlist')}</div>
    <div id="lfRptSol"></div></section>`;

/** Reads a report and draws it below its button, or says there why not. */
async function report<Answer>(id: string, path: string, template: (answer: Answer) => unknown): Promise<void> {
  // The area has to be on the page already; frame puts it there.
  const area = document.getElementById(id)!;
  // Replaces the previous result before the request goes out, so old figures don't stand below
  // newly chosen fields.
  draw(area, html`<p class="text-muted" role="status">Running…</p>`);
  try {
    // An empty list is truthy and so reaches the template, which is why each caller brings its own
    // message for no rows. Without an answer from latest nothing more is drawn here.
    const answer = await latest(area, request<Answer>('GET', path));
    if (answer) draw(area, template(answer) as TemplateResult);
  } catch (error) {
    // Only failures of the request are shown to the user. Anything else, such as an error thrown
    // while the template is built, goes on to the caller.
    if (!(error instanceof RequestError)) throw error;
    draw(area, vxUi.err(error.message || 'Report failed'));
  }
}

/**
 * Fields are read at the click, so each run takes what is set at that moment. With no trust
 * account the select holds an empty value; the message then takes the place of the report, no
 * request is sent and the result is undefined rather than a promise.
 */
export function lfRunTrustLedgerReport(): Promise<void> | undefined {
  const account = field('lfRptTrust').value;
  if (!account) {
    draw(document.getElementById('lfRptTrustLedger')!, vxUi.err('No trust account configured.'));
    return undefined;
  }
  const query = new URLSearchParams({
    ...{ trust_account_id: account, from: field('lfRptFrom').value, to: field('lfRptTo').value },
  });
  // With no clients in the answer the message stands alone, and the line that compares the totals
  // with the books is left out too.
  return report<ClientLedgers>('lfRptTrustLedger', `/api/reports/trust-ledger-by-client?${query}`, (ledgers) =>
    ledgers.clients.length === 0
      ? vxUi.empty('journal', 'No trust activity in this period.')
      : html`${ledgers.clients.map(clientLedger)}${tie(ledgers)}`,
  );
}

/**
 * A client without entries in the period still gets a section, since the opening and closing
 * balances matter even when nothing moved. The memo column takes the payee, else the memo, else
 * the invoice number, and passes over null or undefined only. Running balances go through cents
 * before they are formatted.
 */
const clientLedger = (client: ClientLedger) => html`<section><h3>${client.customer_name}
    <span class="text-muted">opening ${formatCurrency(client.opening_balance)} → closing <strong>${formatCurrency(client.closing_balance)}</strong></span></h3>
  ${
    client.entries.length > 0
      ? html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>Type</th><th class="col-number roomy">Matter</th>
          <th class="roomy">Memo / Payee</th><th class="col-amount amount">Amount</th><th class="col-amount amount">Balance</th></tr></thead>
        <tbody>${client.entries.map(
          (
            entry,
          ) => html`<tr><td class="date">${formatDateDisplay(entry.entry_date)}</td><td>${entryTypeLabels[entry.entry_type]}</td>
            <td class="roomy">${entry.matter_number ?? ''}</td><td class="roomy">${entry.payee ?? entry.memo ?? entry.invoice_number ?? ''}</td>
            ${amountCell(entry.signed_amount)}<td class="amount">${formatMoney(toCents(entry.running_balance)!, '')}</td></tr>`,
        )}</tbody></table></div>`
      : html`<p class="text-muted">Nothing moved in this period.</p>`
  }</section>`;

/**
 * Whether the totals agree is the server's finding, taken from reconciles. The two sums are shown
 * beside it and aren't compared here, so colour and wording depend on that flag alone.
 */
const tie = ({ total_closing_balance: total, book_balance: books, reconciles }: ClientLedgers) => html`<div
    class="message ${reconciles ? 'message-success' : 'message-error'}"><span><strong>Total client balances: ${formatCurrency(total)}</strong>
    Book balance: ${formatCurrency(books)} ${reconciles ? '✓ Reconciles' : '⚠ Does NOT reconcile — run a three-way rec to investigate'}</span></div>`;

/**
 * Takes no fields: the report covers whatever the server lists as unbilled, and no rows means that
 * nothing is left to invoice.
 */
export const lfRunWipReport = (): Promise<void> =>
  report<WorkInProgress[]>('lfRptWip', '/api/reports/wip-by-matter', (rows) =>
    rows.length === 0 ? vxUi.empty('clock', 'No unbilled WIP — everything is invoiced.') : wipTable(rows),
  );

/**
 * Header, rows and footer all run through this one list, so a column added or moved here stays
 * aligned in all three. The const assertion keeps the keys literal, which lets row[key] be checked
 * against WorkInProgress.
 */
const wipColumns = [
  { key: 'time_0_30', title: '0–30', className: 'roomy' },
  { key: 'time_31_60', title: '31–60', className: 'roomy' },
  { key: 'time_61_90', title: '61–90', className: 'roomy' },
  { key: 'time_90_plus', title: '90+', className: 'roomy' },
  { key: 'unbilled_cost_amount', title: 'Costs', className: 'roomy' },
  { key: 'total_wip', title: 'Total WIP', className: 'leads' },
] as const;

/**
 * Builds one row for each matter, with links to its details and to billing, and a footer that adds
 * up the columns of amounts.
 */
function wipTable(rows: readonly WorkInProgress[]): TemplateResult {
  const bill = async (id: number) => {
    await lfBillWip(id);
  };
  // The 90+ cell turns red only when it holds more than zero, so a matter with 0 there stays
  // plain. Footer sums are taken in cents to keep binary fractions out: 10.10 and 20.20 add up to
  // 3030 cents, and dividing by 100 gives 30.30 for the cell. Hours have no total, so their footer
  // cell is empty; it must stay, or the sums would slip one column to the left.
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Matter</th>
      <th class="col-quantity amount roomy">Hours</th>${wipColumns.map(
        ({ title, className }) => html`<th class="col-amount amount ${className}">${title}</th>`,
      )}<th></th></tr></thead>
    <tbody>${rows.map(
      (
        row,
      ) => html`<tr><td><button type="button" class="btn-link" @click=${() => lfOpenMatterDetail(row.matter_id)}>${matterLabel(row)}</button>
          <br><small>${row.customer_name}</small></td><td class="amount roomy">${formatNumber(row.unbilled_hours, 1)}</td>
        ${wipColumns.map(({ key, className }) =>
          amountCell(row[key], `${className} ${key === 'time_90_plus' && row[key] > 0 ? 'text-danger leads' : ''}`),
        )}
        <td class="row-actions"><button type="button" class="btn btn-small btn-quiet writes" aria-label="Bill ${row.matter_number}"
          @click=${() => bill(row.matter_id)}>Bill</button></td></tr>`,
    )}</tbody>
    <tfoot><tr><td>TOTAL</td><td class="roomy"></td>${wipColumns.map(({ key, className }) =>
      amountCell(sumCents(rows.map((row) => row[key])) / 100, className),
    )}<td></td></tr></tfoot></table></div>`;
}

/**
 * The number of days is read from the select at the click: choosing 30 asks for sol_within=30, and
 * an empty value falls back to 90, the option selected at first. The server does the filtering,
 * and the rows appear in the order it sends. A matter without a responsible attorney gets a blank
 * cell.
 */
export const lfRunSolReport = (): Promise<void> =>
  report<ListedMatter[]>('lfRptSol', `/api/matters?sol_within=${field('lfRptSolDays').value || 90}`, (matters) =>
    matters.length === 0
      ? vxUi.empty('done', 'No matters with statute-of-limitations dates in this window.')
      : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">SOL date</th><th>Matter</th>
          <th class="roomy">Client</th><th class="col-status">Status</th><th class="roomy">Responsible</th></tr></thead>
        <tbody>${matters.map(
          (
            matter,
          ) => html`<tr><td class="date text-danger">${formatDateDisplay(matter.statute_of_limitations_date)}</td>
            <td><button type="button" class="btn-link" @click=${() => lfOpenMatterDetail(matter.id)}>${matterLabel(matter)}</button></td>
            <td class="roomy">${matter.customer_name}</td><td>${statusBadge(matter.status)}</td>
            <td class="roomy">${matter.responsible_attorney_name ?? ''}</td></tr>`,
        )}</tbody></table></div>`,
  );
