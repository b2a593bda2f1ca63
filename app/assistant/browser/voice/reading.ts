// Whether answers are read aloud, and with which of the computer's voices.
import { announcement } from '../../../frame/browser/announcement.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { cleanForSpeech } from '../../common/spoken-text.ts';
import { voiceKey } from '../avatar/character.ts';
import { cancelSpeech, getAIVoices, hasEngine, speak } from './speaking.ts';

const readAloudKey = 'aiReadAloud';

export const [readingChanged, onReadingChanged] = announcement();

/**
 * Read from storage once, at load; a missing value counts as off. In the demo it can be true while
 * storage holds nothing, which is why `userReadsAloud` reads storage itself.
 */
let isOn = readStored(readAloudKey) === 'true';

export const readsAloud = (): boolean => isOn;
/** Not only where the demo did. */
export const userReadsAloud = (): boolean => readStored(readAloudKey) === 'true';

export function toggleAIReadAloud(): void {
  // Where the demo default had turned reading on, the first toggle stores 'false'. That is no
  // longer null, so `applyVoiceDefaults` leaves the choice alone from then on.
  isOn = !isOn;
  writeStored(readAloudKey, String(isOn));
  if (isOn) speakAI('I will read my answers to you.', true);
  else cancelSpeech();
  void readingChanged();
}

/** The hosted demo shows what the assistant can do, until somebody chooses. */
export function applyVoiceDefaults(): void {
  const page = globalThis as { DEMO_MODE?: unknown; DemoMode?: { isDemoMode?(): boolean } };
  const isDemo = page.DEMO_MODE === true || page.DemoMode?.isDemoMode?.() === true;
  // A stored 'false' is a choice too, so only null lets the default apply. The default isn't
  // stored.
  if (!isDemo || !hasEngine() || readStored(readAloudKey) !== null) return;
  isOn = true;
}

/** Reads a text to whoever wants that; `force` also to others. */
export function speakAI(text: string, force = false): void {
  if ((!isOn && !force) || !hasEngine()) return;
  const voices = getAIVoices();
  // Only a forced call explains missing voices. An ordinary answer goes on to `speak`, as the list
  // may still be loading.
  if (force && voices.length === 0) {
    showNotice(
      "No speech voices are installed on this computer, so replies can't be read aloud. On Windows: Settings → Time & Language → Speech → Manage voices.",
      'warning',
    );
    return;
  }
  const words = cleanForSpeech(text);
  // Returning before `cancelSpeech` lets earlier speech go on when nothing speakable is left.
  if (!words) return;
  cancelSpeech();
  speak(utteranceOf(words, 1));
}

export function utteranceOf(text: string, rate: number): SpeechSynthesisUtterance {
  const utterance = new SpeechSynthesisUtterance(text);
  utterance.rate = rate;
  const picked = readStored(voiceKey);
  // A picked voice that is no longer installed gives null, just as no pick does.
  utterance.voice = (picked && getAIVoices().find(({ voiceURI }) => voiceURI === picked)) || null;
  return utterance;
}
