// Who the characters are, in their own words.
import type { PersonaName } from '../../common/characters.ts';

/**
 * Holds the fixed texts of the characters that have a personality. Nothing runs here: character.ts
 * looks an entry up by its id, and the bar and the chat's welcome show the words.
 */
export interface Persona {
  label: string;
  tagline: string;
  /** Who that is, in a few sentences. */
  blurb: string;
  /** Introduces itself in an empty chat. */
  greeting: string;
}

/**
 * The keys do more than name the entries. An id counts as a persona when it is a key here, and the
 * key is part of the address of its pictures, as in velka-portrait.jpg. The orb and 'none' have no
 * entry and so get neither tagline nor greeting.
 */
export const personas: Record<PersonaName, Persona> = {
  wrenlo: {
    label: 'Wrenlo',
    tagline: 'Calm and to the point',
    blurb: 'Wrenlo answers in few words, shows the figure first and explains it when you ask.',
    greeting: "Hi, I'm Wrenlo. Ask me what a figure means, or tell me what to fill in. You decide what gets booked.",
  },
  velka: {
    label: 'Velka',
    tagline: 'Friendly and thorough',
    blurb: 'Velka takes the time to explain, and tells you what to look at before you save.',
    greeting:
      "Hello, I'm Velka. I look things up in your books and prepare checks, bills and invoices for your review.",
  },
  zorelle: {
    label: 'Zorelle',
    tagline: 'Quick and cheerful',
    blurb: 'Zorelle likes short questions and quick answers, and keeps the mood up at the end of the month.',
    greeting: "Hey, I'm Zorelle! Tell me what happened today and we'll get it into the books together.",
  },
  osgood: {
    label: 'Osgood',
    tagline: 'Patient and experienced',
    blurb: 'Osgood explains bookkeeping from the ground up and never minds being asked twice.',
    greeting: "Good day, I'm Osgood. Ask whatever you like about your books. There are no silly questions.",
  },
};
