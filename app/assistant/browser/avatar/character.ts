// Which character the assistant is in this browser, and what it is doing. Whoever shows either of them follows.
import { announcement } from '../../../frame/browser/announcement.ts';
import { branding } from '../../../frame/browser/branding.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { type Character, characters, type PersonaName } from '../../common/characters.ts';
import { personas } from './personas.ts';

const characterKey = 'aiAvatarCharacter';
/** The computer's voice that the user has picked. It gives way to that of another character. */
export const voiceKey = 'aiVoiceURI';

/** Instead of a character that isn't one. */
const usualCharacter = 'velka';

export type AvatarState = 'idle' | 'listening' | 'thinking' | 'talking';

export const [characterChanged, onCharacterChanged] = announcement();
const [stateChanged, onStateChanged] = announcement();

export { onStateChanged };

const isCharacter = (id: unknown): id is Character => characters.includes(id as Character);
const isPersona = (id: string): id is PersonaName => id in personas;

const stored = readStored(characterKey);
let chosen: Character | null = isCharacter(stored) ? stored : null;
let state: AvatarState = 'idle';

export const getState = (): AvatarState => state;

export const AIAvatar = {
  /** Until somebody chooses, the brand does. */
  getCharacter: (): Character => chosen ?? (/corvanta/i.test(branding().app.name) ? 'wrenlo' : 'velka'),

  setCharacter(id: string): void {
    const before = AIAvatar.getCharacter();
    chosen = isCharacter(id) ? id : usualCharacter;
    writeStored(characterKey, chosen);
    if (chosen !== before) writeStored(voiceKey, null);
    void characterChanged();
  },

  label: (id: string): string => (isPersona(id) ? personas[id].label : id === 'orb' ? 'Orb' : 'No avatar'),

  /** The address of its face; nothing for characters without one. */
  thumb: (id: string): string | undefined => (isPersona(id) ? pictureOf(id, 'portrait') : undefined),

  persona: (id: string) => (isPersona(id) ? personas[id] : undefined),

  setState(next: AvatarState): void {
    if (next === state) return;
    state = next;
    void stateChanged();
  },
};

export const pictureOf = (id: string, kind: 'portrait' | 'blink' | 'talk'): string =>
  `/images/avatars/${id}-${kind}.jpg`;
