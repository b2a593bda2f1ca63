// Reading new lines over the older links. The page gets them and sends them on to be staged; until all of them are, the
// next run reads them again, so that a window may be closed at any moment.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { getCompaniesByUser } from '../../../frame/server/companies.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { SignedInCall } from '../../../frame/server/routes.ts';
import type { BankLine, StagingCounts } from '../../common/bank-lines.ts';
import type { CompanySync, SyncError, SyncedLine, SyncedLines } from '../../common/bank-links.ts';
import { matchNewLines } from '../staging/new-lines.ts';
import { stageBankLines } from '../staging/stage-lines.ts';
import { notKnown } from './remote-links.ts';
import { classifySyncError, LEGACY_PROVIDER_GONE_MSG, statusForSyncErrorType } from './sync-errors.ts';

interface Mapping {
  id: number;
  teller_account_id: string;
  account_name: string | null;
  is_card: boolean;
  last_sync_cursor: string | null;
  sync_from_date: string | null;
  connection_id: number;
  status: string;
  local_account_name: string;
}

export async function syncMapping(companyId: number, id: number): Promise<SyncedLines> {
  const mapping = (await readMappings(companyId)).find((each) => each.id === id);
  if (!mapping) throw notFound('Mapping not found');
  return runSync(companyId, mapping);
}

/** The same by the bank's own id of the account. */
export async function syncRemoteAccount(companyId: number, tellerAccountId: string): Promise<SyncedLines> {
  const mapping = (await readMappings(companyId)).find((each) => each.teller_account_id === tellerAccountId);
  if (!mapping) throw notFound('Connect this bank account to one of your accounts first: its transactions go there.');
  return runSync(companyId, mapping);
}

/** New lines may be accepted by their rules at once, which these can't do by themselves. */
const rolesWithoutEntries = ['viewer', 'contractor'];

/** Syncs and stages for all companies in whose books the user may write. One that fails holds up no other. */
export async function syncAllCompanies({ user, boundCompanyId }: SignedInCall): Promise<{ results: CompanySync[] }> {
  const companies = (await getCompaniesByUser(user.id)).filter(
    ({ id, role_name: role }) =>
      !rolesWithoutEntries.includes(role ?? '') && (boundCompanyId === null || id === boundCompanyId),
  );
  const results = await Promise.all(
    companies.map(async ({ id, name }) => {
      const links = await listOlderLinks(id, user.id);
      const result: CompanySync = { companyName: name, transactionsFound: 0, errors: 0 };
      for (const { id: mappingId, sync } of links) {
        try {
          result.transactionsFound += await sync();
        } catch (error) {
          if (!(error instanceof Refusal)) console.error(`The sync of bank account ${mappingId} failed:`, error);
          result.errors += 1;
        }
      }
      return links.length > 0 ? [result] : [];
    }),
  );
  return { results: results.flat() };
}

/** A company's accounts at banks, each with the function that syncs it, stages what is new and answers how much that is. */
export async function listOlderLinks(companyId: number, userId: number | null) {
  return (await readMappings(companyId)).map((mapping) => ({
    id: mapping.id,
    name: mapping.account_name ?? mapping.local_account_name,
    hasEnded: mapping.status === 'disconnected',
    sync: async (): Promise<number> => {
      const { transactions } = await runSync(companyId, mapping);
      return (await stageSyncedLines(companyId, userId, mapping.teller_account_id, transactions)).stagedCount;
    },
  }));
}

/** Stages what the page or a job got from a run, which counts once all of its lines are there. */
export async function stageSyncedLines(
  companyId: number,
  userId: number | null,
  accountId: string,
  lines: readonly SyncedLine[],
  accountName?: string | null,
): Promise<StagingCounts> {
  const { stagedIds, ...counts } = await transaction(async (client) => {
    // Locked before the account's runs, as by whoever resets the sync.
    const { rows } = await client.query<{ id: number; ledgerAccountId: number; name: string | null }>(
      `SELECT id, linked_account_id AS "ledgerAccountId", account_name AS name FROM bank_sync_accounts
       WHERE company_id = $1 AND teller_account_id = $2 FOR NO KEY UPDATE`,
      [companyId, accountId],
    );
    const [mapping] = rows;
    const source = {
      accountId,
      accountName: accountName ?? mapping?.name,
      ledgerAccountId: mapping?.ledgerAccountId ?? null,
    };
    const staged = await stageBankLines(client, companyId, { type: 'teller', ...source }, lines.flatMap(toBankLine));
    if (mapping) await countFinishedRuns(client, companyId, mapping.id, accountId);
    return staged;
  });
  await matchNewLines(companyId, userId, stagedIds);
  return counts;
}

async function readMappings(companyId: number): Promise<Mapping[]> {
  const { rows } = await database.query<Mapping>(
    `SELECT mapping.id, teller_account_id, mapping.account_name, last_sync_cursor, sync_from_date, connection_id, status,
       concat(mapping.account_type, ' ', mapping.account_subtype) ILIKE '%credit%' AS is_card,
       account.account_name AS local_account_name
     FROM bank_sync_accounts mapping
       JOIN bank_sync_connections connection ON connection.id = connection_id
       JOIN accounts account ON account.id = linked_account_id
     WHERE mapping.company_id = $1 ORDER BY mapping.id`,
    [companyId],
  );
  return rows;
}

