// Taking back payments of bills. A payment is one journal entry, and may pay several bills: what else it holds stays.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { BillPaymentRow } from '../../common/bill-payments.ts';
import type { PaymentOfBill } from '../../common/bills.ts';

/** All that one entry pays on bills. */
export function readPayment(transactionId: number): Promise<BillPaymentRow[]> {
  return request('GET', `/api/bill-payments?transaction_id=${transactionId}`);
}

/** Deletes a whole payment; the bills owe it again. */
export async function deleteBillPaymentByTransaction(transactionId: number): Promise<boolean> {
  const rest = toCents((await readPayment(transactionId))[0]?.entry_rest) ?? 0;
  const question =
    'Are you sure you want to delete this payment and all its bill allocations? This action cannot be undone.';
  const stays = rest > 0 ? `\n\n${formatMoney(rest)} of the entry belong to no bill and stay in your books.` : '';
  return deleteRecord(`/api/bill-payments/by-transaction/${transactionId}`, 'payment', question + stays, {
    done: ({ allocationsDeleted }) => `Payment deleted (${allocationsDeleted || 1} bill allocation(s) removed)`,
    send: toBooks('delete', transactionId),
  });
}

/** Deletes what a payment pays on one bill, from the list of the bill's payments. */
export async function removeBillPaymentFromBill(paymentId: number, billId: number): Promise<boolean> {
  const { transaction_id: transactionId } = await request<PaymentOfBill>('GET', `/api/bill-payments/${paymentId}`);
  const parts = transactionId ? await readPayment(transactionId) : [];
  const isWhole = parts.length < 2 && !(toCents(parts[0]?.entry_rest) ?? 0);
  const question = isWhole
    ? 'Remove this payment from the bill? The payment transaction will be deleted and the bill balance restored. This cannot be undone.'
    : 'Remove this payment from the bill? The bill balance is restored, and the payment in your bank register falls by the same amount. What else it pays stays. This cannot be undone.';
  const isRemoved = await deleteRecord(`/api/bill-payments/${paymentId}`, 'payment', question, {
    done: 'Payment removed from bill',
    send: toBooks('delete', transactionId),
  });
  if (isRemoved) await findOwner('bill')?.(billId);
  return isRemoved;
}
