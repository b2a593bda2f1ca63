// Who gives, members of churches included.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, sanitizeString } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Columns, holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import type { Donor, ListedDonor } from '../../common/gifts.ts';
import { daysOfYear } from '../years.ts';

/** Given by each donor of the company $1 from the day $2 to $3: `donor_id`, `total` of the money and `gifts` of all kinds. */
export const givingSql = `
  SELECT donor_id, COALESCE(sum(amount) FILTER (WHERE NOT is_noncash), 0.00) AS total, count(*) AS gifts
  FROM contribution_details
  WHERE company_id = $1 AND contribution_date BETWEEN $2 AND $3 AND NOT is_voided
  GROUP BY donor_id`;

/**
 * Donors who gave nothing in the year are listed too: the LEFT JOIN keeps them, and COALESCE turns
 * their missing figures into 0.00 and 0. Somebody with two noncash gifts and no money shows a
 * total of 0.00 with a count of 2.
 */
export async function readDonors(
  client: Runner,
  companyId: number,
  { year, withInactive }: { year: number | null; withInactive: boolean },
): Promise<ListedDonor[]> {
  // The embedded givingSql shares these parameters, so the order is fixed: the company as $1, the
  // first and last day as $2 and $3, and the switch for inactive donors as $4.
  const { rows } = await client.query<ListedDonor>(
    `SELECT donor.*, COALESCE(total, 0.00) AS ytd_total, COALESCE(gifts, 0) AS gift_count
     FROM donors donor LEFT JOIN (${givingSql}) giving ON donor_id = donor.id
     WHERE company_id = $1 AND (is_active OR $4) ORDER BY donor_name, donor.id`,
    [companyId, ...daysOfYear(year), withInactive],
  );
  return rows;
}

/** Columns that say how somebody is addressed and reached. */
export const contactTexts = [
  ...['salutation', 'email', 'phone', 'address_line1', 'address_line2', 'city', 'state', 'postal_code'],
];

/** What is never empty, and what it is where nobody says anything. */
const usual: Columns = { country: 'USA', donor_type: 'individual', statement_delivery: 'email' };

/**
 * Not async, so a body without a name is refused by a plain throw before saveOnce is called, and
 * not by a rejected promise. The same goes for updateDonor.
 */
export function createDonor(companyId: number, body: unknown): Promise<Donor> {
  const fields = fieldsOf(body);
  const name = sanitizeString(fields.donor_name);
  if (typeof name !== 'string' || !name) throw badRequest('donor_name is required');
  const columns: Columns = { donor_name: name };
  for (const text of [...contactTexts, 'notes']) columns[text] = readText(fields[text]);
  // The usual value steps in only where readText gives null or undefined, so a body without a
  // country is saved with 'USA'.
  for (const [column, value] of Object.entries(usual)) columns[column] = readText(fields[column]) ?? value;
  return saveOnce(companyId, body, (client) => insertRow<Donor>(client, 'donors', companyId, columns));
}

/**
 * Writes only the columns whose keys the body carries; a key that is left out keeps what is
 * stored, while createDonor fills in every column.
 */
export function updateDonor(companyId: number, id: number, body: unknown): Promise<Donor> {
  const fields = fieldsOf(body);
  const columns: Columns = {};
  for (const text of [...contactTexts, 'notes']) if (text in fields) columns[text] = readText(fields[text]);
  // Emptying one of these brings back its usual value, since they are never stored empty.
  for (const [column, value] of Object.entries(usual))
    if (column in fields) columns[column] = readText(fields[column]) ?? value;
  if ('donor_name' in fields) {
    columns.donor_name = readText(fields.donor_name);
    if (!columns.donor_name) throw badRequest('donor_name is required');
  }
  // Null means that the body doesn't mention the switch. False is a real answer and has to get
  // through, hence the comparison with null.
  const isActive = readSwitch(fields, 'is_active');
  if (isActive !== null) columns.is_active = isActive;
  // The stamp updated_at is no column of its own here, so a body with nothing but the stamp is
  // refused as well.
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  return transaction((client) => saveDonor(client, companyId, id, columns, { updatedAt: fields.updated_at }));
}

/** Whoever becomes active again may find their envelope with somebody else. */
export async function saveDonor(
  client: Transaction,
  companyId: number,
  id: number,
  columns: Columns,
  { updatedAt, missing = 'Donor not found' }: { updatedAt?: unknown; missing?: string } = {},
): Promise<Donor> {
  // The record is held before the update and through the same client, so both belong to the
  // caller's transaction. The stamp that the caller last saw goes along, if there is one.
  await holdRecord(client, 'donors', companyId, id, updatedAt, missing);
  // Every duplicate in this update is told as a taken envelope number, so another unique column of
  // donors would need its own message.
  const taken = new Refusal(409, 'Somebody else has this envelope number by now. Give one of the two another number.');
  const donor = await refuseDuplicate(taken, () =>
    updateRow<Donor>(client, 'donors', companyId, id, { ...columns, updated_at: new Date() }),
  );
  return donor!;
}

/**
 * There is no form for failure, because an unknown donor throws. The message comes only with a
 * deactivation.
 */
export interface RemovedDonor {
  success: true;
  deactivated: boolean;
  message?: string;
}

/** A donor whom anything names is put aside instead, so that their history stays whole. */
export function removeDonor(companyId: number, id: number): Promise<RemovedDonor> {
  return transaction(async (client) => {
    // Waits for gifts that are being saved, before it looks for them.
    const { rowCount } = await client.query('SELECT FROM donors WHERE id = $1 AND company_id = $2 FOR UPDATE', [
      id,
      companyId,
    ]);
    // This also settles that the donor belongs to the company, which is why the DELETE below can
    // go by the id alone.
    if (rowCount === 0) throw notFound('Donor not found');
    // Voided gifts count here, although givingSql leaves them out, so a donor whose only gift was
    // voided is still kept. The comparison with 0 needs the count as a number, not as text.
    const { gifts, is_named } = await readMentions(client, id);
    if (gifts === 0 && !is_named) {
      await client.query('DELETE FROM donors WHERE id = $1', [id]);
      return { success: true, deactivated: false };
    }
    await saveDonor(client, companyId, id, { is_active: false });
    // Gifts come first in the explanation: three gifts and a pledge tell of the three gifts, and a
    // pledge alone gives the second sentence.
    const message =
      gifts > 0
        ? `Donor has ${gifts} recorded gift(s) and was deactivated rather than deleted, so their giving history stays intact.`
        : 'Donor is named by an offering, a pledge or an entry, and was deactivated rather than deleted.';
    return { success: true, deactivated: true, message };
  });
}

/** Whether anything but gifts names the donor. */
export async function readMentions(client: Transaction, id: number): Promise<{ gifts: number; is_named: boolean }> {
  const { rows } = await client.query<{ gifts: number; is_named: boolean }>(
    `SELECT (SELECT count(*) FROM contribution_details WHERE donor_id = $1) AS gifts,
       EXISTS (SELECT FROM ch_batch_gifts WHERE donor_id = $1)
       OR EXISTS (SELECT FROM ch_pledges WHERE donor_id = $1)
       OR EXISTS (SELECT FROM ch_online_gifts WHERE donor_id = $1)
       OR EXISTS (SELECT FROM transactions WHERE entity_id = $1 AND entity_type = 'donor')
       OR EXISTS (SELECT FROM transaction_entries WHERE entity_id = $1 AND entity_type = 'donor') AS is_named`,
    [id],
  );
  // A SELECT without FROM gives exactly one row, so an id that nothing names yields 0 and false.
  return rows[0]!;
}
