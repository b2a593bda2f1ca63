// All bills of the open company, newest first, and how much of them is still to be paid.

import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { onModalSaved } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { vendorPicker } from '../../../frame/browser/picker.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { BillSummary, ListedBill } from '../../common/bills.ts';
import { deleteBill } from './bill-actions.ts';
import { balanceCents, getBillStatusBadge, isPayable, isVoid } from './bill-status.ts';

/**
 * The keys are the values the status filter holds, the texts what the user reads. The filter puts
 * an empty value for all statuses in front of them.
 */
const statuses = { open: 'To be paid', unpaid: 'Unpaid', partial: 'Partly paid', paid: 'Paid' };

/** Amounts in US dollars stand without a sign. */
function amount({ currency }: ListedBill, cents: number): Content {
  // The currency's own format is used only for an amount that isn't zero in a currency other than
  // USD. 12500 cents in EUR go through formatCents, while 0 cents in EUR, or a bill without a
  // currency, get the plain decimal.
  return currency && currency !== 'USD' && cents ? html`${formatCents(cents, currency)}` : centsToDecimal(cents);
}

/** It reads itself anew after every change of the journal, so its actions don't ask for that. */
export const billList = mountRecordList<ListedBill, BillSummary>('bills', {
  records: 'bills',
  follows: [onJournalChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (bill) => bill.bill_number ?? '' },
    { title: 'Vendor', show: (bill) => bill.vendor_name ?? 'Unknown' },
    { title: 'Date', className: 'col-date roomy', show: (bill) => bill.bill_date },
    { title: 'Due', className: 'col-date roomy', show: (bill) => bill.due_date ?? '' },
    { title: 'Total', className: 'col-amount roomy', show: (bill) => amount(bill, toCents(bill.total_amount) ?? 0) },
    { title: 'Paid', className: 'col-amount spare', show: (bill) => amount(bill, toCents(bill.amount_paid) ?? 0) },
    { title: 'Balance', className: 'col-amount', leads: true, show: (bill) => amount(bill, balanceCents(bill)) },
    { title: 'Status', className: 'col-status', show: getBillStatusBadge },
  ],
  // Only a missing number falls back to the id, so bill 31 without one is called "bill 31". The
  // Delete action below hands on the raw number instead.
  nameOf: (bill) => bill.bill_number ?? `bill ${bill.id}`,
  rowClass: (bill) => (isVoid(bill) ? 'voided' : ''),
  figures: [
    { title: 'Bills', id: 'billTotalCount', count: (summary) => summary.count },
    { title: 'Owed', id: 'billTotalOwed', amount: (summary) => summary.owed },
    { title: 'Overdue', id: 'billTotalOverdue', amount: (summary) => summary.overdue, isBad: true },
    { title: 'Paid', id: 'billTotalPaid', amount: (summary) => summary.paid },
  ],
  search: {},
  filters: html`<span><select id="billFilterVendor" name="vendor_id" aria-label="Vendor"></select></span>
    <select class="form-select" id="billFilterStatus" name="status" aria-label="Status"><option value="">All statuses</option>
      ${Object.entries(statuses).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
    <span class="date-range"><input class="form-input" type="date" id="billFilterFromDate" name="from_date" aria-label="From">
      to <input class="form-input" type="date" id="billFilterToDate" name="to_date" aria-label="To"></span>`,
  // The query arrives as finished text and is put behind the address as it is. Nothing is caught
  // here, so a failed request rejects to whoever asked for the rows.
  async read(query) {
    const answer = await request<{ bills: ListedBill[]; pagination: Pagination; summary: BillSummary }>(
      'GET',
      `/api/bills?${query}`,
    );
    // The server calls its rows by what they are, the list by what they are to it. Only this line
    // translates between the two.
    return { rows: answer.bills, pagination: answer.pagination, summary: answer.summary };
  },
  // The detail view is loaded when a bill is first opened. Later calls get the same module again,
  // so its dialog isn't mounted twice.
  open: async ({ id }) => (await import('./bill-detail.ts')).viewBillDetail(id),
  rowActions: [
    {
      text: 'Pay',
      icon: 'payment',
      isOffered: isPayable,
      // The vendor comes first and the bill second. Here it is a single id, whereas payTogether
      // hands over an array of ids. The void drops whatever the form answers, so the action itself
      // yields nothing.
      run: async ({ id, vendor_id }) => void (await (await paymentForm()).openRecordBillPaymentModal(vendor_id, id)),
    },
    {
      text: 'Edit',
      icon: 'edit',
      // Drafts and paid bills stay editable. Only the spellings that isVoid knows, in upper or
      // lower case, take the action away.
      isOffered: (bill) => !isVoid(bill),
      run: async ({ id }) => void (await (await billForm()).openEditBillModal(id)),
    },
    { text: 'Copy', icon: 'copy', run: async ({ id }) => void (await (await billForm()).copyBill(id)) },
    { text: 'Delete', icon: 'delete', run: async (bill) => void (await deleteBill(bill.id, bill.bill_number)) },
  ],
  bulkActions: [{ text: 'Pay', icon: 'payment', run: payTogether }],
  // Another currency counts as 0, because its cents can't be added to dollars. A USD bill of
  // 100.00 with 30.00 paid counts its balance of 7000 cents as a decimal. A voided bill counts 0
  // as well, through balanceCents.
  amountOf: (bill) => (bill.currency && bill.currency !== 'USD' ? 0 : centsToDecimal(balanceCents(bill))),
  create: { text: 'New bill', icon: 'add', run: async () => (await billForm()).openNewBillModal() },
  empty: {
    icon: 'bill',
    title: 'No bills yet',
    text: 'Enter what vendors send you. You see what is due, and pay several bills at once.',
  },
  ids: { body: 'billsTableBody' },
});
// This has to come after mountRecordList, whose filters contain the select. The cast would hide
// from the type checker that the element isn't there yet.
vendorPicker(document.getElementById('billFilterVendor') as HTMLSelectElement, {
  placeholder: 'All Vendors',
  waits: true,
});
// Handing over a function puts off reading the rows until it is called, so that it can give those
// of the latest load and not the ones from when this module ran.
publishValue('allBillsList', () => billList.rows);
// What was ticked to be paid is paid now.
onModalSaved(({ id }) => id === 'recordBillPaymentModal' && billList.tick([]));

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadBills(): Promise<void> {
  // Without an open company there is nothing to ask for, so the list stays as it is and no request
  // goes out.
  if (state.companyId === null) return;
  // showFailure takes the rejection, so the promise resolves either way. A caller can wait for the
  // end of the load but can't learn from it whether the load succeeded.
  await billList.load().catch(showFailure);
}

export const clearBillFilters = () => billList.filter();

/**
 * These two constants stand below the list that uses them. That works because the actions call
 * them only on a click, when the whole module has run; calling them while the list is being
 * mounted would throw.
 */
const billForm = () => import('./bill-form.ts');
const paymentForm = () => import('../payments/payment-form.ts');

/**
 * Opens one payment for several ticked bills. Bills that can't be paid are dropped before the
 * vendors are compared: of two open bills of vendor 7 and a paid one of vendor 9, the two of
 * vendor 7 go to the form. As a function declaration it can be named in bulkActions above.
 */
async function payTogether(bills: ListedBill[]): Promise<void> {
  const open = bills.filter(isPayable);
  // The first payable bill does two jobs: when it is missing there is nothing to pay, and
  // otherwise its vendor is the one that the others must share.
  const [first] = open;
  if (!first) showNotice('These bills are paid already', 'info');
  else if (open.some((bill) => bill.vendor_id !== first.vendor_id))
    showNotice('One payment goes to one vendor. Tick bills of the same vendor.', 'warning');
  else
    await (await paymentForm()).openRecordBillPaymentModal(
      first.vendor_id,
      open.map(({ id }) => id),
    );
}