async function runSync(companyId: number, mapping: Mapping): Promise<SyncedLines> {
  if (!(await isKnownToCloud())) throw notKnown();
  if (mapping.status === 'disconnected') throw refusalOf(linkHasEnded);
  const { transactions: received, cursor, balance } = await fetchTransactions(mapping);
  const lines = (Array.isArray(received) ? received : []).flatMap((line) => readSyncedLine(line, mapping.is_card));
  const { transactions } = applySyncFromDateFloor({ transactions: lines }, mapping.sync_from_date);
  await keepRun(companyId, mapping, readText(cursor), transactions);
  const { bankBalance, balanceAsOf } = fieldsOf(balance);
  return {
    transactions,
    tellerAccountId: mapping.teller_account_id,
    tellerAccountName: mapping.account_name,
    localAccountName: mapping.local_account_name,
    ...(bankBalance !== undefined && { balance: { bankBalance, balanceAsOf } }),
  };
}

async function fetchTransactions(mapping: Mapping): Promise<Record<string, unknown>> {
  const { last_sync_cursor: cursor, sync_from_date: from } = mapping;
  const answer = await callCloud(`/api/bank/sync/${encodeURIComponent(mapping.teller_account_id)}`, {
    method: 'POST',
    body: cursor ? { cursor } : { fromDate: from },
  }).catch((failure) => {
    throw refusalOf(classifySyncError(failure));
  });
  const body = fieldsOf(answer.body);
  if (answer.ok) return body;
  if (body.needsReconnect !== true) throw refusalOf(classifySyncError(new Error(`Status ${answer.status}`), body));
  await database.query(`UPDATE bank_sync_connections SET status = 'disconnected' WHERE id = $1`, [
    mapping.connection_id,
  ]);
  throw refusalOf(linkHasEnded);
}

const linkHasEnded: SyncError = {
  errorType: 'disconnected',
  message: LEGACY_PROVIDER_GONE_MSG,
  needsReconnect: true,
};

/** The page knows by the type that a 401 is about the link, not about the session. */
function refusalOf({ message, ...flags }: SyncError): Refusal {
  return new Refusal(statusForSyncErrorType(flags.errorType), message, flags);
}

/**
 * The provider wrote money out below 0, and for cards above it. Lines that the bank hasn't posted yet change their id and
 * amount when it does.
 */
function readSyncedLine(received: unknown, isCard: boolean): SyncedLine[] {
  const fields = fieldsOf(received);
  if (fields.status === 'pending') return [];
  const cents = readCents(fields.amount);
  return [
    {
      id: readText(fields.id),
      date: toYmd(fields.date),
      description: readText(fields.description),
      amount: cents === null ? null : centsToNumber(isCard ? -cents || 0 : cents),
      category: readText(fields.category),
      counterparty: readText(fields.counterparty),
    },
  ];
}

/** The day of a date, without its time and in no other time zone. */
export function toYmd(value: unknown): string | null {
  if (!value) return null;
  if (!(value instanceof Date)) return String(value).slice(0, 10);
  const parts = [value.getFullYear(), value.getMonth() + 1, value.getDate()];
  return parts.map((part, index) => String(part).padStart(index === 0 ? 4 : 2, '0')).join('-');
}

/** Drops the lines before that day, which some banks send all the same. */
export function applySyncFromDateFloor<Result extends { transactions?: { date?: unknown }[] }>(
  result: Result,
  fromDate: unknown,
): Result {
  const floor = toYmd(fromDate);
  if (floor && Array.isArray(result.transactions))
    result.transactions = result.transactions.filter(({ date }) => !date || String(date).slice(0, 10) >= floor);
  return result;
}

/** A run without new lines counts at once. One during which the sync was reset never does. */
async function keepRun(
  companyId: number,
  mapping: Mapping,
  cursor: string | null,
  lines: readonly SyncedLine[],
): Promise<void> {
  const expected = lines.filter((line) => toBankLine(line).length > 0);
  // Without an id nobody can tell that a line has arrived; the next run brings it again.
  const newCursor = expected.every((line) => line.id) ? cursor : null;
  await transaction(async (client) => {
    const { rowCount } = await client.query(
      `UPDATE bank_sync_accounts SET last_synced_at = now()
       WHERE id = $1 AND last_sync_cursor IS NOT DISTINCT FROM $2 AND sync_from_date IS NOT DISTINCT FROM $3`,
      [mapping.id, mapping.last_sync_cursor, mapping.sync_from_date],
    );
    if (rowCount === 0) return;
    await client.query(
      'INSERT INTO bank_sync_history (company_id, account_id, cursor, line_ids) VALUES ($1, $2, $3, $4)',
      [companyId, mapping.id, newCursor, expected.flatMap((line) => line.id ?? [])],
    );
    await countFinishedRuns(client, companyId, mapping.id, mapping.teller_account_id);
  });
}

async function countFinishedRuns(
  client: Runner,
  companyId: number,
  mappingId: number,
  accountId: string,
): Promise<void> {
  await client.query(
    `WITH finished AS (
       UPDATE bank_sync_history SET staged_at = now()
       WHERE account_id = $2 AND staged_at IS NULL AND NOT EXISTS (
         SELECT FROM unnest(line_ids) line_id WHERE NOT EXISTS (
           SELECT FROM pending_transactions
           WHERE company_id = $1 AND source_bank_account_id = $3 AND source_line_id = line_id))
       RETURNING id, cursor
     )
     UPDATE bank_sync_accounts SET last_sync_cursor = latest.cursor
     FROM (SELECT cursor FROM finished WHERE cursor IS NOT NULL ORDER BY id DESC LIMIT 1) latest
     WHERE bank_sync_accounts.id = $2`,
    [companyId, mappingId, accountId],
  );
}

function toBankLine(line: SyncedLine): BankLine[] {
  const [date, cents] = [readDate(line.date), readCents(line.amount)];
  if (!date || cents === null) return [];
  const { id: lineId, description, counterparty: memo } = line;
  return [{ date, cents, lineId, description: description ?? '', memo, raw: line }];
}
