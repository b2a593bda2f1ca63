// Reading bills: lists with their sums, and one bill with all that belongs to it.
import type { Pagination } from '../../../frame/common/pagination.ts';
import { query, type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { todayLocal } from '../../../frame/server/today.ts';
import { readTags } from '../../../ledger/server/dimensions/tags.ts';
import type {
  AttachedReceipt,
  BillDetail,
  BillLine,
  BillSummary,
  CreditOfBill,
  ListedBill,
  PaymentOfBill,
} from '../../common/bills.ts';
import { isPayableSql } from './bill-kind.ts';

export interface BillPage {
  bills: ListedBill[];
  pagination: Pagination;
  summary: BillSummary;
}

type Query = Record<string, string | undefined>;

const parametersOf = (companyId: number, query: Query) => [
  companyId,
  query.status || null,
  query.vendor_id ? (readId(query.vendor_id) ?? 0) : null,
  query.from_date || null,
  query.to_date || null,
  query.search?.trim() ? `%${query.search.trim().replace(/[\\%_]/g, '\\$&')}%` : null,
];

/** The filters of every list of bills, over the parameters above. The status 'open' stands for all that may still be paid. */
const matches = `bills.company_id = $1
  AND ($2::text IS NULL OR bills.status = $2
    OR ($2 = 'open' AND bills.status <> 'paid' AND ${isPayableSql()} AND total_amount > amount_paid))
  AND ($3::integer IS NULL OR bills.vendor_id = $3)
  AND ($4::date IS NULL OR bill_date >= $4) AND ($5::date IS NULL OR bill_date <= $5)
  AND ($6::text IS NULL OR bill_number ILIKE $6 OR bills.notes ILIKE $6
    OR bills.vendor_id IN (SELECT id FROM vendors WHERE company_id = $1 AND vendor_name ILIKE $6))`;

/** Who pays begins with what is due first; everybody else reads the newest first. */
const orderOf = ({ status }: Query) =>
  status === 'open' ? 'COALESCE(due_date, bill_date), bill_date, bills.id' : 'bill_date DESC, bill_number DESC';

/** Every bill that matches, with all of its columns. */
export async function listBills(companyId: number, filters: Query): Promise<ListedBill[]> {
  const { rows } = await query<ListedBill>(
    `SELECT bills.*, vendor_name, vendor.email AS vendor_email
     FROM bills LEFT JOIN vendors vendor ON vendor.id = bills.vendor_id
     WHERE ${matches} ORDER BY ${orderOf(filters)}`,
    parametersOf(companyId, filters),
  );
  return rows;
}

export function readBillPage(companyId: number, filters: Query, paging: Paging): Promise<BillPage> {
  return readSnapshot(async (client) => {
    const summary = await summarizeBills(client, companyId, filters);
    const pagination = paginationOf(paging, summary.count);
    const page = Math.min(paging.page, Math.max(pagination.totalPages, 1));
    const { rows } = await client.query<ListedBill>(
      `SELECT bills.*, vendor_name, vendor.email AS vendor_email
       FROM bills LEFT JOIN vendors vendor ON vendor.id = bills.vendor_id
       WHERE ${matches} ORDER BY ${orderOf(filters)} LIMIT $7 OFFSET $8`,
      [...parametersOf(companyId, filters), paging.pageSize, (page - 1) * paging.pageSize],
    );
    return { bills: rows, pagination: { ...pagination, page }, summary };
  });
}

async function summarizeBills(client: Runner, companyId: number, filters: Query): Promise<BillSummary> {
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
       WHERE ${matches}
       GROUP BY exchange_rate
     ) by_rate`,
    [...parametersOf(companyId, filters), todayLocal()],
  );
  return rows[0]!;
}

/** One bill with its vendor, lines, tags and photographed receipts, and what was paid on it. */
export function readBill(companyId: number, id: number): Promise<BillDetail> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<BillDetail>(
      `SELECT bills.*, vendor_name, vendor.company_name AS vendor_company, vendor.email AS vendor_email,
         vendor.address AS vendor_address, vendor.phone AS vendor_phone
       FROM bills LEFT JOIN vendors vendor ON vendor.id = bills.vendor_id
       WHERE bills.id = $1 AND bills.company_id = $2`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Bill not found');
    return {
      ...rows[0],
      ...(await readTags(client, companyId, 'bill', id)),
      items: await readBillLines(client, id),
      payments: await readPayments(client, id),
      credits: await readCredits(client, id),
      attached_receipts: await readReceipts(client, id),
    };
  });
}

async function readBillLines(client: Runner, billId: number): Promise<BillLine[]> {
  const { rows } = await client.query<BillLine>(
    `SELECT item.*, product.name AS product_name, account_name, account_number
     FROM bill_items item LEFT JOIN products product ON product.id = item.product_id
       LEFT JOIN accounts account ON account.id = item.account_id
     WHERE bill_id = $1 ORDER BY sort_order, item.id`,
    [billId],
  );
  return rows;
}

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

/** The bill that a journal entry belongs to. */
export async function findBillOfEntry(companyId: number, transactionId: number | null): Promise<number> {
  const { rows } = await query<{ id: number }>(
    'SELECT id FROM bills WHERE company_id = $1 AND transaction_id = $2 ORDER BY id LIMIT 1',
    [companyId, transactionId],
  );
  if (!rows[0]) throw notFound('No bill found for this transaction');
  return rows[0].id;
}
