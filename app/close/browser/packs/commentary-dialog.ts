// What the management says of the figures, on a page of its own at the front of the pack.
import { html } from '../../../frame/browser/draw.ts';
import { mountModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Revision } from '../../common/packs.ts';
import { nameDialog } from './dialog-parts.ts';
import { readRevision, revisionChanged } from './pack-state.ts';

/**
 * Lets the user read and rewrite the commentary of one revision in a modal. Opening it with a
 * revision id keeps that id in `revisionId`, fetches the current text and puts it into the
 * textarea; saving sends the textarea's content back under the same id.
 */
let revisionId: number;
const modal = mountModal({
  id: 'packCommentaryModal',
  title: 'Commentary',
  size: 'large',
  body: html`<label class="field"><span>What should the reader know?</span>
    <textarea class="form-textarea" rows="14" maxlength="50000"></textarea></label>
    <p class="text-muted">It stands on the commentary page, if the pack had one when this revision was generated. The figures stay as they are.</p>`,
  async onOpen(id: number) {
    // Kept here because `save` is not handed the id and builds its path from this variable.
    revisionId = id;
    const { commentary, period_label, revision_no } = await readRevision(id);
    nameDialog(modal, `Commentary: ${period_label}, Revision ${revision_no}`);
    modal.querySelector('textarea')!.value = commentary;
  },
  async save() {
    const commentary = modal.querySelector('textarea')!.value;
    const path = `/api/boardroom/revisions/${revisionId}/commentary`;
    // When the PUT rejects, neither the notice nor `revisionChanged` is reached.
    const { revision } = await request<{ revision: Revision }>('PUT', path, { commentary });
    showNotice('Commentary saved', 'success');
    void revisionChanged(revision);
  },
});
