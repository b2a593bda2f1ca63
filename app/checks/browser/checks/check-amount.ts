// The amount of a check and its lines, each of which can lead: an amount that was typed is compared with the lines, one that
// was left empty follows them, and with a tax code it is what they cost with tax.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { suggestAmounts } from '../../../frame/browser/inputs/suggested-amount.ts';
import { centsToDecimal, formatMoney, parseAmount, sumPercentages } from '../../../frame/common/money.ts';
import { getTaxCodeById } from '../../../tax/browser/tax-codes.ts';
import { formatTaxRate, type TaxCode } from '../../../tax/common/tax-codes.ts';
import { numberToWords } from '../../common/amount-words.ts';
import type { CheckLines } from './check-lines.ts';

/** What the lines cost, in cents. */
export interface CheckTax {
  taxCodeId: number;
  base: number;
  tax: number;
  total: number;
}

/** What the amount last put into a single line, which follows it as long as nobody types another one there. */
let mirrored = '';

const amountField = () => field('checkAmount');

/** Lets amount and lines follow each other. To be called once the form stands in the page. */
export function watchCheckAmount(lines: CheckLines): void {
  const amount = amountField();
  amount.addEventListener('focus', () => {
    const only = onlyAmount(lines);
    if (only?.value && parseAmount(only.value) === readAmountField(amount)) mirrored = only.value;
  });
  amount.addEventListener('input', () => followTypedAmount(lines));
  // Left empty, it follows the lines again.
  amount.addEventListener('blur', () => lines.changed());
  suggestAmounts(lines, {
    hint: 'Amount still to allocate — type to change',
    mark: 'lgSuggested',
    className: 'lg-suggested',
    keeps: (line) => lines.fieldsOf(line).account.value !== '',
    find(line) {
      const { account, amount: share } = lines.fieldsOf(line);
      if (account.value !== '' || share.value.trim() !== '' || isFromLines() || getCheckActiveTaxCode()) return null;
      return { field: share, cents: (readAmountField(amount) ?? 0) - lines.sumCents() };
    },
  });
}

/** Puts a stored amount into the form, or none. Lines may follow it from here. */
export function resetCheckAmount(cents: number | null = null): void {
  mirrored = '';
  writeAmount(cents, false);
  amountField().readOnly = false;
}

/** The code chosen on the check; the lines are without tax then. */
export function getCheckActiveTaxCode(): TaxCode | null {
  return getTaxCodeById(field('checkTaxCode').value);
}

export function readCheckTax(lines: CheckLines): CheckTax | null {
  const code = getCheckActiveTaxCode();
  if (!code) return null;
  const base = lines.sumCents();
  const tax = sumPercentages([{ cents: base, percent: code.total_rate }]);
  return { taxCodeId: code.id, base, tax, total: base + tax };
}

/** Brings everything in step with the lines. */
export function followCheckLines(lines: CheckLines): void {
  const code = getCheckActiveTaxCode();
  const tax = readCheckTax(lines);
  const sum = lines.sumCents();
  const amount = amountField();
  if (tax) writeAmount(tax.total, true);
  else if (isFromLines() || (amount.value.trim() === '' && document.activeElement !== amount))
    writeAmount(sum > 0 ? sum : null, sum > 0);
  const summary = document.getElementById('checkTaxSummary')!;
  summary.textContent =
    tax && code
      ? `Base $${centsToDecimal(tax.base)} + ${code.code} ${formatTaxRate(code.total_rate)}% $${centsToDecimal(tax.tax)} = $${centsToDecimal(tax.total)}`
      : '';
  showMatch(sum, tax ? null : (readAmountField(amount) ?? 0));
}

/** Another code, or none: without one the amount can be typed again. */
export function onCheckTaxCodeChange(lines: CheckLines): void {
  const isTaxed = getCheckActiveTaxCode() !== null;
  document.getElementById('checkTaxHint')!.classList.toggle('hidden', !isTaxed);
  amountField().readOnly = isTaxed;
  if (!isTaxed) markFromLines(false);
  followCheckLines(lines);
}

function showCheckWords(): void {
  document.getElementById('checkAmountWords')!.textContent = numberToWords((readAmountField(amountField()) ?? 0) / 100);
}

function followTypedAmount(lines: CheckLines): void {
  const amount = amountField();
  if (isFromLines() && amount.value.trim() !== amount.dataset.autofillValue) markFromLines(false);
  showCheckWords();
  const cents = readAmountField(amount) ?? 0;
  const text = cents > 0 ? centsToDecimal(cents) : '';
  const only = onlyAmount(lines);
  const follows = only && (!parseAmount(only.value) || only.value.trim() === mirrored);
  if (follows) only.value = text;
  mirrored = text;
  lines.changed();
}

function onlyAmount(lines: CheckLines): HTMLInputElement | null {
  const [line, another] = lines.lines();
  return line && !another ? lines.fieldsOf(line).amount : null;
}

function writeAmount(cents: number | null, isFromItsLines: boolean): void {
  writeAmountField(amountField(), cents);
  markFromLines(isFromItsLines);
  showCheckWords();
}

/** Other screens read these marks. */
function markFromLines(isFromItsLines: boolean): void {
  const amount = amountField();
  amount.dataset.autofilledFromSplits = isFromItsLines ? 'true' : '';
  amount.dataset.autofillValue = isFromItsLines ? amount.value : '';
}

function isFromLines(): boolean {
  return amountField().dataset.autofilledFromSplits === 'true';
}

/** Whether the lines account for the amount; null where it follows from them. */
function showMatch(sumCents: number, amountCents: number | null): void {
  document.getElementById('checkSplitTotal')!.textContent = formatMoney(sumCents);
  const left = (amountCents ?? sumCents) - sumCents;
  const text = left > 0 ? `${formatMoney(left)} left to allocate` : `${formatMoney(-left)} more than the check`;
  draw(document.getElementById('checkSplitStatus')!, left === 0 ? '' : html`<span class="text-danger">${text}</span>`);
}
