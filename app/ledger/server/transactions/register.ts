// The register of an account: its lines with the balance after each of them, page by page from the newest. Balances
// are those of all lines, whatever a filter hides. They are counted back from the account's cached balance, so the
// first page costs the same in every account.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database, type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { DEBIT_INCREASE_TYPES_SQL, isDebitIncreaseType } from '../../common/account-types.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import type { JournalView } from '../journal/journal-view.ts';
import { keptCounts } from '../journal/kept-figures.ts';
import { partyNameSql } from './journal-read.ts';
import { lineHoldsText, textPattern, waysToMatch } from './journal-search.ts';

export interface RegisterFilters {
  dateFrom?: string;
  dateTo?: string;
  search?: string;
  hideReconciled?: boolean;
  /** Leaves out the lines of the accounts below this one. */
  directOnly?: boolean;
}

export interface RegisterPage {
  /** Oldest first. */
  transactions: RegisterLine[];
  /** The balance before the first line of the page. */
  opening_balance: number;
  totalCount: number;
}

export function readRegister(
  companyId: number,
  journal: JournalView,
  accountId: number,
  filters: RegisterFilters,
  limit: number,
  offset: number,
): Promise<RegisterPage> {
  return readSnapshot(async (client) => {
    const account = await findAccounts(client, companyId, accountId, filters.directOnly ?? false);
    const { ids, totalCount } = await findLines(client, companyId, journal, account.ids, filters, limit, offset);
    const lines = await readLines(client, journal, account.ids, ids);
    const sign = isDebitIncreaseType(account.type) ? 1 : -1;
    let balance = account.cents;
    const transactions = lines.map(({ newer_amount, ...line }) => {
      balance -= toCents(newer_amount)!;
      return { ...line, balance: centsToNumber(sign * balance) };
    });
    const oldest = lines.at(-1);
    const opening = oldest
      ? balance - toCents(oldest.debit_amount)! + toCents(oldest.credit_amount)!
      : await balanceBefore(client, account.ids, filters.dateFrom);
    return {
      transactions: transactions.reverse(),
      opening_balance: centsToNumber(sign * opening),
      totalCount,
    };
  });
}

/** The page of an account's own register on which an entry stands; null when it has no line there. */
export async function findRegisterPage(
  companyId: number,
  journal: JournalView,
  accountId: number,
  transactionId: number,
  limit: number,
): Promise<number | null> {
  const { rows } = await database.query<{ newer: number }>(
    `SELECT (
       SELECT count(*) FROM ${journal.lines} newer
       WHERE account_id = $1 AND (transaction_date, id) > (line.transaction_date, line.id)
     ) AS newer
     FROM ${journal.lines} line
     WHERE transaction_id = $2 AND account_id = $1 AND company_id = $3
     ORDER BY id DESC LIMIT 1`,
    [accountId, transactionId, companyId],
  );
  return rows[0] ? Math.floor(rows[0].newer / limit) + 1 : null;
}

interface RegisterAccounts {
  ids: number[];
  type: string;
  /** Debits less credits of all their lines. */
  cents: number;
}

/** The account and, unless only its own lines are asked for, everything below it. */
async function findAccounts(
  client: Runner,
  companyId: number,
  accountId: number,
  directOnly: boolean,
): Promise<RegisterAccounts> {
  const { rows } = await client.query<{ ids: number[]; type: string | null; total: string }>(
    `WITH RECURSIVE family AS (
       SELECT id, account_type, balance FROM accounts WHERE id = $1 AND company_id = $2
       UNION
       SELECT child.id, child.account_type, child.balance
       FROM accounts child JOIN family ON child.parent_account_id = family.id AND NOT $3
     )
     SELECT array_agg(id) AS ids, max(account_type) FILTER (WHERE id = $1) AS type,
       sum(CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN balance ELSE -balance END) AS total
     FROM family`,
    [accountId, companyId, directOnly],
  );
  const { ids, type, total } = rows[0]!;
  if (type === null) throw notFound('Account not found');
  return { ids, type, cents: toCents(total)! };
}

