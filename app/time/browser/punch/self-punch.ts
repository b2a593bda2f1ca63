// The page behind an employee's own punch link, for their phone. The link's token stands for the employee, who still needs
// the PIN.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { api, sentenceOf } from '../../../frame/browser/small-page.ts';
import type { LinkInfo } from '../../common/time-clock.ts';
import { formatTime, showElapsed } from '../elapsed.ts';
import { showSecureAddress } from './capture.ts';
import { drawPage, PunchFlow, showScreen } from './punch-page.ts';

const confirmedMs = 3500;

/**
 * Empty segments are filtered out, so a trailing slash changes nothing: a path of `/x/abc/` gives
 * `abc`. A path without segments gives an empty token, which the check before toHome refuses.
 */
const token = location.pathname.split('/').filter(Boolean).at(-1) ?? '';
let info: LinkInfo | null = null;
/**
 * Does nothing until a running punch is drawn, so renderHome can call it without asking whether a
 * counter runs.
 */
let stopElapsed = () => {};

const link = (method: string, path: string, body?: object) =>
  api(method, `/api/time-clock/self-punch/${token}/${path}`, { body });
const readInfo = (): Promise<LinkInfo> => link('GET', 'info');

const flow = new PunchFlow({
  ids: {
    pin: 'pin',
    capture: 'capture',
    punchout: 'punchout',
    confirm: 'confirm',
    dots: 'pinDots',
    pinError: 'pinErr',
    elapsed: 'punchoutElapsed',
  },
  isShared: false,
  checkPin: (pin) => link('POST', 'verify-pin', { pin }),
  readProjects: async () => (await link('GET', 'projects')).projects,
  // Asks the server anew, because `info` still holds what was known when the home screen was last
  // drawn.
  readOpenPunch: async () => (await readInfo()).active_punch,
  // The token travels in the body here, while `link` puts it into the path.
  punch: (kind, body) => api('POST', `/api/time-clock/punch-${kind}`, { body: { self_punch_token: token, ...body } }),
  leave: toHome,
  confirmedMs,
});

drawPage(
  html`<strong id="hdr" class="hidden"><span id="empName"></span></strong>`,
  html`<section class="punch-screen" id="home">
      <p><span id="statusDot"></span> <strong id="statusLabel"></strong></p>
      <div id="elapsedWrap"><p class="elapsed" id="homeElapsed"></p>
        <p class="text-muted"><span id="sinceLabel"></span> <span id="projectTag"></span></p></div>
      <button type="button" id="mainBtn" @click=${() => (info?.active_punch ? openClockOut() : openClockIn())}></button>
    </section>
    <section class="punch-screen" id="fail" role="alert"><h1 id="failTitle"></h1><p id="failMessage"></p></section>
    ${flow.screens()}`,
);
publish({ sp: { openClockIn, openClockOut, toHome } });
// The token goes unescaped into the paths that `link` builds. Only exactly 48 lowercase hex digits
// lead on to toHome; with anything else the page shows the failure at once and asks the server
// nothing.
if (/^[0-9a-f]{48}$/.test(token)) void toHome();
else showFail('Invalid punch link', 'This link is malformed. Ask your manager for a new one.');

function openClockIn(): void {
  // Needs `info`, which toHome fills. Its button gets a label only in renderHome, so after that
  // reading.
  flow.begin(info!.employee.first_name, false);
}

function openClockOut(): void {
  flow.begin(info!.employee.first_name, true);
}

/** Begins again with what the server knows, as after each punch. */
async function toHome(): Promise<void> {
  flow.reset();
  try {
    info = await readInfo();
  } catch (error) {
    // The failure screen takes the place of home, and `info` keeps its earlier value.
    return showFail('Punch link not available', sentenceOf(error));
  }
  const { employee, settings } = info;
  document.getElementById('hdr')!.classList.remove('hidden');
  document.getElementById('empName')!.textContent = `${employee.first_name} ${employee.last_name}`;
  // Not awaited, so the home screen appears without waiting for the note.
  if (settings.require_photo || settings.require_geo) void showSecureAddress(document.getElementById('secureNote')!);
  renderHome(info);
}

function renderHome({ active_punch: punch }: LinkInfo): void {
  // Comes first, because toHome draws this screen again after each punch, and two counters would
  // otherwise write into the same element.
  stopElapsed();
  const part = (id: string) => document.getElementById(id)!;
  part('statusDot').className = `status-dot ${punch ? 'on' : 'off'}`;
  part('statusLabel').textContent = punch ? 'On the clock' : 'Off the clock';
  part('elapsedWrap').classList.toggle('hidden', !punch);
  if (punch) {
    part('sinceLabel').textContent = `Since ${formatTime(punch.punch_in_at)}`;
    draw(
      part('projectTag'),
      punch.project_name ? html`<span class="badge project-tag">${punch.project_name}</span>` : nothing,
    );
    // Counts on from the server's number of seconds, so nothing here compares the phone's clock
    // with the time of the punch.
    stopElapsed = showElapsed(part('homeElapsed'), punch.elapsed_seconds);
  }
  const button = part('mainBtn');
  button.className = `btn btn-primary ${punch ? 'btn-out' : 'btn-in'}`;
  draw(button, html`${icon(punch ? 'sign-out' : 'clock')}${punch ? 'Clock Out' : 'Clock In'}`);
  showScreen('home');
}

function showFail(title: string, message: string): void {
  document.getElementById('failTitle')!.textContent = title;
  document.getElementById('failMessage')!.textContent = message;
  showScreen('fail');
}
