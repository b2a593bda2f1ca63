// One vendor: what they are owed and why, and what can be done with their bills, payments and credits.
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import type { HistoryRow } from '../../../parties/browser/party-history.ts';
import { PartyView } from '../../../parties/browser/party-view.ts';
import type { VendorBalance } from '../../../parties/common/party-account.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import { followOpenTransfers } from '../payments/open-transfers.ts';

/**
 * These forms are loaded when first needed, which keeps them out of the initial load; later calls
 * get the same module again.
 */
const billForm = () => import('../bills/bill-form.ts');
const paymentForm = () => import('../payments/payment-form.ts');
const paymentEdit = () => import('../payments/payment-edit.ts');
const paymentActions = () => import('../payments/payment-actions.ts');
const creditForm = () => import('../credits/credit-form.ts');
const creditUses = () => import('../credits/credit-uses.ts');

const isPayment = ({ type }: HistoryRow) => type === 'bill payment';
/**
 * A bill with nothing left to pay, or with a null balance, gives 0 and isn't open.
 */
const isOpenBill = ({ type, balance }: HistoryRow) => type === 'bill' && Number(balance) > 0;
/**
 * Credits carry their balance with the opposite sign: -50.00 is still to be used, and 0 is used
 * up.
 */
const isOpenCredit = ({ type, balance }: HistoryRow) => type === 'vendor credit' && Number(balance) < 0;

/**
 * The settings refer to view itself, which works because those functions run only after it has
 * been assigned. The buttons can name enterBill, payBills and writeCredit before they appear, as
 * function declarations are hoisted.
 */
const view: PartyView<VendorBalance> = new PartyView<VendorBalance>(vendorKind, {
  figures: [
    { title: 'Owed', id: 'vendorOutstanding', amount: (balance) => balance.outstanding },
    { title: 'Overdue', id: 'vendorOverdue', amount: (balance) => balance.overdue, isBad: true },
    { title: 'Open credits', id: 'vendorCredits', amount: (balance) => balance.credits },
    { title: 'Open bills', id: 'vendorOpenBills', count: (balance) => balance.open_bills },
  ],
  tabs: { all: 'All activity', bills: 'Bills', payments: 'Payments', credits: 'Credits', transactions: 'Transactions' },
  owedOnly: { id: 'vendorHistoryApOnly', name: 'payables_only', text: 'Payables only' },
  emptyText: 'What this vendor bills you and what you pay will stand here, with the balance after each entry.',
  rowActions: [
    {
      text: 'Pay',
      icon: 'payment',
      isOffered: isOpenBill,
      // A history row holds the bill's id but not the vendor's, so the vendor comes from the view.
      // One is being shown whenever a row can be clicked, hence the assertion.
      run: async ({ record_id }) =>
        void (await (await paymentForm()).selectBillForPayment(record_id, view.current()!.id)),
    },
    {
      text: 'Edit',
      icon: 'edit',
      isOffered: isPayment,
      // Waits for the form to open and discards its result, as the other row actions do.
      run: async ({ record_id }) => void (await (await paymentEdit()).openEditBillPaymentModal(record_id)),
    },
    {
      text: 'Delete',
      icon: 'delete',
      isOffered: isPayment,
      run: async ({ record_id }) => void (await (await paymentActions()).deleteBillPaymentByTransaction(record_id)),
    },
    {
      text: 'Apply to a bill',
      icon: 'done',
      isOffered: isOpenCredit,
      run: async ({ record_id }) => void (await (await creditUses()).applyVendorCredit(record_id)),
    },
    {
      text: 'Record a refund',
      icon: 'refund',
      isOffered: isOpenCredit,
      run: async ({ record_id }) => void (await (await creditUses()).openVendorRefundModal(record_id)),
    },
    {
      text: 'Delete',
      icon: 'delete',
      // Offered for every credit, even one that is used up, whereas applying and refunding need
      // something left on it.
      isOffered: ({ type }) => type === 'vendor credit',
      run: async ({ record_id }) => void (await (await creditUses()).deleteVendorCredit(record_id)),
    },
  ],
  due: {
    type: 'bill',
    title: 'Open bills',
    // Renames bill_number to number for the list of what is due. A bill with id 12 and no number
    // becomes "Bill #12"; an empty string would stay as it is, since only null and undefined are
    // replaced.
    of: ({ due }) => due.map(({ bill_number: number, ...bill }) => ({ ...bill, number: number ?? `Bill #${bill.id}` })),
  },
  actions: html`<button type="button" class="btn writes" @click=${writeCredit}>
      ${icon('refund')}New credit</button>
    <button type="button" class="btn writes" @click=${payBills}>
      ${icon('payment')}Pay bills</button>
    <button type="button" class="btn btn-primary writes" @click=${enterBill}>
      ${icon('add')}New bill</button>`,
  // Started each time a vendor is shown and not waited for, so the view doesn't depend on its
  // outcome.
  onShown: ({ id }) => void followOpenTransfers(id),
  edit: async ({ id }) => (await import('../../../parties/browser/vendor-form.ts')).editVendor(id),
});

/**
 * The id may be text as well as a number, and is passed on as it comes.
 */
export const viewVendorDetail = (id: number | string) => view.open(id);
/**
 * Without an id the choice of vendor is left to the view.
 */
export const loadVendorSummary = (id?: number) => view.loadSummary(id);
export const loadVendorHistory = () => view.loadHistory();

/**
 * The vendor comes from withParty at the time of the click, so the button follows whichever vendor
 * is open and needn't be drawn again.
 */
function enterBill(): Promise<void> {
  return view.withParty(async ({ id }) => (await billForm()).openNewBillModal(id));
}

/**
 * Starts from the vendor alone, unlike the Pay action on a row, which also names a bill.
 */
function payBills(): Promise<void> {
  return view.withParty(async ({ id }) => (await paymentForm()).openRecordBillPaymentModal(id));
}

/**
 * Hands the open vendor to the credit form in the same way.
 */
function writeCredit(): Promise<void> {
  return view.withParty(async ({ id }) => (await creditForm()).openVendorCreditModal(id));
}
