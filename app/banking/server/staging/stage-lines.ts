// The one way by which bank lines get into review, whoever brings them: feeds, statements, jobs. However often and from
// how many windows the same lines come, each is staged once. What a second source of the same account brings again is
// staged in stage 'duplicate': its texts and ids differ, so only a person can tell.
import { addDays } from '../../../frame/common/dates.ts';
import { sanitizeString } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { BankLine, LineSourceType, StagingCounts } from '../../common/bank-lines.ts';
import { removeUntouched, takeStagingTurn } from './remove-lines.ts';

/** One account of a provider, or all statements of one kind for one ledger account. */
export interface LineSource {
  type: LineSourceType;
  /** Null only for a feed's account that isn't mapped yet. */
  ledgerAccountId: number | null;
  /** By which the provider of a feed knows the account. */
  accountId?: string | null;
  accountName?: string | null;
  /** The import batch of a statement, which can be taken back as a whole. */
  fileBatchId?: number | null;
}

export interface StagedLines extends StagingCounts {
  /** The new lines in the order in which they came. */
  stagedIds: number[];
}

/** Banks and statements date the same line up to so many days apart. */
export const mostDaysApart = 3;

/**
 * Stages what is new of these lines in the caller's transaction. A line that the bank has corrected replaces the staged
 * one as long as nobody has worked on that.
 */
export async function stageBankLines(
  client: Transaction,
  companyId: number,
  source: LineSource,
  lines: readonly BankLine[],
): Promise<StagedLines> {
  const arrived = arrange(source, lines);
  if (arrived.length === 0) return { stagedIds: [], stagedCount: 0, duplicateCount: 0 };
  await takeStagingTurn(client, companyId);
  if (source.accountId) await removeCorrected(client, companyId, source.accountId, arrived);
  const staged = await readStaged(client, companyId, source, arrived);
  const own = staged.filter((line) => isOfSource(line, source));
  const others = staged.filter((line) => line.is_withdrawn || !isOfSource(line, source));
  const fresh = withoutKnown(arrived, own);
  const first = pairWithOthers(fresh, own, others);
  const stagedIds = await insertLines(client, companyId, source, fresh, first);
  return { stagedIds, stagedCount: stagedIds.length, duplicateCount: lines.length - stagedIds.length };
}

interface ArrivedLine extends BankLine {
  /** Equal for what may be one line. */
  key: string;
}

interface StagedLine {
  id: number;
  key: string;
  type: string;
  account_id: string | null;
  date: string;
  cents: number;
  duplicate_of_line_id: number | null;
  is_withdrawn: boolean;
}

/**
 * A feed's ids are unique, and the last word on a line counts. Statements number lines as they like, some of them all
 * alike, so an id is only one more thing in which two lines differ.
 */
function arrange({ accountId }: LineSource, lines: readonly BankLine[]): ArrivedLine[] {
  const arrived = lines.map((line) => {
    const description = sanitizeString(line.description) || 'Unknown transaction';
    return { ...line, description, key: keyOf(accountId, { ...line, description }) };
  });
  if (!accountId) return arrived;
  const latest = new Map(arrived.map((line) => [line.key, line]));
  return arrived.filter((line) => !line.lineId || latest.get(line.key) === line);
}

function keyOf(
  accountId: string | null | undefined,
  line: Pick<BankLine, 'lineId' | 'date' | 'cents' | 'description'>,
) {
  return accountId && line.lineId
    ? JSON.stringify([line.lineId])
    : JSON.stringify([line.date, line.cents, line.lineId || line.description]);
}

async function removeCorrected(
  client: Transaction,
  companyId: number,
  accountId: string,
  arrived: readonly ArrivedLine[],
): Promise<void> {
  const { rows } = await client.query<{ line_id: string }>(
    `SELECT line_id FROM pending_transactions
     JOIN unnest($3::text[], $4::date[], $5::numeric[], $6::text[]) arrived (line_id, day, amount, description)
       ON line_id = source_line_id
     WHERE company_id = $1 AND source_bank_account_id = $2
       AND (source_date, source_amount, source_description) IS DISTINCT FROM (day, amount, description)`,
    [
      companyId,
      accountId,
      arrived.map((line) => line.lineId || null),
      arrived.map((line) => line.date),
      arrived.map((line) => centsToDecimal(line.cents)),
      arrived.map((line) => line.description),
    ],
  );
  await removeUntouched(
    client,
    companyId,
    accountId,
    rows.map((row) => row.line_id),
  );
}

