// Payments that were recorded on one invoice each, before a payment could pay several. They can be read, and their entries
// voided or deleted as any other.
import { factList } from '../../../documents/browser/document-view.ts';
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { StoredEntry } from '../../../ledger/browser/journal/journal-lines.ts';

interface OlderPayment {
  invoice_number: string;
  amount: string;
  payment_date: string;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
}

/** False when the entry is no such payment. */
export async function openPaymentOfEntry({ id, transaction_type: type }: StoredEntry): Promise<boolean> {
  if (type !== 'Invoice Payment') return false;
  const [payment] = await request<{ id: number }[]>('GET', `/api/invoice-payments?transaction_id=${id}`);
  if (payment) await openEditPaymentModal(payment.id);
  else showNotice('Invoice payment details not found', 'error');
  return true;
}

/** By the id that `/api/invoice-payments` lists. */
export async function openEditPaymentModal(paymentId: number | string): Promise<void> {
  const payment = await request<OlderPayment>('GET', `/api/invoice-payments/${paymentId}`);
  await messageDialog(
    `Payment of invoice ${payment.invoice_number}`,
    factList([
      ['Amount', formatCurrencyWithSymbol(payment.amount)],
      ['Date', formatDateDisplay(payment.payment_date)],
      ['Method', payment.payment_method ?? ''],
      ['Reference', payment.reference_number ?? ''],
      ['Notes', payment.notes ?? ''],
    ]),
  );
}
