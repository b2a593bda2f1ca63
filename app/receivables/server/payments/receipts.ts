// Receipts for what was paid on an invoice, to be downloaded or e-mailed.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import type { InvoiceRecord } from '../../../documents/common/paper/document-record.ts';
import { generateReceiptEmailHtml } from '../../../documents/server/mail/document-mail.ts';
import { writeMail } from '../../../documents/server/mail/write-mail.ts';
import { generateReceiptPdfBuffer } from '../../../documents/server/paper/document-pdf.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, validateEmail } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { mailRefusal, sendCompanyMail } from '../../../frame/server/company-mail.ts';
import { database } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { loadInvoiceForPdf } from '../../../sales/server/papers.ts';
import { wantsMailOf } from '../payers/mail-choices.ts';

/**
 * Loading comes first, so an unknown or unpaid invoice is refused before a PDF is drawn.
 */
export async function makeReceipt(companyId: number, invoiceId: number): Promise<ServedFile> {
  return drawReceipt(await loadPaidInvoice(companyId, invoiceId));
}

/**
 * Checks the address before anything is loaded or written. The one invoice record then feeds the
 * wording, the PDF and the HTML, so the three agree on the amounts.
 */
export async function emailReceipt(companyId: number, invoiceId: number, body: unknown): Promise<{ message: string }> {
  const { toEmail, customMessage } = fieldsOf(body);
  const to = typeof toEmail === 'string' ? toEmail.trim() : '';
  if (!to) throw badRequest('Please provide an email address');
  if (!validateEmail(to)) throw badRequest(`This is not a valid email address: ${to}`);
  const invoice = await loadPaidInvoice(companyId, invoiceId);
  const mail = await writeMail(companyId, 'payment_receipt', valuesOf(invoice));
  const own = typeof customMessage === 'string' ? customMessage.trim() : '';
  // The sender's own words go in front of the written body, parted by a blank line. Blank or
  // non-text input counts as none, and the mail then holds the body alone.
  const message = own ? `${own}\n\n${mail.body}` : mail.body;
  const { name, content, type } = await drawReceipt(invoice);
  const result = await sendCompanyMail(companyId, {
    to,
    subject: mail.subject,
    text: message,
    html: generateReceiptEmailHtml(invoice, { message, hidesBranding: mail.hidesBranding }),
    attachments: [{ filename: name, content, contentType: type }],
  });
  // A mail that did not go out is reported in the result, so it has to be turned into a refusal
  // here. Without this the caller would be told that the receipt was sent.
  if (!result.sent) throw mailRefusal('The receipt was not sent', result);
  return { message: `Receipt sent to ${to}` };
}

/** For a customer who has paid by themselves, unless they do without receipts. Never rejects: they can be sent by hand. */
export async function sendReceipt(companyId: number, invoiceId: number): Promise<void> {
  try {
    // The inner joins and the `smtp` condition leave no row for an invoice without a customer or
    // for a company that mails in another way. Then there is no address, and nothing is sent.
    const { rows } = await database.query<{ email: string | null }>(
      `SELECT customer.email FROM invoices JOIN customers customer ON customer.id = customer_id
         JOIN companies company ON company.id = invoices.company_id
       WHERE invoices.id = $1 AND invoices.company_id = $2 AND email_method = 'smtp'`,
      [invoiceId, companyId],
    );
    const toEmail = rows[0]?.email;
    // The customer's choice is looked up only when there is an address. The address is passed in
    // the shape of a request body, so `emailReceipt` checks it like a typed one, and its refusals
    // end in the warning below.
    if (toEmail && (await wantsMailOf(invoiceId, 'email_receipts')))
      await emailReceipt(companyId, invoiceId, { toEmail });
  } catch (error) {
    console.warn(`The receipt of invoice #${invoiceId} was not sent: ${(error as Error).message}`);
  }
}

/**
 * Both ways to a receipt go through here, so the functions that take the invoice further may rely
 * on a paid amount above zero.
 */
async function loadPaidInvoice(companyId: number, invoiceId: number): Promise<InvoiceRecord> {
  const invoice = await loadInvoiceForPdf(companyId, invoiceId);
  if (!invoice) throw notFound('Invoice not found');
  // An amount that cannot be read counts as zero and is refused. One cent is enough to pass.
  if ((toCents(invoice.amount_paid) ?? 0) <= 0)
    throw badRequest(`Nothing was paid on invoice ${invoice.invoice_number} yet`);
  return invoice;
}

async function drawReceipt(invoice: InvoiceRecord): Promise<ServedFile> {
  const name = `Receipt-${invoice.invoice_number}.pdf`;
  return { name, type: 'application/pdf', content: await generateReceiptPdfBuffer(invoice) };
}

function valuesOf(invoice: InvoiceRecord) {
  const money = (cents: number) => formatCurrencyWithSymbol(centsToDecimal(cents), invoice.currency);
  // `loadPaidInvoice` has already refused amounts that give null here.
  const paidCents = toCents(invoice.amount_paid)!;
  // The amount is the sum paid so far, while the date is that of the last entry in `payments`.
  // With a total of 100.00 and 40.00 paid, the mail names 40.00 as paid and 10000 - 4000 = 6000
  // cents, or 60.00, as the balance.
  return {
    company_name: invoice.company_name,
    customer_name: invoice.customer_name || 'Valued Customer',
    invoice_number: invoice.invoice_number,
    payment_amount: money(paidCents),
    payment_date: formatDateOnPaper(invoice.payments?.at(-1)?.payment_date),
    balance_due: money(toCents(invoice.total_amount)! - paidCents),
  };
}
