// Transfers to vendors that were still under way when somebody last looked. Nobody tells this program what became of them, so
// it asks when their vendor or bill opens.
import { findOwner } from '../../../frame/browser/entries.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { booksChanged } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';

interface Transfer {
  id: number;
  /** What it pays, where that isn't a vendor. */
  owner_type: string | null;
  owner_id: number | null;
  vendor_id: number | null;
  vendor_name: string | null;
  amount: string;
  status: string;
  is_booked: boolean;
}

const settled = ['completed', 'failed', 'returned', 'unclear'];

/** The books lack a transfer that has arrived when the server stopped before booking it. */
const isOpen = ({ status, is_booked: isBooked }: Transfer) =>
  !settled.includes(status) || (status === 'completed' && !isBooked);

/** Answers whether bills have changed: those of a transfer that has failed or come back are open again, which it says. */
export async function followOpenTransfers(vendorId: number | null): Promise<boolean> {
  if (!vendorId || !mayWrite()) return false;
  let isChanged = false;
  // What can't be found out now is asked for the next time.
  const transfers = await request<Transfer[]>('GET', `/api/bank-transfers?vendor_id=${vendorId}`).catch(() => []);
  for (const transfer of transfers.filter(isOpen)) {
    const path = `/api/bank-transfers/${transfer.id}/check-status`;
    const now = await request<{ status: string; reopenedYears?: ReopenedYear[] }>('POST', path, {}).catch(() => null);
    // Asking has booked it.
    if (now && !transfer.is_booked) isChanged = true;
    if (now?.status !== 'failed' && now?.status !== 'returned') continue;
    const what = now.status === 'failed' ? 'failed' : 'came back';
    const sum = formatMoney(toCents(transfer.amount) ?? 0);
    showNotice(
      `The transfer of ${sum} to ${transfer.vendor_name} ${what}. Its bills are open again.`,
      'warning',
      null,
      15_000,
    );
    booksChanged(now);
    isChanged = true;
  }
  return isChanged;
}

/** Opens the vendor or the record that the transfer was for. */
export async function openTransfer(id: number): Promise<void> {
  const [transfer] = await request<Transfer[]>('GET', `/api/bank-transfers?id=${id}`);
  if (transfer?.owner_id) await findOwner(transfer.owner_type)?.(transfer.owner_id);
  else if (transfer?.vendor_id) await showContent('vendor', undefined, { id: String(transfer.vendor_id) });
}
