// How choices answer what was typed: names that begin with it first, then names in which a word does, then the rest.

/** One choice of a list, whether it stands in a select or in a shared list. */
export interface Choice {
  value: string;
  label: string;
  /** Heading under which the choice stands; empty without one. */
  group: string;
  /** A command of the form, such as adding a new entry. Its value begins with '__'. */
  special: boolean;
  /** Level below the entries at the top, for lists that show parents before what belongs to them. */
  depth?: number;
}

const wordBreak = /[\s\-:(/·]/;

/** The choices that match, best first and otherwise in their own order. Commands always follow. */
export function rankChoices<Kind extends Choice>(choices: readonly Kind[], typed: string): Kind[] {
  const query = typed.trim().toLowerCase();
  const byScore: [Kind[], Kind[], Kind[]] = [[], [], []];
  const commands: Kind[] = [];
  for (const choice of choices) {
    if (choice.special) {
      commands.push(choice);
      continue;
    }
    const score = scoreOf(choice.label.toLowerCase(), query);
    if (score !== null) byScore[score].push(choice);
  }
  return [...byScore[0], ...byScore[1], ...byScore[2], ...commands];
}

function scoreOf(label: string, query: string): 0 | 1 | 2 | null {
  const first = label.indexOf(query);
  if (first <= 0) return first === 0 ? 0 : null;
  return beginsWord(label, query, first, wordBreak) ? 1 : 2;
}

/** Whether one of the query's places in the text, from `first` on, lies directly after a character that ends a word. */
export function beginsWord(text: string, query: string, first: number, breaks: RegExp): boolean {
  for (let at = first; at !== -1; at = text.indexOf(query, at + 1)) {
    if (at === 0 || breaks.test(text[at - 1]!)) return true;
  }
  return false;
}
