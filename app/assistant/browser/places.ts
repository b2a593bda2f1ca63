// What the chat shows where it is there: a face for the assistant, and its voice.
import type { Content } from '../../frame/browser/draw.ts';
import { placeFor } from '../../frame/browser/places.ts';

export interface Persona {
  tagline: string;
  /** Who that is, in a few sentences. */
  blurb: string;
  /** Introduces itself in an empty chat. */
  greeting: string;
}

export type AvatarState = 'idle' | 'listening' | 'thinking' | 'talking';

export const avatar = placeFor<{
  characters: readonly string[];
  getCharacter(): string;
  setCharacter(id: string): void;
  label(id: string): string;
  /** The address of its face; nothing for characters without one. */
  thumb(id: string): string | undefined;
  persona(id: string): Persona | undefined;
  setState(state: AvatarState): void;
}>();

export const voice = placeFor<{
  /** Reads an answer aloud, while the user wants that. */
  speak(text: string): void;
  /** Beside the field in which people write, and in the head of the chat. */
  entryControls: Content;
  headControls: Content;
  /** Brings the controls up to date. */
  refresh(): void;
}>();
