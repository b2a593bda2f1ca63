// Sending invoices and estimates to customers, with their PDF. Without a mail server of the company's own, the answer is a
// link that opens the user's mail program, and nothing counts as sent.
import { formatCurrencyWithSymbol } from '../../documents/common/currency-symbols.ts';
import type { DocumentRecord, EstimateRecord, InvoiceRecord } from '../../documents/common/paper/document-record.ts';
import {
  generateEstimateEmailHtml,
  generateEstimateEmailText,
  generateInvoiceEmailHtml,
  generateInvoiceEmailText,
  generateMailtoLink,
  mailtoLink,
} from '../../documents/server/mail/document-mail.ts';
import { writeMail } from '../../documents/server/mail/write-mail.ts';
import { generateEstimatePdfBuffer, generateInvoicePdfBuffer } from '../../documents/server/paper/document-pdf.ts';
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { fieldsOf, validateEmail } from '../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { Author } from '../../frame/server/audit.ts';
import { type CompanyMail, mailRefusal, sendCompanyMail } from '../../frame/server/company-mail.ts';
import { query } from '../../frame/server/database.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { loadEstimateForPdf, loadInvoiceForPdf } from './papers.ts';

/** `refused` are the addresses whose copy the mail server did not take. */
export type SentDocument =
  { method: 'smtp'; message: string; refused?: string[] } | { method: 'mailto'; mailto_link: string };

/**
 * All three are set, `cc` and `bcc` perhaps as empty lists, so that `cc.join` needs no check and
 * spreading them over a mail leaves no gap.
 */
type Recipients = Required<Pick<CompanyMail, 'to' | 'cc' | 'bcc'>>;

/** The address under which the customer pays an invoice online, or null. Never rejects. */
type FindPayLink = (companyId: number, invoiceId: number) => Promise<string | null>;

/** E-mails an invoice. The body may name further readers: `cc`, with commas between them, and `bcc_self`. */
export async function emailInvoice(
  author: Author,
  id: number,
  body: unknown,
  findPayLink: FindPayLink,
): Promise<SentDocument> {
  const { companyId } = author;
  // The lookup takes the company of the signed-in user along with the id, and finding nothing ends
  // the call before any address is read or PDF drawn.
  const invoice = await loadInvoiceForPdf(companyId, id);
  if (!invoice) throw notFound('Invoice not found');
  // Comes before the pay link and the PDF, so that a missing or mistyped address is refused
  // without that work.
  const recipients = await findRecipients(author, invoice, 'invoice', body);
  const payLink = await findPayLink(companyId, id);
  const mail = await writeInvoiceMail(companyId, invoice, payLink);
  // Built in any case, because only `send` learns whether the company has a way to mail. The
  // copies and the pay link travel in extra fields beside the invoice's own; a blind copy is not
  // passed on to the link.
  const link = generateMailtoLink({ ...invoice, _cc: recipients.cc.join(','), _pay_link: payLink });
  return send(companyId, { ...mail, ...recipients }, `Invoice ${invoice.invoice_number}`, link);
}

/**
 * Goes the way of `emailInvoice`, but without a pay link, and the mailto link repeats the very
 * subject and text of the mail. The estimate's status is left alone here; `sendEstimate` changes
 * it.
 */
export async function emailEstimate(author: Author, id: number, body: unknown): Promise<SentDocument> {
  const { companyId } = author;
  const estimate = await loadEstimateForPdf(companyId, id);
  if (!estimate) throw notFound('Estimate not found');
  const recipients = await findRecipients(author, estimate, 'estimate', body);
  const mail = await writeEstimateMail(companyId, estimate);
  const { to, cc } = recipients;
  const link = mailtoLink({ to, cc: cc.join(','), subject: mail.subject, body: mail.text });
  return send(companyId, { ...mail, ...recipients }, `Estimate ${estimate.estimate_number}`, link);
}

