// What the e-mails with invoices and estimates say: as a page, as plain text, and as a link that opens the user's own mail
// program with everything filled in. Amounts are in the document's own currency.
import { formatDateOnPaper, isCalendarDate } from '../../../frame/common/dates.ts';
import { type Markup, markup, Markup as Raw } from '../../../frame/common/markup.ts';
import { toCents } from '../../../frame/common/money.ts';
import { branding } from '../../../frame/server/branding.ts';
import { formatCents, formatCurrencyWithSymbol } from '../../common/currency-symbols.ts';
import { type DocumentPaper, estimatePaper, invoicePaper, receiptPaper } from '../../common/paper/document-paper.ts';
import type {
  DocumentRecord,
  EstimateRecord,
  InvoiceRecord,
  ScheduleItem,
} from '../../common/paper/document-record.ts';
import { renderEstimateItemRowsHtml } from '../../common/paper/paper-page.ts';
import { type PaperRow, rowsOf } from '../../common/paper/paper-rows.ts';
import { renderInvoicePaymentBlockHtml } from '../../common/paper/payment-block.ts';

/**
 * In the text mails a message also takes the place of the closing thanks, and an empty one counts
 * as none.
 */
export interface MailWords {
  /** The company's own message, above the document. */
  message?: string;
  /** Leaves out what names the program. */
  hidesBranding?: boolean;
}

/**
 * Fields are plain text: `mailtoLink` encodes each of them once, so a value encoded beforehand
 * would come out encoded twice.
 */
export interface MailLink {
  to: string;
  subject: string;
  body: string;
  cc?: string | null;
}

/**
 * Each part is encoded by itself, or an '&' in the text would begin a new field of the link: 'A &
 * B' becomes 'A%20%26%20B', and a line break '%0A'. Without copies, `copies` is an empty string
 * and the `cc` field drops out.
 */
export function mailtoLink({ to, subject, body, cc }: MailLink): string {
  const [recipient, about, text, copies] = [to, subject, body, cc ?? ''].map(encodeURIComponent);
  return `mailto:${recipient}?subject=${about}&body=${text}${copies && `&cc=${copies}`}`;
}

/** `_cc` are the addresses that get a copy, with commas between them, `_pay_link` the one under which it is paid online. */
export function generateMailtoLink(
  invoice: InvoiceRecord & { _cc?: string | null; _pay_link?: string | null },
): string {
  const { money, balance } = moneyOf(invoice);
  // A row's closing colon is cut before a new one is set, so that 'Subtotal:' doesn't become
  // 'Subtotal::'. Rows without an amount keep their text as it is.
  const lines = linesOf(invoice).map(({ text, amount }) => (amount ? `${text.replace(/:$/, '')}: ${amount}` : text));
  // An empty string is a blank line once the parts are joined. Missing notes therefore leave a
  // blank line, while the link for payment is spread in and leaves nothing when there is none.
  const body = [
    `Dear ${invoice.customer_name || 'Valued Customer'},`,
    '',
    'Please find your invoice details below:',
    '',
    `Invoice Number: ${invoice.invoice_number}`,
    `Invoice Date: ${shortDate(invoice.invoice_date)}`,
    `Due Date: ${shortDate(invoice.due_date) || 'Upon Receipt'}`,
    `Amount Due: ${balance}`,
    '',
    ...lines,
    '',
    `Subtotal: ${money(invoice.subtotal)}`,
    `Tax: ${money(invoice.tax_amount)}`,
    `Total: ${money(invoice.total_amount)}`,
    `Amount Paid: ${money(invoice.amount_paid)}`,
    `Balance Due: ${balance}`,
    '',
    invoice.notes ? `\nNotes: ${invoice.notes}` : '',
    '',
    ...(invoice._pay_link ? [`Pay online: ${invoice._pay_link}`, ''] : []),
    'Thank you for your business!',
    invoice.company_name,
  ];
  const subject = `Invoice ${invoice.invoice_number} from ${invoice.company_name}`;
  // Without an address the link still opens a mail, with the recipient left for the user to fill
  // in.
  return mailtoLink({ to: invoice.customer_email ?? '', subject, body: body.join('\n'), cc: invoice._cc });
}

