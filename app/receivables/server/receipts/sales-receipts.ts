import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import {
  createDocument,
  type DocumentCaller,
  deleteDocument,
  type SavedDocument,
} from '../../../documents/server/document-writer.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { holdRecord, updateRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { ListedReceipt, ReceiptDetails, ReceiptList } from '../../common/sales-receipts.ts';
import { type Charge, chargeColumns } from '../payments/charges.ts';
import { receiptKind } from './receipt-kind.ts';

/** Records a sale that was paid at once, from the body that the form sends. */
export async function insertSalesReceipt(
  client: Transaction,
  caller: DocumentCaller,
  body: unknown,
  /** When a gateway has taken the money. */
  charge?: Charge,
): Promise<SavedDocument> {
  if (fieldsOf(body).deposit_account_id === undefined)
    throw badRequest('Choose where the money went — the account it was deposited into.');
  return createDocument(client, charge ? chargedKind(charge) : receiptKind, caller, body);
}

/** A body can't say what a gateway did, so it comes past it. */
function chargedKind(charge: Charge): typeof receiptKind {
  return {
    ...receiptKind,
    settle: async (client, companyId, document, stored) => {
      await receiptKind.settle!(client, companyId, document, stored);
      const columns = await chargeColumns(client, companyId, charge);
      Object.assign(document.row, await updateRow(client, 'sales_receipts', companyId, document.row.id, columns));
    },
  };
}

export function createSalesReceipt(caller: DocumentCaller, body: unknown) {
  return journalTransaction((client) =>
    answerOnce(client, keyedRequest(caller.companyId, body), async () => {
      const { row, reopenedYears, inventory_warning } = await insertSalesReceipt(client, caller, body);
      return { ...row, reopenedYears, ...(inventory_warning && { inventory_warning }) };
    }),
  );
}

export function removeSalesReceipt(caller: DocumentCaller, id: number): Promise<ReopenedYear[]> {
  return journalTransaction(async (client) => {
    const missing = 'Sales receipt not found';
    const receipt = await holdRecord<DocumentRow>(client, 'sales_receipts', caller.companyId, id, undefined, missing);
    if (receipt.gateway_provider)
      throw badRequest(
        `The card of ${receipt.receipt_number} was charged, and deleting the receipt would not pay that back. Refund it at Stripe, and record the refund as a journal entry.`,
      );
    return deleteDocument(client, receiptKind, caller, receipt);
  });
}

const mostListed = 500;

/** The newest receipts that match, with sums over all of them. */
export async function listSalesReceipts(
  companyId: number,
  { from_date, to_date, search = '' }: Record<string, string | undefined>,
): Promise<ReceiptList> {
  const pattern = search.trim() ? `%${search.trim().replace(/[\\%_]/g, '\\$&')}%` : null;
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
  const summary = rows[0]?.sums ?? { count: 0, collected: 0, tax: 0 };
  return { receipts: rows.map(({ sums: _, ...receipt }) => receipt), summary };
}

export async function readSalesReceipt(companyId: number, id: number): Promise<ReceiptDetails> {
  const receipt = await readRow(companyId, id);
  const { rows: items } = await database.query<ReceiptDetails['items'][number]>(
    'SELECT * FROM sales_receipt_items WHERE receipt_id = $1 ORDER BY sort_order, id',
    [id],
  );
  return { ...receipt, items };
}

async function readRow(companyId: number, id: number): Promise<Omit<ReceiptDetails, 'items'>> {
  const { rows } = await database.query<Omit<ReceiptDetails, 'items'>>(
    `SELECT receipt.*, customer.customer_name AS linked_customer_name, account_name AS deposit_account_name
     FROM sales_receipts receipt JOIN accounts account ON account.id = deposit_account_id
       LEFT JOIN customers customer ON customer.id = receipt.customer_id
     WHERE receipt.id = $1 AND receipt.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Sales receipt not found');
  return rows[0];
}
