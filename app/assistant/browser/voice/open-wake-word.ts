// Listens for the names of the two first characters with models that were trained on them. It is quick and needs little, and hears no other
// name. An installation without these models listens in the way of `wake-word.ts`.
import { closeMicrophone, openMicrophone } from './microphone.ts';
import type { Detection } from './wake-detector.ts';

export type WakeOrder = { folder: string; names: readonly string[] } | Float32Array;
export type WakeAnswer = { isReady: true } | { detection: Detection } | { error: string };

const address = '/assistant/browser/voice/wake-worker.js';
const folder = '/models/openwakeword/';
const trainedNames = ['wrenlo', 'velka'];
const sampleRate = 16_000;
const blockSize = 4096;
/** They know the sound as it comes. */
const rawAudio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };

let areModelsThere: Promise<boolean> | null = null;

/** Whether all of these names are among those that it hears. */
export async function available(names: readonly string[]): Promise<boolean> {
  if (!names.every((name) => trainedNames.includes(name.toLowerCase()))) return false;
  areModelsThere ??= Promise.all(trainedNames.map((name) => fetch(`${folder}${name}.onnx`, { method: 'HEAD' }))).then(
    (answers) => answers.every(({ ok }) => ok),
    () => false,
  );
  return areModelsThere;
}

/** Answers a function that ends the listening. */
export async function start(onWake: () => void): Promise<() => void> {
  const worker = new Worker(address, { type: 'module' });
  let stream: MediaStream | undefined;
  let context: AudioContext | undefined;
  const stop = () => {
    worker.terminate();
    closeMicrophone(stream);
    context?.close().catch(() => {});
  };
  try {
    await loadModels(worker, onWake);
    stream = await openMicrophone(rawAudio);
    context = new AudioContext({ sampleRate });
    const processor = context.createScriptProcessor(blockSize, 1, 1);
    // The browser uses the block again for the next one.
    processor.onaudioprocess = ({ inputBuffer }) => worker.postMessage(inputBuffer.getChannelData(0).slice());
    context.createMediaStreamSource(stream).connect(processor).connect(context.destination);
    return stop;
  } catch (error) {
    stop();
    throw error;
  }
}

function loadModels(worker: Worker, onWake: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<WakeAnswer>) => {
      if ('isReady' in data) resolve();
      else if ('detection' in data) onWake();
      else {
        console.warn('Listening for the name failed once:', data.error);
        reject(new Error(data.error));
      }
    };
    worker.onerror = ({ message }) => reject(new Error(message));
    const order: WakeOrder = { folder, names: trainedNames };
    worker.postMessage(order);
  });
}
