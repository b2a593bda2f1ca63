// Lets signed-in people clock themselves in and out. Their login stands for them, so nobody asks for a PIN.
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { friendlyFetchError } from '../../../frame/browser/health/service-notices.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { closeModal as closeDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { MyClock, OpenPunch, PunchRules } from '../../common/time-clock.ts';
import { formatTime, showElapsed } from '../elapsed.ts';
import { readActiveProjects } from '../projects.ts';
import captureStyles from './capture.css' with { type: 'text' };
import { Capture, type CaptureIds, captureFields, findLastPosition, showSecureAddress } from './capture.ts';
import styles from './punch-panel.css' with { type: 'text' };
import { PunchSender } from './punch-sender.ts';

addStyles(captureStyles);
addStyles(styles);

const captureIds: CaptureIds = {
  photoRow: 'tcmInPhoto',
  positionRow: 'tcmInGeo',
  camera: 'tcmCamera',
  video: 'tcmVideo',
  countdown: 'tcmCountdown',
  projectField: 'tcmProjectWrap',
  project: 'tcmProjectSel',
};
/**
 * Applies when the dialog opens before the settings could be read. A photo and a position are then
 * asked for.
 */
const usualRules: PunchRules = {
  require_photo: true,
  require_geo: true,
  require_project: false,
  require_notes_on_clockout: false,
};

let container: HTMLElement | null = null;
/**
 * The last answer about the user's open punch, null when off the clock. Only refresh writes it,
 * together with settings and readAt, so that the three fit together.
 */
let activePunch: OpenPunch | null = null;
let settings: PunchRules | null = null;
let capture: Capture | null = null;
/**
 * Has no value until beginPunch runs; each dialog's onOpen calls that before a save is possible.
 */
let sender: PunchSender;
let stopModalElapsed = () => {};

const readMyClock = () => request<MyClock>('GET', '/api/time-clock/my-active');
const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

// onOpen starts a Capture, its changes open the submit button, save sends what it has gathered,
// and endPunch gives the camera back on closing.
mountModal({
  id: 'clockInModal',
  title: 'Clock In',
  size: 'small',
  body: html`<div id="tcmSecureNote"></div><div data-unguarded>${captureFields(captureIds)}</div>`,
  footer: footerTemplate('tcmInSubmit', 'Clock In'),
  onOpen() {
    beginPunch();
    const rules = settings ?? usualRules;
    if (rules.require_photo || rules.require_geo) void showSecureAddress(part('tcmSecureNote'));
    // The callback asks `started`, its own Capture, not the module's variable, which may be null
    // or belong to a later opening by the time something arrives.
    const started = new Capture(captureIds, rules, {
      readProjects: readActiveProjects,
      onChange: () => {
        part<HTMLButtonElement>('tcmInSubmit').disabled = !started.isComplete();
      },
    });
    capture = started;
    started.start();
  },
  async save() {
    // The capture is read once, before sending. The login stands for the person, so only the
    // company has to be named beside it.
    const body = { company_id: state.companyId, ...capture!.read() };
    await sender.send('in', () => request('POST', '/api/time-clock/punch-in', body));
    showNotice('Clocked in!', 'success');
    // Not awaited: the dialog need not wait for the panel, and refresh shows its own failures
    // there.
    void refresh();
  },
  onClose: endPunch,
});

mountModal({
  id: 'clockOutModal',
  title: 'Clock Out',
  size: 'small',
  body: html`<p>You've been on the clock for</p><p class="elapsed" id="tcmOutElapsed"></p>
    <label class="field"><span id="tcmNotesLabel"></span>
      <textarea class="form-textarea" id="tcmOutNotes" placeholder="What did you work on?"></textarea></label>`,
  footer: footerTemplate('tcmOutSubmit', 'Clock Out'),
  onOpen() {
    beginPunch();
    part('tcmNotesLabel').textContent = settings?.require_notes_on_clockout ? 'Notes' : 'Notes (optional)';
    part<HTMLTextAreaElement>('tcmOutNotes').value = '';
    // Continues from the last answer without asking the server again, so the time shows as soon as
    // the dialog opens.
    stopModalElapsed = showElapsed(part('tcmOutElapsed'), elapsedNow());
  },
  async save() {
    const notes = part<HTMLTextAreaElement>('tcmOutNotes').value.trim() || null;
    // Waits for a position for about four seconds at most; without one, latitude and longitude are
    // null and the punch is sent all the same.
    const body = { company_id: state.companyId, notes, ...(await findLastPosition()) };
    await sender.send('out', () => request('POST', '/api/time-clock/punch-out', body));
    showNotice('Clocked out!', 'success');
    void refresh();
  },
  onClose: endPunch,
});

