// The company's vendors, and what each of them is owed.

import { vendorList } from '../../../frame/browser/lists.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { currentView } from '../../../frame/browser/view.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import type { Party } from '../../../parties/browser/party-actions.ts';
import { mountPartyList } from '../../../parties/browser/party-list.ts';
import { importParties } from '../../../parties/browser/places.ts';
import type { PartyTotals } from '../../../parties/common/party-account.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import { viewVendorDetail } from './vendor.ts';

/**
 * Holds what is particular to vendors: columns, figures, where the rows come from and what can be
 * done with them. The drawing is left to mountPartyList, and the handle it returns is what the
 * exports at the end load.
 */
const list = mountPartyList<PartyTotals>(vendorKind, {
  columns: [
    { title: 'Overdue', className: 'col-amount roomy', show: (vendor) => vendor.overdue },
    { title: 'Owed', className: 'col-amount', leads: true, show: (vendor) => vendor.balance },
  ],
  figures: [
    { title: 'Vendors', count: (summary) => summary.count },
    { title: 'Owed', amount: (summary) => summary.outstanding },
    { title: 'Overdue', amount: (summary) => summary.overdue, isBad: true },
  ],
  async read(query) {
    type Answer = { vendors: Party[]; pagination: Pagination; summary: PartyTotals };
    // The query is put into the address as it comes, so it must already be encoded.
    const { vendors, pagination, summary } = await request<Answer>('GET', `/api/vendors?${query}`);
    // The server calls the rows vendors, while the shared list expects rows. The summary comes
    // with the same answer and feeds the figures, so they match the page that was read.
    return { rows: vendors, pagination, summary };
  },
  // Opening shows the vendor's own view; editing goes straight to the form, which is fetched on
  // the first use.
  open: ({ id }) => viewVendorDetail(id),
  edit: async ({ id }) => void (await (await import('../../../parties/browser/vendor-form.ts')).editVendor(id)),
  rowActions: [
    {
      text: 'New bill',
      icon: 'bill',
      // Inactive vendors can't be given a new bill from here, though they may still be paid.
      isOffered: (vendor) => vendor.is_active,
      run: async ({ id }) => void (await (await import('../bills/bill-form.ts')).openNewBillModal(id)),
    },
    {
      text: 'Pay bills',
      icon: 'payment',
      // A balance of zero, or one below it, leaves nothing to pay, so the action isn't offered.
      isOffered: (vendor) => vendor.balance > 0,
      run: async ({ id }) => void (await (await import('../payments/payment-form.ts')).openRecordBillPaymentModal(id)),
    },
  ],
  create: {
    text: 'New vendor',
    icon: 'add',
    run: async () => (await import('../../../parties/browser/vendor-form.ts')).openNewVendorModal(),
  },
  buttons: [
    {
      text: 'Add several',
      icon: 'people',
      fillsList: true,
      run: async () => (await import('../../../parties/browser/multi-add.ts')).openMultiAddVendors(),
    },
    ...(importParties.content
      ? [{ text: 'Import', icon: 'upload', fillsList: true, run: () => importParties.content!('vendors') } as const]
      : []),
  ],
  empty: {
    icon: 'vendor',
    title: 'No vendors yet',
    text: 'Add the people and firms that you buy from. Then enter their bills and see what is due.',
  },
});

/** Reads the vendors again, for this list and for every form that chooses from them. */
export async function loadVendors(): Promise<void> {
  // Vendors belong to a company, so without one there is nothing to ask for.
  if (state.companyId === null) return;
  // The shared vendorList is always read again, as other forms choose from it. The list on this
  // page is read only while it is in view; otherwise the expression is false, which Promise.all
  // accepts like a finished promise.
  await Promise.all([vendorList.reload(), currentView() === 'vendors' && list.load()]);
}

/** Draws the list again. */
export const renderVendors = () => list.load();
