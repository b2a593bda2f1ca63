// Taking back a deposit, from its form and from its row in the list.
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { BankDeposit } from '../../common/deposits.ts';

/** Deletes a deposit after asking. True when it is gone. */
export async function deleteDeposit({ id, deposit_number: number, total_amount }: BankDeposit): Promise<boolean> {
  const agrees = await confirmDialog({
    title: 'Delete deposit',
    message: `Delete deposit ${number} of ${formatMoney(toCents(total_amount) ?? 0)}?\n\nIts payments wait in Undeposited Funds again.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  try {
    const answer = await changeJournal<{ message: string }>('delete', 'DELETE', `/api/bank-deposits/${id}`);
    if (!answer) return false;
    showNotice(answer.message, 'success');
    journalChanged();
    return true;
  } catch (error) {
    showFailure(error);
    return false;
  }
}
