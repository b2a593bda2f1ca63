// What can be done with a stored payment, from its form and from its row in the list.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { CustomerPayment } from '../../common/payments.ts';

/** Takes a payment back after asking. True when it is gone. */
export async function deletePayment(payment: CustomerPayment): Promise<boolean> {
  const { id, payment_number: number, payment_amount: amount, currency, transaction_id: transactionId } = payment;
  const question = `Delete payment ${number} of ${formatCurrencyWithSymbol(amount, currency)}?\n\nThe invoices that it paid are owed again, and its entry is reversed.`;
  return deleteRecord(`/api/customer-payments/${id}`, 'payment', question, {
    done: ({ message }) => message,
    send: toBooks('void', transactionId),
  });
}
