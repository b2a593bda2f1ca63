// Elimination entries: what cancels the business between a group's companies out of their common figures. Nothing of it
// reaches the companies' own books.
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  type AccountElimination,
  type EliminationEntry,
  type EliminationLine,
  type EliminationType,
  eliminationTypes,
  isClosedRun,
} from '../../common/runs.ts';
import { holdRun, type OwnedRun } from './runs.ts';

/**
 * One signed amount stands for both sides, so an entry balances when the cents of its lines add up
 * to 0.
 */
export interface NewLine {
  company_id: number;
  account_id: number;
  /** Debits above 0, credits below. */
  cents: number;
}

/**
 * Entries made by hand and generated ones both reach insertEliminations in this form. It writes
 * the lines as given, so balance and ownership have to be settled before.
 */
export interface NewElimination {
  /** Null for an entry made by hand. */
  pair_id: number | null;
  description: string | null;
  entry_type: EliminationType;
  lines: readonly NewLine[];
}

/** Holds the run for a change of its eliminations. */
export async function holdOpenRun(client: Transaction, runId: number, userId: number): Promise<OwnedRun> {
  const run = await holdRun(client, runId, userId);
  if (isClosedRun(run.status)) throw badRequest('Cannot edit eliminations on a posted or locked run.');
  return run;
}

export async function listEliminations(runId: number): Promise<EliminationEntry[]> {
  // The LEFT JOIN keeps entries that nobody has approved; their approved_by_name is null.
  const { rows: entries } = await database.query<EliminationEntry>(
    `SELECT entry.*, username AS approved_by_name
     FROM elimination_entries entry LEFT JOIN users ON users.id = approved_by WHERE run_id = $1 ORDER BY entry.id`,
    [runId],
  );
  const { rows: lines } = await database.query<EliminationLine>(
    `SELECT line.*, account_name, account_number, company.name AS company_name
     FROM elimination_entry_lines line
     JOIN accounts account ON account.id = line.account_id JOIN companies company ON company.id = line.company_id
     WHERE entry_id = ANY ($1) ORDER BY line.id`,
    [entries.map((entry) => entry.id)],
  );
  // One query has fetched the lines of all entries, and grouping keeps their order by id. An entry
  // without lines gets an empty list below.
  const byEntry = Map.groupBy(lines, (line) => line.entry_id);
  return entries.map((entry) => ({ ...entry, lines: byEntry.get(entry.id) ?? [] }));
}

/** Entries start unapproved: somebody looks at each. Answers their ids. */
export async function insertEliminations(
  client: Transaction,
  runId: number,
  entries: readonly NewElimination[],
): Promise<number[]> {
  // Splits the signed amount into two columns: 1250 becomes a debit of 1250 cents and a credit of
  // 0, -1250 the reverse. Neither column goes below 0.
  const given = entries.map((entry) => ({
    ...entry,
    lines: entry.lines.map(({ cents, ...line }) => ({
      ...line,
      debit: centsToDecimal(Math.max(cents, 0)),
      credit: centsToDecimal(Math.max(-cents, 0)),
    })),
  }));
  // One statement writes entries and lines together. The ids are drawn in the materialized step,
  // once per entry, so that the entry, its lines and the answer all use the same one. Both inserts
  // run although the final SELECT reads from neither.
  const { rows } = await client.query<{ ids: number[] }>(
    `WITH given AS MATERIALIZED (
       SELECT nextval('elimination_entries_id_seq')::integer AS id, entry.*
       FROM json_to_recordset($2) AS entry (pair_id integer, description text, entry_type text, lines json)
     ), entry AS (
       INSERT INTO elimination_entries (id, run_id, pair_id, description, entry_type)
       SELECT id, $1, pair_id, description, entry_type FROM given
     ), line AS (
       INSERT INTO elimination_entry_lines (entry_id, company_id, account_id, debit, credit)
       SELECT given.id, line.company_id, line.account_id, line.debit, line.credit
       FROM given, json_to_recordset(given.lines)
         AS line (company_id integer, account_id integer, debit numeric, credit numeric)
     )
     SELECT COALESCE(array_agg(id ORDER BY id), '{}') AS ids FROM given`,
    [runId, JSON.stringify(given)],
  );
  // An aggregate without GROUP BY answers one row even when no entries were given, and COALESCE
  // makes its ids an empty list then.
  return rows[0]!.ids;
}

