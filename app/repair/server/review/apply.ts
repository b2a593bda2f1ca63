// Carries out repairs, each in a transaction of its own. The row in the log comes first: it is unique, so that nothing is
// repaired twice however often it is asked for.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Question } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { tryOut } from '../../../receivables/server/gateways/bookings.ts';
import { reasonOf } from '../reasons.ts';
import { type FoundItem, findAllFaults, findFaults, idOfKey, type RepairKind } from './kind.ts';
import { sealOfSnapshot } from './snapshot.ts';

/** So many findings does one request work through; the next one takes the rest. */
const repairsAtOnce = 5000;

/**
 * The log keeps `userId` and `name` as the one who applied the repair, while `who` goes into the
 * audit entry only.
 */
export interface RepairCaller extends Author {
  /** Of somebody who is no user of this installation. */
  name: string | null;
  /** For the audit log. A remote accountant's access is described too. */
  who: { label: string; connection?: string; grant?: string; access_level?: string };
}

/**
 * One failed repair doesn't spoil the others: it is listed in `skipped` with its reason, and the
 * rest still count as applied.
 */
export interface ApplyAnswer {
  applied: number;
  skipped: { key: string; reason: string }[];
  reopenedYears: ReopenedYear[];
}

/** Repairs the findings with these keys, or all of the kind. */
export async function applyRepairs(
  caller: RepairCaller,
  kind: RepairKind,
  keys: readonly string[] | 'all',
): Promise<ApplyAnswer> {
  const found = keys === 'all' ? await findAll(kind, caller.companyId) : await findKeys(kind, caller.companyId, keys);
  await askAboutClosedYears(caller, kind, found);
  // Keys that found no row are told to the caller instead of being dropped. For 'all' there are no
  // keys to miss.
  const gone = keys === 'all' ? [] : keys.filter((key) => !found.some((row) => row.item_key === key));
  const skipped = gone.map((key) => ({ key, reason: 'It was repaired already, or is no longer wrong.' }));
  // Keyed by the year's end, so that a year which several repairs reopen is told once.
  const reopened = new Map<string, ReopenedYear>();
  let applied = 0;
  for (const { item_key: key, id } of found) {
    try {
      // Each repair gets its own call, so an error takes back its log row together with its
      // entries, and the finding can be tried again later.
      const years = await journalTransaction((client) => repair(client, caller, kind, id, key));
      for (const year of years) reopened.set(year.fiscalYearEnd, year);
      applied += 1;
    } catch (error) {
      skipped.push({ key, reason: reasonOf(error) });
    }
  }
  return { applied, skipped, reopenedYears: [...reopened.values()] };
}

async function findAll(kind: RepairKind, companyId: number): Promise<FoundItem[]> {
  return (await findAllFaults(kind, companyId, repairsAtOnce)).rows;
}

async function findKeys(kind: RepairKind, companyId: number, keys: readonly string[]): Promise<FoundItem[]> {
  // With the prefix 'inv', the key 'inv:7' gives 7, while 'tx:7' gives null and is left out;
  // applyRepairs then lists it as skipped.
  const ids = keys.map((key) => idOfKey(kind, key)).filter((id) => id !== null);
  const { rows } = await findFaults(database, kind, companyId, repairsAtOnce, ids);
  // One id can have several findings. Asked for 'tx:5:a12', the search by id 5 may also bring
  // 'tx:5:a14', which nobody wanted repaired.
  return rows.filter((row) => keys.includes(row.item_key));
}

/** Asks once for all repairs, before the first of them is made. */
async function askAboutClosedYears(caller: RepairCaller, kind: RepairKind, found: readonly FoundItem[]): Promise<void> {
  if (!caller.actor.agreed) return;
  // Without a closed year there is nothing to ask, which saves trying out every repair.
  const { rowCount } = await database.query('SELECT FROM fiscal_year_closings WHERE company_id = $1 LIMIT 1', [
    caller.companyId,
  ]);
  if (rowCount === 0) return;
  const years = new Map<string, ReopenedYear>();
  for (const { id, item_key } of found) {
    // Tries the same `repair` that the real run uses, so the years come from the actual plans.
    // Errors other than a Question are dropped here, because the real run meets them again and
    // lists them under `skipped`.
    await tryOut((client) => repair(client, caller, kind, id, item_key)).catch((error: unknown) => {
      if (!(error instanceof Question)) return;
      for (const year of error.refusal.flags.closedYears as ReopenedYear[]) years.set(year.fiscalYearEnd, year);
    });
  }
  if (years.size === 0) return;
  // Findings come in their own order, so the years are sorted for the question, as in '2022,
  // 2023'.
  const closedYears = [...years.values()].toSorted((one, other) => one.year - other.year);
  const names = closedYears.map(({ year }) => year).join(', ');
  throw new Question(`This reopens closed fiscal years: ${names}`, { closedYears });
}

