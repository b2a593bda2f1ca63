// The number of the check in the form: the next one of the chosen checkbook, unless somebody types another, or the check
// waits to be printed.
import { field } from '../../../frame/browser/form.ts';
import { request } from '../../../frame/browser/request.ts';
import type { NextCheckNumber } from '../../common/check-numbers.ts';

/** What stands in the field and nobody typed. */
let suggested = '';

/** Puts a stored number into the form, or none. */
export function writeCheckNumber(number: string | null, printsLater: boolean): void {
  suggested = '';
  delete field('checkNumber').dataset._stash;
  field('checkNumber').value = number ?? '';
  field('checkPrintLater').checked = printsLater;
  showPrintLater();
}

/** Never fails: a number can be typed by hand. */
export async function suggestNextCheckNumber(): Promise<void> {
  const number = field('checkNumber');
  const bankAccountId = field('checkBankAccount').value;
  // It belongs to the checkbook that was chosen before.
  if (number.value === suggested) number.value = '';
  const isWanted = () => number.value.trim() === '' && !field('checkPrintLater').checked;
  if (!bankAccountId || !isWanted()) return;
  try {
    const path = `/api/checks/next-number?bankAccountId=${bankAccountId}`;
    const { nextNumber } = await request<NextCheckNumber>('GET', path);
    if (!isWanted() || field('checkBankAccount').value !== bankAccountId) return;
    suggested = nextNumber ?? '';
    number.value = suggested;
  } catch (error) {
    console.warn('No check number could be suggested:', error);
  }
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
