// What can be done with a stored estimate: send it, note the customer's answer, print it, make an invoice of it, delete it.

import { sendDocument } from '../../../documents/browser/email-dialog.ts';
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { closeModal, confirmDialog } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { newRequestKey, requestFile } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { EstimateInvoice, EstimateStatus, StoredEstimate } from '../../common/estimates.ts';
import { estimatesChanged } from '../changes.ts';

const viewId = 'estimateDetailModal';
const estimatePath = (id: number) => `/api/estimates/${id}`;

/** Sends the estimate to its customer, and it counts as sent. */
export async function sendEstimate(estimate: StoredEstimate): Promise<void> {
  const isSent = await sendDocument({
    title: 'Send Estimate',
    recipient: `To: ${estimate.customer_email || 'customer'} (status will change to "Sent")`,
    contacts: { customerId: estimate.customer_id, mark: 'receives_estimates' },
    path: `${estimatePath(estimate.id)}/send`,
    sent: 'Estimate sent successfully!',
    failure: 'Failed to send estimate',
  });
  if (isSent) await leaveView();
}

/** Sends a copy, which changes nothing. */
export async function emailEstimate(estimate: StoredEstimate): Promise<void> {
  await sendDocument({
    title: 'Email Estimate',
    recipient: `To: ${estimate.customer_email || 'customer'}`,
    contacts: { customerId: estimate.customer_id, mark: 'receives_estimates' },
    path: `${estimatePath(estimate.id)}/email`,
    sent: 'Estimate emailed successfully!',
    failure: 'Failed to email estimate',
  });
}

/** For answers that came by telephone, and for estimates that are to be corrected. */
export async function updateEstimateStatus(id: number, status: EstimateStatus): Promise<void> {
  const name = capitalize(status);
  const isDone = await askAndSend({
    title: 'Change the status',
    message: `Mark this estimate as "${name}"?`,
    confirmText: `Mark as ${status}`,
    method: 'PUT',
    path: `${estimatePath(id)}/status`,
    body: { status },
    done: `Estimate marked as ${name}`,
  });
  if (isDone) await leaveView();
}

export async function downloadEstimatePDF(id: number): Promise<void> {
  saveFile(await requestFile('GET', `${estimatePath(id)}/pdf`));
}

export async function printEstimate(id: number): Promise<void> {
  const paper = openPaper();
  if (paper)
    await printPage(
      paper,
      requestFile('GET', `${estimatePath(id)}/print`).then((page) => page.text()),
    );
}

/** Deletes the estimate after asking. True when it is gone. */
export async function deleteEstimate(id: number): Promise<boolean> {
  const isGone = await deleteRecord(estimatePath(id), 'estimate', 'Are you sure you want to delete this estimate?');
  if (!isGone) return false;
  await estimatesChanged();
  return true;
}

/** Makes one invoice of the whole estimate, and offers to show it. */
export async function convertEstimateToInvoice(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Convert to invoice',
    message: 'Convert this estimate to an invoice? This action cannot be undone.',
    confirmText: 'Convert',
  });
  if (!agrees) return;
  const invoice = await billEstimate(id, 'convert', { request_key: newRequestKey() });
  if (!invoice) return;
  showNotice(`Converted to Invoice ${invoice.invoice_number}!`, 'success');
  await leaveView();
  await offerInvoice(invoice, 'Would you like to view the new invoice?');
}

/** Has the server make an invoice. Null when the user would rather leave a closed year closed. */
export async function billEstimate<Answer extends EstimateInvoice>(
  id: number,
  route: 'convert' | 'progress-invoice' | 'invoice-draws',
  body: { request_key: string; [field: string]: unknown },
): Promise<Answer | null> {
  const invoice = await saveToBooks<Answer>('POST', `${estimatePath(id)}/${route}`, body);
  if (invoice?.inventory_warning) showNotice(invoice.inventory_warning, 'warning', null, 10_000);
  return invoice;
}

/** Leads to the new invoice when the user agrees. */
export async function offerInvoice({ invoice_id }: EstimateInvoice, question: string): Promise<boolean> {
  const agrees = await confirmDialog({
    title: 'View the invoice',
    message: question,
    confirmText: 'View it',
    cancelText: 'Not now',
  });
  if (!agrees) return false;
  await closeModal(viewId);
  await showContent('invoices');
  await (await import('../invoices/invoice-detail.ts')).openInvoiceDetailModal(invoice_id);
  return true;
}

async function leaveView(): Promise<void> {
  await closeModal(viewId);
  await estimatesChanged();
}
