// Everything that has changed what a customer owes or a vendor is owed, as a list within the party's view.
import type { Place } from '../../frame/browser/address.ts';
import { type Content, html } from '../../frame/browser/draw.ts';
import { findOwner } from '../../frame/browser/entries.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { RecordList, type RowAction } from '../../frame/browser/record-list.ts';
import { request } from '../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { Pagination } from '../../frame/common/pagination.ts';
import { type HistoryEntry, historySorts } from '../common/party-account.ts';
import type { PartyKind } from '../common/party-kinds.ts';

/** Entries of several kinds may have the same id, so the rows are numbered. */
export interface HistoryRow extends HistoryEntry {
  id: number;
}

export interface HistoryOptions {
  kind: PartyKind;
  /** By their names in the query; the first one, 'all', asks for nothing. */
  tabs: readonly string[];
  /** The switch that leaves out what changes nothing of the balance. */
  owedOnly: { id: string; name: string; text: string };
  emptyText: string;
  rowActions?: readonly RowAction<HistoryRow>[];
  partyId(): number;
  onPlace(place: Place): void;
  /** Hears which tab the rows belong to. */
  onTab(tab: string): void;
}

export interface PartyHistory {
  list: RecordList<HistoryRow>;
  tab(): string;
  showTab(tab: string): Promise<void>;
  /** Forgets dates, order and the switch, and stays on the tab. */
  clearFilters(): Promise<void>;
}

export function mountPartyHistory(container: HTMLElement, options: HistoryOptions): PartyHistory {
  const { kind, tabs, emptyText, rowActions } = options;
  const listOptions = {
    records: 'entries',
    columns,
    nameOf: (entry: HistoryRow) => entry.reference,
    filters: filterFields(options),
    open: (entry: HistoryRow) => openRecord(entry.type, entry.record_id),
    rowActions,
    empty: { icon: 'invoice', title: 'Nothing yet', text: emptyText },
    read,
  } as const;
  const list = new RecordList<HistoryRow>(container, listOptions, options.onPlace);
  const tabField = container.querySelector<HTMLInputElement>('[name="tab"]')!;
  const tab = () => tabs.find((each) => each === tabField.value) ?? 'all';
  // A form leaves hidden fields as they are.
  tabField.form!.addEventListener('reset', () => (tabField.value = ''));

  async function read(query: URLSearchParams) {
    options.onTab(tab());
    const path = `/api/${kind.table}/${options.partyId()}/history?${query}`;
    const { entries, pagination } = await request<{ entries: HistoryEntry[]; pagination: Pagination }>('GET', path);
    return { rows: entries.map((entry, index) => ({ ...entry, id: index + 1 })), pagination };
  }

  return {
    list,
    tab,
    async showTab(shown) {
      tabField.value = shown === 'all' ? '' : shown;
      await list.load(1);
    },
    clearFilters: () => list.filter({ tab: tabField.value }),
  };
}

/** What belongs to another record opens that one. */
const ownerTypes: Partial<Record<HistoryEntry['type'], string>> = {
  'unposted payment': 'bill',
  'credit use': 'vendor credit',
  'vendor refund': 'vendor credit',
};

/** Opens what an entry was made from, in the screen of its own kind. */
export async function openRecord(type: HistoryEntry['type'], id: number): Promise<void> {
  // Refunds of customers are listed by their entries, which know of what kind they are.
  if (type !== 'other' && type !== 'refund') await findOwner(ownerTypes[type] ?? type)?.(id);
  else await (await import('../../ledger/browser/transactions/transaction-editing.ts')).editTransaction(id);
}

const columns = [
  { title: 'Date', className: 'col-date', show: (entry: HistoryRow) => entry.date },
  { title: 'Type', className: 'col-type roomy', show: typeCell },
  { title: 'Number', className: 'col-number', show: (entry: HistoryRow) => entry.reference },
  { title: 'Memo', className: 'roomy', show: memoOf },
  { title: 'Charge', className: 'col-amount roomy', show: (entry: HistoryRow) => changeOf(entry, 1) },
  { title: 'Payment', className: 'col-amount roomy', show: (entry: HistoryRow) => changeOf(entry, -1) },
  { title: 'Balance', className: 'col-amount', show: balanceOf },
];

function filterFields({ kind: { entityType }, owedOnly }: HistoryOptions): Content {
  const id = `${entityType}History`;
  return html`<input type="hidden" name="tab">
    <span class="date-range"><input class="form-input" type="date" id="${id}DateFrom" name="from_date" aria-label="From">
      to <input class="form-input" type="date" id="${id}DateTo" name="to_date" aria-label="To"></span>
    <select class="form-select" id="${id}Sort" name="sort" aria-label="Order">${Object.entries(historySorts).map(
      ([sort, text]) => html`<option value=${sort === 'date_desc' ? '' : sort}>${text}</option>`,
    )}</select>
    <label class="checkbox"><input type="checkbox" id=${owedOnly.id} name=${owedOnly.name}> ${owedOnly.text}</label>`;
}

const looks: Record<HistoryEntry['type'], [IconName, string]> = {
  invoice: ['invoice', 'Invoice'],
  payment: ['deposit', 'Payment'],
  credit: ['refund', 'Credit'],
  refund: ['refund', 'Refund'],
  bill: ['bill', 'Bill'],
  'bill payment': ['payment', 'Payment'],
  'unposted payment': ['payment', 'Payment'],
  'vendor credit': ['refund', 'Credit'],
  'credit use': ['done', 'Credit applied'],
  'vendor refund': ['deposit', 'Refund'],
  other: ['journal', 'Transaction'],
};

function typeCell({ type, status, transactionType }: HistoryRow): Content {
  const [sign, name] = looks[type];
  const isNamed = type === 'other' || type === 'refund';
  const text = (isNamed && transactionType) || (status === 'draft' ? `Draft ${name.toLowerCase()}` : name);
  return html`<span class="with-icon" title=${text}>${icon(sign)}<span>${text}</span></span>`;
}

/** An entry that changes nothing of what is owed names its amount here. */
function memoOf({ memo, affectsBalance, amount }: HistoryRow): string {
  return [memo, !affectsBalance && formatMoney(toCents(amount) ?? 0)].filter(Boolean).join(', ');
}

function changeOf({ affectsBalance, amount }: HistoryRow, sign: 1 | -1): number {
  return affectsBalance ? Math.max(sign * Number(amount), 0) : 0;
}

function balanceOf({ runningBalance }: HistoryRow): Content {
  const cents = toCents(runningBalance) ?? 0;
  return html`<span class=${cents === 0 ? 'text-muted' : ''}>${formatMoney(cents, '')}</span>`;
}
