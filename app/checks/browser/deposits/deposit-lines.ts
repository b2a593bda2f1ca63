// Where the money of a deposit comes from: a line for each payer, account and way of payment.

import { type Content, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { accountPicker, optionsOf } from '../../../frame/browser/picker.ts';
import { offerNewAccount } from '../../../ledger/browser/accounts/missing-account.ts';
import { type DepositText, depositMethods } from '../../common/deposit-text.ts';
import { payerPicker } from './payer-field.ts';

/**
 * One line as the form fills it. `payer` is a type and an id in one string, such as 'customer_5',
 * and `amount` is a signed decimal string: a stored credit of 50.00 arrives as plus 50, a stored
 * debit as minus 50. `id` is there only for a line that comes from a stored entry.
 */
export interface DepositLine {
  id?: number;
  payer?: string;
  payer_name?: string | null;
  account_id?: number | string;
  account_name?: string;
  memo?: string;
  method?: string;
  check_number?: string;
  amount?: string;
}

export interface LineFields {
  payer: HTMLSelectElement;
  account: HTMLSelectElement;
  memo: HTMLInputElement;
  method: HTMLSelectElement;
  checkNumber: HTMLInputElement;
  amount: HTMLInputElement;
}

/**
 * Both the account picker and `isUnusualAccount` go by this list, so the form ticks the box for
 * all accounts exactly when a stored line has a known account that the picker would otherwise
 * leave out.
 */
const usualTypes = ['Income', 'Other Income'];

/**
 * The total cell starts empty. The deposit form writes the sum into `depositTotalDisplay` through
 * the callback that it hands to `DepositLines`.
 */
export function depositLineSheet(): Content {
  return lineSheet(
    'depositItemsContainer',
    html`<th>From</th><th>Account</th><th>Memo</th><th class="col-deposit-method">Method</th>
      <th class="col-deposit-number">Check</th><th class="col-amount amount">Amount</th>`,
    html`<tr><td colspan="6"></td><td class="amount" id="depositTotalDisplay" role="status"></td><td></td></tr>`,
  );
}

/** Other screens find the fields of a line by their classes. */
export class DepositLines extends LineTable<DepositLine> {
  /**
   * The sheet must be in the page before this runs, because the container is looked up at once.
   * The form mounts its modal first for that reason.
   */
  constructor(onChange: () => void) {
    super({
      container: document.getElementById('depositItemsContainer')!,
      lineClass: 'deposit-item',
      cells:
        () => html`<td><select class="deposit-from" name="payer" aria-label="From"><option value=""></option></select></td>
        <td><select class="deposit-account" name="account_id" aria-label="Account"></select></td>
        <td><input class="form-input deposit-memo" name="memo" autocomplete="off" aria-label="Line memo"></td>
        <td><select class="form-select deposit-payment-method" name="method" aria-label="Method">
          <option value="" hidden></option>
          ${depositMethods.map((method) => html`<option ?selected=${method === 'Check'}>${method}</option>`)}</select></td>
        <td><input class="form-input deposit-check-number" name="check_number" placeholder="#" autocomplete="off"
          aria-label="Check number"></td>
        <td><input class="form-input amount amount-field deposit-amount" name="amount" inputmode="decimal"
          placeholder="0.00" autocomplete="off" aria-label="Amount"></td>`,
      wire,
      onChange,
    });
    // One listener on the container serves lines that are added later too, since change events
    // bubble up from their selects.
    this.container.addEventListener('change', ({ target }) => {
      if ((target as Element).matches('.deposit-payment-method')) toggleDepositCheckNumber(target as HTMLSelectElement);
    });
  }

  /**
   * Values set by code fire no change event, so the listener above never hears of them. Each check
   * number field is matched to its method here instead.
   */
  override fill(records: readonly DepositLine[] = []): void {
    super.fill(records);
    for (const line of this.lines()) toggleDepositCheckNumber(this.fieldsOf(line).method);
  }

  /**
   * The names are the ends of the class names in the cells, so `payer` is found by
   * `.deposit-from`. Renaming a class there breaks the lookup without a type error.
   */
  fieldsOf(line: Element): LineFields {
    const find = <Field extends Element>(name: string) => line.querySelector<Field>(`.deposit-${name}`)!;
    return {
      payer: find('from'),
      account: find('account'),
      memo: find('memo'),
      method: find('payment-method'),
      checkNumber: find('check-number'),
      amount: find('amount'),
    };
  }

  /** How the line's money was paid, and what it is for. */
  textOf(line: Element): DepositText {
    const { method, checkNumber, memo } = this.fieldsOf(line);
    return { method: method.value, checkNumber: checkNumber.value.trim(), memo: memo.value.trim() };
  }

  centsOf(line: Element): number {
    return this.sumCents([line]);
  }

  /** Those that are posted. Below 0 is what didn't reach the bank. */
  completeLines(): Line[] {
    // A line with an amount but no account drops out here, so the form's `isComplete` has to
    // complain about it before a save. Lines of 100.00 and -20.00 both stay and come to 8000
    // cents.
    return this.lines().filter((line) => this.fieldsOf(line).account.value && this.centsOf(line) !== 0);
  }

  /** Follows the box for all accounts: a choice that is still offered stays. */
  followAccountFilter(): void {
    for (const line of this.lines()) {
      const { account } = this.fieldsOf(line);
      const isStillOffered = optionsOf(account).some(({ value }) => value === account.value);
      // Clearing by code fires no change event either, which is why `changed` is called after the
      // loop.
      if (account.value && !isStillOffered) account.value = '';
    }
    this.changed();
  }
}

/** Only a check has a number. Its field keeps its place in the line. */
export function toggleDepositCheckNumber(method: HTMLSelectElement): void {
  const number = method.closest('.deposit-item')?.querySelector<HTMLInputElement>('.deposit-check-number');
  if (!number) return;
  const isCheck = method.value === 'Check';
  number.classList.toggle('unused', !isCheck);
  // Emptying the field keeps a number typed for a check from being saved with another method.
  // Switching back to Check doesn't bring it back.
  if (!isCheck) number.value = '';
}

/** Whether a line on this account shows only after all accounts are asked for. */
export function isUnusualAccount(id: number): boolean {
  // An id that isn't in the loaded list counts as usual, so the accounts must be loaded before
  // stored lines are judged.
  const account = findAccount(id);
  return account !== undefined && !usualTypes.includes(account.account_type);
}

function wire(line: Line): void {
  const from = line.querySelector<HTMLSelectElement>('.deposit-from')!;
  payerPicker(from);
  const account = line.querySelector<HTMLSelectElement>('.deposit-account')!;
  accountPicker(account, { placeholder: 'Select Account...', where: isOffered });
  const memo = line.querySelector<HTMLInputElement>('.deposit-memo')!;
  // An account of type Income is among the usual ones, so the picker offers it with the box
  // unticked as well.
  offerNewAccount(account, { type: 'Income', goOn: () => memo.focus() });
}

/**
 * The box is read anew at each call, so the form sets it before it fills stored lines.
 */
function isOffered({ account_type: type }: Account): boolean {
  return field('depositShowAllAccounts').checked || usualTypes.includes(type);
}

function findAccount(id: number): Account | undefined {
  return accountList.current().find((account) => account.id === id);
}
