// The accounts of invoice lines under the names by which the assistant reads them.
import { accountList } from '../../../frame/browser/lists.ts';
import { publishValue } from '../../../frame/browser/publish.ts';

publishValue('allAccountsCache', () => accountList.current());
publishValue('incomeAccountsCache', () =>
  accountList.current().filter(({ account_type: type }) => type === 'Income' || type === 'Other Income'),
);

/** Reads the accounts anew. It never fails: without them the lists are empty. */
export async function loadIncomeAccountsForInvoice(): Promise<void> {
  await accountList.reload().catch((error) => console.error('The accounts could not be loaded:', error));
}
