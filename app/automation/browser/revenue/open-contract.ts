// The contract whose obligations were opened last. The dialogs for its details work on it.
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { ContractDetail, ListedObligation } from '../../common/revenue/contracts.ts';
import { revenueChanged, revenuePath } from './revenue.ts';

export interface OpenContract {
  contract: ContractDetail;
  obligations: ListedObligation[];
}

export let openContract: OpenContract | null = null;
onCompanyChanged(() => {
  openContract = null;
});

export function setOpenContract(contract: OpenContract): void {
  openContract = contract;
}

export const contractPath = (): string => `${revenuePath}/contracts/${openContract!.contract.id}`;

const listeners = new Set<() => unknown>();

export function onContractChanged(listener: () => unknown): void {
  listeners.add(listener);
}

/** To be called after every change of the open contract: its dialogs and the lists behind them read it again. */
export async function contractChanged(): Promise<void> {
  await Promise.all([...listeners].map((listener) => listener()));
  await revenueChanged();
}
