// Sends an offering into the books, after asking whether one counter is enough.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import { givingChanged } from '../changes.ts';

/** False when the user would rather not. */
export async function postOffering(id: number, counters: readonly (string | null)[]): Promise<boolean> {
  const isAgreed =
    counters.filter(Boolean).length >= 2 ||
    (await confirmDialog({
      title: 'Only one counter is recorded',
      message: 'Two people should count every offering. Post anyway?',
      confirmText: 'Post anyway',
    }));
  if (!isAgreed) return false;
  const posted = await toBooks('create')('POST', `/api/church/batches/${id}/post`);
  if (!posted) return false;
  showNotice(`Offering posted — ${formatCurrency(posted.total)} deposited, giving records updated`, 'success');
  await givingChanged();
  return true;
}
