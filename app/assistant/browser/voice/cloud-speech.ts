// The characters' voices from the speech service: sentence by sentence, so that they begin soon. When a clip fails, the computer's voice says
// the rest, and for a while all that follows.
import { getApiHeaders, originalFetch } from '../../../frame/browser/request.ts';
import { cloudVoices, type PersonaName } from '../../common/characters.ts';
import { chunkText } from '../../common/spoken-text.ts';
import { AIAvatar } from '../avatar/character.ts';
import { spoken, stopMouth, syncToClip } from '../avatar/mouth.ts';
import { prepareUtterance } from './character-voice.ts';

const clipPatienceMs = 6000;
const pauseAfterFailureMs = 10 * 60_000;
const longestCachedText = 120;
const mostCachedClips = 60;

interface Sequence {
  utterance: SpeechSynthesisUtterance;
  voice: string;
  /** The engine's own way to speak. */
  speakInstead(utterance: SpeechSynthesisUtterance): void;
  clip: Clip | null;
  hasStarted: boolean;
}

interface Clip {
  audio: HTMLAudioElement;
  stop(): void;
}

/** The one that is spoken. What belongs to an earlier one finds itself replaced, and ends. */
let current: Sequence | null = null;
let offUntil = 0;

/** Also between two clips. */
export const cloudIsSpeaking = (): boolean => current !== null;

/** Whoever has picked one of the computer's voices hears that one. */
export function cloudVoiceFor({ voice }: SpeechSynthesisUtterance): string | undefined {
  return voice || Date.now() < offUntil ? undefined : cloudVoices[AIAvatar.getCharacter() as PersonaName];
}

export function speakCloud(
  utterance: SpeechSynthesisUtterance,
  voice: string,
  speakInstead: Sequence['speakInstead'],
): void {
  stopCloud();
  current = { utterance, voice, speakInstead, clip: null, hasStarted: false };
  spoken.utterance = utterance;
  void play(current, chunkText(utterance.text));
}

export function stopCloud(): void {
  if (!current) return;
  const stopped = current;
  current = null;
  stopped.clip?.stop();
  leave(stopped, 'end');
}

async function play(sequence: Sequence, chunks: string[]): Promise<void> {
  const { utterance, voice } = sequence;
  const rate = Math.min(2, Math.max(0.5, utterance.rate || 1));
  const fetchChunk = (index: number) => {
    const clip = chunks[index] === undefined ? null : fetchClip(chunks[index], voice, rate);
    // Whether it failed matters once its turn comes.
    clip?.catch(() => {});
    return clip;
  };
  let next = fetchChunk(0);
  for (const [index, chunk] of chunks.entries()) {
    try {
      const sound = await next!;
      if (current !== sequence) return;
      next = fetchChunk(index + 1);
      await playClip(sequence, sound, chunk);
    } catch (error) {
      if (current === sequence) fallBack(sequence, chunks.slice(index), error as Error);
      return;
    }
    if (current !== sequence) return;
  }
  current = null;
  leave(sequence, 'end');
}

/** Resolves when the clip has ended or was stopped. */
async function playClip(sequence: Sequence, sound: Blob, text: string): Promise<void> {
  const address = URL.createObjectURL(sound);
  const audio = new Audio(address);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const clip: Clip = {
    audio,
    stop() {
      audio.pause();
      resolve();
    },
  };
  sequence.clip = clip;
  const isCurrent = () => current === sequence && sequence.clip === clip;
  audio.addEventListener(
    'playing',
    () => {
      if (isCurrent() && Number.isFinite(audio.duration))
        syncToClip(text, (audio.duration * 1000) / audio.playbackRate, isCurrent);
    },
    { once: true },
  );
  audio.addEventListener('ended', () => resolve());
  audio.addEventListener('error', () => reject(new Error('The clip could not be played')));
  try {
    // A clip that was stopped before it began rejects here, and nobody waits for it any more.
    audio.play().then(() => isCurrent() && announceStart(sequence), reject);
    await promise;
  } finally {
    URL.revokeObjectURL(address);
    sequence.clip = null;
    if (current === sequence) stopMouth();
  }
}

function announceStart(sequence: Sequence): void {
  if (sequence.hasStarted) return;
  sequence.hasStarted = true;
  fire(sequence.utterance, 'start');
}

function fallBack(sequence: Sequence, rest: string[], { message }: Error): void {
  console.warn("The speech service doesn't answer, so the computer's voice goes on:", message);
  offUntil = Date.now() + pauseAfterFailureMs;
  current = null;
  const instead = new SpeechSynthesisUtterance(rest.join(' '));
  instead.rate = sequence.utterance.rate || 1;
  prepareUtterance(instead);
  instead.addEventListener('start', () => announceStart(sequence));
  for (const type of ['end', 'error'] as const) instead.addEventListener(type, () => fire(sequence.utterance, type));
  sequence.speakInstead(instead);
}

function leave({ utterance }: Sequence, type: 'end'): void {
  if (spoken.utterance === utterance) spoken.utterance = null;
  stopMouth();
  fire(utterance, type);
}

/** As if the browser's own engine had said it. */
function fire(utterance: SpeechSynthesisUtterance, type: 'start' | 'end' | 'error'): void {
  utterance.dispatchEvent(new Event(type));
}

const clips = new Map<string, Blob>();

async function fetchClip(text: string, voice: string, rate: number): Promise<Blob> {
  const key = [voice, rate, text].join('|');
  const known = clips.get(key);
  if (known) return known;
  const answer = await originalFetch('/api/ai/tts', {
    method: 'POST',
    headers: getApiHeaders(),
    body: JSON.stringify({ text, voice, rate }),
    signal: AbortSignal.timeout(clipPatienceMs),
  });
  if (!answer.ok) throw new Error(`tts ${answer.status}`);
  const sound = await answer.blob();
  if (text.length <= longestCachedText) {
    clips.set(key, sound);
    if (clips.size > mostCachedClips) clips.delete(clips.keys().next().value!);
  }
  return sound;
}
