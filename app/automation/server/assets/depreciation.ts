// An asset's depreciation: its schedule, the entries that post it, and taking the last one back. Whoever changes any of
// it holds the asset first.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import {
  type DepreciationPeriod,
  type FixedAsset,
  lastDayOf,
  monthOf,
  planUnposted,
} from '../../common/depreciation.ts';
import { holdDue } from '../due.ts';
import { type DepreciationAccounts, resolveDepreciationAccounts } from './depreciation-accounts.ts';

export const missingAsset = 'Asset not found';
/**
 * Posting writes this pair on the entry's header and taking back hands the same pair to
 * `deleteTransaction`, so both have to build it here.
 */
const ownerOf = (id: number) => ({ type: 'fixed asset', id });

/**
 * Holds nothing, so a period may be posted or planned anew before the user chooses it;
 * `holdPeriods` looks again for that reason. An asset id of null, or one of another company, gives
 * an empty list and no refusal.
 */
export async function readSchedule(companyId: number, assetId: number | null): Promise<DepreciationPeriod[]> {
  const { rows } = await query<DepreciationPeriod>(
    'SELECT * FROM depreciation_schedules WHERE company_id = $1 AND asset_id = $2 ORDER BY period_date, id',
    [companyId, assetId],
  );
  return rows;
}

/** Plans anew what isn't posted yet, and answers how many periods that are. */
export function generateSchedule({ companyId, actor }: Author, assetId: number): Promise<number> {
  return transaction(async (client) => {
    const asset = await holdAsset(client, companyId, assetId);
    const count = await planAnew(client, companyId, asset);
    const summary = `Depreciation of "${asset.asset_name}" planned`;
    auditChange(client, companyId, actor, 'fixed asset', assetId, 'update', summary);
    return count;
  });
}

/** Comes with the asset held. */
export async function planAnew(client: Transaction, companyId: number, asset: FixedAsset): Promise<number> {
  // The plan is made from the rows as they stand under the asset's lock, posted and unposted
  // alike, so they have to be read before the unposted ones are deleted.
  const planned = planUnposted(asset, await readPeriods(client, asset.id));
  // Posted rows keep their ids and their link to the entry. The others are replaced by new rows,
  // so ids from a schedule opened earlier no longer match and `holdPeriods` refuses them.
  await client.query('DELETE FROM depreciation_schedules WHERE asset_id = $1 AND NOT posted', [asset.id]);
  // `unnest` pairs the two arrays by position, the first date with the first amount, so one
  // statement writes the whole plan. An empty plan inserts nothing and the answer is 0.
  await client.query(
    `INSERT INTO depreciation_schedules (company_id, asset_id, period_date, depreciation_amount)
     SELECT $1, $2, period_date, amount FROM unnest($3::date[], $4::numeric[]) AS planned (period_date, amount)
     ORDER BY period_date`,
    [companyId, asset.id, planned.map(({ date }) => date), planned.map(({ cents }) => centsToDecimal(cents))],
  );
  return planned.length;
}

/** With the asset held they stay as they are. */
export async function readPeriods(client: Transaction, assetId: number): Promise<DepreciationPeriod[]> {
  // Taking back relies on this order: the last posted row has to be the latest month. There is no
  // company in the condition, so the caller must have found the asset through its company first.
  const { rows } = await client.query<DepreciationPeriod>(
    'SELECT * FROM depreciation_schedules WHERE asset_id = $1 ORDER BY period_date, id',
    [assetId],
  );
  return rows;
}

async function holdAsset(client: Transaction, companyId: number, id: number): Promise<FixedAsset> {
  // Planning, posting and taking back all wait for this row lock, so they can't mix on one asset.
  // An asset of another company is refused just like one that doesn't exist.
  const [asset] = await holdDue<FixedAsset>(client, 'fixed_assets', companyId, [id]);
  if (!asset) throw notFound(missingAsset);
  return asset;
}

/**
 * The total is in currency units, not cents. One such result stands for one asset;
 * `postDueDepreciation` adds several up into another of the same shape.
 */
export interface PostedDepreciation {
  total_depreciation: number;
  periods_posted: number;
  reopenedYears: ReopenedYear[];
}

/** Posts the chosen periods, each on the last day of its month, or none of them. */
export function postDepreciation(author: Author, assetId: number, body: unknown): Promise<PostedDepreciation> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const ids = readIds(fields.schedule_ids);
  if (ids.length === 0) throw badRequest('Choose the periods to post');
  // The asset's id is spread in last, so an `id` in the body can't take its place.
  return postOnce(companyId, { ...fields, id: assetId }, async (client) => {
    const asset = await holdAsset(client, companyId, assetId);
    return postPeriods(client, author, asset, await holdPeriods(client, companyId, asset, ids));
  });
}

