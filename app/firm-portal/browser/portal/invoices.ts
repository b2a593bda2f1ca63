// The company's invoices: what is open, what each of them charges, and the way to pay one.
import { formatCurrencyWithSymbol as money } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, drawInto, html, nothing } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { sentenceOf } from '../../../frame/browser/small-page.ts';
import { invoiceLines, sumUnlessZero } from '../../../portal/browser/invoice-lines.ts';
import type { PublicInvoice, PublicInvoiceLine } from '../../../receivables/common/public-invoice.ts';
import type { ClientInvoice, InvoiceSummary } from '../../common/firm-portal.ts';
import { emptyPlace, fill } from './parts.ts';
import { openPaymentPanel, paymentPanel } from './payment.ts';
import { byId, portal } from './session.ts';

/**
 * The keys are the values of the select and go to the server as the status parameter; listTemplate
 * also tests for "all". The first entry is the one selected when the section is drawn.
 */
const choices = { all: 'All', unpaid: 'Unpaid', partial: 'Partially Paid', paid: 'Paid' };
/**
 * Used both as the limit of a request and as the test for a full page, so the two cannot drift
 * apart.
 */
const pageSize = 100;

export function renderInvoicesSection(place: HTMLElement): void {
  draw(
    place,
    html`<div id="portalInvoiceSummary"></div>
      <section class="card stack"><div class="head-line"><h2>Invoices</h2>
          <select class="form-select" id="invoiceStatusFilter" aria-label="Status" @change=${loadPortalInvoices}>${Object.entries(
            choices,
          ).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></div>
        <div id="portalInvoiceList">Loading invoices...</div></section>
      <dialog id="portalInvoiceDialog" aria-labelledby="portalInvoiceTitle"><div class="stack" id="portalInvoice"></div></dialog>`,
  );
  // Comes after draw because loading looks up the summary, the list and the status filter by their
  // ids.
  void loadPortalInvoices();
}

/**
 * Runs when the section is drawn, when the filter changes and after a payment. The summary is read
 * again each time, though the filter affects only the list.
 */
export async function loadPortalInvoices(): Promise<void> {
  const readSummary = () => portal<{ summary: InvoiceSummary }>('GET', 'client/invoice-summary');
  // Both are read side by side, and each fill reports its own failure in its own place, so a
  // failed summary does not take the list away.
  await Promise.all([
    fill(byId('portalInvoiceSummary'), readSummary, summaryTemplate, 'Failed to load invoice summary'),
    fill(byId('portalInvoiceList'), () => readPage(0), listTemplate, 'Failed to load invoices'),
  ]);
}

async function readPage(offset: number): Promise<ClientInvoice[]> {
  // The filter is read at the time of the request, so the first page and the ones after it use
  // whatever is selected then.
  const status = byId<HTMLSelectElement>('invoiceStatusFilter').value;
  // With "unpaid" selected and 100 rows shown, the next page asks for status=unpaid, limit=100 and
  // offset=100.
  const page = new URLSearchParams({ status, limit: String(pageSize), offset: String(offset) });
  return (await portal<{ invoices: ClientInvoice[] }>('GET', `client/invoices?${page}`)).invoices;
}

/**
 * The overdue count is compared with the string '0', so it has to arrive as text; a number 0 would
 * bring up "(0 overdue)". The sums are formatted without a currency code, unlike those of the
 * rows.
 */
function summaryTemplate({ summary }: { summary: InvoiceSummary }): Content {
  const { open_invoices: open, overdue_invoices: overdue } = summary;
  return html`<dl class="card tiles"><div><dt>Outstanding</dt><dd>${money(summary.total_outstanding)}</dd></div>
    <div><dt>Billed</dt><dd>${money(summary.total_billed)}</dd></div><div><dt>Paid</dt><dd>${money(summary.total_paid)}</dd></div>
    <div><dt>Open invoices</dt><dd>${open}${overdue === '0' ? nothing : html` <span class="text-danger">(${overdue} overdue)</span>`}</dd></div></dl>`;
}

function listTemplate(invoices: readonly ClientInvoice[]): Content {
  // Only chooses the wording for an empty list: no invoice at all, or none with the selected
  // status.
  const isFiltered = byId<HTMLSelectElement>('invoiceStatusFilter').value !== 'all';
  if (invoices.length === 0)
    return emptyPlace('No Invoices', isFiltered ? 'There is none with this status.' : 'Nobody was billed yet.');
  // A full page is the sign that more may follow. With exactly 100 invoices the button does
  // appear, and the next read, coming back empty, removes it.
  return html`<table class="records"><thead><tr><th>Invoice</th><th>Customer</th><th class="roomy">Due</th><th class="amount">Total</th>
      <th class="amount roomy">Balance</th><th>Status</th></tr></thead><tbody id="portalInvoiceRows">${invoices.map(row)}</tbody></table>
    ${invoices.length === pageSize ? html`<button type="button" class="btn btn-wide" @click=${showMore}>Show more</button>` : nothing}`;
}

