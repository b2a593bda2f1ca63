// Amount fields of the journal, the registers and the check form: leaving one works out a sum such as '1000+500' and
// tells whoever follows the field, also when its amount was put there by the page.
import { settleAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { centsToNumber } from '../../../frame/common/money.ts';

const selector = [
  '.journal-debit',
  '.journal-credit',
  '.register-debit',
  '.register-credit',
  '.excel-edit-payment',
  '.excel-edit-deposit',
  '#checkAmount',
].join(', ');

document.addEventListener(
  'blur',
  ({ target }) => {
    if (target instanceof HTMLInputElement && target.matches(selector)) evaluateAmountField(target);
  },
  { capture: true },
);

/** A plain number keeps the decimals that were typed; what can't be read stays as it is. */
export function evaluateAmountField(field: HTMLInputElement): void {
  const typed = field.value;
  if (typed.trim() === '') return;
  const compact = typed.replace(/[,$\s]/g, '');
  const isPlain = /^-?[\d.]+$/.test(compact);
  settleAmountField(field, (cents) => {
    if (isPlain) return compact;
    return cents < 0 ? typed : String(centsToNumber(cents));
  });
  if (field.value !== typed) return;
  // Nobody edited anything: closing the form has no reason to ask.
  field.dataset.unguarded = '';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  delete field.dataset.unguarded;
}
