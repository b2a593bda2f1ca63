// All that the assistant says aloud: by the voice of its character from the speech service, else by the computer's own. Callers give an
// utterance and hear of its start and end either way.
import { stopMouth } from '../avatar/mouth.ts';
import { prepareUtterance } from './character-voice.ts';
import { cloudIsSpeaking, cloudVoiceFor, speakCloud, stopCloud } from './cloud-speech.ts';

/** The browser's speech synthesis. Some have none. */
const engine = (): SpeechSynthesis | null => globalThis.speechSynthesis ?? null;

export const hasEngine = (): boolean => engine() !== null;

/** The computer's voices, those in English first. Some browsers load them only when somebody asks. */
export function getAIVoices(): SpeechSynthesisVoice[] {
  const isForeign = ({ lang }: SpeechSynthesisVoice) => Number(!/^en/i.test(lang));
  return [...(engine()?.getVoices() ?? [])].sort(
    (one, other) => isForeign(one) - isForeign(other) || one.name.localeCompare(other.name),
  );
}

/** The list may be empty until the browser has loaded it. */
export function onVoicesLoaded(listener: () => void): void {
  engine()?.addEventListener?.('voiceschanged', listener);
  engine()?.getVoices();
}

export function speak(utterance: SpeechSynthesisUtterance): void {
  const voices = engine();
  if (!voices) return;
  const voice = cloudVoiceFor(utterance);
  if (voice) {
    voices.cancel();
    speakCloud(utterance, voice, (instead) => voices.speak(instead));
    return;
  }
  stopCloud();
  prepareUtterance(utterance);
  voices.speak(utterance);
}

export function cancelSpeech(): void {
  stopCloud();
  engine()?.cancel();
  stopMouth();
}

export const isSpeaking = (): boolean => cloudIsSpeaking() || engine()?.speaking === true;