/**
 * Discount and payments carry a minus sign and appear only above zero; where one is missing, its
 * line stays blank. The deposit is shown for information and isn't taken off the balance: with a
 * total of 100.00 and 30.00 paid, the balance is 70.00 whatever the deposit.
 */
export function generateInvoiceEmailText(invoice: InvoiceRecord, { message, hidesBranding }: MailWords = {}): string {
  const { money, balance } = moneyOf(invoice);
  const { customer_company: firm, payment_terms: terms } = invoice;
  return [
    message ?? '',
    ...(message ? [''] : []),
    `INVOICE ${invoice.invoice_number}`,
    '',
    `From: ${invoice.company_name}`,
    `To: ${invoice.customer_name ?? ''}${firm ? ` (${firm})` : ''}`,
    `Invoice Date: ${shortDate(invoice.invoice_date)}`,
    `Due Date: ${shortDate(invoice.due_date) || 'Upon Receipt'}`,
    terms ? `Payment Terms: ${terms}` : '',
    '',
    ...itemLines(invoice, invoicePaper(invoice)),
    '',
    `Subtotal: ${money(invoice.subtotal)}`,
    `Tax: ${money(invoice.tax_amount)}`,
    isAboveZero(invoice.discount_amount) ? `Discount: -${money(invoice.discount_amount)}` : '',
    `Total: ${money(invoice.total_amount)}`,
    isAboveZero(invoice.amount_paid) ? `Amount Paid: -${money(invoice.amount_paid)}` : '',
    isAboveZero(invoice.deposit_due) ? `Deposit due now: ${money(invoice.deposit_due)}` : '',
    `BALANCE DUE: ${balance}`,
    '',
    ...closingLines(invoice, 'Invoice', { message, hidesBranding }),
  ].join('\n');
}

/**
 * Unlike the invoice's text, this one leaves out the lines for a missing expiry date or discount
 * altogether instead of leaving them blank.
 */
export function generateEstimateEmailText(
  estimate: EstimateRecord,
  { message, hidesBranding }: MailWords = {},
): string {
  const { money } = moneyOf(estimate);
  // Empty for a missing or malformed date, which drops the 'Valid Until' line.
  const validUntil = shortDate(estimate.expiration_date);
  return [
    message ?? '',
    ...(message ? [''] : []),
    `ESTIMATE ${estimate.estimate_number ?? ''}`,
    '',
    `Estimate Date: ${shortDate(estimate.estimate_date)}`,
    ...(validUntil ? [`Valid Until: ${validUntil}`] : []),
    '',
    ...itemLines(estimate, estimatePaper(estimate)),
    '',
    `Subtotal: ${money(estimate.subtotal)}`,
    `Tax: ${money(estimate.tax_amount)}`,
    ...(isAboveZero(estimate.discount_amount) ? [`Discount: -${money(estimate.discount_amount)}`] : []),
    `TOTAL: ${money(estimate.total_amount)}`,
    '',
    ...closingLines(estimate, 'Estimate', { message, hidesBranding }),
  ].join('\n');
}

export function generateInvoiceEmailHtml(invoice: InvoiceRecord, words: MailWords = {}): string {
  // The block arrives as finished HTML. `Raw` marks it so, because `markup` would treat a plain
  // string as text.
  const ways = new Raw(renderInvoicePaymentBlockHtml(invoice.payment_block));
  return mailPage(invoicePaper(invoice), invoice, words, ways);
}

/**
 * Takes the same record as the invoice's mail. Only the paper differs, and no ways to pay are
 * shown.
 */
export function generateReceiptEmailHtml(invoice: InvoiceRecord, words: MailWords = {}): string {
  return mailPage(receiptPaper(invoice), invoice, words, null);
}

export function generateEstimateEmailHtml(estimate: EstimateRecord, words: MailWords = {}): string {
  return mailPage(estimatePaper(estimate), estimate, words, null);
}

/** For phones, as far as their mail programs read them. */
const narrowStyles =
  '@media(max-width:480px){.sheet{padding:12px!important}.items td,.items th{padding:6px 3px!important;font-size:12px}}';

