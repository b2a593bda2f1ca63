// What the model reads of a screen: the fields of a form, or the rows of whatever it lists.

import { optionsOf } from '../../../frame/browser/inputs/select-options.ts';
import { drawAllRows } from '../../../frame/browser/records/all-rows.ts';
import { assignUid, backingSelect, type Control, fieldsIn, isSecret, labelFor, rowIndexOf } from './controls.ts';
import { isVisible, mayTouch, screenRoot, textOf, titleOf } from './surroundings.ts';

/**
 * Turns the current screen into plain data, with a uid on whatever can be operated later. readForm
 * describes the fields, buttons and links under the root that screenRoot picks; readScreen
 * collects rows from tables and repeated elements and hands them out in pages. Both take the root
 * afresh at each call and keep nothing between calls, so an offset counts in the rows as they
 * stand at that moment. Without a root, both answer with the same error object.
 */
const noScreen = { error: 'No open screen found. Open one first (open_view).' };
const optionSample = 8;

export interface FormField {
  uid: string;
  label: string;
  cls: string;
  name: string;
  id: string;
  type: string;
  row?: number;
  value: string | boolean;
  options?: string[];
  /**
   * Length of the whole list, while options holds at most the first eight labels. A larger number
   * here tells the reader that there is more to search.
   */
  option_count?: number;
}

export interface FormSnapshot {
  kind: 'modal' | 'view';
  title: string;
  modal_id: string;
  fields: FormField[];
  buttons: Clickable[];
  clickables: Clickable[];
}

interface Clickable {
  uid: string;
  text: string;
}

const kindOf = (root: Element) => (root.classList.contains('modal') ? 'modal' : 'view');

export function readForm(modalId?: unknown): FormSnapshot | { error: string } {
  const root = screenRoot(modalId);
  if (!root) return noScreen;
  const clickable = (selector: string) =>
    [...root.querySelectorAll<HTMLElement>(selector)].filter(mayTouch).flatMap((element) => {
      // An element without any caption is left out and gets no uid here, since the model would
      // have nothing to choose it by.
      const text = captionOf(element);
      return text ? [{ uid: assignUid(element), text: text.slice(0, 80) }] : [];
    });
  return {
    kind: kindOf(root),
    title: titleOf(root),
    modal_id: root.id,
    fields: fieldsIn(root).map((field) => describeField(field, root)),
    buttons: clickable('button, input[type="button"], input[type="submit"]'),
    clickables: clickable('a, [role="button"]:not(button)'),
  };
}

/** What a control says of itself: an icon has only its title. */
export function captionOf(element: HTMLElement): string {
  return textOf(element) || (element as HTMLInputElement).value || element.title || element.ariaLabel || '';
}

function describeField(field: Control, root: HTMLElement): FormField {
  // Where a select stands behind the field, class, name, id and value come from the select, but
  // uid and label from the field itself. The value is then the text of the chosen option, not its
  // value attribute.
  const select = backingSelect(field);
  const options = select ? optionsOf(select) : null;
  return {
    uid: assignUid(field),
    label: labelFor(field, root),
    cls: (select ?? field).className,
    name: (select ?? field).name,
    id: (select ?? field).id,
    type: select ? 'select' : field.type,
    row: rowIndexOf(field),
    value: isTickable(field)
      ? (field as HTMLInputElement).checked
      : select
        ? (select.selectedOptions[0]?.text ?? '').trim()
        : field.value,
    ...(options && {
      options: options.slice(0, optionSample).map(({ label }) => label),
      option_count: options.length,
    }),
  };
}

export const isTickable = (field: Element): boolean =>
  field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio');

const mostRows = 5000;
const pageSize = 120;
const mostControls = 4;

export async function readScreen(modalId?: unknown, offset?: unknown) {
  const root = screenRoot(modalId);
  if (!root) return noScreen;
  // Has to be awaited before findRows, which sees only the rows that stand in the document.
  await drawAllRows();
  const rows = findRows(root);
  // With 5200 rows, collected is 5000. Offset 4920 then gives rows 4920 to 4999, 80 of them:
  // has_more is false, since 4920 + 80 reaches 5000, and capped is true.
  const collected = Math.min(rows.length, mostRows);
  // Text without a leading number and negative numbers become 0. An offset past the end gives an
  // empty page and no has_more.
  const start = Math.max(Number.parseInt(String(offset ?? 0), 10) || 0, 0);
  const page = rows.slice(start, Math.min(start + pageSize, collected));
  const hasMore = start + page.length < collected;
  const isCapped = rows.length > collected;
  const notes = [
    hasMore && `More captured rows — call read_screen again with offset=${start + page.length}.`,
    isCapped &&
      `Only ${collected} of ${rows.length} rows could be read (cap ${mostRows}); narrow the view (e.g. a date filter) to read the rest.`,
  ].filter(Boolean);
  return {
    kind: kindOf(root),
    screen: textOf(root.querySelector('.modal-title')).slice(0, 80) || root.id || undefined,
    total: rows.length,
    collected,
    offset: start,
    returned: page.length,
    has_more: hasMore,
    capped: isCapped,
    rows: page.map(describeRow),
    note: notes.join(' ') || undefined,
  };
}