/** Reads an entry that somebody has made by hand, and refuses what doesn't balance or isn't the group's. */
export async function readManualEntry(client: Transaction, run: OwnedRun, body: unknown): Promise<NewElimination> {
  const fields = fieldsOf(body);
  const type = String(fields.entry_type ?? 'other');
  // A missing or null type has become 'other' by now. Object.hasOwn keeps inherited names such as
  // 'toString' from passing as a type.
  if (!Object.hasOwn(eliminationTypes, type)) throw badRequest('This kind of elimination is unknown');
  // Anything but an array counts as no lines and is refused by the minimum below.
  const lines = (Array.isArray(fields.lines) ? fields.lines : []).map(readLine);
  if (lines.length < 2) throw badRequest('An elimination needs at least 2 lines');
  if (lines.length > 500) throw badRequest('An elimination can have at most 500 lines');
  const balance = lines.reduce((sum, line) => sum + line.cents, 0);
  if (balance !== 0) throw badRequest('The debits and credits of an elimination must be equal');
  // Both joins have to match for a line to come back: its company is a member of the group, and
  // its account belongs to that same company. Of 3 lines with one foreign account 2 rows return,
  // and 2 < 3 refuses the whole entry.
  const { rowCount } = await client.query(
    `SELECT FROM json_to_recordset($2) AS line (company_id integer, account_id integer)
     JOIN consolidation_group_members member ON member.group_id = $1 AND member.company_id = line.company_id
     JOIN accounts account ON account.id = line.account_id AND account.company_id = line.company_id`,
    [run.group_id, JSON.stringify(lines)],
  );
  if (rowCount < lines.length)
    throw badRequest("Each line needs a company of the group and one of that company's accounts");
  // The null pair_id is what keeps the entry when eliminations are generated again: readGenerated
  // looks only at entries that have a pair.
  return { pair_id: null, description: textOrNull(fields.description), entry_type: type as EliminationType, lines };
}

function readLine(value: unknown, index: number): NewLine {
  const fields = fieldsOf(value);
  const [company_id, account_id] = [readId(fields.company_id), readId(fields.account_id)];
  const [debit, credit] = [readAmount(fields.debit), readAmount(fields.credit)];
  // The two null checks are equal when both amounts are given or neither is, and either case is
  // refused. The index counts from 0, the message from 1.
  if (company_id === null || account_id === null || (debit === null) === (credit === null))
    throw badRequest(`Line ${index + 1} needs a company, an account, and an amount as debit or credit`);
  return { company_id, account_id, cents: (debit ?? 0) - (credit ?? 0) };
}

/**
 * Doesn't look at the run's status; refusing a closed run is the work of holdOpenRun.
 */
export async function changeElimination(
  client: Transaction,
  run: OwnedRun,
  entryId: number,
  userId: number,
  body: unknown,
): Promise<EliminationEntry> {
  const { description, is_approved } = fieldsOf(body);
  // A field that is left out keeps its stored value. A description of null counts as given,
  // whereas null for is_approved is refused by the next check.
  if (description === undefined && is_approved === undefined) throw badRequest('No fields to update.');
  if (is_approved !== undefined && typeof is_approved !== 'boolean') throw badRequest('is_approved must be a boolean');
  // Approval, approver and time change together. True records this user and the current time, also
  // when the entry was approved before; false clears both, since a CASE without ELSE gives NULL;
  // null for $5 leaves all three alone. The condition on run_id makes an entry of another run
  // count as not found.
  const { rows } = await client.query<EliminationEntry>(
    `UPDATE elimination_entries SET
       description = CASE WHEN $3 THEN $4 ELSE description END,
       is_approved = COALESCE($5, is_approved),
       approved_by = CASE WHEN $5 IS NULL THEN approved_by WHEN $5 THEN $6::integer END,
       approved_at = CASE WHEN $5 IS NULL THEN approved_at WHEN $5 THEN now() END
     WHERE id = $2 AND run_id = $1 RETURNING *`,
    [run.id, entryId, description !== undefined, textOrNull(description), is_approved ?? null, userId],
  );
  if (!rows[0]) throw notFound('Elimination entry not found');
  return rows[0];
}

/**
 * What the approved entries do to each account. Of some companies alone, only entries between those count: what one of them
 * has with a company that isn't shown is business with others.
 */
export async function sumEliminations(
  runId: number,
  companyIds: readonly number[] | null,
): Promise<AccountElimination[]> {
  // An entry counts as a whole or not at all, so that what remains still balances. For companies 1
  // and 2, an entry with lines of 1 and 3 is dropped, including the line of 1. Null for the
  // companies lets every approved entry count, while an empty list lets none with lines through. A
  // net_amount above 0 is a net debit.
  const { rows } = await database.query<AccountElimination>(
    `SELECT line.company_id, line.account_id, account_name, account_number, account_type,
       sum(debit) AS debit_total, sum(credit) AS credit_total, sum(debit - credit) AS net_amount
     FROM elimination_entries entry
     JOIN elimination_entry_lines line ON line.entry_id = entry.id
     JOIN accounts account ON account.id = line.account_id
     WHERE run_id = $1 AND is_approved AND ($2::integer[] IS NULL OR NOT EXISTS (
       SELECT FROM elimination_entry_lines other WHERE other.entry_id = entry.id AND other.company_id <> ALL ($2)
     ))
     GROUP BY line.company_id, line.account_id, account_name, account_number, account_type
     ORDER BY line.company_id, account_number NULLS LAST, account_name, line.account_id`,
    [runId, companyIds],
  );
  return rows;
}
