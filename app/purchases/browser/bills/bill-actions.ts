// What can be done with a stored bill from its view, its form and its row in the list.
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { AppliedMoney } from '../../common/bills.ts';

interface ChangedBooks {
  reopenedYears?: ReopenedYear[];
}

/** Deletes the bill after asking. True when it is gone. */
export async function deleteBill(billId: number, billNumber: string | null): Promise<boolean> {
  const agrees = await confirmDialog({
    title: 'Delete bill',
    message: `Are you sure you want to delete bill ${billNumber ?? billId}? This action cannot be undone.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  try {
    const answer = await releasingMoney(() => changeJournal<ChangedBooks>('delete', 'DELETE', `/api/bills/${billId}`));
    if (!answer) return false;
    showNotice('Bill deleted successfully', 'success');
    booksChanged(answer);
    return true;
  } catch (error) {
    showFailure(error, '', 'Failed to delete bill');
    return false;
  }
}

/**
 * A change that would lose what was paid on a bill is refused, and names it. The user may take that off the bill first: it then
 * waits as the vendor's, and the change is sent again. Null when the user would rather not.
 */
export async function releasingMoney<Answer>(change: () => Promise<Answer | null>): Promise<Answer | null> {
  try {
    return await change();
  } catch (error) {
    const applied: AppliedMoney[] | undefined = error instanceof RequestError && error.body?.applied;
    if (!applied?.length) throw error;
    const agrees = await confirmDialog({
      title: 'This bill is paid',
      message: `${(error as Error).message}\n\nThe payments stay in your bank register, and the credits stay with the vendor.`,
      confirmText: 'Leave unapplied and go on',
      unasked: true,
    });
    if (!agrees) return null;
    for (const each of applied) await release(each);
    journalChanged();
    return change();
  }
}

async function release({ type, id, credit_id: creditId }: AppliedMoney): Promise<void> {
  if (type === 'payment') await changeJournal('edit', 'POST', `/api/bill-payments/${id}/unapply`, {});
  else await changeJournal('delete', 'DELETE', `/api/vendor-credits/${creditId}/applications/${id}`);
}
