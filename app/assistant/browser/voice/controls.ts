// The voice in the chat: reading aloud and with which voice, the microphone, hands-free, and once the offer of all that.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readSecureAddress } from '../../../frame/browser/secure-address.ts';
import { onCompanyChanged, onSignedOut } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { AIAvatar, onCharacterChanged, voiceKey } from '../avatar/character.ts';
import { applyAssistantName } from '../chat/persona.ts';
import { getWakeWordLabel, isHandsFree, onHandsFreeChanged, toggleWakeWord as switchHandsFree } from './hands-free.ts';
import { canHear } from './microphone.ts';
import {
  applyVoiceDefaults,
  onReadingChanged,
  readsAloud,
  speakAI,
  toggleAIReadAloud,
  userReadsAloud,
} from './reading.ts';
import { getAIVoices, hasEngine, onVoicesLoaded } from './speaking.ts';
import styles from './voice.css' with { type: 'text' };
import { abandon, type InputState, toggle } from './voice-input.ts';
import { isWakeOn, stopWakeWord } from './wake-word.ts';

addStyles(styles);

/**
 * Whatever is stored here, the offer counts as answered and doesn't come again.
 */
const nudgeKey = 'aiVoiceNudgeDone';

const find = (id: string) => document.getElementById(id);

/** Fills the chat's places for the voice, and keeps them up to date. */
export function mountVoice(): void {
  applyVoiceDefaults();
  // Each of these can change more than one part: reading aloud, for example, decides on the icon,
  // the list of voices and the offer. So they all lead to the same complete refresh.
  for (const follow of [onReadingChanged, onHandsFreeChanged, onCharacterChanged, onVoicesLoaded]) follow(refreshVoice);
  for (const follow of [onCompanyChanged, onSignedOut]) follow(dropRecording);
  refreshVoice();
}

/**
 * A recording must not go on into another company or past the sign-out. The state is set to idle
 * here, without waiting for a report from the recorder.
 */
function dropRecording(): void {
  abandon();
  microphoneState = 'idle';
  drawEntry();
}

export function refreshVoice(): void {
  setReadAloudIcon();
  renderVoicePicker();
  renderVoiceNudge();
  drawEntry();
}

function setReadAloudIcon(): void {
  const isOn = readsAloud();
  const title = isOn ? 'Reading replies aloud — click to mute' : 'Read replies aloud';
  drawInPlace(
    find('aiVoiceHead')!,
    hasEngine()
      ? html`<button type="button" id="aiReadAloudBtn" class="row-button" title=${title} aria-label="Read replies aloud"
          aria-pressed=${isOn} @click=${toggleAIReadAloud}>${icon(isOn ? 'sound' : 'mute')}</button>`
      : nothing,
  );
}

function renderVoicePicker(): void {
  const bar = find('aiVoiceBar')!;
  // While nothing is read aloud the list stays empty, and that hides the whole bar. Browsers may
  // load their voices late, and then `onVoicesLoaded` brings us here again.
  const voices = readsAloud() ? getAIVoices() : [];
  bar.hidden = voices.length === 0;
  // A stored voice that this browser doesn't offer marks none of the options, so the default at
  // the top is what shows.
  const picked = readStored(voiceKey) ?? '';
  const pick = (event: Event) => writeStored(voiceKey, (event.target as HTMLSelectElement).value || null);
  draw(
    bar,
    html`<label>Voice <select class="form-select" id="aiVoiceSelect" @change=${pick}>
        <option value="">Default (avatar's voice)</option>
        ${voices.map(({ voiceURI, name, lang }) => html`<option value=${voiceURI} ?selected=${voiceURI === picked}>${name} (${lang})</option>`)}
      </select></label>
      <button type="button" class="row-button" id="aiVoiceTestBtn" title="Preview voice" aria-label="Preview voice"
        @click=${() => speakAI('Hi, this is how I will read your replies.', true)}>${icon('sound')}</button>`,
  );
}

function renderVoiceNudge(): void {
  const bar = find('aiVoiceNudge')!;
  const hears = canHear();
  const speaks = hasEngine();
  // Hidden when hands-free is on, when it was answered before, or when nothing is left to offer.
  // Without a microphone only reading aloud remains, so the offer then needs an engine and a user
  // who hasn't turned reading on. With a microphone there is still hands-free to offer, even if
  // replies are read already.
  bar.hidden = isHandsFree() || readStored(nudgeKey) !== null || (!hears && (!speaks || userReadsAloud()));
  const name = getWakeWordLabel();
  const pitch = !hears
    ? 'I can read my answers out loud.'
    : readsAloud()
      ? `You can go hands-free too — say ${name} and just start talking.`
      : `I can read my answers out loud — and go hands-free, so you just say ${name} and start talking.`;
  drawInPlace(
    bar,
    html`<p>${pitch}</p><div class="toolbar">
      ${speaks && !readsAloud() ? html`<button type="button" class="btn btn-small" @click=${enableVoiceFromNudge}>${icon('sound')}Turn on voice</button>` : nothing}
      ${hears ? html`<button type="button" class="btn btn-small" @click=${enableHandsFreeFromNudge}>${icon('headphones')}Go hands-free</button>` : nothing}</div>
      <button type="button" class="row-button" title="Dismiss" aria-label="Dismiss" @click=${dismissVoiceNudge}>${icon('close')}</button>`,
  );
}

