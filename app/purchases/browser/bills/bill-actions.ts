// What can be done with a stored bill from its view, its form and its row in the list.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { AppliedMoney } from '../../common/bills.ts';

/** Deletes the bill after asking. True when it is gone. */
export async function deleteBill(billId: number, billNumber: string | null): Promise<boolean> {
  const question = `Are you sure you want to delete bill ${billNumber ?? billId}? This action cannot be undone.`;
  return deleteRecord(`/api/bills/${billId}`, 'bill', question, {
    done: 'Bill deleted successfully',
    send: (...sent) => releasingMoney(() => toBooks('delete')(...sent)),
  });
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
