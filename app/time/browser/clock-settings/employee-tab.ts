// The time clock in an employee's record: their PIN, the rules that hold for them alone, and their punch link.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import type { EmployeeClockStatus } from '../../common/time-clock.ts';
import { openPinDialog, pinStatus, removeEmployeePin } from './pins.ts';
import { PunchLinkBox } from './punch-links.ts';

/**
 * Draws one employee's time clock panel from the server's status list, leaving the PIN to pins.ts
 * and the link to a PunchLinkBox. render fetches the list and keeps the matching row in status;
 * renderPanel then draws the panel and puts a new box in linkBox. The actions further down work on
 * whatever these variables hold at that moment. After a PIN is set or removed, render runs again,
 * so the panel and the link box follow the server.
 */
let employeeId: number | null = null;
let status: EmployeeClockStatus | null = null;
let linkBox: PunchLinkBox | null = null;

const panel = () => document.getElementById('empTimeClockPanel');

export function renderEmpty(): void {
  // Forgetting the id makes the next render show "Loading…" even for the same employee, since this
  // message has taken the panel's place.
  employeeId = null;
  const place = panel();
  if (place)
    draw(
      place,
      html`<div class="empty-state">${icon('clock', 'icon-large')}<strong>Punch clock setup</strong>
        <p>Save this employee first, then come back to this tab to set their PIN, generate a self-punch link, and configure
          per-employee overrides.</p></div>`,
    );
}

export async function render(id: number): Promise<void> {
  const place = panel();
  if (!place) return;
  // A redraw for the same employee, as after a PIN change, keeps the old panel on show until the
  // answer comes.
  if (id !== employeeId) draw(place, html`<p class="text-muted">Loading…</p>`);
  employeeId = id;
  try {
    const reading = request<{ employees: EmployeeClockStatus[] }>('GET', '/api/time-clock/employee-status');
    const answer = await latest(place, reading);
    if (!answer) return;
    status = answer.employees.find((employee) => employee.id === id) ?? null;
    if (status) renderPanel(place, status);
    // Has to follow renderPanel, which makes the box. load shows its own errors inside the box, so
    // a link that can't be read leaves the PIN section standing.
    await linkBox?.load();
  } catch (error) {
    if (!isAborted(error)) draw(place, html`<p class="text-muted">${(error as Error).message}</p>`);
  }
}

function renderPanel(place: HTMLElement, shown: EmployeeClockStatus): void {
  const { has_pin: hasPin } = shown;
  draw(
    place,
    html`<section class="stack"><h3>PIN</h3><div class="toolbar">${pinStatus(shown)}<span class="spacer"></span>
        <button type="button" class="btn btn-small" @click=${setPin}>${hasPin ? 'Reset PIN' : 'Set PIN'}</button>
        ${hasPin ? html`<button type="button" class="btn btn-small" @click=${removePin}>Remove PIN</button>` : nothing}</div></section>
      <section class="stack"><h3>Self-punch link</h3><div id="etcLink"></div></section>`,
  );
  // Must come after draw, because the element etcLink is part of the markup just drawn. Each
  // redraw makes a new box that knows no link until load has run.
  linkBox = new PunchLinkBox(document.getElementById('etcLink')!, shown.id, {
    obstacle: hasPin ? null : 'Set a PIN first, then you can generate a self-punch link.',
    advice: html`<p class="text-muted">Send via text or email, or have them scan the QR. They can open it on their phone from anywhere
      — no app needed. They'll still need their PIN to actually punch.</p>`,
  });
}

export async function setPin(): Promise<void> {
  if (status) await openPinDialog(status, () => render(status!.id));
}

export async function removePin(): Promise<void> {
  try {
    if (status && (await removeEmployeePin(status.id))) await render(status.id);
  } catch (error) {
    showFailure(error);
  }
}

/**
 * Until a first panel has been drawn there is no box, and these four do nothing.
 */
export const regenLink = () => linkBox?.regenerate();
export const revokeLink = () => linkBox?.revoke();
export const copyUrl = () => linkBox?.copy();
export const showQR = () => linkBox?.showQR();
