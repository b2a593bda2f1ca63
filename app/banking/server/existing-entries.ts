// Finds bank lines that are in the books already, because somebody has entered them by hand or the other side of a transfer
// was accepted. All lines are looked up at once, joined by their amounts: one by one, an account with years of entries would
// be read for each of them.
import { addDays } from '../../frame/common/dates.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { prepared, type Runner } from '../../frame/server/database.ts';
import { givingWay } from '../../frame/server/giving-way.ts';
import { journalWithoutPay } from '../../ledger/server/journal/journal-view.ts';
import { calculateStringSimilarity, checkNumberOf } from '../common/bank-descriptions.ts';
import type { ExistingEntry } from '../common/bank-lines.ts';
import { type Candidate, findJointDeposits, jointOwners } from './joint-deposits.ts';

export interface SoughtLine {
  ledgerAccountId: number;
  date: string;
  /** Above 0 for money in. */
  cents: number;
  description: string;
  reference?: string | null;
  /** Where its other side is to go: half of a transfer names the account of the other half. */
  assignedAccountId?: number | null;
  /** Entries of which the user has said that they aren't this line. */
  rejectedIds?: readonly number[];
  /** Where it comes from, and which statement has brought it. */
  sourceType?: string;
  fileBatchId?: number | null;
}

/** Books and bank date the same movement up to so many days apart. A check with its number may take months. */
export const mostDaysApart = 5;
const mostDaysForChecks = 180;

/**
 * Answers for each line the entry that it most likely is, or null. Each journal line answers one bank line: of two equal
 * coffees, the second one is new if only one was entered.
 */
export async function findExistingMatches(
  client: Runner,
  companyId: number,
  lines: readonly SoughtLine[],
): Promise<(ExistingEntry | null)[]> {
  const entries =
    lines.length > 1 || (lines.length === 1 && (await mayBeThere(client, lines[0]!)))
      ? await findCandidates(client, companyId, lines)
      : [];
  return pairUp(lines, [...entries, ...(await findDeposits(client, companyId, lines))]);
}

async function findDeposits(client: Runner, companyId: number, lines: readonly SoughtLine[]): Promise<Candidate[]> {
  const deposits = lines.filter((line) => line.cents > 0);
  if (deposits.length === 0) return [];
  const days = deposits.map((line) => line.date).sort();
  return findJointDeposits(
    client,
    companyId,
    [addDays(days[0]!, -mostDaysApart), addDays(days.at(-1)!, mostDaysApart)],
    [...new Set(deposits.map((line) => line.ledgerAccountId))],
    [...new Set(deposits.map((line) => centsToDecimal(line.cents)))],
  );
}

/** Journal lines of the accounts and amounts that are sought, around their days or with the number of a check. */
async function findCandidates(client: Runner, companyId: number, lines: readonly SoughtLine[]): Promise<Candidate[]> {
  const checks = lines.flatMap((line, place) => {
    const number = checkNumberOf(line);
    return number ? [{ place, number }] : [];
  });
  const { rows } = await client.query<Candidate>(search, [
    companyId,
    lines.map((line) => line.ledgerAccountId),
    lines.map((line) => line.date),
    lines.map((line) => centsToDecimal(line.cents)),
    checks.map((check) => check.place),
    checks.map((check) => check.number),
    mostDaysApart,
    mostDaysForChecks,
    jointOwners(),
  ]);
  return rows;
}

/**
 * The index alone answers which journal lines may be meant; entries are read for the few that are. Each is answered once,
 * however many equal bank lines there are: as pairs, thousands of both would be millions. Whoever reviews bank lines reads
 * the answer, so it tells nothing of pay.
 */
const search = `
  WITH sought AS MATERIALIZED (
    SELECT place::integer - 1 AS place, account_id, day, amount
    FROM unnest($2::integer[], $3::date[], $4::numeric[]) WITH ORDINALITY AS sought (account_id, day, amount, place)
  ), span AS MATERIALIZED (
    SELECT account_id, min(day) - $7::integer AS first_day, max(day) + $7::integer AS last_day
    FROM sought GROUP BY account_id
  ), near AS MATERIALIZED (
    SELECT line.id, line.account_id, debit - credit AS amount, transaction_date
    FROM span JOIN transaction_entries line
      ON line.account_id = span.account_id AND transaction_date BETWEEN first_day AND last_day
    WHERE debit - credit = ANY ($4)
  ), candidate AS (
    SELECT near.id FROM near WHERE EXISTS (
      SELECT FROM sought WHERE sought.account_id = near.account_id AND sought.amount = near.amount
        AND abs(transaction_date - day) <= $7
    )
    UNION
    SELECT line.id
    FROM unnest($5::integer[], $6::text[]) AS paid (place, check_number) JOIN sought USING (place)
      JOIN transactions entry ON entry.company_id = $1 AND reference_number = check_number
        AND entry.transaction_date BETWEEN day - $8::integer AND day + $7::integer
      JOIN transaction_entries line ON line.transaction_id = entry.id
        AND line.account_id = sought.account_id AND debit - credit = amount
  ), free AS (
    SELECT id, transaction_id, account_id, debit - credit AS amount,
      row_number() OVER (PARTITION BY transaction_id, account_id, debit - credit ORDER BY id) > (
        SELECT count(*) FROM pending_transactions other
        WHERE (imported_transaction_id = line.transaction_id
            OR matched_transaction_id = line.transaction_id AND status = 'pending' AND match_stage = 'matches_existing')
          AND bank_account_id = line.account_id AND source_amount = debit - credit
      ) AS is_free
    FROM candidate JOIN transaction_entries line USING (id)
  )
  SELECT account_id, amount, statement.id AS statement_id, platform AS statement_type, entry.id AS transaction_id,
    transaction_date, transaction_type, entry.description, reference_number,
    COALESCE(vendor_name, customer_name) AS party_name,
    ARRAY(SELECT account_id FROM transaction_entries WHERE transaction_id = entry.id) AS account_ids
  FROM free JOIN ${journalWithoutPay.entries} entry ON entry.id = transaction_id AND entry.company_id = $1
    LEFT JOIN qb_import_batches statement ON statement.id = import_batch_id AND bank_account_id = account_id
    LEFT JOIN vendors vendor ON entity_type = 'vendor' AND vendor.id = entity_id
    LEFT JOIN customers customer ON entity_type = 'customer' AND customer.id = entity_id
  WHERE is_free AND NOT is_voided AND NOT COALESCE(owner_type = ANY ($9::text[]), FALSE)
  ORDER BY free.id`;

