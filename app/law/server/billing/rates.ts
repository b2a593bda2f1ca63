// What timekeepers cost, by role and day, and what the firm adds to costs of its own.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { BillingRate } from '../../common/billing.ts';
import { requireMembers } from '../members.ts';

/** The rate that went before ends on the day before this one begins. */
export async function addRate(client: Transaction, { companyId, userId }: Author, body: unknown): Promise<BillingRate> {
  const fields = fieldsOf(body);
  const [timekeeper, role] = [readReference(fields.user_id), readText(fields.role)];
  // Read as whole cents, so 0 is a valid rate and only a missing or unreadable one is refused
  // below as required.
  const cents = readCents(fields.hourly_rate);
  if (timekeeper === null || !role || cents === null) throw badRequest('user_id, role, and hourly_rate are required');
  if (cents < 0) throw badRequest('hourly_rate must not be below 0');
  // An empty day means today. A filled one that can't be read gives null and is refused, so that a
  // mistyped day never turns into today.
  const from = isEmptyField(fields.effective_from) ? todayLocal() : readDate(fields.effective_from);
  if (from === null) throw badRequest('effective_from must be a day such as 2027-03-31');
  await requireMembers(client, companyId, [timekeeper], 'Timekeeper not found. Timekeepers are users of this company.');
  // Touches just the open rate of the same user and role: with one from 2026-01-01, a new rate
  // from 2026-07-01 sets its end to 2026-06-30. The strict `<` leaves a rate of the same day
  // alone, which would otherwise end before it begins.
  await client.query(
    `UPDATE billing_rates SET effective_to = $4
     WHERE company_id = $1 AND user_id = $2 AND role = $3 AND effective_to IS NULL AND effective_from < $5`,
    [companyId, timekeeper, role, addDays(from, -1), from],
  );
  // The new row gets no `effective_to`, so it stays open until a later rate closes it.
  return refuseDuplicate(new Refusal(409, 'A rate for this user/role already starts on that date.'), () =>
    insertRow<BillingRate>(client, 'billing_rates', companyId, {
      user_id: timekeeper,
      role,
      hourly_rate: centsToDecimal(cents),
      effective_from: from,
      created_by: userId,
    }),
  );
}

/**
 * An id that can't be read becomes 0 and not null, because null lifts the filter and would list
 * everybody's rates. `current_only` counts just as the text 'true', and keeps the rates without an
 * end day.
 */
export async function listRates(
  companyId: number,
  { user_id, current_only }: Record<string, string | undefined>,
): Promise<BillingRate[]> {
  const { rows } = await query<BillingRate>(
    `SELECT rate.*, username FROM billing_rates rate JOIN users ON users.id = rate.user_id
     WHERE company_id = $1 AND ($2::integer IS NULL OR user_id = $2) AND (NOT $3 OR effective_to IS NULL)
     ORDER BY username, role, effective_from DESC`,
    [companyId, user_id ? (readId(user_id) ?? 0) : null, current_only === 'true'],
  );
  return rows;
}

export interface LawFirmSettings {
  /**
   * Null means that the firm has set no default. `markupSql` then falls back to 0 for soft costs
   * without a percentage of their own.
   */
  soft_cost_markup_percent: number | null;
}

export async function readSettings(companyId: number): Promise<LawFirmSettings> {
  // The cast makes the driver give a number, where a numeric column would arrive as text.
  const { rows } = await query<LawFirmSettings>(
    'SELECT soft_cost_markup_percent::float8 AS soft_cost_markup_percent FROM companies WHERE id = $1',
    [companyId],
  );
  return rows[0]!;
}

export async function saveSettings(
  client: Transaction,
  { companyId, actor }: Author,
  body: unknown,
): Promise<LawFirmSettings> {
  const typed = fieldsOf(body).soft_cost_markup_percent;
  // An empty value clears the default, while a typed 0 is stored as 0. Text such as '15' is taken
  // as the number 15.
  const markup = isEmptyField(typed) ? null : Number(typed);
  // Asked as "not within the range" because text such as 'x' becomes NaN, for which both
  // comparisons are false. Asking for `markup < 0 || markup > 999` would let it through.
  if (markup !== null && !(markup >= 0 && markup <= 999))
    throw badRequest('soft_cost_markup_percent must be between 0 and 999');
  await client.query('UPDATE companies SET soft_cost_markup_percent = $2 WHERE id = $1', [companyId, markup]);
  const summary = `Firm soft-cost markup default set to ${markup === null ? '(none)' : `${markup}%`}`;
  auditChange(client, companyId, actor, 'company', companyId, 'update', summary);
  return { soft_cost_markup_percent: markup };
}
