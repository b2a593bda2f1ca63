// Prepared documents and the forms that hold them: a form that somebody saves takes its item off the list, wherever it was opened.
import { announcement } from '../../../frame/browser/announcement.ts';
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { onModalClosed, onModalSaved, setRequestKey } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { StagedItem } from '../../common/staged.ts';
import { captureAIStagedFormData, trackAIFormAbandoned, trackAIFormSuccess } from '../learning/learning.ts';

/** Follows whatever changes the prepared items. */
export const [stagedChanged, onStagedChanged] = announcement();

/** The form saves what the item stands for, once. */
export function markStaged(modal: HTMLElement, item: Pick<StagedItem, 'id' | 'request_key'>): void {
  modal.dataset.stagedItemId = String(item.id);
  setRequestKey(modal.id, item.request_key);
  markModalAsAIStaged(modal.id);
}

/** Says in the form who has filled it, and follows what becomes of that. */
export function markModalAsAIStaged(modalId: string): void {
  const modal = document.getElementById(modalId);
  if (!modal) return;
  if (!modal.querySelector('.ai-staged-badge')) {
    const badge = drawInto<HTMLElement>(
      modal.querySelector('.modal-content')!,
      html`<p class="ai-staged-badge" role="status">${icon('assistant')}Staged by AI - Please review and confirm</p>`,
    );
    modal.querySelector('.modal-header')!.after(badge);
  }
  captureAIStagedFormData(modalId);
}

onModalSaved((modal) => {
  trackAIFormSuccess(modal.id);
  const { stagedItemId } = modal.dataset;
  unmark(modal);
  if (!stagedItemId) return;
  // Reading the list settles it, too, in case that this window closes now.
  request('POST', `/api/staged-transactions/${stagedItemId}/resolve`)
    .catch(() => {})
    .finally(stagedChanged);
});

onModalClosed((modal) => {
  if (modal.dataset.aiStaged) trackAIFormAbandoned(modal.id);
  unmark(modal);
});

function unmark(modal: HTMLElement): void {
  delete modal.dataset.stagedItemId;
  delete modal.dataset.aiStaged;
  modal.querySelector('.ai-staged-badge')?.remove();
}
