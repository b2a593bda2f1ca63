// Cached account balances and the company's data version. Postings note here what they change, and the notes are
// written once, just before their transaction commits: these are the rows that every posting of a company touches.
import { centsToDecimal } from '../../../frame/common/money.ts';
import {
  database,
  type EndStep,
  prepared,
  type Runner,
  type Transaction,
  transaction,
} from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../common/account-types.ts';
import { lockRefusal, type PostingVerb } from '../year-end/period-lock.ts';
import { trustRefusal } from './trust-refusal.ts';

/**
 * A transaction for changes of the journal. When a fiscal year is closed under it, it is done once more, and then opens
 * the year again like everybody who comes after the closing. So is one that PostgreSQL has given up to end a deadlock.
 */
export async function journalTransaction<T>(work: (client: Transaction) => Promise<T>): Promise<T> {
  try {
    return await transaction(work);
  } catch (error) {
    if (error instanceof Overtaken || isDeadlock(error)) return transaction(work);
    throw error;
  }
}

/** Within a savepoint, this error has to reach `journalTransaction`, which begins anew. */
export const isDeadlock = (error: unknown): boolean => (error as { code?: string }).code === '40P01';

/** The same for a form, whose work is done once however often it is sent. `asked` is its body, and the id of its record. */
export function postOnce<Answer extends object>(
  companyId: number,
  asked: unknown,
  work: (client: Transaction) => Promise<Answer>,
): Promise<Answer> {
  return journalTransaction((client) => answerOnce(client, keyedRequest(companyId, asked), () => work(client)));
}

/** Adds an amount to an account's balance: debits above 0, credits below. */
export function noteBalanceChange(client: Transaction, accountId: number, cents: number): void {
  const { changes } = client.atEnd(settlement);
  changes.set(accountId, (changes.get(accountId) ?? 0) + cents);
}

/**
 * Raises the company's data version with the commit, if its lock date and its closings still allow a change on these
 * days then. `closingsMade` is the company's count when the caller looked.
 */
export function noteJournalChange(
  client: Transaction,
  companyId: number,
  days: readonly string[],
  verb: PostingVerb,
  closingsMade: number,
): void {
  const { companies } = client.atEnd(settlement);
  const known = companies.get(companyId);
  const change = { ...(known ?? { earliestDay: days[0]!, latestDay: days[0]!, verb, closingsMade }) };
  for (const day of days) {
    if (day < change.earliestDay) Object.assign(change, { earliestDay: day, verb });
    if (day > change.latestDay) change.latestDay = day;
  }
  companies.set(companyId, change);
}

/**
 * Makes every cached report of the company stale. Inside a transaction it commits with the change that it announces;
 * otherwise a failure is logged, since the change itself is done.
 */
export async function invalidateReportCache(companyId: number, client?: Transaction): Promise<void> {
  if (client) {
    client.atEnd(settlement).renewed.add(companyId);
    return;
  }
  try {
    await database.query('UPDATE companies SET data_version = data_version + 1 WHERE id = $1', [companyId]);
  } catch (error) {
    console.error('Report cache invalidation error:', error);
  }
}

/** Sums these accounts up from their lines before the commit: for whoever moved stored lines without posting. */
export function recomputeAccountBalances(client: Transaction, accountIds: readonly number[]): void {
  const { recomputed } = client.atEnd(settlement);
  for (const accountId of accountIds) if (accountId) recomputed.add(accountId);
}

/** Makes an account that was put aside active again with the commit. This transaction can post to it at once. */
export function reactivateAccount(client: Transaction, companyId: number, accountId: number): void {
  const { reactivated, renewed } = client.atEnd(settlement);
  reactivated.add(accountId);
  renewed.add(companyId);
}

export function isReactivated(client: Transaction, accountId: number): boolean {
  return client.atEnd(settlement).reactivated.has(accountId);
}

/**
 * Opens a bank account with clients' money to this transaction, for the room that keeps their ledgers: just before the
 * commit, the account has to have moved by what was noted, debits above 0.
 */
export function noteTrustMove(client: Transaction, accountId: number, cents: number): void {
  const { trustMoves } = client.atEnd(settlement);
  trustMoves.set(accountId, (trustMoves.get(accountId) ?? 0) + cents);
}

export function movesTrust(client: Transaction, accountId: number): boolean {
  return client.atEnd(settlement).trustMoves.has(accountId);
}

/** Sums up every account of the company at once. Postings of the company wait until the transaction ends. */
export async function recalculateAllAccountBalances(client: Transaction, companyId: number): Promise<void> {
  const accountIds = await holdAccounts(client, companyId);
  const corrected = await sumUpAccounts(client, accountIds);
  const { changes } = client.atEnd(settlement);
  for (const accountId of accountIds) changes.delete(accountId);
  await invalidateReportCache(companyId, client);
  console.log(`Account balances of company ${companyId}: ${accountIds.length} summed up, ${corrected} corrected`);
}

