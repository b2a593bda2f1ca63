// Which hours an invoice bills, and when they were worked: for disputes over fees and for audits, never for the customer.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import styles from './billing-detail-print.css' with { type: 'text' };
import { durationText } from './timer-caption.ts';

/**
 * Amounts and hours come as text, apart from derived_hours, and null means that nothing was
 * recorded, which is shown as a dash and not as zero.
 */
interface BillingDetail {
  invoice: {
    invoice_number: string;
    invoice_date: string;
    total_amount: string;
    currency_code: string | null;
    customer_name: string | null;
    customer_company: string | null;
  };
  entries: {
    entry_date: string;
    description: string | null;
    timer_start: string | null;
    timer_end: string | null;
    hours: string | null;
    hourly_rate: string | null;
    total_amount: string | null;
    user_name: string | null;
    project_name: string | null;
    /**
     * Goes before total_amount when both are there: it is what this invoice charges for the entry.
     */
    invoice_amount: string | null;
    derived_hours: number | null;
  }[];
}

/**
 * Follows the browser's language and time zone, and shows seconds.
 */
const time = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium' });

mountModal({
  id: 'billingDetailModal',
  title: 'Billing Detail',
  subtitle: 'Internal: never shown to the customer',
  size: 'large',
  body: html`<div id="billingDetailBody"></div>`,
  footer: html`<button type="button" class="btn" @click=${printBillingDetail}>${icon('print')}Print</button>
    <button type="button" class="btn" data-close>Close</button>`,
});

export async function openBillingDetail(invoiceId: number): Promise<void> {
  const body = document.getElementById('billingDetailBody')!;
  // Drawn before the dialog opens, so that the detail of the invoice looked at before doesn't
  // appear under the new one.
  draw(body, 'Loading…');
  await openModal('billingDetailModal');
  try {
    // Bound to the body, so when a second invoice is opened before the first has answered, the
    // late answer isn't drawn over the newer one.
    const detail = await latest(body, request<BillingDetail>('GET', `/api/invoices/${invoiceId}/billing-detail`));
    if (detail) draw(body, renderBillingDetail(detail));
  } catch (error) {
    // A request that was broken off is no failure to tell the user about.
    if (isAborted(error)) return;
    const sentence =
      error instanceof RequestError
        ? `Failed to load billing detail (${error.status}).`
        : `Error: ${(error as Error).message}`;
    draw(body, html`<p class="text-danger">${sentence}</p>`);
  }
}

/** Prints the table alone, in a window of its own. */
async function printBillingDetail(): Promise<void> {
  const table = document.getElementById('billingDetailPrintable');
  // While the detail is loading or has failed there is no table, and then no window is opened. The
  // window is opened before anything is awaited, because browsers may block one that doesn't come
  // directly from the click.
  const paper = table && openPaper();
  if (!paper) return;
  const head = `<title>Billing Detail — Internal</title><style>${styles}</style>`;
  // Copies the table as it is drawn, and the styles go along because the new window has none of
  // the page's own.
  await printPage(paper, `<!doctype html>${head}${table.outerHTML}`);
}

function renderBillingDetail({ invoice, entries }: BillingDetail): Content {
  const money = (amount: string | null) =>
    amount === null ? '—' : formatCurrencyWithSymbol(amount, invoice.currency_code);
  // Worked out once for both the rows and the total, so the foot adds up exactly the amounts shown
  // above it.
  const amounts = entries.map((entry) => entry.invoice_amount ?? entry.total_amount);
  // Added in whole cents, because decimal fractions would drift: 0.10 and 0.20 become 10 + 20 = 30
  // cents. An entry without an amount adds nothing.
  const total = centsToDecimal(amounts.reduce((sum, amount) => sum + (toCents(amount) ?? 0), 0));
  // Sums the billed hours, not the timed ones. The foot's first cell spans six columns, so this
  // sum stands under "Billed time".
  const hours = entries.reduce((sum, entry) => sum + Number(entry.hours ?? 0), 0);
  const company = invoice.customer_company ? ` (${invoice.customer_company})` : '';
  return html`<p>Invoice ${invoice.invoice_number} of ${formatDateDisplay(invoice.invoice_date)}, ${invoice.customer_name}${company}:
      ${money(invoice.total_amount)}</p>
    <div class="table-wrap"><table class="table" id="billingDetailPrintable">
      <thead><tr><th>Date</th><th>Who</th><th>Work</th><th>Start</th><th>End</th><th class="amount">Timed</th>
        <th class="amount">Billed time</th><th class="amount">Rate</th><th class="amount">Amount</th></tr></thead>
      <tbody>${entries.map(
        (entry, index) => html`<tr><td>${formatDateDisplay(entry.entry_date)}</td><td>${entry.user_name ?? '—'}</td>
          <td>${entry.project_name ? html`<strong>${entry.project_name}</strong> ` : nothing}${entry.description}</td>
          <td>${timeText(entry.timer_start)}</td><td>${timeText(entry.timer_end)}</td>
          <td class="amount">${hoursText(entry.derived_hours)}</td><td class="amount">${hoursText(entry.hours)}</td>
          <td class="amount">${money(entry.hourly_rate)}</td><td class="amount">${money(amounts[index]!)}</td></tr>`,
      )}</tbody>
      <tfoot><tr><td colspan="6">Total</td><td class="amount">${hoursText(hours)}</td><td></td>
        <td class="amount">${money(total)}</td></tr></tfoot></table></div>`;
}

/**
 * An entry without a timer has no start or end, and null must not reach Date, which would read it
 * as the beginning of 1970.
 */
function timeText(moment: string | null): string {
  return moment === null ? '—' : time.format(new Date(moment));
}

function hoursText(hours: number | string | null): string {
  // durationText is given seconds: "1.5" hours become 5400. Zero hours are passed on as a
  // duration, and only null gives the dash.
  return hours === null ? '—' : durationText(Number(hours) * 3600);
}
