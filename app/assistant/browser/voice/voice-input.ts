// Push to talk: records until the user pauses, and turns that into text in this browser.
import { blobToAudio, canHear, closeMicrophone, LevelMeter, openMicrophone, Recording } from './microphone.ts';
import { ensurePipeline, isReady } from './recognizer.ts';

export type InputState = 'loading' | 'listening' | 'transcribing' | 'result' | 'error';

export interface Handlers {
  onState?(state: InputState, extra?: { text?: string; message?: string }): void;
  onText?(text: string): void;
}

const endSilenceMs = 1500;
const hardCapMs = 30_000;
const noSpeechGiveUpMs = 8000;
const pollMs = 100;
const voiceLevel = 0.02;
const microphoneRules = { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true };

let handlers: Handlers = {};
/** Opened ahead of a recording. */
let prewarmed: MediaStream | null = null;
/** From the first wish for one until it is stopped. */
let recording: { stop(): void } | null = null;
let isTranscribing = false;

export const isRecording = (): boolean => recording !== null;
export const isActive = (): boolean => isRecording() || isTranscribing;

/** Starts or stops a recording. What goes wrong is told as a state. */
export async function toggle(given: Handlers = {}): Promise<void> {
  handlers = given;
  if (!canHear()) return tell('error', { message: 'Microphone not available in this environment.' });
  if (recording) return recording.stop();
  if (isTranscribing) return releasePrewarmed();
  let isGivenUp = false;
  recording = { stop: () => (isGivenUp = true) };
  try {
    const stream = prewarmed ?? (await openMicrophone(microphoneRules));
    prewarmed = null;
    if (isGivenUp) {
      closeMicrophone(stream);
      recording = null;
      return tell('result', { text: '' });
    }
    start(stream);
  } catch (error) {
    recording = null;
    const { name, message } = error as Error;
    const reason =
      name === 'NotAllowedError'
        ? 'Microphone permission was denied. Enable it to use voice input.'
        : `Could not start microphone: ${message}`;
    tell('error', { message: reason });
  }
}

/** What was said belongs to a user and company that are gone. */
export function abandon(): void {
  handlers = {};
  recording?.stop();
}

/** Opens the microphone, so that the next recording begins at once. */
export async function prewarm(): Promise<void> {
  if (prewarmed || recording) return;
  const stream = await openMicrophone(microphoneRules).catch(() => null);
  if (prewarmed || recording) closeMicrophone(stream);
  else prewarmed = stream;
}

export function releasePrewarmed(): void {
  closeMicrophone(prewarmed);
  prewarmed = null;
}

/** Loads what the next recording needs, and says so. */
export function loadRecognizer() {
  if (!isReady()) tell('loading');
  return ensurePipeline();
}

function tell(state: InputState, extra?: { text?: string; message?: string }): void {
  handlers.onState?.(state, extra);
}

function start(stream: MediaStream): void {
  const tape = new Recording(stream);
  const endAutoStop = setupAutoStop(stream, stop);
  function stop(): void {
    recording = null;
    endAutoStop();
    tape.stop();
  }
  recording = { stop };
  tell('listening');
  void tape.done.then((sound) => {
    // A device that was unplugged ends the recording by itself.
    if (recording?.stop === stop) recording = null;
    endAutoStop();
    closeMicrophone(stream);
    return transcribe(sound);
  });
}

/** Stops when the user has paused, never began, or goes on for too long. Answers a function that ends the listening. */
function setupAutoStop(stream: MediaStream, stop: () => void): () => void {
  let meter: LevelMeter;
  try {
    meter = new LevelMeter(stream);
  } catch {
    return () => {};
  }
  const startedAt = Date.now();
  let heardAt: number | null = null;
  const timer = setInterval(() => {
    const now = Date.now();
    if (meter.read() > voiceLevel) heardAt = now;
    const isSilent = heardAt === null ? now - startedAt > noSpeechGiveUpMs : now - heardAt > endSilenceMs;
    if (isSilent || now - startedAt > hardCapMs) stop();
  }, pollMs);
  return () => {
    clearInterval(timer);
    meter.close();
  };
}

async function transcribe(sound: Blob | null): Promise<void> {
  if (!sound) return tell('result', { text: '' });
  isTranscribing = true;
  tell('transcribing');
  try {
    const recognizer = await loadRecognizer();
    const text = await recognizer.transcribe(await blobToAudio(sound));
    isTranscribing = false;
    tell('result', { text });
    if (text) handlers.onText?.(text);
  } catch (error) {
    isTranscribing = false;
    tell('error', { message: `Could not transcribe: ${(error as Error).message}` });
  }
}
