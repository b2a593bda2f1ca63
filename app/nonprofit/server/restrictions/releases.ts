// Money whose condition was met: it moves from the net assets with donor restrictions to those without.
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveTags } from '../../../ledger/server/dimensions/tags.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { submitForApproval } from '../../../ledger/server/transactions/entry-approval.ts';
import { resultAccount } from '../../../ledger/server/year-end/year-end.ts';
import { classOfRestriction } from '../../common/net-assets.ts';
import { restrictedAccount } from './net-asset-accounts.ts';
import { everything, readRestrictionBalances } from './restriction-balances.ts';
import { describeRestriction, type RestrictionRow, restrictionNotFound, saveTag } from './restrictions.ts';

/**
 * The answer to a release: the id of the entry it posted, and the `reopenedYears` that `postEntry`
 * reported, handed on unchanged.
 */
export interface PostedRelease {
  transaction_id: number;
  reopenedYears: unknown[];
}

/**
 * The amount and the day are checked before any database work. Everything after that runs on the
 * one client that `postOnce` hands over, so the lock, the balance check, the entry, its tag and
 * the audit line belong together.
 */
export function releaseRestriction(
  { companyId, userId, actor }: Author,
  role: string,
  id: number,
  body: unknown,
): Promise<PostedRelease> {
  const fields = fieldsOf(body);
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('Enter an amount greater than zero');
  const day = fields.release_date;
  if (!isCalendarDate(day)) throw badRequest('A valid release date is required');
  // The id from the path comes last in the spread, so an `id` in the body cannot take its place.
  return postOnce(companyId, { ...fields, id }, async (client) => {
    // The row has to be held before the balance is read. Read the other way round, two releases
    // could both see the same 200.00 and both pass the check.
    const restriction = await holdRestriction(client, companyId, id);
    // Whether the money is used up must be worked out before posting, because it compares the
    // amount with what was left until now.
    const isSpent = await refuseTooMuch(client, restriction, cents, day);
    const netAssetClass = classOfRestriction(restriction.restriction_type);
    const from = await restrictedAccount(client, companyId, netAssetClass);
    const to = await resultAccount(client, companyId);
    const amount = centsToDecimal(cents);
    // Without notes, the memo is the restriction's own condition, which may be null as well.
    const memo = readText(fields.notes) ?? restriction.released_when_condition;
    const header = { transaction_date: day, description: `Released from restriction: ${restriction.name}` };
    // Both accounts are equity, so the total stays as it is. A release of 150.00 debits the net
    // assets of the restriction's class and credits the result account with the same 150.00.
    const lines = [
      { account_id: from, debit: amount, memo },
      { account_id: to, credit: amount, memo },
    ];
    const entry = await postEntry(client, { companyId, userId, header, lines });
    // Balances find entries through their tags. Without this one, the debit would not count as a
    // release and the same money could be released again.
    await saveTags(client, companyId, 'transaction', entry.id, { donor_restriction_id: id }, 'create', 'program');
    await submitForApproval(client, companyId, role, [entry.id]);
    if (isSpent) await saveTag(client, restriction, false);
    const summary = `Released ${formatMoney(cents)} from donor restriction: ${restriction.name}`;
    auditChange(client, companyId, actor, 'donor_restriction', id, 'release', summary, { transaction_id: entry.id });
    return { transaction_id: entry.id, reopenedYears: entry.reopenedYears };
  });
}

/** Releases of one restriction take turns, or two of them would take the same money. */
async function holdRestriction(client: Transaction, companyId: number, id: number): Promise<RestrictionRow> {
  // This lock makes other releases and a deletion wait, but still lets other tables insert rows
  // that refer to the restriction.
  const { rows } = await client.query<RestrictionRow>(
    'SELECT * FROM donor_restrictions WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    [id, companyId],
  );
  if (!rows[0]) throw restrictionNotFound();
  if (rows[0].restriction_type === 'permanent')
    throw badRequest('A permanent restriction is never released: only what its money earns may be spent.');
  return rows[0];
}

/** What is left now may have been given later than the day of the release. Answers whether nothing is left afterwards. */
async function refuseTooMuch(client: Runner, row: RestrictionRow, cents: number, day: string): Promise<boolean> {
  const leftOn = async (date: string) => {
    const balances = await readRestrictionBalances(client, row.company_id, date, row.id);
    // A restriction without entries is missing from the map, and `describeRestriction` then counts
    // it as zero.
    return toCents(describeRestriction(row, balances.get(row.id)).remaining_balance)!;
  };
  // The whole balance is checked first, then that of the day. With a gift of 200.00 on 1 March, a
  // release of 150.00 dated 1 February passes here and fails below with $0.00. What is left can
  // fall below zero, for instance when income goes back after a release, and the message then
  // shows zero.
  const left = await leftOn(everything);
  if (cents > left) throw badRequest(`Only ${formatMoney(Math.max(left, 0))} is left of this restriction.`);
  const leftThen = await leftOn(day);
  if (cents > leftThen)
    throw badRequest(`Only ${formatMoney(Math.max(leftThen, 0))} was left of this restriction on ${day}.`);
  // Without a typed amount, more gifts may still come, so such a restriction never counts as used
  // up.
  return row.original_amount !== null && cents === left;
}

/** A release that is taken back leaves money to choose in forms again. */
export async function reactivateRestrictions(client: Transaction, { entryIds }: EntriesThatGo): Promise<[]> {
  // The restrictions are found through the tags of the entries, so this has to run while those
  // tags still exist.
  await client.query(
    `UPDATE tracking_dimension_values SET is_active = TRUE
     WHERE NOT is_active AND legacy_kind = 'donor_restriction' AND id IN (
       SELECT value_id FROM tracking_assignments WHERE entity_type = 'transaction' AND entity_id = ANY ($1)
     )`,
    [entryIds],
  );
  return [];
}
