// Puts a record's values into the fields of whatever form is open, by the names that both use, and says which of them it could not
// place.
import { addMessageToChat } from '../chat/messages.ts';
import { backingSelect, type Control, fieldsIn, fireInput, labelFor, readOptions } from '../driver/controls.ts';
import { isTickable } from '../driver/reading.ts';

/**
 * A value for which a select has no option, with up to three options that resemble it.
 */
interface Unmatched {
  field: string;
  requested: string;
  suggestions: string[];
}

/**
 * Leaves only the letters a to z and digits, so that spelling and punctuation don't matter: "Pay
 * to:" becomes "payto".
 */
const plain = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '');

/** Answers how many fields it has filled. */
export async function smartFillModal(modal: HTMLElement, prefill: Record<string, unknown>): Promise<number> {
  const unmatched: Unmatched[] = [];
  let filled = 0;
  for (const [key, value] of Object.entries(prefill)) {
    // Lists and nested objects, such as the lines of a document, have no single field to go into.
    // 0, false and empty text do count as values and are filled in.
    if (value === null || value === undefined || typeof value === 'object') continue;
    const field = findMatchingInput(modal, key);
    // A key without a field is passed over in silence. Only a select that lacks the wanted option
    // gets reported.
    if (!field) continue;
    // A form asks whether the record is active where its data say that it is a draft.
    const isNegated = /^(is_)?draft$/i.test(key) && isTickable(field);
    // For a negated field `is_draft: true` goes in as false and so takes the tick away.
    if (await smartFillField(field, isNegated ? !value : value, key, unmatched)) filled += 1;
  }
  reportUnmatchedFields(unmatched);
  return filled;
}

/** The field whose name, id or label is the key, or ends with it: `customer_name`, `customerName`, "Customer name". */
function findMatchingInput(modal: HTMLElement, key: string): Control | undefined {
  // The ending goes on both sides, so `vendor_id` finds a field named `vendor` as well as one
  // named `vendor_id`.
  const wanted = plain(key.replace(/_id$/, ''));
  const named = fieldsIn(modal).map((field) => {
    const { name, id } = backingSelect(field) ?? field;
    return { field, names: [name.replace(/_id$/, ''), id, labelFor(field, modal)].map(plain) };
  });
  // All fields are tried for an exact match before any is tried by its ending. Otherwise the key
  // `name` could land in an earlier "Customer name" although a field called just "name" follows.
  const found =
    named.find(({ names }) => names.includes(wanted)) ??
    named.find(({ names }) => names.some((name) => name !== '' && name.endsWith(wanted)));
  return found?.field;
}

async function smartFillField(field: Control, value: unknown, key: string, unmatched: Unmatched[]): Promise<boolean> {
  const select = backingSelect(field);
  if (select) {
    const options = await readOptions(select);
    const text = String(value).toLowerCase();
    // A prefill may carry the option's value, such as an id, or the text that the user reads. Case
    // counts only for the value.
    const match = options.find((option) => option.value === String(value) || option.text.toLowerCase() === text);
    if (!match) {
      unmatched.push({ field: key, requested: String(value), suggestions: findSimilar(options, text) });
      return false;
    }
    select.value = match.value;
    // Setting a value from code raises no event in the browser, so the form's own listeners have
    // to be told.
    fireInput(select);
    return true;
  }
  // Only true and the text "true" set the tick. Anything else, the number 1 included, clears it.
  if (isTickable(field)) (field as HTMLInputElement).checked = value === true || value === 'true';
  else field.value = String(value);
  fireInput(field);
  return true;
}

function findSimilar(options: readonly { value: string; text: string }[], text: string): string[] {
  // Words of one or two letters would fit almost any option. From "Bank of Oslo" the words "bank"
  // and "oslo" remain, and an option that contains either is suggested.
  const words = text.split(/\s+/).filter((word) => word.length > 2);
  return options
    .filter((option) => option.value && words.some((word) => option.text.toLowerCase().includes(word)))
    .slice(0, 3)
    .map((option) => option.text);
}

/**
 * The order decides where a field name holds two of these words: `vendor_account_id` counts as an
 * account.
 */
const kinds = ['account', 'customer', 'vendor'];

function reportUnmatchedFields(unmatched: readonly Unmatched[]): void {
  if (unmatched.length === 0) return;
  const missing = unmatched.map(({ field, requested, suggestions }) => {
    const similar = suggestions.length > 0 ? `\n  → Similar options: ${suggestions.join(', ')}` : '';
    return `• ${field}: "${requested}" not found${similar}`;
  });
  const offers = kinds.flatMap((kind) => {
    // Each field belongs to the first kind that its name contains, and each kind makes one offer,
    // for the last value that was not found. Two missing vendors thus lead to one line, naming the
    // second.
    const last = unmatched.findLast(({ field }) => kinds.find((each) => field.toLowerCase().includes(each)) === kind);
    return last ? [`• Say "create the ${kind}" and I'll set up "${last.requested}" for you`] : [];
  });
  addMessageToChat(
    'assistant',
    [
      "Some fields couldn't be matched:",
      '',
      ...missing,
      '',
      'What would you like to do?',
      '• Select the correct value manually from the dropdown',
      '• Tell me a different name to search for',
      ...offers,
    ].join('\n'),
  );
}
