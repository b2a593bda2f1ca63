// Listens for the assistant's name. Where trained models know all names that count, they do it; else short clips become text, in which one
// of the names may stand. Nothing of it leaves this browser.
import { wakeMatch, withoutNoises } from '../../common/spoken-text.ts';
import { blobToAudio, canHear, closeMicrophone, LevelMeter, openMicrophone, Recording } from './microphone.ts';
import * as OpenWakeWord from './open-wake-word.ts';
import type { Recognizer } from './recognizer.ts';
import { isRecording, loadRecognizer, releasePrewarmed } from './voice-input.ts';

const clipMs = 1800;
const levelPollMs = 80;
const silentBelow = 0.012;
/** One spoken name is heard once. */
const coolDownMs = 5000;
const pauseAfterFailureMs = 400;

/** Hears with trained models, or turns clips into text. */
interface Listener {
  stop(): void;
}

interface ClipListener extends Listener {
  names: readonly string[];
  onWake(): void;
  stream: MediaStream;
  meter: LevelMeter;
}

let listener: Listener | null = null;
let coolDownEnd = 0;

export const isWakeOn = (): boolean => listener !== null;

/** Resolves when it listens. Another start changes nothing then. */
export async function startWakeWord(names: readonly string[], onWake: () => void): Promise<void> {
  if (listener) return;
  if (!canHear()) throw new Error('Microphone not available.');
  listener = (await startTrained(names, onWake)) ?? (await startWakeWordWhisper(names, onWake));
}

async function startTrained(names: readonly string[], onWake: () => void): Promise<Listener | null> {
  if (!(await OpenWakeWord.available(names))) return null;
  try {
    const stop = await OpenWakeWord.start(onWake);
    // The command that follows a name needs it.
    loadRecognizer().catch((error) => console.warn('The speech model did not load yet:', error));
    return { stop };
  } catch (error) {
    console.warn('The trained models for the names failed:', error);
    return null;
  }
}

async function startWakeWordWhisper(names: readonly string[], onWake: () => void): Promise<Listener> {
  const stream = await openMicrophone(true);
  let stop = () => closeMicrophone(stream);
  try {
    const meter = new LevelMeter(stream);
    stop = () => {
      closeMicrophone(stream);
      meter.close();
    };
    // The first name would otherwise wait for the download.
    const recognizer = await loadRecognizer();
    const started: ClipListener = { names, onWake, stream, meter, stop };
    // It begins once this one counts as the listener.
    setTimeout(() => wakeLoop(started, recognizer));
    return started;
  } catch (error) {
    stop();
    throw error;
  }
}

export function stopWakeWord(): void {
  if (!isRecording()) releasePrewarmed();
  listener?.stop();
  listener = null;
}

async function wakeLoop(mine: ClipListener, recognizer: Recognizer): Promise<void> {
  while (listener === mine) {
    try {
      const { clip, peak } = await recordWakeClip(mine);
      if (!clip || peak < silentBelow || Date.now() < coolDownEnd || listener !== mine) continue;
      const heard = withoutNoises(await recognizer.transcribe(await blobToAudio(clip)));
      if (listener !== mine || !wakeMatch(heard, mine.names)) continue;
      coolDownEnd = Date.now() + coolDownMs;
      mine.onWake();
    } catch (error) {
      console.warn('Listening for the name failed once:', error);
      await new Promise((resolve) => setTimeout(resolve, pauseAfterFailureMs));
    }
  }
}

async function recordWakeClip({ stream, meter }: ClipListener): Promise<{ clip: Blob | null; peak: number }> {
  const tape = new Recording(stream);
  let peak = 0;
  const timer = setInterval(() => (peak = Math.max(peak, meter.read())), levelPollMs);
  const end = setTimeout(() => tape.stop(), clipMs);
  const clip = await tape.done;
  clearInterval(timer);
  clearTimeout(end);
  return { clip, peak };
}
