// Reading bills: their list with its sums, and one bill with all that belongs to it.
import {
  type ListQuery,
  listDocuments,
  type Matching,
  readDocument,
} from '../../../documents/server/document-reads.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { AttachedReceipt, BillDetail, BillSummary, CreditOfBill, PaymentOfBill } from '../../common/bills.ts';
import { billKind, isPayableSql } from './bill-kind.ts';

/** Whom a cost was laid out for. Whoever tags bills asks for those that have no tag yet, as `matter_id=none`. */
const tags = ['matter_id', 'cn_job_id'] as const;

export const listBills = (companyId: number, query: ListQuery) =>
  listDocuments(billKind, companyId, query, {
    isOpen: `${isPayableSql()} AND total_amount > amount_paid`,
    conditionOf: (query) =>
      tags
        .filter((tag) => query[tag] === 'none')
        .map((tag) => `bills.${tag} IS NULL`)
        .join(' AND '),
    // Who pays begins with what is due first; everybody else reads the newest first.
    orderOf: ({ status }) => (status === 'open' ? 'COALESCE(due_date, bill_date), bill_date, bills.id' : null),
    summarize: summarizeBills,
  });

async function summarizeBills(client: Runner, { condition, values }: Matching): Promise<BillSummary> {
  const { rows } = await client.query<BillSummary>(
    `SELECT COALESCE(sum(count), 0)::integer AS count,
       COALESCE(round(sum(owed / rate), 2), 0)::float AS owed,
       COALESCE(round(sum(paid / rate), 2), 0)::float AS paid,
       COALESCE(round(sum(overdue / rate), 2), 0)::float AS overdue
     FROM (
       -- By exchange rate, so that a few sums are divided instead of every bill.
       SELECT COALESCE(NULLIF(exchange_rate, 0), 1) AS rate, count(*), sum(amount_paid) AS paid,
         sum(total_amount - amount_paid) FILTER (WHERE is_open) AS owed,
         sum(total_amount - amount_paid) FILTER (WHERE is_open AND due_date <= $7) AS overdue
       FROM bills CROSS JOIN LATERAL (
         SELECT status NOT IN ('paid', 'draft', 'void', 'voided', 'cancelled') AS is_open
       ) state
       WHERE ${condition}
       GROUP BY exchange_rate
     ) by_rate`,
    [...values, todayLocal()],
  );
  return rows[0]!;
}

/** One bill with its photographed receipts and what was paid on it. */
export const readBill = (companyId: number, id: number) =>
  readDocument<BillDetail>(billKind, companyId, id, async (client) => ({
    payments: await readPayments(client, id),
    credits: await readCredits(client, id),
    attached_receipts: await readReceipts(client, id),
  }));

async function readPayments(client: Runner, billId: number): Promise<PaymentOfBill[]> {
  const { rows } = await client.query<PaymentOfBill>(
    // A check gets its number when it is printed: the entry knows it.
    `SELECT payment.id, amount, payment_date, payment_method, notes, transaction_id,
       COALESCE(entry.reference_number, payment.reference_number) AS reference_number,
       account_name AS payment_account_name
     FROM bill_payments payment LEFT JOIN accounts account ON account.id = payment_account_id
       LEFT JOIN transactions entry ON entry.id = transaction_id
     WHERE bill_id = $1 ORDER BY payment_date, payment.id`,
    [billId],
  );
  return rows;
}

async function readCredits(client: Runner, billId: number): Promise<CreditOfBill[]> {
  const { rows } = await client.query<CreditOfBill>(
    `SELECT application.id, credit_id, credit_number, credit_date, application.amount
     FROM vendor_credit_applications application JOIN vendor_credits credit ON credit.id = credit_id
     WHERE bill_id = $1 ORDER BY application.id`,
    [billId],
  );
  return rows;
}

async function readReceipts(client: Runner, billId: number): Promise<AttachedReceipt[]> {
  const { rows } = await client.query<AttachedReceipt>(
    `SELECT id, original_filename, file_type, file_size, receipt_type, extracted_vendor, extracted_amount,
       extraction_confidence, created_at
     FROM receipts WHERE linked_bill_id = $1 ORDER BY created_at DESC, id DESC`,
    [billId],
  );
  return rows;
}
