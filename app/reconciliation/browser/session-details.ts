// One reconciliation with the lines that it has proved, on screen and on paper.

import { type Content, draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDate, localDateStr } from '../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../frame/browser/paper.ts';
import { request } from '../../frame/browser/request.ts';
import { companyIsKnown, state } from '../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { nameOf } from '../common/line-order.ts';
import { reconciliationReport, type SessionReport } from '../common/session-report.ts';
import type { SessionRow } from '../common/sessions.ts';
import { rollbackReconciliation } from './rollback.ts';
import { formatReconBalance } from './session-state.ts';

const modalId = 'reconciliationDetailsModal';

/**
 * Mounted once when the module loads and used for one session after another. The Print button
 * reads `shownId` at the click, not now, which is why the variable may be declared further down.
 */
const modal = mountModal({
  id: modalId,
  title: 'Reconciliation',
  size: 'large',
  body: html`<div id="reconciliationDetailsContent"></div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${rollBack}>Roll back</button>
    <span class="spacer"></span>
    <button type="button" class="btn" @click=${() => shownId && printReconciliationReport({ id: shownId })}>Print</button>
    <button type="button" class="btn" data-close>Close</button>`,
});

/**
 * The session that Print and Roll back act on. It keeps its value when the dialog closes or the
 * reading fails.
 */
let shownId: number | null = null;

/**
 * Opens the dialog with a loading text and fills it when the answer is in. If another session is
 * asked for meanwhile, `latest` gives nothing for the overtaken reading, so a slow answer cannot
 * replace the newer one.
 */
export async function viewReconciliationDetails(sessionId: number): Promise<void> {
  shownId = sessionId;
  show(html`<p class="text-muted">Loading reconciliation details...</p>`);
  await openModal(modalId);
  try {
    const session = await latest(modal, readSession(sessionId));
    if (session) displayReconciliationSessionDetails(session);
  } catch (error) {
    // Told twice: in the dialog, where the loading text would otherwise stay, and as a notice.
    const { message } = error as Error;
    show(html`<p class="message message-error">Error loading session details: ${message}</p>`);
    showNotice(`Failed to load reconciliation details: ${message}`, 'error');
  }
}

/**
 * Only draws. It leaves `shownId` alone, so the buttons below go on acting on the session given to
 * `viewReconciliationDetails`.
 */
export function displayReconciliationSessionDetails(session: SessionReport): void {
  const { account_type: type, lines } = session;
  const facts: [string, Content][] = [
    ['Statement balance', formatReconBalance(session.statement_balance, type)],
    ['Cleared balance', formatReconBalance(session.ending_balance, type)],
    ['Difference', formatReconBalance(session.difference, type)],
  ];
  show(html`<dl class="figures">${facts.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>
    <p class="text-muted">${session.account_name}, statement of ${formatDate(session.statement_date)}${
      session.completed_at ? `, completed on ${formatReportDate(session.completed_at)}` : ''
    }</p>
    ${session.notes ? html`<p>${session.notes}</p>` : null}
    <div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th class="col-number roomy">Check #</th>
      <th>Name</th><th class="col-amount amount">Payment</th><th class="col-amount amount">Deposit</th></tr></thead>
      <tbody>${lines.map(lineTemplate)}</tbody></table></div>`);
}

/** Prints the report of a session. */
export async function printReconciliationReport(session: Pick<SessionRow, 'id'>): Promise<void> {
  // Comes before any `await`, while the user's click still counts for the browser's popup rule.
  // Without a paper nothing is read.
  const paper = openPaper();
  if (!paper) return;
  // Session and company are read side by side. The `!` after `state.company` relies on
  // `companyIsKnown` having settled first.
  const read = async () => {
    const [report] = await Promise.all([readSession(session.id), companyIsKnown()]);
    return reconciliationReport(report, state.company!.name, formatReportDate);
  };
  await printPage(paper, read());
}

/** MM/DD/YYYY of a calendar date as it stands, and of a moment in the user's own time. */
function formatReportDate(value: string | null): string {
  if (!value) return '';
  // A bare date must not go through `Date`, which takes it as midnight UTC: 2026-12-31 would print
  // as 12/30/2026 anywhere west of Greenwich.
  if (/^\d{4}-\d{2}-\d{2}$/.test(value)) return formatDate(value);
  const moment = new Date(value);
  // A moment gets the local day: 2027-01-01T03:00:00Z is 12/31/2026 in New York. Text that is no
  // date is printed as it stands.
  return Number.isNaN(moment.getTime()) ? value : formatDate(localDateStr(moment));
}

async function rollBack(): Promise<void> {
  // The dialog closes only when the session is gone; after a refusal or a failure it stays with
  // its contents.
  if (shownId && (await rollbackReconciliation(shownId))) await closeModal(modalId);
}

function readSession(sessionId: number): Promise<SessionReport> {
  return request<SessionReport>('GET', `/api/reconciliation-sessions/${sessionId}?lines=true`);
}

/**
 * The sign picks the column and the amount is shown without it: -102.00 stands as 102.00 under
 * Payment. Zero, and an amount that cannot be read, count as a deposit of zero.
 */
function lineTemplate(line: SessionReport['lines'][number]): TemplateResult {
  const cents = toCents(line.net_amount) ?? 0;
  const amount = (isShown: boolean) => (isShown ? formatMoney(Math.abs(cents), '') : '');
  return html`<tr><td class="date">${formatDate(line.transaction_date)}</td><td class="clip roomy">${line.reference}</td>
    <td class="clip" title=${nameOf(line)}>${nameOf(line)}</td>
    <td class="amount">${amount(cents < 0)}</td><td class="amount">${amount(cents >= 0)}</td></tr>`;
}

/**
 * Each call replaces what the dialog showed before: loading text, session or error.
 */
function show(content: Content): void {
  draw(document.getElementById('reconciliationDetailsContent')!, content);
}
