// What products cost when they are sold alone, by which contracts share out their prices: a column of the catalogue, and a
// dialog for each product.
import { type Content, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { PastSellingPrice, SellingPrice, SspMethod } from '../../common/revenue/contracts.ts';
import { optionsOf } from './revenue-words.ts';

/**
 * Shows standalone prices in two places, the cells of the catalogue and a dialog for one product
 * at a time. Opening the dialog runs fill, which stores the product's id for the buttons and for
 * saving, then reads the current price and the history side by side. Saving and recomputing each
 * send one request and afterwards read both parts and the catalogue cells again. Both parts of the
 * dialog are drawn by show, which turns failures into text and drops answers that come too late.
 */
const modalId = 'productSSPModal';

/**
 * The type demands a name for each method known here. Readers of the table still fall back to the
 * raw value, so a method the server adds shows its key instead of 'undefined'.
 */
const methodNames: Record<SspMethod, string> = {
  manual: 'Set by hand',
  observable_avg: 'Average of past sales',
  observable_median: 'Median of past sales',
  residual: 'What is left of a bundle',
};

/**
 * The first ten characters of an ISO timestamp are its year, month and day.
 */
const originOf = ({ ssp_method, effective_from }: SellingPrice): string =>
  `Method: ${methodNames[ssp_method] ?? ssp_method} · Effective from ${effective_from.slice(0, 10)}`;

mountModal({
  id: modalId,
  title: 'Standalone Selling Price',
  body: html`<div id="productSSPCurrent"></div>
    <div class="toolbar writes"><span class="text-muted">Compute it from past sales:</span>
      <button type="button" class="btn btn-small" @click=${() => recomputeProductSSP(productId, 'observable_avg')}>Average</button>
      <button type="button" class="btn btn-small" @click=${() => recomputeProductSSP(productId, 'observable_median')}>Median</button></div>
    <div class="form-grid writes">
      <label class="field"><span>New price</span><input class="form-input amount amount-field" id="sspAmountInput" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Method</span><select class="form-select" id="sspMethodInput">${optionsOf(methodNames)}</select></label>
      <label class="field"><span>Effective from</span><input class="form-input" type="date" id="sspEffectiveFromInput"></label>
      <label class="field wide"><span>Notes</span><input class="form-input" id="sspNotesInput" autocomplete="off"></label>
    </div>
    <div id="productSSPHistory"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="submit" class="btn btn-primary writes">Set price</button>`,
  onOpen: fill,
  // The dialog stays open: the new price stands in its history.
  save: async (requestKey) => {
    // Returns normally when the amount is refused too, so the dialog stays open in either case.
    await saveProductSSP(productId, requestKey);
    return false;
  },
});

/**
 * The product the dialog was last opened for, zero until then. The handlers above read it when
 * they run, not when the dialog is mounted, so they act on the current product.
 */
let productId = 0;

export const openProductSSPModal = (id: number): Promise<boolean> => openModal(modalId, id);

/**
 * The id is stored first, since the buttons rely on it. All products share the same fields, so
 * they are emptied here; otherwise a price typed for one product but never sent would stand ready
 * to be saved for the next.
 */
async function fill(id: number): Promise<void> {
  productId = id;
  writeAmountField(field('sspAmountInput'), null);
  field('sspMethodInput').value = 'manual';
  field('sspEffectiveFromInput').value = '';
  field('sspNotesInput').value = '';
  await Promise.all([loadProductSSPCurrent(id), loadProductSSPHistory(id)]);
}

/** Fills the column of the catalogue. Products without a price keep their dash. */
export async function loadProductSSPCells(): Promise<void> {
  const cells = [...document.querySelectorAll<HTMLElement>('.product-ssp-cell[data-product-id]')];
  // Without the catalogue's cells on the page there is nothing to fill, and the request is spared.
  if (cells.length === 0) return;
  let prices: SellingPrice[];
  try {
    prices = await request('GET', '/api/items/ssp');
  } catch {
    // The catalogue is of use without them.
    return;
  }
  // Keyed by text because data attributes are strings: item 42 must be found under '42'. A numeric
  // key would never match.
  const byProduct = new Map(prices.map((price) => [String(price.item_id), price]));
  for (const cell of cells) {
    const price = byProduct.get(cell.dataset.productId!);
    if (!price) continue;
    cell.title = originOf(price);
    draw(cell, html`<strong>${formatCurrency(price.ssp_amount)}</strong>`);
  }
}

export const loadProductSSPCurrent = (id: number): Promise<void> =>
  show('productSSPCurrent', 'Failed to load current SSP', async () => {
    // Null means that no price has been set, which is an ordinary answer and not a failure.
    const price = await request<SellingPrice | null>('GET', `/api/items/${id}/ssp`);
    if (!price) return html`<p class="text-muted">No SSP set yet — set one below.</p>`;
    return html`<p class="lead-figure">${leadingAmount(price.ssp_amount)}</p>
      <p class="text-muted">${originOf(price)}${price.notes ? ` · ${price.notes}` : ''}</p>`;
  });

export const loadProductSSPHistory = (id: number): Promise<void> =>
  show('productSSPHistory', 'Failed to load history', async () => {
    const prices = await request<PastSellingPrice[]>('GET', `/api/items/${id}/ssp/history`);
    return prices.length > 0 ? historyTable(prices) : html`<p class="text-muted">No history yet.</p>`;
  });

/**
 * Draws what `read` answers into the area with that id. Every failure is caught here and becomes
 * text in the same place, so callers can wait for several areas without one failure stopping the
 * rest.
 */
async function show(areaId: string, refusal: string, read: () => Promise<Content>): Promise<void> {
  const area = document.getElementById(areaId)!;
  // Tied to the element, so price and history don't outdate each other. If product 8 is opened
  // while the answer for product 7 is still on its way, the late one is dropped and never stands
  // under the wrong product.
  const asking = askFor(area);
  let content: Content;
  try {
    content = await read();
  } catch (error) {
    // A refused request shows the fixed text of its area; any other error shows its own message.
    const reason = error instanceof RequestError ? refusal : (error as Error).message;
    content = html`<p class="text-danger">Error: ${reason}</p>`;
  }
  if (asking.isLatest()) draw(area, content);
}

/**
 * A price that has no end yet shows only its first day; an ended one shows both days with an arrow
 * between them.
 */
function historyTable(prices: readonly PastSellingPrice[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Effective</th><th class="col-amount amount">Amount</th><th>Method</th><th class="roomy">By</th><th class="roomy">Notes</th></tr></thead>
    <tbody>${prices.map(
      (
        price,
      ) => html`<tr><td class="date">${price.effective_from.slice(0, 10)}${price.effective_to ? ` → ${price.effective_to.slice(0, 10)}` : ''}</td>
        ${amountCell(price.ssp_amount)}<td>${methodNames[price.ssp_method] ?? price.ssp_method}</td>
        <td class="roomy">${price.created_by_name ?? '—'}</td><td class="clip roomy" title=${price.notes ?? ''}>${price.notes ?? '—'}</td></tr>`,
    )}</tbody></table></div>`;
}

/**
 * The dialog passes its own request key; a call without one gets a new key. The fields are emptied
 * only after the request has succeeded, so a failed save keeps what was typed.
 */
export async function saveProductSSP(id: number, request_key = newRequestKey()): Promise<void> {
  const [amount, notes] = [field('sspAmountInput'), field('sspNotesInput')];
  // The field is read in cents, and an empty one counts as zero, which the next check refuses.
  // 12.50 is read as 1250 and goes out as a decimal again. An empty date or note is sent as null.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return void complainAbout(amount, 'Enter an SSP amount greater than zero');
  await request('POST', `/api/items/${id}/ssp`, {
    ssp_amount: centsToDecimal(cents),
    ssp_method: field('sspMethodInput').value,
    effective_from: field('sspEffectiveFromInput').value || null,
    notes: notes.value.trim() || null,
    request_key,
  });
  showNotice('SSP saved', 'success');
  writeAmountField(amount, null);
  notes.value = '';
  markModalSaved(modalId);
  await reload(id);
}

/**
 * The server computes and stores the price; the answer also says how many sales it rests on, which
 * the notice repeats. Each call makes its own request key.
 */
export async function recomputeProductSSP(id: number, method: SspMethod): Promise<void> {
  const path = `/api/items/${id}/ssp/recompute`;
  const body = { method, request_key: newRequestKey() };
  const { ssp_amount, sample_size: size } = await request<SellingPrice & { sample_size: number }>('POST', path, body);
  showNotice(`Recomputed SSP: ${formatCurrency(ssp_amount)} (from ${countOf(size, 'sale')})`, 'success');
  await reload(id);
}

/**
 * The cells come after both parts of the dialog, and are refreshed even if one of those could not
 * be read, because show lets no failed reading through.
 */
async function reload(id: number): Promise<void> {
  await Promise.all([loadProductSSPCurrent(id), loadProductSSPHistory(id)]);
  await loadProductSSPCells();
}
