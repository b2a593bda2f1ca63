// Forms that a memorized template has filled. Marks on their modal say which template it was, and the date that its next
// document had then: once the form is saved, the template moves on.
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

/** To be called once the form is open. */
export function markTemplate(modal: HTMLElement, templateId: number, expectedDate: string): void {
  modal.dataset.memorizedId = String(templateId);
  modal.dataset.memorizedDate = expectedDate;
}

/** To be called whenever the form opens: only what the template has filled moves it on. */
export function forgetTemplate(modal: HTMLElement): void {
  delete modal.dataset.memorizedId;
  delete modal.dataset.memorizedDate;
}

/** The document is saved whatever happens here. If somebody was quicker, the user hears of the other document. */
export async function advanceTemplate(
  modal: HTMLElement,
  { id: document_id, date: transaction_date }: { id: number; date: string },
): Promise<void> {
  const { memorizedId, memorizedDate: expected_date } = modal.dataset;
  if (!memorizedId) return;
  try {
    const path = `/api/memorized-transactions/${memorizedId}/advance-next-date`;
    await request('POST', path, { transaction_date, expected_date, document_id });
  } catch (error) {
    showFailure(error, 'It is saved, but its template was not moved on: ');
  }
}