/** A check's number comes first, then the same party or account, and of all these the closest day. */
async function pairUp(
  lines: readonly SoughtLine[],
  candidates: readonly Candidate[],
): Promise<(ExistingEntry | null)[]> {
  const giveWay = givingWay();
  const matches: (ExistingEntry | null)[] = lines.map(() => null);
  const open = new Map<string, Map<number, Candidate[]>>();
  for (const [key, entries] of Map.groupBy(candidates, (entry) => keyOf(entry.account_id, entry.amount)))
    open.set(
      key,
      Map.groupBy(entries, (entry) => dayOf(entry.transaction_date)),
    );
  const waiting = lines.flatMap((line, place) => {
    const days = open.get(keyOf(line.ledgerAccountId, centsToDecimal(line.cents)));
    return days ? [{ line, place, days, day: dayOf(line.date), number: checkNumberOf(line) }] : [];
  });
  for (const { line, place, days, number } of waiting.filter((each) => each.number)) {
    await giveWay();
    for (const entries of days.values())
      matches[place] ??= take(entries, 0.99, (entry) => writtenNumber(entry) === number && mayBe(line, entry));
  }
  for (const { apart, isAlike, confidence } of grades)
    for (const { line, place, days, day, number } of waiting) {
      await giveWay();
      for (const entries of [days.get(day - apart), days.get(day + apart)])
        matches[place] ??= take(
          entries,
          confidence,
          (entry, index) =>
            !(number && writtenNumber(entry)) &&
            mayBe(line, entry) &&
            (!isAlike || (index < mostCompared && (goesToSameAccount(line, entry) || namesSameParty(line, entry)))),
        );
    }
  return matches;
}

/** A transfer and a rent of the same amount lie a day apart as easily as the transfer and its bank line. */
const grades = [true, false].flatMap((isAlike) =>
  Array.from({ length: mostDaysApart + 1 }, (_, apart) => ({
    apart,
    isAlike,
    confidence: ((isAlike ? 98 : 93) - 6 * apart) / 100,
  })),
);

/** Among more equal amounts of one day it hardly matters which is which. */
const mostCompared = 50;

const keyOf = (accountId: number, amount: string) => `${accountId} ${amount}`;
const dayOf = (date: string) => Date.parse(date) / 86_400_000;
const writtenNumber = (entry: Candidate) => /^0*(\d{1,10})$/.exec(entry.reference_number ?? '')?.[1];

/** Takes the first entry that fits from those that are open. */
function take(
  entries: Candidate[] | undefined,
  confidence: number,
  fits: (entry: Candidate, index: number) => boolean,
): ExistingEntry | null {
  const index = entries?.findIndex(fits) ?? -1;
  if (index < 0) return null;
  const { account_id, amount, statement_id, statement_type, account_ids, ...entry } = entries!.splice(index, 1)[0]!;
  return { ...entry, confidence };
}

/**
 * An entry that was posted from a statement is that statement's line, and no other one of it. Statements of the same kind
 * give a line the same day whenever they bring it.
 */
function mayBe(line: SoughtLine, entry: Candidate): boolean {
  if (line.rejectedIds?.includes(entry.transaction_id)) return false;
  if (!entry.statement_id || line.sourceType !== entry.statement_type) return true;
  return line.fileBatchId !== entry.statement_id && line.date === entry.transaction_date;
}

const goesToSameAccount = ({ assignedAccountId }: SoughtLine, { account_ids }: Candidate) =>
  assignedAccountId != null && account_ids.includes(assignedAccountId);

const namesSameParty = (line: SoughtLine, { party_name, description }: Candidate) =>
  calculateStringSimilarity(`${party_name ?? ''} ${description ?? ''}`, line.description) >= 0.5;

/** Whoever accepts lines asks for one after another, mostly in vain: planning the search would take longer than this. */
async function mayBeThere(client: Runner, line: SoughtLine): Promise<boolean> {
  if (checkNumberOf(line)) return true;
  const values = [line.ledgerAccountId, line.date, centsToDecimal(line.cents), mostDaysApart];
  return (await client.query(sameAmount, values)).rowCount > 0;
}

const sameAmount = prepared(`
  SELECT FROM transaction_entries
  WHERE account_id = $1 AND transaction_date BETWEEN $2::date - $4::integer AND $2::date + $4::integer
    AND debit - credit = $3
  LIMIT 1`);
