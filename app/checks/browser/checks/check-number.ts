// The number of the check in the form: the next one of the chosen checkbook, unless somebody types another, or the check
// waits to be printed.
import { field } from '../../../frame/browser/form.ts';
import { NumberSuggestion } from './number-suggestion.ts';

const suggestion = new NumberSuggestion({
  numberId: 'checkNumber',
  bankAccountId: () => (field('checkPrintLater').checked ? '' : field('checkBankAccount').value),
});

export const suggestNextCheckNumber = (): Promise<void> => suggestion.update();
export const checkNumberIsKnown = (): Promise<void> => suggestion.known();
export const mayUseCheckNumber = (requestKey: string): Promise<boolean> => suggestion.mayUse(requestKey);

export const typedCheckNumber = (): string | null => suggestion.typed();

/** Puts a stored number into the form, or none. */
export function writeCheckNumber(number: string | null, printsLater: boolean): void {
  suggestion.forget();
  delete field('checkNumber').dataset._stash;
  field('checkNumber').value = number ?? '';
  field('checkPrintLater').checked = printsLater;
  showPrintLater();
}

/** A check that waits to be printed has no number yet. The one that stood there comes back when it doesn't wait after all. */
export function toggleCheckPrintLater(): void {
  const number = field('checkNumber');
  if (field('checkPrintLater').checked) {
    if (number.value.trim()) number.dataset._stash = number.value;
    number.value = '';
  } else if (number.dataset._stash) {
    number.value = number.dataset._stash;
    delete number.dataset._stash;
  } else void suggestNextCheckNumber();
  showPrintLater();
}

function showPrintLater(): void {
  const isLater = field('checkPrintLater').checked;
  const number = field('checkNumber');
  number.disabled = isLater;
  number.placeholder = isLater ? 'Will be assigned at print time' : 'Check #';
}
