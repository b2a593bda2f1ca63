// Matters: the cases and engagements of a firm's clients. Hours, costs, invoices and money in trust hang off them.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { decimalColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, updateRow } from '../../../frame/server/rows.ts';
import type { Matter } from '../../common/matters.ts';
import { requireMembers } from '../members.ts';

type MatterRow = Matter & { updated_at: Date };

/**
 * Fits the DECIMAL(15,2) columns of the table: 15 digits in all, 2 of them after the point, so at
 * most 13 before it.
 */
const money = { digits: 15, decimals: 2 };

/**
 * What a body may set, and how each value is read. The keys must be columns of `matters`, because
 * `insertNumbered` writes such names into its SQL as they stand. `customer_id` and `matter_number`
 * are left out: `createMatter` reads them by itself, and a change doesn't carry them. For
 * `conflict_check_cleared` only a real `true` counts, and a named check overrules even that.
 */
const columns: BodyColumns = {
  matter_name: [readText],
  description: [readText],
  matter_type: [readText],
  practice_area: [readText],
  billing_method: [readText],
  flat_fee_amount: [decimalColumn('The flat fee', money)],
  contingency_percent: [decimalColumn('The contingency percentage', { digits: 7, decimals: 4 })],
  hourly_rate_override: [decimalColumn('The hourly rate', money)],
  responsible_attorney_id: [readReference],
  originating_attorney_id: [readReference],
  referral_source: [readText],
  status: [readText],
  opened_date: [readDay],
  closed_date: [readDay],
  settlement_date: [readDay],
  statute_of_limitations_date: [readDay],
  conflict_check_id: [readReference],
  conflict_check_cleared: [(value) => value === true],
  opposing_party_name: [readText],
  opposing_counsel_name: [readText],
  opposing_counsel_firm: [readText],
  notes: [readText],
};

/** What a matter can't be without. */
const required = ['matter_name', 'billing_method', 'status'];

