// The numbers of checks: the next one of a checkbook, and those that waiting checks get when they are printed.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Actor } from '../../../frame/server/audit.ts';
import { database, prepared, query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { invalidateReportCache, journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { type NextCheckNumber, nextCheckNumber, type UsedNumbers } from '../../common/check-numbers.ts';

/**
 * Entries that took a number from a checkbook. An index has the same condition. Refunds without a check are called by their
 * own number.
 */
export const isNumberedCheckSql = `(
    transaction_type IN ('Check', 'Bill Payment', 'Bill Pmt', 'Bill Payment (Check)', 'Bill Pmt -Check')
    OR owner_type = 'refund' AND reference_number NOT LIKE 'REF-%'
  ) AND reference_number ~ '[0-9]'`;

/** The first check of a checkbook is number 1001. */
const beforeFirst = '1000';

/** Nobody prints for longer without seeing whether the checks came out right. */
const claimLasts = "interval '30 minutes'";

/**
 * How many of the company's latest checks are looked through: nearly always one of them is of the account. OFFSET 0 keeps
 * PostgreSQL from reading all lines of the account instead.
 */
const latestChecks = 500;

const amongLatest = prepared(
  `WITH latest AS MATERIALIZED (
     SELECT id, transaction_date, reference_number FROM transactions
     WHERE company_id = $1 AND ${isNumberedCheckSql}
     ORDER BY transaction_date DESC, id DESC LIMIT ${latestChecks}
   )
   SELECT (SELECT count(*) FROM latest)::integer AS seen, (
     SELECT reference_number FROM latest WHERE EXISTS (
       SELECT FROM transaction_entries WHERE transaction_id = latest.id AND account_id = $2 AND credit > 0 OFFSET 0
     )
     ORDER BY transaction_date DESC, id DESC LIMIT 1
   ) AS reference_number`,
);

/** From the account's side, for one that is seldom used beside a busy one: all checks of that one would take long. */
const latestOfAccount = prepared(
  `SELECT check_entry.reference_number
   FROM (
     SELECT transaction_date, transaction_id FROM transaction_entries
     WHERE account_id = (SELECT id FROM accounts WHERE id = $2 AND company_id = $1) AND credit > 0
     ORDER BY transaction_date DESC, transaction_id DESC OFFSET 0
   ) line
   CROSS JOIN LATERAL (
     SELECT reference_number FROM transactions WHERE id = line.transaction_id AND ${isNumberedCheckSql} OFFSET 0
   ) check_entry
   ORDER BY line.transaction_date DESC, line.transaction_id DESC LIMIT 1`,
);

/** How many numbers are looked up at once. */
const numbersAhead = 100;

const usedNumbers = prepared(
  `SELECT reference_number AS number, TRUE AS is_stored FROM transactions
   WHERE company_id = $1 AND reference_number = ANY ($3) AND ${isNumberedCheckSql} AND EXISTS (
     SELECT FROM transaction_entries WHERE transaction_id = transactions.id AND account_id = $2 AND credit > 0
   )
   UNION ALL
   SELECT number, TRUE FROM spent_check_numbers
   WHERE bank_account_id = (SELECT id FROM accounts WHERE id = $2 AND company_id = $1) AND number = ANY ($3)
   UNION ALL
   SELECT number, FALSE FROM check_number_claims
   WHERE bank_account_id = (SELECT id FROM accounts WHERE id = $2 AND company_id = $1) AND number = ANY ($3)
     AND claimed_by <> $4 AND claimed_at > now() - ${claimLasts}`,
);

/** Whose checkbook it is, and who writes in it. */
export interface CheckWriter {
  companyId: number;
  /** Below 0 for a remote accountant, whose id is that of another installation. */
  writerId: number;
}

/** Continues the latest check that was drawn on the account. */
export async function suggestCheckNumber(writer: CheckWriter, bankAccountId: number): Promise<NextCheckNumber> {
  const lastNumber = await findLatestNumber(writer.companyId, bankAccountId);
  if (lastNumber === null) return { nextNumber: await findFreeNumber(writer, bankAccountId, beforeFirst), lastNumber };
  return { nextNumber: await findFreeNumber(writer, bankAccountId, lastNumber.trim()), lastNumber };
}

/** The latest check needn't have the highest number: after one for next month, others of today follow. */
async function findFreeNumber(writer: CheckWriter, bankAccountId: number, lastNumber: string): Promise<string | null> {
  for (let last = lastNumber; ; ) {
    const numbers: string[] = [];
    for (let next = nextCheckNumber(last); next && numbers.length < numbersAhead; next = nextCheckNumber(next))
      numbers.push(next);
    if (numbers.length === 0) return null;
    const { taken, claimed } = await findUsedNumbers(writer, bankAccountId, numbers);
    const free = numbers.find((number) => !taken.includes(number) && !claimed.includes(number));
    if (free) return free;
    last = numbers.at(-1)!;
  }
}

/** A number that somebody is about to use; of a check that waits in the queue, its id as well. */
export interface WantedNumber {
  number: string;
  checkId: number | null;
}

/**
 * Keeps these numbers for the writer while the checks are saved or printed, in place of those before, and answers which are
 * used already, and which checks are on paper or soon will be. Nobody is refused for that: it is for asking people.
 */
export async function claimNumbers(
  writer: CheckWriter,
  bankAccountId: number,
  wanted: readonly WantedNumber[],
): Promise<UsedNumbers> {
  const numbers = wanted.map(({ number }) => number);
  const checkIds = wanted.map(({ checkId }) => checkId);
  await query(
    `DELETE FROM check_number_claims
     WHERE claimed_at <= now() - ${claimLasts} OR (bank_account_id = $1 AND claimed_by = $2 AND number <> ALL ($3))`,
    [bankAccountId, writer.writerId, numbers],
  );
  // In one order for all, so that no two writers wait for each other.
  await query(
    `INSERT INTO check_number_claims (bank_account_id, number, claimed_by, transaction_id)
     SELECT DISTINCT ON (number) account.id, number, $4::integer, waiting.id
     FROM accounts account, unnest($3::text[], $5::integer[]) AS given (number, check_id)
     LEFT JOIN transactions waiting ON waiting.id = check_id AND waiting.company_id = $1
     WHERE account.id = $2 AND account.company_id = $1 ORDER BY number
     ON CONFLICT (bank_account_id, number) DO UPDATE SET claimed_at = now(), transaction_id = excluded.transaction_id
       WHERE check_number_claims.claimed_by = excluded.claimed_by`,
    [writer.companyId, bankAccountId, numbers, writer.writerId, checkIds],
  );
  const ofQueue = await findPrinted(
    writer,
    checkIds.filter((id) => id !== null),
  );
  return { ...(await findUsedNumbers(writer, bankAccountId, numbers)), ...ofQueue };
}

/** A check on two papers could be cashed twice. */
async function findPrinted(
  { companyId, writerId }: CheckWriter,
  checkIds: readonly number[],
): Promise<Pick<UsedNumbers, 'printing' | 'printed'>> {
  if (checkIds.length === 0) return { printing: [], printed: [] };
  const { rows } = await query<{ id: number; is_waiting: boolean; is_claimed: boolean }>(
    `SELECT given.id, waiting.id IS NOT NULL AS is_waiting, EXISTS (
       SELECT FROM check_number_claims WHERE transaction_id = waiting.id AND claimed_by <> $3
         AND claimed_at > now() - ${claimLasts}
     ) AS is_claimed
     FROM unnest($2::integer[]) AS given (id)
     LEFT JOIN transactions waiting ON waiting.id = given.id AND company_id = $1 AND print_later AND NOT is_voided`,
    [companyId, checkIds, writerId],
  );
  const idsOf = (found: typeof rows) => found.map(({ id }) => id);
  return {
    printing: idsOf(rows.filter((row) => row.is_claimed)),
    printed: idsOf(rows.filter((row) => !row.is_waiting)),
  };
}

async function findUsedNumbers(
  { companyId, writerId }: CheckWriter,
  bankAccountId: number,
  numbers: readonly string[],
): Promise<Pick<UsedNumbers, 'taken' | 'claimed'>> {
  const { rows } = await database.query<{ number: string; is_stored: boolean }>(usedNumbers, [
    companyId,
    bankAccountId,
    numbers,
    writerId,
  ]);
  const [stored, claims] = [true, false].map(
    (isStored) => new Set(rows.filter((row) => row.is_stored === isStored).map((row) => row.number)),
  ) as [Set<string>, Set<string>];
  return {
    taken: numbers.filter((number) => stored.has(number)),
    claimed: numbers.filter((number) => claims.has(number) && !stored.has(number)),
  };
}

async function findLatestNumber(companyId: number, bankAccountId: number): Promise<string | null> {
  type Latest = { seen: number; reference_number: string | null };
  const latest = (await database.query<Latest>(amongLatest, [companyId, bankAccountId])).rows[0]!;
  if (latest.reference_number || latest.seen < latestChecks) return latest.reference_number;
  const { rows } = await database.query<Latest>(latestOfAccount, [companyId, bankAccountId]);
  return rows[0]?.reference_number ?? null;
}

export interface NumberedCheck {
  id: number;
  reference_number: string;
}

interface Assignment {
  id: number;
  checkNumber: string;
}

/**
 * Gives waiting checks their numbers and takes them out of the queue. Those that left it already keep the number that they
 * have: their paper says it. No line and no balance changes, so locked periods don't matter.
 */
export async function numberChecks(companyId: number, actor: Actor, body: unknown): Promise<NumberedCheck[]> {
  const assignments = readAssignments(fieldsOf(body).assignments);
  const { updated } = await journalTransaction((client) =>
    answerOnce(client, keyedRequest(companyId, body), async () => {
      const waiting = await holdWaiting(client, companyId, [...assignments.keys()]);
      const change = { type: 'transaction', ids: waiting, action: 'update', summary: 'Check number assigned' };
      const given = waiting.map((id) => ({ id, checkNumber: assignments.get(id)! }));
      return { updated: await auditPostings(client, companyId, actor, change, () => assign(client, companyId, given)) };
    }),
  );
  return updated;
}

/** Of a check that is named twice the first number counts. */
function readAssignments(given: unknown): Map<number, string> {
  if (!Array.isArray(given) || given.length === 0) throw badRequest('assignments array required');
  const assignments = new Map<number, string>();
  for (const { id: givenId, checkNumber } of given.map(fieldsOf)) {
    const id = readId(givenId);
    const number = ['string', 'number'].includes(typeof checkNumber) ? String(checkNumber).trim() : '';
    if (id === null || !number) throw badRequest('each assignment needs id and checkNumber');
    if (number.length > 100) throw badRequest('A check number can have at most 100 characters');
    if (!assignments.has(id)) assignments.set(id, number);
  }
  return assignments;
}

async function holdWaiting(client: Transaction, companyId: number, ids: readonly number[]): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM transactions WHERE company_id = $1 AND id = ANY ($2) AND print_later AND NOT is_voided
     ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids],
  );
  const held = new Set(rows.map(({ id }) => id));
  return ids.filter((id) => held.has(id));
}

async function assign(
  client: Transaction,
  companyId: number,
  assignments: readonly Assignment[],
): Promise<NumberedCheck[]> {
  if (assignments.length === 0) return [];
  const parameters = [assignments.map(({ id }) => id), assignments.map(({ checkNumber }) => checkNumber)];
  await client.query(
    `UPDATE transactions SET reference_number = given.number, print_later = FALSE, updated_at = now()
     FROM unnest($1::integer[], $2::text[]) AS given (id, number) WHERE transactions.id = given.id`,
    parameters,
  );
  // What a check pays on bills keeps its number too.
  await client.query(
    `UPDATE bill_payments SET reference_number = given.number
     FROM unnest($1::integer[], $2::text[]) AS given (id, number) WHERE transaction_id = given.id`,
    parameters,
  );
  await invalidateReportCache(companyId, client);
  return assignments.map(({ id, checkNumber }) => ({ id, reference_number: checkNumber }));
}
