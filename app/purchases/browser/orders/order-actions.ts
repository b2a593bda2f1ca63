// What can be done with a stored order from its view and from its row in the list.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { OrderDetail } from '../../common/purchase-orders.ts';
import { ordersChanged } from '../changes.ts';

/**
 * The server's answer to a conversion. booksChanged receives it whole, reopenedYears included,
 * while inventory_warning is null when there is nothing to say about stock.
 */
interface ConvertedOrder {
  bill_id: number;
  bill_number: string;
  reopenedYears: ReopenedYear[];
  inventory_warning: string | null;
}

/** Deletes the order after asking. True when it is gone. */
export async function deletePurchaseOrder(id: number): Promise<boolean> {
  const isGone = await deleteRecord(
    `/api/purchase-orders/${id}`,
    'order',
    'Are you sure you want to delete this purchase order?',
    { done: 'Purchase order deleted' },
  );
  // False means that the order is still there, so no list has to read again.
  if (!isGone) return false;
  await ordersChanged();
  return true;
}

/** Makes the order's bill after asking, and offers to show it. True when it is there. */
export async function convertPOToBill(id: number): Promise<boolean> {
  // Callers pass just an id, so the order is read anew: its present status decides whether the
  // question mentions goods that are still to come. An error here rejects to the caller, since the
  // try below covers the conversion alone.
  const order = await request<OrderDetail>('GET', `/api/purchase-orders/${id}`);
  const message = 'Convert this purchase order to a bill? This action cannot be undone.';
  const agrees = await confirmDialog({
    title: 'Convert to bill',
    message:
      order.status === 'partial'
        ? `${message}\n\nNot all of it has arrived yet. The bill takes everything that was ordered, and so does your stock.`
        : message,
    confirmText: 'Convert',
  });
  if (!agrees) return false;
  let bill: ConvertedOrder | null;
  try {
    // There are three outcomes to keep apart: a bill when it was made, null when changeJournal
    // ended without one, and an error. Null returns false without a notice, an error returns false
    // with one.
    bill = await changeJournal<ConvertedOrder>('create', 'POST', `/api/purchase-orders/${id}/convert`);
  } catch (error) {
    showFailure(error, '', 'Failed to convert purchase order');
    return false;
  }
  if (!bill) return false;
  showNotice(`Converted to Bill ${bill.bill_number}!`, 'success');
  // Shown in addition to the success notice, because the bill exists in spite of the warning.
  if (bill.inventory_warning) showNotice(bill.inventory_warning, 'warning', null, 10_000);
  booksChanged(bill);
  // Deliberately not awaited: the caller learns at once that the conversion is done, and does not
  // wait for the user to answer the next question.
  void offerBill(bill.bill_id);
  return true;
}

async function offerBill(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'The bill is entered',
    message: 'Would you like to view the new bill?',
    confirmText: 'View bill',
    cancelText: 'Not now',
  });
  // The bill's view is loaded when somebody wants to see it, which spares everyone else the
  // download.
  if (agrees) await (await import('../bills/bill-detail.ts')).viewBillDetail(id);
}
