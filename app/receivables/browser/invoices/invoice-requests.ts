// Asking for the money of an invoice, and looking whether it has come in online.

import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { InvoiceDetail } from '../../../sales/common/invoices.ts';

interface Reminder {
  sent_at: string;
  success: boolean;
}

/** Reminds the customer by e-mail, after saying when that was done the last time. */
export async function sendReminder({
  id,
  customer_email: address,
  invoice_number: number,
}: InvoiceDetail): Promise<void> {
  if (!address) {
    showNotice('This customer has no email address. Add one to the customer first.', 'warning');
    return;
  }
  try {
    const reminders = await request<Reminder[]>('GET', `/api/invoices/${id}/reminders`);
    // Takes the first successful reminder in the list, so the wording holds as long as the answer
    // comes newest first. Failed attempts are passed over: when the list holds nothing but
    // failures, the question says that it is the first one.
    const last = reminders.find(({ success }) => success);
    const before = last ? `The last reminder went out on ${formatMoment(last.sent_at)}.` : 'It is the first one.';
    const agrees = await confirmDialog({
      title: 'Send reminder',
      message: `Remind ${address} of invoice ${number}? ${before}`,
      confirmText: 'Send',
    });
    if (!agrees) return;
    const answer = await showProgress('Sending…', request('POST', `/api/invoices/${id}/send-reminder`));
    // A mailto link hands the message to the user's mail program and leaves the page where it is,
    // so the notice below can still appear.
    if (answer.mailto_link) window.location.href = answer.mailto_link;
    // A missing note is filtered out before joining, so no stray full stop follows the message. A
    // note also turns the notice from a success into plain information.
    showNotice([answer.message, answer.note].filter(Boolean).join('. '), answer.note ? 'info' : 'success');
  } catch (error) {
    showFailure(error, '', 'Failed to send reminder');
  }
}

/** Asks Stripe whether the invoice's link was paid, and books what was. */
export async function checkPayment(invoiceId: number): Promise<void> {
  try {
    const path = `/api/invoices/${invoiceId}/check-payment`;
    const answer = await showProgress('Asking Stripe…', request('POST', path));
    showNotice(answer.message ?? answer.reason, answer.paid ? 'success' : 'info');
    // Whoever follows the journal is told only when the answer says that the invoice is paid.
    if (answer.paid) journalChanged();
  } catch (error) {
    showFailure(error, '', 'Failed to check payment status');
  }
}
