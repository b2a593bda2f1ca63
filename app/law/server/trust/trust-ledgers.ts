// The clients' ledgers as they are read: who holds what, one client's movements, and those of everybody over a period.

import { readDate } from '../../../frame/common/body-columns.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query, readSnapshot } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ClientLedger, ClientLedgers, LedgerEntry, TrustBalance, TrustEntry } from '../../common/trust.ts';
import { trustBookBalanceAsOf } from './three-way.ts';

/**
 * Filters come as text or not at all, so each reader below has to parse and check them itself.
 */
type Filters = Record<string, string | undefined>;

/**
 * An entry of another company is answered as not found, just like an id that does not exist.
 */
export async function readTrustEntry(companyId: number, id: number): Promise<TrustEntry> {
  const { rows } = await query<TrustEntry>('SELECT * FROM trust_ledger_entries WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound('Trust entry not found');
  return rows[0];
}

/** Null without a filter, and nobody's id for what names nobody. */
const idFilter = (value: string | undefined) => (value ? (readId(value) ?? 0) : null);

/**
 * One row for each holding in the view, with money that belongs to no matter listed before the
 * client's matters. The casts to integer tell PostgreSQL the type of parameters that may be null.
 */
export async function readTrustBalances(companyId: number, filters: Filters): Promise<TrustBalance[]> {
  const { rows } = await query<TrustBalance>(
    `SELECT held.*, customer_name, matter_number, matter_name, account_name AS trust_account_name
     FROM v_trust_client_balances held
       JOIN customers customer ON customer.id = held.customer_id
       JOIN accounts account ON account.id = held.trust_account_id
       LEFT JOIN matters matter ON matter.id = held.matter_id
     WHERE held.company_id = $1 AND ($2::integer IS NULL OR held.trust_account_id = $2)
       AND ($3::integer IS NULL OR held.customer_id = $3)
     ORDER BY customer_name, matter_number NULLS FIRST`,
    [companyId, idFilter(filters.trust_account_id), idFilter(filters.customer_id)],
  );
  return rows;
}

export async function readSubledger(companyId: number, filters: Filters): Promise<LedgerEntry[]> {
  // The running balance is kept per account and client, and the id settles the order within a day,
  // matching the order of the list. It adds up the entries that the filters let through. The LEFT
  // JOINs keep entries without a matter, invoice or user.
  const { rows } = await query<LedgerEntry>(
    `SELECT entry.*, customer_name, matter_number, matter_name, invoice_number, author.username AS created_by_name,
       voider.username AS voided_by_name,
       sum(signed_amount) OVER (
         PARTITION BY entry.trust_account_id, entry.customer_id ORDER BY entry_date, entry.id
       ) AS running_balance
     FROM trust_ledger_entries entry
       JOIN customers customer ON customer.id = entry.customer_id
       LEFT JOIN matters matter ON matter.id = entry.matter_id
       LEFT JOIN invoices invoice ON invoice.id = related_invoice_id
       LEFT JOIN users author ON author.id = entry.created_by
       LEFT JOIN users voider ON voider.id = voided_by
     WHERE entry.company_id = $1 AND ($2::integer IS NULL OR entry.trust_account_id = $2)
       AND ($3::integer IS NULL OR entry.customer_id = $3) AND ($4::integer IS NULL OR entry.matter_id = $4)
       AND entry_date BETWEEN $5 AND $6 AND ($7 OR NOT voided)
     ORDER BY entry_date, entry.id`,
    [
      companyId,
      idFilter(filters.trust_account_id),
      idFilter(filters.customer_id),
      idFilter(filters.matter_id),
      ...readPeriod(filters),
      filters.include_voided === 'true',
    ],
  );
  return rows;
}

/**
 * Stand in for a missing start or end, so that the queries can compare with both bounds every
 * time.
 */
const [firstDay, lastDay] = ['0001-01-01', '9999-12-31'];

function readPeriod({ from, to }: Filters): [from: string, to: string] {
  const [first, last] = [readDate(from), readDate(to)];
  // A bound that is given but unreadable is refused. Falling back to the open bound would show far
  // more than was asked for.
  if ((from && !first) || (to && !last)) throw badRequest('from and to must be days such as 2027-03-31');
  return [first ?? firstDay, last ?? lastDay];
}

/**
 * Everybody who had money in the account when the period began or moved some in it, and whether all of it is what the books
 * say. Voided entries are left out: the entries that took them back are on the same days.
 */
export async function readClientLedgers(companyId: number, filters: Filters): Promise<ClientLedgers> {
  const accountId = readId(filters.trust_account_id);
  if (accountId === null) throw badRequest('trust_account_id is required');
  // A missing or empty end means today. Without a start the period reaches back to the first day,
  // so every opening balance is 0.
  const [from, to] = readPeriod({ from: filters.from, to: filters.to || todayLocal() });
  // All three queries must see the same state of the database. A posting that arrived between them
  // would otherwise make sound books seem not to reconcile.
  return readSnapshot(async (client) => {
    // A client with 100 before the period and 50 in it opens at 100 and closes at 150. One with
    // 100 and no movement is listed because the sum is not zero, while one who was back at zero
    // before the period is left out.
    const { rows: clients } = await client.query<Omit<ClientLedger, 'entries'> & { customer_id: number }>(
      `SELECT customer_id, customer_name, COALESCE(sum(signed_amount) FILTER (WHERE entry_date < $3), 0)::float8 AS opening_balance,
         sum(signed_amount)::float8 AS closing_balance
       FROM trust_ledger_entries JOIN customers customer ON customer.id = customer_id
       WHERE trust_account_id = $1 AND trust_ledger_entries.company_id = $2 AND entry_date <= $4 AND NOT voided
       GROUP BY customer_id, customer_name
       HAVING bool_or(entry_date >= $3) OR sum(signed_amount) <> 0
       ORDER BY customer_name, customer_id`,
      [accountId, companyId, from, to],
    );
    // The window runs over everything up to the end, and only the outer query cuts off what lies
    // before the period. After an opening balance of 100, a first deposit of 50 therefore shows
    // 150; with the start date in the inner query it would show 50.
    const { rows: entries } = await client.query<ClientLedger['entries'][number] & { customer_id: number }>(
      `SELECT * FROM (
         SELECT entry.customer_id, entry.id, entry_date, entry_type, matter_number, payee, entry.memo, invoice_number,
           signed_amount::float8 AS signed_amount,
           (sum(signed_amount) OVER (PARTITION BY entry.customer_id ORDER BY entry_date, entry.id))::float8 AS running_balance
         FROM trust_ledger_entries entry
           LEFT JOIN matters matter ON matter.id = matter_id
           LEFT JOIN invoices invoice ON invoice.id = related_invoice_id
         WHERE trust_account_id = $1 AND entry.company_id = $2 AND entry_date <= $4 AND NOT voided
       ) ledger WHERE entry_date >= $3 ORDER BY entry_date, id`,
      [accountId, companyId, from, to],
    );
    // Grouping keeps the order of the rows, so each client's entries stay sorted by day and id.
    const byClient = Map.groupBy(entries, (entry) => entry.customer_id);
    // Added in whole cents, so that the comparison with the books below is exact and not disturbed
    // by float remainders.
    const total = clients.reduce((sum, { closing_balance }) => sum + Math.round(closing_balance * 100), 0);
    // Read through the snapshot's client and for the last day of the period, the same day on which
    // the closing balances end.
    const book_balance = await trustBookBalanceAsOf(companyId, accountId, to, client);
    // Clients who only held money have no group in the map and get an empty list.
    return {
      clients: clients.map((each) => ({ ...each, entries: byClient.get(each.customer_id) ?? [] })),
      total_closing_balance: total / 100,
      book_balance,
      reconciles: total === Math.round(book_balance * 100),
    };
  });
}
