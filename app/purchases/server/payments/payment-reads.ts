// Reading payments of bills.
import { query, type Runner } from '../../../frame/server/database.ts';
import type { Paging } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { UNAPPLIED_VENDOR_PAYMENTS_SQL } from '../../../parties/server/unapplied-payments.ts';
import type { BillPaymentRow, UnappliedPayment } from '../../common/bill-payments.ts';

/** What payments pay on bills, the newest first: of one payment, one bill or one vendor, if the query says so. */
export async function listBillPayments(
  companyId: number,
  filters: Record<string, string | undefined>,
  paging: Paging,
): Promise<BillPaymentRow[]> {
  // An absent or empty filter becomes null, which the SQL below takes as no restriction. A filter
  // that readId answers with null becomes 0 instead; SERIAL ids start at 1, so it finds no rows
  // rather than lifting the restriction and listing everything.
  const idOf = (name: string) => (filters[name] ? (readId(filters[name]) ?? 0) : null);
  // Also decides on paging: with a transaction the LIMIT is null, which PostgreSQL takes as no
  // limit, and the OFFSET is 0. Without one, page 3 of 100 rows skips 200.
  const transactionId = idOf('transaction_id');
  // bill_other_applied leaves out the row's own amount, so a form can tell how much this payment
  // may grow. entry_rest is what the entry holds beyond all its parts, counted in base_amount
  // where that is set: an entry of 110 with parts of 40 and 60 gives 10.00 on both rows. The left
  // joins keep payments without an entry or a vendor, and the id at the end of the order keeps
  // rows of one entry from changing places between pages.
  const { rows } = await query<BillPaymentRow>(
    `SELECT payment.*, COALESCE(entry.reference_number, payment.reference_number) AS reference_number,
       bill_number, bill_date, bill.total_amount AS bill_total, bill.amount_paid AS bill_amount_paid,
       COALESCE((SELECT sum(amount) FROM bill_payments other WHERE other.bill_id = bill.id AND other.id <> payment.id), 0)
         + COALESCE((SELECT sum(amount) FROM vendor_credit_applications WHERE bill_id = bill.id), 0) AS bill_other_applied,
       bill.vendor_id, vendor_name, bill.currency,
       entry.total_amount - (
         SELECT sum(COALESCE(base_amount, amount)) FROM bill_payments part WHERE part.transaction_id = entry.id
       ) AS entry_rest
     FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
       LEFT JOIN vendors vendor ON vendor.id = bill.vendor_id
       LEFT JOIN transactions entry ON entry.id = payment.transaction_id
     WHERE payment.company_id = $1 AND ($2::integer IS NULL OR payment.transaction_id = $2)
       AND ($3::integer IS NULL OR payment.bill_id = $3) AND ($4::integer IS NULL OR bill.vendor_id = $4)
     ORDER BY payment.payment_date DESC, payment.transaction_id DESC, payment.id
     LIMIT $5 OFFSET $6`,
    [
      companyId,
      transactionId,
      idOf('bill_id'),
      idOf('vendor_id'),
      // A payment is always answered whole.
      transactionId === null ? paging.pageSize : null,
      transactionId === null ? (paging.page - 1) * paging.pageSize : 0,
    ],
  );
  return rows;
}

/**
 * Id and company must both match, so the payment of another company is refused exactly like one
 * that doesn't exist.
 */
export async function readBillPayment(companyId: number, id: number): Promise<Record<string, unknown>> {
  const { rows } = await query('SELECT * FROM bill_payments WHERE id = $1 AND company_id = $2', [id, companyId]);
  if (!rows[0]) throw notFound('Payment not found');
  return rows[0];
}

/**
 * The caller passes the client, so this can read inside an open transaction and see its
 * uncommitted changes. The oldest payments come first.
 */
export async function readUnappliedPayments(
  client: Runner,
  companyId: number,
  vendorId: number,
): Promise<UnappliedPayment[]> {
  // The cast to float8 makes the driver give a number; a DECIMAL would arrive as text. The
  // embedded SQL takes its parameters by position: the company first, then the vendor.
  const { rows } = await client.query<UnappliedPayment>(
    `SELECT vendor_id, transaction_id, transaction_date, reference_number, transaction_type, unapplied::float8
     FROM (${UNAPPLIED_VENDOR_PAYMENTS_SQL}) payment ORDER BY transaction_date, transaction_id`,
    [companyId, vendorId],
  );
  return rows;
}
