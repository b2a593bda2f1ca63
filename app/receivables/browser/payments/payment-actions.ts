// What can be done with a stored payment, from its form and from its row in the list.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { CustomerPayment } from '../../common/payments.ts';

/** Takes a payment back after asking. True when it is gone. */
export async function deletePayment(payment: CustomerPayment): Promise<boolean> {
  const { id, payment_number: number, payment_amount: amount, currency } = payment;
  const agrees = await confirmDialog({
    title: 'Delete payment',
    message: `Delete payment ${number} of ${formatCurrencyWithSymbol(amount, currency)}?\n\nThe invoices that it paid are owed again, and its entry is reversed.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  try {
    type Answer = { message: string; reopenedYears: ReopenedYear[] };
    const answer = await changeJournal<Answer>('void', 'DELETE', `/api/customer-payments/${id}`);
    if (!answer) return false;
    showNotice(answer.message, 'success');
    booksChanged(answer);
    return true;
  } catch (error) {
    showFailure(error);
    return false;
  }
}
