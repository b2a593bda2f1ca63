// The worker behind `recognizer.ts`. The build makes a script of its own of it, with a content policy of its own.
import { env, pipeline } from '@huggingface/transformers';
import runtime from 'onnxruntime-web/ort-wasm-simd-threaded.wasm';
import type { Order, Outcome } from './recognizer.ts';

/** Small enough for an ordinary computer, and good with names and amounts. */
const model = 'onnx-community/whisper-base.en';

env.allowLocalModels = false;
env.useBrowserCache = true;
Object.assign(env.backends.onnx.wasm!, { wasmPaths: { wasm: runtime }, numThreads: 1 });

type Transcribe = (samples: Float32Array, options: object) => Promise<{ text?: string }>;
let transcribe: Transcribe;

async function follow(order: Order): Promise<string> {
  if ('modelUrl' in order) {
    env.remoteHost = order.modelUrl;
    transcribe = (await pipeline('automatic-speech-recognition', model, { device: 'wasm', dtype: 'q8' })) as Transcribe;
    return '';
  }
  // It hears half a minute at once.
  return (await transcribe(order.samples, { chunk_length_s: 30 })).text ?? '';
}

self.onmessage = async ({ data }: MessageEvent<Order>) => {
  const outcome: Outcome = await follow(data).then(
    (text) => ({ text }),
    (error) => ({ error: String(error?.message ?? error) }),
  );
  self.postMessage(outcome);
};
