// Taking back a deposit, from its form and from its row in the list.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { BankDeposit } from '../../common/deposits.ts';

/** Deletes a deposit after asking. True when it is gone. */
export async function deleteDeposit(deposit: BankDeposit): Promise<boolean> {
  const { id, deposit_number: number, total_amount, transaction_id: transactionId } = deposit;
  const question = `Delete deposit ${number} of ${formatMoney(toCents(total_amount) ?? 0)}?\n\nIts payments wait in Undeposited Funds again.`;
  return deleteRecord(`/api/bank-deposits/${id}`, 'deposit', question, {
    done: ({ message }) => message,
    send: toBooks('delete', transactionId),
  });
}