/** Locks all accounts of the company, so that no posting to it can end before this transaction does. */
export async function holdAccounts(client: Transaction, companyId: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE company_id = $1 ORDER BY id FOR NO KEY UPDATE',
    [companyId],
  );
  return rows.map((account) => account.id);
}

/** Writes the noted balance changes now, for whoever reads balances before the transaction ends. */
export async function applyBalanceChanges(client: Transaction): Promise<void> {
  const notes = client.atEnd(settlement);
  await settle(client, { ...notes, companies: new Map(), renewed: new Set() });
  notes.changes.clear();
  notes.trustMoves.clear();
  notes.recomputed.clear();
}

/** What a transaction changes in the journal of one company, and what it knew of its closings. */
interface JournalChange {
  earliestDay: string;
  latestDay: string;
  verb: PostingVerb;
  closingsMade: number;
}

interface Notes {
  changes: Map<number, number>;
  /** How much of the changes the clients' ledgers know. */
  trustMoves: Map<number, number>;
  recomputed: Set<number>;
  reactivated: Set<number>;
  companies: Map<number, JournalChange>;
  renewed: Set<number>;
}

const settlement: EndStep<Notes> = {
  order: 100,
  create: () => ({
    changes: new Map(),
    trustMoves: new Map(),
    recomputed: new Set(),
    reactivated: new Set(),
    companies: new Map(),
    renewed: new Set(),
  }),
  copy: (notes) => ({
    changes: new Map(notes.changes),
    trustMoves: new Map(notes.trustMoves),
    recomputed: new Set(notes.recomputed),
    reactivated: new Set(notes.reactivated),
    companies: new Map(notes.companies),
    renewed: new Set(notes.renewed),
  }),
  apply: settle,
};

async function settle(client: Runner, notes: Notes): Promise<void> {
  const { changes, trustMoves, recomputed, reactivated, companies } = notes;
  if (recomputed.size + reactivated.size > 0) {
    await client.query('SELECT FROM accounts WHERE id = ANY($1) ORDER BY id FOR NO KEY UPDATE', [
      [...new Set([...changes.keys(), ...recomputed, ...reactivated])],
    ]);
    await client.query('UPDATE accounts SET is_active = TRUE, updated_at = now() WHERE id = ANY ($1)', [
      [...reactivated],
    ]);
    await sumUpAccounts(client, [...recomputed]);
  }
  const moved = [...changes].filter(([accountId, cents]) => cents !== 0 && !recomputed.has(accountId));
  const { rows } = await client
    .query<CompanyState>(settlementStatement, [
      moved.map(([accountId]) => accountId),
      moved.map(([, cents]) => centsToDecimal(cents)),
      [...new Set([...companies.keys(), ...notes.renewed])],
      moved.map(([accountId]) => centsToDecimal(trustMoves.get(accountId) ?? 0)),
    ])
    .catch((error) => {
      throw error.code === 'TRUST' ? trustRefusal(error.message) : error;
    });
  for (const company of rows) {
    const change = companies.get(company.id);
    if (change) await refuseIfOvertaken(client, change, company);
  }
}

interface CompanyState {
  id: number;
  lock_date: string | null;
  closings_made: number;
}

const settlementStatement = prepared('SELECT * FROM settle_journal($1, $2, $3, $4)');

/** A period that was locked or closed since the posting looked is as closed to it as any other. */
async function refuseIfOvertaken(client: Runner, change: JournalChange, company: CompanyState): Promise<void> {
  if (company.lock_date && change.earliestDay <= company.lock_date) throw lockRefusal(change.verb, company.lock_date);
  if (company.closings_made === change.closingsMade) return;
  const { rowCount } = await client.query(
    `SELECT FROM fiscal_year_closings
     WHERE company_id = $1 AND fiscal_year_end >= $2 AND (covers_from IS NULL OR covers_from <= $3)`,
    [company.id, change.earliestDay, change.latestDay],
  );
  if (rowCount > 0) throw new Overtaken();
}

class Overtaken extends Refusal {
  constructor() {
    super(409, 'The fiscal year was closed while this transaction was being saved. Please try again.');
  }
}

/** Answers how many balances were wrong. The accounts are locked already, so that no posting is left out. */
async function sumUpAccounts(client: Runner, accountIds: number[]): Promise<number> {
  const { rowCount } = await client.query(
    `UPDATE accounts SET balance = summed.balance
     FROM (
       SELECT account.id,
         COALESCE(sum(CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN debit - credit ELSE credit - debit END), 0) AS balance
       FROM accounts account LEFT JOIN transaction_entries line ON line.account_id = account.id
       WHERE account.id = ANY ($1)
       GROUP BY account.id
     ) summed
     WHERE accounts.id = summed.id AND accounts.balance IS DISTINCT FROM summed.balance`,
    [accountIds],
  );
  return rowCount;
}
