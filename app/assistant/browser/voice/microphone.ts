// What the browser gives of the microphone.

/** Browsers give it to secure pages only. */
export const canHear = (): boolean =>
  navigator.mediaDevices?.getUserMedia !== undefined && 'MediaRecorder' in globalThis;

/**
 * Ask `canHear` first: where `mediaDevices` is missing this throws at once instead of rejecting.
 * Whoever opens the stream has to close it.
 */
export const openMicrophone = (audio: MediaTrackConstraints | true): Promise<MediaStream> =>
  navigator.mediaDevices.getUserMedia({ audio });

export function closeMicrophone(stream: MediaStream | null | undefined): void {
  // The browser holds the microphone until its tracks are stopped, so dropping the stream isn't
  // enough.
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** How loud it is at the moment, from 0 to 1. */
export class LevelMeter {
  private readonly context = new AudioContext();
  private readonly analyser = this.context.createAnalyser();
  private readonly bytes: Uint8Array<ArrayBuffer>;

  constructor(stream: MediaStream) {
    this.analyser.fftSize = 512;
    this.bytes = new Uint8Array(this.analyser.fftSize);
    // The analyser isn't connected to the speakers, so nobody hears themselves.
    this.context.createMediaStreamSource(stream).connect(this.analyser);
  }

  read(): number {
    this.analyser.getByteTimeDomainData(this.bytes);
    // Silence is the byte 128, and the result is the root of the mean square. Samples that swing
    // between 64 and 192 are each 0.5 away from it, which gives 0.5.
    const squares = this.bytes.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
    return Math.sqrt(squares / this.bytes.length);
  }

  close(): void {
    this.context.close().catch(() => {});
  }
}

/** Records until it is stopped. Null when nothing came. */
export class Recording {
  private readonly recorder: MediaRecorder;
  private readonly pieces: Blob[] = [];
  readonly done: Promise<Blob | null>;

  constructor(stream: MediaStream) {
    this.recorder = new MediaRecorder(stream);
    this.recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size > 0) this.pieces.push(data);
    });
    // The recorder is started without an interval, so its data comes once it stops, and before the
    // stop event. The pieces are therefore complete here.
    this.done = new Promise((resolve) =>
      this.recorder.addEventListener('stop', () => {
        const [first] = this.pieces;
        resolve(first ? new Blob(this.pieces, { type: first.type || 'audio/webm' }) : null);
      }),
    );
    this.recorder.start();
  }

  stop(): void {
    // A second call, or one after the recorder has ended by itself, does nothing.
    if (this.recorder.state !== 'inactive') this.recorder.stop();
  }
}

const recognizedRate = 16_000;

/** The one channel that the recognizer takes. */
export async function blobToAudio(blob: Blob): Promise<Float32Array> {
  const context = new AudioContext();
  try {
    const decoded = await context.decodeAudioData(await blob.arrayBuffer());
    if (decoded.sampleRate === recognizedRate && decoded.numberOfChannels === 1) return decoded.getChannelData(0);
    // Rendering into one channel at this rate mixes and resamples in one go: two seconds of stereo
    // at 48,000 become 32,000 samples. Rounding up keeps the last fraction.
    const mixer = new OfflineAudioContext(1, Math.ceil(decoded.duration * recognizedRate), recognizedRate);
    const source = mixer.createBufferSource();
    source.buffer = decoded;
    source.connect(mixer.destination);
    source.start();
    return (await mixer.startRendering()).getChannelData(0);
  } finally {
    context.close().catch(() => {});
  }
}