/** What the source has staged of these lines, and what the ledger account has from anywhere around their days. */
async function readStaged(
  client: Transaction,
  companyId: number,
  { ledgerAccountId, accountId }: LineSource,
  arrived: readonly ArrivedLine[],
): Promise<StagedLine[]> {
  const days = arrived.map((line) => line.date).sort();
  // A line that answers one of another source lies up to so many days from it, and that one as many from a new line.
  const around = [addDays(days[0]!, -2 * mostDaysApart), addDays(days.at(-1)!, 2 * mostDaysApart)];
  const { rows } = await client.query(
    `SELECT id, source_type AS type, source_bank_account_id AS account_id, source_line_id AS line_id, source_date AS date,
            source_amount AS amount, source_description AS description, duplicate_of_line_id,
            withdrawn_at IS NOT NULL AS is_withdrawn
     FROM pending_transactions
     WHERE bank_account_id = $2 AND source_date BETWEEN $3 AND $4
        OR company_id = $1 AND source_bank_account_id = $5 AND source_line_id = ANY($6)
        OR company_id = $1 AND source_bank_account_id = $5 AND source_line_id IS NULL
     ORDER BY id`,
    [companyId, ledgerAccountId, ...around, accountId ?? null, arrived.flatMap((line) => line.lineId || [])],
  );
  return rows.map(({ line_id: lineId, amount, description, ...line }) => {
    const cents = toCents(amount)!;
    return { ...line, cents, key: keyOf(line.account_id, { date: line.date, cents, lineId, description }) };
  });
}

function isOfSource(line: StagedLine, { type, accountId }: LineSource): boolean {
  return accountId ? line.account_id === accountId : line.account_id === null && line.type === type;
}

/** The second of two equal lines is new if only one is staged. */
function withoutKnown(arrived: readonly ArrivedLine[], own: readonly StagedLine[]): ArrivedLine[] {
  const counts = new Map<string, number>();
  for (const { key } of own) counts.set(key, (counts.get(key) ?? 0) + 1);
  return arrived.filter(({ key }) => {
    const count = counts.get(key) ?? 0;
    counts.set(key, count - 1);
    return count <= 0;
  });
}

/** Finds for each new line the one that another source has staged for it, or that the bank itself has withdrawn. */
function pairWithOthers(
  fresh: readonly ArrivedLine[],
  own: readonly StagedLine[],
  others: readonly StagedLine[],
): Map<ArrivedLine, number> {
  const answered = new Set(own.map((line) => line.duplicate_of_line_id));
  const open = others.filter((line) => line.duplicate_of_line_id === null && !answered.has(line.id));
  return pairLines(fresh, open);
}

interface Movement {
  date: string;
  cents: number;
}

/**
 * Which staged line each of these is, one for one: the same amount, a few days apart. Taken by their days, none is left over
 * that could have had a partner.
 */
export function pairLines<Line extends Movement>(
  lines: readonly Line[],
  staged: readonly (Movement & { id: number })[],
  daysApart = mostDaysApart,
): Map<Line, number> {
  const open = Map.groupBy([...staged].sort(byDay), (line) => line.cents);
  const pairs = new Map<Line, number>();
  for (const line of [...lines].sort(byDay)) {
    const candidates = open.get(line.cents) ?? [];
    const earliest = addDays(line.date, -daysApart);
    while (candidates[0] && candidates[0].date < earliest) candidates.shift();
    if (candidates[0] && candidates[0].date <= addDays(line.date, daysApart)) pairs.set(line, candidates.shift()!.id);
  }
  return pairs;
}

const byDay = (one: Movement, other: Movement) => (one.date < other.date ? -1 : Number(one.date > other.date));

async function insertLines(
  client: Transaction,
  companyId: number,
  source: LineSource,
  lines: readonly ArrivedLine[],
  first: ReadonlyMap<ArrivedLine, number>,
): Promise<number[]> {
  if (lines.length === 0) return [];
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO pending_transactions (
       company_id, source_type, source_bank_account_id, source_bank_account_name, bank_account_id, file_batch_id,
       source_line_id, source_date, source_description, source_memo, source_amount, source_reference, source_balance,
       source_raw_data, duplicate_of_line_id, is_duplicate, match_stage
     )
     SELECT $1, $2, $3, $4, $5, $6, line_id, day, description, memo, amount, reference, balance, raw, first_id,
       first_id IS NOT NULL, CASE WHEN first_id IS NULL THEN 'needs_review' ELSE 'duplicate' END
     FROM unnest(
       $7::text[], $8::date[], $9::text[], $10::text[], $11::numeric[], $12::text[], $13::numeric[], $14::jsonb[], $15::integer[]
     ) WITH ORDINALITY line (line_id, day, description, memo, amount, reference, balance, raw, first_id, place)
     ORDER BY place RETURNING id`,
    [
      companyId,
      source.type,
      source.accountId ?? null,
      source.accountName ?? null,
      source.ledgerAccountId,
      source.fileBatchId ?? null,
      lines.map((line) => line.lineId || null),
      lines.map((line) => line.date),
      lines.map((line) => line.description),
      lines.map((line) => sanitizeString(line.memo) || null),
      lines.map((line) => centsToDecimal(line.cents)),
      lines.map((line) => sanitizeString(line.reference) || null),
      lines.map((line) => (line.balanceCents == null ? null : centsToDecimal(line.balanceCents))),
      lines.map((line) => (line.raw === undefined ? null : JSON.stringify(line.raw, storableText))),
      lines.map((line) => first.get(line) ?? null),
    ],
  );
  return rows.map((row) => row.id);
}

/** JSON columns refuse texts with zero bytes or half characters, which banks do send. */
const storableText = (_: string, value: unknown) =>
  typeof value === 'string' ? value.replaceAll('\0', '').toWellFormed() : value;
