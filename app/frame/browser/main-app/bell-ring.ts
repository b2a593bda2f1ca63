// The header's bell swings whenever its count rises, and chimes unless the user muted it. Browsers allow sound only
// after a gesture, so the chime of the page's start waits for the first click or key.
import { draw, html } from '../draw.ts';
import { showNotice } from '../notice.ts';
import { readStored, writeStored } from '../storage.ts';
import { switchRow } from './setting-row.ts';

const mutedKey = 'bellRingMuted';
/** The count of the start arrives in parts, since tickets and other notices are asked for one after the other. */
const launchWindowMs = 15_000;
const swingMs = 1200;
const restMs = 1500;
const gestures = ['pointerdown', 'keydown', 'touchstart'] as const;
const notes = [
  { hertz: 659.25, startsAt: 0, lasts: 0.6, peak: 0.32 },
  { hertz: 783.99, startsAt: 0.11, lasts: 0.75, peak: 0.26 },
];

let previousCount: number | null = null;
let hasRungAtLaunch = false;
let watchingSince = 0;
let lastSwingAt = Number.NEGATIVE_INFINITY;
let audio: AudioContext | null = null;

/** Watches the bell's badge; called once the header stands. */
export function watchBell(): void {
  const badge = document.getElementById('supportNotificationBadge');
  if (!badge) return;
  watchingSince = performance.now();
  takeCount(readCount(badge));
  new MutationObserver(() => takeCount(readCount(badge))).observe(badge, {
    childList: true,
    characterData: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['style'],
  });
}

export function setBellRingMuted(muted: boolean): void {
  writeStored(mutedKey, muted ? 'true' : null);
}

/** The preview of the settings. */
export function testBellRingSound(): void {
  lastSwingAt = Number.NEGATIVE_INFINITY;
  const wasHidden = bell().hidden;
  bell().hidden = false;
  ring(!isMuted());
  setTimeout(() => {
    bell().hidden = wasHidden && !previousCount;
  }, restMs);
  if (isMuted()) showNotice('Sound is muted — animation only. Enable the toggle to hear the chime.', 'info');
}

export function onBellRingSoundToggle(): void {
  const toggle = document.getElementById('bellRingSoundToggle') as HTMLInputElement | null;
  if (!toggle) return;
  setBellRingMuted(!toggle.checked);
  showNotice(toggle.checked ? 'Notification chime enabled' : 'Notification chime muted', 'success');
  if (toggle.checked) testBellRingSound();
}

export function showBellSettings(container: HTMLElement): void {
  draw(
    container,
    html`${switchRow({
      id: 'bellRingSoundToggle',
      title: 'Chime when something new arrives',
      isOn: !isMuted(),
      onChange: onBellRingSoundToggle,
    })}
      <div class="setting"><strong>How it rings</strong>
        <button type="button" class="btn" @click=${testBellRingSound}>Preview</button></div>`,
  );
}

function takeCount(count: number): void {
  const before = previousCount;
  previousCount = count;
  if (count > 0) bell().hidden = false;
  if (count <= (before ?? 0)) return;
  const isLaunch = before === null || (before === 0 && performance.now() - watchingSince < launchWindowMs);
  if (isLaunch && hasRungAtLaunch) return;
  hasRungAtLaunch ||= isLaunch;
  ring(true);
}

/** A burst of changes rings once. */
function ring(withSound: boolean): void {
  if (performance.now() - lastSwingAt < restMs) return;
  lastSwingAt = performance.now();
  bell().classList.remove('bell-ringing');
  // Reading the width makes the browser begin the swing anew.
  void bell().offsetWidth;
  bell().classList.add('bell-ringing');
  setTimeout(() => bell().classList.remove('bell-ringing'), swingMs);
  if (withSound && !isMuted()) void chimeOnceAllowed();
}

/** The sound is made ready only now: that takes a second on computers without a loudspeaker. */
async function chimeOnceAllowed(): Promise<void> {
  if (!navigator.userActivation.hasBeenActive) {
    for (const gesture of gestures) document.addEventListener(gesture, ringAgain, { capture: true, passive: true });
    return;
  }
  try {
    audio ??= new AudioContext();
    if (audio.state === 'suspended') await audio.resume();
    chime(audio);
  } catch {
    // Without sound the bell still swings.
  }
}

function ringAgain(): void {
  for (const gesture of gestures) document.removeEventListener(gesture, ringAgain, { capture: true });
  lastSwingAt = Number.NEGATIVE_INFINITY;
  // What the user does comes first.
  setTimeout(() => ring(true), 0);
}

function chime(context: AudioContext): void {
  for (const { hertz, startsAt, lasts, peak } of notes) {
    const begin = context.currentTime + startsAt;
    const tone = new OscillatorNode(context, { type: 'sine', frequency: hertz });
    const volume = new GainNode(context, { gain: 0 });
    volume.gain.setValueAtTime(0, begin);
    volume.gain.linearRampToValueAtTime(peak, begin + 0.025);
    volume.gain.exponentialRampToValueAtTime(0.0001, begin + lasts);
    tone.connect(volume).connect(context.destination);
    tone.start(begin);
    tone.stop(begin + lasts + 0.05);
  }
}

/** '9+' counts as 9: above that the badge no longer tells a rise. */
function readCount(badge: HTMLElement): number {
  return badge.style.display === 'none' ? 0 : Number.parseInt(badge.textContent ?? '', 10) || 0;
}

function isMuted(): boolean {
  return readStored(mutedKey) === 'true';
}

function bell(): HTMLElement {
  return document.getElementById('supportNotificationBell')!;
}
