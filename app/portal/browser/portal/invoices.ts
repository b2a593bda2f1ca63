// What the customer was billed and has paid.

import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { sentenceOf } from '../../../frame/browser/small-page.ts';
import type { PublicInvoice, PublicInvoiceLine } from '../../../receivables/common/public-invoice.ts';
import type { PortalInvoice, PortalPayment } from '../../common/portal.ts';
import { invoiceLines, sumUnlessZero } from '../invoice-lines.ts';
import { byId, messagePlace, portal, showMessage } from './session.ts';

/**
 * A date without a time is parsed as midnight UTC. Formatted in a zone west of that, 2026-03-05
 * would show as the 4th, so the format is fixed to UTC as well.
 */
const dateFormat = new Intl.DateTimeFormat(undefined, { timeZone: 'UTC' });
/**
 * Only the first ten characters count, so a full timestamp shows the day it is written with. Null,
 * undefined and empty text give "N/A", while text that is no date makes the format throw.
 */
export const localDate = (date: string | null | undefined) =>
  date ? dateFormat.format(Date.parse(date.slice(0, 10))) : 'N/A';

/**
 * Each value is the ending of a badge class, so a new one needs a style to match.
 */
export type Look = 'success' | 'warning' | 'danger' | 'accent';

/** A status without a label of its own shows its own text. */
export function label(status: string, labels: Record<string, readonly [text: string, look: Look]>): Content {
  // Checks own properties only; a status such as "constructor" would otherwise find something
  // inherited from Object.
  const known = Object.hasOwn(labels, status) ? labels[status]! : null;
  return known ? html`<span class="badge badge-${known[1]}">${known[0]}</span>` : status;
}

/**
 * The const assertion keeps each entry a pair of text and look; as plain arrays of strings they
 * would not fit what label accepts.
 */
const invoiceLabels = {
  paid: ['Paid', 'success'],
  unpaid: ['Unpaid', 'warning'],
  overdue: ['Overdue', 'danger'],
  draft: ['Draft', 'accent'],
} as const;

/**
 * Serves both the dashboard and the full list. The button's accessible name includes the number,
 * such as "View INV-0002", since a row of buttons all called "View" could not be told apart.
 */
function invoiceTable(invoices: readonly PortalInvoice[]): Content {
  if (invoices.length === 0) return html`<p>No invoices found</p>`;
  const row = (
    invoice: PortalInvoice,
  ) => html`<tr><td>${invoice.invoice_number}</td><td>${localDate(invoice.invoice_date)}</td>
    <td data-label="Due">${localDate(invoice.due_date)}</td><td class="amount">${formatCurrencyWithSymbol(invoice.total_amount, invoice.currency)}</td>
    <td>${label(invoice.status, invoiceLabels)}</td>
    <td><button type="button" class="btn" aria-label="View ${invoice.invoice_number}" @click=${() => viewInvoice(invoice.id)}>View</button></td></tr>`;
  return html`<table class="records"><thead><tr><th>Invoice #</th><th>Date</th><th>Due Date</th><th class="amount">Amount</th><th>Status</th><th>Action</th></tr></thead>
    <tbody>${invoices.map(row)}</tbody></table>`;
}

/** False when it could not be read: then the screen stays as it was. */
export async function loadDashboard(): Promise<boolean> {
  try {
    // Nothing on the screen is touched until the answer is there, so a failed request leaves the
    // earlier figures standing, and the caller learns of it from the result.
    const { customer, summary, recentInvoices } = await portal('GET', 'dashboard');
    byId('customerName').textContent = customer.customer_name;
    byId('totalInvoices').textContent = summary.totalInvoices;
    byId('unpaidAmount').textContent = formatCurrencyWithSymbol(summary.unpaidAmount);
    byId('activeSubscriptions').textContent = summary.activeSubscriptions;
    draw(byId('recentInvoices'), invoiceTable(recentInvoices));
    return true;
  } catch {
    return false;
  }
}

/** Fills a list, or says in its place that it could not be read. */
export async function fillList(id: string, failure: string, read: () => Promise<Content>): Promise<void> {
  try {
    draw(byId(id), await read());
  } catch {
    draw(byId(id), html`<p class="text-danger">${failure}</p>`);
  }
}

export function loadInvoices(): Promise<void> {
  return fillList('invoiceList', 'Failed to load invoices', async () =>
    invoiceTable((await portal('GET', 'invoices?page=1&limit=50')).invoices),
  );
}

