// How choices answer what was typed: the name that it is first, then names that begin with it, then names in which a
// word does, then the rest.

/** One choice of a list, whether it stands in a select or in a shared list. */
export interface Choice {
  value: string;
  label: string;
  /** Heading under which the choice stands; empty without one. */
  group: string;
  /** A command of the form, such as adding a new entry. Its value begins with '__'. */
  special: boolean;
  /** Another way to name it, by which it is found too: the SKU of an item. */
  code?: string | null;
  /** What the list says beside it: the price of an item. */
  note?: string;
  /** Level below the entries at the top, for lists that show parents before what belongs to them. */
  depth?: number;
}

/** Accounts are offered as '4000 - Sales'. */
const leadingNumber = /^\S+ - /;
const wordBreak = /[\s\-:(/·]/;

/** The choices that match, best first and otherwise in their own order. Commands always follow. */
export function rankChoices<Kind extends Choice>(choices: readonly Kind[], typed: string): Kind[] {
  const query = typed.trim().toLowerCase();
  const byScore: [Kind[], Kind[], Kind[], Kind[]] = [[], [], [], []];
  const commands: Kind[] = [];
  for (const choice of choices) {
    if (choice.special) {
      commands.push(choice);
      continue;
    }
    const score = bestScoreOf(choice, query);
    if (score !== null) byScore[score].push(choice);
  }
  return [...byScore.flat(), ...commands];
}

type Score = 0 | 1 | 2 | 3;

function bestScoreOf({ label, code }: Choice, query: string): Score | null {
  const byLabel = scoreOf(label.toLowerCase(), query);
  const byCode = code ? scoreOf(code.toLowerCase(), query) : null;
  return byLabel === null || (byCode !== null && byCode < byLabel) ? byCode : byLabel;
}

function scoreOf(label: string, query: string): Score | null {
  const name = label.replace(leadingNumber, '');
  // Typed in full, "Sales" is not "Sales Tax", though that may come first.
  if (label === query || name === query) return 0;
  if (label.startsWith(query) || name.startsWith(query)) return 1;
  const first = label.indexOf(query);
  if (first === -1) return null;
  return beginsWord(label, query, first, wordBreak) ? 2 : 3;
}

/** Whether one of the query's places in the text, from `first` on, lies directly after a character that ends a word. */
export function beginsWord(text: string, query: string, first: number, breaks: RegExp): boolean {
  for (let at = first; at !== -1; at = text.indexOf(query, at + 1)) {
    if (at === 0 || breaks.test(text[at - 1]!)) return true;
  }
  return false;
}