/** Those of tables first, then cards and lists that are drawn from data. */
function findRows(root: HTMLElement): HTMLElement[] {
  const tables = [...root.querySelectorAll('table')].filter(isVisible);
  // A set, because the rows of a table within a table are found twice, once from each.
  const ofTables = new Set(tables.flatMap((table) => [...table.querySelectorAll('tr')]));
  const isRepeating = findRepeating();
  const others = [...root.querySelectorAll<HTMLElement>('div, li')].filter(
    (element) => isRepeating(element) && !element.closest('table'),
  );
  return [...ofTables, ...others].filter((row) => row.textContent!.trim() !== '' && isVisible(row));
}

/** The mark of a list is that siblings share their first class. They are counted once for each parent. */
function findRepeating(): (element: Element) => boolean {
  // Kept for one call of findRepeating, so siblings are counted once per parent and the next
  // reading starts with fresh counts.
  const counts = new Map<Element, Map<string, number>>();
  const countFor = (parent: Element) => {
    const known = counts.get(parent);
    if (known) return known;
    const count = new Map<string, number>();
    for (const { classList } of parent.children) {
      const [name] = classList;
      if (name) count.set(name, (count.get(name) ?? 0) + 1);
    }
    counts.set(parent, count);
    return count;
  };
  // Children with the classes "card", "card paid" and "header" count as card 2 and header 1, so
  // the first two are rows and the third isn't. The element is among its parent's children, so its
  // name has a count.
  return ({ classList: [name], parentElement: parent }) =>
    name !== undefined && parent !== null && countFor(parent).get(name)! > 1;
}

const controlSelector = 'input, select, textarea, button, [role="button"]';
/**
 * A number needs a currency sign or exactly two decimals to be an amount. "Invoice 1042 $1,250
 * (35.50)" gives "$1,250" and "(35.50)", not 1042. Minus signs and brackets stay, as they carry
 * the sign.
 */
const amountPattern = /[-−(]?[$€£]\s?[\d,]+(?:\.\d+)?\)?|[-−(]?\b\d[\d,]*\.\d{2}\b\)?/g;

function describeRow(row: HTMLElement) {
  const text = rowText(row);
  const controls = [...row.querySelectorAll<HTMLInputElement>(controlSelector)].filter(
    (control) => isVisible(control) && !isSecret(control),
  );
  const described = controls.map((control) => ({
    uid: assignUid(control),
    tag: control.tagName.toLowerCase(),
    type: control.type || undefined,
    ...(isTickable(control) && { checked: control.checked }),
  }));
  // match answers null when nothing fits, and the key is then left out of the row.
  const amounts = text.match(amountPattern) ?? [];
  return {
    text,
    ...(amounts.length > 0 && { amounts }),
    ...(described.length > 0 && { controls: described.slice(0, mostControls) }),
  };
}

/**
 * Tags that get a space on both sides. Without it the cells "Rent" and "500" would be read as
 * "Rent500".
 */
const apart = new Set(['TD', 'TH', 'P', 'DIV', 'LI', 'BUTTON', 'BR', 'LABEL', 'DD', 'DT']);

/** As it stands on screen, cell by cell, without what somebody else keeps secret. */
function rowText(row: HTMLElement): string {
  const read = (node: Node): string => {
    if (node instanceof Text) return node.data;
    // A select is skipped because its text would be that of all its options, not of the chosen
    // one. Skipping a node skips everything within it.
    if (!(node instanceof HTMLElement) || node.matches('[data-secret], select') || !isVisible(node)) return '';
    const text = [...node.childNodes].map(read).join('');
    return apart.has(node.tagName) ? ` ${text} ` : text;
  };
  return [...row.childNodes].map(read).join('').replace(/\s+/g, ' ').trim();
}
