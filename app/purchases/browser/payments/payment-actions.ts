// Taking back payments of bills. A payment is one journal entry, and may pay several bills: what else it holds stays.
import { findOwner } from '../../../frame/browser/entries.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { confirmReconciledEdit } from '../../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BillPaymentRow } from '../../common/bill-payments.ts';
import type { PaymentOfBill } from '../../common/bills.ts';

interface Removed {
  allocationsDeleted?: number;
  reopenedYears?: ReopenedYear[];
}

/** All that one entry pays on bills. */
export function readPayment(transactionId: number): Promise<BillPaymentRow[]> {
  return request('GET', `/api/bill-payments?transaction_id=${transactionId}`);
}

/** Deletes a whole payment; the bills owe it again. */
export async function deleteBillPaymentByTransaction(transactionId: number): Promise<boolean> {
  const rest = toCents((await readPayment(transactionId))[0]?.entry_rest) ?? 0;
  const question =
    'Are you sure you want to delete this payment and all its bill allocations? This action cannot be undone.';
  return remove({
    path: `/api/bill-payments/by-transaction/${transactionId}`,
    transactionId,
    question:
      rest > 0
        ? `${question}\n\n${formatMoney(rest)} of the entry belong to no bill and stay in your books.`
        : question,
    done: ({ allocationsDeleted }) => `Payment deleted (${allocationsDeleted || 1} bill allocation(s) removed)`,
    failure: 'Failed to delete payment',
  });
}

/** Deletes what a payment pays on one bill, from the list of the bill's payments. */
export async function removeBillPaymentFromBill(paymentId: number, billId: number): Promise<boolean> {
  const { transaction_id: transactionId } = await request<PaymentOfBill>('GET', `/api/bill-payments/${paymentId}`);
  const parts = transactionId ? await readPayment(transactionId) : [];
  const isWhole = parts.length < 2 && !(toCents(parts[0]?.entry_rest) ?? 0);
  const isRemoved = await remove({
    path: `/api/bill-payments/${paymentId}`,
    transactionId,
    question: isWhole
      ? 'Remove this payment from the bill? The payment transaction will be deleted and the bill balance restored. This cannot be undone.'
      : 'Remove this payment from the bill? The bill balance is restored, and the payment in your bank register falls by the same amount. What else it pays stays. This cannot be undone.',
    done: () => 'Payment removed from bill',
    failure: 'Failed to remove payment',
  });
  if (isRemoved) await findOwner('bill')?.(billId);
  return isRemoved;
}

interface Removal {
  path: string;
  transactionId: number | null;
  question: string;
  done(removed: Removed): string;
  failure: string;
}

async function remove({ path, transactionId, question, done, failure }: Removal): Promise<boolean> {
  if (transactionId && !(await confirmReconciledEdit(transactionId, 'delete'))) return false;
  if (!(await confirmDialog({ title: 'Delete payment', message: question, confirmText: 'Delete', danger: true })))
    return false;
  try {
    const removed = await changeJournal<Removed>('delete', 'DELETE', path);
    if (!removed) return false;
    showNotice(done(removed), 'success');
    booksChanged(removed);
    return true;
  } catch (error) {
    showFailure(error, '', failure);
    return false;
  }
}
