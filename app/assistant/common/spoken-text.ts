// Answers as they are spoken, and names as they are heard.

/** Marks, addresses and pictures are for the eye. */
export function cleanForSpeech(text: string | null | undefined): string {
  return (text ?? '')
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/[*_#`>|]/g, '')
    .replace(/\bhttps?:\/\/\S+/g, 'link')
    .replace(/[\u{1F000}-\u{1FAFF}\u2600-\u27BF\u2190-\u21FF\u2B00-\u2BFF]|\uFE0F/gu, '')
    .replace(/\s+/g, ' ')
    .trim();
}

const sentence = /[^.!?]+(?:[.!?]+["')\]]*\s*|$)/g;
/** The first one is short, so that the voice begins soon. */
const firstClip = 220;
const usualClip = 600;
const longestClip = 900;

/** Divides a text into what is spoken in one piece. */
export function chunkText(text: string): string[] {
  const chunks: string[] = [];
  let chunk = '';
  for (const next of text.match(sentence) ?? [text]) {
    if (chunk && chunk.length + next.length > (chunks.length ? usualClip : firstClip)) {
      chunks.push(chunk.trim());
      chunk = '';
    }
    chunk += next;
    while (chunk.length > longestClip) {
      chunks.push(chunk.slice(0, longestClip));
      chunk = chunk.slice(longestClip);
    }
  }
  return [...chunks, chunk.trim()].filter(Boolean);
}

const lettersOf = (text: string) =>
  text
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^a-z]/g, '');

/** Whether one of the names was said, with a letter or two heard wrongly. */
export function wakeMatch(heard: string, names: readonly string[]): boolean {
  const whole = lettersOf(heard);
  const words = heard.toLowerCase().match(/[a-z]+/g) ?? [];
  return names
    .map(lettersOf)
    .filter(Boolean)
    .some((name) => {
      const tolerance = name.length <= 5 ? 1 : 2;
      return (
        whole.includes(name) ||
        words.some((word) => Math.abs(word.length - name.length) <= 2 && distance(word, name) <= tolerance)
      );
    });
}

/** What the recognizer writes for noises and silence. */
export const withoutNoises = (text: string): string => text.replace(/\[[^\]]*\]|\([^)]*\)/g, '').trim();

/** How many letters to insert, leave out or replace. */
function distance(from: string, to: string): number {
  let row = Array.from({ length: to.length + 1 }, (_, index) => index);
  for (const [index, letter] of [...from].entries()) {
    const next = [index + 1];
    for (const [column, other] of [...to].entries())
      next.push(Math.min(row[column + 1]! + 1, next[column]! + 1, row[column]! + Number(letter !== other)));
    row = next;
  }
  return row.at(-1)!;
}
