// A new entry whose other side goes to several accounts: lines of their own below the row, and what is left to allocate.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { formatMoney, parseAmount } from '../../../frame/common/money.ts';
import { rowButton } from './register-buttons.ts';
import { attachAccountPicker, type NamedAccount, readAccount } from './register-pickers.ts';
import type { Share } from './register-posting.ts';
import { netOfTax } from './register-tax.ts';

type Row = HTMLTableRowElement;

interface SplitStart {
  memo?: string;
  amount?: string;
  account?: NamedAccount;
}

export const splitHint = 'Split this across several accounts, without leaving the register';

let lastGroup = 0;

/** Splits the row that the button stands in, or goes back to one account. */
export function toggleRegisterSplit(button: Element): void {
  const entryRow = button.closest<Row>('tr')!;
  const isOn = !entryRow.dataset.splitGroup;
  setRegisterSplitMode(entryRow, isOn);
  if (!isOn) return;
  const first = addRegisterSplitLine(entryRow);
  addRegisterSplitLine(entryRow);
  amountOf(first).focus();
}

export function setRegisterSplitMode(entryRow: Row, isOn: boolean): void {
  if (isOn) {
    lastGroup = Math.max(Date.now(), lastGroup + 1);
    entryRow.dataset.splitGroup ??= `sp${lastGroup}`;
  } else {
    for (const line of registerSplitRows(entryRow)) line.remove();
    delete entryRow.dataset.splitGroup;
  }
  const account = entryRow.querySelector<HTMLInputElement>('.account-select')!;
  account.disabled = isOn;
  account.title = isOn ? 'Split across the lines below' : '';
  const button = entryRow.querySelector<HTMLButtonElement>('.register-split-btn')!;
  button.setAttribute('aria-pressed', String(isOn));
  button.title = isOn ? 'Stop splitting' : splitHint;
  updateRegisterSplitRemaining(entryRow);
}

/** Adds a line below the last one of the row. */
export function addRegisterSplitLine(entryRow: Row, start: SplitStart = {}): Row {
  const line = drawInto<Row>(document.createElement('tbody'), lineTemplate(entryRow.dataset.splitGroup!, start));
  const account = line.querySelector<HTMLInputElement>('.register-split-account')!;
  attachAccountPicker(account, start.account);
  amountOf(line).addEventListener('input', () => {
    // One empty line waits, as in every grid of lines.
    if (registerSplitRows(entryRow).at(-1) === line) addRegisterSplitLine(entryRow);
    updateRegisterSplitRemaining(entryRow);
  });
  (registerSplitRows(entryRow).at(-1) ?? entryRow).after(line);
  updateRegisterSplitRemaining(entryRow);
  return line;
}

/** Without its last line the row goes back to one account. */
export function removeRegisterSplitLine(button: Element): void {
  const line = button.closest<Row>('tr')!;
  const entryRow = splitEntryRow(line);
  line.remove();
  if (!entryRow) return;
  if (registerSplitRows(entryRow).length === 0) setRegisterSplitMode(entryRow, false);
  else updateRegisterSplitRemaining(entryRow);
}

/** The lines of a split row, from top to bottom. */
export function registerSplitRows(entryRow: Row): Row[] {
  const group = entryRow.dataset.splitGroup;
  if (!group || !entryRow.parentElement) return [];
  return [...entryRow.parentElement.querySelectorAll<Row>(`.register-split-row[data-split-group="${group}"]`)];
}

/** The row that a split line belongs to. */
export function splitEntryRow(line: Row): Row | null {
  return line.parentElement!.querySelector(`.register-entry-row[data-split-group="${line.dataset.splitGroup}"]`);
}

/** The cents that the split lines must add up to. */
function registerSplitNet(entryRow: Row): number {
  return netOfTax(entryRow);
}

export function updateRegisterSplitRemaining(entryRow: Row): void {
  const place = entryRow.querySelector<HTMLElement>('.register-split-remaining')!;
  place.hidden = registerSplitRows(entryRow).length === 0;
  const left = remainingCents(entryRow);
  place.classList.toggle('allocated', left === 0);
  if (left === 0) place.textContent = 'fully allocated';
  else place.textContent = `${formatMoney(Math.abs(left))} ${left > 0 ? 'left' : 'over'}`;
}

/**
 * The shares of a split row, with the sign of `cents`. Null when one of them is incomplete, or when they don't add up: the
 * user is told at the field.
 */
export function readShares(entryRow: Row, cents: number): Share[] | null {
  const lines = registerSplitRows(entryRow);
  const shares: Share[] = [];
  for (const line of lines) {
    const share = readShare(line, Math.sign(cents));
    if (share === null) return null;
    if (share) shares.push(share);
  }
  if (remainingCents(entryRow) === 0) return shares;
  const left = entryRow.querySelector('.register-split-remaining')!.textContent;
  const open = lines.find((line) => amountOf(line).value.trim() === '') ?? lines.at(-1)!;
  return complainAbout(amountOf(open), `The parts don't add up to the amount: ${left}`) || null;
}

/** Undefined for the line that waits to be filled. */
function readShare(line: Row, sign: number): Share | null | undefined {
  const account = line.querySelector<HTMLInputElement>('.register-split-account')!;
  const memo = line.querySelector<HTMLInputElement>('.register-split-memo')!.value.trim();
  const amount = amountOf(line);
  const typed = amount.value.trim();
  if (typed === '' && account.value.trim() === '' && memo === '') return undefined;
  const cents = parseAmount(typed);
  if (cents === null)
    return complainAbout(amount, typed === '' ? 'Enter the amount' : "This can't be read as an amount") || null;
  const accountId = readAccount(account);
  if (accountId === null) return complainAbout(account, 'Choose the account for this amount') || null;
  return { accountId, cents: sign * cents, memo };
}

function remainingCents(entryRow: Row): number {
  const allocated = registerSplitRows(entryRow).reduce(
    (sum, line) => sum + (parseAmount(amountOf(line).value) ?? 0),
    0,
  );
  return registerSplitNet(entryRow) - allocated;
}

function amountOf(line: Row): HTMLInputElement {
  return line.querySelector<HTMLInputElement>('.register-split-amount')!;
}

function lineTemplate(group: string, { memo = '', amount = '' }: SplitStart) {
  return html`<tr class="register-split-row" data-split-group=${group}>
    <td colspan="5"><input type="text" class="excel-edit-input register-split-memo" aria-label="Memo of this part"
      placeholder="What was this part for?" .value=${memo}></td>
    <td><input type="text" inputmode="decimal" class="excel-edit-input amount-field register-split-amount"
      aria-label="Amount of this part" placeholder="0.00" .value=${amount}></td>
    <td></td>
    <td><input type="text" class="excel-edit-input register-split-account" aria-label="Account of this part"
      placeholder="Select Account..."><div></div></td>
    <td></td>
    <td></td>
    <td class="cell-actions">${rowButton('remove-split', 'Remove this split line')}</td>
  </tr>`;
}
