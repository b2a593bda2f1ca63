// The list of all customers or all vendors: each adds its columns and figures, how it is searched and what can be done with
// its rows stands here.

import { html } from '../../frame/browser/draw.ts';
import {
  type Column,
  mountRecordList,
  type RecordList,
  type RecordListOptions,
  type RowAction,
} from '../../frame/browser/record-list.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import { deleteParty, type Party, setPartiesActive, togglePartyStatus } from './party-actions.ts';
import { onPartiesChanged } from './party-changes.ts';

type Own<Summary> = Pick<
  RecordListOptions<Party, Summary>,
  'columns' | 'figures' | 'read' | 'open' | 'create' | 'buttons' | 'empty'
> & {
  edit(party: Party): unknown;
  /** What else a row offers, before it is put aside. */
  rowActions?: readonly RowAction<Party>[];
};

export function mountPartyList<Summary>(kind: PartyKind, { edit, ...own }: Own<Summary>): RecordList<Party, Summary> {
  const { entityType, table, word, nameColumn } = kind;
  return mountRecordList<Party, Summary>(table, {
    ...own,
    records: table,
    // So its actions don't have to ask for that.
    follows: [onJournalChanged, (read) => onPartiesChanged((changed) => changed === kind && read())],
    columns: [{ title: word, show: (party) => nameInList(party, nameColumn) }, ...contactColumns, ...own.columns],
    nameOf: (party) => party[nameColumn],
    rowClass: (party) => (party.is_active ? '' : 'text-muted'),
    search: { id: `${entityType}SearchInput` },
    filters: html`<label class="checkbox"><input type="checkbox" name="includeInactive" id=${`showInactive${word}s`}>
      Show Inactive</label>`,
    rowActions: [
      { text: 'Edit', icon: 'edit', run: edit },
      ...(own.rowActions ?? []),
      {
        text: 'Mark Inactive',
        icon: 'eye',
        isOffered: (party) => party.is_active,
        run: async (party) => void (await togglePartyStatus(kind, party)),
      },
      {
        text: 'Mark Active',
        icon: 'undo',
        isOffered: (party) => !party.is_active,
        run: async (party) => void (await togglePartyStatus(kind, party)),
      },
      { text: 'Delete', icon: 'delete', run: async (party) => void (await deleteParty(kind, party)) },
    ],
    bulkActions: [
      { text: 'Make active', icon: 'undo', run: (parties) => setPartiesActive(kind, parties, true) },
      { text: 'Make inactive', icon: 'eye', run: (parties) => setPartiesActive(kind, parties, false) },
    ],
  });
}

const contactColumns: Column<Party>[] = [
  { title: 'Business', className: 'spare', show: (party) => party.company_name ?? '' },
  { title: 'Email', className: 'roomy mail-address', show: (party) => party.email ?? '' },
  { title: 'Phone', className: 'col-type spare', show: (party) => party.phone ?? '' },
];

function nameInList(party: Party, nameColumn: string): string {
  return party.is_active ? party[nameColumn] : `${party[nameColumn]} (inactive)`;
}
