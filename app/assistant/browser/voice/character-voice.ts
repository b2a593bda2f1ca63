// Gives the computer's voice the sound of the character, whose mouth follows it.
import type { PersonaName } from '../../common/characters.ts';
import { AIAvatar } from '../avatar/character.ts';
import { type CharacterVoice, framings } from '../avatar/framing.ts';
import { mouthWord, simulate, spoken, stopMouth } from '../avatar/mouth.ts';

/**
 * The browser tells no gender for a voice, so its name has to do. A name without any of these
 * parts counts as not female.
 */
const femaleNames =
  /female|woman|samantha|victoria|karen|moira|tessa|fiona|zira|hazel|susan|aria|jenny|ava|emma|allison|serena|kate|joanna|google us english/i;

export function pickVoice(
  { prefer, female }: CharacterVoice,
  voices: readonly SpeechSynthesisVoice[],
): SpeechSynthesisVoice | undefined {
  // The order of `prefer` decides, not that of the voices: its second entry counts only when no
  // English voice contains the first. Undefined leaves the choice to the browser.
  const english = voices.filter(({ lang }) => /^en/i.test(lang));
  for (const part of prefer) {
    const preferred = english.find(({ name }) => name.toLowerCase().includes(part.toLowerCase()));
    if (preferred) return preferred;
  }
  return english.find(({ name }) => femaleNames.test(name) === female);
}

/** Some voices never say which word they are at. */
const boundaryPatienceMs = 600;

export function prepareUtterance(utterance: SpeechSynthesisUtterance): void {
  const character = AIAvatar.getCharacter();
  if (!AIAvatar.persona(character)) return;
  if (!utterance.voice) {
    const { voice } = framings[character as PersonaName];
    const found = pickVoice(voice, speechSynthesis.getVoices());
    if (found) utterance.voice = found;
    utterance.pitch = voice.pitch;
    // The character's rate multiplies the one asked for: 1.15 with a character's 1.1 gives 1.265.
    // An utterance that brings its own voice skips this block and keeps its pitch and rate.
    utterance.rate = (utterance.rate || 1) * voice.rate;
  }
  moveMouth(utterance);
}

function moveMouth(utterance: SpeechSynthesisUtterance): void {
  let isHeard = false;
  const isCurrent = () => spoken.utterance === utterance;
  utterance.addEventListener('start', () => {
    spoken.utterance = utterance;
    stopMouth();
    setTimeout(() => {
      if (!isHeard && isCurrent()) simulate(utterance, utterance.rate);
    }, boundaryPatienceMs);
  });
  utterance.addEventListener('boundary', ({ name, charIndex }) => {
    // Boundaries also come for sentences, which are passed over, while one without a name is taken
    // for a word.
    if (!isCurrent() || (name && name !== 'word')) return;
    isHeard = true;
    const [word] = utterance.text.slice(charIndex).match(/^\S+/) ?? [];
    if (word) mouthWord(word, utterance.rate);
  });
  for (const end of ['end', 'error'] as const)
    utterance.addEventListener(end, () => {
      // The end of an utterance that was replaced may come late, and must not still the mouth of
      // its successor.
      if (!isCurrent()) return;
      spoken.utterance = null;
      stopMouth();
    });
}