/** The same, and the estimate counts as sent, once it is. One that the customer has accepted stays accepted. */
export async function sendEstimate(author: Author, id: number, body: unknown): Promise<SentDocument> {
  const answer = await emailEstimate(author, id, body);
  // With a mailto link nobody knows whether the user really sends the mail, so the status stays. A
  // mail that fails throws in `emailEstimate` and never gets here. Clearing `declined_at` matters
  // as much as the status: `acceptByToken` refuses a signature as long as it is set. Estimates
  // that are sent, accepted or converted already don't match the WHERE and stay untouched.
  if (answer.method === 'smtp')
    await query(
      `UPDATE estimates SET status = 'sent', declined_at = NULL, decline_reason = NULL, updated_at = now()
       WHERE id = $1 AND company_id = $2 AND status IN ('draft', 'rejected')`,
      [id, author.companyId],
    );
  return answer;
}

/**
 * Gives the customer a copy of what was signed: to the address on file, and to the signer's own. Never rejects, since the
 * signature holds without it.
 */
export async function mailSignedCopy(companyId: number, id: number, signerEmail: string | null): Promise<void> {
  // Everything from loading to drawing the PDF lies inside the `try`, because `recordAcceptance`
  // starts this without waiting and has no handler for a rejection.
  try {
    const estimate = await loadEstimateForPdf(companyId, id);
    // The customer's address comes first and so becomes `to`, with the signer's as copy. If the
    // customer has no valid one, the signer's moves up to `to`; if both are the same but for upper
    // and lower case, `cc` is empty. The cast is needed because the filter doesn't tell the
    // compiler that nulls are gone.
    const [to, ...cc] = distinct([estimate?.customer_email, signerEmail].filter(validateEmail) as string[]);
    if (!estimate || !to) return;
    const { estimate_number: number, company_name: firm, customer_name: customer, accepted_by_name: signer } = estimate;
    const message = `Dear ${customer},\n\nThank you for accepting estimate ${number}. The copy signed by ${signer} is attached.\n\n${firm}`;
    // Only `hidesBranding` is taken from the answer; subject and message are the fixed ones
    // written here.
    const { hidesBranding } = await writeMail(companyId, 'estimate', { company_name: firm });
    await sendCompanyMail(companyId, {
      to,
      cc,
      subject: `Signed estimate ${number} from ${firm}`,
      text: generateEstimateEmailText(estimate, { message, hidesBranding }),
      html: generateEstimateEmailHtml(estimate, { message, hidesBranding }),
      attachments: [await attachEstimate(estimate)],
    });
  } catch (error) {
    console.error('The copy of a signed estimate could not be sent:', error);
  }
}

/**
 * What a mail says, without whom it goes to. `text` is mandatory here, since `emailEstimate` also
 * uses it as the body of the mailto link.
 */
type MailContent = Omit<CompanyMail, 'to' | 'text'> & { text: string };

async function writeInvoiceMail(
  companyId: number,
  invoice: InvoiceRecord,
  payment_link: string | null,
): Promise<MailContent> {
  // Subtracts whole cents, so no fraction gets lost: 210.00 less 60.50 is 21000 - 6050 = 14950
  // cents. An amount that yields no cents counts as 0.
  const balanceCents = (toCents(invoice.total_amount) ?? 0) - (toCents(invoice.amount_paid) ?? 0);
  // An invoice whose due date formats to nothing is announced as due 'Upon Receipt'.
  const { subject, body, hidesBranding } = await writeMail(companyId, 'invoice', {
    ...commonValues(invoice),
    invoice_number: invoice.invoice_number,
    payment_link,
    due_date: formatDateOnPaper(invoice.due_date) || 'Upon Receipt',
    balance_due: formatCurrencyWithSymbol(centsToDecimal(balanceCents), invoice.currency),
  });
  // The same message goes into the plain text and the HTML, so both versions of the mail say the
  // same.
  const words = { message: body, hidesBranding };
  const name = `Invoice-${invoice.invoice_number}.pdf`;
  return {
    subject,
    text: generateInvoiceEmailText(invoice, words),
    html: generateInvoiceEmailHtml(invoice, words),
    attachments: [{ filename: name, content: await generateInvoicePdfBuffer(invoice), contentType: 'application/pdf' }],
  };
}

/**
 * Other than the due date of an invoice, the expiry date has no wording to stand in for it when it
 * is missing.
 */
async function writeEstimateMail(companyId: number, estimate: EstimateRecord): Promise<MailContent> {
  const { subject, body, hidesBranding } = await writeMail(companyId, 'estimate', {
    ...commonValues(estimate),
    estimate_number: estimate.estimate_number,
    expiry_date: formatDateOnPaper(estimate.expiration_date),
  });
  const words = { message: body, hidesBranding };
  return {
    subject,
    text: generateEstimateEmailText(estimate, words),
    html: generateEstimateEmailHtml(estimate, words),
    attachments: [await attachEstimate(estimate)],
  };
}

