// What later areas add to bills.
import { placeFor } from '../../frame/browser/places.ts';
import type { BillDetail } from '../common/bills.ts';

/** Keeps a bill as a template. */
export const memorizeBill = placeFor<(bill: BillDetail) => unknown>();

/** The documents that belong to a bill. */
export const billReceipts = placeFor<BillReceipts>();

export interface BillReceipts {
  attach(billId: number): unknown;
  view(receiptId: number, fileName: string | null): unknown;
  detach(receiptId: number, billId: number): unknown;
}
