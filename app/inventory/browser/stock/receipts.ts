// Goods that came in without a bill.

import type { Place } from '../../../frame/browser/address.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { ListedReceipt } from '../../common/stock.ts';
import { openNewReceiptModal } from './receipt-form.ts';
import { viewReceipt } from './stored-records.ts';

let list: RecordList<ListedReceipt> | null = null;

export async function showReceipts(
  container: HTMLElement,
  onPlace: (place: Place) => void,
  place?: Place,
): Promise<void> {
  list ??= mountList(container, onPlace);
  await (place ? list.goTo(place) : list.load());
}

onCompanyChanged(() => list?.reset());

export const loadInventoryReceipts = async (): Promise<void> => list?.load();

/** What was sold of its goods meanwhile counts as sold before it came in. */
export async function deleteInventoryReceipt(receiptId: number): Promise<void> {
  const question =
    'Are you sure you want to delete this inventory receipt? This will reverse all inventory movements and cannot be undone.';
  const isGone = await deleteRecord(`/api/inventory/receipts/${receiptId}`, 'receipt', question, {
    done: 'Receipt deleted successfully',
    send: toBooks('delete'),
  });
  if (isGone) await showContent('inventory', undefined, { tab: 'dashboard' });
}

const mountList = (container: HTMLElement, onPlace: (place: Place) => void) =>
  new RecordList<ListedReceipt>(
    container.appendChild(document.createElement('div')),
    {
      records: 'receipts',
      columns: [
        { title: 'Reference', className: 'col-number', show: (receipt) => receipt.reference_number },
        { title: 'Date', className: 'col-date', show: (receipt) => receipt.receipt_date },
        { title: 'Vendor', show: (receipt) => receipt.vendor_name ?? 'Direct Stock' },
        { title: 'Notes', className: 'spare', show: (receipt) => receipt.notes ?? '' },
        { title: 'Items', className: 'col-count amount roomy', show: (receipt) => String(receipt.item_count) },
        { title: 'Total value', className: 'col-amount', show: (receipt) => receipt.total_value },
      ],
      twoLines: true,
      nameOf: (receipt) => receipt.reference_number,
      read: async () => ({ rows: await request<ListedReceipt[]>('GET', '/api/inventory/receipts') }),
      open: ({ id }) => viewReceipt(id),
      rowActions: [
        { text: 'View Details', icon: 'eye', run: ({ id }) => viewReceipt(id), reads: true },
        { text: 'Delete Receipt', icon: 'delete', run: ({ id }) => deleteInventoryReceipt(id) },
      ],
      empty: {
        icon: 'deposit',
        title: 'No receipts found',
        text: 'Goods that arrive without a bill are received here: they are on the shelf and in the books at once.',
      },
      create: { text: 'Receive your first inventory', icon: 'add', run: () => openNewReceiptModal() },
    },
    onPlace,
  );
