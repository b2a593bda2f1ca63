// What can be done with a stored invoice, from its view and from its row in the list.
import { sendDocument } from '../../../documents/browser/email-dialog.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { confirmDialog, messageDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { InvoiceDetail, ListedInvoice, SavedInvoice } from '../../common/invoices.ts';

const invoicePath = (id: number) => `/api/invoices/${id}`;

/** Puts a draft into the books and offers to send it. True when it was done. */
export async function finalizeInvoice(invoice: ListedInvoice): Promise<boolean> {
  const agrees = await confirmDialog({
    title: `Finalize invoice ${invoice.invoice_number}`,
    message: `Finalize this invoice? This marks it as sent and posts the accounting transaction to your books. (It does NOT email the customer — you'll be offered that next.)`,
    confirmText: 'Finalize',
  });
  if (!agrees) return false;
  try {
    const saved = await changeJournal<SavedInvoice>('create', 'POST', `${invoicePath(invoice.id)}/send`);
    if (!saved) return false;
    showNotice('Invoice finalized and posted to your books!', 'success');
    if (saved.inventory_warning) showNotice(saved.inventory_warning, 'warning', null, 10_000);
    booksChanged(saved);
  } catch (error) {
    showFailure(error, '', 'Failed to send invoice');
    return false;
  }
  return true;
}

/** After finalizing: the customer's copy is the next step. */
export async function offerToSend(invoice: ListedInvoice): Promise<void> {
  if (!invoice.customer_email) {
    showNotice('Tip: add an email address to this customer to email invoices directly.', 'info');
    return;
  }
  const agrees = await confirmDialog({
    title: 'Email the invoice',
    message: 'Invoice finalized. Email it to the customer now?',
    confirmText: 'Email it',
    cancelText: 'Not now',
  });
  if (agrees) await emailInvoice(invoice.id);
}

/** Sends the invoice to its customer. */
export async function emailInvoice(id: number): Promise<boolean> {
  const invoice = await request<InvoiceDetail>('GET', invoicePath(id));
  if (!invoice.customer_email) {
    showNotice('This customer has no email address. Add one to the customer first.', 'warning');
    return false;
  }
  return sendDocument({
    title: 'Email Invoice',
    recipient: `To: ${invoice.customer_email}`,
    contacts: { customerId: invoice.customer_id, mark: 'receives_invoices' },
    path: `${invoicePath(id)}/email`,
    sent: `Invoice ${invoice.invoice_number} emailed to ${invoice.customer_email}`,
    failure: 'Failed to email invoice',
  });
}

/** Deletes the invoice after asking. True when it is gone. */
export async function deleteInvoice(id: number): Promise<boolean> {
  const invoice = await request<InvoiceDetail>('GET', invoicePath(id)).catch(() => null);
  const paidCents = toCents(invoice?.amount_paid) ?? 0;
  const paid = formatMoney(paidCents);
  const warning = `WARNING: This invoice has ${paid} in payments recorded. Deleting will reverse all accounting entries.`;
  const question = `Are you sure you want to delete ${invoice ? `invoice ${invoice.invoice_number}` : 'this invoice'}?`;
  try {
    return await deleteRecord(invoicePath(id), 'invoice', paidCents > 0 ? `${question}\n\n${warning}` : question, {
      done: 'Invoice deleted successfully',
      send: toBooks('delete'),
    });
  } catch (error) {
    await explainRefusal(error, paidCents > 0 ? paid : null);
    return false;
  }
}

/** An invoice with payments has to lose them first; what stands in a locked period stays. */
async function explainRefusal(error: unknown, paid: string | null): Promise<void> {
  const { status, message } = error instanceof RequestError ? error : { status: 0, message: '' };
  const isLocked = status === 403 || /lock date/i.test(message);
  if (isLocked || !/payment|transaction|cannot delete/i.test(message)) {
    showFailure(error, '', 'Failed to delete invoice. Please try again.');
    return;
  }
  await messageDialog(
    'Cannot Delete Invoice',
    html`${message}${paid && `\n\nThis invoice has ${paid} in payments applied.`}

To delete this invoice:
1. First, go to the customer's payment history
2. Delete or void the payment(s) applied to this invoice
3. Then return here to delete the invoice`,
  );
}
