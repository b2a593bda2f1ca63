// An employee's PIN for the time clock, and the rules that hold for them alone. It is shown once, when it is set.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { EmployeeClockStatus } from '../../common/time-clock.ts';
import { formatTime } from '../elapsed.ts';

/**
 * One dialog, mounted when the module loads, serves every employee, and these two variables carry
 * whose PIN it sets and what to run after a save. openPinDialog fills them, onOpen turns them into
 * field values, and save sends the fields and shows the PIN from the answer. Removing a PIN and
 * showing its state need no dialog and work from their arguments alone.
 */
let employee: EmployeeClockStatus;
let onChanged: () => unknown;

const part = (id: string) => document.getElementById(id)!;

/**
 * Runs while the module loads and already calls ruleField for the body. That works because
 * ruleField is a function declaration; as a const further down it would not exist yet.
 */
const modal = mountModal({
  id: 'clockPinModal',
  title: html`<span id="tcsPinTitle"></span>`,
  size: 'small',
  body: html`<p>Enter a 4-8 digit PIN, or leave blank to auto-generate.</p>
    <label class="field"><span>PIN</span><input class="form-input tcs-pin" id="tcsNewPin" data-secret maxlength="8" inputmode="numeric"
      autocomplete="off" placeholder="(leave blank for random)"></label>
    <div class="form-grid">${ruleField('tcsPinPhoto', 'Photo at clock-in')}${ruleField('tcsPinGeo', 'Location at clock-in')}</div>
    <label class="checkbox"><input type="checkbox" id="tcsPinEnabled"> May use the time clock</label>
    <div id="tcsPinResult" role="status"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="submit" class="btn btn-primary" id="tcsPinSubmit">Set PIN</button>`,
  onOpen() {
    part('tcsPinTitle').textContent = `Set PIN — ${employee.first_name} ${employee.last_name}`;
    // Comes before the fields are filled, or it would undo them. It also clears a PIN typed for
    // the employee before.
    modal.querySelector('form')!.reset();
    // The select works with strings: null becomes '' ("As for everybody"), while false is kept by
    // ?? and becomes 'false' ("Never").
    field('tcsPinPhoto').value = String(employee.require_photo ?? '');
    field('tcsPinGeo').value = String(employee.require_geo ?? '');
    // Who gets a new PIN is meant to use it.
    field('tcsPinEnabled').checked = true;
    draw(part('tcsPinResult'), nothing);
    // Frees the button again, which the last successful save left disabled.
    showDone(false);
  },
  save,
});

export function openPinDialog(of: EmployeeClockStatus, afterwards: () => unknown): Promise<boolean> {
  // Both variables must be set before openModal, since onOpen reads the employee.
  employee = of;
  onChanged = afterwards;
  return openModal('clockPinModal');
}

/** True when the PIN is gone, and the punch link with it. */
export async function removeEmployeePin(employeeId: number): Promise<boolean> {
  return askAndSend({
    title: 'Remove PIN',
    message:
      "Remove this employee's PIN? They won't be able to punch in from a kiosk or their self-punch link until a new PIN is set.",
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/employees/${employeeId}/time-clock-pin`,
    done: 'PIN removed',
  });
}

export function pinStatus(status: EmployeeClockStatus): TemplateResult {
  const { locked_until: lockedUntil, has_pin: hasPin, time_clock_enabled: isEnabled } = status;
  // The first case that fits wins: a lock still running hides whether a PIN is set, and a lock
  // that ended a minute ago falls through to the cases below. The browser's clock decides what has
  // ended.
  if (lockedUntil && Date.parse(lockedUntil) > Date.now())
    return html`<span class="status status-overdue">Locked until ${formatTime(lockedUntil)}</span>`;
  if (!hasPin) return html`<span class="status">No PIN</span>`;
  return isEnabled
    ? html`<span class="status status-paid">PIN set</span>`
    : html`<span class="status">PIN set (disabled)</span>`;
}

/** The dialog stays open: nobody can look the PIN up later. */
async function save(): Promise<false> {
  // A blank field gives '', which adds no pin to the body when spread; the PIN to show then comes
  // from the answer.
  const pin = field('tcsNewPin').value.trim();
  // Turns the select back into what the server keeps: '' to null, 'true' to true, 'false' to
  // false.
  const rule = (id: string) => (field(id).value === '' ? null : field(id).value === 'true');
  // The rules and the checkbox go along with every new PIN, so what onOpen filled in is written
  // back unless changed. If the request fails, nothing below runs and the button stays usable.
  const answer = await request<{ pin: string }>('POST', `/api/employees/${employee.id}/time-clock-pin`, {
    ...(pin && { pin }),
    require_photo: rule('tcsPinPhoto'),
    require_geo: rule('tcsPinGeo'),
    time_clock_enabled: field('tcsPinEnabled').checked,
  });
  draw(
    part('tcsPinResult'),
    html`<p>PIN set successfully:</p><output class="tcs-pin-shown" data-secret>${answer.pin}</output>
      <p class="message message-warning">${icon('warning')} Share this PIN with the employee now — it cannot be retrieved later.</p>`,
  );
  // With the button disabled, a second click can't replace the PIN that is being handed over.
  showDone(true);
  markModalSaved('clockPinModal');
  // Not awaited: the page behind redraws while the PIN stays on show here.
  void onChanged();
  return false;
}

function showDone(isDone: boolean): void {
  const button = part('tcsPinSubmit') as HTMLButtonElement;
  button.disabled = isDone;
  button.textContent = isDone ? 'PIN Set' : 'Set PIN';
}

function ruleField(id: string, label: string): TemplateResult {
  return html`<label class="field"><span>${label}</span><select class="form-select" id=${id}>
    <option value="">As for everybody</option><option value="true">Always</option><option value="false">Never</option></select></label>`;
}
