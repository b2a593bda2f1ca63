// A link under which a customer pays an invoice without an account, for whoever passes it on.
import { formatCurrencyWithSymbol } from '../../documents/common/currency-symbols.ts';
import { copyText } from '../../frame/browser/clipboard.ts';
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import type { InvoiceDetail } from '../../sales/common/invoices.ts';

const modalId = 'paymentLinkModal';

// Runs once, when the module is first loaded. The frame and its buttons stay; showPaymentLinkModal
// fills the body and binds the buttons anew for each invoice.
mountModal({
  id: modalId,
  title: 'Payment link',
  size: 'small',
  body: html`<div class="stack" id="paymentLinkContent"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Close</button>
    <button type="button" class="btn" id="paymentLinkMail">Write an e-mail</button>
    <button type="button" class="btn btn-primary" id="paymentLinkCopy">Copy link</button>`,
});

export async function generatePaymentLink(invoiceId: number): Promise<void> {
  // A failed load becomes null, so it gets its own message and no link is requested for an invoice
  // that cannot be shown.
  const invoice = await request<InvoiceDetail>('GET', `/api/invoices/${invoiceId}`).catch(() => null);
  if (!invoice) return void showNotice('Failed to load invoice', 'error');
  try {
    const link = await request('POST', `/api/invoices/${invoiceId}/generate-payment-link`);
    await showPaymentLinkModal(invoice, link.url, link.token, link.warnings);
  } catch (error) {
    // Prefers the server's sentence. Errors without a body, including one thrown while the dialog
    // is being shown, get the general text.
    showNotice((error as { body?: { error?: string } }).body?.error ?? 'Failed to generate payment link', 'error');
  }
}

/** The link holds the token already. */
export async function showPaymentLinkModal(
  invoice: InvoiceDetail,
  url: string,
  _token: string,
  warnings: readonly string[] = [],
): Promise<void> {
  const { invoice_number: number, customer_name, customer_email, balance_due, currency } = invoice;
  draw(
    document.getElementById('paymentLinkContent')!,
    html`<p>${customer_name} pays invoice ${number} here: <strong>${formatCurrencyWithSymbol(balance_due, currency)}</strong></p>
      <input class="form-input" readonly aria-label="Payment link" .value=${url} @focus=${(event: Event) => (event.target as HTMLInputElement).select()}>
      <p class="text-muted">It works for 30 days, for whoever has it.</p>
      ${warnings.length > 0 ? html`<div class="message message-warning">${warnings.map((warning) => html`<p>${warning}</p>`)}</div>` : nothing}`,
  );
  const button = (id: string) => document.getElementById(id) as HTMLButtonElement;
  // Assigning `onclick` replaces the handler of the invoice shown before. With addEventListener, a
  // second opening would copy both links, one after the other.
  button('paymentLinkCopy').onclick = () => copyPaymentLink(url);
  button('paymentLinkMail').onclick = () => {
    const subject = `Invoice ${number}`;
    const body = `Hello ${customer_name},\n\nyou can pay invoice ${number} here:\n\n${url}\n`;
    // Each part is encoded on its own: an `&` in the customer's name would otherwise end the body,
    // and the line breaks have to travel as `%0A`.
    location.href = `mailto:${encodeURIComponent(customer_email ?? '')}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
  };
  await openModal(modalId);
}

/**
 * Also published on its own by entry.ts, so it takes the address as a parameter and does not read
 * it from the dialog.
 */
export async function copyPaymentLink(url: string): Promise<void> {
  if (await copyText(url)) showNotice('Payment link copied to clipboard!', 'success');
  else showNotice('Failed to copy link', 'error');
}
