// One vendor: what they are owed and why, and what can be done with their bills, payments and credits.
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { publishedFunction } from '../../../frame/browser/publish.ts';
import type { HistoryRow } from '../../../parties/browser/party-history.ts';
import { PartyView } from '../../../parties/browser/party-view.ts';
import type { VendorBalance } from '../../../parties/common/party-account.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';

/** Purchases come after parties, so their screens are reached by name. */
const call =
  (name: string) =>
  async (...args: unknown[]): Promise<void> =>
    void (await publishedFunction(name)?.(...args));

const isPayment = ({ type }: HistoryRow) => type === 'bill payment';
const isOpenBill = ({ type, balance }: HistoryRow) => type === 'bill' && Number(balance) > 0;
const isOpenCredit = ({ type, balance }: HistoryRow) => type === 'vendor credit' && Number(balance) < 0;

const view: PartyView<VendorBalance> = new PartyView<VendorBalance>(vendorKind, {
  figures: [
    { title: 'Owed', id: 'vendorOutstanding', amount: (balance) => balance.outstanding },
    { title: 'Overdue', id: 'vendorOverdue', amount: (balance) => balance.overdue, isBad: true },
    { title: 'Open credits', id: 'vendorCredits', amount: (balance) => balance.credits },
    { title: 'Open bills', id: 'vendorOpenBills', count: (balance) => balance.open_bills },
  ],
  tabs: { all: 'All activity', bills: 'Bills', payments: 'Payments', credits: 'Credits', transactions: 'Transactions' },
  panels: {
    documents: {
      id: 'vendorDocumentsTab',
      title: 'Documents',
      fill: (id) => publishedFunction('loadVendorDocuments')?.(id),
    },
  },
  owedOnly: { id: 'vendorHistoryApOnly', name: 'payables_only', text: 'Payables only' },
  emptyText: 'What this vendor bills you and what you pay will stand here, with the balance after each entry.',
  rowActions: [
    {
      text: 'Pay',
      icon: 'payment',
      isOffered: isOpenBill,
      run: ({ record_id }) => call('selectBillForPayment')(record_id, view.current()!.id),
    },
    {
      text: 'Edit',
      icon: 'edit',
      isOffered: isPayment,
      run: ({ record_id }) => call('openEditBillPaymentModal')(record_id),
    },
    {
      text: 'Delete',
      icon: 'delete',
      isOffered: isPayment,
      run: ({ record_id }) => call('deleteBillPaymentByTransaction')(record_id),
    },
    {
      text: 'Apply to a bill',
      icon: 'done',
      isOffered: isOpenCredit,
      run: ({ record_id }) => call('applyVendorCredit')(record_id, view.current()!.id),
    },
    {
      text: 'Record a refund',
      icon: 'refund',
      isOffered: isOpenCredit,
      run: ({ record_id }) => call('openVendorRefundModal')(record_id, view.current()!.id),
    },
    {
      text: 'Delete',
      icon: 'delete',
      isOffered: ({ type }) => type === 'vendor credit',
      run: ({ record_id }) => call('deleteVendorCredit')(record_id, view.current()!.id),
    },
  ],
  due: {
    type: 'bill',
    title: 'Open bills',
    of: ({ due }) => due.map(({ bill_number: number, ...bill }) => ({ ...bill, number: number ?? `Bill #${bill.id}` })),
  },
  actions: html`<button type="button" class="btn writes" @click=${() => view.withParty(({ id }) => call('openVendorCreditModal')(id))}>
      ${icon('refund')}New credit</button>
    <button type="button" class="btn writes" @click=${() => view.withParty(({ id }) => call('openRecordBillPaymentModal')(id))}>
      ${icon('payment')}Pay bills</button>
    <button type="button" class="btn btn-primary writes" @click=${() => view.withParty(({ id }) => call('openNewBillModal')(id))}>
      ${icon('add')}New bill</button>`,
  onShown: ({ id }) => void call('followOpenTransfers')(id),
  edit: async ({ id }) => (await import('../../../parties/browser/vendor-form.ts')).editVendor(id),
});

export const viewVendorDetail = (id: number | string) => view.open(id);
export const loadVendorSummary = (id?: number) => view.loadSummary(id);
export const loadVendorHistory = () => view.loadHistory();
