// How the stock of one product at one location came about.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { StockMovement } from '../../common/stock.ts';
import { signedQuantity } from './signed-quantity.ts';

const modalId = 'inventoryMovementsModal';
const modal = mountModal({
  id: modalId,
  title: 'Movement History',
  subtitle: html`<span id="inventoryMovementsOf"></span>`,
  size: 'large',
  body: html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>What</th>
    <th class="col-type">Reference</th><th class="amount">Quantity</th><th class="amount roomy">Unit cost</th></tr></thead>
    <tbody id="inventoryMovements"></tbody></table></div>`,
  // Needs at least one movement, since the heading is taken from the first. That is enough for all
  // rows, as the request asks for a single product at a single location. `viewProductMovements`
  // does not open the modal for an empty list.
  onOpen: (movements: StockMovement[]) => {
    const { product_name: product, location_name: location } = movements[0]!;
    document.getElementById('inventoryMovementsOf')!.textContent = `${product} • ${location}`;
    draw(document.getElementById('inventoryMovements')!, movements.map(rowTemplate));
  },
});

/** What a movement was, by its type. Others are written as they are called. */
const typeNames: Record<string, string> = {
  receipt: 'Received',
  purchase_receive: 'Bought',
  sale: 'Sold',
  return: 'Returned',
  adjustment: 'Adjusted',
  build: 'Built',
  build_part: 'Used in a build',
};

/**
 * Loads first and opens afterwards, so the modal never stands there without rows. Each failure on
 * the way, in loading or in opening, ends in the same message.
 */
export async function viewProductMovements(productId: number, locationId: number): Promise<void> {
  try {
    const query = new URLSearchParams({ product_id: String(productId), location_id: String(locationId) });
    const movements = await latest(modal, request<StockMovement[]>('GET', `/api/inventory/movements?${query}`));
    // Nothing came back to show, so it ends quietly. An empty history does not stop here, because
    // an empty array counts as true; it gets the notice below.
    if (!movements) return;
    if (movements.length > 0) await openModal(modalId, movements);
    else showNotice('No movement history found for this product at this location', 'info');
  } catch (error) {
    showFailure(error, '', 'Error loading movement history');
  }
}

function rowTemplate(movement: StockMovement): TemplateResult {
  const { movement_type: type, reference_type: reference, reference_id: id } = movement;
  // Without a number of its own the reference is shown by its id: 17 becomes '#17'.
  const number = movement.reference_number ?? `#${id}`;
  // Types are stored with underscores, while the owner is looked up by a name with spaces:
  // 'stock_count' would be sought as 'stock count'. If nobody is found, the number stays plain
  // text instead of a button.
  const open = findOwner(reference.replaceAll('_', ' '));
  // The quantity carries its sign, so goods going out are told from goods coming in. The unit cost
  // is rounded to two decimals for display: '2.5000' reads '2.50'.
  return html`<tr><td class="date">${formatDateDisplay(movement.movement_date)}</td><td>${typeNames[type] ?? type}</td>
    <td class="clip">${open ? html`<button type="button" class="btn-link" @click=${() => open(id)}>${number}</button>` : number}</td>
    <td class="amount">${signedQuantity(movement.quantity)}</td><td class="amount roomy">${Number(movement.unit_cost).toFixed(2)}</td></tr>`;
}
