// Deleting a receipt, from its view and from its row in the list.
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';

/** Deletes a receipt after asking. True when it is gone. */
export async function deleteSalesReceipt({ id, receipt_number: number }: { id: number; receipt_number: string }) {
  const agrees = await confirmDialog({
    title: 'Delete sales receipt',
    message: `Delete sales receipt ${number}?\n\nThis removes its journal entry and puts any stock it sold back on the shelf. It cannot be undone.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  try {
    type Answer = { reopenedYears: ReopenedYear[] };
    const answer = await changeJournal<Answer>('delete', 'DELETE', `/api/sales-receipts/${id}`);
    if (!answer) return false;
    showNotice(`Sales receipt ${number} deleted.`, 'success');
    booksChanged(answer);
    return true;
  } catch (error) {
    showFailure(error, 'Could not delete it: ');
    return false;
  }
}
