// Charges and interest that a statement shows and the books don't: how they are sent, and which account takes the other side.
import { LastUsedAccounts } from '../../frame/browser/inputs/last-used-accounts.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
import { saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import { type AdjustmentType, adjustmentTypes } from '../common/adjustment-types.ts';
import { reconciling } from './session-state.ts';

export interface Adjustment {
  sessionId: number;
  adjustmentType: AdjustmentType;
  transactionDate: string;
  amount: string;
  description: string;
  offsetAccountId: string;
  request_key: string;
}

const incomeTypes = ['Income', 'Other Income'];
const expenseTypes = ['Expense', 'Other Expense'];

/** Records it on the account that is being reconciled. Null when the user would rather leave a closed year closed. */
export function postAdjustment(adjustment: Adjustment) {
  return saveToBooks<{ reopenedYears?: readonly ReopenedYear[] }>('POST', '/api/reconciliation/adjustment', {
    ...adjustment,
    bankAccountId: reconciling.account!.id,
  });
}

/** Which accounts may take the other side; without a type, those of all kinds. */
export function isOffsetAccount(type?: AdjustmentType): (account: Account) => boolean {
  const types =
    type === undefined
      ? [...expenseTypes, ...incomeTypes]
      : adjustmentTypes[type].isMoneyIn
        ? incomeTypes
        : expenseTypes;
  return (account) => types.includes(account.account_type) && account.is_active !== false;
}

/** Chooses the account of the last time, else the one that is called so, else the first by name. */
export function chooseUsualAccount(
  select: HTMLSelectElement,
  type: AdjustmentType,
  accepts = isOffsetAccount(type),
): void {
  const { accountName } = adjustmentTypes[type];
  const offered = accountList
    .current()
    .filter(accepts)
    .sort((left, right) => left.account_name.localeCompare(right.account_name));
  const lastId = LastUsedAccounts.get(accountName);
  const usual =
    offered.find(({ id }) => String(id) === lastId) ??
    offered.find((account) => account.account_name.toLowerCase().includes(accountName.toLowerCase())) ??
    offered[0];
  select.value = String(usual?.id ?? '');
}