/** Posts all months of these assets that are over, or none of them. What somebody else has posted meanwhile is left out. */
export function postDueDepreciation(author: Author, body: unknown): Promise<PostedDepreciation> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const ids = readIds(fields.asset_ids);
  if (ids.length === 0) throw badRequest('Choose the assets whose depreciation is to be posted');
  return postOnce(companyId, fields, async (client) => {
    // All assets are locked in one statement in the order of their ids, so two requests with some
    // assets in common queue up instead of each waiting for the other.
    const assets = await holdDue<FixedAsset>(client, 'fixed_assets', companyId, ids);
    // The counts can be compared because `readIds` has dropped duplicates: an asset that was sent
    // twice is counted once.
    if (assets.length < ids.length) throw notFound(missingAsset);
    const posted: PostedDepreciation[] = [];
    for (const asset of assets) {
      const periods = await readPeriods(client, asset.id);
      // The last day itself counts: a period in January 2026 is due from 2026-01-31 on, but not
      // yet on 2026-01-30. The dates are compared as text, which works because they start with the
      // year.
      const due = periods.filter((period) => !period.posted && lastDayOf(period.period_date) <= todayLocal());
      // An asset with nothing due is passed over without a word. The request is refused below if
      // that is so for all of them.
      if (due.length > 0) posted.push(await postPeriods(client, author, asset, due));
    }
    if (posted.length === 0) throw badRequest('No depreciation of these assets is due');
    // Added up in whole cents: 0.10 and 0.20 are 10 + 20 = 30 cents and come out as 0.3, where
    // adding the numbers themselves gives 0.30000000000000004.
    return {
      total_depreciation: centsToNumber(sumCents(posted.map((each) => each.total_depreciation))),
      periods_posted: posted.reduce((count, each) => count + each.periods_posted, 0),
      reopenedYears: posted.flatMap((each) => each.reopenedYears),
    };
  });
}

/**
 * What can't be read becomes 0 instead of vanishing, so the callers find fewer rows than ids and
 * refuse the request rather than post the rest. If 7 is readable and 'x' isn't, [7, 7, 'x']
 * becomes [7, 0]. Anything but an array is an empty choice.
 */
const readIds = (value: unknown): number[] => [
  ...new Set((Array.isArray(value) ? value : []).map((id) => readId(id) ?? 0)),
];

/** Comes with the asset held. */
async function postPeriods(
  client: Transaction,
  author: Author,
  asset: FixedAsset,
  periods: readonly DepreciationPeriod[],
): Promise<PostedDepreciation> {
  const { companyId, actor } = author;
  // Looked up once per asset, since the category decides on the account, and before this asset's
  // entries are written.
  const accounts = requireAccounts(await resolveDepreciationAccounts(companyId, asset, client));
  const results = await postEntries(
    client,
    periods.map((period) => postingOf(author, asset, period, accounts)),
  );
  // A refusal comes back as a value among the results. Throwing it ends the transaction, so the
  // periods that did go through aren't kept either.
  const entries = results.map((result) => {
    if (result instanceof Refusal) throw result;
    return result;
  });
  // Periods and entries are matched by position: with periods 5 and 6 and entries 90 and 91,
  // period 5 gets entry 90. So the results must stay in the order of the periods.
  await client.query(
    `UPDATE depreciation_schedules SET posted = TRUE, journal_entry_id = entry_id
     FROM unnest($1::integer[], $2::integer[]) AS entry (period_id, entry_id) WHERE id = period_id`,
    [periods.map(({ id }) => id), entries.map(({ id }) => id)],
  );
  const cents = sumCents(periods.map((period) => period.depreciation_amount));
  await addDepreciation(client, asset.id, cents);
  const months = periods.map((period) => monthOf(period.period_date)).join(', ');
  const summary = `Depreciation of "${asset.asset_name}" posted: ${months}`;
  auditChange(client, companyId, actor, 'fixed asset', asset.id, 'update', summary);
  return {
    total_depreciation: centsToNumber(cents),
    periods_posted: entries.length,
    reopenedYears: entries.flatMap((entry) => entry.reopenedYears),
  };
}

