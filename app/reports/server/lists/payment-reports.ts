// What customers paid: by method, and beside what they still owe.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { sumAmounts } from '../../common/amounts.ts';
import { type AgingBucket, agingBuckets, bucketOf } from '../../common/open-documents.ts';
import type { CustomerAging, PaymentSummary, ReceivedPayment } from '../../common/payments.ts';
import { type ReportCall, readPeriod, readReportDate } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import { readReceivablesAging } from './open-documents.ts';

/** In US dollars: payments of customers, with those of older books, and sales for cash. Without dates it is this month. */
export async function paymentSummaryHandler(call: ReportCall): Promise<PaymentSummary> {
  // Without date_from the period starts on the first of this month: slice(0, 8) keeps the year,
  // the month and the hyphen after it, and 01 completes the date.
  const from = readReportDate(call, 'date_from') ?? `${todayLocal().slice(0, 8)}01`;
  // The start, given or default, goes into a copy of the query, so readPeriod works with the same
  // date as the SQL below and the caller's own call stays unchanged.
  const { to } = readPeriod({ ...call, query: { ...call.query, date_from: from } }, ['date_from', 'date_to']);
  // Columns of a UNION ALL match by position, so a new one must go into all three SELECTs at the
  // same place. Rows of invoice_payment_rows count only without a payment_id, otherwise a payment
  // in customer_payments would be listed twice. The customer record's name wins over the one
  // written on a sales receipt. An empty or missing method becomes 'Other'. Both ends of the
  // period are included.
  const { rows: payments } = await database.query<ReceivedPayment>(
    `SELECT payment.type, payment.id, number, date, customer_id AS "customerId",
       COALESCE(customer.customer_name, payment.customer_name) AS "customerName",
       COALESCE(NULLIF(method, ''), 'Other') AS method, reference, amount::float8 AS amount
     FROM (
       SELECT 'payment' AS type, id, payment_number AS number, payment_date AS date, customer_id, NULL AS customer_name,
         payment_method AS method, reference_number AS reference, base_currency_amount AS amount
       FROM customer_payments WHERE company_id = $1 AND voided_at IS NULL AND payment_date BETWEEN $2 AND $3
       UNION ALL
       SELECT 'older payment', id, NULL, payment_date, (SELECT customer_id FROM invoices WHERE id = invoice_id), NULL,
         payment_method, reference_number, amount
       FROM invoice_payment_rows WHERE company_id = $1 AND payment_id IS NULL AND payment_date BETWEEN $2 AND $3
       UNION ALL
       SELECT 'sales receipt', id, receipt_number, receipt_date, customer_id, customer_name, payment_method, NULL,
         COALESCE(base_currency_total, total_amount)
       FROM sales_receipts WHERE company_id = $1 AND transaction_id IS NOT NULL AND receipt_date BETWEEN $2 AND $3
     ) payment LEFT JOIN customers customer ON customer.id = payment.customer_id
     ORDER BY date, payment.type, payment.id`,
    [call.companyId, from, to],
  );
  // Grouping goes by the exact text of the method, so two spellings make two groups. Cash payments
  // of 100 and 50.5 give a count of 2 and a total of 150.5.
  const byMethod = [...Map.groupBy(payments, (payment) => payment.method)].map(([method, ofMethod]) => ({
    method,
    count: ofMethod.length,
    total: sumAmounts(ofMethod.map((payment) => payment.amount)),
  }));
  // Largest total first; methods with equal totals stay in the order in which the payments first
  // named them.
  byMethod.sort((a, b) => b.total - a.total);
  const total = sumAmounts(payments.map((payment) => payment.amount));
  return { dateFrom: from, dateTo: to, payments, byMethod, totals: { count: payments.length, total } };
}

/** Everybody who owes something or has money here that pays nothing yet, by age, with what they have paid lately. */
export function agingWithPaymentsHandler(call: ReportCall): Promise<CustomerAging> {
  // Taken once, so that the aging, the 365-day sum and the returned date all speak of the same
  // day.
  const asOfDate = todayLocal();
  // Both reads must go through this client; a query on database would not take part in the
  // snapshot.
  return reportSnapshot(async (client) => {
    // Query and body are emptied so that nothing the caller sent there can narrow the aging; the
    // company stays.
    const aging = await readReceivablesAging(client, { ...call, query: {}, body: undefined }, asOfDate);
    // The aging comes sorted by bucket across all customers. It is flattened here because
    // bucketsOf works out the buckets again for each customer.
    const open = Object.values(aging.agingBuckets).flat();
    // Rows without a customer share one group under the key null.
    const byCustomer = Map.groupBy(open, (each) => each.customerId);
    // The array is ordered newest first, so [1] is the latest payment, and on the same day the one
    // with the highest id. The year counts payments dated after the day 365 days back, so one made
    // exactly 365 days ago is left out. A customer whose payments are all older still gets a row,
    // with 0 for the year.
    const { rows: paid } = await client.query<{ customer_id: number; last: string; amount: number; year: number }>(
      `SELECT customer_id, max(payment_date) AS last,
         (array_agg(base_currency_amount ORDER BY payment_date DESC, id DESC))[1]::float8 AS amount,
         COALESCE(sum(base_currency_amount) FILTER (WHERE payment_date > $3::date - 365), 0)::float8 AS year
       FROM customer_payments WHERE company_id = $1 AND customer_id = ANY ($2) AND voided_at IS NULL GROUP BY customer_id`,
      [call.companyId, [...byCustomer.keys()].filter((id) => id !== null), asOfDate],
    );
    const payments = new Map(paid.map((row) => [row.customer_id, row]));
    const customers = [...byCustomer].map(([customerId, ofCustomer]) => {
      // The null group looks up 0, which finds nothing as long as no customer has that id.
      const payment = payments.get(customerId ?? 0);
      // A group has at least one row, so the first can name the customer. Rows without an
      // invoiceId add to the buckets but not to invoiceCount. Whoever never paid gets null for the
      // last payment and 0 for the year.
      return {
        customerId,
        customerName: ofCustomer[0]!.customerName,
        invoiceCount: ofCustomer.filter((each) => each.invoiceId !== null).length,
        buckets: bucketsOf(ofCustomer),
        lastPaymentDate: payment?.last ?? null,
        lastPaymentAmount: payment?.amount ?? null,
        paidLastYear: payment?.year ?? 0,
      };
    });
    customers.sort((a, b) => b.buckets.total - a.buckets.total);
    return { asOfDate, customers, totals: aging.totals };
  });
}

/**
 * Each key of agingBuckets gets an entry, even where no row falls into it, so readers need not
 * check for missing buckets.
 */
function bucketsOf(
  invoices: readonly { daysOverdue: number; amountDue: number }[],
): Record<AgingBucket | 'total', number> {
  const sums = Object.keys(agingBuckets).map((key) => {
    const inBucket = invoices.filter((invoice) => bucketOf(invoice.daysOverdue) === key);
    return [key, sumAmounts(inBucket.map((invoice) => invoice.amountDue))];
  });
  // The total is added up from the rows themselves, not from the bucket sums.
  return { ...Object.fromEntries(sums), total: sumAmounts(invoices.map((invoice) => invoice.amountDue)) };
}