/**
 * Must run wholly on the given client: the log row, the entries and the snapshot stand or fall
 * together. Any refusal is thrown, never answered, so that the transaction is undone.
 */
async function repair(
  client: Transaction,
  caller: RepairCaller,
  kind: RepairKind,
  id: number,
  key: string,
): Promise<ReopenedYear[]> {
  const { companyId, userId, actor } = caller;
  // The finding is looked up again inside the transaction, since an earlier repair of the same run
  // or another user may have changed it after the list was read. Comparing the whole key also
  // notices a changed mark.
  const { rows } = await findFaults(client, kind, companyId, repairsAtOnce, [id]);
  const row = rows.find((found) => found.item_key === key);
  // Claims the finding before any work. A second transaction with the same key waits at the unique
  // index: if the first commits, it gets no id and is refused; if the first is rolled back, it
  // goes ahead.
  const logId = row && (await openLog(client, caller, kind, row));
  if (!row || !logId) throw badRequest('It was repaired already, or is no longer wrong.');
  const creatorId = userId ?? (await findFirstMember(client, companyId));
  const scope = { companyId, userId: creatorId, actor, lockDate: await getLockDate(companyId, client) };
  // Only kinds with a `plan` may come here, as it is optional in RepairKind. The plan is made
  // after the log row exists, so its queries can see that row.
  const plan = await kind.plan!(client, scope, row);
  const { correctingId, replacedId, deletedIds, snapshot, reopenedYears } = await plan.carryOut();
  // The log row was opened with the action 'post' before the plan was known, and now gets what was
  // really done. The snapshot is read back as text because the stored form need not be the string
  // that was sent.
  const { rows: kept } = await client.query<{ snapshot: string }>(
    `UPDATE review_repair_log SET action = $2, correcting_transaction_id = $3, replaced_transaction_id = $4,
       correcting_date = $5, adjusted = $6, snapshot = $7
     WHERE id = $1 RETURNING snapshot::text`,
    [logId, plan.action, correctingId, replacedId, plan.date, plan.adjusted, JSON.stringify({ ...snapshot, logId })],
  );
  // The seal covers the text as the database gives it, including the `logId`, so it belongs to
  // this one row.
  await client.query('UPDATE review_repair_log SET snapshot_seal = $2 WHERE id = $1', [
    logId,
    sealOfSnapshot(companyId, kept[0]!.snapshot),
  ]);
  const { document, problem } = kind.describe(row);
  auditChange(client, companyId, actor, 'review_repair', logId, 'apply', `Repaired ${document.label}: ${problem}`, {
    category: kind.key,
    key,
    document: document.label,
    repair: plan.action,
    note: plan.note,
    ...(correctingId && { correcting_transaction_id: correctingId }),
    ...(replacedId && { replaced_transaction_id: replacedId }),
    ...(deletedIds && { deleted_transaction_ids: deletedIds }),
    ...(plan.changes && { fields: plan.changes }),
    actor: caller.who,
  });
  return reopenedYears;
}

/** In whose name a remote accountant's repairs are posted: entries name a user of this installation. */
async function findFirstMember(client: Transaction, companyId: number): Promise<number | null> {
  // The order makes the choice the same each time: the lowest role id first, members without a
  // role last, then the lowest user id. A company without members gives null.
  const { rows } = await client.query<{ user_id: number }>(
    'SELECT user_id FROM company_users WHERE company_id = $1 ORDER BY role_id NULLS LAST, user_id LIMIT 1',
    [companyId],
  );
  return rows[0]?.user_id ?? null;
}

/** Answers nothing when the finding is being repaired, or was. */
async function openLog(
  client: Transaction,
  { companyId, userId, name }: RepairCaller,
  kind: RepairKind,
  row: FoundItem,
): Promise<number | undefined> {
  const { document, problem } = kind.describe(row);
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO review_repair_log (
       company_id, category, item_prefix, item_type, item_id, item_account_id, item_mark, action,
       document_type, document_id, document_label, problem, amount, source_transaction_id, applied_by, applied_by_name
     )
     VALUES ($1, $2, $3, $4, $5, $6, $7, 'post', $8, $9, $10, $11, $12, $13, $14, $15)
     ON CONFLICT (company_id, category, item_key) DO NOTHING RETURNING id`,
    [
      companyId,
      kind.key,
      kind.prefix,
      kind.itemType,
      row.id,
      row.account_id ?? null,
      row.mark ?? null,
      document.type,
      document.id,
      document.label,
      problem,
      centsToDecimal(Math.abs(toCents(row.amount)!)),
      row.source_transaction_id ?? null,
      userId,
      name,
    ],
  );
  // On a conflict the INSERT returns no row, so this is undefined, which `repair` takes as
  // repaired already.
  return rows[0]?.id;
}
