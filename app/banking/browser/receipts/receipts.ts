// All receipts and vendor invoices that were filed, the newest first, and what became of each.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { addStyles, drawInto, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import type { Receipt } from '../../common/receipts/receipts.ts';
import { onReceiptsChanged } from './receipt-changes.ts';
import { receiptStatus, receiptTypes } from './receipt-words.ts';
import styles from './receipts.css' with { type: 'text' };

addStyles(styles);

/**
 * The upload module is fetched when somebody first uploads or drops something. Later calls get the
 * same loaded module, so the two buttons and the drop zone can each call this freely.
 */
const upload = () => import('./receipt-upload.ts');

/**
 * A name in `vendor_name` wins over the one that was read from the document: with null there and
 * 'Harbour Cafe' in `extracted_vendor` the row says 'Harbour Cafe', and with neither it says
 * 'Unknown'. Only null and undefined fall through `??`, so an empty string would be shown as it
 * is.
 */
const list = mountRecordList<Receipt>('receipts', {
  records: 'receipts',
  follows: [onReceiptsChanged],
  columns: [
    { title: 'Date', className: 'col-date', show: (receipt) => receipt.extracted_date ?? '' },
    { title: 'Vendor', show: ({ vendor_name: name, extracted_vendor: read }) => name ?? read ?? 'Unknown' },
    { title: 'File', className: 'roomy', show: (receipt) => receipt.original_filename ?? '' },
    { title: 'Kind', className: 'col-status spare', show: (receipt) => receiptTypes[receipt.receipt_type] },
    { title: 'Amount', className: 'col-amount', leads: true, show: (receipt) => receipt.extracted_amount ?? '' },
    { title: 'Status', className: 'col-status', show: receiptStatus },
  ],
  nameOf: (receipt) => receipt.original_filename ?? `receipt ${receipt.id}`,
  filters: html`<select class="form-select" name="receipt_type" aria-label="Kind"><option value="">All kinds</option>
      ${Object.entries(receiptTypes).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
    <select class="form-select" name="status" aria-label="Status"><option value="">All statuses</option>
      <option value="pending">To review</option><option value="reviewed">Reviewed</option></select>`,
  // `query` goes behind the question mark as it comes, so it has to be an encoded query string
  // already. The server's `receipts` are handed on as `rows`.
  async read(query) {
    const answer = await request<{ receipts: Receipt[]; pagination: Pagination }>('GET', `/api/receipts?${query}`);
    return { rows: answer.receipts, pagination: answer.pagination };
  },
  open: async ({ id }) => (await import('./receipt-review.ts')).openReceiptReview(id),
  rowActions: [
    {
      text: 'View document',
      icon: 'eye',
      reads: true,
      // The inner await loads the module and the outer one waits for the viewer, so a failure of
      // either rejects the promise of `run`.
      run: async ({ id, original_filename: name }) => {
        await (await import('./receipt-preview.ts')).viewReceiptFile(id, name);
      },
    },
    { text: 'Delete', icon: 'delete', run: ({ id }) => deleteReceipt(id) },
  ],
  create: {
    text: 'Upload receipt',
    icon: 'upload',
    run: async () => (await upload()).openReceiptUploadModal('receipt'),
  },
  buttons: [
    {
      text: 'Upload vendor invoice',
      icon: 'upload',
      run: async () => (await upload()).openReceiptUploadModal('vendor_invoice'),
    },
  ],
  empty: {
    icon: 'attach',
    title: 'No receipts yet',
    text: 'Take a picture of a receipt or drop a PDF here. What it says is read for you, and becomes a bill or an expense.',
  },
});

/**
 * The page must hold this element before the module is evaluated. Without it the next statement
 * throws, and the import of the whole module fails.
 */
const body = document.querySelector<HTMLElement>('#receiptsContent .content-body')!;
/**
 * `highlight` and `calm` may be named here because function declarations are hoisted. They use
 * `zone` only when an event comes, and by then it is assigned. The drop is prevented before the
 * first await, as afterwards the browser would already have opened the file itself.
 */
const zone = drawInto(
  body.parentElement!,
  html`<div id="receiptDropZone" class="file-field writes" @dragover=${highlight} @dragleave=${calm}
    @drop=${async (event: DragEvent) => {
      event.preventDefault();
      await (await upload()).handleReceiptDrop(event);
    }}>${icon('upload')}Drop a receipt here: a picture or a PDF</div>`,
);
// Moves the element, not a copy of it, so its listeners stay and `zone` still refers to what is
// seen.
body.before(zone);

function highlight(event: DragEvent): void {
  // An element accepts drops only if the default of dragover is prevented.
  event.preventDefault();
  // Dragover fires again and again while the file is held here; adding a class that is there
  // already changes nothing.
  zone.classList.add('hovered');
}

function calm(): void {
  zone.classList.remove('hovered');
}

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadReceipts(): Promise<void> {
  // Without a company nothing is asked of the server, and the list stays as it is.
  if (state.companyId !== null) await list.load().catch(showFailure);
}

export async function deleteReceipt(id: number): Promise<void> {
  // The catch is there for `deleteRecord`. `loadReceipts` deals with its own failures, so a
  // receipt that was deleted is not reported as 'Delete failed' because reading the list again
  // went wrong.
  try {
    if (await deleteRecord(`/api/receipts/${id}`, 'receipt', 'Delete this receipt?')) await loadReceipts();
  } catch {
    showNotice('Delete failed', 'error');
  }
}
