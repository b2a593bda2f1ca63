// Listens for the assistant's name: short clips become text, in which one of the names may stand. Nothing of it leaves this browser.
import { wakeMatch, withoutNoises } from '../../common/spoken-text.ts';
import { blobToAudio, canHear, closeMicrophone, LevelMeter, openMicrophone, Recording } from './microphone.ts';
import type { Recognizer } from './recognizer.ts';
import { isRecording, loadRecognizer, releasePrewarmed } from './voice-input.ts';

const clipMs = 1800;
const levelPollMs = 80;
const silentBelow = 0.012;
/** One spoken name is heard once. */
const coolDownMs = 5000;
const pauseAfterFailureMs = 400;

interface Listener {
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
  const stream = await openMicrophone(true);
  let meter: LevelMeter | undefined;
  try {
    meter = new LevelMeter(stream);
    // The first name would otherwise wait for the download.
    const recognizer = await loadRecognizer();
    listener = { names, onWake, stream, meter };
    void wakeLoop(listener, recognizer);
  } catch (error) {
    closeMicrophone(stream);
    meter?.close();
    throw error;
  }
}

export function stopWakeWord(): void {
  if (!isRecording()) releasePrewarmed();
  if (!listener) return;
  closeMicrophone(listener.stream);
  listener.meter.close();
  listener = null;
}

async function wakeLoop(mine: Listener, recognizer: Recognizer): Promise<void> {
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

async function recordWakeClip({ stream, meter }: Listener): Promise<{ clip: Blob | null; peak: number }> {
  const tape = new Recording(stream);
  let peak = 0;
  const timer = setInterval(() => (peak = Math.max(peak, meter.read())), levelPollMs);
  const end = setTimeout(() => tape.stop(), clipMs);
  const clip = await tape.done;
  clearInterval(timer);
  clearTimeout(end);
  return { clip, peak };
}
