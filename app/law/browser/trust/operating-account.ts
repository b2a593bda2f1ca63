/*
 * Offers the company's bank accounts in a picker, leaving out trust accounts and those marked
 * inactive.
 */
import { selectOf } from '../../../frame/browser/form.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';

/** The firm's own bank accounts. */
export function pickOperatingAccount(id: string): void {
  accountPicker(selectOf(id), {
    placeholder: '— Select —',
    // Compared with false, so an account that doesn't state is_active is still offered.
    where: (account) => account.is_bank_account && account.is_active !== false && !account.is_trust_account,
  });
}
