// Where a company sets up its time clock: the rules of punches, the tablets at the door, and everybody's PIN and link.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import {
  type ClockSettings,
  type EmployeeClockStatus,
  type KioskDevice,
  managesClock,
  type PairedKiosk,
} from '../../common/time-clock.ts';
import { openPinDialog, pinStatus, removeEmployeePin } from './pins.ts';
import { PunchLinkBox } from './punch-links.ts';

/**
 * The tabs in the order in which they are shown. The keys make up the type `Tab`, so a new one
 * also needs a loader below before the code compiles.
 */
const tabs = { rules: 'Rules', devices: 'Kiosks', pins: 'PINs and links' };
type Tab = keyof typeof tabs;
/**
 * Each loader reads its data and returns a template without drawing it. Drawing is left to
 * loadTab, which knows whether the answer is still wanted.
 */
const loaders: Record<Tab, () => Promise<TemplateResult>> = { rules: loadRules, devices: loadDevices, pins: loadPins };

/**
 * Set by init. loadTab uses it only after it has found the tab's content on the page.
 */
let container: HTMLElement | null = null;
/**
 * Kept outside init, so coming back to the screen opens the tab that was left.
 */
let shownTab: Tab = 'rules';
/**
 * The list as loadPins last read it. The buttons pass only an id, and setPin finds the employee
 * here.
 */
let employees: readonly EmployeeClockStatus[] = [];
/**
 * Belongs to the link dialog opened last; null until punchLink has run once.
 */
let linkBox: PunchLinkBox | null = null;

/**
 * For elements that are sure to be on the page, such as those in the mounted dialogs. Where the
 * screen may have gone, as in loadTab, the element is looked up and checked instead.
 */
const part = (id: string) => document.getElementById(id)!;

export async function init(place: HTMLElement): Promise<void> {
  container = place;
  // Without a role the empty text is asked about. Others get a sentence and no tabs, and nothing
  // is requested for them.
  if (!managesClock(state.role ?? '')) {
    draw(place, html`<p class="text-muted">Administrators and managers set up the time clock.</p>`);
    return;
  }
  draw(
    place,
    html`<div class="tabs" role="tablist">${Object.entries(tabs).map(
      ([tab, title]) => html`<button type="button" class="tab" role="tab" data-tab=${tab}
        @click=${() => loadTab(tab as Tab)}>${title}</button>`,
    )}</div><div id="tcsTabContent" class="tcs-tab-content"></div>`,
  );
  await loadTab(shownTab);
}

/**
 * Shows a tab, or reads the present one again when called without an argument, as is done after
 * each change.
 */
async function loadTab(tab: Tab = shownTab): Promise<void> {
  const content = document.getElementById('tcsTabContent');
  // A dialog or request can end after the user has moved to another screen; there is nothing to
  // draw on then.
  if (!content) return;
  for (const button of container!.querySelectorAll<HTMLElement>('[data-tab]'))
    button.ariaSelected = String(button.dataset.tab === tab);
  // The loading text appears only for another tab or an empty place. A reload after saving keeps
  // the old content until the new is ready, so the screen doesn't flicker.
  if (tab !== shownTab || !content.hasChildNodes()) draw(content, html`<p class="text-muted">Loading…</p>`);
  // Set before the answer arrives, so a reload in the meantime asks for the tab just chosen and
  // not for the one before.
  shownTab = tab;
  // A failure becomes a template too. It goes through the same check as a result, so the error of
  // a tab already left isn't drawn over another, and loadTab doesn't reject because of a failed
  // read.
  const reading = loaders[tab]().catch(
    (error) => html`<div class="empty-state">Error: ${(error as Error).message}</div>`,
  );
  // Two readings can overlap when tabs are clicked quickly, and the slower one may end last.
  // Nothing is drawn unless `latest` hands a template back.
  const drawn = await latest(content, reading);
  if (drawn) draw(content, drawn);
}

/**
 * Builds the form from the stored settings, with a usual value for each that is null. saveRules
 * reads the fields by the same ids, so an id must change in both places.
 */
