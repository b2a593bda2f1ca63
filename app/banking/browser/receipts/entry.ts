// What filing receipts offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { fill } from '../../../frame/browser/places.ts';
import { billReceipts } from '../../../purchases/browser/places.ts';
import { onReceiptsChanged } from './receipt-changes.ts';

/**
 * Each loader imports its module on first use, and later calls get the same instance with its
 * state. A static import of one of these modules here would load it together with this entry.
 */
const scanner = () => import('./receipts.ts');
const upload = () => import('./receipt-upload.ts');
const review = () => import('./receipt-review.ts');
const preview = () => import('./receipt-preview.ts');
const bills = () => import('./receipt-bills.ts');

/**
 * The parts are tied together by plain strings: each modal id repeats the `modalId` of the module
 * its loader brings, and the names offered for the dialogs are exports of those modules. Renaming
 * one side means renaming the other.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'receipts',
      contentId: 'receiptsContent',
      title: 'Receipt Scanner',
      icon: 'attach',
      group: 'Purchases',
      load: scanner,
    },
  ],
  modals: [
    { id: 'receiptUploadModal', load: upload },
    { id: 'receiptReviewModal', load: review },
    { id: 'receiptPreviewModal', load: preview },
    { id: 'attachReceiptOverlay', load: bills },
  ],
  published: [
    offer(scanner, 'deleteReceipt', 'loadReceipts'),
    offer(
      upload,
      'closeReceiptUploadModal',
      'handleReceiptDrop',
      'openReceiptUploadModal',
      'openVendorReceiptUpload',
      'previewReceiptFile',
      'uploadReceipt',
    ),
    offer(review, 'handleReviewVendorChange', 'openReceiptReview', 'quickCreateVendorFromReceipt'),
    offer(preview, 'closeReceiptPreviewModal', 'downloadPreviewedReceipt', 'viewReceiptFile'),
    offer(bills, 'linkReceiptToBill', 'openAttachReceipt', 'unlinkReceiptFromBill'),
    offer(() => import('./vendor-documents.ts'), 'loadVendorDocuments'),
  ],
  fills: [
    fill(billReceipts, {
      // Purchases reaches these through the place it declares, so it needs no import from here.
      // Note the order in `detach`: the receipt comes first, then the bill.
      attach: async (billId) => (await bills()).openAttachReceipt(billId),
      view: async (receiptId, name) => (await preview()).viewReceiptFile(receiptId, name),
      detach: async (receiptId, billId) => (await bills()).unlinkReceiptFromBill(receiptId, billId),
    }),
  ],
  partyPanels: [
    {
      of: 'vendor',
      id: 'documents',
      title: 'Documents',
      // The first argument isn't needed, as the panel is registered for vendors alone. It follows
      // `onReceiptsChanged`, which uploads and reviews set off.
      fill: async (_, id) => (await import('./vendor-documents.ts')).loadVendorDocuments(id),
      follows: [onReceiptsChanged],
    },
  ],
  quickActions: [
    { label: 'Receipt', group: 'Purchases', run: async () => (await upload()).openReceiptUploadModal('receipt') },
  ],
};
