// Which e-mails customers want to get by themselves. What people of the company send them arrives in any case.
import { database, query } from '../../../frame/server/database.ts';
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The unique customer_id allows one row for a customer, and the ON CONFLICT clause below needs
 * that constraint. Marketing is the one kind that starts switched off.
 */
export const mailChoiceSchema: SchemaSection = {
  name: 'which e-mails customers want',
  run: `
    CREATE TABLE IF NOT EXISTS customer_notification_preferences (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      customer_id INTEGER NOT NULL UNIQUE REFERENCES customers ON DELETE CASCADE,
      email_invoices BOOLEAN NOT NULL DEFAULT TRUE,
      email_receipts BOOLEAN NOT NULL DEFAULT TRUE,
      email_subscriptions BOOLEAN NOT NULL DEFAULT TRUE,
      email_marketing BOOLEAN NOT NULL DEFAULT FALSE,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS customer_notification_preferences_by_company
      ON customer_notification_preferences (company_id);`,
};

/**
 * The fields carry the names of the columns, because rows of the database are returned as this
 * type without any mapping.
 */
export interface MailChoices {
  email_invoices: boolean;
  email_receipts: boolean;
  email_subscriptions: boolean;
  email_marketing: boolean;
}

/** Begins with the usual choices. What `changes` leaves out stays. */
export async function saveMailChoices(
  companyId: number,
  customerId: number,
  changes: Partial<MailChoices> = {},
): Promise<MailChoices> {
  // Makes sure that the update below finds a row. A new one takes the defaults of the table, and
  // an existing one is left alone, so saving again resets nothing.
  await query(
    `INSERT INTO customer_notification_preferences (company_id, customer_id) VALUES ($1, $2)
     ON CONFLICT (customer_id) DO NOTHING`,
    [companyId, customerId],
  );
  // Null makes COALESCE keep the stored value, while false is a value and gets written. With {
  // email_receipts: false } the receipts are switched off and the other three stay. Without
  // changes the choices are only read back, though updated_at moves.
  const { rows } = await query<MailChoices>(
    `UPDATE customer_notification_preferences SET
       email_invoices = COALESCE($2, email_invoices), email_receipts = COALESCE($3, email_receipts),
       email_subscriptions = COALESCE($4, email_subscriptions), email_marketing = COALESCE($5, email_marketing),
       updated_at = now()
     WHERE customer_id = $1
     RETURNING email_invoices, email_receipts, email_subscriptions, email_marketing`,
    [
      customerId,
      changes.email_invoices ?? null,
      changes.email_receipts ?? null,
      changes.email_subscriptions ?? null,
      changes.email_marketing ?? null,
    ],
  );
  return rows[0]!;
}

/** Whether an invoice, or the receipt of one, may leave without anybody of the company having sent it. */
export async function wantsMailOf(invoiceId: number, kind: 'email_invoices' | 'email_receipts'): Promise<boolean> {
  const { rows } = await database.query<{ wants: boolean }>(
    `SELECT CASE $2 WHEN 'email_invoices' THEN email_invoices ELSE email_receipts END AS wants
     FROM customer_notification_preferences choice JOIN invoices USING (customer_id) WHERE invoices.id = $1`,
    [invoiceId, kind],
  );
  // Without a row nobody has saved choices for this customer, and the answer is the same as the
  // table's default for both kinds.
  return rows[0]?.wants ?? true;
}
