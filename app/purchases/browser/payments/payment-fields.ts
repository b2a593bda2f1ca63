// What the forms for payments to vendors have in common: from which account the money comes, and how.
import { addStyles, type Content, html } from '../../../frame/browser/draw.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import styles from './payments.css' with { type: 'text' };

addStyles(styles);

export const paymentMethods = ['Check', 'ACH', 'Wire Transfer', 'Credit Card', 'Debit Card', 'Cash', 'Zelle', 'Other'];

export function methodOptions(): Content {
  return [html`<option value="">—</option>`, ...paymentMethods.map((method) => html`<option>${method}</option>`)];
}

/** Offers the accounts that bills can be paid from. */
export function loadPaymentAccounts(selectId: string): void {
  accountPicker(document.getElementById(selectId) as HTMLSelectElement, {
    placeholder: 'Select account...',
    where: paysBills,
  });
}

function paysBills(account: Account) {
  const { account_type: type, is_bank_account: isBank, account_name: name, is_active: isActive } = account;
  if (isActive === false || account.is_trust_account) return false;
  if (type === 'Bank' || type === 'Credit Card') return true;
  return type === 'Current Assets' && (isBank === true || /checking|savings|bank|cash/i.test(name));
}
