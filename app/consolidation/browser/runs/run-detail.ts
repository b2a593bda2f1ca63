// One run: what the companies have billed each other, what found no partner, and the eliminations that follow from it.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import {
  type EliminationEntry,
  isClosedRun,
  type MatchPair,
  outdatedSentence,
  type RunDetail,
  type ScanResult,
  type UnmatchedBill,
  type UnmatchedInvoice,
} from '../../common/runs.ts';
import { consolidation, goToScreen, readGroupsAndCompanies, type Screen, showScreen } from '../consolidation-view.ts';
import { postConsolidationRun, renderEliminationsSection, unpostConsolidationRun } from './eliminations.ts';
import { periodOf, renderStatusBadge } from './run-words.ts';

/**
 * Draws the screen of a single run and carries out what its buttons ask. The run and its
 * eliminations are read side by side, then renderRun turns them into a title, actions and a body.
 * Re-scanning posts to the server and opens the screen again, so the figures shown come from a new
 * read and not from the answer of the scan. Deleting leads back to the screen of the group.
 * Between the functions, the group on screen is shared through the consolidation state, which also
 * supplies the group names.
 */
export function openConsolidationRunDetail(runId: number, groupId = consolidation.groupId ?? 0): Promise<void> {
  const place = { groupId, runId };
  return showScreen(place, 'run', 'Loading run detail…', async () => {
    const path = `/api/consolidation-runs/${runId}`;
    // The three reads don't wait for one another, but one that fails fails them all. Groups are
    // read just when none are there yet; otherwise the third item is a plain false, which
    // Promise.all lets through.
    const [run, eliminations] = await Promise.all([
      request<RunDetail>('GET', path),
      request<EliminationEntry[]>('GET', `${path}/eliminations`),
      consolidation.groups.length === 0 && readGroupsAndCompanies(),
    ]);
    // Whoever has named the run alone gets to its group, too.
    place.groupId = run.group_id;
    // By now the groups have been read, which renderRun needs to find the name of the run's group.
    return renderRun(run, eliminations);
  });
}

/**
 * The status decides the actions: an open run can be deleted, re-scanned and posted, a posted one
 * can be unposted, and a closed one of another status gets no button.
 */
function renderRun(run: RunDetail, eliminations: readonly EliminationEntry[]): Screen {
  const { id, group_id, status, pairs, unmatched_a, unmatched_b } = run;
  const isClosed = isClosedRun(status);
  // Undefined when the group isn't among those read; the link then says "the group".
  const group = consolidation.groups.find((each) => each.id === group_id);
  // Invoices and bills without a partner count together: 2 invoices and 1 bill make 3, shown in
  // red.
  const unmatched = unmatched_a.length + unmatched_b.length;
  // Discrepancies are part of the matched pairs, not an addition to them: of 5 pairs with 1
  // discrepancy, the figures say 5 and 1.
  const discrepancies = pairs.filter((pair) => pair.is_discrepancy).length;
  return {
    title: periodOf(run),
    details: html`<button type="button" class="btn-link" @click=${() => goToScreen({ groupId: group_id })}>Runs of ${group?.name ?? 'the group'}</button>${run.notes ? ` · ${run.notes}` : ''}`,
    actions: isClosed
      ? status === 'posted'
        ? html`<button type="button" class="btn" @click=${() => unpostConsolidationRun(id)}>${icon('undo')}Unpost</button>`
        : ''
      : html`<button type="button" class="btn btn-quiet" @click=${() => deleteConsolidationRun(id)}>${icon('delete')}Delete run</button>
        <button type="button" class="btn" @click=${() => rescanConsolidationRun(id)}>${icon('repeat')}Re-scan</button>
        <button type="button" class="btn btn-primary" @click=${() => postConsolidationRun(id)}>${icon('lock')}Post run</button>`,
    body: html`<dl class="figures">
        ${figure('Status', renderStatusBadge(status))}
        ${figure('Matched pairs', pairs.length)}
        ${figure('Discrepancies', discrepancies, discrepancies > 0 ? 'text-danger' : '')}
        ${figure('Unmatched', unmatched, unmatched > 0 ? 'text-danger' : '')}
      </dl>
      ${run.is_outdated ? html`<p class="message message-warning">${outdatedSentence}</p>` : nothing}
      ${pairs.length + unmatched > 0 ? nothing : nothingBilled}
      ${renderEliminationsSection(eliminations, run, pairs.length)}
      ${pairs.length > 0 ? pairsTemplate(pairs) : nothing}
      ${renderUnmatchedSection('Unmatched invoices', unmatched_a, 'invoice')}
      ${renderUnmatchedSection('Unmatched bills', unmatched_b, 'bill')}`,
  };
}

