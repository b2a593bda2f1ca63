// Finds bank lines that are in the books already, because somebody has entered them by hand or the other side of a transfer
// was accepted. All lines are looked up at once, joined by their amounts: one by one, an account with years of entries would
// be read for each of them.
import { centsToDecimal } from '../../frame/common/money.ts';
import { prepared, type Runner } from '../../frame/server/database.ts';
import { calculateStringSimilarity, checkNumberOf } from '../common/bank-descriptions.ts';
import type { ExistingEntry } from '../common/bank-lines.ts';

export interface SoughtLine {
  ledgerAccountId: number;
  date: string;
  /** Above 0 for money in. */
  cents: number;
  description: string;
  reference?: string | null;
  /** Entries of which the user has said that they aren't this line. */
  rejectedIds?: readonly number[];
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
  const matches: (ExistingEntry | null)[] = lines.map(() => null);
  if (lines.length === 0 || (lines.length === 1 && !(await mayBeThere(client, lines[0]!)))) return matches;
  const pairs = (await findCandidates(client, companyId, lines))
    .filter(({ place, transaction_id }) => !lines[place]!.rejectedIds?.includes(transaction_id))
    .map((candidate) => ({ ...candidate, confidence: confidenceOf(lines[candidate.place]!, candidate) }))
    .filter(({ confidence }) => confidence > 0)
    .sort((one, other) => other.confidence - one.confidence || one.place - other.place || one.line_id - other.line_id);
  const taken = new Set<number>();
  for (const { place, line_id, days_apart: _, ...entry } of pairs) {
    if (matches[place] || taken.has(line_id)) continue;
    matches[place] = entry;
    taken.add(line_id);
  }
  return matches;
}

interface Candidate extends Omit<ExistingEntry, 'confidence'> {
  /** Of the bank line among those that are sought. */
  place: number;
  /** The journal line. */
  line_id: number;
  days_apart: number;
}

/** Journal lines of the same account and amount that no other bank line has taken. */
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
  ]);
  return rows;
}

/**
 * Thousands of equal lines beside as many equal entries would be millions of pairs. Those that are left out here are found by
 * later searches, at the latest when their line is accepted.
 */
const mostPairs = 20_000;

/** The index alone answers which journal lines may be meant; entries are read for the few that are. */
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
    (SELECT place, near.id AS line_id FROM sought JOIN near USING (account_id, amount)
     WHERE abs(transaction_date - day) <= $7 LIMIT ${mostPairs})
    UNION
    SELECT place, line.id
    FROM unnest($5::integer[], $6::text[]) AS paid (place, check_number) JOIN sought USING (place)
      JOIN transactions entry ON entry.company_id = $1 AND reference_number = check_number
        AND entry.transaction_date BETWEEN day - $8::integer AND day + $7::integer
      JOIN transaction_entries line ON line.transaction_id = entry.id
        AND line.account_id = sought.account_id AND debit - credit = amount
  ), free AS (
    SELECT place, line_id, transaction_id, row_number() OVER (PARTITION BY place, transaction_id ORDER BY line_id) > (
      SELECT count(*) FROM pending_transactions other
      WHERE (imported_transaction_id = line.transaction_id
          OR matched_transaction_id = line.transaction_id AND status = 'pending' AND match_stage = 'matches_existing')
        AND bank_account_id = line.account_id AND source_amount = debit - credit
    ) AS is_free
    FROM candidate JOIN transaction_entries line ON line.id = line_id
  )
  SELECT place, line_id, abs(entry.transaction_date - day) AS days_apart, entry.id AS transaction_id, transaction_date,
    transaction_type, entry.description, reference_number, COALESCE(vendor_name, customer_name) AS party_name
  FROM free JOIN sought USING (place) JOIN transactions entry ON entry.id = transaction_id AND entry.company_id = $1
    LEFT JOIN vendors vendor ON entity_type = 'vendor' AND vendor.id = entity_id
    LEFT JOIN customers customer ON entity_type = 'customer' AND customer.id = entity_id
  WHERE is_free AND NOT is_voided`;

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

function confidenceOf(line: SoughtLine, entry: Candidate): number {
  const [number, written] = [checkNumberOf(line), /^0*(\d{1,10})$/.exec(entry.reference_number ?? '')?.[1]];
  if (number && written) return number === written ? 0.99 : 0;
  const text = `${entry.party_name ?? ''} ${entry.description ?? ''}`;
  const hasSameWords = calculateStringSimilarity(text, line.description) >= 0.5;
  return Math.round((0.93 - 0.06 * entry.days_apart + (hasSameWords ? 0.05 : 0)) * 100) / 100;
}
