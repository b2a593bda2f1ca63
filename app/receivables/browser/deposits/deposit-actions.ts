// Taking back a deposit, from its form and from its row in the list.
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { BankDeposit } from '../../common/deposits.ts';
import { takeBack } from '../take-back.ts';

/** Deletes a deposit after asking. True when it is gone. */
export async function deleteDeposit(deposit: BankDeposit): Promise<boolean> {
  const { id, deposit_number: number, total_amount, transaction_id: transactionId } = deposit;
  const agrees = await confirmDialog({
    title: 'Delete deposit',
    message: `Delete deposit ${number} of ${formatMoney(toCents(total_amount) ?? 0)}?\n\nIts payments wait in Undeposited Funds again.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  return takeBack({ verb: 'delete', path: `/api/bank-deposits/${id}`, transactionId });
}
