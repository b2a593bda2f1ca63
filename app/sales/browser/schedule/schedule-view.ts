// The payment schedule in the view of an estimate or an invoice. That of an invoice can be written there.
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { markModalSaved } from '../../../frame/browser/modal.ts';
import { dropRefusals, showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { EstimateDraw } from '../../common/estimates.ts';
import type { InvoiceDetail } from '../../common/invoices.ts';
import { ScheduleTable, scheduleSheet } from './schedule-table.ts';

/**
 * Goes to both `scheduleSheet` and `ScheduleTable`, which must agree on it: the sheet makes the
 * ids `invoiceScheduleEditBody` and `invoiceScheduleEditBalance` from it, and the table looks them
 * up.
 */
const editorPrefix = 'invoiceScheduleEdit';

/** Reads the schedule of the document in the open view, and shows it there. */
export async function loadScheduleForDetailView(type: 'estimate' | 'invoice', id: number): Promise<void> {
  // A failed request is not caught here, so it rejects to the caller and leaves the view as it
  // was.
  const draws = await request<EstimateDraw[]>('GET', `/api/payment-schedule/${type}/${id}`);
  if (type === 'estimate') showSchedule(id, draws, null);
  else showInvoiceSchedule(id, draws);
}

/**
 * Without its place in the page this does nothing; an empty schedule clears the place, heading
 * included.
 */
export function showSchedule(estimateId: number, draws: readonly EstimateDraw[], currency: string | null): void {
  const place = document.getElementById(`scheduleView-estimate-${estimateId}`);
  if (place) draw(place, draws.length > 0 ? html`<h3>Payment schedule</h3>${drawsTable(draws, currency)}` : nothing);
}

function showInvoiceSchedule(id: number, draws: readonly EstimateDraw[]): void {
  const place = document.getElementById(`scheduleView-invoice-${id}`);
  const invoice = shownInvoice();
  // The answer may come after the user has opened another invoice. Its draws would then be shown
  // with the wrong currency and status, so they are dropped.
  if (!place || invoice?.id !== id) return;
  const edit = () => editSchedule(place, invoice, draws);
  const isOffered = mayWrite() && !['void', 'voided', 'cancelled'].includes(invoice.status);
  if (draws.length === 0)
    draw(
      place,
      isOffered
        ? html`<button type="button" class="btn btn-small" @click=${edit}>${icon('split')}Pay in parts</button>`
        : nothing,
    );
  else
    draw(place, [
      html`<h3>Payment schedule ${
        isOffered
          ? html`<button type="button" class="row-button" title="Edit" aria-label="Edit the payment schedule" @click=${edit}>${icon('edit')}</button>`
          : nothing
      }</h3>`,
      drawsTable(draws, invoice.currency),
    ]);
}

function drawsTable(draws: readonly EstimateDraw[], currency: string | null): Content {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Draw</th><th>Due</th><th class="col-status">Status</th><th class="col-amount amount">Amount</th></tr></thead>
    <tbody>${draws.map(
      (each) => html`<tr><td>${each.label}</td><td>${dueText(each)}</td><td>${statusOf(each)}</td>
        <td class="amount">${formatCurrencyWithSymbol(each.amount, currency)}</td></tr>`,
    )}</tbody></table></div>`;
}

/**
 * Either part may be missing: a draw with both reads as the date, a comma and the condition, and
 * one with neither leaves the cell empty.
 */
function dueText({ due_date, due_condition }: EstimateDraw): string {
  return [formatDateDisplay(due_date), due_condition].filter(Boolean).join(', ');
}

/**
 * The order matters: a paid draw that also has an invoice number shows as paid, not as billed.
 */
function statusOf({ status, invoice_number: number }: EstimateDraw): Content {
  if (status === 'paid') return html`<span class="status status-paid">Paid</span>`;
  if (number) return html`<span class="status status-partial">Billed, ${number}</span>`;
  return html`<span class="status status-draft">Pending</span>`;
}

/**
 * Replaces the shown schedule by a form in the same place. `table` is assigned only after the form
 * is drawn, because the constructor of `ScheduleTable` looks for its body in the document; the
 * handlers read the variable when they are clicked, by which time it is set.
 */
function editSchedule(place: HTMLElement, invoice: InvoiceDetail, draws: readonly EstimateDraw[]): void {
  const { id, currency, total_amount } = invoice;
  let table: ScheduleTable;
  const submit = (event: Event) => {
    event.preventDefault();
    void saveInvoiceSchedule(invoice, table);
  };
  // Goes back to the draws with which editing began, without asking the server, so what was typed
  // is lost.
  const cancel = () => {
    markModalSaved('invoiceDetailModal');
    showInvoiceSchedule(id, draws);
  };
  draw(
    place,
    html`<form class="stack" @submit=${submit}><h3>Payment schedule</h3>${scheduleSheet(editorPrefix, () => table)}
      <span class="toolbar"><button type="button" class="btn btn-small" @click=${cancel}>Cancel</button>
        <button type="submit" class="btn btn-small">Save schedule</button></span></form>`,
  );
  const totalCents = toCents(total_amount) ?? 0;
  table = new ScheduleTable({
    prefix: editorPrefix,
    classPrefix: 'inv-sched',
    totalCents: () => totalCents,
    currency: () => currency,
  });
  table.fill(draws);
  // An empty schedule opens with its first draw already labelled, "Draw 1", and the focus in its
  // amount.
  if (draws.length === 0) table.addDraw();
}

async function saveInvoiceSchedule({ id, currency, total_amount }: InvoiceDetail, table: ScheduleTable): Promise<void> {
  dropRefusals(document.getElementById('invoiceDetailModal')!);
  // `isComplete` itself complains at the field that has no amount, so nothing more is shown here.
  if (!table.isComplete()) return;
  const items = table.items();
  const [sum, total] = [table.sumCents(), toCents(total_amount) ?? 0];
  // A cent may be left over where a total was divided by hand.
  if (items.length > 0 && Math.abs(sum - total) > 1) {
    const [scheduled, asked, difference] = [sum, total, Math.abs(sum - total)].map((cents) =>
      formatCents(cents, currency),
    );
    const sentence = `Payment schedule total (${scheduled}) must equal the invoice total (${asked}). Difference: ${difference}`;
    showNotice(sentence, 'error');
    return;
  }
  try {
    await request('POST', `/api/payment-schedule/invoice/${id}`, { items });
  } catch (error) {
    // Returning here keeps the form and its entries, so the user can try again.
    showFailure(error, '', 'Error saving schedule');
    return;
  }
  markModalSaved('invoiceDetailModal');
  showNotice('Payment schedule saved', 'success');
  // Stands outside the `try`, so that a failed reload is not reported as a failed save. It
  // replaces the form with the draws as the server now has them.
  await loadScheduleForDetailView('invoice', id);
}

/**
 * The open invoice is shared through a property of `window`; null when none has been set.
 */
function shownInvoice(): InvoiceDetail | null {
  return (window as { currentInvoiceDetail?: InvoiceDetail | null }).currentInvoiceDetail ?? null;
}
