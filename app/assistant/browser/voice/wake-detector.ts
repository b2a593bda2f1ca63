// Finds trained names in sound: from samples to a spectrogram, from that to features of speech, and from these to a score for each name.

/** Runs a model on values of this shape. */
export type RunModel = (
  values: Float32Array,
  shape: readonly number[],
) => Promise<{ values: Float32Array; frames: number }>;

export interface WakeModel {
  name: string;
  run: RunModel;
}

export interface Detection {
  name: string;
  score: number;
}

/** Samples of one step; 16,000 are a second. */
const chunk = 1280;
/** The spectrogram needs what came right before, or it misses three of its eight frames. */
const context = 480;
const bins = 32;
/** What the two models after it look at. */
const melFrames = 76;
const embeddingWindow = 16;
const mostUnheard = 32_000;
const keptOfBacklog = 16_000;
const coolDownMs = 1200;
/** The models were trained on whole numbers. */
const fullScale = 32_768;

export class WakeDetector {
  private readonly spectrogram: RunModel;
  private readonly features: RunModel;
  private readonly names: readonly WakeModel[];
  private readonly threshold: number;
  private samples: number[] = [];
  private before: number[] = Array(context).fill(0);
  private mel: number[][] = [];
  private embeddings: number[][] = [];
  private coolDownEnd = 0;

  constructor(spectrogram: RunModel, features: RunModel, names: readonly WakeModel[], threshold = 0.5) {
    this.spectrogram = spectrogram;
    this.features = features;
    this.names = names;
    this.threshold = threshold;
  }

  /** Takes the next samples, each from -1 to 1. Calls must not overlap. */
  async hear(heard: Float32Array, now = Date.now()): Promise<Detection | null> {
    for (const sample of heard) this.samples.push(sample * fullScale);
    if (this.samples.length > mostUnheard) this.samples.splice(0, this.samples.length - keptOfBacklog);
    let detection: Detection | null = null;
    while (this.samples.length >= chunk) {
      const found = await this.step(this.samples.splice(0, chunk));
      if (!found || now < this.coolDownEnd) continue;
      this.coolDownEnd = now + coolDownMs;
      detection = found;
    }
    return detection;
  }

  private async step(samples: number[]): Promise<Detection | null> {
    const sound = Float32Array.from([...this.before, ...samples]);
    this.before = samples.slice(-context);
    const { values, frames } = await this.spectrogram(sound, [1, sound.length]);
    for (let frame = 0; frame < frames; frame += 1)
      this.mel.push(Array.from(values.subarray(frame * bins, (frame + 1) * bins), (value) => value / 10 + 2));
    this.mel = this.mel.slice(-melFrames);
    if (this.mel.length < melFrames) return null;
    const features = await this.features(Float32Array.from(this.mel.flat()), [1, melFrames, bins, 1]);
    this.embeddings = [...this.embeddings, Array.from(features.values)].slice(-embeddingWindow);
    if (this.embeddings.length < embeddingWindow) return null;
    return this.score(Float32Array.from(this.embeddings.flat()));
  }

  private async score(window: Float32Array): Promise<Detection | null> {
    let best: Detection | null = null;
    for (const { name, run } of this.names) {
      const score = (await run(window, [1, embeddingWindow, window.length / embeddingWindow])).values[0]!;
      if (score > (best?.score ?? 0)) best = { name, score };
    }
    return best && best.score >= this.threshold ? best : null;
  }
}
