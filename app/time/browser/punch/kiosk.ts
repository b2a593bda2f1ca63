// The page of a shared tablet at which everybody of one company clocks in and out. Its device token stands for the company.
import { draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { api, sentenceOf } from '../../../frame/browser/small-page.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import type { KioskEmployee } from '../../common/time-clock.ts';
import { showSecureAddress } from './capture.ts';
import { drawPage, PunchFlow, type PunchPlace, showScreen, showToast } from './punch-page.ts';

/**
 * The token is written under this key after a successful pairing and replaced by null when the
 * pairing ends.
 */
const STORAGE_KEY = 'timeClockKioskToken';
const nameKey = 'timeClockKioskName';
/**
 * Handed to the flow as confirmedMs: at 5000 the confirmation counts down from 5 and then returns
 * to the list.
 */
const RETURN_DELAY_MS = 5000;
const refreshMs = 60_000;
/** Whoever walks away leaves the tablet to the next one. */
const idleMs = 90_000;

/**
 * Null while the device is unpaired. It changes in tryPair and unpairIfRefused, each time together
 * with the stored copy, so that a reload finds the same state.
 */
let token = readStored(STORAGE_KEY);
let employees: readonly KioskEmployee[] = [];
/**
 * Set from the tap on a card until toEmployees runs. The calls in place read it when they are
 * made, so they need somebody selected.
 */
let selectedEmployee: KioskEmployee | null = null;

/**
 * The default for deviceToken is evaluated at each call, so requests carry the token as it is
 * then. Only tryPair passes another one, to test it before it is adopted.
 */
const clock = (method: string, path: string, body?: object, deviceToken = token) =>
  api(method, `/api/time-clock/${path}`, { headers: { 'X-Kiosk-Device-Token': deviceToken ?? '' }, body });

const place: PunchPlace = {
  ids: {
    pin: 'screen-pin',
    capture: 'screen-capture',
    punchout: 'screen-punchout',
    confirm: 'screen-confirm',
    dots: 'pinDisplay',
    pinError: 'pinError',
    elapsed: 'elapsedDisplay',
  },
  isShared: true,
  checkPin: (pin) => clock('POST', 'verify-pin', { employee_id: selectedEmployee!.id, pin }),
  // An arrow function, as are its neighbours: the flow hands readProjects and readOpenPunch on as
  // bare functions, so they must not depend on `this`.
  readProjects: async () => (await clock('GET', 'kiosk/projects')).projects,
  readOpenPunch: async () =>
    (await clock('GET', `kiosk/active-for-employee?employee_id=${selectedEmployee!.id}`)).punch,
  punch: (kind, body) => clock('POST', `punch-${kind}`, body),
  leave: toEmployees,
  handleFailure: unpairIfRefused,
  confirmedMs: RETURN_DELAY_MS,
};
const flow = new PunchFlow(place);

drawPage(
  html`<strong id="deviceName">${readStored(nameKey) ?? 'Time clock'}</strong>`,
  html`<section class="punch-screen" id="screen-pair">
      <h1>Pair this device</h1>
      <p>A manager creates its token in the settings, under "Time Clock".</p>
      <label class="field"><span>Device token</span>
        <input class="form-input" id="pairToken" autocomplete="off" autocapitalize="off" spellcheck="false"
          @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && tryPair()}></label>
      <div class="punch-buttons"><button type="button" class="btn btn-primary" id="pairBtn" @click=${() => tryPair()}>Pair Kiosk</button></div>
    </section>
    <section class="punch-screen" id="screen-employees">
      <p class="text-muted" id="empStatus" role="status"></p>
      <div id="empGrid"></div>
    </section>
    ${flow.screens()}`,
);
publish({ kiosk: { tryPair, toEmployees, selectEmployee } });
void showSecureAddress(document.getElementById('secureNote')!);
watchIdleness();
// Refreshes only while the list is on screen, so nobody's PIN or photo step is disturbed. Failures
// other than a lost pairing pass silently; the old list stays and the next round tries again.
setInterval(() => {
  if (isListShown()) loadEmployees().catch(unpairIfRefused);
}, refreshMs);
void start();

/** The pairing dialog's QR code brings the token behind the '#', which no server ever sees. */
async function start(): Promise<void> {
  const brought = new URLSearchParams(location.hash.slice(1));
  const broughtToken = brought.get('token');
  // An ordinary visit without a token in the address: toEmployees shows the list, or the pairing
  // screen when no token is stored.
  if (!broughtToken) return toEmployees();
  // Camera and position are on the secure address, and so is the pairing: the link to it takes the token along.
  if (!window.isSecureContext) return showScreen('screen-pair');
  // Takes the token out of the address bar and this history entry, so that a reload does not pair
  // again. It comes after the check above, because the link to the secure address still needs the
  // hash.
  history.replaceState(null, '', location.pathname);
  showScreen('screen-pair');
  const field = document.getElementById('pairToken') as HTMLInputElement;
  field.value = broughtToken;
  await tryPair(brought.get('name'));
}

/**
 * The name comes only with the QR code. The button and the Enter key call this without arguments,
 * which stores null and titles the page 'Time clock'.
 */
async function tryPair(name: string | null = null): Promise<void> {
  const field = document.getElementById('pairToken') as HTMLInputElement;
  const button = document.getElementById('pairBtn') as HTMLButtonElement;
  const typed = field.value.trim();
  if (!typed) return showToast('Paste the device token first');
  button.disabled = true;
  button.textContent = 'Verifying…';
  try {
    // Tests the typed token with a real request before anything is stored. If it is refused, the
    // catch below only shows the reason, and an existing pairing stays as it was.
    await clock('GET', 'kiosk/employees', undefined, typed);
    token = typed;
    writeStored(STORAGE_KEY, typed);
    writeStored(nameKey, name);
    document.getElementById('deviceName')!.textContent = name ?? 'Time clock';
    field.value = '';
    showToast('Paired!', 'success');
    await toEmployees();
  } catch (error) {
    showToast(sentenceOf(error));
  } finally {
    button.disabled = false;
    button.textContent = 'Pair Kiosk';
  }
}

/** Ends one person's visit and shows everybody again. */
async function toEmployees(): Promise<void> {
  // The reset comes first: it stops the camera and makes the visit outdated before the selected
  // employee is cleared. It also draws the PIN dots, so the page must already be drawn.
  flow.reset();
  selectedEmployee = null;
  if (!token) return showScreen('screen-pair');
  showScreen('screen-employees');
  try {
    await loadEmployees();
  } catch (error) {
    // A lost pairing has then shown its own message and the pairing screen, so a second message
    // would only cover the first.
    if (!unpairIfRefused(error)) showToast(sentenceOf(error));
  }
}

async function loadEmployees(): Promise<void> {
  // The timer and toEmployees may both ask at once. When latest hands back nothing, the list on
  // screen stays untouched.
  const answer = await latest(loadEmployees, clock('GET', 'kiosk/employees'));
  if (!answer) return;
  employees = answer.employees;
  renderEmployeeGrid();
}

function renderEmployeeGrid(): void {
  const clockedIn = employees.filter((employee) => employee.is_clocked_in).length;
  document.getElementById('empStatus')!.textContent = `${employees.length} employees · ${clockedIn} clocked in`;
  draw(document.getElementById('empGrid')!, html`${employees.map(cardTemplate)}`);
}

function cardTemplate(employee: KioskEmployee) {
  const { first_name: first, last_name: last, has_pin: hasPin, is_clocked_in: isClockedIn } = employee;
  // Both are needed, a PIN and an enabled time clock. Somebody with a PIN but a disabled time
  // clock gets a dead card without the 'No PIN' badge.
  const mayPunch = hasPin && employee.time_clock_enabled;
  // Somebody clocked in who may punch gets 'emp-card clocked-in'; trim removes the blank that the
  // empty last entry leaves.
  const classes = ['emp-card', isClockedIn ? 'clocked-in' : '', mayPunch ? '' : 'no-pin'].join(' ').trim();
  return html`<button type="button" class=${classes} ?disabled=${!mayPunch} @click=${() => selectEmployee(employee)}>
    <span class="avatar" aria-hidden="true">${first.slice(0, 1)}${last.slice(0, 1)}</span>
    <strong>${first} ${last}</strong>
    ${isClockedIn ? html`<span class="status status-paid">On the clock</span>` : null}
    ${hasPin ? null : html`<span class="badge badge-warning">No PIN</span>`}
  </button>`;
}

function selectEmployee(employee: KioskEmployee): void {
  selectedEmployee = employee;
  // Whether this becomes a clock-in or a clock-out follows from the list as last loaded, not from
  // a new question to the server.
  flow.begin(employee.first_name, employee.is_clocked_in);
}

/** Only what the server says of the device itself ends the pairing; others may be refused in the same words. */
function unpairIfRefused(error: unknown): boolean {
  if (!(error instanceof RequestError) || error.body?.code !== 'KIOSK_UNPAIRED') return false;
  // The token must be gone before toEmployees runs: without one it shows the pairing screen and
  // sends no request that could be refused again.
  token = null;
  writeStored(STORAGE_KEY, null);
  showToast(error.message);
  void toEmployees();
  return true;
}

/**
 * showScreen moves the class 'active', so the page itself holds which screen is shown and no
 * variable has to keep up with it.
 */
const isListShown = () => document.getElementById('screen-employees')!.classList.contains('active');

function watchIdleness(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const restart = () => {
    clearTimeout(timer);
    // Each touch or key starts the wait afresh: a touch at 0 s and a key at 60 s end the visit at
    // 150 s. On the list or an unpaired device nothing happens when the time is up.
    timer = setTimeout(() => {
      if (token && !isListShown()) void toEmployees();
    }, idleMs);
  };
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, restart);
}
