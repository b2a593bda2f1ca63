// Receipts, adjustments and builds as they were recorded: when, by whom, and which goods they moved.
import { type Content, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { figureText, priceText } from '../../../frame/browser/inputs/figure-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { priceLine } from '../../../frame/common/money.ts';
import type { StoredBuild } from '../../common/assemblies.ts';
import type { StoredAdjustment, StoredReceipt } from '../../common/stock.ts';
import { signedQuantity } from './signed-quantity.ts';

const modalId = 'stockRecordModal';
const modal = mountModal({
  id: modalId,
  title: html`<span id="stockRecordName"></span>`,
  size: 'medium',
  body: html`<div class="stack" id="stockRecordBody"></div>`,
  onOpen: ({ name, facts, table }: StockRecord) => {
    document.getElementById('stockRecordName')!.textContent = name;
    const told = Object.entries(facts).filter(([, text]) => text);
    draw(
      document.getElementById('stockRecordBody')!,
      html`<dl class="facts">${told.map(([title, text]) => html`<div><dt>${title}</dt><dd>${text}</dd></div>`)}</dl>
        <div class="table-wrap"><table class="table">${table}</table></div>`,
    );
  },
});

interface StockRecord {
  name: string;
  facts: Record<string, string | null>;
  table: Content;
}

export function viewReceipt(receiptId: number): Promise<void> {
  return view<StoredReceipt>(`/api/inventory/receipts/${receiptId}`, 'receipt', (receipt) => ({
    name: `Receipt ${receipt.reference_number}`,
    facts: {
      Date: formatDateDisplay(receipt.receipt_date),
      Vendor: receipt.vendor_name ?? 'Direct Stock',
      Notes: receipt.notes,
      'Received by': receipt.created_by_name,
    },
    table: html`<thead><tr><th>Product</th><th>Location</th><th class="amount">Quantity</th><th class="amount">Unit cost</th>
        <th class="amount">Value</th></tr></thead>
      <tbody>${receipt.items.map(
        ({ product_name: name, location_name: location, quantity, unit_cost: cost }) =>
          html`<tr><td class="clip" title=${name}>${name}</td><td class="clip">${location}</td><td class="amount">${figureText(quantity)}</td>
            <td class="amount">${priceText(cost)}</td>${amountCell((priceLine(quantity, cost) ?? 0) / 100)}</tr>`,
      )}</tbody>${totalRow(4, receipt.total_value)}`,
  }));
}

export function viewAdjustment(adjustmentId: number): Promise<void> {
  return view<StoredAdjustment>(`/api/inventory/adjustments/${adjustmentId}`, 'adjustment', (adjustment) => ({
    name: `Adjustment ${adjustment.adjustment_number || `#${adjustment.id}`}`,
    facts: {
      Date: formatDateDisplay(adjustment.adjustment_date),
      Location: adjustment.location_name,
      Reason: adjustment.reason,
      Status: adjustment.status === 'posted' ? 'Posted' : 'Draft',
      Reference: adjustment.reference_number,
      Notes: adjustment.notes,
    },
    table: html`<thead><tr><th>Product</th><th class="amount">Change</th><th class="amount">Unit cost</th></tr></thead>
      <tbody>${adjustment.items.map(
        ({ product_name: name, quantity_change: change, unit_cost: cost }) =>
          html`<tr><td class="clip" title=${name}>${name}</td><td class="amount">${signedQuantity(change)}</td>
            <td class="amount">${priceText(cost)}</td></tr>`,
      )}</tbody>${totalRow(2, adjustment.total_value)}`,
  }));
}

export function viewBuild(buildId: number): Promise<void> {
  return view<StoredBuild>(`/api/inventory/builds/${buildId}`, 'build', (build) => ({
    name: `${figureText(build.quantity)} × ${build.assembly_name}`,
    facts: {
      Build: build.build_number,
      Date: formatDateDisplay(build.build_date),
      Notes: build.notes,
      'Built by': build.created_by_name,
    },
    table: html`<thead><tr><th>Component</th><th>Taken from</th><th class="amount">Quantity</th><th class="amount">Cost</th></tr></thead>
      <tbody>${build.parts.map(
        ({ name, location_name: location, quantity, cost }) =>
          html`<tr><td class="clip" title=${name}>${name}</td><td class="clip">${location}</td>
            <td class="amount">${figureText(quantity)}</td>${amountCell(cost)}</tr>`,
      )}</tbody>${totalRow(3, build.total_cost)}`,
  }));
}

const totalRow = (columns: number, total: string): TemplateResult =>
  html`<tfoot><tr><td colspan=${columns}>Total</td>${amountCell(total)}</tr></tfoot>`;

async function view<Stored>(path: string, kind: string, describe: (stored: Stored) => StockRecord): Promise<void> {
  try {
    const stored = await latest(modal, request<Stored>('GET', path));
    if (stored) await openModal(modalId, describe(stored));
  } catch (error) {
    showFailure(error, '', `Error loading ${kind} details`);
  }
}