/**
 * Values that invoices and estimates share. The total is shown in the document's own currency, and
 * a customer without a name is addressed as 'Valued Customer'.
 */
function commonValues(record: DocumentRecord) {
  return {
    company_name: record.company_name,
    customer_name: record.customer_name || 'Valued Customer',
    total_amount: formatCurrencyWithSymbol(record.total_amount, record.currency),
  };
}

/**
 * Serves the ordinary mail and the signed copy alike. An estimate without a number yet is attached
 * as 'Estimate-draft.pdf'.
 */
async function attachEstimate(estimate: EstimateRecord) {
  const filename = `Estimate-${estimate.estimate_number || 'draft'}.pdf`;
  return { filename, content: await generateEstimatePdfBuffer(estimate), contentType: 'application/pdf' };
}

/**
 * Turns the result of mailing into one of three ends: sent, a link where the company has no way to
 * mail, or a refusal for any other cause. A failing mail server thus never passes for a missing
 * one.
 */
async function send(companyId: number, mail: CompanyMail, name: string, link: string): Promise<SentDocument> {
  const result = await sendCompanyMail(companyId, mail);
  if (result.sent) {
    // Spreading an undefined value adds nothing, so the answer has the key `refused` only when the
    // result has one.
    const { refused } = result;
    return { method: 'smtp', message: `${name} sent to ${mail.to}`, ...(refused && { refused }) };
  }
  if (result.cause === 'noMethod') return { method: 'mailto', mailto_link: link };
  throw mailRefusal(`${name} was not sent`, result);
}

/** The customer's address is that of the primary contact. Other contacts get a copy where theirs says so. */
async function findRecipients(
  { companyId, userId }: Author,
  { customer_id, customer_email: to }: DocumentRecord,
  document: 'invoice' | 'estimate',
  body: unknown,
): Promise<Recipients> {
  // Concerns the customer's record, so this is settled before anything the user typed is looked
  // at.
  if (!to) throw badRequest('This customer has no email address. Add one to the customer first.');
  if (!validateEmail(to)) throw badRequest(`The customer's email address is not valid: ${to}`);
  const { cc, bcc_self: wantsCopy } = fieldsOf(body);
  const typed = typeof cc === 'string' ? cc.split(/[,;]/).flatMap((address) => address.trim() || []) : [];
  // A typed address that is wrong stops the mail, as the user can correct it at once. A contact's
  // invalid address is merely left out further down.
  const invalid = typed.find((address) => !validateEmail(address));
  if (invalid) throw badRequest(`This is not a valid email address: ${invalid}`);
  const { rows: contacts } = await query<{ email: string }>(
    `SELECT email FROM customer_contacts
     WHERE customer_id = $1 AND company_id = $2 AND email IS NOT NULL
       AND CASE $3::text WHEN 'invoice' THEN receives_invoices ELSE receives_estimates END
     ORDER BY sort_order, id`,
    [customer_id, companyId, document],
  );
  const { rows: users } = await query<{ email: string }>('SELECT email FROM users WHERE id = $1', [userId]);
  // Only a literal `true` asks for the blind copy; 'true' or 1 does not. The check must precede
  // the return, which reads `users[0]` without looking.
  if (wantsCopy === true && !users[0]) throw badRequest('Your account here has no email address for a blind copy.');
  const known = contacts.map((contact) => contact.email).filter(validateEmail);
  // `to` has to stand first: `distinct` keeps first occurrences, so `slice(1)` cuts off exactly
  // `to`, and later repeats of it are gone already. With to = a, contacts A and b, typed b and c,
  // the copies are b and c.
  const copies = distinct([to, ...known, ...typed]).slice(1);
  return { to, cc: copies, bcc: wantsCopy === true ? [users[0]!.email] : [] };
}

/** Nobody gets a message twice, however their address is written. */
function distinct(addresses: readonly string[]): string[] {
  const keys = addresses.map((address) => address.toLowerCase());
  return addresses.filter((_, index) => keys.indexOf(keys[index]!) === index);
}
