// An amount that a fresh line offers: what is missing for a journal entry to balance, what is left of a check to allocate.
// It stays an offer until the user accepts it or begins to type.
import { centsToDecimal } from '../../common/money.ts';

type Line = HTMLTableRowElement;

/** What this needs of a `LineTable`, which asks here whether a line is filled. */
interface Lines {
  readonly container: HTMLElement;
  lineOf(part: Element): Line | null | undefined;
  changed(): void;
}

export interface SuggestionRules {
  /** What an empty line should get, and in which field. */
  find(line: Line): { field: HTMLInputElement; cents: number } | null;
  /** Whether the line has what makes the amount its own: its account is chosen. */
  keeps(line: Line): boolean;
  /** Says at the field what the amount is. */
  hint: string;
  /** The data attribute, as `dataset` names it, and the class by which others know such a field. */
  mark: string;
  className: string;
}

const suggested = new WeakMap<Element, SuggestionRules>();

/** Offers an amount to each line of the table that gets the focus while it is empty. */
export function suggestAmounts(table: Lines, rules: SuggestionRules): void {
  const listen = <Kind extends Event>(type: string, follow: (line: Line, event: Kind) => void) =>
    table.container.addEventListener(
      type,
      (event) => {
        const line = table.lineOf(event.target as Element);
        if (line) follow(line, event as Kind);
      },
      // Before the table adds up what the fields hold.
      { capture: true },
    );
  listen('focusin', (line, { target }) => {
    if (offer(line, rules)) table.changed();
    if (target instanceof HTMLInputElement && isSuggested(target)) target.select();
  });
  listen('input', (_, { target }) => accept(target as HTMLInputElement));
  listen('change', (line) => {
    if (rules.keeps(line)) for (const field of suggestedFields(line)) accept(field);
  });
  listen<FocusEvent>('focusout', (line, { relatedTarget }) => {
    const staysInLine = line.contains(relatedTarget as Node | null);
    if (!staysInLine && !rules.keeps(line) && withdrawSuggestions(line)) table.changed();
  });
}

export function isSuggested(field: Element): boolean {
  return suggested.has(field);
}

/** Takes back what was offered to a line. True when there was something. */
export function withdrawSuggestions(line: Element): boolean {
  const fields = suggestedFields(line);
  for (const field of fields) {
    accept(field);
    field.value = '';
  }
  return fields.length > 0;
}

function offer(line: Line, rules: SuggestionRules): boolean {
  const found = rules.find(line);
  if (!found || found.cents <= 0) return false;
  const { field, cents } = found;
  field.value = centsToDecimal(cents);
  field.dataset[rules.mark] = '1';
  field.classList.add(rules.className);
  field.title = rules.hint;
  suggested.set(field, rules);
  return true;
}

/** The amount is the user's from now on. */
function accept(field: HTMLInputElement): void {
  const rules = suggested.get(field);
  if (!rules) return;
  suggested.delete(field);
  delete field.dataset[rules.mark];
  field.classList.remove(rules.className);
  field.title = '';
}

function suggestedFields(line: Element): HTMLInputElement[] {
  return [...line.querySelectorAll('input')].filter(isSuggested);
}