/**
 * Stands in the body just when there is neither a pair nor an unmatched item. It depends on no
 * run, so one template serves for all of them.
 */
const nothingBilled = html`<p class="message">These companies have billed each other nothing in this period, as far as their books
  tell. A customer or vendor that is one of your companies has to say so in its form, under “Stands for my company”.</p>`;

/**
 * Called with at least one pair, since there is no wording for an empty table. In a row, side a is
 * the seller with its invoice and side b the buyer with its bill, so a discrepancy can be read
 * from the two amounts. A missing number becomes a dash.
 */
function pairsTemplate(pairs: readonly MatchPair[]): TemplateResult {
  return html`<section><h2>Matched pairs (${pairs.length})</h2><div class="table-wrap"><table class="table">
    <thead><tr><th>Seller → Buyer</th><th class="col-number">Invoice #</th><th class="col-date roomy">Date</th><th class="amount col-amount">Invoice</th>
      <th class="col-number">Bill #</th><th class="col-date roomy">Date</th><th class="amount col-amount">Bill</th></tr></thead>
    <tbody>${pairs.map(
      (pair) => html`<tr><td>${pair.a_company_name} → ${pair.b_company_name}
          ${pair.is_discrepancy ? html` <span class="badge badge-warning">Discrepancy</span>` : nothing}</td>
        <td>${pair.number_a ?? '—'}</td><td class="date roomy">${formatDateDisplay(pair.date_a)}</td>${amountCell(pair.amount_a)}
        <td>${pair.number_b ?? '—'}</td><td class="date roomy">${formatDateDisplay(pair.date_b)}</td>${amountCell(pair.amount_b)}</tr>`,
    )}</tbody></table></div></section>`;
}

/**
 * Serves both lists. The kind picks just the words; which fields a row reads is decided for each
 * item by whether it has an invoice_date, so that property has to stay exclusive to invoices.
 */
function renderUnmatchedSection(
  title: string,
  items: readonly (UnmatchedInvoice | UnmatchedBill)[],
  kind: 'invoice' | 'bill',
): TemplateResult {
  // An empty list keeps its heading and says that nothing is left over, instead of showing a table
  // without rows.
  if (items.length === 0)
    return html`<section><h2>${title}</h2><p class="text-success">✓ All ${kind}s were paired.</p></section>`;
  return html`<section><h2>${title} (${items.length})</h2><div class="table-wrap"><table class="table">
    <thead><tr><th>From → To</th><th class="col-number">${kind === 'invoice' ? 'Invoice #' : 'Bill #'}</th><th class="amount col-amount">Amount</th>
      <th class="col-date">Date</th></tr></thead>
    <tbody>${items.map((item) => {
      const [number, date] =
        'invoice_date' in item ? [item.invoice_number, item.invoice_date] : [item.bill_number, item.bill_date];
      return html`<tr><td>${item.from_company_name} → ${item.to_company_name}</td><td>${number ?? '—'}</td>${amountCell(item.total_amount)}
        <td class="date">${formatDateDisplay(date)}</td></tr>`;
    })}</tbody></table></div></section>`;
}

/**
 * Has the server match the run anew, tells the result and draws the screen again. If the scan
 * fails, the error goes to the caller, and neither the notice nor the new drawing follows.
 */
export async function rescanConsolidationRun(runId: number): Promise<void> {
  const path = `/api/consolidation-runs/${runId}/scan-intercompany`;
  // Here unmatched_a and unmatched_b are numbers, while in a RunDetail the same names hold lists.
  const { matched, discrepancies, unmatched_a, unmatched_b } = await request<ScanResult>('POST', path);
  const unmatched = unmatched_a + unmatched_b;
  showNotice(`Re-scanned. Matched ${matched}, discrepancies ${discrepancies}, unmatched ${unmatched}.`, 'success');
  // Comes after the scan has answered, or the screen could show the pairs from before it. Without
  // a group id, the one on screen is taken until the run has named its own.
  await openConsolidationRunDetail(runId);
}

/**
 * The wording of the question and the notice is handed to deleteRecord, whose answer tells whether
 * the run is gone. The list of runs uses this function, too.
 */
export async function deleteConsolidationRun(runId: number): Promise<void> {
  const isGone = await deleteRecord(
    `/api/consolidation-runs/${runId}`,
    'consolidation run',
    'Matched pairs and any in-progress eliminations will be removed. Source transactions are not affected.',
    { done: 'Run deleted' },
  );
  // The screen is left just when the record was deleted; otherwise it stays as it is.
  if (isGone) await goToScreen({ groupId: consolidation.groupId ?? 0 });
}
