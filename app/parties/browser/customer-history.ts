// Everything that has changed what a customer owes, as a list within the customer's view.
import type { Place } from '../../frame/browser/address.ts';
import { type Content, html } from '../../frame/browser/draw.ts';
import { findOwner } from '../../frame/browser/entries.ts';
import { icon } from '../../frame/browser/icons.ts';
import { RecordList } from '../../frame/browser/record-list.ts';
import type { Pagination } from '../../frame/browser/records/pagination.ts';
import { request } from '../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { type HistoryEntry, type HistoryTab, historySorts, historyTabs } from '../common/customer-account.ts';

/** Entries of several kinds may have the same id, so the rows are numbered. */
interface Row extends HistoryEntry {
  /**
   * The position within the page that was read, from 1. It starts again with each reading, so it
   * can't stand for a record; record_id does that.
   */
  id: number;
}

/**
 * The customer is asked for through a function because the list is mounted once and then serves
 * one customer after another.
 */
interface Surroundings {
  customerId(): number;
  onPlace(place: Place): void;
  /** Hears which tab the rows belong to. */
  onTab(tab: HistoryTab): void;
}

export interface CustomerHistory {
  list: RecordList<Row>;
  tab(): HistoryTab;
  showTab(tab: HistoryTab): Promise<void>;
  /** Forgets dates, order and the switch, and stays on the tab. */
  clearFilters(): Promise<void>;
}

/**
 * The chosen tab is kept in a hidden field among the filters rather than in a variable, so it
 * travels in the query with dates and order and can be set from a place like them. The list has to
 * be made first, since it draws that field. The options stand further down in the module, which is
 * fine because this function is called only once the module has loaded.
 */
export function mountCustomerHistory(container: HTMLElement, surroundings: Surroundings): CustomerHistory {
  const list = new RecordList<Row>(container, { ...options, read }, surroundings.onPlace);
  const tabField = container.querySelector<HTMLInputElement>('[name="tab"]')!;
  // An empty or unknown value counts as all, so a tab name that isn't in historyTabs never gets
  // through to the callers.
  const tab = () => historyTabs.find((each) => each === tabField.value) ?? 'all';
  // A form leaves hidden fields as they are.
  tabField.form!.addEventListener('reset', () => (tabField.value = ''));

  // The tab is reported before the request goes out, so the mark on the tabs moves at once and
  // doesn't wait for the answer. The customer's id is asked for on each reading for the same
  // reason: it may have changed since the last one.
  async function read(query: URLSearchParams) {
    surroundings.onTab(tab());
    const path = `/api/customers/${surroundings.customerId()}/history?${query}`;
    const { entries, pagination } = await request<{ entries: HistoryEntry[]; pagination: Pagination }>('GET', path);
    // An invoice 7 and a payment 7 on one page become the rows 1 and 2, while their record_id
    // stays 7.
    return { rows: entries.map((entry, index) => ({ ...entry, id: index + 1 })), pagination };
  }

  return {
    list,
    tab,
    // The tab all is written as an empty value, the same that a reset leaves behind. Loading
    // starts from page 1 because a page number of the former tab may lie beyond the end of this
    // one.
    async showTab(shown) {
      tabField.value = shown === 'all' ? '' : shown;
      await list.load(1);
    },
    // Only the tab is handed on, so what isn't named here falls back to its empty state.
    clearFilters: () => list.filter({ tab: tabField.value }),
  };
}

/** Opens what an entry was made from, in the screen of its own kind. */
export async function openRecord(type: HistoryEntry['type'], id: number): Promise<void> {
  // Refunds are listed by their entries, which know of what kind they are.
  if (type !== 'other' && type !== 'refund') await findOwner(type)?.(id);
  else await (await import('../../ledger/browser/transactions/transaction-editing.ts')).editTransaction(id);
}

/**
 * Shared by whatever mounts a history. The read function is added at mounting, since it needs the
 * surroundings.
 */
const options = {
  records: 'entries',
  columns: [
    { title: 'Date', className: 'col-date', show: (entry: Row) => entry.date },
    { title: 'Type', className: 'col-type roomy', show: typeCell },
    { title: 'Number', className: 'col-number', show: (entry: Row) => entry.reference },
    { title: 'Memo', className: 'roomy', show: memoOf },
    { title: 'Charge', className: 'col-amount roomy', show: (entry: Row) => changeOf(entry, 1) },
    { title: 'Payment', className: 'col-amount roomy', show: (entry: Row) => changeOf(entry, -1) },
    { title: 'Balance', className: 'col-amount', show: balanceOf },
  ],
  nameOf: (entry: Row) => entry.reference,
  filters: html`<input type="hidden" name="tab">
    <span class="date-range"><input class="form-input" type="date" id="customerHistoryDateFrom" name="from_date" aria-label="From">
      to <input class="form-input" type="date" id="customerHistoryDateTo" name="to_date" aria-label="To"></span>
    <select class="form-select" id="customerHistorySort" name="sort" aria-label="Order">${Object.entries(
      historySorts,
    ).map(([sort, text]) => html`<option value=${sort === 'date_desc' ? '' : sort}>${text}</option>`)}</select>
    <label class="checkbox"><input type="checkbox" id="customerHistoryArOnly" name="receivables_only"> Receivables only</label>`,
  // Takes record_id, not id, which is just the number of the row.
  open: (entry: Row) => openRecord(entry.type, entry.record_id),
  empty: {
    icon: 'invoice',
    title: 'Nothing yet',
    text: 'What you bill this customer and what they pay will stand here, with the balance after each entry.',
  },
} as const;

const icons = { invoice: 'invoice', payment: 'deposit', credit: 'refund', refund: 'refund', other: 'journal' } as const;
const names = { invoice: 'Invoice', payment: 'Payment', credit: 'Credit', refund: 'Refund', other: 'Transaction' };

/**
 * The order matters: a draft is called a draft even if it has a transactionType, which otherwise
 * goes before the general name. A sent invoice without one is simply an Invoice.
 */
function typeOf({ type, status, transactionType }: Row): string {
  if (type === 'invoice' && status === 'draft') return 'Draft invoice';
  return transactionType || names[type];
}

function typeCell(entry: Row): Content {
  const type = typeOf(entry);
  return html`<span class="with-icon" title=${type}>${icon(icons[entry.type])}<span>${type}</span></span>`;
}

/** An entry that changes nothing of what is owed names its amount here. */
function memoOf({ memo, affectsBalance, amount }: Row): string {
  // A missing memo and the false of an entry that does affect the balance are both filtered out,
  // so no stray comma remains. With a memo and an amount that changes nothing, the two are joined
  // by a comma.
  return [memo, !affectsBalance && formatMoney(toCents(amount) ?? 0)].filter(Boolean).join(', ');
}

/**
 * Splits one signed amount over two columns. For -40 the charge is max(-40, 0) = 0 and the payment
 * max(40, 0) = 40; for 40 it is the other way round. An entry that leaves the balance alone gives
 * 0 in both.
 */
function changeOf({ affectsBalance, amount }: Row, sign: 1 | -1): number {
  return affectsBalance ? Math.max(sign * Number(amount), 0) : 0;
}

function balanceOf({ runningBalance }: Row): Content {
  // A balance that toCents can't read is shown as zero, and zero is muted.
  const cents = toCents(runningBalance) ?? 0;
  return html`<span class=${cents === 0 ? 'text-muted' : ''}>${formatMoney(cents, '')}</span>`;
}
