// Reading payments: of a customer, of an invoice, one with what it pays, and the invoices that are still to be paid.
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import type {
  CustomerPayment,
  InvoicePayment,
  PaymentApplication,
  PaymentDetails,
  UnpaidInvoice,
} from '../../common/payments.ts';

/**
 * The outer joins keep payments that have no customer or no deposit account; their names are then
 * null. Voided payments are not left out here, so each query that builds on this text finds them
 * too.
 */
const paymentSql = `SELECT payment.*, customer_name, account_name AS deposit_account_name
  FROM customer_payments payment LEFT JOIN customers customer ON customer.id = payment.customer_id
    LEFT JOIN accounts account ON account.id = payment.deposit_to_account_id`;

/**
 * Payments of the same day come in the order of their recording, the newest first, and the id
 * decides between equal times.
 */
export async function listCustomerPayments(companyId: number, customerId: number): Promise<CustomerPayment[]> {
  const { rows } = await database.query<CustomerPayment>(
    `${paymentSql} WHERE payment.company_id = $1 AND payment.customer_id = $2
     ORDER BY payment_date DESC, payment.created_at DESC, payment.id DESC`,
    [companyId, customerId],
  );
  return rows;
}

/**
 * Takes the runner from the caller, so that a change can read its own result before it is
 * committed: the routes hand in their transaction after a change and the plain database for a mere
 * read.
 */
export async function readPayment(client: Runner, companyId: number, id: number): Promise<PaymentDetails> {
  const { rows } = await client.query<CustomerPayment>(
    `${paymentSql} WHERE payment.company_id = $1 AND payment.id = $2`,
    [companyId, id],
  );
  // A payment of another company gives the same answer as one that does not exist.
  if (!rows[0]) throw notFound('Payment not found');
  // Asks by payment id alone. That is enough because the query before has already tied the payment
  // to the company, so this one must stay behind that check.
  const applied = await client.query<PaymentApplication>(
    `SELECT application.*, invoice_number, invoice_date, due_date, currency, exchange_rate, total_amount,
       amount_paid, balance_due
     FROM customer_payment_applications application JOIN invoices invoice ON invoice.id = application.invoice_id
     WHERE payment_id = $1 ORDER BY applied_at, application.id`,
    [id],
  );
  return { ...rows[0], applications: applied.rows };
}

/** What the customer still owes, the longest due first. */
export async function listUnpaidInvoices(companyId: number, customerId: number): Promise<UnpaidInvoice[]> {
  // The balance is worked out from total and paid amount: 100.00 with 80.00 paid leaves 20.00. The
  // description is the invoice's notes, or when these are blank the text of its first item, and
  // null if it has no items either.
  const { rows } = await database.query<UnpaidInvoice>(
    `SELECT invoices.*, total_amount - amount_paid AS balance_due, COALESCE(NULLIF(btrim(notes), ''), (
       SELECT description FROM invoice_items WHERE invoice_id = invoices.id ORDER BY sort_order, id LIMIT 1
     )) AS display_description
     FROM invoices
     WHERE company_id = $1 AND customer_id = $2 AND total_amount > amount_paid AND ${isOwedSql()}
     ORDER BY due_date, invoice_date, id`,
    [companyId, customerId],
  );
  return rows;
}

/**
 * Rows whose payment_id finds no customer payment stay in the list, with a null payment_number.
 */
export async function listInvoicePayments(companyId: number, invoiceId: number): Promise<InvoicePayment[]> {
  const { rows } = await database.query<InvoicePayment>(
    `SELECT paid.*, payment.payment_number
     FROM invoice_payment_rows paid LEFT JOIN customer_payments payment ON payment.id = paid.payment_id
     WHERE paid.company_id = $1 AND paid.invoice_id = $2 ORDER BY paid.payment_date DESC, paid.id DESC`,
    [companyId, invoiceId],
  );
  return rows;
}

const olderPaymentSql = `SELECT payment.*, invoice_number, customer_id
  FROM invoice_payments payment JOIN invoices invoice ON invoice.id = payment.invoice_id`;

/** Payments of the older model, by their journal entry or else by their customer. */
export async function listOlderPayments(
  companyId: number,
  { transactionId, customerId }: { transactionId: number | null; customerId: number | null },
) {
  // The journal entry wins when both are given, and the customer is then ignored. The chosen
  // condition and the value for $2 must follow the same rule, as they do by both testing
  // transactionId for null. With neither given, the comparison with null matches no row, so the
  // answer is an empty list.
  const condition = transactionId === null ? 'invoice.customer_id = $2' : 'payment.transaction_id = $2';
  const { rows } = await database.query(
    `${olderPaymentSql} WHERE payment.company_id = $1 AND ${condition} ORDER BY payment_date DESC, payment.id DESC`,
    [companyId, transactionId ?? customerId],
  );
  return rows;
}

/**
 * Looks the id up among the older payments, whose ids belong to a different table than those of
 * readPayment. The company is part of the condition, so a foreign id is refused as not found.
 */
export async function readOlderPayment(companyId: number, id: number) {
  const { rows } = await database.query(`${olderPaymentSql} WHERE payment.company_id = $1 AND payment.id = $2`, [
    companyId,
    id,
  ]);
  if (!rows[0]) throw notFound('Payment not found');
  return rows[0];
}