export function loadPayments(): Promise<void> {
  // Empty text counts as missing here, just like null, and shows "N/A".
  const row = (
    payment: PortalPayment,
  ) => html`<tr><td>${localDate(payment.payment_date)}</td><td>${payment.invoice_number}</td>
    <td class="amount">${formatCurrencyWithSymbol(payment.amount, payment.currency)}</td>
    <td>${payment.payment_method || 'N/A'}</td><td data-label="Reference">${payment.reference_number || 'N/A'}</td></tr>`;
  return fillList('paymentList', 'Failed to load payment history', async () => {
    const { payments } = await portal<{ payments: PortalPayment[] }>('GET', 'payments?page=1&limit=50');
    if (payments.length === 0) return html`<p>No payments found</p>`;
    return html`<table class="records"><thead><tr><th>Date</th><th>Invoice #</th><th class="amount">Amount</th><th>Method</th><th>Reference</th></tr></thead>
      <tbody>${payments.map(row)}</tbody></table>`;
  });
}

/**
 * Starts out empty; viewInvoice draws the content, including the heading that labels the dialog.
 */
export const invoiceDialog = (): TemplateResult =>
  html`<dialog id="invoiceDialog" aria-labelledby="invoiceTitle"><div class="stack" id="invoiceContent"></div></dialog>`;

interface InvoiceAnswer {
  invoice: PublicInvoice;
  items: PublicInvoiceLine[];
  payments: PortalPayment[];
}

/**
 * The content is drawn before the dialog opens, so the previous invoice is never shown while the
 * new one loads. A failure opens the dialog too, with the reason and a way to close it.
 */
export async function viewInvoice(id: number): Promise<void> {
  const dialog = byId<HTMLDialogElement>('invoiceDialog');
  try {
    draw(byId('invoiceContent'), invoiceTemplate(await portal<InvoiceAnswer>('GET', `invoices/${id}`)));
  } catch (error) {
    draw(byId('invoiceContent'), html`<p class="text-danger">${sentenceOf(error)}</p>${closeButton}`);
  }
  // showModal is skipped for a dialog that is already open, where only the content changes.
  if (!dialog.open) dialog.showModal();
}

/**
 * Built once when the module loads, but the dialog is looked up at the click, because it is not on
 * the page yet at that time.
 */
const closeButton = html`<div class="buttons"><button type="button" class="btn"
  @click=${() => byId<HTMLDialogElement>('invoiceDialog').close()}>Close</button></div>`;

function invoiceTemplate({ invoice, items, payments }: InvoiceAnswer): Content {
  const money = (amount: string) => formatCurrencyWithSymbol(amount, invoice.currency);
  // The balance arrives as text, and "0.00" would count as true, so it is turned into a number
  // first. "42.00" brings the button to pay; zero or a negative balance does not.
  const owes = Number(invoice.balance_due) > 0;
  // The sums read downwards as a calculation: a total of 1200 with one payment of 600 ends in a
  // balance due of 600. Every payment has a line of its own with its date.
  return html`<h2 id="invoiceTitle">Invoice ${invoice.invoice_number}</h2>
    <p>${invoice.company_name}<br><span class="text-muted">${[invoice.company_phone, invoice.company_email].filter(Boolean).join(' · ')}</span></p>
    <p>${localDate(invoice.invoice_date)}${invoice.due_date ? `, due ${localDate(invoice.due_date)}` : ''}</p>
    ${invoiceLines(items, money, [
      sumUnlessZero('Tax', invoice.tax_amount),
      sumUnlessZero('Discount', invoice.discount_amount),
      ['Total', invoice.total_amount],
      ...payments.map((payment) => [`Paid ${localDate(payment.payment_date)}`, payment.amount] as const),
      ['Balance due', invoice.balance_due],
    ])}
    ${invoice.notes ? html`<p class="lines">${invoice.notes}</p>` : nothing}
    ${messagePlace('invoiceMessage')}
    <div class="buttons">${owes ? html`<button type="button" class="btn btn-primary" @click=${() => payInvoice(invoice.id)}>Pay ${money(invoice.balance_due)}</button>` : nothing}</div>
    ${closeButton}`;
}

/**
 * The link is requested only at the click, and success leaves the portal for the payment page. A
 * failure keeps the dialog open and is shown above its buttons.
 */
async function payInvoice(id: number): Promise<void> {
  try {
    const { url } = await portal('POST', `invoices/${id}/payment-link`);
    // The server that has sent this page may be known by another address outside.
    location.href = new URL(url).pathname;
  } catch (error) {
    showMessage('invoiceMessage', sentenceOf(error));
  }
}
