// What a select offers. Pickers over long lists keep only the chosen option in the page, so whoever needs the whole
// list asks here and not the element.
import type { Choice } from './option-ranking.ts';

type SelectProperty = 'value' | 'selectedIndex';

interface LongList {
  choices(): readonly Choice[];
  /** Whether there is such a record, also one that this field doesn't offer. Left out where everything is offered. */
  knows?(value: string): boolean;
  /** Nothing is known of the list yet. */
  isLoading(): boolean;
}

const longLists = new WeakMap<HTMLSelectElement, LongList>();

/** Everything that can be chosen in the select, in its order; the empty option and disabled ones are left out. */
export function optionsOf(select: HTMLSelectElement): readonly Choice[] {
  return longLists.get(select)?.choices() ?? choicesInPage(select);
}

/** Whether the choices are still on their way, so that nobody can tell what there is. */
export function isLoading(select: HTMLSelectElement): boolean {
  return longLists.get(select)?.isLoading() ?? false;
}

/**
 * Chooses what a record has stored. What is no longer offered keeps its name, and can be chosen again until the select shows
 * another record.
 */
export function chooseStored(select: HTMLSelectElement, stored: unknown, name?: string | null): void {
  select.querySelector('[data-stored]')?.remove();
  const value = String(stored ?? '');
  const list = longLists.get(select);
  const isAmong = (choices: readonly { value: string }[] = []) => choices.some((choice) => choice.value === value);
  const isKnown = isAmong([...select.options]) || (list?.knows ? list.knows(value) : isAmong(list?.choices()));
  if (value !== '' && !isKnown && (name || !list)) {
    const option = new Option(name || value, value);
    option.dataset.stored = '';
    select.add(option);
  }
  select.value = value;
}

/** Lets a select answer for a list that it doesn't hold itself. */
export function offerLongList(select: HTMLSelectElement, list: LongList): void {
  longLists.set(select, list);
}

/** The choices whose options stand in the select. */
export function choicesInPage(select: HTMLSelectElement): Choice[] {
  return [...select.options]
    .filter((option) => option.value !== '' && !option.disabled)
    .map((option) => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement.label : '';
      return {
        value: option.value,
        label: plainLabel(option.text),
        group: group.replace(/─/g, '').trim(),
        special: isCommand(option.value),
      };
    });
}

/** Values that begin with '__' are commands of the form and never stand as its choice. */
export function isCommand(value: string): boolean {
  return value.startsWith('__');
}

/** An option's text without the marks that indent it in a tree and without a type in brackets behind it. */
export function plainLabel(text: string): string {
  return text
    .replace(/[\u00a0└─\s]+/g, ' ')
    .trim()
    .replace(/ \[[^[\]]*\]$/, '');
}

/**
 * Calls `before` with each value that code is about to set on this select, and `after` once it stands. Reading
 * stays as it was, and several parties may follow one select.
 */
export function followSelect(
  select: HTMLSelectElement,
  { before, after }: { before?(value: string): void; after?(): void },
): void {
  const follow = (property: SelectProperty) => {
    const inherited =
      Object.getOwnPropertyDescriptor(select, property) ??
      Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, property)!;
    Object.defineProperty(select, property, {
      configurable: true,
      enumerable: true,
      get: () => inherited.get!.call(select),
      set: (value: unknown) => {
        if (property === 'value') before?.(String(value));
        inherited.set!.call(select, value);
        after?.();
      },
    });
  };
  follow('value');
  follow('selectedIndex');
}
