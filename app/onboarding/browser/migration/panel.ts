// The customer's panel of an assisted migration: four steps up to the hand-over, then how it goes on.
import { addStyles, type Content, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { returnToPhaseSelection } from '../../../imports/browser/wizard/phase-views.ts';
import type { JobAnswer, TieoutReport } from '../../common/migration/answers.ts';
import { accessStep } from './access-step.ts';
import { filesStep, wgFileChosen } from './files-step.ts';
import { wgRenderSubmitted } from './follow-up.ts';
import { wgRenderHandoverStep } from './handover-step.ts';
import { intakeStep } from './intake-step.ts';
import styles from './panel.css' with { type: 'text' };
import { isHandedOver, isSaved, onJobChanged, onPanelChanged, wgState } from './state.ts';
import { WG_STEPS, wgGoStep, wgResumeStep } from './steps.ts';
import { loadWhiteGloveThread } from './thread.ts';

addStyles(styles);

// The steps only call jobChanged and panelChanged from the shared state. Tied together here, they
// needn't import the panel, which itself imports them.
onJobChanged(loadWhiteGloveJob);
onPanelChanged(renderWhiteGlove);

/**
 * Looked up at each call, because the place may not be on the page. Loading and drawing then do
 * nothing.
 */
const panel = () => document.getElementById('qbWhiteGlove');

export async function loadWhiteGloveJob(): Promise<void> {
  const place = panel();
  if (!place) return;
  // Only the first load shows this. Later ones, as after an upload, leave the present screen up
  // until the answer is there.
  if (!wgState.job) drawInPlace(place, html`<p class="text-muted">Loading…</p>`);
  try {
    const answer = await latest(place, request<JobAnswer>('GET', '/api/white-glove/job'));
    if (!answer) return;
    // job and savedJob begin as the same object. Changes to the intake replace job with a copy, so
    // savedJob keeps what the server last sent.
    Object.assign(wgState, answer, { savedJob: answer.job });
  } catch (error) {
    if (!isAborted(error)) drawInPlace(place, failureTemplate());
    return;
  }
  // Only the first load picks the step. A reload after an upload or a removal leaves the user
  // where they are.
  wgState.step ??= wgResumeStep();
  renderWhiteGlove();
  // null means that the messages were never loaded. Neither this nor the tie-out is awaited, so
  // the panel is usable before they arrive.
  if (wgState.job?.ticket_id && wgState.messages === null) void loadWhiteGloveThread();
  if (isHandedOver()) void loadWhiteGloveTieout();
}

/** Without an answer nothing changes on screen, and nobody is told. */
export async function loadWhiteGloveTieout(): Promise<void> {
  // A failed request turns into null here and ends at the check below, so the report already on
  // screen stays.
  const reading = request<{ report: TieoutReport | null }>('GET', '/api/white-glove/job/tieout').catch(() => null);
  const answer = await latest(loadWhiteGloveTieout, reading);
  if (!answer) return;
  wgState.tieout = answer.report;
  // An answer without a report is stored but needs no redraw of its own.
  if (answer.report) renderWhiteGlove();
}

const failureTemplate =
  (): Content => html`<p class="message message-error">We couldn't load your migration. Try again, or contact
    support if it keeps happening.</p><p><button type="button" class="btn" @click=${loadWhiteGloveJob}>Retry</button></p>`;

/**
 * Draws everything from wgState, so whatever was typed but not captured there may be lost. The
 * file input stands outside the steps because the wizard and the follow-up view both open it.
 */
export function renderWhiteGlove(): void {
  const place = panel();
  if (!place) return;
  drawInPlace(
    place,
    html`<header class="wg-head"><button type="button" class="btn btn-quiet" @click=${returnToPhaseSelection}>${icon('back')}Back</button>
        <div><h2 tabindex="-1">White-Glove Import</h2>
          <p class="text-muted">We move your books across and prove they match QuickBooks. No charge.</p></div></header>
      ${isHandedOver() ? wgRenderSubmitted() : wgRenderWizard(wgState.step ?? 0)}
      <input type="file" class="visually-hidden" id="wgFileInput" multiple tabindex="-1" aria-label="Files" @change=${wgFileChosen}>`,
  );
}

/**
 * The position is the step number that wgGoStep and the "Change" buttons use, so the order has to
 * match WG_STEPS.
 */
const screens = [intakeStep, filesStep, accessStep, wgRenderHandoverStep];

/**
 * With current at 2, the first two steps get a tick, the third is marked as current and the fourth
 * shows its number, 4. Apart from the first, the steps can't be clicked until the intake is saved.
 */
const wgRenderWizard = (current: number): Content =>
  html`<ol class="steps">${WG_STEPS.map((label, step) => {
    const place = step < current ? 'done' : step === current ? 'current' : '';
    return html`<li class=${place} aria-current=${step === current ? 'step' : nothing}><span class="step-sign">${step < current ? icon('done') : step + 1}</span>
    <button type="button" class="wg-step" ?disabled=${step > 0 && !isSaved()} @click=${() => wgGoStep(step)}>${label}</button></li>`;
  })}</ol>${screens[current]!()}`;
