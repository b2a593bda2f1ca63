// Showing a journal entry where it stands in the register of an account.
import { accountList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { reconciling } from './session-state.ts';

/** Without an account it is the one that is being reconciled. */
export async function openTransactionInRegister(
  transactionId: number,
  accountId?: number | string | null,
): Promise<void> {
  if (!transactionId) {
    console.error('openTransactionInRegister was called without a transaction');
    return;
  }
  // A missing, empty or unreadable account becomes 0 or NaN and gives way to the one being
  // reconciled; "12" and 12 come to the same.
  const id = Number(accountId) || reconciling.account?.id;
  if (!id) {
    showNotice('Cannot determine which register to open', 'warning');
    return;
  }
  const accounts = await accountList.load();
  // The list is loaded a second time, with `true`, only if the first answer lacks the account. If
  // that fails too, the register still opens, under the plain name "Account".
  const account =
    accounts.find((each) => each.id === id) ?? (await accountList.load(true)).find((each) => each.id === id);
  const { openAccountRegister } = await import('../../ledger/browser/register/register.ts');
  await openAccountRegister(id, account?.account_name ?? 'Account', { transactionId, directOnly: true });
  const row = document.querySelector<HTMLElement>(`.register-line[data-transaction-id="${transactionId}"]`);
  if (!row) {
    showNotice('Transaction loaded - please scroll to find it', 'info');
    return;
  }
  row.scrollIntoView({ block: 'center' });
  row.animate({ background: ['var(--accent-soft)', 'transparent'] }, 2_000);
  // Uses the row's own edit button; a row without one is just scrolled to and lit up.
  row.querySelector<HTMLElement>('[data-action="edit"]')?.click();
}
