// Speech becomes text in a worker of its own: the model needs what pages mustn't have, and sees neither the page nor its session there.
import { request } from '../../../frame/browser/request.ts';

const address = '/assistant/browser/voice/recognizer-worker.js';

export type Order = { modelUrl: string } | { samples: Float32Array };
export type Outcome = { text: string } | { error: string };

/** Loaded at its first use, and kept. A failed load is tried again. */
let loading: Promise<Recognizer> | null = null;
let isLoaded = false;

export const isReady = (): boolean => isLoaded;

export function ensurePipeline(): Promise<Recognizer> {
  loading ??= load().then(
    (recognizer) => {
      isLoaded = true;
      return recognizer;
    },
    (error) => {
      loading = null;
      throw error;
    },
  );
  return loading;
}

async function load(): Promise<Recognizer> {
  const { url } = await request<{ url: string }>('GET', '/api/ai/speech-model');
  const recognizer = new Recognizer();
  try {
    await recognizer.order({ modelUrl: url });
    return recognizer;
  } catch (error) {
    recognizer.end();
    throw error;
  }
}

export class Recognizer {
  private readonly worker = new Worker(address, { type: 'module' });
  private latest: Promise<unknown> = Promise.resolve();

  /** One channel with 16,000 samples a second. */
  async transcribe(samples: Float32Array): Promise<string> {
    return (await this.order({ samples })).trim();
  }

  end(): void {
    this.worker.terminate();
  }

  /** One after the other, so that each gets its own answer. */
  order(order: Order): Promise<string> {
    const answer = this.latest.then(() => this.ask(order));
    this.latest = answer.catch(() => {});
    return answer;
  }

  private ask(order: Order): Promise<string> {
    return new Promise((resolve, reject) => {
      this.worker.onmessage = ({ data }: MessageEvent<Outcome>) =>
        'error' in data ? reject(new Error(data.error)) : resolve(data.text);
      this.worker.onerror = (event) => {
        event.preventDefault();
        reject(new Error(event.message || 'speech recognition is not installed here'));
      };
      this.worker.postMessage(order);
    });
  }
}