/** Mail programs know tables and styles in the tags, little else. The thanks of the paper stand in the message already. */
function mailPage(paper: DocumentPaper, record: DocumentRecord, words: MailWords, ways: Markup | null): string {
  // Labels, facts and sums come from the paper; item rows, schedule and currency come from the
  // record. Both must describe the same document.
  const { kind, number, firm, facts, totals, result, notes, style } = paper;
  // Columns are hidden by style, and their header cells stay in the page. With neither shown this
  // gives '.quantity,.price'; with both shown it is empty, and the rule below drops out.
  const hidden = [!paper.showsQuantity && '.quantity', !paper.showsPrice && '.price'].filter(Boolean).join(',');
  // The narrow styles need `!important` where the tags set the same property themselves, as a
  // style in a tag outranks the sheet.
  const styles = new Raw(`${hidden && `${hidden}{display:none}`}${narrowStyles}`);
  // Shared by the four header cells. The first adds `text-align:left` after it, and the later
  // declaration wins.
  const head = `padding:8px;text-align:right;border-bottom:2px solid ${style.brandColor}`;
  const rows = new Raw(renderEstimateItemRowsHtml(record.items, '#eeeeee', record.currency));
  // Relies on `markup` printing nothing for false, null and undefined, as with a missing message,
  // no ways to pay or hidden branding. The totals table floats to the right, so the `clear:both`
  // below it keeps the schedule from sliding up beside it.
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${kind} ${number}</title><style>${styles}</style></head>
<body style="margin:0;padding:16px;background:#f3f4f6;color:#333333;font:14px/1.5 Helvetica,Arial,sans-serif">
<div class="sheet" style="max-width:640px;margin:0 auto;padding:24px;background:#ffffff;border-top:4px solid ${style.brandColor}">
<div style="font-size:18px;font-weight:bold">${firm}</div>
${words.message?.split('\n\n').map((paragraph) => markup`<p>${brokenLines(paragraph)}</p>`)}
<h1 style="margin:24px 0 8px;font-size:20px">${kind} ${number}</h1>
<table style="border-collapse:collapse">${facts.map(({ label, value }) => factRow(label, value))}</table>
<table class="items" style="width:100%;margin-top:16px;border-collapse:collapse">
<thead><tr><th style="${head};text-align:left">Description</th><th class="quantity" style="${head}">Qty</th><th class="price" style="${head}">Price</th><th style="${head}">Amount</th></tr></thead>
<tbody>${rows}</tbody></table>
<table align="right" style="margin:16px 0;border-collapse:collapse">${totals.map(({ label, value }) => factRow(label, value))}
${factRow(markup`<strong>${result.label}</strong>`, markup`<strong style="font-size:18px">${result.value}</strong>`)}</table>
<div style="clear:both"></div>
${scheduleTable(record)}${ways}
${notes.filter((note) => note.text !== style.thankYou?.trim()).map(({ title, text }) => markup`<p>${title && markup`<strong>${title}</strong><br>`}${brokenLines(text)}</p>`)}
${!words.hidesBranding && markup`<p style="margin-top:24px;color:#888888;font-size:12px">${kind} generated by ${branding.app.name}</p>`}
</div></body></html>`.text;
}

/**
 * Plain strings serve for ordinary rows; the result row passes markup to get its bold type.
 */
function factRow(label: string | Markup, value: string | Markup): Markup {
  return markup`<tr><td style="padding:2px 16px 2px 0;color:#666666">${label}</td><td style="text-align:right">${value}</td></tr>`;
}

/**
 * The break goes before each line but the first, so 'a\nb' gives one break and none at the end.
 */
function brokenLines(text: string): Markup[] {
  return text.split(/\r?\n/).map((line, index) => markup`${index > 0 && markup`<br>`}${linkedWords(line)}`);
}

/** Not every mail program makes a link of an address by itself. */
function linkedWords(line: string): Markup[] {
  // The brackets in the pattern make `split` keep the addresses, which then land at the odd
  // places: text, address, text. A line that begins with an address gets an empty text first, so
  // this still holds. Another capturing group would upset the count.
  return line
    .split(/(https?:\/\/[^\s<>"]+)/)
    .map((part, index) => (index % 2 === 0 ? markup`${part}` : markup`<a href="${part}">${part}</a>`));
}

/**
 * Without items the heading goes too, as null prints nothing in the page.
 */
function scheduleTable({ scheduleItems = [], currency }: DocumentRecord): Markup | null {
  if (scheduleItems.length === 0) return null;
  return markup`<h2 style="margin:24px 0 8px;font-size:15px">Payment Schedule</h2>
<table style="width:100%;border-collapse:collapse">${scheduleItems.map((item) => scheduleRow(item, currency))}</table>`;
}

function scheduleRow(item: ScheduleItem, currency: string | null | undefined): Markup {
  // Any status other than 'paid' is shown as 'Pending'.
  const isPaid = item.status === 'paid';
  const cell = 'padding:10px 15px;font-size:13px;border-bottom:1px solid #eee';
  // The date comes first, then the condition in words, then a dash. `||` also passes over empty
  // strings.
  const due = formatDateOnPaper(item.due_date) || item.due_condition || '—';
  const amount = formatCurrencyWithSymbol(item.amount, currency);
  return markup`<tr style="${isPaid && 'opacity:0.6'}"><td style="${cell}">${item.label}</td>
<td style="${cell};text-align:right;font-weight:bold">${amount}</td><td style="${cell}">${due}</td>
<td style="${cell};text-align:center;font-weight:bold;color:${isPaid ? '#27ae60' : '#f39c12'}">${isPaid ? '✓ Paid' : 'Pending'}</td></tr>`;
}

/**
 * An item of 2 at 50.00 reads 'Labor - Qty: 2 x 50.00 = 100.00', or 'Labor = 100.00' when the
 * paper shows neither quantity nor price. Here the columns are really left out, not hidden as in
 * the page.
 */
function itemLines(record: DocumentRecord, { showsQuantity, showsPrice }: DocumentPaper): string[] {
  const lines = linesOf(record).map(({ type, text, quantity, price, amount }) => {
    // Other rows have no quantity or price to show, only their text and perhaps an amount.
    if (type !== 'item') return amount ? `${text} ${amount}` : text;
    const count = showsQuantity ? ` - Qty: ${quantity}` : '';
    return `${text}${count}${showsPrice ? ` x ${price}` : ''} = ${amount}`;
  });
  return ['ITEMS:', ...lines];
}

/** The company's own message has its own thanks. */
function closingLines({ notes, company_name: firm }: DocumentRecord, kind: string, words: MailWords): string[] {
  // The firm's name belongs to the thanks and goes with them when the company has written its own
  // message.
  const thanks = words.message ? [] : ['Thank you for your business!', firm, ''];
  const origin = words.hidesBranding ? [] : ['---', `${kind} generated by ${branding.app.name}`];
  return [notes ? `\nNotes:\n${notes}` : '', '', ...thanks, ...origin];
}

/**
 * The link and both text mails get their rows here, so they list the same lines in the document's
 * currency.
 */
function linesOf({ items, currency }: DocumentRecord): PaperRow[] {
  return rowsOf(items, (cents) => formatCents(cents, currency), 0);
}

function moneyOf(record: DocumentRecord & Pick<InvoiceRecord, 'amount_paid'>) {
  const money = (amount: DocumentRecord['tax_amount']) => formatCurrencyWithSymbol(amount, record.currency);
  // Subtracts in whole cents, which avoids the rounding errors of fractions: 100.10 less 30.05 is
  // 10010 - 3005 = 7005 cents. A missing amount counts as zero, and an overpaid invoice gives a
  // negative balance.
  const balanceCents = (toCents(record.total_amount) ?? 0) - (toCents(record.amount_paid) ?? 0);
  return { money, balance: formatCents(balanceCents, record.currency) };
}

/**
 * Missing, zero and negative amounts all answer false, which keeps their lines out of the text
 * mails.
 */
function isAboveZero(amount: DocumentRecord['tax_amount']): boolean {
  return (toCents(amount) ?? 0) > 0;
}

/**
 * `Date.parse` reads a bare date as midnight in UTC, so it must be formatted in UTC too: a server
 * west of Greenwich would otherwise print the day before.
 */
const numericDate = new Intl.DateTimeFormat(undefined, { timeZone: 'UTC' });

/** '1/5/2026' where the server speaks American English. */
function shortDate(value: string | null | undefined): string {
  // Cuts off a time of day, so '2026-01-05T00:00:00.000Z' counts as '2026-01-05'. Whatever isn't a
  // calendar date gives an empty string, which lets callers fall back on words such as 'Upon
  // Receipt'.
  const date = value?.slice(0, 10);
  return isCalendarDate(date) ? numericDate.format(Date.parse(date)) : '';
}
