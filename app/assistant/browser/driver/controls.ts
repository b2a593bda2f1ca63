// Controls as the model knows them: by a uid that stays with the element, by their label, and by the line that they are in.
import { isLoading, optionsOf } from '../../../frame/browser/inputs/select-options.ts';
import { isSensitiveName } from '../../../frame/common/redaction.ts';
import { isVisible, textOf } from './surroundings.ts';

export type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

let lastUid = 0;

export function assignUid(element: HTMLElement): string {
  if (!element.dataset.uid) {
    lastUid += 1;
    element.dataset.uid = `u${lastUid}`;
  }
  return element.dataset.uid;
}

/** By its uid or its id. A text on the screen is neither. */
export function locate(locator: unknown): HTMLElement | null {
  const name = String(locator ?? '').trim();
  if (!name) return null;
  return document.querySelector<HTMLElement>(`[data-uid="${CSS.escape(name)}"]`) ?? document.getElementById(name);
}

/** The select behind a field in which people search; for a select itself that. */
export function backingSelect(element: Element | null): HTMLSelectElement | null {
  if (element instanceof HTMLSelectElement) return element;
  return (element as { _select?: HTMLSelectElement } | null)?._select ?? null;
}

const hasSearchField = (element: Element) => '_combo' in element;

/** What people fill, without what they keep to themselves. Of a searchable choice it is the field that they see. */
export function fieldsIn(root: Element): Control[] {
  return [...root.querySelectorAll<Control>('input, select, textarea')].filter(
    (field) => isVisible(field) && field.type !== 'hidden' && !hasSearchField(field) && !isSecret(field),
  );
}

/** Passwords and keys, also those that a screen shows once. */
export function isSecret(element: Element): boolean {
  if (element.closest('[data-secret]')) return true;
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return false;
  return element.type === 'password' || [element.name, element.id].some(isSensitiveName);
}

export function labelFor(element: HTMLElement, scope: ParentNode): string {
  const select = backingSelect(element) ?? element;
  const named = select.id ? scope.querySelector(`label[for="${CSS.escape(select.id)}"]`) : null;
  const [name, placeholder] = ['name', 'placeholder'].map((attribute) => select.getAttribute(attribute) ?? '');
  return (
    textOf(named) ||
    ownText(select.closest('label')).slice(0, 60) ||
    element.getAttribute('aria-label') ||
    placeholder ||
    name ||
    select.id ||
    ''
  );
}

/** A label's words. A choice inside it would add all of its options to them. */
function ownText(label: Element | null): string {
  if (!label?.querySelector('select, textarea')) return textOf(label);
  const copy = label.cloneNode(true) as Element;
  for (const control of copy.querySelectorAll('select, textarea')) control.remove();
  return textOf(copy);
}

const rowNames = /^(.*-)?(row|line|item|split)(-.*)?$/;
const mostAncestors = 7;

/** The place of the line that the control is in, from 1. */
export function rowIndexOf(element: Element): number | undefined {
  let row = element.parentElement;
  for (let steps = 0; row && steps < mostAncestors; steps += 1, row = row.parentElement) {
    // A cell may be called after what it holds, such as the account of a line.
    if (row.tagName === 'TD') continue;
    const isRow = row.tagName === 'TR' || [...row.classList].some((name) => rowNames.test(name.toLowerCase()));
    if (!isRow || !row.parentElement) continue;
    const { tagName } = row;
    return [...row.parentElement.children].filter((sibling) => sibling.tagName === tagName).indexOf(row) + 1;
  }
  return undefined;
}

export interface Option {
  value: string;
  text: string;
}

const listPatienceMs = 5000;

/** Everything that can be chosen. Long lists may still be on their way. */
export async function readOptions(select: HTMLSelectElement): Promise<Option[]> {
  select.dispatchEvent(new Event('browse'));
  const deadline = performance.now() + listPatienceMs;
  while (isLoading(select) && performance.now() < deadline) await new Promise((resolve) => setTimeout(resolve, 50));
  const inPage = [...select.options].map(({ value, text }) => ({ value, text: text.trim() }));
  const listed = optionsOf(select).map(({ value, label }) => ({ value, text: label.trim() }));
  const known = new Set(listed.map(({ value }) => value));
  return [...inPage.filter(({ value }) => !known.has(value)), ...listed];
}

/** Lets the screen hear of a value as if somebody had typed or chosen it. */
export function fireInput(element: Element): void {
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
}
