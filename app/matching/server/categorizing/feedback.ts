// What the company teaches the language model: the account that a person has chosen for a text of the bank.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';

/** The first words of a description, by which later lines of the same kind are known. */
export const descriptionPattern = (description: string): string =>
  description
    .replace(/[^a-z\d\s]/gi, '')
    .trim()
    .split(/\s+/)
    .slice(0, 5)
    .join(' ')
    .toUpperCase();

/** Answers the pattern that was learned, or null when the description has no words. */
export function learnFrom(companyId: number, body: unknown): Promise<string | null> {
  const fields = fieldsOf(body);
  const accountId = readReference(fields.correct_account_id || null);
  if (!fields.transaction_id || accountId === null)
    throw badRequest('transaction_id and correct_account_id are required');
  const vendorId = readReference(fields.correct_vendor_id || null);
  const customerId = readReference(fields.correct_customer_id || null);
  return transaction(async (client) => {
    await requireOwn(client, companyId, {
      accounts: [accountId],
      vendors: [vendorId],
      customers: [customerId],
    });
    const { rows } = await client.query<{ source_description: string }>(
      'SELECT source_description FROM pending_transactions WHERE id = $1 AND company_id = $2',
      [readId(fields.transaction_id), companyId],
    );
    if (!rows[0]) throw notFound('Transaction not found');
    const pattern = descriptionPattern(rows[0].source_description);
    if (!pattern) return null;
    await client.query(
      `INSERT INTO ai_categorization_feedback AS known (
         company_id, description_pattern, correct_account_id, correct_vendor_id, correct_customer_id
       ) VALUES ($1, $2, $3, $4, $5)
       ON CONFLICT (company_id, description_pattern) DO UPDATE SET
         correct_account_id = excluded.correct_account_id,
         correct_vendor_id = COALESCE(excluded.correct_vendor_id, known.correct_vendor_id),
         correct_customer_id = COALESCE(excluded.correct_customer_id, known.correct_customer_id),
         times_used = known.times_used + 1, last_used_at = now()`,
      [companyId, pattern, accountId, vendorId, customerId],
    );
    return pattern;
  });
}
