// Who the assistant can be. The server lets only their voices speak.

/** In the order in which they are offered. */
export const characters = ['wrenlo', 'velka', 'zorelle', 'osgood', 'orb', 'none'] as const;
export type Character = (typeof characters)[number];

export type PersonaName = Exclude<Character, 'orb' | 'none'>;

/** Voices of the speech service. */
export const cloudVoices: Record<PersonaName, string> = {
  wrenlo: 'en-US-AndrewNeural',
  velka: 'en-US-AvaNeural',
  zorelle: 'en-US-EmmaNeural',
  osgood: 'en-GB-RyanNeural',
};