async function loadRules(): Promise<TemplateResult> {
  const { settings } = await request<{ settings: ClockSettings }>('GET', '/api/time-clock/settings');
  // The switches do nothing by themselves: all rules are sent together by the Save button.
  const rule = (id: string, title: string, hint: string, isOn: boolean) =>
    switchRow({ id, title, hint, isOn, onChange: () => {} });
  // Number drops needless zeros from a value that comes as text: '40.00' is shown as 40.
  const number = (id: string, title: string, unit: string, value: number | string) =>
    html`<label class="setting"><span><strong>${title}</strong></span><span class="with-unit"><input class="form-input amount"
      id=${id} inputmode="decimal" autocomplete="off" value=${Number(value)}>${unit}</span></label>`;
  // Sunday is 0, a valid choice that `??` keeps; with `||` it would turn into Monday.
  const firstDay = settings.workweek_starts_on ?? 1;
  return html`${rule('tcsRequirePhoto', 'Photo at clock-in', 'Nobody clocks in for somebody else.', settings.require_photo ?? true)}
    ${rule('tcsRequireGeo', 'Location at clock-in', 'Shows in the review where people began.', settings.require_geo ?? true)}
    ${rule('tcsRequireProject', 'Project at clock-in', 'Hours are known by project.', settings.require_project ?? false)}
    ${rule('tcsRequireNotes', 'Notes at clock-out', 'What was worked on.', settings.require_notes_on_clockout ?? false)}
    <label class="setting"><span><strong>The week begins on</strong></span><select class="form-select" id="tcsWeekStart">
      ${weekdays().map((name, day) => html`<option value=${day} ?selected=${day === firstDay}>${name}</option>`)}</select></label>
    ${
      keepsTimeOfHere(settings.time_zone)
        ? nothing
        : html`<p class="message message-warning">Its days begin at midnight of the server's time zone, ${settings.time_zone}, which
            isn't yours. A late shift may count in another week. Whoever runs the server changes its time zone by the setting TZ.</p>`
    }
    ${number('tcsOTHours', 'Overtime begins after', 'hours a week', settings.ot_threshold_weekly_hours ?? 40)}
    ${number('tcsMaxShift', 'Longest shift', 'hours', settings.max_shift_hours ?? 16)}
    ${number('tcsLockAttempts', 'Wrong PINs until it locks', 'times', settings.pin_lockout_attempts ?? 5)}
    ${number('tcsLockMinutes', 'A PIN stays locked for', 'minutes', settings.pin_lockout_minutes ?? 15)}
    <div class="toolbar"><span class="spacer"></span>
      <button type="button" class="btn btn-primary writes" @click=${saveRules}>Save</button></div>`;
}

/** Whether clocks there show what they show here, in winter and in summer. */
function keepsTimeOfHere(timeZone: string): boolean {
  // Looks at the first of January and the first of July, because zones can agree in one half of
  // the year only. Denver and Phoenix show the same time in January but are an hour apart in July,
  // so one date wouldn't be enough.
  const year = new Date().getFullYear();
  return [0, 6].every((month) => {
    const moment = new Date(year, month, 1);
    // The same moment written for both zones in one fixed language, so the texts differ only if
    // the clocks do.
    return moment.toLocaleString('en-US', { timeZone }) === moment.toLocaleString('en-US');
  });
}

/**
 * Sends all the rules at once, whether changed or not. It needs the rules tab on the page, since
 * the values are read from its fields.
 */
export async function saveRules(): Promise<void> {
  // A field that is blank, no number or 0 gives the usual value: '' and '0' both become 40 for
  // overtime, while '37.5' stays. These usual values repeat those of loadRules and must be kept
  // equal to them.
  const decimal = (id: string, usual: number) => Number.parseFloat(field(id).value) || usual;
  // For counts: digits after the point are cut off, so '5.9' is sent as 5.
  const whole = (id: string, usual: number) => Number.parseInt(field(id).value, 10) || usual;
  try {
    await request('PUT', '/api/time-clock/settings', {
      require_photo: field('tcsRequirePhoto').checked,
      require_geo: field('tcsRequireGeo').checked,
      require_project: field('tcsRequireProject').checked,
      require_notes_on_clockout: field('tcsRequireNotes').checked,
      ot_threshold_weekly_hours: decimal('tcsOTHours', 40),
      workweek_starts_on: Number(field('tcsWeekStart').value),
      max_shift_hours: decimal('tcsMaxShift', 16),
      pin_lockout_attempts: whole('tcsLockAttempts', 5),
      pin_lockout_minutes: whole('tcsLockMinutes', 15),
    });
    showNotice('Time clock settings saved', 'success');
    // Reads the settings back, so the form shows what the server has stored. After a failure this
    // is skipped, and what was typed stays in the fields.
    await loadTab();
  } catch (error) {
    showFailure(error);
  }
}

/**
 * Lists the paired devices. The list has no token in it: that is shown once, in the dialog that
 * pairs a device.
 */
async function loadDevices(): Promise<TemplateResult> {
  const { devices } = await request<{ devices: KioskDevice[] }>('GET', '/api/time-clock/devices');
  return html`<div class="stack"><h4>Paired Kiosk Devices</h4>
    <p class="text-muted">Each paired device gets a long-lived token. Lock the browser to kiosk mode on each device so it can't be
      navigated away from /kiosk.</p>
    <div><button type="button" class="btn" @click=${openPairDevice}>${icon('add')}Pair New Device</button></div>
    ${
      devices.length === 0
        ? html`<p>No paired devices yet. Click "Pair New Device" to generate a token.</p>`
        : html`<div class="table-wrap"><table class="table"><thead><tr><th>Device</th><th class="roomy">Last seen</th>
          <th class="spare">Address</th><th>Status</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${devices.map(deviceTemplate)}</tbody></table></div>`
    }</div>`;
}

/**
 * A device that has not been seen, or has no address or place yet, gets a word or a dash instead
 * of an empty cell.
 */
function deviceTemplate(device: KioskDevice): TemplateResult {
  const {
    id,
    device_name: name,
    location_label: place,
    last_seen_at: seen,
    last_ip: address,
    is_active: isActive,
  } = device;
  return html`<tr><td><strong>${name}</strong> <small class="text-muted">${place || 'No location'}</small></td>
    <td class="date roomy">${seen ? formatMoment(seen) : 'Never'}</td><td class="spare">${address || '—'}</td>
    <td><span class="status ${isActive ? 'status-paid' : ''}">${isActive ? 'Active' : 'Disabled'}</span></td>
    <td class="row-actions"><button type="button" class="btn btn-small" @click=${() => unpairDevice(id, name)}>Unpair</button></td></tr>`;
}

/**
 * Asks first, and the request goes out only on a yes. The name is for the question; the id alone
 * decides which device is removed.
 */
export async function unpairDevice(id: number, name: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Unpair',
    message: `Unpair "${name}"? This device will no longer be able to accept punches.`,
    confirmText: 'Unpair',
    danger: true,
    method: 'DELETE',
    path: `/api/time-clock/devices/${id}`,
    done: 'Device unpaired',
  });
  // After a no there is nothing new to read.
  if (isDone) await loadTab();
}

/**
 * Mounted once and used for each pairing, so `onOpen` has to undo what the last one left: the
 * fields, the shown token and the disabled button.
 */
const pairModal = mountModal({
  id: 'pairKioskModal',
  title: 'Pair New Kiosk Device',
  size: 'small',
  body: html`<label class="field"><span>Device name *</span><input class="form-input" id="tcsPairName" autocomplete="off"
      placeholder="e.g. Front desk tablet"></label>
    <label class="field"><span>Location label (optional)</span><input class="form-input" id="tcsPairLoc" autocomplete="off"
      placeholder="e.g. Main shop floor"></label>
    <div id="tcsPairResult" role="status"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="submit" class="btn btn-primary" id="tcsPairSubmit">Generate Token</button>`,
  onOpen() {
    // The fields are inside a form of the dialog, and resetting it empties both at once.
    pairModal.querySelector('form')!.reset();
    draw(part('tcsPairResult'), nothing);
    showPaired(false);
  },
  save: pair,
  // The token isn't to be read by whoever uses the computer next.
  onClose: () => draw(part('tcsPairResult'), nothing),
});

export const openPairDevice = (): Promise<boolean> => openModal('pairKioskModal');

/** One dialog pairs one device, and stays open with its token. */
async function pair(): Promise<false> {
  const device_name = field('tcsPairName').value.trim();
  // Thrown before the request, so no device is registered without a name. Spaces alone count as
  // none.
  if (!device_name) throw new Error('Device name required');
  const location_label = field('tcsPairLoc').value.trim() || null;
  // From here on the device exists on the server. What follows only shows its token, which the
  // list of devices won't show again.
  const paired = await request<PairedKiosk>('POST', '/api/time-clock/kiosk/pair', { device_name, location_label });
  const { device_token: token, kiosk_url: address } = paired;
  // Loaded only when a picture is needed, so opening the settings doesn't fetch the QR code
  // module.
  const { qrPicture } = await import('./qr-code.ts');
  // The token stands behind the `#`, a part that browsers don't send to the server when they open
  // an address, so it stays out of request logs. URLSearchParams encodes the name: 'Front desk'
  // becomes `name=Front+desk`.
  const scanned = `${address}#${new URLSearchParams({ token, name: device_name })}`;
  draw(
    part('tcsPairResult'),
    html`<div class="stack"><p>Device Token (copy this now — it won't be shown again):</p><code class="punch-url" data-secret>${token}</code>
      <ol><li>Open <a href=${address} target="_blank" rel="noopener">${address}</a> on the device.${
        address.startsWith('https:') ? " Accept its warning once: the certificate is this server's own." : nothing
      }</li>
        <li>Paste this token to pair it.</li><li>The device will stay signed in until you unpair it here.</li></ol>
      <p>Or scan this with the device's camera, which does both:</p>
      <img class="qr-code" width="200" height="200" alt="QR code" src=${await qrPicture(scanned)}></div>`,
  );
  // Locks the button, since sending the form again would pair a second device under the same name.
  showPaired(true);
  // The dialog stays open, so it has to be told separately that its content is saved.
  markModalSaved('pairKioskModal');
  // Brings the new device into the list behind the dialog. It isn't waited for, as the token is
  // already on show, and loadTab deals with a failed read itself.
  void loadTab();
  // False keeps the dialog open: closing it would wipe the token before it could be copied.
  return false;
}