/** The lines of one page, by id, and how many there are in all. */
async function findLines(
  client: Runner,
  companyId: number,
  journal: JournalView,
  accountIds: number[],
  filters: RegisterFilters,
  limit: number,
  offset: number,
): Promise<{ ids: number[]; totalCount: number }> {
  const values: unknown[] = [];
  const bind = (value: unknown) => `$${values.push(value)}`;
  const conditions = [`line.${isOneOf(accountIds, bind)}`];
  if (filters.dateFrom) conditions.push(`line.transaction_date >= ${bind(filters.dateFrom)}`);
  if (filters.dateTo) conditions.push(`line.transaction_date <= ${bind(filters.dateTo)}`);
  if (filters.hideReconciled) conditions.push('line.is_reconciled < 2');
  const search = filters.search?.trim();
  const select: SelectLines = (condition, joined = '') =>
    `SELECT line.id, line.transaction_date FROM ${journal.lines} line ${joined}
     WHERE ${[...conditions, condition].join(' AND ')}`;
  const found = search
    ? await selectWithText(client, companyId, journal, accountIds, search, bind, select)
    : select('TRUE');
  const page = `ORDER BY transaction_date DESC, id DESC LIMIT ${Number(limit)} OFFSET ${Number(offset)}`;
  if (search) {
    // Enough to keep what a large account holds in memory.
    await client.query("SET LOCAL work_mem = '64MB'");
    // A search reads everything once for both answers.
    const { rows } = await client.query<{ ids: number[]; total_count: number }>(
      `WITH found AS MATERIALIZED (${found})
       SELECT (SELECT count(*) FROM found) AS total_count, ARRAY(SELECT id FROM found ${page}) AS ids`,
      values,
    );
    return { ids: rows[0]!.ids, totalCount: rows[0]!.total_count };
  }
  const { rows } = await client.query<{ id: number }>(`${found} ${page}`, values);
  const count = async () => {
    const counted = await client.query<{ count: number }>(`SELECT count(*) FROM (${found}) line`, values);
    return counted.rows[0]!.count;
  };
  return {
    ids: rows.map((line) => line.id),
    // Lines are marked as reconciled without a change of the journal.
    totalCount: await (filters.hideReconciled ? count() : keptCounts.read(client, companyId, [found, values], count)),
  };
}

/** Selects lines of the register. The condition may be on what is joined to a `line`. */
type SelectLines = (condition: string, joined?: string) => string;

/** A text that more entries hold is no rare one. */
const rareAtMost = 1000;

/** The lines that hold the text themselves, in their entry or in the name of its party. */
async function selectWithText(
  client: Runner,
  companyId: number,
  journal: JournalView,
  accountIds: number[],
  text: string,
  bind: (value: unknown) => string,
  select: SelectLines,
): Promise<string> {
  const [pattern, company] = [textPattern(text, bind), bind(companyId)];
  const condition = `(named.id IS NOT NULL OR line.memo ILIKE ${pattern} OR line.entity_name ILIKE ${pattern})`;
  const entries = `SELECT id FROM ${journal.entries} entry
    WHERE company_id = ${company} AND (${waysToMatch(company, pattern).join(' OR ')})`;
  if (!(await isLarge(client, accountIds)))
    return select(condition, `LEFT JOIN LATERAL (${entries} AND id = line.transaction_id OFFSET 0) named ON TRUE`);
  const rare = await findRareEntries(client, companyId, journal, text);
  if (!rare) return select(condition, `LEFT JOIN (${entries}) named ON named.id = line.transaction_id`);
  const ownText = `SELECT id FROM transaction_entries WHERE ${lineHoldsText(journal, company, pattern)}`;
  return `${select(`line.transaction_id = ANY (${bind(rare)})`)} UNION ${select(`line.id IN (${ownText})`)}`;
}

