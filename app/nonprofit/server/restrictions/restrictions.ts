// What donors have bound their gifts to. How much of it is left is read from the journal; where somebody has typed the original
// amount, as for a grant or for money from before these books, that less the releases is left.
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, sanitizeString } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Columns, holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { deleteRestrictionTag, saveRestrictionTag } from '../../../ledger/server/dimensions/restriction-tags.ts';
import type { JournalView } from '../../../ledger/server/journal/journal-view.ts';
import { classOfRestriction, type RestrictionType, restrictionTypes } from '../../common/net-assets.ts';
import type { DonorRestriction, ListedRestriction, RestrictedEntry } from '../../common/restrictions.ts';
import { netAssetClassSql, restrictedAccount } from './net-asset-accounts.ts';
import {
  everything,
  type RestrictionBalance,
  readRestrictionBalances,
  restrictedEntriesSql,
} from './restriction-balances.ts';

/** As it is stored. */
export interface RestrictionRow {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  restriction_type: RestrictionType;
  donor_name: string | null;
  /**
   * The amount somebody typed, as decimal text. Null means that nobody did, and then the books
   * alone decide.
   */
  original_amount: string | null;
  /**
   * Also the memo of a release that brings no notes of its own.
   */
  released_when_condition: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * Shared with `holdRecord`, so that a missing restriction gives the same message wherever it is
 * looked up.
 */
const missing = 'Donor restriction not found';
export const restrictionNotFound = (): Refusal => notFound(missing);

/** The row with what the books say of it. A restriction is released once nothing is left of its typed amount. */
export function describeRestriction<Row extends RestrictionRow>(
  row: Row,
  { left, released }: RestrictionBalance = { left: 0, released: 0 },
): Row & DonorRestriction {
  // Null and 0 differ here: a typed 0 counts as a stated amount, but it is falsy in the status
  // check, so the restriction stays active.
  const stated = toCents(row.original_amount);
  // With no typed amount and nothing in the books, the sum is 0 and becomes null: the original
  // amount is unknown, not zero.
  const original = stated ?? (left + released || null);
  // With 100.00 typed, 60.00 booked and nothing released, 100.00 is left and the books' 60.00 is
  // shown beside it. Once 100.00 is released, 0.00 is left and the status turns to released.
  const remaining = stated === null ? left : stated - released;
  return {
    ...row,
    original_amount: original === null ? null : centsToDecimal(original),
    stated_amount: row.original_amount,
    released_amount: centsToDecimal(released),
    remaining_balance: centsToDecimal(remaining),
    books_balance: stated === null || left === remaining ? null : centsToDecimal(left),
    status: stated && released >= stated ? 'released' : 'active',
  };
}

/** All of them at the end of a day, the newest first. */
export async function readRestrictions(
  client: Runner,
  companyId: number,
  { day = todayLocal(), withReleased = false } = {},
): Promise<ListedRestriction[]> {
  // The count takes in entries of any date, while the balances stop at `day`. The embedded query
  // expects the company as $1, so the parameters have to start with it.
  const { rows } = await client.query<RestrictionRow & { transaction_count: number }>(
    `SELECT restriction.*, COALESCE(count, 0) AS transaction_count
     FROM donor_restrictions restriction
     LEFT JOIN (SELECT restriction_id, count(*) FROM (${restrictedEntriesSql}) each GROUP BY restriction_id) entries
       ON restriction_id = restriction.id
     WHERE company_id = $1 ORDER BY created_at DESC, id DESC`,
    [companyId],
  );
  // A company without restrictions is spared the balance query.
  const balances = rows.length > 0 ? await readRestrictionBalances(client, companyId, day) : new Map();
  const described = rows.map((row) => describeRestriction(row, balances.get(row.id)));
  // The status is not stored but worked out from the balance, so the filter can only run after the
  // rows are described.
  return described.filter((restriction) => withReleased || restriction.status === 'active');
}

export async function readRestriction(client: Runner, companyId: number, id: number): Promise<DonorRestriction> {
  const { rows } = await client.query<RestrictionRow>(
    'SELECT * FROM donor_restrictions WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  // The company is part of the condition, so an id of another company is not found either.
  if (!rows[0]) throw restrictionNotFound();
  return describeRestriction(rows[0], (await readRestrictionBalances(client, companyId, todayLocal(), id)).get(id));
}

export async function readRestrictedEntries(
  client: Runner,
  companyId: number,
  journal: JournalView,
  id: number,
): Promise<RestrictedEntry[]> {
  // Called only for its refusal. Without it, an unknown restriction would answer with an empty
  // list.
  await readRestriction(client, companyId, id);
  const { rows } = await client.query<RestrictedEntry>(
    `SELECT id, transaction_date, description, total_amount, transaction_type, reference_number
     FROM ${journal.entries} entry JOIN (${restrictedEntriesSql}) each ON entry_id = id
     WHERE restriction_id = $2 ORDER BY transaction_date DESC, id DESC`,
    [companyId, id],
  );
  return rows;
}

/**
 * Optional texts, whose names are both the fields of the body and the columns of the table.
 * Creating and updating share them.
 */
const texts = ['description', 'donor_name', 'released_when_condition'];

export function createRestriction({ companyId, actor }: Author, body: unknown): Promise<DonorRestriction> {
  const fields = fieldsOf(body);
  const name = sanitizeString(fields.name);
  if (typeof name !== 'string' || !name) throw badRequest('Name is required');
  const type = restrictionTypes.find((each) => each === fields.restriction_type);
  if (!type) throw badRequest('restriction_type must be one of: purpose, time, permanent');
  // Texts that were not sent are still listed here, so a new row gets a value for each of them. An
  // empty original amount means that none is stated.
  const columns = {
    name,
    restriction_type: type,
    original_amount: isEmptyField(fields.original_amount) ? null : readOriginalAmount(fields.original_amount),
    ...Object.fromEntries(texts.map((text) => [text, readText(fields[text])])),
  };
  return saveOnce(companyId, body, async (client) => {
    const row = await insertRestriction(client, companyId, columns);
    const summary = `Created donor restriction: ${row.name}`;
    auditChange(client, companyId, actor, 'donor_restriction', row.id, 'create', summary);
    // A restriction just created has no entries yet, so the default balance of zero is right and
    // no query is needed.
    return describeRestriction(row);
  });
}

/** With its tag, and the account that it is closed into. */
export async function insertRestriction(
  client: Transaction,
  companyId: number,
  columns: Columns & { restriction_type: RestrictionType },
): Promise<RestrictionRow> {
  // Only the side effect or the refusal matters here, as the account itself is not used. It comes
  // before the insert, so a failure leaves no row behind.
  await restrictedAccount(client, companyId, classOfRestriction(columns.restriction_type));
  const row = await insertRow<RestrictionRow>(client, 'donor_restrictions', companyId, columns);
  await saveTag(client, row, true);
  return row;
}

/**
 * Changes only the fields that the body contains; those left out keep their values. The checks run
 * before the transaction starts.
 */
export function updateRestriction({ companyId, actor }: Author, id: number, body: unknown): Promise<DonorRestriction> {
  const fields = fieldsOf(body);
  const columns: Columns = Object.fromEntries(
    texts.filter((text) => text in fields).map((text) => [text, readText(fields[text])]),
  );
  if ('name' in fields) {
    columns.name = readText(fields.name);
    if (!columns.name) throw badRequest('Name is required');
  }
  if ('restriction_type' in fields) {
    if (!restrictionTypes.includes(fields.restriction_type as RestrictionType))
      throw badRequest('Invalid restriction_type');
    columns.restriction_type = fields.restriction_type;
  }
  // Null clears the typed amount, and from then on the books decide what is left. An empty text is
  // refused here, unlike when creating.
  if ('original_amount' in fields)
    columns.original_amount = fields.original_amount === null ? null : readOriginalAmount(fields.original_amount);
  // Fields that are not known here are ignored, so a body with nothing but those ends in this
  // refusal.
  if (Object.keys(columns).length === 0) throw badRequest('No editable fields provided');
  return transaction(async (client) => {
    // The row as it stood is needed to compare its class with the new one, so it is held before
    // anything is written.
    const stored = await holdRecord<{ restriction_type: RestrictionType; updated_at: Date }>(
      client,
      'donor_restrictions',
      companyId,
      id,
      fields.updated_at,
      missing,
    );
    const type = (columns.restriction_type ?? stored.restriction_type) as RestrictionType;
    // Only a change of class matters. Going from purpose to time keeps the money among the same
    // net assets and is allowed even after a release.
    if (classOfRestriction(type) !== classOfRestriction(stored.restriction_type))
      await refuseIfClassified(client, companyId, id);
    const changes = { ...columns, updated_at: new Date() };
    const row = (await updateRow<RestrictionRow>(client, 'donor_restrictions', companyId, id, changes))!;
    // The new type may belong to a class whose account has not been asked for before.
    await restrictedAccount(client, companyId, classOfRestriction(row.restriction_type));
    // Entries of any date count, as in the check of a release, so the tag agrees with what can
    // still be released.
    const balances = await readRestrictionBalances(client, companyId, everything, id);
    const restriction = describeRestriction(row, balances.get(id));
    // A new amount can change the status. With 100.00 released, raising the typed amount from
    // 100.00 to 150.00 leaves 50.00, and forms offer the restriction again. The tag also takes
    // over a new name or donor.
    await saveTag(client, row, restriction.status === 'active');
    const summary = `Updated donor restriction: ${row.name}`;
    auditChange(client, companyId, actor, 'donor_restriction', id, 'update', summary);
    return restriction;
  });
}

/** Releases would take the money from the net assets of the new class, while it stands among those of the former one. */
async function refuseIfClassified(client: Runner, companyId: number, id: number): Promise<void> {
  // Only the number of rows matters, so no columns are selected. Without a GROUP BY, the query
  // gives one row or none: none if there are no such entries, as their sum is null, or if they
  // cancel out. 200.00 closed in and 150.00 released leaves 50.00 and refuses; 200.00 released
  // leaves 0 and passes.
  const { rowCount } = await client.query(
    `SELECT FROM (${restrictedEntriesSql}) each
       JOIN transaction_entries line ON line.transaction_id = entry_id
       JOIN accounts ON accounts.id = account_id AND account_type = 'Equity'
     WHERE restriction_id = $2 AND ${netAssetClassSql} <> 'without_donor_restrictions'
     HAVING sum(credit - debit) <> 0`,
    [companyId, id],
  );
  if (rowCount > 0)
    throw new Refusal(
      409,
      'This restriction was released or closed with a year as it is. Void the releases and reopen the year, then change the type.',
    );
}

/**
 * Links that can be named are refused inside with their own message. The general refusal handed to
 * `refuseInUse` is for whatever else still refers to the row.
 */
export function deleteRestriction({ companyId, actor }: Author, id: number): Promise<void> {
  return refuseInUse(new Refusal(409, 'Cannot delete a restriction that other records still name'), () =>
    transaction(async (client) => {
      // A full lock: it waits for a running release, and no other record can start to refer to the
      // row until the deletion is through.
      const { rows } = await client.query<RestrictionRow>(
        'SELECT * FROM donor_restrictions WHERE id = $1 AND company_id = $2 FOR UPDATE',
        [id, companyId],
      );
      if (!rows[0]) throw restrictionNotFound();
      // Has to come before the tag is deleted, because the links are counted through that tag and
      // would no longer be found.
      await refuseLinked(client, companyId, id);
      await deleteRestrictionTag(client, id);
      // The id alone is enough, since the locked row was already matched with the company.
      await client.query('DELETE FROM donor_restrictions WHERE id = $1', [id]);
      const summary = `Deleted donor restriction: ${rows[0].name}`;
      auditChange(client, companyId, actor, 'donor_restriction', id, 'delete', summary);
    }),
  );
}

async function refuseLinked(client: Runner, companyId: number, id: number): Promise<void> {
  // An aggregate without GROUP BY gives exactly one row even when nothing is linked, so `rows[0]`
  // is there and holds zeros.
  const { rows } = await client.query<{ transaction_count: number; invoice_count: number; fund: string | null }>(
    `SELECT count(*) FILTER (WHERE entity_type = 'transaction') AS transaction_count,
       count(*) FILTER (WHERE entity_type = 'invoice') AS invoice_count,
       (SELECT name FROM ch_funds WHERE company_id = $1 AND donor_restriction_id = $2 LIMIT 1) AS fund
     FROM tracking_dimension_values value JOIN tracking_assignments tag ON tag.value_id = value.id
     WHERE value.company_id = $1 AND legacy_id = $2 AND legacy_kind = 'donor_restriction'`,
    [companyId, id],
  );
  const { fund, ...counts } = rows[0]!;
  // Linked records are reported before a fund. Either way the counts go along, so the caller can
  // show what is in the way.
  if (counts.transaction_count + counts.invoice_count > 0)
    throw new Refusal(409, 'Cannot delete a restriction with linked transactions or invoices', counts);
  if (fund) throw new Refusal(409, `Gifts to the fund "${fund}" are restricted by it, so it has to stay`, counts);
}

/** Forms offer what is active. */
export function saveTag(client: Transaction, row: RestrictionRow, isActive: boolean): Promise<void> {
  const { id, company_id, name, donor_name } = row;
  // The plain name comes first, then one with the donor, such as `Camp` and `Camp (City)`, so that
  // restrictions of the same name can be told apart. Without a donor there is only the plain name.
  const names = donor_name ? ([name, `${name} (${donor_name})`] as const) : ([name] as const);
  return saveRestrictionTag(client, company_id, { id, names, isActive });
}

/**
 * Turns a typed amount into decimal text for the column. Zero is accepted, unlike in a release,
 * while empty or unreadable input and anything below zero are refused.
 */
function readOriginalAmount(value: unknown): string {
  const cents = isEmptyField(value) ? null : readCents(value);
  if (cents === null) throw badRequest('original_amount must be a number');
  if (cents < 0) throw badRequest('original_amount must not be below 0');
  return centsToDecimal(cents);
}
