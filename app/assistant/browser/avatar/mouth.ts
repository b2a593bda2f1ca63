// Moves the mouth of the portrait over the words that are spoken.

/** What is being said, and drives the mouth. */
export const spoken: { utterance: SpeechSynthesisUtterance | null } = { utterance: null };

const pendingTimers = new Set<ReturnType<typeof setTimeout>>();

const syllableMs = 170;
const shortestWordMs = 110;

/** About how long it takes to say a word. */
export const wordMs = (word: string, rate: number): number =>
  Math.max(shortestWordMs, syllablesIn(word) * syllableMs) / rate;

const syllablesIn = (word: string) => word.match(/[aeiouy]+|\d/gi)?.length ?? 1;

/** Opens and closes the mouth once for each syllable. */
export function mouthWord(word: string, rate: number): void {
  const count = syllablesIn(word);
  const partMs = wordMs(word, rate) / count;
  for (let part = 0; part < count; part += 1) {
    later(part * partMs, () => showMouth(true));
    later((part + 0.6) * partMs, () => showMouth(false));
  }
}

const pauseMs = (word: string) => (/[,.!?:;]$/.test(word) ? 300 : 90);

/** By estimated times, for voices that don't say where they are. */
export function simulate({ text }: SpeechSynthesisUtterance, rate: number): void {
  let startsAt = 0;
  for (const word of wordsOf(text)) {
    later(startsAt, () => mouthWord(word, rate));
    startsAt += wordMs(word, rate) + pauseMs(word) / rate;
  }
}

/** The same, stretched over a recorded clip. */
export function syncToClip(text: string, durationMs: number, isCurrent: () => boolean): void {
  const words = wordsOf(text);
  const estimate = words.reduce((sum, word) => sum + wordMs(word, 1) + pauseMs(word), 0) || 1;
  const stretch = durationMs / estimate;
  let startsAt = 0;
  for (const word of words) {
    later(startsAt * stretch, () => isCurrent() && mouthWord(word, 1 / stretch));
    startsAt += wordMs(word, 1) + pauseMs(word);
  }
}

export function stopMouth(): void {
  for (const timer of pendingTimers) clearTimeout(timer);
  pendingTimers.clear();
  showMouth(false);
}

const wordsOf = (text: string): string[] => text.match(/\S+/g) ?? [];

function later(delayMs: number, step: () => unknown): void {
  const timer = setTimeout(() => {
    pendingTimers.delete(timer);
    step();
  }, delayMs);
  pendingTimers.add(timer);
}

function showMouth(isOpen: boolean): void {
  document.querySelector('#aiAvatarBar .avp-talk')?.classList.toggle('open', isOpen);
}
