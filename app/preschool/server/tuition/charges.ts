// What a child costs beyond its tuition: late pickups, trips, fees. Charges wait for the next tuition run.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { type Charge, chargeTypes, type ListedCharge } from '../../common/preschool.ts';
import { getPsSettings } from '../records/settings.ts';

/**
 * Records charges for children, removes them while they are unbilled, and lists them. A charge is
 * unbilled as long as its invoice_id is null, and both removing and listing go by that column.
 * addCharge works in the caller's transaction and locks the child's row with FOR KEY SHARE, so
 * that the child can't be deleted before the charge is written. For a late pickup it asks
 * feeOfPickup for the minutes and the fee, and an amount above zero that was typed goes before
 * that fee.
 */
export async function addCharge(client: Transaction, { companyId, userId }: Author, body: unknown): Promise<Charge> {
  const fields = fieldsOf(body);
  const { rows } = await client.query<{ id: number; first_name: string }>(
    'SELECT id, first_name FROM ps_children WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
    [readId(fields.child_id), companyId],
  );
  const [child] = rows;
  if (!child) throw notFound('Child not found');
  const charge_type = Object.hasOwn(chargeTypes, String(fields.charge_type)) ? String(fields.charge_type) : 'other';
  const charge_date = isEmptyField(fields.charge_date) ? todayLocal() : readDate(fields.charge_date);
  if (charge_date === null) throw badRequest('charge_date must be a day such as 2027-03-31');
  const typed = readCents(fields.amount) ?? 0;
  // The minutes are checked even where an amount was typed, so a late pickup without them, or
  // within the grace period, is refused either way.
  const late = charge_type === 'late_pickup' ? await feeOfPickup(client, companyId, fields.minutes_late) : null;
  const cents = late && typed <= 0 ? late.cents : typed;
  const usual = late && `Late pickup — ${child.first_name}, ${late.minutes} min`;
  const description = readText(fields.description) ?? usual;
  // An amount that readCents answers with null was counted as 0 above, so it ends here too, unless
  // the fee of a late pickup took its place.
  if (cents <= 0) throw badRequest('Amount must be greater than zero');
  if (!description) throw badRequest('Description is required');
  return insertRow<Charge>(client, 'ps_charges', companyId, {
    ...{ child_id: child.id, charge_date, charge_type, description, amount: centsToDecimal(cents) },
    ...{ minutes_late: late?.minutes ?? null, created_by: userId },
  });
}

/**
 * One day, in minutes.
 */
const longestDelay = 24 * 60;

/**
 * Only the minutes beyond the grace period cost something. With a grace of 5 and a fee of 1.00,
 * 17.9 minutes are cut to 17, of which 12 are billed: 1200 cents. The answer still holds all 17
 * minutes, for the description and for minutes_late.
 */
async function feeOfPickup(client: Transaction, companyId: number, value: unknown) {
  const minutes = Math.trunc(Number(value));
  // Written as a negation so that NaN, from a missing or unreadable value, is refused as well:
  // each comparison with NaN is false.
  if (!(minutes > 0 && minutes <= longestDelay)) throw badRequest('Enter how many minutes late');
  const settings = await getPsSettings(companyId, client);
  const billed = minutes - settings.late_pickup_grace_minutes;
  if (billed <= 0) throw badRequest(`Within the ${settings.late_pickup_grace_minutes}-minute grace period — no fee.`);
  return { minutes, cents: billed * toCents(settings.late_pickup_fee_per_minute)! };
}

export async function removeCharge(companyId: number, id: number): Promise<{ success: true }> {
  // The test for an invoice is part of the DELETE itself, so no run can bill the charge between a
  // check and its removal. An unknown id, a charge of another company and a billed charge all
  // delete nothing and get the same refusal.
  const { rowCount } = await query('DELETE FROM ps_charges WHERE id = $1 AND company_id = $2 AND invoice_id IS NULL', [
    id,
    companyId,
  ]);
  if (rowCount === 0) throw new Refusal(422, 'Only unbilled charges can be removed.');
  return { success: true };
}

export async function listCharges(companyId: number, all: string | undefined): Promise<ListedCharge[]> {
  // Unbilled charges only, unless all is exactly 'true'. The family is the one the child belongs
  // to now, which may not be the one that was billed. At most the 500 latest are listed.
  const { rows } = await query<ListedCharge>(
    `SELECT charge.*, child.first_name, child.last_name, customer_name AS family_name, invoice_number
     FROM ps_charges charge JOIN ps_children child ON child.id = child_id
       JOIN customers family ON family.id = family_customer_id
       LEFT JOIN invoices invoice ON invoice.id = invoice_id
     WHERE charge.company_id = $1 AND ($2 OR invoice_id IS NULL)
     ORDER BY charge_date DESC, charge.id DESC LIMIT 500`,
    [companyId, all === 'true'],
  );
  return rows;
}
