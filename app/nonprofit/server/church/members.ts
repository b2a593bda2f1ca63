// The households that give to a church: donors with an envelope and a standing.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Columns, insertRow } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import type { Member, MemberGift } from '../../common/church.ts';
import { type Donor, deliveries, donorTypes, MEMBER_STATUSES } from '../../common/gifts.ts';
import { contactTexts, givingSql, saveDonor } from '../gifts/donors.ts';
import { daysOfYear } from '../years.ts';

/**
 * The two days from daysOfYear fill $2 and $3, which are there for the embedded givingSql, so the
 * query's own parameters go on at $4. The totals cover that year, but last_gift_date looks at all
 * years: a member with a total of 0.00 can still show a date. The search uses strpos, so % and _
 * are ordinary characters, and concat_ws skips nulls, so a member without an email is still found
 * by name.
 */
export async function readMembers(
  companyId: number,
  { year, withInactive, text }: { year: number; withInactive: boolean; text?: string },
): Promise<Member[]> {
  const { rows } = await database.query<Member>(
    `SELECT donor.*, COALESCE(total, 0.00) AS ytd_total, COALESCE(gifts, 0) AS ytd_gifts, (
       SELECT contribution_date FROM contribution_details
       WHERE donor_id = donor.id AND NOT is_voided ORDER BY contribution_date DESC LIMIT 1
     ) AS last_gift_date
     FROM donors donor LEFT JOIN (${givingSql}) giving ON donor_id = donor.id
     WHERE company_id = $1 AND (is_active OR $4)
       AND ($5 = '' OR strpos(lower(concat_ws(' ', donor_name, envelope_number, email)), lower($5)) > 0)
     ORDER BY donor_name, donor.id`,
    [companyId, ...daysOfYear(year), withInactive, text?.trim() ?? ''],
  );
  return rows;
}

/**
 * A null member matches no row, because donor_id = NULL is not true. The left joins keep a gift in
 * the list when it has no church fund or no journal entry.
 */
export async function readGiving(companyId: number, memberId: number | null, year: number): Promise<MemberGift[]> {
  const { rows } = await database.query<MemberGift>(
    `SELECT gift.id, contribution_date, amount, is_noncash, noncash_description, memo, fund.name AS fund_name,
       church_batch_id, transaction_id, entry.reference_number
     FROM contribution_details gift
     LEFT JOIN ch_funds fund ON fund.id = church_fund_id
     LEFT JOIN transactions entry ON entry.id = transaction_id
     WHERE gift.company_id = $1 AND donor_id = $4 AND contribution_date BETWEEN $2 AND $3 AND NOT gift.is_voided
     ORDER BY contribution_date DESC, gift.id DESC`,
    [companyId, ...daysOfYear(year), memberId],
  );
  return rows;
}

const ownTexts = ['household_members', 'notes', 'envelope_number'];

export function addMember(companyId: number, body: unknown): Promise<Donor> {
  const fields = fieldsOf(body);
  const columns = readMember(fields);
  if (!columns.donor_name) throw badRequest('Name is required');
  // These defaults are spread before the columns, so whatever the body validly says wins. Without
  // a stated delivery, a member with an email gets 'email' and one without gets 'print'.
  const usual = {
    donor_type: 'household',
    statement_delivery: columns.email ? 'email' : 'print',
    member_status: 'member',
  };
  return saveOnce(companyId, body, async (client) => {
    // The check runs in the same transaction as the insert, so that its lock lasts until the new
    // number is committed.
    await refuseTaken(client, companyId, columns.envelope_number as string | null, null);
    return insertRow<Donor>(client, 'donors', companyId, { ...usual, ...columns });
  });
}

export function changeMember(companyId: number, id: number, body: unknown): Promise<Donor> {
  const fields = fieldsOf(body);
  const columns = readMember(fields);
  // A change may leave the name out, but it can't blank it.
  if ('donor_name' in fields && !columns.donor_name) throw badRequest('Name is required');
  const isActive = readSwitch(fields, 'is_active');
  if (isActive !== null) columns.is_active = isActive;
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  return transaction(async (client) => {
    // Passing the member's own id lets a form send back the number that this member already has.
    await refuseTaken(client, companyId, columns.envelope_number as string | null, id);
    return saveDonor(client, companyId, id, columns, { updatedAt: fields.updated_at, missing: 'Member not found' });
  });
}

/** The columns that the body says something of. A choice that isn't known is left out. */
function readMember(fields: Record<string, unknown>): Columns {
  const columns: Columns = {};
  // A text that was sent empty still becomes a column, so that a change can clear it; one that
  // wasn't sent keeps its stored value.
  for (const text of ['donor_name', ...contactTexts, ...ownTexts])
    if (text in fields) columns[text] = readText(fields[text]);
  const { member_status: status, donor_type: type, statement_delivery: delivery } = fields;
  // Unlike the two choices below, an unknown status is refused. Object.hasOwn keeps inherited
  // names such as toString from passing as one.
  if (!isEmptyField(status)) {
    if (!Object.hasOwn(MEMBER_STATUSES, String(status))) throw badRequest('Invalid member status');
    columns.member_status = status;
  }
  if (donorTypes.some((known) => known === type)) columns.donor_type = type;
  if (deliveries.some((known) => known === delivery)) columns.statement_delivery = delivery;
  return columns;
}

/** The name of the active member who has the envelope, other than this one; false for nobody. */
export async function envelopeTaken(
  companyId: number,
  envelope: string | null | undefined,
  exceptId: number | null,
  client: Runner = database,
): Promise<string | false> {
  // Numbers are compared without outer spaces, so ' 7' meets '7'. A blank one counts as no
  // envelope, and any number of members can be without.
  const number = envelope?.trim();
  if (!number) return false;
  // Inactive holders don't count, so their number can be handed out again. With a null exceptId,
  // IS DISTINCT FROM holds for every id, where <> would hold for none.
  const { rows } = await client.query<{ donor_name: string }>(
    `SELECT donor_name FROM donors
     WHERE company_id = $1 AND is_active AND envelope_number = $2 AND id IS DISTINCT FROM $3`,
    [companyId, number, exceptId],
  );
  return rows[0]?.donor_name ?? false;
}

async function refuseTaken(
  client: Transaction,
  companyId: number,
  envelope: string | null,
  exceptId: number | null,
): Promise<void> {
  // Two who hand out the same number at once take turns, so that the second one hears who has it.
  if (envelope) await client.query("SELECT pg_advisory_xact_lock(hashtext('envelopes'), $1)", [companyId]);
  // The look-up comes after the lock and on the same client. The lock is held until the
  // transaction ends, so whoever waited for it reads after the other one's number has been saved.
  const holder = await envelopeTaken(companyId, envelope, exceptId, client);
  if (holder) throw new Refusal(409, `Envelope #${envelope} already belongs to ${holder}`);
}