/** Shows in the container whether the user is on the clock, and lets them change it. */
export async function mount(place: HTMLElement): Promise<void> {
  container = place;
  // A panel already in the container is kept, so mounting again does not empty it while the answer
  // is on its way.
  if (!place.querySelector('#tcmPanel')) draw(place, html`<div id="tcmPanel" class="time-now"></div>`);
  await refresh();
}

export const openClockIn = (): Promise<boolean> => openModal('clockInModal');
export const openClockOut = (): Promise<boolean> => openModal('clockOutModal');

export async function closeModal(): Promise<void> {
  await closeDialog('clockInModal');
  await closeDialog('clockOutModal');
}

/**
 * When the last answer arrived, by performance.now, which does not jump when somebody changes the
 * device's clock.
 */
let readAt = 0;
/**
 * Adds the time since the answer to the seconds the server counted: 3600 seconds read 90 seconds
 * ago give 3690. The division turns milliseconds into seconds.
 */
const elapsedNow = () => (activePunch?.elapsed_seconds ?? 0) + (performance.now() - readAt) / 1000;

async function refresh(): Promise<void> {
  const panel = container?.querySelector<HTMLElement>('#tcmPanel');
  // Nothing is mounted, or the container has been redrawn without the panel: then there is no
  // place for an answer and no request is made.
  if (!panel) return;
  try {
    const answer = await latest(panel, readMyClock());
    // Leaves the panel and the kept state as they are when there is no answer to use.
    if (!answer) return;
    const { employee, punch, settings: rules } = answer;
    readAt = performance.now();
    activePunch = punch;
    settings = rules;
    panel.classList.toggle('tcm-inactive', !employee);
    // Three cases: no linked employee, on the clock, off the clock. The missing employee is
    // checked first, so an open punch does not matter then.
    draw(panel, employee ? (punch ? clockedInTemplate(punch) : clockedOutTemplate()) : notSetUpTemplate());
    // Has to follow the draw, which creates the element that is looked up here.
    if (punch) showElapsed(part('tcmElapsed'), punch.elapsed_seconds);
  } catch (error) {
    // A request that was broken off is no failure to report. For others the sentence replaces the
    // panel's content, while activePunch and settings keep their last values.
    if (!isAborted(error)) draw(panel, html`<p>Unable to load punch clock — ${friendlyFetchError(error)}</p>`);
  }
}

function notSetUpTemplate(): TemplateResult {
  const advice = state.role === 'admin' ? 'Link' : 'Ask an admin to link';
  return html`${icon('clock')}<div><strong>Time Clock not set up</strong>
    <p class="text-muted">${advice} your user account to an employee record (Employees → Edit → linked user).</p></div>`;
}

function clockedInTemplate({ punch_in_at: since, project_name: project }: OpenPunch): TemplateResult {
  return html`<span class="tcm-dot on"></span><div><strong>On the clock</strong>
      <p class="text-muted">Since ${formatTime(since)}${project ? html` · Project: ${project}` : nothing}</p></div>
    <span class="elapsed" id="tcmElapsed"></span>
    <button type="button" class="btn" @click=${openClockOut}>${icon('sign-out')}Clock Out</button>`;
}

function clockedOutTemplate(): TemplateResult {
  return html`<span class="tcm-dot off"></span><div><strong>Off the clock</strong>
      <p class="text-muted">Ready to clock in</p></div>
    <button type="button" class="btn" @click=${openClockIn}>${icon('clock')}Clock In</button>`;
}

/**
 * The id goes on the submit button, by which the clock-in dialog finds it to disable it until the
 * capture is complete.
 */
function footerTemplate(id: string, text: string): TemplateResult {
  return html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id=${id}>${text}</button>`;
}

function beginPunch(): void {
  // Ends a capture or counter that may still run, so two never use the same elements or the camera
  // together.
  endPunch();
  // A new sender for each opening. The function lets it look up whether a punch is open, with a
  // fresh request instead of activePunch.
  sender = new PunchSender(async () => (await readMyClock()).punch);
}

/**
 * May run when nothing has begun: capture is then null, and stopModalElapsed starts as an empty
 * function.
 */
function endPunch(): void {
  capture?.stop();
  capture = null;
  stopModalElapsed();
}
