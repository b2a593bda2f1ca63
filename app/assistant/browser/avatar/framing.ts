// How the portraits lie in their frame, and how their characters sound. The regions belong to the pictures: whoever replaces one
// measures them anew.
import type { PersonaName } from '../../common/characters.ts';

/** Centre and half the extent, in per cent of the picture. */
type Region = readonly [x: number, y: number, width: number, height: number];

interface Framing {
  /** How far the face is raised, in pixels of the picture's 1024. */
  lift: number;
  mouth: Region;
  eyes: readonly Region[];
  ring: string;
  /** How much larger than its frame the picture is. */
  zoom: number;
  voice: CharacterVoice;
}

export interface CharacterVoice {
  /** Parts of the names of the computer's voices, the best first. */
  prefer: readonly string[];
  female: boolean;
  pitch: number;
  /** Times the usual rate. */
  rate: number;
}

const face = {
  mouth: [50, 64, 9, 7],
  eyes: [
    [42, 46.5, 6, 5],
    [58, 46.5, 6, 5],
  ],
} as const;

export const framings: Record<PersonaName, Framing> = {
  wrenlo: {
    ...face,
    lift: 0,
    ring: '#5b8fc0',
    zoom: 1.45,
    voice: {
      prefer: ['Andrew', 'Guy', 'Alex', 'David', 'Google UK English Male'],
      female: false,
      pitch: 1,
      rate: 1.03,
    },
  },
  velka: {
    ...face,
    lift: 0,
    ring: '#9a74b5',
    zoom: 1.4,
    voice: { prefer: ['Ava', 'Samantha', 'Aria', 'Zira', 'Google US English'], female: true, pitch: 1.05, rate: 1 },
  },
  zorelle: {
    ...face,
    lift: 0,
    ring: '#d98b45',
    zoom: 1.3,
    voice: {
      prefer: ['Emma', 'Jenny', 'Karen', 'Susan', 'Google UK English Female'],
      female: true,
      pitch: 1.15,
      rate: 1.08,
    },
  },
  osgood: {
    ...face,
    lift: 30,
    ring: '#7d9a76',
    zoom: 1.4,
    voice: {
      prefer: ['Ryan', 'Daniel', 'George', 'Mark', 'Google UK English Male'],
      female: false,
      pitch: 0.9,
      rate: 0.95,
    },
  },
};
