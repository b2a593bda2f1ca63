// The last step: all that was said, once more, and the hand-over.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { wgMissingRequired, wgRequiredKinds } from './files-step.ts';
import { isFullHistory, platformName, tellRefusal, wgFormatDate, wgNav, wgRecordsLabel } from './parts.ts';
import { isSaved, jobChanged, wgState } from './state.ts';
import { wgGoStep } from './steps.ts';

export function wgRenderHandoverStep(): Content {
  const { job, access } = wgState;
  // The received figure is again the difference of the two merged counts, so it agrees with the
  // progress bar on the files step.
  const [missing, required] = [wgMissingRequired().length, wgRequiredKinds().length];
  // With 10 required and 9 missing this reads "1 of 10 required received — you can add the rest
  // later".
  const files = `${required - missing} of ${required} required received${missing > 0 ? ' — you can add the rest later' : ''}`;
  const dateLabel = isFullHistory() ? 'Entire history from' : 'Migration date';
  // Missing files are left out of this on purpose of the text above: they show a warning in their
  // row but don't hold back the hand-over. The saved intake, platform, date and active access do.
  const isReady = isSaved() && Boolean(job?.platform && job.cutover_date) && access.active;
  return html`<h3>Ready to hand it over</h3>
    <div>${summaryRow('Coming from', platformName(), Boolean(job?.platform), 0)}
      ${summaryRow(dateLabel, wgFormatDate(job?.cutover_date), Boolean(job?.cutover_date), 0)}
      ${summaryRow('Invoices and bills', wgRecordsLabel(), Boolean(job?.record_detail), 0)}
      ${summaryRow('Files', files, missing === 0, 1)}
      ${summaryRow('Access', access.active ? 'Granted' : 'Not granted yet', access.active, 2)}</div>
    <p>We'll import, reconcile to your QuickBooks figures, and send you a tie-out report showing your balances line by line. If
      anything needs a decision — two accounts with the same name, a balance that looks like a deposit — we'll ask you here.</p>
    ${isReady ? nothing : html`<p class="message message-warning">We need access to your books before we can start.</p>`}
    ${wgNav({ back: 2, next: 'Hand it to us', run: wgSubmit, isReady })}`;
}

/**
 * The step is the index of the screen that "Change" goes back to: 0 for the intake, 1 for the
 * files, 2 for access. It has to follow the order of the screens in the panel. isInOrder changes
 * only the icon.
 */
const summaryRow = (label: string, value: string, isInOrder: boolean, step: number): Content =>
  html`<div class="setting wg-summary"><span class=${isInOrder ? 'text-success' : 'text-warning'}>${icon(isInOrder ? 'done' : 'warning')}</span>
    <div><strong>${label}</strong><p>${value}</p></div>
    <button type="button" class="btn-link" aria-label="Change: ${label}" @click=${() => wgGoStep(step)}>Change</button></div>`;

export async function wgSubmit(): Promise<void> {
  let note: string | null;
  try {
    // The parentheses are needed, as a line that begins with a brace would be read as a block. The
    // note is declared outside the try because it is used after it.
    ({ note } = await request('POST', '/api/white-glove/job/submit'));
  } catch (error) {
    tellRefusal(error, 'Could not submit');
    // A refusal leaves the job and the screen untouched, so the user can mend what was named and
    // press again.
    return;
  }
  showNotice("Sent — we'll be in touch shortly", 'success');
  // The server may accept the hand-over and still have something to say, such as which files it
  // will need later. That comes as a second notice.
  if (note) showNotice(note, 'info');
  // Reads the job again, and the panel then moves from the steps to the follow-up view if the job
  // counts as handed over.
  await jobChanged();
}