function dismissVoiceNudge(): void {
  writeStored(nudgeKey, 'true');
  // Hides the bar at once. Later refreshes find the stored key and keep it hidden.
  find('aiVoiceNudge')!.hidden = true;
}

function enableVoiceFromNudge(): void {
  dismissVoiceNudge();
  // The call switches to the opposite, so without this check it would mute a voice that is already
  // on.
  if (!readsAloud()) toggleAIReadAloud();
}

export async function enableHandsFreeFromNudge(): Promise<void> {
  dismissVoiceNudge();
  // Reading aloud comes along with hands-free where there is an engine. Both steps are toggles, so
  // each first checks that its feature is still off.
  if (!readsAloud() && hasEngine()) toggleAIReadAloud();
  if (!isHandsFree()) await toggleWakeWord();
}

/**
 * Hands-free gets the microphone button's own function to start a command with, so a spoken
 * command takes the same path as a click, up to the text in the field.
 */
const toggleWakeWord = () => switchHandsFree(toggleVoiceInput);

/**
 * A result or an error ends the recording and is kept as idle, so the tables below need no texts
 * for these two.
 */
type MicrophoneState = Exclude<InputState, 'result' | 'error'> | 'idle';
let microphoneState: MicrophoneState = 'idle';

const microphoneTitles: Record<MicrophoneState, string> = {
  idle: 'Speak (push to talk)',
  loading: 'Loading the voice model (first time only)…',
  listening: 'Listening — pause when done, or click to stop',
  transcribing: 'Transcribing…',
};
const placeholders: Partial<Record<MicrophoneState, string>> = {
  loading: 'Loading voice model (first time only)…',
  listening: "Listening… just pause when you're done (or click the mic)",
  transcribing: 'Transcribing…',
};

function drawEntry(): void {
  const title = microphoneTitles[microphoneState];
  const isBusy = microphoneState === 'loading' || microphoneState === 'transcribing';
  // The microphone button is there even when the browser can't hear, since a click on it then
  // explains why. The hands-free button is left out in that case.
  drawInPlace(
    find('aiVoiceEntry')!,
    html`${canHear() ? wakeButton() : nothing}<button type="button" id="aiMicBtn" class="row-button ${microphoneState}"
      title=${title} aria-label=${title} @click=${toggleVoiceInput}>${icon(isBusy ? 'clock' : 'microphone')}</button>`,
  );
}

function wakeButton() {
  // Hands-free stays on while its listener pauses for a command, and that pause is what "handling"
  // shows. A click switches hands-free off in either state.
  const state = !isHandsFree() ? 'off' : isWakeOn() ? 'armed' : 'handling';
  const title = {
    off: `Hands-free — click, then just say ${getWakeWordLabel()}`,
    armed: `Hands-free ON — say ${getWakeWordLabel()} to start a command`,
    handling: 'One moment — handling your command, then listening again',
  }[state];
  return html`<button type="button" id="aiWakeBtn" class="row-button ${state}" title=${title} aria-label=${title}
    aria-pressed=${isHandsFree()} @click=${toggleWakeWord}>${icon('headphones')}</button>`;
}

/** Starts or ends a recording, whose text goes into the chat's field. Its user sends it. */
export async function toggleVoiceInput(): Promise<void> {
  if (!canHear()) return explainSilence();
  // Both would want the microphone. The listener comes back by itself.
  if (isWakeOn()) stopWakeWord();
  await toggle({ onState: showInputState, onText: writeDown });
}

async function explainSilence(): Promise<void> {
  // On a page that is secure already another address wouldn't help, so the missing microphone is
  // only reported.
  const address = isSecureContext ? null : await readSecureAddress();
  if (!address) {
    showNotice("Voice input isn't available in this environment.", 'warning');
    return;
  }
  const goesThere = await confirmDialog({
    title: 'Microphone',
    message: `Browsers give the microphone to secure pages only. ${address} is this page's secure address: sign in there and accept the warning once.`,
    confirmText: 'Open secure page',
  });
  if (goesThere) location.assign(address);
}

function showInputState(state: InputState, { message }: { message?: string } = {}): void {
  const isOver = state === 'result' || state === 'error';
  microphoneState = isOver ? 'idle' : state;
  drawEntry();
  // Runs before the placeholder is set, so that the text of the current step has the last word.
  // Idle has no text of its own in the table.
  applyAssistantName();
  const placeholder = placeholders[microphoneState];
  if (placeholder) find('aiChatInput')?.setAttribute('placeholder', placeholder);
  // Loading has no line here, so the character keeps its state until the recording really listens.
  if (state === 'listening') AIAvatar.setState('listening');
  if (state === 'transcribing') AIAvatar.setState('thinking');
  if (isOver) AIAvatar.setState('idle');
  if (state === 'error') showNotice(message || 'Voice input error', 'error');
}

function writeDown(text: string): void {
  const field = find('aiChatInput') as HTMLTextAreaElement | null;
  if (!field) return;
  // What was typed before stays in front: "Pay" and a spoken "the rent" become "Pay the rent". An
  // empty part is dropped, so no stray space is left.
  field.value = [field.value.trim(), text].filter(Boolean).join(' ');
  // Setting the value from code fires no event, so whatever follows the typing in this field has
  // to be told.
  field.dispatchEvent(new Event('input'));
  field.focus();
}
