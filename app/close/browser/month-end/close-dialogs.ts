// What the close asks before it is done: a reason, or a look at what follows.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import {
  type CloseState,
  type DecoratedTask,
  isFailing,
  type NamedMonth,
  shortestNote,
  shortestReason,
} from '../../common/month-end.ts';
import { changeTask, followLink, showMonth, shown } from './close-state.ts';

const listed = (months: readonly NamedMonth[]) => months.map(({ label }) => label).join(', ');

/** Says what the dialog is about this time. */
function describe(modal: HTMLElement, title: string, subtitle: string, body: TemplateResult, button?: string): void {
  modal.querySelector('.modal-title')!.textContent = title;
  modal.querySelector('.modal-subtitle')!.textContent = subtitle;
  draw(modal.querySelector('.modal-body')!, body);
  // Without a button text the label from mountModal stays, as it does for the override.
  if (button) modal.querySelector('[type="submit"]')!.textContent = button;
}

const textIn = (modal: HTMLElement) => modal.querySelector<HTMLTextAreaElement>('textarea')!;

/**
 * Set by onOpen and read by save, because the dialog is mounted once and serves one task after
 * another.
 */
let overridden: DecoratedTask;
const overrideModal = mountModal({
  id: 'closeOverrideModal',
  title: 'Sign off over a failing check?',
  body: '',
  saveText: 'Sign off with note',
  onOpen(task: DecoratedTask) {
    overridden = task;
    const { check, note } = task;
    const link = check?.link;
    // The link is followed only if closeModal answers with a true value; otherwise the user stays
    // with the dialog. The button that calls this is drawn only when there is a link.
    const follow = async () => (await closeModal('closeOverrideModal')) && followLink(link!);
    describe(
      overrideModal,
      'Sign off over a failing check?',
      task.title,
      html`<p>The automatic check says: <strong>${check?.summary}</strong></p>
        ${link ? html`<p><button type="button" class="btn-link" @click=${follow}>${link.label} →</button></p>` : nothing}
        <p>You can still sign the task off, for example when the difference is explained or immaterial. Your note and the check's result are kept with the sign-off and in the audit log as an override.</p>
        <label class="field"><span>Why is this acceptable?</span><textarea class="form-textarea" rows="3" maxlength="2000">${note ?? ''}</textarea></label>`,
    );
  },
  async save() {
    const field = textIn(overrideModal);
    const note = field.value.trim();
    // Counted after trimming, so spaces alone don't make a note. The early return leaves the task
    // unchanged.
    if (note.length < shortestNote) return complainAbout(field, 'Add a short explanation.');
    // Sends the note that the task had when the dialog opened next to the new one, so the request
    // tells both what was seen and what is wanted.
    await changeTask(overridden.id, { done: true, note, note_before: overridden.note });
    showNotice(`Signed off with an override: ${overridden.title}`, 'warning');
  },
});

/**
 * Waits for the dialog to open but drops its result, so callers learn nothing of what the user
 * decided.
 */
export const openOverrideDialog = async (task: DecoratedTask): Promise<void> => {
  await openModal('closeOverrideModal', task);
};

