// The company's own invoices, as its people see them in the portal, and pay them by card.
import { limitRequests } from '../../../admin/server/attempts.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { invoiceBalanceSql, invoiceDollarsSql } from '../../../parties/server/customers.ts';
import { limitsOf } from '../../../portal/server/limits.ts';
import { readCardPayment } from '../../../portal/server/payments/payment-page.ts';
import { findCharge } from '../../../receivables/server/gateways/charge-store.ts';
import { payByCard } from '../../../receivables/server/payers/payer-payments.ts';
import { readPublicInvoice } from '../../../receivables/server/payers/public-invoice.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import type { ClientGateway, ClientInvoice, InvoiceSummary } from '../../common/firm-portal.ts';
import type { ClientCall } from '../people/sessions.ts';

/** `limit` and `offset` are for the page; without them the answer has all invoices. */
export async function listInvoices({ firmClient: { companyId }, query: asked }: ClientCall) {
  // No status, or `all`, becomes null and lets every invoice through. The three payment words are
  // compared with `payment_status`, and only for invoices that are owed, so a draft that nobody
  // has paid is not found under `unpaid`. Other words are compared with the invoice's own status.
  // A null LIMIT or OFFSET means none in PostgreSQL, and the id in the order keeps pages steady
  // among invoices of the same day.
  const { rows: invoices } = await query<ClientInvoice>(
    `SELECT invoices.id, invoice_number, invoice_date, due_date, total_amount, amount_paid,
       CASE WHEN ${isOwedSql()} THEN balance_due ELSE 0.00 END AS balance_due, invoices.status, payment_status,
       COALESCE(NULLIF(currency, ''), 'USD') AS currency_code, customer_name, customer.email AS customer_email
     FROM invoices LEFT JOIN customers customer ON customer.id = customer_id
     WHERE invoices.company_id = $1 AND CASE
       WHEN $2::text IS NULL THEN TRUE
       WHEN $2 IN ('unpaid', 'partial', 'paid') THEN payment_status = $2 AND ${isOwedSql()}
       ELSE invoices.status = $2 END
     ORDER BY invoice_date DESC, invoices.id DESC LIMIT $3 OFFSET $4`,
    [
      companyId,
      asked.status && asked.status !== 'all' ? asked.status : null,
      readId(asked.limit),
      readId(asked.offset),
    ],
  );
  return { success: true, invoices };
}

/** Only what the company shows its own customers leaves the books, and the accounts of the lines. */
export async function readInvoice({ firmClient: { companyId }, params }: ClientCall) {
  // An id that cannot be read becomes 0, so that both reads below get a number.
  const id = readId(params.id) ?? 0;
  // Neither read needs the other, so they run side by side, and if one fails the whole call fails.
  // The company is part of both, which keeps the lines of another company's invoice out.
  // `currency` is taken out here because the answer calls it `currency_code`, as the list does.
  const [{ items, currency, ...invoice }, { rows: accounts }] = await Promise.all([
    readPublicInvoice(companyId, id),
    query<{ id: number; account_name: string | null }>(
      `SELECT item.id, account_name FROM invoice_items item LEFT JOIN accounts ON accounts.id = account_id
       WHERE invoice_id = $1 AND item.company_id = $2`,
      [id, companyId],
    ),
  ]);
  // Lines are matched by their id, not by their position, as the second query has no order. A line
  // without an account gets null.
  const names = new Map(accounts.map((line) => [line.id, line.account_name]));
  return {
    success: true,
    invoice: { ...invoice, currency_code: currency },
    items: items.map((item) => ({ ...item, account_name: names.get(item.id) ?? null })),
  };
}

/** Drafts and void invoices are counted, but nobody was billed for them. */
export async function summarizeInvoices({ firmClient: { companyId } }: ClientCall) {
  // An issued invoice of 100.00 with 40.00 still open adds 100.00 to billed, 60.00 to paid and
  // 40.00 to outstanding, while a draft raises `total_invoices` alone. What is due today is not
  // overdue yet, because the comparison is strict.
  const { rows } = await query<InvoiceSummary>(
    `SELECT count(*)::text AS total_invoices,
       COALESCE(sum(dollars) FILTER (WHERE is_issued), 0.00)::text AS total_billed,
       COALESCE(sum(dollars - balance) FILTER (WHERE is_issued), 0.00)::text AS total_paid,
       COALESCE(sum(balance) FILTER (WHERE is_issued), 0.00)::text AS total_outstanding,
       count(*) FILTER (WHERE is_open)::text AS open_invoices,
       count(*) FILTER (WHERE is_open AND due_date < $2)::text AS overdue_invoices
     FROM (
       SELECT ${isOwedSql()} AS is_issued, ${isOwedSql()} AND payment_status <> 'paid' AS is_open, due_date,
         ${invoiceDollarsSql} AS dollars, ${invoiceBalanceSql} AS balance
       FROM invoices WHERE company_id = $1
     ) invoice`,
    [companyId, todayLocal()],
  );
  // An aggregate without GROUP BY gives one row even for a company without invoices, and COALESCE
  // turns its empty sums into 0.00.
  return { success: true, summary: rows[0]! };
}

/**
 * Names its columns one by one, because the answer goes to a browser: of the keys only the public
 * one is selected. Without an active Stripe row the gateway is null, which is an answer and not an
 * error.
 */
export async function readGateway({ firmClient: { companyId } }: ClientCall) {
  const { rows } = await query<Omit<ClientGateway, 'script_url'>>(
    `SELECT id, api_key_public, is_live_mode, default_fee_percentage, default_fee_flat, who_pays_fees
     FROM payment_gateway_settings WHERE company_id = $1 AND gateway_provider = 'stripe' AND is_active`,
    [companyId],
  );
  return { success: true, gateway: rows[0] ? { ...rows[0], script_url: paymentServices.stripe.scriptUrl() } : null };
}

/**
 * Checks whose invoice it is, then the form, then the number of attempts, and charges the card
 * last. A form that is refused never reaches the counter below.
 */
export async function payInvoice({ firmClient, params, body, ip }: ClientCall) {
  const { companyId, userId, clientName, email } = firmClient;
  const invoiceId = readId(params.id);
  // Only the number of rows matters, so no column is selected. An unreadable id is null and
  // matches nothing. An invoice of another company gets the same answer as one that does not
  // exist, so ids cannot be probed.
  const { rowCount } = await query('SELECT FROM invoices WHERE id = $1 AND company_id = $2', [invoiceId, companyId]);
  if (invoiceId === null || rowCount === 0) throw notFound('Invoice not found');
  const { amount, payment_method_id: paymentMethodId, request_key: key } = fieldsOf(body);
  // The invoice is part of the key: sent for another one, it is another payment.
  const payer = `client ${userId} invoice ${invoiceId}`;
  const payment = await readCardPayment(companyId, invoiceId, { amount, paymentMethodId, key, payer });
  // Counted by address and by client, each with its own maximum.
  await limitRequests(limitsOf(ip, 'payments', 60, { key: `payments of client ${userId}`, most: 20 }));
  const label = `${clientName || email} (client portal)`;
  const { balance_due } = await payByCard(
    { companyId, invoiceId, ip, label, memo: 'Paid online in the client portal' },
    payment,
  );
  // A form that was sent again with another amount has paid the first one.
  const charge = await findCharge(companyId, payment.requestKey);
  // If 40.00 was sent first and the same key comes again with 100.00, the stored charge makes the
  // answer say 40.00. Only without a stored charge does the amount of this form count.
  return { success: true, amount_paid: charge?.amount ?? centsToDecimal(payment.cents), new_balance: balance_due };
}
