// How receipts are called on all screens that list them.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { VendorReceipt } from '../../common/receipts/receipts.ts';

/**
 * The keys are what the server stores as `receipt_type`; the texts also fill the choice of kind in
 * the review.
 */
export const receiptTypes = { receipt: 'Receipt', vendor_invoice: 'Vendor Invoice' };

export function receiptStatus(receipt: VendorReceipt): TemplateResult {
  const [look, text] = describe(receipt);
  return html`<span class="status status-${look}">${text}</span>`;
}

function describe({ status, linked_bill_id: bill, linked_transaction_id: entry }: VendorReceipt): [string, string] {
  // The order decides: a reviewed receipt with bill 7 reads "On a bill", not "Reviewed". The first
  // word of each pair ends the CSS class.
  if (bill !== null) return ['paid', 'On a bill'];
  if (entry !== null) return ['paid', 'In your books'];
  return status === 'reviewed' ? ['draft', 'Reviewed'] : ['pending', 'To review'];
}
