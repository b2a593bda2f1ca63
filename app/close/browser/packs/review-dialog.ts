// Going through the notes that the language model has drafted: what the reader should see is approved, the rest goes.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { mountModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Insight, InsightStatus, Revision } from '../../common/packs.ts';
import { nameDialog } from './dialog-parts.ts';
import { packById, packsChanged, readCatalog, readRevision, reportLabel, revisionChanged } from './pack-state.ts';

/**
 * The working copy of an insight beside the one it was copied from. Edits go to the copy's own
 * `status` and `text`, so `stored` keeps the values that `save` compares with and that Restore
 * goes back to.
 */
interface Entry extends Insight {
  /** As it was when the dialog opened. */
  stored: Insight;
}

/**
 * Each opening sets `revision` and `entries` anew. Drawing, the buttons and `save` all work on
 * these two, so the dialog serves one revision at a time.
 */
let revision: Revision;
let entries: Entry[] = [];

const modal = mountModal({
  id: 'packReviewModal',
  title: 'Review AI insights',
  size: 'large',
  body: '',
  saveText: 'Save review',
  async onOpen(revisionId: number) {
    nameDialog(modal, 'Review AI insights');
    draw(body(), html`<p class="text-muted" role="status">Loading insights…</p>`);
    await readCatalog();
    revision = await readRevision(revisionId);
    // Insights deleted in an earlier review are left out and can't be restored here. Whatever is
    // 'deleted' in `entries` was therefore marked since the dialog opened, and its `stored.status`
    // is 'draft' or 'approved'.
    entries = revision.ai_insights.flatMap((insight) => {
      return insight.status === 'deleted' ? [] : [{ ...insight, stored: insight }];
    });
    nameDialog(modal, `Review AI insights: ${revision.period_label}, Revision ${revision.revision_no}`);
    modal.querySelector('[type="submit"]')!.classList.toggle('hidden', entries.length === 0);
    drawEntries();
  },
  /** Only what was changed here is sent: a colleague may be at the other notes. */
  async save() {
    // Every approved entry is checked, even one that was not touched. An empty draft passes, as
    // does one about to be deleted.
    const empty = entries.find(({ status, text }) => status === 'approved' && text.trim() === '');
    if (empty) return complainAbout(fieldOf(empty), 'An approved insight is empty. Write its text or delete it.');
    // Compared with the state at opening: an insight approved and then sent back to draft is left
    // out, and so is one that only gained a space at its end. If nothing differs, an empty list is
    // sent.
    const insights = entries
      .filter(({ status, text, stored }) => status !== stored.status || text.trim() !== stored.text)
      .map(({ id, status, text }) => ({ id, status, text: text.trim() }));
    const path = `/api/boardroom/revisions/${revision.id}/insights`;
    const answer = await request<{ revision: Revision }>('PUT', path, { insights });
    // Counted in the answer and not in `entries`, so that drafts a colleague has settled meanwhile
    // are not counted as remaining.
    const drafts = answer.revision.ai_insights.filter(({ status }) => status === 'draft').length;
    const remain = drafts === 1 ? '1 draft remains' : `${drafts} drafts remain`;
    showNotice(drafts > 0 ? `Review saved. ${remain}.` : 'Insights reviewed', 'success');
    // Neither call is awaited, so saving doesn't wait for the views behind the dialog to catch up.
    void revisionChanged(answer.revision);
    void packsChanged();
  },
});

const body = () => modal.querySelector<HTMLElement>('.modal-body')!;
/**
 * The id stands in a quoted selector; without the escaping, a quotation mark in it would make the
 * selector invalid.
 */
const fieldOf = ({ id }: Entry) =>
  body().querySelector<HTMLTextAreaElement>(`[data-insight="${CSS.escape(id)}"] textarea`)!;

/**
 * Draws the whole body from `entries`, after loading and after every change of status. Typing
 * doesn't come through here: it only writes to `entry.text`, from which the next drawing takes it.
 */