/** Null when there are many. */
async function findRareEntries(
  client: Runner,
  companyId: number,
  journal: JournalView,
  text: string,
): Promise<number[] | null> {
  const values: unknown[] = [companyId];
  const ways = waysToMatch(
    '$1',
    textPattern(text, (value) => `$${values.push(value)}`),
  );
  const { rows } = await client.query<{ id: number }>(
    `${ways.map((way) => `SELECT id FROM ${journal.entries} entry WHERE company_id = $1 AND ${way}`).join(' UNION ALL ')}
     LIMIT ${rareAtMost + 1}`,
    values,
  );
  return rows.length > rareAtMost ? null : rows.map(({ id }) => id);
}

async function isLarge(client: Runner, accountIds: number[]): Promise<boolean> {
  const { rowCount } = await client.query(
    'SELECT FROM transaction_entries WHERE account_id = ANY ($1) OFFSET 50000 LIMIT 1',
    [accountIds],
  );
  return rowCount > 0;
}

/** The condition for lines of these accounts. Only when there is one does its index give the lines in their order. */
function isOneOf(accountIds: number[], bind: (value: unknown) => string): string {
  return accountIds.length === 1 ? `account_id = ${bind(accountIds[0])}` : `account_id = ANY (${bind(accountIds)})`;
}

/** These lines, newest first, each with the sum of all lines between it and the one before it. */
async function readLines(
  client: Runner,
  journal: JournalView,
  accountIds: number[],
  lineIds: number[],
): Promise<(Omit<RegisterLine, 'balance'> & { newer_amount: string })[]> {
  const values: unknown[] = [lineIds];
  const isOnAccounts = isOneOf(accountIds, (value) => `$${values.push(value)}`);
  const { rows } = await client.query(
    `WITH step AS (
       SELECT *, lag(transaction_date, 1, 'infinity') OVER newest AS newer_date, lag(id, 1, 0) OVER newest AS newer_id
       FROM ${journal.lines} line WHERE id = ANY ($1)
       WINDOW newest AS (ORDER BY transaction_date DESC, id DESC)
     )
     SELECT line.id, line.id AS entry_id, line.transaction_id, line.transaction_date,
       entry.reference_number AS reference, entry.transaction_type, COALESCE(line.entity_name, ${partyNameSql}) AS entity_name,
       entry.description, line.memo, line.debit AS debit_amount, line.credit AS credit_amount, line.is_reconciled,
       entry.is_voided, line.account_id, offset_account.*, newer.newer_amount
     FROM step line
     JOIN ${journal.entries} entry ON entry.id = line.transaction_id
     CROSS JOIN LATERAL (
       SELECT CASE count(*) WHEN 1 THEN min(account.account_name) ELSE 'Multiple' END AS offset_account_name,
         CASE count(*) WHEN 1 THEN min(account.id) END AS offset_account_id
       FROM ${journal.lines} other JOIN accounts account ON account.id = other.account_id
       WHERE other.transaction_id = line.transaction_id AND other.account_id <> line.account_id
     ) offset_account
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(between_them.debit - between_them.credit), 0) AS newer_amount
       FROM transaction_entries between_them
       WHERE between_them.${isOnAccounts}
         AND (between_them.transaction_date, between_them.id) > (line.transaction_date, line.id)
         AND (between_them.transaction_date, between_them.id) <= (line.newer_date, line.newer_id)
     ) newer
     ORDER BY line.transaction_date DESC, line.id DESC`,
    values,
  );
  return rows;
}

async function balanceBefore(client: Runner, accountIds: number[], day: string | undefined): Promise<number> {
  if (!day) return 0;
  const { rows } = await client.query<{ total: string }>(
    `SELECT COALESCE(sum(debit - credit), 0) AS total FROM transaction_entries
     WHERE account_id = ANY ($1) AND transaction_date < $2`,
    [accountIds, day],
  );
  return toCents(rows[0]!.total)!;
}
