// What can be done with a stored payment, from its form and from its row in the list.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import type { CustomerPayment } from '../../common/payments.ts';
import { takeBack } from '../take-back.ts';

/** Takes a payment back after asking. True when it is gone. */
export async function deletePayment(payment: CustomerPayment): Promise<boolean> {
  const { id, payment_number: number, payment_amount: amount, currency, transaction_id: transactionId } = payment;
  const agrees = await confirmDialog({
    title: 'Delete payment',
    message: `Delete payment ${number} of ${formatCurrencyWithSymbol(amount, currency)}?\n\nThe invoices that it paid are owed again, and its entry is reversed.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  return takeBack({ verb: 'void', path: `/api/customer-payments/${id}`, transactionId });
}