async function showMore({ currentTarget }: Event): Promise<void> {
  // Has to be taken before the first wait, because the browser clears currentTarget once the event
  // has been handled.
  const button = currentTarget as HTMLButtonElement;
  button.disabled = true;
  const rows = byId('portalInvoiceRows');
  // The number of rows on the page serves as the offset, so tbody may hold nothing but one row per
  // invoice. The button is off while reading, which keeps a second click from fetching the same
  // page twice, and it comes back on after success or failure.
  const further = await readPage(rows.childElementCount).finally(() => {
    button.disabled = false;
  });
  if (further.length > 0) drawInto(rows, further.map(row));
  // A short page is the last one. After 100 rows, a read that brings 37 ends the list at 137 and
  // takes the button away.
  if (further.length < pageSize) button.remove();
}

function row(invoice: ClientInvoice): Content {
  const { id, invoice_number: number, currency_code: currency } = invoice;
  const [status, look] = statusOf(invoice);
  return html`<tr><td><button type="button" class="btn-link" @click=${() => viewInvoice(id)}>${number}</button></td>
    <td>${invoice.customer_name}</td><td class="roomy">${formatDateDisplay(invoice.due_date)}</td>
    <td class="amount">${money(invoice.total_amount, currency)}</td>
    <td class="amount roomy">${money(invoice.balance_due, currency)}</td><td><span class="badge ${look}">${status}</span></td></tr>`;
}

/**
 * The order of the tests decides. Paid comes first; a zero balance that is not marked paid shows
 * the invoice's own status with a capital, so "void" would read "Void". Overdue comes before
 * partial, so a partly paid invoice past its date shows as Overdue.
 */
function statusOf(invoice: ClientInvoice): [text: string, look: string] {
  const { status, payment_status: payment, due_date: due, balance_due: balance } = invoice;
  if (payment === 'paid') return ['Paid', 'badge-success'];
  if (Number(balance) === 0) return [status.charAt(0).toUpperCase() + status.slice(1), ''];
  // The dates are compared as text, which orders them rightly as long as both are written
  // year-month-day. An invoice due today is not overdue yet, and one without a due date never
  // becomes so.
  if (due !== null && due < todayLocal()) return ['Overdue', 'badge-danger'];
  return payment === 'partial' ? ['Partially Paid', 'badge-accent'] : ['Unpaid', 'badge-warning'];
}

interface InvoiceAnswer {
  invoice: Omit<PublicInvoice, 'currency'> & { currency_code: string };
  items: PublicInvoiceLine[];
}

/**
 * The content is drawn first and the dialog opened afterwards, for a failure too, so the reason
 * appears in the same dialog with a button to close it.
 */
async function viewInvoice(id: number): Promise<void> {
  const dialog = byId<HTMLDialogElement>('portalInvoiceDialog');
  try {
    draw(byId('portalInvoice'), invoiceTemplate(await portal<InvoiceAnswer>('GET', `client/invoices/${id}`)));
  } catch (error) {
    draw(byId('portalInvoice'), html`<p class="text-danger">${sentenceOf(error)}</p>${closeButton()}`);
  }
  // After two quick clicks the second answer finds the dialog open and only replaces its content.
  if (!dialog.open) dialog.showModal();
}

const closeButton = (): Content =>
  html`<button type="button" class="btn btn-quiet" @click=${() => byId<HTMLDialogElement>('portalInvoiceDialog').close()}>Close</button>`;

function invoiceTemplate({ invoice, items }: InvoiceAnswer): Content {
  const inCurrency = (amount: string) => money(amount, invoice.currency_code);
  // The button removes itself, so the panel is opened once for each time it is offered. The list
  // loader is handed over as onPaid, so the summary and the rows behind the dialog are read again
  // after a payment.
  const pay = ({ currentTarget }: Event) => {
    (currentTarget as HTMLElement).remove();
    void openPaymentPanel(invoice, loadPortalInvoices);
  };
  // The heading's id is the one the dialog names as its label. The payment panel is drawn hidden
  // with every invoice, because openPaymentPanel looks up its parts by id. Payment is offered only
  // for a balance above zero: "0.00" becomes 0 and gets no button.
  return html`<h2 id="portalInvoiceTitle">Invoice ${invoice.invoice_number}</h2>
    <p>${invoice.customer_name}<br><span class="text-muted">${formatDateDisplay(invoice.invoice_date)}${
      invoice.due_date ? `, due ${formatDateDisplay(invoice.due_date)}` : ''
    }</span></p>
    ${invoiceLines(items, inCurrency, [
      sumUnlessZero('Tax', invoice.tax_amount),
      sumUnlessZero('Discount', invoice.discount_amount),
      ['Total', invoice.total_amount],
      sumUnlessZero('Paid', invoice.amount_paid),
      ['Balance due', invoice.balance_due],
    ])}
    ${invoice.notes ? html`<p class="lines">${invoice.notes}</p>` : nothing}
    ${paymentPanel()}
    <div class="buttons">${closeButton()}${
      Number(invoice.balance_due) > 0
        ? html`<button type="button" class="btn btn-primary" @click=${pay}>Pay by card</button>`
        : nothing
    }</div>`;
}
