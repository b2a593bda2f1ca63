// Fields whose content is worked out when they are left: '1,200/12' becomes 100.00. Text that can't be read stays as it is, is
// marked, and stops the save. Amounts have the class 'amount-field', quantities and prices 'figure-field'; see there.
import { centsToDecimal, parseAmount, parseFigure } from '../../common/money.ts';
import { showNotice } from '../notice.ts';
import { figureText, priceText } from './figure-field.ts';

const amounts = 'input.amount-field';
const figures = 'input.figure-field';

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
  const cents = parseAmount(field.value);
  settle(field, cents === null ? '' : write(cents));
}

/**
 * To be asked before a form is saved: true when every amount and figure in it can be read. Otherwise the first that can't
 * takes the focus and the user is told.
 */
export function checkAmounts(form: ParentNode, fields = amounts): boolean {
  const filled = [...form.querySelectorAll<HTMLInputElement>(`${fields}, ${figures}`)].filter(
    (field) => field.value.trim() !== '',
  );
  // Whoever saves with Enter hasn't left the field.
  filled.forEach(workOut);
  const unreadable = filled.filter((field) => (isFigure(field) ? parseFigure : parseAmount)(field.value) === null);
  for (const field of unreadable) markReadable(field, false);
  const [first] = unreadable;
  if (!first) return true;
  first.focus();
  showNotice(`"${first.value.trim()}" can't be read as ${nounOf(first)}. Nothing was saved.`, 'error');
  return false;
}

/** The page-wide listeners; called once, when the page starts. */
export function watchAmountFields(): void {
  document.addEventListener(
    'blur',
    ({ target }) => {
      if (target instanceof HTMLInputElement) workOut(target);
    },
    { capture: true },
  );
  markWhatIsClicked();
}

/** Who clicks into a quantity of 1 and types 6 means 6, not 61 or 16. A second click puts the cursor into the figure. */
function markWhatIsClicked(): void {
  let entered: EventTarget | null = null;
  document.addEventListener('pointerdown', ({ target }) => {
    entered = target === document.activeElement ? null : target;
  });
  document.addEventListener('click', ({ target }) => {
    if (target !== entered || !(target instanceof HTMLInputElement) || !target.matches(`${amounts}, ${figures}`))
      return;
    if (target.selectionStart === target.selectionEnd) target.select();
  });
}

const isFigure = (field: Element) => field.matches(figures);
const nounOf = (field: Element) => (isFigure(field) ? 'a number' : 'an amount');

function workOut(field: HTMLInputElement): void {
  if (field.readOnly) return;
  if (field.matches(amounts)) settleAmountField(field);
  else if (isFigure(field)) settle(field, (field.matches('.price-field') ? priceText : figureText)(field.value));
}

/** Without a text the field is empty, or can't be read. */
function settle(field: HTMLInputElement, text: string): void {
  markReadable(field, text !== '' || field.value.trim() === '');
  if (text === '' || field.value === text) return;
  field.value = text;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

function markReadable(field: HTMLInputElement, isReadable: boolean): void {
  const hint = `This can't be read as ${nounOf(field)}`;
  if (isReadable) field.removeAttribute('aria-invalid');
  else field.setAttribute('aria-invalid', 'true');
  if (!isReadable || field.title === hint) field.title = isReadable ? '' : hint;
}