/** Opens a matter for a client of the company. Without a number it gets the next one of the year in which it was opened. */
export async function createMatter(client: Transaction, author: Author, body: unknown): Promise<Matter> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  const customerId = readReference(fields.customer_id);
  const given = readColumns(fields, columns);
  if (customerId === null) throw badRequest('Select a client');
  if (!given.matter_name) throw badRequest('Enter a matter name');
  // The foreign key would accept a client of another company, so the company is asked for here.
  // FOR KEY SHARE keeps the client from being deleted until the transaction ends, yet lets others
  // change its name or address meanwhile.
  const { rowCount } = await client.query('SELECT FROM customers WHERE id = $1 AND company_id = $2 FOR KEY SHARE', [
    customerId,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Client not found');
  // Later entries win over earlier ones, so the order matters. A status in the body is
  // overwritten: a new matter is always `active`. `opened_date` has to be filled before the
  // insert, since the year of the number comes from it.
  const matter = await insertNumbered(client, companyId, readText(fields.matter_number), {
    ...(await checkedColumns(client, companyId, given)),
    billing_method: given.billing_method ?? 'hourly',
    opened_date: given.opened_date ?? todayLocal(),
    status: 'active',
    customer_id: customerId,
    created_by: userId,
  });
  // Ties the check back to the client and the matter. It can only happen after the insert, which
  // gives the matter its id. That the check belongs to the company was settled in
  // `checkedColumns`, so the id is enough here; an earlier link of the check is replaced.
  if (matter.conflict_check_id !== null)
    await client.query(
      'UPDATE conflict_check_records SET linked_customer_id = $2, linked_matter_id = $3 WHERE id = $1',
      [matter.conflict_check_id, customerId, matter.id],
    );
  auditChange(client, companyId, actor, 'matter', matter.id, 'create', `Matter ${matter.matter_number} created`);
  return matter;
}

/** Somebody else may take the number first: then it is the next one's turn. */
async function insertNumbered(
  client: Transaction,
  companyId: number,
  typed: string | null,
  matter: Columns,
): Promise<Matter> {
  // A typed number gets one try, since a second would fail alike; a derived one gets five. Say two
  // people both read 2024-0007 as the highest and try 2024-0008. The later insert waits for the
  // first, returns no row, and the next round reads 2024-0008 and tries 2024-0009.
  for (let attempt = 1; attempt <= (typed ? 1 : 5); attempt += 1) {
    const matter_number = typed ?? (await nextMatterNumber(companyId, matter.opened_date as string, client));
    const row = { ...matter, company_id: companyId, matter_number };
    // `Object.keys` and `Object.values` follow the same order, so `$1` belongs to the first name,
    // `$2` to the second, and so on.
    const names = Object.keys(row);
    // A plain INSERT would raise an error on a taken number, and Postgres then refuses every
    // further statement of the transaction. DO NOTHING returns no row instead and leaves room for
    // another try.
    const { rows } = await client.query<Matter>(
      `INSERT INTO matters (${names.join(', ')}) VALUES (${names.map((_, index) => `$${index + 1}`).join(', ')})
       ON CONFLICT (company_id, matter_number) DO NOTHING RETURNING *`,
      Object.values(row),
    );
    if (rows[0]) return rows[0];
  }
  throw new Refusal(
    409,
    typed
      ? `Another matter has the number ${typed} already. Please type another one.`
      : 'No free matter number was found. Please type one.',
  );
}

/** The year of the opening and the next four digits. Numbers of another form don't count, as those of other programs. */
export async function nextMatterNumber(
  companyId: number,
  openedDate: string | null | undefined,
  client: Runner,
): Promise<string> {
  // The first four characters of a day such as 2024-03-15 are its year. An empty text counts as no
  // day, and today's year is taken.
  const year = (openedDate || todayLocal()).slice(0, 4);
  // Only the highest number is read, so gaps aren't filled. The "C" collation compares character
  // by character, whatever the language of the database; among numbers of four digits, text order
  // is then number order, with 2024-0010 after 2024-0009.
  const { rows } = await client.query<{ matter_number: string }>(
    `SELECT matter_number FROM matters WHERE company_id = $1 AND starts_with(matter_number, $2)
     ORDER BY matter_number COLLATE "C" DESC LIMIT 1`,
    [companyId, `${year}-`],
  );
  // From 2024-0041 the digits 0041 become 41, then 42, and the result is 2024-0042. When the year
  // has no matter yet, 0 + 1 gives 2024-0001.
  const sequence = Number(rows[0]?.matter_number.match(/-(\d+)$/)?.[1] ?? 0) + 1;
  return `${year}-${String(sequence).padStart(4, '0')}`;
}

/** Changes what the body carries. `status_notes` tells why the status changes. */
export async function changeMatter(client: Transaction, author: Author, id: number, body: unknown): Promise<Matter> {
  const fields = fieldsOf(body);
  const { companyId, actor } = author;
  // The row as it stands before the change. `checkedColumns` needs the check it names, and the
  // history needs its old status.
  const stored = await holdMatter(client, companyId, id);
  const given = readColumns(fields, columns);
  // Without this a body with nothing to change would still move `updated_at`. `status_notes` alone
  // isn't enough, as it is no column of the matter.
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  const changes = await checkedColumns(client, companyId, given, stored);
  const matter = (await updateRow<Matter>(client, 'matters', companyId, id, { ...changes, updated_at: new Date() }))!;
  // Compares the saved status with the earlier one, so a body that repeats the present status
  // writes no history, and its `status_notes` are not kept.
  const isMoved = matter.status !== stored.status;
  if (isMoved) await noteStatus(client, author, stored, matter.status, readText(fields.status_notes));
  const status = isMoved ? ` (status ${stored.status} → ${matter.status})` : '';
  auditChange(client, companyId, actor, 'matter', id, 'update', `Matter ${stored.matter_number} updated${status}`);
  return matter;
}

/** Refuses attorneys who don't work in the company. Where the matter names a conflict check, that decides. */
async function checkedColumns(
  client: Transaction,
  companyId: number,
  given: Record<string, unknown>,
  stored?: MatterRow,
): Promise<Columns> {
  // Either may be null or missing, and both may be the same person: `requireMembers` drops the
  // empty ones and counts each id once.
  const attorneys = [given.responsible_attorney_id, given.originating_attorney_id] as (number | null | undefined)[];
  await requireMembers(client, companyId, attorneys, 'Attorney not found. Attorneys are users of this company.');
  // A null for a required column is left out rather than refused. On a change the stored value
  // stays; on creation `createMatter` fills in its own. The name `columns` hides the module's list
  // from here on.
  const columns = Object.fromEntries(
    Object.entries(given).filter(([column, value]) => value !== null || !required.includes(column)),
  );
  // Undefined and null differ here. If the body doesn't mention the check, the stored one still
  // decides; an explicit null takes it away. So when check 12 is stored and the body says only
  // `conflict_check_cleared: true`, check 12 is asked and not the body.
  const checkId = given.conflict_check_id === undefined ? (stored?.conflict_check_id ?? null) : given.conflict_check_id;
  // Without a check the body's own word stands. A new matter starts as not cleared, unless the
  // body says `true`, which comes later in the spread and wins.
  if (checkId === null) return stored ? columns : { conflict_check_cleared: false, ...columns };
  // The shared lock holds back a decision on this check until the transaction ends, so the copied
  // flag can't be outdated when it is saved.
  const { rows } = await client.query<{ cleared_for_engagement: boolean | null }>(
    'SELECT cleared_for_engagement FROM conflict_check_records WHERE id = $1 AND company_id = $2 FOR SHARE',
    [checkId, companyId],
  );
  if (!rows[0]) throw notFound('Conflict check not found');
  // Comes last so that it replaces whatever the body claimed. An undecided check is null and
  // counts as not cleared.
  return { ...columns, conflict_check_cleared: rows[0].cleared_for_engagement === true };
}

/** Ends a matter that was opened in vain. It stays on record, and so it must not hold a client's money. */
export async function withdrawMatter(client: Transaction, author: Author, id: number): Promise<{ success: true }> {
  const { companyId, actor } = author;
  // Keeps postings waiting that name the matter.
  await client.query('SELECT FROM matters WHERE id = $1 AND company_id = $2 FOR UPDATE', [id, companyId]);
  const stored = await holdMatter(client, companyId, id);
  // Must come after the lock above. A new posting that names the matter needs a key lock on its
  // row for the foreign key, which FOR UPDATE holds back, so no such posting can slip in between
  // this sum and the commit.
  const { rows } = await client.query<{ balance: string }>(
    'SELECT COALESCE(sum(signed_amount), 0) AS balance FROM trust_ledger_entries WHERE matter_id = $1',
    [id],
  );
  // The sum arrives as text. Whole cents make the comparison with 0 exact, and a negative balance
  // is refused just as a positive one.
  const balance = toCents(rows[0]!.balance)!;
  if (balance !== 0)
    throw new Refusal(
      422,
      `This matter still holds $${centsToDecimal(balance)} in trust. Refund or transfer the balance before withdrawing the matter.`,
    );
  // The id is enough here, because `holdMatter` has already asked for the company.
  await client.query("UPDATE matters SET status = 'withdrawn', updated_at = now() WHERE id = $1", [id]);
  // `stored` was read before the update, so it still has the old status for the history.
  await noteStatus(client, author, stored, 'withdrawn', 'Matter withdrawn (soft delete)');
  auditChange(client, companyId, actor, 'matter', id, 'delete', `Matter ${stored.matter_number} withdrawn`);
  return { success: true };
}

/**
 * Reads the matter for a change or a withdrawal, within the company; callers needn't test for a
 * missing row.
 */
export const holdMatter = (client: Transaction, companyId: number, id: number): Promise<MatterRow> =>
  holdRecord<MatterRow>(client, 'matters', companyId, id, undefined, 'Matter not found');

/**
 * `stored` has to be the row from before the change, since `old_status` is taken from it. Whether
 * the status moved at all is for the caller to decide.
 */
async function noteStatus(
  client: Transaction,
  { userId }: Author,
  stored: Matter,
  status: string,
  notes: string | null,
): Promise<void> {
  await client.query(
    `INSERT INTO matter_status_history (matter_id, old_status, new_status, changed_by, notes)
     VALUES ($1, $2, $3, $4, $5)`,
    [stored.id, stored.status, status, userId, notes],
  );
}
