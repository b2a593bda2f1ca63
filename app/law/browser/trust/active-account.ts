// The trust account that the tabs and dialogs work on: the chosen one, else the first.
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { TrustAccount } from '../../common/trust.ts';

let accounts: TrustAccount[] = [];
let chosenId: number | null = null;
onCompanyChanged(() => {
  accounts = [];
  chosenId = null;
});

export async function readTrustAccounts(): Promise<TrustAccount[]> {
  accounts = await request<TrustAccount[]>('GET', '/api/trust/accounts');
  if (!accounts.some(({ id }) => id === chosenId)) chosenId = accounts[0]?.id ?? null;
  return accounts;
}

export function chooseAccount(id: number | null): void {
  chosenId = id;
}

export async function activeAccount(): Promise<number | null> {
  if (chosenId === null) await readTrustAccounts();
  return chosenId;
}
