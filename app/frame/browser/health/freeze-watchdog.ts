// A desktop window can stop presenting frames, or take clicks in the wrong places, in ways that the page can't
// repair: it asks the shell to wake the window up, and nudges it before that after large changes.
import { callDesktop, hasDesktopOperation } from '../desktop-bridge.ts';
import { draw, html } from '../draw.ts';
import { openDialogs } from '../modal-stack.ts';
import { showNotice } from '../notice.ts';
import { currentView } from '../view.ts';
import { sendAutoBugReport } from './error-capture.ts';

const CHECK_MS = 1_000;
/** A tick that comes later than this shows a busy page, which delays frames and timers alike. */
const DRIFT_TOLERANCE_MS = 250;
const STALL_MS = 2_500;
const COOLDOWN_MS = 10_000;
const NUDGE_DEBOUNCE_MS = 400;
const BURST_NODE_THRESHOLD = 150;

let enabled = true;
let lastRaf = 0;
let lastCheck = 0;
let lastRecovery = Number.NEGATIVE_INFINITY;
let pendingAdded = 0;
let nudgeTimer: ReturnType<typeof setTimeout> | undefined;

/** Watches for the page's whole life. A plain browser has no window to wake up. */
export function startFreezeWatchdog(): void {
  if (!hasDesktopOperation('autoUnstickTrigger')) return;
  lastRaf = lastCheck = performance.now();
  requestAnimationFrame(noteFrame);
  setInterval(checkForStall, CHECK_MS);
  new MutationObserver(noteAddedElements).observe(document.getElementById('content-area')!, {
    childList: true,
    subtree: true,
  });
  void readPreference();
  void callDesktop('onFreezeHotkeyUsed', (rescue: unknown) => sendFreezeTelemetry('hotkey', rescue));
}

/** For screens outside the content area, which replace the whole window's content. */
export function freezeNudgeNow(context: string): void {
  requestAnimationFrame(() => setTimeout(nudge, 50, context));
}

export async function showFreezeRecoverySettings(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`<div id="freezeRecoverySection"><label class="checkbox">
      <input type="checkbox" id="freezeRecoveryToggle" @change=${onFreezeRecoveryToggle}>
      Wake the window up when it stops responding</label></div>`,
  );
  await loadFreezeRecoverySetting();
}

/** Shows the section of the settings, where the shell knows the preference. */
export async function loadFreezeRecoverySetting(): Promise<void> {
  const section = document.getElementById('freezeRecoverySection');
  section?.classList.toggle('hidden', !hasDesktopOperation('getAutoUnstick'));
  await readPreference();
  const toggle = document.getElementById('freezeRecoveryToggle') as HTMLInputElement | null;
  if (toggle) toggle.checked = enabled;
}

export function onFreezeRecoveryToggle(): void {
  enabled = (document.getElementById('freezeRecoveryToggle') as HTMLInputElement | null)?.checked ?? true;
  void callDesktop('setAutoUnstick', enabled);
  showNotice(`Anti-freeze recovery turned ${enabled ? 'on' : 'off'}`, 'success');
}

/** Tells the maker about a window that had to be rescued, as any automatic report. */
export function sendFreezeTelemetry(kind: string, details: unknown): void {
  sendAutoBugReport(`Window freeze: ${kind}`, JSON.stringify(details ?? {}), 'normal', 'freeze_telemetry');
}

async function readPreference(): Promise<void> {
  const answer = await callDesktop<{ enabled?: boolean }>('getAutoUnstick');
  if (answer) enabled = answer.enabled !== false;
}

function noteFrame(): void {
  lastRaf = performance.now();
  requestAnimationFrame(noteFrame);
}

function checkForStall(): void {
  const now = performance.now();
  const drift = now - lastCheck - CHECK_MS;
  lastCheck = now;
  if (!enabled || !isInFront() || drift > DRIFT_TOLERANCE_MS) return;
  const rafGap = now - lastRaf;
  if (rafGap <= STALL_MS || now - lastRecovery <= COOLDOWN_MS) return;
  lastRecovery = now;
  void callDesktop('autoUnstickTrigger', { rafGap: Math.round(rafGap), drift: Math.round(drift) });
}

function noteAddedElements(changes: MutationRecord[]): void {
  for (const { addedNodes } of changes)
    for (const node of addedNodes)
      if (node instanceof Element) pendingAdded += 1 + node.getElementsByTagName('*').length;
  clearTimeout(nudgeTimer);
  nudgeTimer = setTimeout(nudgeAfterBurst, NUDGE_DEBOUNCE_MS);
}

function nudgeAfterBurst(): void {
  const added = pendingAdded;
  pendingAdded = 0;
  const isTyping = document.activeElement?.matches('input, textarea, select, [contenteditable="true"]');
  if (added >= BURST_NODE_THRESHOLD && isInFront() && !isTyping) nudge(currentContextLabel());
}

function nudge(context: string): void {
  if (enabled) void callDesktop('preventiveHitTestNudge', { context });
}

function currentContextLabel(): string {
  const modal = openDialogs().at(-1)?.id;
  return modal ? `modal:${modal}` : `screen:${currentView()}`;
}

/** Elsewhere the browser holds frames back by itself. */
function isInFront(): boolean {
  return document.visibilityState === 'visible' && document.hasFocus();
}