const lockModal = mountModal({
  id: 'closeLockModal',
  title: 'Lock the month?',
  body: '',
  saveText: 'Lock',
  onOpen() {
    // Needs a month on screen. The text is drawn anew at each opening, so the warnings match the
    // checklist as it stands then.
    const { period, lock_date: lockDate, earlier_unclosed: earlier, tasks } = shown.month!;
    const { label } = period;
    const end = formatDateDisplay(period.end);
    const overrides = tasks.filter((task) => task.overridden).map(({ title }) => title);
    // Tasks signed off while all was well, whose check fails now. Overridden ones are left out
    // because they have their own warning above this one.
    const failing = tasks
      .filter((task) => task.done_at && !task.overridden && isFailing(task.check))
      .map(({ title }) => title);
    // Locking never moves the date back: with June ending on 2024-06-30 and a lock date of
    // 2024-08-31, the text says that August's date stays. No lock date at all counts as not later.
    const isLater = lockDate !== null && lockDate > period.end;
    describe(
      lockModal,
      `Lock ${label}?`,
      'This closes the month and locks the books.',
      html`<p>The company lock date will be set to <strong>${end}</strong>${
        isLater ? ` (it is already ${formatDateDisplay(lockDate)} and will stay there)` : ''
      }. That means:</p>
        <ul class="bullets">
          <li>Nothing dated on or before ${end} can be added, edited, voided or deleted, on any screen, by anyone.</li>
          <li>It is the same lock as Company Settings → Lock Date. Anyone who can lock it here (an administrator, the owner or a user with CFO Center access) can undo it by reopening the month, with a reason that is kept in the audit log.</li>
          <li>Board packs will treat ${label} as closed, and warn in red if its figures ever change.</li>
        </ul>
        ${
          earlier.length > 0
            ? html`<p class="message message-warning">Also locks: ${listed(earlier)}, which ${
                earlier.length === 1 ? 'has' : 'have'
              } not been closed in this checklist.</p>`
            : nothing
        }
        ${
          overrides.length > 0
            ? html`<p class="message message-warning">Signed off over a failing check: ${overrides.join('; ')}.</p>`
            : nothing
        }
        ${
          failing.length > 0
            ? html`<p class="message message-warning">The check has failed since it was signed off: ${failing.join('; ')}.</p>`
            : nothing
        }`,
      `Lock ${label}`,
    );
  },
  async save() {
    // Taken before the answer replaces the month on screen, so that the notice names the month
    // that was locked.
    const { key, label, end } = shown.month!.period;
    // The server answers with the month's new state, so the page needs no second request.
    showMonth(await request<CloseState>('POST', `/api/cfo/close/${key}/lock`));
    showNotice(`${label} is closed and locked through ${formatDateDisplay(end)}`, 'success');
  },
});

export const openLockDialog = () => openModal('closeLockModal');

const reopenModal = mountModal({
  id: 'closeReopenModal',
  title: 'Reopen the month?',
  body: '',
  saveText: 'Reopen',
  onOpen() {
    const { period, later_closed: later } = shown.month!;
    const { label } = period;
    // Fits the sentence to the count: one later month gives 'is still locked' and 'that month is',
    // two give 'are still locked' and 'those months are'.
    const [are, those] = later.length === 1 ? ['is', 'that month is'] : ['are', 'those months are'];
    // Which paragraph is shown depends on later closed months. If July is still closed when June
    // is reopened, the lock date stays and June can't be posted to yet; if none is, the date moves
    // back.
    describe(
      reopenModal,
      `Reopen ${label}?`,
      'Reopening is recorded in the audit log with your reason.',
      html`<p>${
        later.length > 0
          ? html`<strong>${listed(later)} ${are} still locked</strong>, so the lock date stays where it is and nothing dated in ${label} can be posted until ${those} reopened too.`
          : `The lock date moves back to the end of the last closed month before ${label} (or is removed if there is none), so entries dated in ${label} can be posted again.`
      }</p>
        <p>Board packs for ${label} will show it as not closed.</p>
        <label class="field"><span>Reason for reopening</span><textarea class="form-textarea" rows="3" maxlength="2000"
          placeholder="e.g. Late vendor invoice for September received"></textarea></label>`,
      `Reopen ${label}`,
    );
  },
  async save() {
    const field = textIn(reopenModal);
    const reason = field.value.trim();
    // As with the override, the length is that of the trimmed text, and a reason that is too short
    // sends no request.
    if (reason.length < shortestReason) return complainAbout(field, 'Give a reason (at least a few words).');
    const { key, label } = shown.month!.period;
    const answer: CloseState & { lock_note: string | null } = await request('POST', `/api/cfo/close/${key}/reopen`, {
      reason,
    });
    showMonth(answer);
    // A note on the lock comes as a warning, since reopening alone may not have freed the month
    // for posting. Without one the plain success notice is enough.
    if (answer.lock_note) showNotice(`${label} reopened. ${answer.lock_note}`, 'warning');
    else showNotice(`${label} reopened`, 'success');
  },
});
// Done once, right after mounting, as describe changes the button's text but not its classes.
reopenModal.querySelector('[type="submit"]')!.classList.replace('btn-primary', 'btn-danger');

export const openReopenDialog = () => openModal('closeReopenModal');

/** Brings what the checklist has gained since into the month on screen. */
export async function applyTemplates(): Promise<void> {
  // Works on the month that is on screen, by its key.
  const path = `/api/cfo/close/${shown.key}/apply-templates`;
  const answer: CloseState & { added: number } = await request('POST', path);
  showMonth(answer);
  const { added, period } = answer;
  // Nothing added is not an error: the month is drawn again all the same, and the notice says why
  // it looks unchanged.
  if (added === 0) showNotice('This month already has every template task', 'info');
  else showNotice(`${countOf(added, 'task')} added to ${period.label}`, 'success');
}
