// Bills an estimate in parts: a percentage of its total, or draws of its payment schedule.
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { sumPercentages, toCents } from '../../../frame/common/money.ts';
import { partToBill } from '../../common/estimate-billing.ts';
import type { EstimateInvoice, EstimateProgress, StoredEstimate } from '../../common/estimates.ts';
import { billEstimate, offerInvoice } from './estimate-actions.ts';

/**
 * Runs two dialogs that bill part of an estimate, one by percentage or remainder, the other by
 * ticked draws. Opening either one stores the estimate and its progress in the shared variable
 * billed, which the amount displays and the save handlers read afterwards, so it has to be set
 * before anything else runs. Both save handlers have billEstimate make the invoice and treat null
 * as not saved. The percentage dialog shows the estimate again at once, while the draws dialog
 * leaves that and its question about the invoice until it has closed.
 */
interface BilledEstimate {
  estimate: StoredEstimate;
  progress: EstimateProgress;
}

/** The estimate in the dialog that was opened last. */
let billed: BilledEstimate;
/**
 * Work left by a successful draws invoice for the moment its dialog closes. Null means that
 * closing does nothing more.
 */
let afterClose: (() => unknown) | null = null;

const progressModal = mountModal({
  id: 'progressInvoiceModal',
  title: 'Bill a part',
  size: 'small',
  saveText: 'Create invoice',
  body: html`<label class="field"><span>Percent of the total</span>
      <input class="form-input figure-field" id="progressPercent" inputmode="decimal" autocomplete="off" @input=${updateProgressAmount}></label>
    <label class="checkbox"><input type="checkbox" id="progressRest" @change=${updateProgressAmount}> All that is left</label>
    <label class="field"><span>Text on the invoice</span><input class="form-input" id="progressDescription" autocomplete="off"></label>
    <dl class="facts" id="progressSums"></dl>
    <p>This invoice: <strong id="progressAmountDisplay" role="status"></strong></p>`,
  save: submitProgressInvoice,
});

const drawModal = mountModal({
  id: 'drawInvoiceModal',
  title: 'Bill draws',
  size: 'small',
  saveText: 'Create invoice',
  body: html`<div class="stack" id="drawSelection" role="group" aria-label="Draws to bill" @change=${updateDrawSelectionTotal}></div>
    <p>This invoice: <strong id="drawSelectionTotal" role="status"></strong></p>
    <label class="field"><span>Text on the invoice</span><input class="form-input" id="drawInvoiceNote" autocomplete="off"></label>`,
  save: submitInvoiceDraws,
  // The pending work is taken out and cleared before it runs, so it runs once and a later close
  // without an invoice does not repeat it.
  onClose: () => {
    const next = afterClose;
    afterClose = null;
    void next?.();
  },
});

/**
 * Fills the dialog for this estimate. Resetting the form fires no input or change events, so the
 * amount is worked out by hand at the end; that call also enables the percent field again if the
 * box for the rest was ticked last time.
 */
export function openProgressInvoice(estimate: StoredEstimate, progress: EstimateProgress): Promise<boolean> {
  billed = { estimate, progress };
  progressModal.querySelector('form')!.reset();
  const money = (amount: number) => formatCurrencyWithSymbol(amount, estimate.currency);
  draw(
    document.getElementById('progressSums')!,
    html`<div><dt>Estimate</dt><dd>${money(progress.total_amount)}</dd></div>
      <div><dt>Left to bill</dt><dd>${money(progress.remaining)}</dd></div>`,
  );
  updateProgressAmount();
  return openModal('progressInvoiceModal');
}

/** What is shown is what will be billed. */
function updateProgressAmount(): void {
  const { estimate, progress } = billed;
  // The remainder caps what can be asked for, and an amount that cannot be read counts as 0.
  const openCents = toCents(progress.remaining) ?? 0;
  const takesRest = field('progressRest').checked;
  field('progressPercent').disabled = takesRest;
  const percent = figureOf(field('progressPercent')) ?? '0';
  // The percentage is taken of the whole estimate, not of what is left. With a total of 1,000.00
  // and 400.00 left, 30 percent asks for 30,000 cents, while the ticked box asks for 40,000.
  const askedCents = takesRest ? openCents : sumPercentages([{ cents: toCents(estimate.total_amount) ?? 0, percent }]);
  // An empty or zero percentage shows 0 without going through partToBill.
  const cents = askedCents > 0 ? partToBill(askedCents, openCents, owedInvoices(progress)) : 0;
  document.getElementById('progressAmountDisplay')!.textContent = formatCents(cents, estimate.currency);
}

