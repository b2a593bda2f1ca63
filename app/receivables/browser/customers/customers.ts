// The company's customers, and what each of them owes.

import type { Customer } from '../../../frame/browser/lists.ts';
import { customerList } from '../../../frame/browser/lists.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { currentView } from '../../../frame/browser/view.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import type { Party } from '../../../parties/browser/party-actions.ts';
import { mountPartyList } from '../../../parties/browser/party-list.ts';
import { importParties } from '../../../parties/browser/places.ts';
import type { PartyTotals } from '../../../parties/common/party-account.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { managePortal } from '../places.ts';
import { viewCustomerDetail } from './customer.ts';

/**
 * The list is mounted once, when this module is evaluated, and the functions below steer this one
 * instance. Whether the Import and Customer portal buttons exist is decided at that same moment,
 * so their places must be filled before this module runs.
 */
const list = mountPartyList<PartyTotals>(customerKind, {
  columns: [
    { title: 'Overdue', className: 'col-amount roomy', show: (customer) => customer.overdue },
    { title: 'Outstanding', className: 'col-amount', leads: true, show: (customer) => customer.outstanding },
  ],
  figures: [
    { title: 'Customers', count: (summary) => summary.count },
    { title: 'Outstanding', amount: (summary) => summary.outstanding },
    { title: 'Overdue', amount: (summary) => summary.overdue, isBad: true },
  ],
  // `query` arrives ready-made from the list and goes into the address as it is. The server's
  // `customers` become the `rows` that the list expects; `summary` feeds the figures above.
  async read(query) {
    type Answer = { customers: Party[]; pagination: Pagination; summary: PartyTotals };
    const { customers, pagination, summary } = await request<Answer>('GET', `/api/customers/summary?${query}`);
    return { rows: customers, pagination, summary };
  },
  open: ({ id }) => viewCustomerDetail(id),
  // The forms are imported on demand, so their code loads only when someone first opens one.
  // `void` drops their result, which a row action has no use for.
  edit: async ({ id }) => void (await (await import('../../../parties/browser/customer-form.ts')).editCustomer(id)),
  rowActions: [
    {
      text: 'New invoice',
      icon: 'invoice',
      isOffered: (customer) => customer.is_active,
      run: async ({ id }) =>
        void (await (await import('../../../sales/browser/invoices/invoice-form.ts')).openNewInvoiceModal(id)),
    },
  ],
  create: {
    text: 'New customer',
    icon: 'add',
    run: async () => (await import('../../../parties/browser/customer-form.ts')).openNewCustomerModal(),
  },
  buttons: [
    {
      text: 'Add several',
      icon: 'people',
      fillsList: true,
      run: async () => (await import('../../../parties/browser/multi-add.ts')).openMultiAddClients(),
    },
    ...(importParties.content
      ? [{ text: 'Import', icon: 'upload', fillsList: true, run: () => importParties.content!('customers') } as const]
      : []),
    ...(managePortal.content ? [{ text: 'Customer portal', icon: 'lock', run: managePortal.content } as const] : []),
  ],
  empty: {
    icon: 'customer',
    title: 'No customers yet',
    text: 'Add the people and firms that you work for. Then write them invoices and see who still owes you.',
  },
});

/** Reads the customers again, for this list and for every form that chooses from them. */
export async function loadCustomers(): Promise<void> {
  // Without a chosen company there is nothing to ask for.
  if (state.companyId === null) return;
  // The shared list that feeds the forms is always read again, the visible one only while its view
  // is open. Otherwise the second entry is plain `false`, which `Promise.all` accepts.
  await Promise.all([customerList.reload(), currentView() === 'customers' && list.load()]);
}

/** Reads the customers only when none are known yet. */
export async function ensureCustomerListLoaded(): Promise<void> {
  // An empty list counts as not read yet, so for a company without customers every call asks the
  // server again.
  if (customerList.current().length === 0) await loadCustomers();
}

/**
 * Draws the given customers without a request. The cast goes unchecked through `unknown`: columns
 * that show totals, such as `overdue`, have a value only if the caller's objects carry them.
 */
export const displayCustomers = (customers: Customer[]) => list.show({ rows: customers as unknown as Party[] });

/** Lists what the field above the list asks for. */
export const filterCustomers = () => list.load(1);

export const clearCustomerListSearch = () => list.filter();

export async function toggleInactiveCustomers(): Promise<void> {
  // The cast hides a possible null, so the box must be in the document before this is called.
  const box = document.getElementById('showInactiveCustomers') as HTMLInputElement;
  // Setting `checked` from code fires no change event, so the list is loaded explicitly. It starts
  // at page 1, because the number of pages changes with the filter.
  box.checked = !box.checked;
  await list.load(1);
}
