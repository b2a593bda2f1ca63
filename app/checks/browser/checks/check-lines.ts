// What a check is written for: any number of accounts, each with its share. The next line comes when Tab leaves the last one,
// and offers what is left of the amount.

import { type Content, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { accountPicker, optionsOf } from '../../../frame/browser/picker.ts';
import { offerNewAccount } from '../../../ledger/browser/accounts/missing-account.ts';
import type { EntryLine } from '../../../ledger/browser/journal/journal-lines.ts';

export interface CheckLine {
  /** Of a stored line, whose reconciliation marks stay with it. */
  id?: number;
  account_id?: number | string;
  account_name?: string;
  amount?: string;
  memo?: string | null;
  class_id?: number | null;
  location_id?: number | null;
}

interface LineFields {
  account: HTMLSelectElement;
  amount: HTMLInputElement;
  memo: HTMLInputElement;
}

/** A line that is posted: it has an account and an amount. */
interface CompleteLine {
  line: Line;
  accountId: number;
  cents: number;
  memo: string;
}

const usualTypes = ['Expense', 'Cost of Goods Sold'];
const missingAccount = 'Select Account...';

export function checkLineSheet(foot: Content): Content {
  return lineSheet(
    'checkSplitLines',
    html`<th class="col-check-account">Account</th><th class="col-amount amount">Amount</th><th>Memo</th>`,
    foot,
  );
}

/** Other screens find the fields of a line by their classes. */
export class CheckLines extends LineTable<CheckLine> {
  constructor(onChange: () => void) {
    super({
      container: document.getElementById('checkSplitLines')!,
      lineClass: 'check-split-row',
      growsByTab: true,
      cells: () => html`<td><select class="check-split-account" name="account_id" aria-label="Account"
            ><option value="">${missingAccount}</option></select></td>
        <td><input class="form-input amount amount-field check-split-amount" name="amount" inputmode="decimal"
          placeholder="0.00" autocomplete="off" aria-label="Amount"></td>
        <td><input class="form-input check-split-memo" name="memo" placeholder="Optional memo for this line"
          aria-label="Line memo"></td>`,
      wire: wireAccount,
      onChange,
    });
  }

  /** Begins with these lines, or with a blank one. */
  override fill(records: readonly CheckLine[] = []): void {
    this.clear();
    for (const record of records.length > 0 ? records : [undefined]) this.append(record);
    this.changed();
  }

  fieldsOf(line: Element): LineFields {
    return {
      account: line.querySelector<HTMLSelectElement>('.check-split-account')!,
      amount: line.querySelector<HTMLInputElement>('.check-split-amount')!,
      memo: line.querySelector<HTMLInputElement>('.check-split-memo')!,
    };
  }

  /** What the line was prepared with and the form doesn't show. */
  tagsOf(line: Element): Pick<EntryLine, 'classId' | 'locationId'> {
    const { class_id: classId, location_id: locationId } = this.storedLine(line) ?? {};
    return { classId, locationId };
  }

  completeLines(): CompleteLine[] {
    return this.lines().flatMap((line) => {
      const { account, memo } = this.fieldsOf(line);
      const cents = this.sumCents([line]);
      return account.value && cents > 0
        ? [{ line, accountId: Number(account.value), cents, memo: memo.value.trim() }]
        : [];
    });
  }

  /** Names the lines that would get lost; null when there are none. */
  missingAccountMessage(): string | null {
    const numbers = this.lines().flatMap((line, index) =>
      this.sumCents([line]) > 0 && !this.fieldsOf(line).account.value ? [index + 1] : [],
    );
    if (numbers.length === 0) return null;
    return numbers.length === 1
      ? `Split line ${numbers[0]} has an amount but no account. Choose an account for it.`
      : `Split lines ${numbers.join(', ')} have amounts but no account. Choose an account for each.`;
  }

  /** Follows the box for all accounts: a choice that is still offered stays. */
  followAccountFilter(): void {
    for (const line of this.lines()) {
      const { account } = this.fieldsOf(line);
      const isOffered = optionsOf(account).some(({ value }) => value === account.value);
      if (account.value && !isOffered) account.value = '';
    }
    this.changed();
  }

  /** Tab leads on from a line that isn't finished. */
  protected override keepWaitingLine(line: Line): void {
    if (this.fieldsOf(line).account.value) super.keepWaitingLine(line);
  }
}

/** Whether a line on this account shows only after all accounts are asked for. */
export function isUnusualAccount(accountId: number | string): boolean {
  const account = accountList.current().find(({ id }) => id === Number(accountId));
  return account !== undefined && !usualTypes.includes(account.account_type);
}

function wireAccount(line: Line): void {
  line.querySelector('[data-line-action="remove"]')!.classList.add('check-split-remove');
  const account = line.querySelector<HTMLSelectElement>('.check-split-account')!;
  accountPicker(account, { placeholder: missingAccount, where: isOffered });
  const amount = line.querySelector<HTMLInputElement>('.check-split-amount')!;
  offerNewAccount(account, { type: 'Expense', goOn: () => amount.focus() });
}

/** Charts without any account for expenses offer all. */
function isOffered({ account_type: type }: Account): boolean {
  return field('checkShowAllAccounts').checked || usualTypes.includes(type) || !hasUsualAccounts();
}

let lastAnswer: { accounts: readonly Account[]; has: boolean } | null = null;

function hasUsualAccounts(): boolean {
  const accounts = accountList.current();
  if (lastAnswer?.accounts !== accounts)
    lastAnswer = { accounts, has: accounts.some(({ account_type: type }) => usualTypes.includes(type)) };
  return lastAnswer.has;
}
