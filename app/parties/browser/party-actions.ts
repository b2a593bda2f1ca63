// What can be done with a customer or vendor on file, from its form and from its row in the list.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { confirmWithOptOut } from '../../frame/browser/dialogs.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import { partiesChanged } from './party-changes.ts';

export interface Party {
  id: number;
  is_active: boolean;
  [column: string]: any;
}

/** Puts the party aside, or takes it back. True when that was done. */
export async function togglePartyStatus(kind: PartyKind, party: Party): Promise<boolean> {
  const { entityType, table, nameColumn } = kind;
  const isActive = !party.is_active;
  const action = isActive ? 'activate' : 'deactivate';
  const question = `Are you sure you want to ${action} ${party[nameColumn]}?`;
  if (!(await confirmWithOptOut(question, `skipConfirm_${entityType}Status`))) return false;
  try {
    const { message } = await request('PATCH', `/api/${table}/${party.id}/status`, { isActive });
    showNotice(message, 'success');
  } catch (error) {
    showFailure(error, '', `Failed to ${action} ${entityType}`);
    return false;
  }
  partiesChanged(kind);
  return true;
}

/** Deletes the party after asking. The server refuses while anything names it. True when it is gone. */
export async function deleteParty(kind: PartyKind, party: Party): Promise<boolean> {
  const { entityType, table, nameColumn, word } = kind;
  const isGone = await deleteRecord(
    `/api/${table}/${party.id}`,
    entityType,
    `Are you sure you want to delete ${party[nameColumn]}?\n\nThis will permanently remove the ${entityType} and all associated data.`,
    { done: `${word} deleted successfully` },
  );
  if (!isGone) return false;
  partiesChanged(kind);
  return true;
}

/** Puts all of them aside, or takes them back. */
export async function setPartiesActive(kind: PartyKind, parties: readonly Party[], isActive: boolean): Promise<void> {
  const ids = parties.map(({ id }) => id);
  const { message } = await request('PATCH', `/api/${kind.table}/bulk-status`, { ids, isActive });
  showNotice(message, 'success');
  partiesChanged(kind);
}
