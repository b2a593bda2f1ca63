import { field } from '../../../frame/browser/form.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';

/** The firm's own bank accounts. */
export function pickOperatingAccount(id: string): void {
  accountPicker(field(id) as unknown as HTMLSelectElement, {
    placeholder: '— Select —',
    where: (account) => account.is_bank_account && account.is_active !== false && !account.is_trust_account,
  });
}
