// Files of received payments whose rows name customers and invoices in the payer's words. Processing finds out who is meant;
// it records no payment.
import { query, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Keeps imported payment rows in batches and matches them to customers and invoices. A batch holds
 * the state and the counts, its items the payer's words beside the ids found for them. Processing
 * takes the items that are still 'pending', writes the matches and completes the batch in one
 * transaction; reading then shows each item with the names that its ids lead to. Items are fetched
 * by batch alone, so each function first makes sure that the batch belongs to the company.
 */
export const paymentBatchSchema: SchemaSection = {
  name: 'payment import batches',
  run: `
    CREATE TABLE IF NOT EXISTS payment_import_batches (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      import_date TIMESTAMPTZ NOT NULL DEFAULT now(),
      status TEXT NOT NULL DEFAULT 'pending', -- 'completed' once its rows were looked up
      successful_imports INTEGER NOT NULL DEFAULT 0,
      failed_imports INTEGER NOT NULL DEFAULT 0,
      bank_account_id INTEGER REFERENCES accounts ON DELETE SET NULL
    );
    CREATE INDEX IF NOT EXISTS payment_import_batches_by_date ON payment_import_batches (company_id, import_date);
    CREATE INDEX IF NOT EXISTS payment_import_batches_by_account ON payment_import_batches (bank_account_id)
      WHERE bank_account_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS payment_import_items (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      batch_id INTEGER NOT NULL REFERENCES payment_import_batches ON DELETE CASCADE,
      row_number INTEGER NOT NULL,
      raw_customer_name TEXT,
      raw_invoice_number TEXT,
      matched_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
      matched_invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
      match_confidence TEXT,
      status TEXT NOT NULL DEFAULT 'pending', -- then 'matched' or 'failed'
      error_message TEXT
    );
    CREATE INDEX IF NOT EXISTS payment_import_items_by_company ON payment_import_items (company_id);
    CREATE INDEX IF NOT EXISTS payment_import_items_by_batch ON payment_import_items (batch_id, row_number);
    CREATE INDEX IF NOT EXISTS payment_import_items_by_customer ON payment_import_items (matched_customer_id)
      WHERE matched_customer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS payment_import_items_by_invoice ON payment_import_items (matched_invoice_id)
      WHERE matched_invoice_id IS NOT NULL;`,
};

/**
 * The id decides between batches with the same import_date, so that their order stays the same
 * from call to call.
 */
export async function listPaymentBatches(companyId: number) {
  const { rows } = await query(
    'SELECT * FROM payment_import_batches WHERE company_id = $1 ORDER BY import_date DESC, id DESC',
    [companyId],
  );
  return rows;
}

export async function readPaymentBatch(companyId: number, id: number) {
  const { rows } = await query('SELECT * FROM payment_import_batches WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  // A batch of another company gets the same answer as one that doesn't exist. The next query
  // doesn't ask for the company and relies on this check.
  if (!rows[0]) throw notFound('Batch not found');
  // The left joins keep rows that found no customer or no invoice; their matched names are null.
  // Nothing makes row_number unique within a batch, so the id settles ties.
  const { rows: items } = await query(
    `SELECT item.*, customer_name AS matched_customer_name, invoice_number AS matched_invoice_number
     FROM payment_import_items item LEFT JOIN customers ON customers.id = matched_customer_id
       LEFT JOIN invoices ON invoices.id = matched_invoice_id
     WHERE batch_id = $1 ORDER BY row_number, item.id`,
    [id],
  );
  return { batch: rows[0], items };
}

/**
 * Looks up the rows that wait. A customer's whole name goes before one that only contains the row's, and a shorter one before
 * a longer: it has less that nobody named.
 */
export function processPaymentBatch(companyId: number, id: number) {
  // If anything fails, all of it is rolled back: the batch gets its earlier status again and the
  // items stay as they were. For the same reason nobody outside the transaction sees 'processing'.
  return transaction(async (client) => {
    // Does two things besides setting the status. Its row count shows whether the company has such
    // a batch, and it locks the row, so that a second run of the same batch waits until this one
    // is through.
    const { rowCount } = await client.query(
      `UPDATE payment_import_batches SET status = 'processing' WHERE id = $1 AND company_id = $2`,
      [id, companyId],
    );
    if (rowCount === 0) throw notFound('Batch not found');
    // Names are compared trimmed and in lower case. For 'acme ' both 'Acme' and 'Acme Holdings'
    // qualify, and the shorter wins; a whole name is the shortest that can contain the row's.
    // strpos takes % and _ literally, unlike LIKE. A blank or missing name finds nobody and fails.
    // The invoice must carry exactly the row's number and belong to the customer found; without
    // one the row still counts as matched, with no invoice id. The counts read from changed,
    // because the last UPDATE wouldn't see the new statuses in the table itself.
    const { rows } = await client.query<{ successful_imports: number; failed_imports: number }>(
      `WITH found AS (
         SELECT item.id, customer.id AS customer_id, invoice.id AS invoice_id
         FROM payment_import_items item
         LEFT JOIN LATERAL (
           SELECT customers.id FROM customers
           WHERE company_id = $2 AND btrim(item.raw_customer_name) <> ''
             AND strpos(lower(customer_name), lower(btrim(item.raw_customer_name))) > 0
           ORDER BY length(customer_name), customers.id LIMIT 1
         ) customer ON TRUE
         LEFT JOIN invoices invoice ON invoice.company_id = $2 AND invoice.customer_id = customer.id
           AND invoice.invoice_number = item.raw_invoice_number
         WHERE batch_id = $1 AND item.status = 'pending'
       ), changed AS (
         UPDATE payment_import_items item SET matched_customer_id = customer_id, matched_invoice_id = invoice_id,
           status = CASE WHEN customer_id IS NULL THEN 'failed' ELSE 'matched' END,
           match_confidence = CASE WHEN customer_id IS NOT NULL THEN 'exact' END,
           error_message = CASE WHEN customer_id IS NULL THEN 'Customer not found: ' || COALESCE(raw_customer_name, '') END
         FROM found WHERE found.id = item.id RETURNING item.status
       )
       UPDATE payment_import_batches SET status = 'completed',
         successful_imports = (SELECT count(*) FROM changed WHERE status = 'matched'),
         failed_imports = (SELECT count(*) FROM changed WHERE status = 'failed')
       WHERE id = $1 RETURNING successful_imports, failed_imports`,
      [id, companyId],
    );
    // There is always a row here: the first UPDATE found the batch and holds its lock until the
    // transaction ends.
    return { success: true, ...rows[0]! };
  });
}