/**
 * Switches the button both ways: true after a pairing, false at the next opening. The two texts
 * tell the user whether there is still something to do.
 */
function showPaired(isPaired: boolean): void {
  const button = part('tcsPairSubmit') as HTMLButtonElement;
  button.disabled = isPaired;
  button.textContent = isPaired ? 'Token Generated' : 'Generate Token';
}

/**
 * Reads the employees and also keeps them in `employees`, which must happen before a button in the
 * table can be used.
 */
async function loadPins(): Promise<TemplateResult> {
  employees = (await request<{ employees: EmployeeClockStatus[] }>('GET', '/api/time-clock/employee-status')).employees;
  return html`<div class="stack"><h4>Employee PINs</h4>
    <p class="text-muted">Each employee needs a 4-digit PIN to punch in from a kiosk. PINs are hashed and never displayed after
      setting.</p>
    ${
      employees.length === 0
        ? html`<p>No employees yet. Add employees from the Payroll section first.</p>`
        : html`<div class="table-wrap"><table class="table"><thead><tr><th>Employee</th><th class="roomy">Employee #</th>
          <th class="spare">Type</th><th>PIN Status</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${employees.map(employeeTemplate)}</tbody></table></div>`
    }</div>`;
}

function employeeTemplate(employee: EmployeeClockStatus): TemplateResult {
  // Decides which buttons the row has. Without a PIN there is nothing to remove, and a punch link
  // would be of no use because punching asks for the PIN.
  const { id, has_pin: hasPin } = employee;
  const name = nameOf(employee);
  // The rows have the same button texts, so the label adds the employee's name for those who hear
  // the page instead of seeing it.
  const button = (text: string, run: () => unknown) =>
    html`<button type="button" class="btn btn-small" aria-label="${text}: ${name}" @click=${run}>${text}</button>`;
  return html`<tr><td class="clip"><strong>${name}</strong></td><td class="roomy">${employee.employee_number || '—'}</td>
    <td class="spare">${employee.employment_type || '—'}</td><td>${pinStatus(employee)}</td>
    <td class="row-actions">${button(hasPin ? 'Reset PIN' : 'Set PIN', () => setPin(id))}
      ${hasPin ? html`${button('Remove', () => removePin(id))} ${button('Punch Link', () => punchLink(id, name))}` : nothing}</td></tr>`;
}

