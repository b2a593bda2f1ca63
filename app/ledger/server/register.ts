// The register of an account: its lines with the balance after each of them, page by page from the newest. Balances
// are those of all lines, whatever a filter hides. They are counted back from the account's cached balance, so the
// first page costs the same in every account.
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import { type Runner, readSnapshot } from '../../frame/server/database.ts';
import { notFound } from '../../frame/server/refusal.ts';
import { DEBIT_INCREASE_TYPES_SQL, isDebitIncreaseType } from '../common/account-types.ts';
import { partyNameSql } from './journal-read.ts';
import { containing, entryMatchesSql } from './journal-search.ts';

export interface RegisterFilters {
  dateFrom?: string;
  dateTo?: string;
  search?: string;
  hideReconciled?: boolean;
  /** Leaves out the lines of the accounts below this one. */
  directOnly?: boolean;
}

export interface RegisterLine {
  id: number;
  entry_id: number;
  transaction_id: number;
  transaction_date: string;
  reference: string | null;
  transaction_type: string | null;
  entity_name: string | null;
  description: string | null;
  memo: string | null;
  debit_amount: string;
  credit_amount: string;
  is_reconciled: number;
  is_voided: boolean;
  account_id: number;
  /** The account of the only other line; "Multiple" and no id when there are several. */
  offset_account_name: string;
  offset_account_id: number | null;
  balance: number;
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
  accountId: number,
  filters: RegisterFilters,
  limit: number,
  offset: number,
): Promise<RegisterPage> {
  return readSnapshot(async (client) => {
    const account = await findAccounts(client, companyId, accountId, filters.directOnly ?? false);
    const selection = selectLines(companyId, account.ids, filters);
    const lines = await readLines(client, selection, limit, offset);
    const { rows: counted } = await client.query<{ count: number }>(
      `SELECT count(*) FROM ${selection.source}`,
      selection.values,
    );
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
      totalCount: counted[0]!.count,
    };
  });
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

/** The lines that the filters leave, as what follows FROM, with the values of its parameters. */
interface Selection {
  source: string;
  values: unknown[];
}

function selectLines(companyId: number, accountIds: number[], filters: RegisterFilters): Selection {
  const values: unknown[] = [accountIds];
  const bind = (value: unknown) => `$${values.push(value)}`;
  const conditions = ['line.account_id = ANY ($1)'];
  if (filters.dateFrom) conditions.push(`line.transaction_date >= ${bind(filters.dateFrom)}`);
  if (filters.dateTo) conditions.push(`line.transaction_date <= ${bind(filters.dateTo)}`);
  if (filters.hideReconciled) conditions.push('line.is_reconciled < 2');
  const search = filters.search?.trim();
  if (!search) return { source: `transaction_entries line WHERE ${conditions.join(' AND ')}`, values };
  const pattern = bind(containing(search));
  conditions.push(
    `(line.memo ILIKE ${pattern} OR line.entity_name ILIKE ${pattern} OR ${entryMatchesSql(bind(companyId), pattern)})`,
  );
  const joined = 'transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id';
  return { source: `${joined} WHERE ${conditions.join(' AND ')}`, values };
}

/** A page of lines, newest first, each with the sum of the lines between it and the one before it in the page. */
async function readLines(
  client: Runner,
  { source, values }: Selection,
  limit: number,
  offset: number,
): Promise<(Omit<RegisterLine, 'balance'> & { newer_amount: string })[]> {
  const { rows } = await client.query(
    `WITH page AS MATERIALIZED (
       SELECT line.* FROM ${source}
       ORDER BY line.transaction_date DESC, line.id DESC LIMIT ${Number(limit)} OFFSET ${Number(offset)}
     ), step AS (
       SELECT page.*, lag(transaction_date, 1, 'infinity') OVER newest AS newer_date, lag(id, 1, 0) OVER newest AS newer_id
       FROM page WINDOW newest AS (ORDER BY transaction_date DESC, id DESC)
     )
     SELECT line.id, line.id AS entry_id, line.transaction_id, line.transaction_date,
       entry.reference_number AS reference, entry.transaction_type, COALESCE(line.entity_name, ${partyNameSql}) AS entity_name,
       entry.description, line.memo, line.debit AS debit_amount, line.credit AS credit_amount, line.is_reconciled,
       entry.is_voided, line.account_id, offset_account.*, newer.newer_amount
     FROM step line
     JOIN transactions entry ON entry.id = line.transaction_id
     CROSS JOIN LATERAL (
       SELECT CASE count(*) WHEN 1 THEN min(account.account_name) ELSE 'Multiple' END AS offset_account_name,
         CASE count(*) WHEN 1 THEN min(account.id) END AS offset_account_id
       FROM transaction_entries other JOIN accounts account ON account.id = other.account_id
       WHERE other.transaction_id = line.transaction_id AND other.account_id <> line.account_id
     ) offset_account
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(between_them.debit - between_them.credit), 0) AS newer_amount
       FROM transaction_entries between_them
       WHERE between_them.account_id = ANY ($1)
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
