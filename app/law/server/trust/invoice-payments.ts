// A client's own invoice, paid from what the client has in trust: the money leaves there by one entry, and arrives in the
// firm's account as an ordinary payment, which goes with the posting.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { receiveCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import type { TrustPosted } from '../../common/trust.ts';
import { readAvailable, readUncovered, takeFrom } from './clients-money.ts';
import { answerPosting, linesOut, readPostingDate, requireAmount, tooLittle } from './movements.ts';
import { nameParties, validateTrustPosting, writeTrustPosting } from './posting.ts';

/**
 * The values that a request may give as notice_method. One left out becomes 'email', and any other
 * value is refused before the first query runs.
 */
const noticeMethods = ['email', 'mail', 'portal', 'in_person'];

interface PaidInvoice {
  id: number;
  customer_id: number | null;
  matter_id: number | null;
  invoice_number: string;
  currency: string | null;
  total_amount: string;
  amount_paid: string;
}

/**
 * The form is checked first. Then the invoice names client and matter, validateTrustPosting takes
 * that client's lock, and the balance is read under it, so two transfers can't both count on the
 * same money. The trust posting and the customer payment run on the same transaction: if the
 * payment throws and the caller rolls back, the withdrawal is undone with it.
 */
export async function payInvoiceFromTrust(
  client: Transaction,
  author: Author,
  body: unknown,
): Promise<TrustPosted & { notice_pdf_url: string }> {
  const fields = fieldsOf(body);
  const trustAccountId = readId(fields.trust_account_id);
  if (!trustAccountId) throw badRequest('trust_account_id is required');
  const cents = requireAmount(fields.amount);
  const date = readPostingDate(fields.entry_date);
  const notice_method = readText(fields.notice_method) ?? 'email';
  if (!noticeMethods.includes(notice_method))
    throw badRequest(`notice_method must be one of ${noticeMethods.join(', ')}`);
  const { companyId } = author;
  // This read takes no lock, so the client's lock in validateTrustPosting still comes before any
  // other.
  const invoice = await readInvoice(client, companyId, readId(fields.invoice_id));
  const { customer_id: customerId, matter_id: matterId } = invoice;
  const parties = await validateTrustPosting(client, companyId, trustAccountId, customerId, matterId);
  const operatingId = await requireOperatingAccount(client, companyId, fields.operating_account_id);
  const staying = await readUncovered(client, parties);
  // The invoice's own matter is drawn on before the client's other money. With 200.00 held for the
  // matter and 300.00 for none, a payment of 400.00 leaves 0.00 and 100.00.
  const available = await readAvailable(client, parties, date, { first: matterId }, staying);
  const parts = takeFrom(available, cents, (held) => tooLittle({ ...parties, matter: null }, held, date));
  const memo = readText(fields.memo);
  const details = { related_invoice_id: invoice.id, notice_method, memo };
  // The books get one journal entry over the full amount, the ledgers one entry per part: 400.00
  // in the first, 200.00 and 200.00 in the second. Every part carries the invoice's id, so each
  // can be traced to it.
  const posted = await writeTrustPosting(client, author, parties, {
    date,
    journal: {
      type: 'Trust Transfer to Operating',
      description: `Trust transfer for invoice ${invoice.invoice_number} - ${nameParties(parties)}`,
      reference: invoice.invoice_number,
      lines: linesOut(parties, cents, memo ?? `Invoice ${invoice.invoice_number}`),
    },
    entries: parts.map((part) => ({ ...details, ...part, type: 'transfer_to_operating' })),
  });
  const entry = posted.entries[0]!;
  // The payment is for the same cents as the withdrawal and is applied in full to this one
  // invoice, so what leaves trust equals what the invoice receives.
  const payment = await receiveCustomerPayment(client, author, customerId, {
    payment_date: date,
    payment_amount: centsToDecimal(cents),
    payment_method: 'Trust transfer',
    reference_number: invoice.invoice_number,
    deposit_to_account_id: operatingId,
    memo: memo ?? `Paid from trust: invoice ${invoice.invoice_number}`,
    applications: [{ invoice_id: invoice.id, amount_applied: centsToDecimal(cents) }],
  });
  // The link can be written only now, when both the posting and the payment have their ids.
  await client.query('UPDATE customer_payments SET trust_posting_id = $2 WHERE id = $1', [
    payment.id,
    entry.posting_id,
  ]);
  const summary = `Trust transfer $${centsToDecimal(cents)} for invoice ${invoice.invoice_number} of ${nameParties(parties)}`;
  // The dialog names no matter: it tells what the client has left in all.
  const answer = await answerPosting(client, author, { ...parties, matter: null }, posted, summary);
  return { ...answer, notice_pdf_url: `/api/trust/entries/${entry.id}/notice.pdf` };
}

/** Whose money pays is the invoice's to say. The payment looks at all of it again, with the invoice locked. */
async function readInvoice(client: Transaction, companyId: number, id: number | null) {
  // A missing or unreadable invoice_id arrives as null, which equals no id in SQL, so it ends in
  // the same 'Invoice not found' as an invoice of another company.
  const { rows } = await client.query<PaidInvoice>(
    `SELECT id, customer_id, matter_id, invoice_number, currency, total_amount, amount_paid FROM invoices
     WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  const [invoice] = rows;
  if (!invoice) throw notFound('Invoice not found');
  const { customer_id, invoice_number } = invoice;
  if (customer_id === null) throw badRequest(`Invoice ${invoice_number} has no client`);
  // An invoice without a currency, null or empty, counts as one in US dollars.
  if ((invoice.currency || 'USD') !== 'USD')
    throw new Refusal(
      422,
      `Invoice ${invoice_number} is in ${invoice.currency}. Clients' money in trust pays in US dollars.`,
    );
  return { ...invoice, customer_id };
}

/** Where the firm's own money goes: to a bank account that is in use and holds no client's. */
export async function requireOperatingAccount(client: Transaction, companyId: number, value: unknown): Promise<number> {
  // An is_active of null passes as in use. The key-share lock keeps the account from being deleted
  // before the payment that names it is committed.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts
     WHERE id = $1 AND company_id = $2 AND is_bank_account AND is_active IS NOT FALSE AND NOT is_trust_account
     FOR KEY SHARE`,
    [readId(value), companyId],
  );
  if (!rows[0]) throw badRequest("Choose the firm's own bank account, which is in use and holds no clients' money.");
  return rows[0].id;
}
