// Writes the documents of the history by the thousand. The document writer would post each of them once more.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { DocumentItem } from './entry-documents.ts';

export const chargeNumber = (lineId: number): string => `QBJ-${lineId}`;

/**
 * One invoice or bill to be written. Both kinds go through the same shape, though bills leave some
 * of it unused: their INSERT takes neither the tax, nor its rate, nor the receivable account.
 */
export interface NewDocument {
  partyId: number;
  number: string;
  date: string;
  /**
   * Null stands for no term of its own: insertDocuments then writes the document's date as the due
   * date.
   */
  due: string | null;
  /**
   * The total with the tax in it. The INSERT of invoices takes the tax off again for the subtotal:
   * 10825 with 825 of tax is stored as 100.00, 8.25 and 108.25.
   */
  cents: number;
  taxCents: number;
  taxRate: string | null;
  notes: string | null;
  items: readonly DocumentItem[];
  batchId: number;
  /** The entry that becomes the document's own, or else the line for which it stands; lists bring some without either. */
  transactionId: number | null;
  lineId: number | null;
  /** Of an invoice, where it isn't the usual one. */
  receivableId?: number | null;
}

/**
 * Rows for one INSERT. Each part travels as a single JSON parameter, so this bounds the size of
 * that text and not a number of placeholders.
 */
const atOnce = 2000;

/** Answers the ids of the new rows, in the order given. */
export async function insertInvoices(
  client: Transaction,
  companyId: number,
  documents: readonly NewDocument[],
): Promise<number[]> {
  // The callback gets one part's records as JSON text and is called once for each part. It reads
  // documentColumns, which is declared further down; that works because the callback runs only
  // after the module has loaded.
  return insertDocuments(client, companyId, documents, 'invoices', (records) =>
    client.query(
      `INSERT INTO invoices (id, company_id, customer_id, invoice_number, invoice_date, due_date, status, subtotal, tax_rate,
         tax_amount, total_amount, base_currency_total, notes, transaction_id, journal_line_id, ar_account_id, import_batch_id)
       SELECT id, $1, party_id, number, date, due, 'sent', total - tax, tax_rate, tax, total, total, notes, transaction_id,
         journal_line_id, receivable_id, batch_id
       FROM json_to_recordset($2) AS given (${documentColumns})`,
      [companyId, records],
    ),
  );
}

export async function insertBills(
  client: Transaction,
  companyId: number,
  documents: readonly NewDocument[],
): Promise<number[]> {
  return insertDocuments(client, companyId, documents, 'bills', (records) =>
    client.query(
      `INSERT INTO bills (id, company_id, vendor_id, bill_number, bill_date, due_date, status, subtotal, total_amount,
         base_currency_total, notes, transaction_id, journal_line_id, import_batch_id)
       SELECT id, $1, party_id, number, date, due, 'unpaid', total, total, total, notes, transaction_id, journal_line_id, batch_id
       FROM json_to_recordset($2) AS given (${documentColumns})`,
      [companyId, records],
    ),
  );
}

/**
 * These names must match the keys of the records in insertDocuments. json_to_recordset pairs them
 * by name, and a key that is misspelled on one side arrives as NULL without an error.
 */
const documentColumns = `id integer, party_id integer, number text, date date, due date, total numeric, tax numeric,
  tax_rate numeric, notes text, transaction_id integer, journal_line_id integer, receivable_id integer, batch_id integer`;

/**
 * Does what invoices and bills have in common: takes the ids, cuts the documents into parts and
 * writes each part's rows and then its items. Only the INSERT of the document itself comes from
 * the caller.
 */
async function insertDocuments(
  client: Transaction,
  companyId: number,
  documents: readonly NewDocument[],
  table: 'invoices' | 'bills',
  insert: (records: string) => Promise<unknown>,
): Promise<number[]> {
  // All ids are taken before the first part is written, one for each document and in the same
  // order. That is why the rows need no RETURNING and why this very array can be the answer.
  const ids = await takeIds(client, `${table}_id_seq`, documents.length);
  for (let start = 0; start < documents.length; start += atOnce) {
    const part = documents.slice(start, start + atOnce);
    // The place counts within the part, so the start has to be added: the sixth document of the
    // second part has place 5 and takes ids[2005].
    const records = part.map((document, place) => ({
      id: ids[start + place],
      party_id: document.partyId,
      number: document.number,
      date: document.date,
      due: document.due ?? document.date,
      total: centsToDecimal(document.cents),
      tax: centsToDecimal(document.taxCents),
      tax_rate: document.taxRate,
      notes: document.notes,
      transaction_id: document.transactionId,
      journal_line_id: document.lineId,
      receivable_id: document.receivableId ?? null,
      batch_id: document.batchId,
    }));
    // The documents go in before their items, which refer to them by id.
    await insert(JSON.stringify(records));
    const items = part.map(({ items }, place) => ({ id: ids[start + place]!, items }));
    await insertItems(client, companyId, table === 'invoices' ? 'invoice' : 'bill', items);
  }
  return ids;
}