function drawEntries(): void {
  if (entries.length === 0) {
    draw(body(), html`<p>This revision has no AI insights to review.</p>`);
    return;
  }
  const count = (wanted: InsightStatus) => entries.filter(({ status }) => status === wanted).length;
  const [drafts, approved, deleted] = [count('draft'), count('approved'), count('deleted')];
  const order = revision.reports.map(({ key }) => key);
  // Reports come in the order of the revision, unknown keys after them: with two reports the
  // second has place 1, and a key that is not among them place 2. The sort is stable, so several
  // unknown ones stay in the order of their first insight.
  const place = (key: string) => (order.includes(key) ? order.indexOf(key) : order.length);
  const groups = [...Map.groupBy(entries, ({ report_key }) => report_key)].sort(
    ([one], [other]) => place(one) - place(other),
  );
  draw(
    body(),
    html`<p>AI drafted these from the figures in this revision. Edit the wording, approve what the reader should see, and delete the rest. Only approved insights appear in the pack. <span data-help-tip="boardroom-ai"></span></p>
      ${
        packById(revision.pack_id)?.ai_review_required
          ? html`<p class="text-muted">This pack requires review: it stays flagged until every draft is approved or deleted.</p>`
          : nothing
      }
      <div class="toolbar"><span aria-live="polite">${drafts} draft · ${approved} approved${deleted > 0 ? ` · ${deleted} to delete` : ''}</span>
        <span class="spacer"></span>
        <button type="button" class="btn" ?disabled=${drafts === 0} @click=${approveAll}>Approve all</button></div>
      ${groups.map(
        ([key, ofReport]) =>
          html`<section class="stack pack-insights"><h3>${reportLabel(key, revision)}</h3>${ofReport.map(entryTemplate)}</section>`,
      )}`,
  );
  // Has to follow the drawing, which puts the help tip's element into the page.
  activateHelpTips(body());
}

const chips: Record<InsightStatus, [text: string, className: string]> = {
  draft: ['Draft', 'status-pending'],
  approved: ['Approved', 'status-paid'],
  deleted: ['Will be deleted', 'status-refused'],
};

function entryTemplate(entry: Entry): TemplateResult {
  const { id, status, text, previous_text: previous } = entry;
  const [label, className] = chips[status];
  const button = (words: string, next: InsightStatus, look = '') =>
    html`<button type="button" class="btn ${look}" data-next=${next} @click=${() => choose(entry, next)}>${words}</button>`;
  return html`<div class="pack-insight" data-insight=${id}>
    <span class="status ${className}">${label}</span>
    <textarea class="form-textarea" rows="2" maxlength="1000" aria-label="Insight text" ?disabled=${status === 'deleted'}
      @input=${(event: Event) => {
        entry.text = (event.target as HTMLTextAreaElement).value;
      }}>${text}</textarea>
    ${previous && previous !== text ? html`<p class="text-muted">Previously: ${previous}</p>` : nothing}
    <p class="buttons">${
      status === 'deleted'
        ? button('Restore', entry.stored.status)
        : html`${status === 'draft' ? button('Approve', 'approved') : button('Back to draft', 'draft')}${button('Delete', 'deleted', 'btn-quiet')}`
    }</p></div>`;
}

/**
 * Redrawing exchanges the buttons of the entry, so the focus is set again, on its first one: 'Back
 * to draft' after approving, 'Restore' after deleting.
 */
function choose(entry: Entry, status: InsightStatus): void {
  entry.status = status;
  drawEntries();
  modal.querySelector<HTMLElement>(`[data-insight="${CSS.escape(entry.id)}"] button`)?.focus();
}

/**
 * Entries marked for deletion stay so. Nothing is sent yet, and the redrawn button is disabled for
 * want of drafts, so the focus moves on to saving.
 */
function approveAll(): void {
  for (const entry of entries) if (entry.status === 'draft') entry.status = 'approved';
  drawEntries();
  modal.querySelector<HTMLElement>('[type="submit"]')!.focus();
}
