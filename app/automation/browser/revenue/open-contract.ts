// The contract whose obligations were opened last. The dialogs for its details work on it.
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { ContractDetail, ListedObligation } from '../../common/revenue/contracts.ts';

export const revenuePath = '/api/revenue-recognition';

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