/**
 * Writes the items of documents whose ids are known already. The kind becomes part of table and
 * column names, which can't be parameters, hence the type with two fixed words.
 */
export async function insertItems(
  client: Transaction,
  companyId: number,
  kind: 'invoice' | 'bill',
  documents: readonly { id: number; items: readonly (DocumentItem & { product_id?: number | null })[] }[],
): Promise<void> {
  // Items are numbered from 0 within their own document, which keeps their order. An item without
  // a product_id has no such key in the JSON, and the column becomes NULL. The amount serves as
  // the unit price too.
  const records = documents.flatMap(({ id, items }) =>
    items.map(({ cents, ...item }, sort_order) => ({ id, ...item, amount: centsToDecimal(cents), sort_order })),
  );
  // Documents may all come without items, and then there is nothing to send.
  if (records.length === 0) return;
  await client.query(
    `INSERT INTO ${kind}_items (company_id, ${kind}_id, description, unit_price, amount, account_id, product_id, sort_order)
     SELECT $1, id, description, amount, amount, account_id, product_id, sort_order
     FROM json_to_recordset($2) AS given (
       id integer, description text, amount numeric, account_id integer, product_id integer, sort_order integer
     )`,
    [companyId, JSON.stringify(records)],
  );
}

export interface NewPayment {
  customerId: number;
  /** Without one it is numbered by its own id. */
  number: string | null;
  date: string;
  cents: number;
  method: string | null;
  reference: string | null;
  memo: string | null;
  depositId: number | null;
  batchId: number;
  transactionId: number | null;
  lineId: number | null;
}

/**
 * Payments are written wholly unapplied, with the full amount in unapplied_amount; settling
 * documents with them is left to whoever has the ids. The quoted column names keep their capitals,
 * since PostgreSQL would otherwise fold them to lower case and miss the JSON keys. The leftover
 * key "cents" isn't among the columns and is ignored.
 */
export async function insertPayments(
  client: Transaction,
  companyId: number,
  payments: readonly NewPayment[],
): Promise<number[]> {
  const ids = await takeIds(client, 'customer_payments_id_seq', payments.length);
  for (let start = 0; start < payments.length; start += atOnce) {
    const records = payments.slice(start, start + atOnce).map((payment, place) => ({
      ...payment,
      id: ids[start + place],
      amount: centsToDecimal(payment.cents),
    }));
    await client.query(
      `INSERT INTO customer_payments (id, company_id, customer_id, payment_number, payment_date, payment_amount,
         base_currency_amount, unapplied_amount, deposited_amount, payment_method, reference_number, memo,
         deposit_to_account_id, transaction_id, journal_line_id, import_batch_id)
       SELECT id, $1, "customerId", COALESCE(number, 'QBL-' || id), date, amount, amount, amount, amount, method, reference, memo, "depositId",
         "transactionId", "lineId", "batchId"
       FROM json_to_recordset($2) AS given (
         id integer, "customerId" integer, number text, date date, amount numeric, method text, reference text, memo text,
         "depositId" integer, "transactionId" integer, "lineId" integer, "batchId" integer
       )`,
      [companyId, JSON.stringify(records)],
    );
  }
  return ids;
}

/** Gives entries to the documents that would have posted them. They take their number, which may have changed. */
export async function giveEntries(
  client: Transaction,
  type: 'invoice' | 'bill' | 'payment',
  owned: readonly { transactionId: number; id: number; number: string | null }[],
): Promise<void> {
  // The three arrays below run in parallel, one place for each entry. A null number keeps the
  // entry's reference as it was, and a longer one is cut to 100 characters.
  if (owned.length === 0) return;
  await client.query(
    `UPDATE transactions SET owner_type = $1, owner_id = given.id,
       reference_number = COALESCE(left(given.number, 100), reference_number)
     FROM unnest($2::integer[], $3::integer[], $4::text[]) AS given (transaction_id, id, number)
     WHERE transactions.id = given.transaction_id`,
    [type, owned.map((each) => each.transactionId), owned.map((each) => each.id), owned.map((each) => each.number)],
  );
}

/**
 * Draws ids from the table's own sequence, so rows written in the usual way can't collide with
 * them. They ascend but may have gaps when others draw at the same time, so no id may be worked
 * out from the first one.
 */
async function takeIds(client: Transaction, sequence: string, count: number): Promise<number[]> {
  if (count === 0) return [];
  const { rows } = await client.query<{ id: number }>(
    'SELECT nextval($1::regclass)::integer AS id FROM generate_series(1, $2::integer) ORDER BY id',
    [sequence, count],
  );
  return rows.map((row) => row.id);
}
