// Fields for amounts, marked by the class 'amount-field'. Leaving one works out what was typed ('1,200/12' becomes
// 100.00); text that can't be read stays as it is, is marked, and stops the save.
import { centsToDecimal, parseAmount } from '../../common/money.ts';
import { showNotice } from '../notice.ts';

const selector = 'input.amount-field';
const unreadableHint = "This can't be read as an amount";

/** The amount in whole cents; null when the field is empty or can't be read. `checkAmounts` tells the two apart. */
export function readAmountField(field: HTMLInputElement): number | null {
  return parseAmount(field.value);
}

/** Puts an amount into the field; null empties it. */
export function writeAmountField(field: HTMLInputElement, cents: number | null): void {
  field.value = cents === null ? '' : centsToDecimal(cents);
  markReadable(field, true);
}

/**
 * Puts the result of what was typed into the field, in the form that `write` gives it, and lets listeners follow.
 * Unreadable text is marked and stays.
 */
export function settleAmountField(field: HTMLInputElement, write: (cents: number) => string = centsToDecimal): void {
  if (field.value.trim() === '') {
    markReadable(field, true);
    return;
  }
  const cents = parseAmount(field.value);
  markReadable(field, cents !== null);
  if (cents === null || field.value === write(cents)) return;
  field.value = write(cents);
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/**
 * To be asked before a form is saved: true when every amount in it can be read. Otherwise the first that can't
 * takes the focus and the user is told.
 */
export function checkAmounts(form: ParentNode, fields = selector): boolean {
  const unreadable = [...form.querySelectorAll<HTMLInputElement>(fields)].filter(
    (field) => field.value.trim() !== '' && parseAmount(field.value) === null,
  );
  for (const field of unreadable) markReadable(field, false);
  const [first] = unreadable;
  if (!first) return true;
  first.focus();
  showNotice(`"${first.value.trim()}" can't be read as an amount. Nothing was saved.`, 'error');
  return false;
}

/** The page-wide listener; called once, when the page starts. */
export function watchAmountFields(): void {
  document.addEventListener(
    'blur',
    ({ target }) => {
      if (target instanceof HTMLInputElement && target.matches(selector) && !target.readOnly) settleAmountField(target);
    },
    { capture: true },
  );
}

function markReadable(field: HTMLInputElement, isReadable: boolean): void {
  if (isReadable) field.removeAttribute('aria-invalid');
  else field.setAttribute('aria-invalid', 'true');
  if (!isReadable || field.title === unreadableHint) field.title = isReadable ? '' : unreadableHint;
}
