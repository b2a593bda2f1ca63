// Hands-free: hears its name, answers with a word, records the command, and listens for its name again.
import { announcement } from '../../../frame/browser/announcement.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { onSignedOut } from '../../../frame/browser/state.ts';
import { readStored } from '../../../frame/browser/storage.ts';
import { AIAvatar } from '../avatar/character.ts';
import { getAssistantName } from '../chat/persona.ts';
import { isChatOpen, mayAsk, showChat } from '../chat/visibility.ts';
import { canHear } from './microphone.ts';
import { utteranceOf } from './reading.ts';
import { cancelSpeech, hasEngine, speak } from './speaking.ts';
import { isActive, isRecording, prewarm } from './voice-input.ts';
import { isWakeOn, startWakeWord, stopWakeWord } from './wake-word.ts';

export const wakeWordsKey = 'aiWakeWords';
const commandPatienceMs = 20_000;
const supervisionMs = 1000;
const ackPatienceMs = 1800;
const WAKE_ACKS = ['Yes?', "I'm listening.", 'Go ahead.', 'How can I help?'];

export const [handsFreeChanged, onHandsFreeChanged] = announcement();

let wakeWordEnabled = false;
let isArming = false;
/** Until then somebody speaks a command, or is being answered. */
let wakeHandlingUntil = 0;
let lastAck = -1;
let startCommand: () => unknown = () => {};

export const isHandsFree = (): boolean => wakeWordEnabled;

/** Nobody listens on once the user has gone. */
onSignedOut(() => wakeWordEnabled && switchOff());

/** Names that always count, that of the user, and further ones from the settings. */
export function getWakeWords(): string[] {
  const words = ['Wrenlo', 'Velka', getAssistantName(), ...(readStored(wakeWordsKey) ?? '').split(',')];
  const known = new Map<string, string>();
  for (const word of words.map((word) => word.trim()).filter(Boolean))
    if (!known.has(word.toLowerCase())) known.set(word.toLowerCase(), word);
  return [...known.values()];
}

export const getWakeWordLabel = (): string => `"${getAssistantName()}"`;

/** `record` starts the recording of a command. */
export async function toggleWakeWord(record: () => unknown): Promise<void> {
  startCommand = record;
  if (!canHear()) {
    showNotice('Voice not available in this environment.', 'warning');
    return;
  }
  if (wakeWordEnabled) {
    switchOff();
    showNotice('Hands-free off.', 'info');
    return;
  }
  wakeWordEnabled = true;
  void handsFreeChanged();
  await startWakeListening();
}

function switchOff(): void {
  wakeWordEnabled = false;
  stopWakeWord();
  void handsFreeChanged();
}

/** Silent when it listens again after a command. */
export async function startWakeListening(silent = false): Promise<void> {
  if (!canHear() || !wakeWordEnabled || isArming) return;
  isArming = true;
  if (!silent) showNotice('Starting hands-free listening…', 'info');
  try {
    await startWakeWord(getWakeWords(), onWakeDetected);
    // Switched off while the model was loading.
    if (!wakeWordEnabled) return stopWakeWord();
    wakeHandlingUntil = 0;
    supervise();
    if (!silent) showNotice(`Hands-free ready — say ${getWakeWordLabel()}.`, 'success');
  } catch (error) {
    if (!wakeWordEnabled) return;
    wakeWordEnabled = false;
    showNotice(`Wake word stopped: ${(error as Error).message}`, 'error');
  } finally {
    isArming = false;
    void handsFreeChanged();
  }
}

let supervision: ReturnType<typeof setInterval> | undefined;

/** Listens again after a command, and after whoever pressed the microphone button has spoken. */
function supervise(): void {
  supervision ??= setInterval(() => {
    if (!wakeWordEnabled) {
      clearInterval(supervision);
      supervision = undefined;
    } else if (!isWakeOn() && !isArming && !isActive() && Date.now() > wakeHandlingUntil) void startWakeListening(true);
  }, supervisionMs);
}

function onWakeDetected(): void {
  if (!mayAsk()) return;
  wakeHandlingUntil = Date.now() + commandPatienceMs;
  stopWakeWord();
  void prewarm();
  void handsFreeChanged();
  AIAvatar.setState('listening');
  if (!isChatOpen()) showChat(true);
  speakWakeAck(() => setTimeout(recordCommand, 120));
}

const commandRetryMs = 150;
const commandRetries = 40;

/** Waits while an earlier command is still being recognized. */
function recordCommand(retriesLeft = commandRetries): void {
  if (!wakeWordEnabled || isRecording()) return;
  if (!isActive()) {
    startCommand();
    // From here on the recording itself keeps the listener off.
    wakeHandlingUntil = Date.now() + 2 * supervisionMs;
  } else if (retriesLeft > 0) setTimeout(() => recordCommand(retriesLeft - 1), commandRetryMs);
}

/** Answers to its name, and goes on once that is said. */
export function speakWakeAck(onDone: () => void): void {
  const others = WAKE_ACKS.map((_, index) => index).filter((index) => index !== lastAck);
  lastAck = others[Math.floor(Math.random() * others.length)]!;
  let isDone = false;
  const finish = () => {
    if (isDone) return;
    isDone = true;
    onDone();
  };
  playWakeChime();
  if (!hasEngine()) {
    setTimeout(finish, 300);
    return;
  }
  try {
    cancelSpeech();
    const utterance = utteranceOf(WAKE_ACKS[lastAck]!, 1.15);
    for (const end of ['end', 'error'] as const) utterance.addEventListener(end, finish);
    speak(utterance);
    setTimeout(finish, ackPatienceMs);
  } catch {
    setTimeout(finish, 300);
  }
}

function playWakeChime(): void {
  try {
    const context = new AudioContext();
    for (const [pitch, delay] of [
      [880, 0],
      [1175, 0.11],
    ] as const) {
      const start = context.currentTime + delay;
      const tone = context.createOscillator();
      const volume = context.createGain();
      tone.frequency.value = pitch;
      volume.gain.setValueAtTime(0.0001, start);
      volume.gain.exponentialRampToValueAtTime(0.14, start + 0.02);
      volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.16);
      tone.connect(volume).connect(context.destination);
      tone.start(start);
      tone.stop(start + 0.18);
    }
    setTimeout(() => context.close().catch(() => {}), 700);
  } catch {
    // The word alone will do.
  }
}
