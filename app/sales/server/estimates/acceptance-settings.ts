// What a company's customers agree to when they sign an estimate, and how long they may take.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query } from '../../../frame/server/database.ts';
import { type AcceptanceSettings, DEFAULT_ACCEPTANCE_TERMS } from '../../common/acceptance.ts';

const usualDays = 30;
const mostDays = 365;

export async function readAcceptanceSettings(companyId: number): Promise<AcceptanceSettings> {
  const { rows } = await query<Omit<AcceptanceSettings, 'default_terms_text'>>(
    `SELECT COALESCE(acceptance_terms_text, '') AS acceptance_terms_text,
       COALESCE(acceptance_default_expiry_days, $2::integer) AS acceptance_default_expiry_days
     FROM companies WHERE id = $1`,
    [companyId, usualDays],
  );
  return { ...rows[0]!, default_terms_text: DEFAULT_ACCEPTANCE_TERMS };
}

/** Days that can't be read, or lie outside of a year, are the usual ones. */
export async function storeAcceptanceSettings(companyId: number, body: unknown): Promise<void> {
  const fields = fieldsOf(body);
  const days = Number.parseInt(String(fields.acceptance_default_expiry_days), 10);
  await query('UPDATE companies SET acceptance_terms_text = $2, acceptance_default_expiry_days = $3 WHERE id = $1', [
    companyId,
    readText(fields.acceptance_terms_text),
    days >= 1 && days <= mostDays ? days : usualDays,
  ]);
}
