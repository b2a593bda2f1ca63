// Filling fields and choosing options, as if somebody did it by hand.
import { backingSelect, fireInput, locate, readOptions } from './controls.ts';
import { isTickable } from './reading.ts';
import { ignored } from './surroundings.ts';

/**
 * Resolves a locator to an element and sets it, answering with a plain object even when nothing is
 * found, so the model gets an error it can act on. setField hands whatever a select stands behind
 * to selectOption and assigns other fields itself. Both call fireInput after the new value is in
 * place. searchOptions only reads, for choosing a value beforehand.
 */
const mostOptions = 40;
const mostSuggestions = 50;

/** What the assistant's own places hold isn't there for it. */
const find = (locator: unknown): HTMLElement | null => {
  const element = locate(locator);
  return element && !ignored(element) ? element : null;
};

export async function setField(locator: unknown, value: unknown) {
  const found = find(locator);
  if (!found || !('value' in found)) return missing('Field', locator, 'to get current uids');
  const field = found as HTMLInputElement;
  if (backingSelect(field)) return selectOption(locator, value);
  // Other values, "yes" and null included, untick the box.
  if (isTickable(field)) field.checked = value === true || value === 1 || value === 'true' || value === '1';
  else {
    field.dispatchEvent(new FocusEvent('focus'));
    field.value = String(value ?? '');
  }
  fireInput(field);
  field.dispatchEvent(new FocusEvent('blur', { bubbles: true }));
  // Read back from the field, because the browser may refuse the text: a date input given
  // "31/12/2024" holds an empty value afterwards.
  return { ok: true, uid: field.dataset.uid, value: isTickable(field) ? field.checked : field.value };
}

export async function selectOption(locator: unknown, value: unknown) {
  const select = backingSelect(find(locator));
  if (!select) return missing('Select', locator, 'to get current uids');
  const options = await readOptions(select);
  const wanted = String(value ?? '');
  const text = wanted.toLowerCase();
  // Each pass goes through the whole list before a looser one starts. With "Petty Cash" listed
  // before "Cash", the wanted "cash" still gives "Cash", while "pet" gives "Petty Cash".
  const match =
    options.find((option) => option.value === wanted) ??
    options.find((option) => option.text.toLowerCase() === text) ??
    options.find((option) => option.text.toLowerCase().includes(text));
  if (!match)
    return {
      error: `No option matching "${wanted}".`,
      options: options.slice(0, mostSuggestions).map((option) => option.text),
    };
  select.value = match.value;
  fireInput(select);
  return { ok: true, selected: match.text, value: match.value };
}

export async function searchOptions(locator: unknown, query: unknown) {
  const select = backingSelect(find(locator));
  if (!select) return missing('Select', locator, 'for current uids');
  const text = String(query ?? '')
    .trim()
    .toLowerCase();
  const options = (await readOptions(select)).filter((option) => option.text.toLowerCase().includes(text));
  // The count is taken before the cut, so 90 matches show as 90 with 40 listed.
  return { count: options.length, options: options.slice(0, mostOptions) };
}

const missing = (kind: string, locator: unknown, purpose: string) => ({
  error: `${kind} not found: ${locator}. Call read_form ${purpose}.`,
});
