// Tax in the register: in the row for a new entry of accounts that money passes through, once the company has tax codes, a
// suggestion that the user may overwrite. The codes and their arithmetic belong to the tax screens.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { centsToDecimal, centsToNumber, formatMoney, parseAmount, toCents } from '../../../frame/common/money.ts';
import { registerTaxCodes, type TaxComponent, type TaxSplit } from '../places.ts';
import type { Share } from './register-posting.ts';
import { register } from './register-state.ts';
import { registerTable } from './register-table.ts';

type Row = HTMLTableRowElement;

const REGISTER_TAX_ACCOUNT_TYPES = ['Bank', 'Credit Card', 'Line of Credit'];

let isLoadingCodes = false;

/** Shows the fields for tax where they have a use. Codes that nobody has read yet are read once. */
export function applyRegisterTaxColumnVisibility(mayLoad = true): void {
  const suits = REGISTER_TAX_ACCOUNT_TYPES.includes(register.account?.account_type ?? '');
  const hasCodes = activeTaxCodes().length > 0;
  registerTable().classList.toggle('register-no-tax', !suits || !hasCodes);
  const codes = registerTaxCodes.content;
  if (!suits || hasCodes || !mayLoad || !codes || isLoadingCodes) return;
  isLoadingCodes = true;
  codes
    .load()
    .then(() => applyRegisterTaxColumnVisibility(false))
    .catch((error) => console.error('Tax codes:', error))
    .finally(() => (isLoadingCodes = false));
}

export function taxFields(): TemplateResult {
  return html`<div class="register-tax">
    <div class="register-tax-preview register-hint"></div>
    <select class="excel-edit-select register-tax-code" aria-label="Tax code"><option value="">No tax</option></select>
    <label title="The amount includes the tax"><input type="checkbox" class="register-tax-inclusive" checked> incl.</label>
    <input type="text" inputmode="decimal" class="excel-edit-input register-tax-amount" aria-label="Tax" placeholder="0.00">
  </div>`;
}

/** Lets the row suggest its tax. A figure typed by hand stays until it is emptied or another code is chosen. */
export function wireRegisterTax(row: Row): void {
  const code = row.querySelector<HTMLSelectElement>('.register-tax-code');
  if (!code) return;
  const tax = taxField(row);
  const offerCodes = () => {
    const { value } = code;
    const options = registerTaxCodes.content?.options(value);
    if (options) draw(code, options);
    code.value = value;
  };
  offerCodes();
  if (activeTaxCodes().length === 0) void registerTaxCodes.content?.load().then(offerCodes, () => {});
  const follow = ({ target }: Event) => {
    if (target === tax) tax.dataset.userEdited = tax.value.trim() === '' ? '' : '1';
    else if ((target as Element).matches('.register-tax-code, .register-tax-inclusive')) tax.dataset.userEdited = '';
    if (!tax.dataset.userEdited) suggestTax(row);
    showPreview(row);
  };
  row.addEventListener('input', follow);
  // Code that chooses for the user tells only this.
  row.addEventListener('change', follow);
}

export const hasTax = (row: Row): boolean => taxCents(row) !== 0;

/** The cents of tax that come on top of the amount in the row; 0 when it includes them. */
export function addedTax(row: Row): number {
  return isInclusive(row) ? 0 : taxCents(row);
}

/** The part of the row's amount that is no tax. */
export function netOfTax(row: Row): number {
  return amountCents(row) - (isInclusive(row) ? taxCents(row) : 0);
}

/**
 * The shares of an entry with those of its tax. What can't be claimed back of a purchase is a part of its cost. Null when
 * the tax has no account to go to: the user is told.
 */
export function withTax(row: Row, shares: readonly Share[], cents: number): Share[] | null {
  const total = taxCents(row);
  if (total === 0) return [...shares];
  const components = splitByCode(row)?.components ?? [];
  if (components.length === 0) return complainAbout(taxField(row), 'Choose the code of this tax') || null;
  const isSale = cents > 0;
  const taxes = divideTax(total, components).map((amount, index) => {
    const { name, rate, recoverable, ...component } = components[index]!;
    return {
      accountId: isSale ? component.liability_account_id : recoverable ? component.itc_account_id : null,
      cents: isSale ? amount : -amount,
      memo: isSale ? `Sales tax - ${name} ${rate}%` : `${name} ${rate}% paid (ITC)`,
    };
  });
  const claimed = taxes.filter((share): share is Share => share.accountId !== null && share.cents !== 0);
  const unclaimed = taxes.filter(({ accountId }) => accountId === null).reduce((sum, share) => sum + share.cents, 0);
  if (isSale && unclaimed !== 0)
    return complainAbout(taxField(row), 'This tax code lacks the account to post to') || null;
  const largest = shares.reduce((a, b) => (Math.abs(b.cents) > Math.abs(a.cents) ? b : a));
  return [
    ...shares.map((share) => (share === largest ? { ...share, cents: share.cents + unclaimed } : share)),
    ...claimed,
  ];
}

/** A figure typed by hand is shared out as the code's own would be. */
function divideTax(totalCents: number, components: readonly TaxComponent[]): number[] {
  const amounts = components.map(({ amount }) => toCents(amount) ?? 0);
  const suggested = amounts.reduce((sum, cents) => sum + cents, 0);
  const shares = amounts.map((cents) => Math.round((cents * totalCents) / suggested));
  shares[shares.length - 1]! += totalCents - shares.reduce((sum, cents) => sum + cents, 0);
  return shares;
}

function suggestTax(row: Row): void {
  const split = splitByCode(row);
  taxField(row).value = split ? centsToDecimal(toCents(split.totalTax) ?? 0) : '';
}

function showPreview(row: Row): void {
  const place = row.querySelector<HTMLElement>('.register-tax-preview')!;
  const tax = taxCents(row);
  const net = netOfTax(row);
  const isShown = amountCents(row) !== 0 && (tax !== 0 || codeOf(row) !== '');
  place.textContent = isShown ? `net ${formatMoney(net)} + tax ${formatMoney(tax)} = ${formatMoney(net + tax)}` : '';
  place.classList.toggle('typed', taxField(row).dataset.userEdited === '1');
}

function splitByCode(row: Row): TaxSplit | null {
  const code = codeOf(row);
  if (code === '') return null;
  return registerTaxCodes.content?.split(centsToNumber(amountCents(row)), code, isInclusive(row)) ?? null;
}

function activeTaxCodes(): readonly unknown[] {
  return registerTaxCodes.content?.active() ?? [];
}

function amountCents(row: Row): number {
  const amounts = row.querySelectorAll<HTMLInputElement>('.register-debit, .register-credit');
  return [...amounts].reduce((sum, field) => sum + (parseAmount(field.value) ?? 0), 0);
}

/** Rows that edit an entry have no tax fields. */
function taxCents(row: Row): number {
  return parseAmount(taxField(row)?.value ?? '') ?? 0;
}

function codeOf(row: Row): string {
  return row.querySelector<HTMLSelectElement>('.register-tax-code')!.value;
}

function isInclusive(row: Row): boolean {
  return row.querySelector<HTMLInputElement>('.register-tax-inclusive')?.checked ?? true;
}

function taxField(row: Row): HTMLInputElement {
  return row.querySelector<HTMLInputElement>('.register-tax-amount')!;
}