/**
 * Counts the invoices that are neither drafts nor called off. Statuses of draft, void and paid
 * give 1.
 */
function owedInvoices({ invoices }: EstimateProgress): number {
  return invoices.filter(({ invoice_status: status }) => !['draft', 'void', 'voided', 'cancelled'].includes(status))
    .length;
}

async function submitProgressInvoice(requestKey: string): Promise<boolean> {
  const { id } = billed.estimate;
  const rest = field('progressRest').checked;
  // A field without a figure becomes 0 here, and the test below is written as not greater than 0
  // so that it turns away NaN too.
  const percent = Number(figureOf(field('progressPercent')));
  if (!rest && !(percent > 0)) return complainAbout(field('progressPercent'), 'Please enter a valid percentage');
  const description = field('progressDescription').value.trim();
  // Only the percentage and the choice of the rest are sent, not the amount on display. With rest
  // ticked the percentage goes unchecked and may be 0.
  const invoice = await billEstimate(id, 'progress-invoice', { request_key: requestKey, percent, rest, description });
  if (!invoice) return false;
  showNotice(`Progress invoice created: ${rest ? 'the rest' : `${percent}%`} → ${invoice.invoice_number}`, 'success');
  await findOwner('estimate')?.(id);
  return true;
}

/**
 * Offers the draws that no invoice has taken yet. Resetting clears the note and the ticks of an
 * earlier opening before the new boxes are drawn.
 */
export function openDrawInvoice(estimate: StoredEstimate, progress: EstimateProgress): Promise<boolean> {
  billed = { estimate, progress };
  drawModal.querySelector('form')!.reset();
  draw(
    document.getElementById('drawSelection')!,
    estimate.scheduleItems
      .filter((each) => each.invoice_id === null)
      .map(
        ({
          id,
          label,
          amount,
        }) => html`<label class="checkbox"><input type="checkbox" class="draw-select-cb" value=${id}
          data-amount=${amount}> <span>${label}</span> <span class="text-muted">${formatCurrencyWithSymbol(amount, estimate.currency)}</span></label>`,
      ),
  );
  updateDrawSelectionTotal();
  return openModal('drawInvoiceModal');
}

const tickedDraws = () => [...drawModal.querySelectorAll<HTMLInputElement>('.draw-select-cb:checked')];

function updateDrawSelectionTotal(): void {
  // Adds up whole cents rather than fractions: ticked draws of 250.00 and 100.50 give 25,000 +
  // 10,050 = 35,050. Nothing ticked gives 0.
  const cents = tickedDraws().reduce((sum, box) => sum + (toCents(box.dataset.amount) ?? 0), 0);
  document.getElementById('drawSelectionTotal')!.textContent = formatCents(cents, billed.estimate.currency);
}

/**
 * Sends the ids of the ticked draws, which each box carries as its value, and refuses an empty
 * selection before any request is made.
 */
async function submitInvoiceDraws(requestKey: string): Promise<boolean> {
  const { id } = billed.estimate;
  const drawIds = tickedDraws().map((box) => Number(box.value));
  if (drawIds.length === 0) {
    showNotice('Select at least one draw to invoice.', 'error');
    return false;
  }
  const invoice = await billEstimate<EstimateInvoice & { draws_invoiced: number }>(id, 'invoice-draws', {
    request_key: requestKey,
    draw_ids: drawIds,
    description: field('drawInvoiceNote').value.trim(),
  });
  if (!invoice) return false;
  const { invoice_number: number, draws_invoiced: count, message } = invoice;
  showNotice(message, 'success');
  // Set only once the invoice exists. The id and the invoice are held by this closure, so it does
  // not depend on billed, which another opening may have replaced by then.
  afterClose = async () => {
    await findOwner('estimate')?.(id);
    await offerInvoice(invoice, `Invoice ${number} created for ${count} draw(s).\n\nView the new invoice?`);
  };
  return true;
}