async function holdPeriods(
  client: Transaction,
  companyId: number,
  asset: FixedAsset,
  ids: readonly number[],
): Promise<DepreciationPeriod[]> {
  // A period that somebody else posted while this waited for the lock fails `NOT posted` and is
  // missing from the answer.
  const unposted = await holdDue<DepreciationPeriod>(client, 'depreciation_schedules', companyId, ids, 'NOT posted');
  // The ids come from the request and may belong to another asset of the company. Those are
  // dropped here and make the count below fall short, which refuses the whole choice.
  const periods = unposted.filter((period) => period.asset_id === asset.id);
  if (periods.length < ids.length)
    throw badRequest('Some of these periods are posted already, or were planned anew. Open the schedule once more.');
  // The rows arrive in the order of their ids; sorted by date, the entries and the months in the
  // audit summary run from the oldest on.
  return periods.sort((one, other) => one.period_date.localeCompare(other.period_date));
}

/**
 * The pair is taken apart by position in `postingOf`, expense account first. Swapped, the entry
 * would still balance but post the wrong way round.
 */
function requireAccounts({ expenseAccountId, accumulatedAccountId }: DepreciationAccounts): [number, number] {
  if (!expenseAccountId)
    throw badRequest('Depreciation needs an expense account called "Depreciation Expense". Add it first.');
  if (!accumulatedAccountId)
    throw badRequest('Depreciation needs a fixed asset account called "Accumulated Depreciation". Add it first.');
  return [expenseAccountId, accumulatedAccountId];
}

function postingOf(
  { companyId, userId }: Author,
  asset: FixedAsset,
  { period_date: date, depreciation_amount: amount }: DepreciationPeriod,
  [expenseId, accumulatedId]: [number, number],
): Posting {
  // For asset 12 and a period dated 2024-01-31 the reference is DEP-12-2024-01.
  const header = {
    transaction_date: lastDayOf(date),
    description: `Depreciation ${monthOf(date)}: ${asset.asset_name}`,
    reference_number: `DEP-${asset.id}-${date.slice(0, 7)}`,
    transaction_type: 'Depreciation',
    owner: ownerOf(asset.id),
  };
  // Both lines take the amount as the schedule has it, so the entry balances and equals what
  // `postPeriods` adds to the register.
  const lines = [
    { account_id: expenseId, debit: amount, memo: asset.asset_name },
    { account_id: accumulatedId, credit: amount, memo: asset.asset_name },
  ];
  return { companyId, userId, header, lines };
}

/** Takes back the latest period that is posted: its entry goes, and it can be posted again. */
export function takeBackDepreciation(
  { companyId, actor }: Author,
  assetId: number,
  body: unknown,
): Promise<{ reopenedYears: ReopenedYear[] }> {
  // The period's id is optional: without it, whatever is posted last is taken back.
  const named = readId(fieldsOf(body).schedule_id);
  return journalTransaction(async (client) => {
    const asset = await holdAsset(client, companyId, assetId);
    const period = (await readPeriods(client, assetId)).findLast(({ posted }) => posted);
    if (!period) throw badRequest('No depreciation of this asset is posted');
    // A second click must not take back the period before.
    if (named !== null && named !== period.id)
      throw badRequest(`Only the last period, ${monthOf(period.period_date)}, can be taken back`);
    const summary = `Depreciation of "${asset.asset_name}" taken back: ${monthOf(period.period_date)}`;
    const change = { type: 'fixed asset', ids: [assetId], action: 'update', summary };
    const entryId = period.journal_entry_id;
    // A period without an entry has nothing to delete; its mark and the register are still set
    // back below.
    const reopenedYears = await auditPostings(client, companyId, actor, change, async () =>
      entryId === null ? [] : deleteTransaction(entryId, companyId, { owner: ownerOf(assetId), client }),
    );
    // From here on the period counts as unposted, so the next planning replaces it.
    await client.query('UPDATE depreciation_schedules SET posted = FALSE, journal_entry_id = NULL WHERE id = $1', [
      period.id,
    ]);
    // The negative of the amount that posting added, read from the same row, so the register
    // returns to where it was.
    await addDepreciation(client, assetId, -toCents(period.depreciation_amount)!);
    return { reopenedYears };
  });
}

/** The register agrees with the balance sheet. */
async function addDepreciation(client: Transaction, assetId: number, cents: number): Promise<void> {
  // Adds to what the row holds now, not to the asset as it was read before, and takes a negative
  // amount for taking back.
  await client.query('UPDATE fixed_assets SET accumulated_depreciation = accumulated_depreciation + $2 WHERE id = $1', [
    assetId,
    centsToDecimal(cents),
  ]);
}