/**
 * Takes the employee from the last list that was read. An id that isn't in it does nothing.
 */
export async function setPin(employeeId: number): Promise<void> {
  const employee = employees.find(({ id }) => id === employeeId);
  // Wrapped in a function of its own so that loadTab gets no argument from the dialog, which it
  // would take for a tab.
  if (employee) await openPinDialog(employee, () => loadTab());
}

export async function removePin(employeeId: number): Promise<void> {
  try {
    // The table is read again only if the PIN was really removed. The call can also fail, and that
    // is shown as a notice instead of being lost in a click handler.
    if (await removeEmployeePin(employeeId)) await loadTab();
  } catch (error) {
    showFailure(error);
  }
}

// One dialog for all employees: the title is an empty span that punchLink fills with the name.
// Closing clears the body, so one employee's private link isn't left on the page for the next.
mountModal({
  id: 'punchLinkModal',
  title: html`<span id="tcsLinkTitle"></span>`,
  size: 'medium',
  body: html`<p>A private URL only this employee can use to punch in/out from their own phone. They still need their PIN. Perfect for
      1099 contractors who don't have a Corvanta login.</p>
    <div id="tcsLinkBody"></div>`,
  onClose: () => draw(part('tcsLinkBody'), nothing),
});

/**
 * Title and box are set before the dialog opens, so it doesn't show the employee from last time.
 */
