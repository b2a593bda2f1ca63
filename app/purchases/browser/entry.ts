// What buying and paying offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Each of these constants is a function, so naming it in the tables below loads nothing. The
 * import starts when it is called, and later calls get the same module, so that its modals and
 * lists are mounted once however many ways lead to it.
 */
const vendors = () => import('./vendors/vendors.ts');
const vendor = () => import('./vendors/vendor.ts');
const billForm = () => import('./bills/bill-form.ts');
/**
 * Three ways lead here: the modal's id, the published viewBillDetail and the owner "bill" at the
 * end.
 */
const billDetail = () => import('./bills/bill-detail.ts');
const paymentForm = () => import('./payments/payment-form.ts');
/**
 * Has no modal in the table below. It is reached through the published followOpenTransfers and,
 * for a bank transfer, through openTransfer.
 */
const openTransfers = () => import('./payments/open-transfers.ts');
const orderForm = () => import('./orders/order-form.ts');
/**
 * One module mounts two modals, for applying a credit and for recording a refund. Both ids point
 * to it, and loading it for one brings the other along.
 */
const creditUses = () => import('./credits/credit-uses.ts');
/**
 * The modal listed for this module is the choice of a vendor, quickVendorSelectModal, while the
 * quick action starts from openQuickBillModal.
 */
const quickBill = () => import('./quick/quick-bill.ts');
const quickPay = () => import('./quick/quick-pay.ts');
const quickExpense = () => import('./quick/quick-expense.ts');
/**
 * Serves the modal for editing a payment and also the owner "bill payment", which opens a payment
 * by its id.
 */
const paymentEdit = () => import('./payments/payment-edit.ts');

/**
 * Ties names to the modules behind them: views by name, modals by id, functions by their exported
 * name and records by their kind. The names are plain text, so a modal's id must be the one its
 * module mounts it with, and a published name must match an export. Renaming either means changing
 * it here too.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'vendors',
      contentId: 'vendorsContent',
      title: 'Vendors',
      icon: 'vendor',
      group: 'Purchases',
      leads: true,
      load: vendors,
    },
    { view: 'vendor', contentId: 'vendorDetailView', title: 'Vendor', icon: 'vendor', load: vendor },
    {
      view: 'bills',
      contentId: 'billsContent',
      title: 'Bills',
      icon: 'bill',
      group: 'Purchases',
      // Loading this module is what mounts the list of bills, as it does so while it runs. The
      // same import stands again among the published functions and yields the same list.
      load: () => import('./bills/bills.ts'),
    },
    {
      view: 'purchase-orders',
      contentId: 'purchaseOrdersContent',
      title: 'Purchase Orders',
      icon: 'product',
      group: 'Purchases',
      // Purchase orders are spread over several modules, so that showing the list doesn't by
      // itself ask this table for the form, the detail view or the receipt.
      load: () => import('./orders/orders.ts'),
    },
  ],
  modals: [
    { id: 'newBillModal', load: billForm },
    { id: 'billDetailModal', load: billDetail },
    { id: 'recordBillPaymentModal', load: paymentForm },
    { id: 'editBillPaymentModal', load: paymentEdit },
    { id: 'moveBillPaymentModal', load: () => import('./payments/payment-move.ts') },
    { id: 'vendorCreditModal', load: () => import('./credits/credit-form.ts') },
    { id: 'vendorCreditDetailModal', load: () => import('./credits/credit-detail.ts') },
    { id: 'newPurchaseOrderModal', load: orderForm },
    { id: 'purchaseOrderDetailModal', load: () => import('./orders/order-detail.ts') },
    { id: 'receivePOModal', load: () => import('./orders/order-receipt.ts') },
    { id: 'applyCreditModal', load: creditUses },
    { id: 'vendorRefundModal', load: creditUses },
    { id: 'quickVendorSelectModal', load: quickBill },
    { id: 'quickPayBillModal', load: quickPay },
    { id: 'quickExpenseModal', load: quickExpense },
  ],
  published: [
    offer(vendors, 'loadVendors', 'renderVendors'),
    offer(vendor, 'loadVendorHistory', 'loadVendorSummary', 'viewVendorDetail'),
    offer(() => import('./bills/bills.ts'), 'clearBillFilters', 'loadBills'),
    offer(billForm, 'copyBill', 'openBillModal', 'openEditBillModal', 'openNewBillModal', 'saveBill', 'updateBillItem'),
    offer(billDetail, 'viewBillDetail'),
    offer(() => import('./bills/bill-actions.ts'), 'deleteBill'),
    offer(paymentForm, 'openRecordBillPaymentModal', 'selectBillForPayment'),
    offer(openTransfers, 'followOpenTransfers'),
    offer(paymentEdit, 'openEditBillPaymentModal'),
    offer(() => import('./payments/payment-actions.ts'), 'deleteBillPaymentByTransaction', 'removeBillPaymentFromBill'),
    offer(() => import('./payments/payment-move.ts'), 'openMoveBillPaymentModal'),
    offer(() => import('./payments/unapplied-payments.ts'), 'applyUnappliedPaymentToBill'),
    offer(() => import('./orders/orders.ts'), 'loadPurchaseOrders'),
    offer(orderForm, 'editPurchaseOrder', 'openNewPurchaseOrderModal'),
    offer(
      () => import('./orders/order-detail.ts'),
      'cancelPoEncumbrance',
      'encumberPurchaseOrder',
      'openPurchaseOrderDetailModal',
    ),
    offer(() => import('./orders/order-actions.ts'), 'convertPOToBill', 'deletePurchaseOrder'),
    offer(() => import('./orders/order-receipt.ts'), 'openReceivePOModal'),
    offer(() => import('./credits/credit-form.ts'), 'openVendorCreditModal'),
    offer(creditUses, 'applyVendorCredit', 'deleteVendorCredit', 'openVendorRefundModal'),
    offer(quickBill, 'addVendorFromQuickSelect', 'closeQuickVendorSelectModal', 'openQuickBillModal'),
    offer(quickPay, 'loadOpenBillsForPayment', 'openQuickPayBillModal'),
    offer(
      quickExpense,
      'closeQuickExpenseModal',
      'openExpenseModal',
      'openQuickExpenseModal',
      'openSpentMoneyModal',
      'submitQuickExpense',
    ),
  ],
  quickActions: [
    { label: 'Expense', group: 'Purchases', run: async () => (await quickExpense()).openQuickExpenseModal() },
    { label: 'Bill', group: 'Purchases', run: async () => (await quickBill()).openQuickBillModal() },
    { label: 'Pay a bill', group: 'Purchases', run: async () => (await quickPay()).openQuickPayBillModal() },
    { label: 'Purchase order', group: 'Purchases', run: async () => (await orderForm()).openNewPurchaseOrderModal() },
  ],
  owners: {
    'purchase order': async (id) => (await import('./orders/order-detail.ts')).openPurchaseOrderDetailModal(id),
    // An encumbrance opens the purchase order it belongs to, through the same call as the order
    // itself. The id given for it must therefore be that of the order.
    encumbrance: async (id) => (await import('./orders/order-detail.ts')).openPurchaseOrderDetailModal(id),
    // An owner is opened by its id alone. The module is loaded first and then asked to show the
    // record, so the promise also covers a failed import.
    bill: async (id) => (await billDetail()).viewBillDetail(id),
    'bill payment': async (id) => (await paymentEdit()).openEditBillPaymentModal(id),
    'bank transfer': async (id) => (await openTransfers()).openTransfer(id),
    'vendor credit': async (id) => (await import('./credits/credit-detail.ts')).viewVendorCredit(id),
  },
};
