// Puts what the assistant has prepared on the list, in the words by which people know it there.
import { request } from '../../../frame/browser/request.ts';
import type { StagedItem, StagedPayload } from '../../common/staged.ts';
import { STAGEABLE_MODALS } from './staged-forms.ts';
import { stagedChanged } from './staging.ts';

export const path = '/api/staged-transactions';

export interface AssistantAction {
  type: string;
  prefill?: StagedPayload;
}

/** Puts a document on the list, or with the id of one that waits there replaces that. */
export async function add(
  { type, prefill = {} }: AssistantAction,
  requestText: string,
  id?: number,
): Promise<StagedItem | null> {
  const { item } = await request<{ item: StagedItem }>('POST', path, {
    id,
    action_type: type,
    payload: prefill,
    ...describe(type, prefill, requestText),
  });
  await stagedChanged();
  return item ?? null;
}

function describe(type: string, payload: StagedPayload, requestText: string): { title: string; summary: string } {
  const { vendor_name: name, amount, memo, expense_account_name: account } = payload;
  const word = STAGEABLE_MODALS.find(({ action }) => action === type)?.word ?? type;
  const title = `${word}${name ? ` ${type === 'open_bill_modal' ? 'from' : 'to'} ${name}` : ''}${amount ? ` — $${amount}` : ''}`;
  const summary = account ? [`Expense: ${account}`, memo].filter(Boolean).join(' · ') : String(memo || requestText);
  return { title, summary };
}