export async function punchLink(employeeId: number, name: string): Promise<void> {
  // Set as text and not as markup, so a name with an angle bracket appears as it is.
  part('tcsLinkTitle').textContent = `Self-Punch Link — ${name}`;
  // A new box for each opening, tied to this employee. The exported functions below act on
  // whichever box was made last, so an old one must not stay in `linkBox`.
  linkBox = new PunchLinkBox(part('tcsLinkBody'), employeeId, {
    advice: html`<div class="punch-advice"><strong>How to share with the contractor:</strong><ul>
      <li>Text or email them the URL</li><li>Or have them scan the QR code with their phone camera</li>
      <li>Tell them to bookmark it / add to home screen for easy access</li>
      <li>They still need their 4-digit PIN to actually punch in</li></ul></div>`,
  });
  await openModal('punchLinkModal');
  // The link is asked for only once openModal has been waited for.
  await linkBox.load();
}

/**
 * These three let other code act on the open link without knowing the box. Before the first
 * punchLink they do nothing and return undefined.
 */
export const regeneratePunchLink = () => linkBox?.regenerate();
export const revokePunchLink = () => linkBox?.revoke();
export const copyPunchUrl = () => linkBox?.copy();
export { showQR } from './punch-links.ts';

/**
 * The name as shown in the table, the button labels and the title of the link dialog.
 */
const nameOf = ({ first_name: first, last_name: last }: EmployeeClockStatus) => `${first} ${last}`;

/** From Sunday, in the reader's language. */
function weekdays(): string[] {
  // UTC here has to match Date.UTC below. In the reader's own zone, midnight UTC is still the
  // evening before anywhere west of Greenwich, and the list would begin with Saturday. The
  // position in the list is the number that is saved: 0 for Sunday to 6 for Saturday.
  const name = new Intl.DateTimeFormat(undefined, { weekday: 'long', timeZone: 'UTC' });
  // The fourth day of 1970 was a Sunday.
  return Array.from({ length: 7 }, (_, day) => name.format(new Date(Date.UTC(1970, 0, 4 + day))));
}
