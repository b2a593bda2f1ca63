/*
 * Saves sales that were paid on the spot and lists them. A new receipt goes through
 * createDocument, either from a form, inside postOnce, or from a caller that brings its own
 * transaction and perhaps a gateway charge. With a charge, the usual kind gives way to a copy
 * whose settle step also writes the charge's columns to the saved row. Listing is a single query
 * that returns the rows and the sums together.
 */
import { createDocument, type SavedDocument } from '../../../documents/server/document-writer.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { containing } from '../../../frame/server/filters.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { ListedReceipt, ReceiptList } from '../../common/sales-receipts.ts';
import { type Charge, chargeColumns } from '../payments/charges.ts';
import { receiptKind } from './receipt-kind.ts';

/** Records a sale that was paid at once, from the body that the form sends. */
export async function insertSalesReceipt(
  client: Transaction,
  author: Author,
  body: unknown,
  /** When a gateway has taken the money. */
  charge?: Charge,
): Promise<SavedDocument> {
  if (fieldsOf(body).deposit_account_id === undefined)
    throw badRequest('Choose where the money went — the account it was deposited into.');
  return createDocument(client, charge ? chargedKind(charge) : receiptKind, author, body);
}

/** A body can't say what a gateway did, so it comes past it. */
function chargedKind(charge: Charge): typeof receiptKind {
  // A copy for this one call: the closure holds the charge, and receiptKind itself stays as it is
  // for receipts without one.
  return {
    ...receiptKind,
    settle: async (client, companyId, document, stored) => {
      await receiptKind.settle!(client, companyId, document, stored);
      const columns = await chargeColumns(client, companyId, charge);
      // Changes document.row in place, so whoever holds that row sees the charge columns without
      // reading it again.
      Object.assign(document.row, await updateRow(client, 'sales_receipts', companyId, document.row.id, columns));
    },
  };
}

export function createSalesReceipt(author: Author, body: unknown) {
  return postOnce(author.companyId, body, async (client) => {
    const { row, reopenedYears, inventory_warning } = await insertSalesReceipt(client, author, body);
    return { ...row, reopenedYears, ...(inventory_warning && { inventory_warning }) };
  });
}

/**
 * Caps the rows, not the sums: with 620 matches the list has 500 receipts and a count of 620.
 */
const mostListed = 500;

/** The newest receipts that match, with sums over all of them. */
export async function listSalesReceipts(
  companyId: number,
  { from_date, to_date, search }: Record<string, string | undefined>,
): Promise<ReceiptList> {
  const pattern = containing(search);
  // The window sums are worked out before LIMIT cuts the rows, and each row repeats them. Both
  // dates are inclusive, and an empty one becomes null, which turns its condition off. concat_ws
  // skips nulls, so a receipt without a linked customer can still be found by its number or notes.
  const { rows } = await database.query<ListedReceipt & { sums: ReceiptList['summary'] }>(
    `SELECT receipt.*, customer.customer_name AS linked_customer_name, account_name AS deposit_account_name,
       (SELECT count(*)::integer FROM sales_receipt_items WHERE receipt_id = receipt.id) AS line_count,
       json_build_object('count', count(*) OVER (), 'collected', sum(total_amount) OVER (), 'tax', sum(tax_amount) OVER ()) AS sums
     FROM sales_receipts receipt JOIN accounts account ON account.id = receipt.deposit_account_id
       LEFT JOIN customers customer ON customer.id = receipt.customer_id
     WHERE receipt.company_id = $1 AND ($2::date IS NULL OR receipt_date >= $2) AND ($3::date IS NULL OR receipt_date <= $3)
       AND ($4::text IS NULL
         OR concat_ws(' ', receipt_number, receipt.customer_name, customer.customer_name, payment_method, receipt.notes, account_name)
           ILIKE $4)
     ORDER BY receipt_date DESC, receipt.id DESC LIMIT $5`,
    [companyId, from_date || null, to_date || null, pattern, mostListed],
  );
  // The sums travel on the rows, so no match means no sums either, and zeros stand in.
  const summary = rows[0]?.sums ?? { count: 0, collected: 0, tax: 0 };
  return { receipts: rows.map(({ sums: _, ...receipt }) => receipt), summary };
}
