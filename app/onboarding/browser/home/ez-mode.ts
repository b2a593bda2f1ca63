// One plain page in place of the full application, and the way between both. While it is on, the sidebar and the bar of views are
// hidden; whatever else is opened from it has a way back.
import { addStyles, drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { HomeScreenPref, openingView } from '../../../frame/browser/main-app/home-screen.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import type { HomeSettings } from '../../../frame/browser/places.ts';
import { onCompanyChanged, onSignedOut, roleIsKnown, state } from '../../../frame/browser/state.ts';
import { currentView, onViewShown, showContent } from '../../../frame/browser/view.ts';
import styles from './ez-mode.css' with { type: 'text' };

export const homeView = 'ez-home';
const sessionEntry = 'ezMode';
const longestWaitMs = 5000;

let on = false;
/** The dialog that the question about the first screen waits for. */
let deferredFor: string | null = null;

onSignedOut(() => exit({ silent: true, stay: true }));

let companyBefore = state.companyId;
onCompanyChanged(() => {
  // The company that is opened next begins with the user's own view, which may be one of the full application.
  const isOther = companyBefore !== null && state.companyId !== null;
  companyBefore = state.companyId;
  if (on && isOther && openingView(HomeScreenPref.get()) !== homeView) void exit({ silent: true, stay: true });
});

interface ExitOptions {
  silent?: boolean;
  /** The caller opens a view itself. */
  stay?: boolean;
}

export const EzMode = { enter, exit, refreshSwitch, maybeShowChooser, deferChooserUntilClosed };

async function enter(): Promise<void> {
  turnOn();
  await showContent(homeView);
}

/** Also for whoever reaches the home by Back, or begins with it. */
export function turnOn(): void {
  on = true;
  document.body.classList.add('ez-shell');
  keepForSession('true');
  void refreshSwitch();
}

async function exit({ silent = false, stay = false }: ExitOptions = {}): Promise<void> {
  const wasOn = on;
  on = false;
  document.body.classList.remove('ez-shell');
  keepForSession(null);
  void refreshSwitch();
  if (stay || !wasOn) return;
  const usual = openingView(HomeScreenPref.get());
  await showContent(usual === homeView ? 'dashboard' : usual);
  if (!silent) showNotice('Full view — click EZ at the top any time to go back.', 'info');
}

/** A page that was loaded anew goes on as before. */
export function resumeMode(): void {
  addStyles(styles);
  try {
    if (sessionStorage.getItem(sessionEntry)) turnOn();
  } catch {
    // Without a storage the full application opens.
  }
}

function keepForSession(value: string | null): void {
  try {
    if (value === null) sessionStorage.removeItem(sessionEntry);
    else sessionStorage.setItem(sessionEntry, value);
  } catch {
    // The mode then ends with the page.
  }
}

async function refreshSwitch(): Promise<void> {
  mountSwitch();
  paintSwitch();
  const settings = state.user && (await HomeScreenPref.load());
  const group = document.getElementById('ezSwitch');
  if (group) group.hidden = settings?.hide_ez_switch === true || state.role === 'contractor';
  paintSwitch();
}

function mountSwitch(): void {
  const neighbour = document.getElementById('quickActionWrap');
  if (!neighbour?.parentElement || document.getElementById('ezSwitch')) return;
  const group = drawInto(
    neighbour.parentElement,
    html`<div id="ezSwitch" role="group" aria-label="EZ or Full view" hidden><span class="ez-knob"></span>
      <button type="button" data-mode="ez" title="EzMode — plain-language home with the assistant" @click=${enter}>EZ</button>
      <button type="button" data-mode="full" title="Full view — every screen and menu" @click=${() => on && exit()}>Full</button></div>`,
  );
  neighbour.before(group);
  const back = drawInto(
    document.body,
    html`<nav class="ez-back" aria-label="Start"><button type="button" class="btn btn-quiet" @click=${enter}>${icon('home')}Back to the start</button></nav>`,
  );
  document.getElementById('content-area')!.before(back);
  const followView = (view: string | null) => back.classList.toggle('ez-home-shown', view === homeView);
  followView(currentView());
  onViewShown(followView);
}

function paintSwitch(): void {
  const group = document.getElementById('ezSwitch');
  if (!group) return;
  const mode = on ? 'ez' : 'full';
  group.dataset.mode = mode;
  for (const button of group.querySelectorAll<HTMLElement>('button')) {
    const isActive = button.dataset.mode === mode;
    button.classList.toggle('active', isActive);
    button.ariaPressed = String(isActive);
  }
}

/** Asks once with which screen to begin. Without a company, its choice comes first, and this runs again. */
async function maybeShowChooser(given?: HomeSettings | null): Promise<void> {
  if (deferredFor !== null || state.companyId === null) return;
  await roleIsKnown();
  if (state.role === 'contractor') return;
  const settings = given ?? (await HomeScreenPref.load());
  if (!settings || settings.home_screen || settings.home_prompt_dismissed_at) return;
  (await import('./chooser.ts')).showChooser();
}

/** Holds the question back while that dialog is open. One that never opens doesn't hold it for long. */
function deferChooserUntilClosed(dialogId: string): void {
  const dialog = document.getElementById(dialogId);
  if (!dialog) return;
  deferredFor = dialogId;
  const isOpen = () => dialog.style.display !== '' && dialog.style.display !== 'none';
  let wasOpen = isOpen();
  const end = () => {
    watch.disconnect();
    clearTimeout(timer);
    // A later wait for another dialog takes this one's place.
    if (deferredFor !== dialogId) return;
    deferredFor = null;
    void maybeShowChooser();
  };
  const watch = new MutationObserver(() => {
    if (isOpen()) wasOpen = true;
    else if (wasOpen) end();
  });
  const timer = setTimeout(() => !wasOpen && end(), longestWaitMs);
  watch.observe(dialog, { attributeFilter: ['style', 'class'] });
}
