// The row of a register that is typed in: a new entry, or a line that is edited in its place. The markup, and what the
// fields hold.
import { drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { readParty, writeParty } from '../../../frame/browser/inputs/party-field.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import { nameRequirement } from '../journal/line-names.ts';
import { rowButton } from './register-buttons.ts';
import { balanceText } from './register-line.ts';
import {
  attachAccountPicker,
  attachPayeePicker,
  focusPicker,
  type NamedAccount,
  readAccount,
} from './register-pickers.ts';
import type { Payee, Share, TypedRow } from './register-posting.ts';
import { readShares, splitHint } from './register-splits.ts';
import { amountLabels, register } from './register-state.ts';
import { addedTax, netOfTax, taxFields, wireRegisterTax, withTax } from './register-tax.ts';

/**
 * The sign of `cents` picks the column in which the amount is shown; without it, or with 0, both
 * amount fields start empty. A `transactionId` makes the row an edit, which has no tax fields and
 * no split button.
 */
export interface RowStart {
  date: string;
  payee?: Payee;
  reference?: string;
  type?: string;
  memo?: string;
  /** What the register's account is debited with; a payment is less than 0. */
  cents?: number;
  account?: NamedAccount;
  /** The balance to show; that of the line before. */
  balance: number;
  /** The entry that the row edits. */
  transactionId?: number;
}

const entryTypes = ['General Journal', 'Payment', 'Deposit', 'Check', 'Transfer'];

/**
 * Shared by the rows made on this page, so that the ids built from it stay unique.
 */
let lastRowNumber = 0;

/** Makes the row, which its caller puts into the table. */
export function makeRow(start: RowStart): HTMLTableRowElement {
  // The clock alone could give two rows made in the same millisecond one number. If the last was
  // 5000 and the clock still says 5000, this gives 5001.
  lastRowNumber = Math.max(Date.now(), lastRowNumber + 1);
  const row = drawInto<HTMLTableRowElement>(document.createElement('tbody'), rowTemplate(start, lastRowNumber));
  row.remove();
  const [payee, account] = [fieldOf(row, 'payee'), fieldOf(row, 'account')];
  attachPayeePicker(payee);
  if (start.payee) writeParty(payee, start.payee.name, start.payee.type, start.payee.id);
  // Must come after `writeParty`, which fills the field. `readRowPayee` compares with this text to
  // see whether the payee of an edited entry was touched.
  payee.dataset.stored = payee.value;
  attachAccountPicker(account, start.account);
  selectOnFocus(row);
  // Has to be registered before `wireRegisterTax`, because listeners on one element run in the
  // order they were added. The tax is worked out from the sum of both amount fields: with 50 in
  // one and a 3 just typed in the other, it would be that of 53 if the old amount weren't cleared
  // first.
  row.addEventListener('input', ({ target }) => keepOneAmount(row, target as HTMLInputElement));
  wireRegisterTax(row);
  return row;
}

export function focusRow(row: HTMLTableRowElement): void {
  focusPicker(fieldOf(row, 'payee'));
  // Where the newest lines stand at the top, they stay in sight; so does the row for the next entry.
  if (register.sortOrder === 'oldest') row.scrollIntoView({ block: 'nearest' });
}

/**
 * The name has to be one that `rowTemplate` gives a class to, since a miss is not checked here.
 * For 'type' the element is really a select, of which `readRow` uses nothing but the value.
 */
export function fieldOf(row: HTMLTableRowElement, name: string): HTMLInputElement {
  return row.querySelector<HTMLInputElement>(`.excel-edit-${name}`)!;
}

/** What the row says. Null when something is missing or can't be read: the user is told at the field. */
export function readRow(row: HTMLTableRowElement): TypedRow | null {
  // The checks run from date to amount, shares, tax and payee, and stop at the first complaint, so
  // the user is told of one thing at a time.
  const date = fieldOf(row, 'date');
  if (!date.value) return complainAbout(date, 'Enter the date') || null;
  const typedCents = readCents(row);
  if (typedCents === null) return null;
  // Never 0 here, because `readCents` refuses an amount of 0. `netOfTax` and `addedTax` work on
  // the figures as typed, without a direction, so both are multiplied by this.
  const sign = Math.sign(typedCents);
  const net = sign * netOfTax(row);
  const parts = row.dataset.splitGroup ? readShares(row, net) : readOtherAccount(row, net);
  // A payment of 107.00 that includes 7.00 of tax has a net of -10000; the tax adds a share of
  // -700, and together they match `cents`, -10700. With 7.49 on top instead, the net is -10700 and
  // `cents` becomes -11449.
  const shares = parts && withTax(row, parts, net);
  const payee = shares && readRowPayee(row, sign, shares);
  // Compared with `false` itself, since null (no payee) and undefined (payee unchanged) are valid
  // answers.
  if (!shares || payee === false) return null;
  const cents = typedCents + sign * addedTax(row);
  return {
    date: date.value,
    reference: fieldOf(row, 'ref').value.trim(),
    type: fieldOf(row, 'type').value,
    memo: fieldOf(row, 'memo').value.trim(),
    payee,
    cents,
    shares,
  };
}

function readCents(row: HTMLTableRowElement): number | null {
  const [payment, deposit] = [fieldOf(row, 'payment'), fieldOf(row, 'deposit')];
  // With both fields empty this is the payment field, so the complaint appears there.
  const field = deposit.value.trim() === '' ? payment : deposit;
  const cents = parseAmount(field.value);
  // Tested before the check for null, so that an empty field is asked for an amount and not called
  // unreadable.
  if (field.value.trim() === '' || cents === 0) {
    const [paymentLabel, depositLabel] = amountLabels(register.account?.account_type).map((label) =>
      label.toLowerCase(),
    );
    return complainAbout(field, `Enter a ${paymentLabel} or a ${depositLabel}`) || null;
  }
  if (cents === null) return complainAbout(field, "This can't be read as an amount") || null;
  if (cents < 0)
    return complainAbout(field, 'Enter the amount in the other column instead of with a minus sign') || null;
  // 12.50 typed as a payment gives -1250, as a deposit 1250.
  return field === deposit ? cents : -cents;
}

/** False after a complaint. */
function readRowPayee(row: HTMLTableRowElement, sign: number, shares: readonly Share[]): TypedRow['payee'] | false {
  const field = fieldOf(row, 'payee');
  const name = field.value.trim();
  // An edit that leaves the name alone yields undefined and skips the checks below, even when the
  // stored name is no longer on file.
  if (row.dataset.transactionId && name === field.dataset.stored) return undefined;
  const party = readParty(field, sign < 0 ? 'vendor' : 'customer');
  if (party === undefined)
    return complainAbout(field, `"${name}" is not on file. Choose a name from the list, or add it there.`);
  if (party) return { ...party, name };
  // Without a payee, the register's own account and those of the shares, tax included, are asked
  // in turn whether they need a name; the first that does supplies the message.
  const accountIds = [register.account!.id, ...shares.map(({ accountId }) => accountId)];
  const requirement = accountIds.map(nameRequirement).find((sentence) => sentence !== null);
  return requirement ? complainAbout(field, requirement) : null;
}

/**
 * The whole net amount goes to one account, as a single share with the sign of the row.
 */
function readOtherAccount(row: HTMLTableRowElement, cents: number): Share[] | null {
  const field = fieldOf(row, 'account');
  const accountId = readAccount(field);
  if (accountId !== null) return [{ accountId, cents, memo: '' }];
  const typed = field.value.trim();
  return (
    complainAbout(
      field,
      typed === '' ? 'Choose the other account' : `There is no account "${typed}", or more than one`,
    ) || null
  );
}

/** Typing replaces what a field holds. A date is typed part by part. */
function selectOnFocus(row: HTMLTableRowElement): void {
  // Leaves out the date field, whose type is 'date', and the select, which is no input element.
  const isText = (target: EventTarget | null): target is HTMLInputElement =>
    target instanceof HTMLInputElement && target.type === 'text';
  row.addEventListener('focusin', ({ target }) => {
    if (isText(target)) target.select();
  });
  // A press in a field that already has the focus is left to the browser, so a second click can
  // still place the cursor.
  row.addEventListener('mousedown', (event) => {
    if (!isText(event.target) || document.activeElement === event.target) return;
    // The press would put the cursor between the letters and take the selection back.
    event.preventDefault();
    // Preventing the default also stops the browser from moving the focus, so it is moved here;
    // that fires the `focusin` above, which selects the text.
    event.target.focus();
  });
}

/** A row is a payment or a deposit, never both. */
function keepOneAmount(row: HTMLTableRowElement, typedIn: HTMLInputElement): void {
  const [payment, deposit] = [fieldOf(row, 'payment'), fieldOf(row, 'deposit')];
  // Typing in a field other than these two gives null and changes nothing. Emptying one amount
  // leaves the other as it is.
  const other = typedIn === payment ? deposit : typedIn === deposit ? payment : null;
  if (other && typedIn.value.trim() !== '') other.value = '';
}

function rowTemplate(start: RowStart, number: number): TemplateResult {
  const { cents = 0, transactionId } = start;
  // A type that isn't in the list is put in front of it; otherwise the select would show another
  // one, and saving an edit would change the type.
  const types = start.type && !entryTypes.includes(start.type) ? [start.type, ...entryTypes] : entryTypes;
  const [paymentLabel, depositLabel] = amountLabels(register.account?.account_type);
  // The classes are what other code finds the parts by: `excel-edit-…` for `fieldOf`,
  // `register-credit` and `register-debit` for the tax, `register-entry-row` for the split lines
  // and the latest balance.
  return html`<tr class="excel-register-edit-row ${transactionId ? '' : 'register-entry-row'}"
    data-transaction-id=${transactionId ?? nothing}>
    <td><input type="date" class="excel-edit-input excel-edit-date" aria-label="Date" .value=${start.date}></td>
    <td><input type="text" id="payeeInput_${number}" class="excel-edit-input excel-edit-payee" aria-label="Payee"
      placeholder="Type or select payee..."
      ><div id="payeeDropdown_${number}"></div></td>
    <td><input type="text" class="excel-edit-input excel-edit-ref" aria-label="Reference" placeholder="Ref #" maxlength="100"
      .value=${start.reference ?? ''}></td>
    <td><select class="excel-edit-select excel-edit-type" aria-label="Type">
      ${types.map((type) => html`<option ?selected=${type === start.type}>${type}</option>`)}</select></td>
    <td><input type="text" class="excel-edit-input excel-edit-memo" aria-label="Memo" placeholder="Memo"
      .value=${start.memo ?? ''}></td>
    <td data-label=${paymentLabel}>${amountField('excel-edit-payment register-credit', paymentLabel, -cents)}</td>
    <td data-label=${depositLabel}>${amountField('excel-edit-deposit register-debit', depositLabel, cents)}</td>
    <td class="cell-account"><input type="text" id="accountInput_${number}" class="excel-edit-input excel-edit-account account-select"
      aria-label="Account" placeholder="Type or select account..."
      ><div id="accountDropdown_${number}"></div>${transactionId ? nothing : taxFields()}</td>
    <td class="cell-balance amount"><span class="register-row-balance">${balanceText(start.balance)}</span
      ><span class="register-split-remaining" role="status" hidden></span></td>
    <td></td>
    <td class="cell-actions">${buttonsTemplate(transactionId)}</td>
  </tr>`;
}

/**
 * Called with `-cents` for the payment and `cents` for the deposit, so at most one shows a figure:
 * -1250 gives "12.50" as a payment and an empty deposit.
 */
function amountField(classes: string, label: string, cents: number): TemplateResult {
  return html`<input type="text" inputmode="decimal" class="excel-edit-input ${classes}" aria-label=${label}
    placeholder="0.00" .value=${cents > 0 ? centsToDecimal(cents) : ''}>`;
}

/**
 * Splitting is offered for new entries alone, as split lines look for their row by the class
 * `register-entry-row`, which an edit lacks.
 */
function buttonsTemplate(transactionId?: number): TemplateResult[] {
  return [
    rowButton('save', 'Save (Enter)', transactionId),
    rowButton('cancel', 'Cancel (Esc)', transactionId),
    ...(transactionId ? [] : [rowButton('split', splitHint)]),
    rowButton('advanced', 'Advanced (Multi-account)', transactionId),
  ];
}
