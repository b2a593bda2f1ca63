// A transfer between two companies, opened from the entry that either of them has of it. It is only taken back whole.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { IntercompanyTransfer } from '../../common/transfers.ts';

export async function openTransfer(id: number): Promise<void> {
  const path = `/api/consolidation/transfers/${id}`;
  const transfer = await latest(openTransfer, request<IntercompanyTransfer>('GET', path));
  if (!transfer) return;
  const { source_company_name: source, dest_company_name: dest, description, reference } = transfer;
  const deleted = 'a deleted company';
  const what = `${formatMoney(toCents(transfer.amount)!)} from ${source ?? deleted} to ${dest ?? deleted} on ${formatDateDisplay(transfer.transfer_date)}`;
  const message = [what, reference, description, ...separated(transfer)].filter(Boolean).join(' · ');
  const title = 'Transfer Between Companies';
  if (transfer.voided_at || !mayWrite()) {
    await messageDialog(title, transfer.voided_at ? `${message}. It was voided in both books.` : message);
    return;
  }
  await askAndSend({
    title,
    message,
    confirmText: 'Void in both books',
    cancelText: 'Close',
    danger: true,
    method: 'POST',
    path: `${path}/void`,
    // The open company knows one of them.
    send: toBooks('void', transfer.source_transaction_id, transfer.dest_transaction_id),
    done: 'Transfer voided in both books',
  });
}

/** Whoever puts a file in the place of a company's books gets new entries, which don't follow the transfer any more. */
function separated({
  source_company_name: source,
  source_transaction_id: sourceEntry,
  dest_company_name: dest,
  dest_transaction_id: destEntry,
}: IntercompanyTransfer): string[] {
  const companies = [sourceEntry === null && source, destEntry === null && dest].filter((name) => name);
  return companies.map((name) => `the books of ${name} were replaced since: void its entry there by itself, too`);
}
