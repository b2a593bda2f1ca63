// A page of everything that has changed what a customer owes or a vendor is owed. Sales and purchases say what that is; how it
// is filtered, put in order and added up stands here.
import type { Pagination } from '../../frame/common/pagination.ts';
import { readSnapshot } from '../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../frame/server/paging.ts';
import type { HistoryEntry, HistorySort } from '../common/party-account.ts';
import type { PartyKind } from '../common/party-kinds.ts';
import { findParty } from './parties.ts';

type Query = Record<string, string | undefined>;

export interface HistorySources {
  kind: PartyKind;
  /**
   * Selects over the company $1 and the party $2, with the columns type, record_id, date, created_at, reference, memo, status,
   * transaction_type, amount, balance and affects_balance.
   */
  entries: string;
  /** What a row of `entries` still comes to, where that has to be looked up: `balance`, and what else belongs to it. */
  balance?: string;
  typesByTab: Record<string, HistoryEntry['type'][]>;
  /** The parameter that leaves out what changes nothing of the balance. */
  owedOnly: string;
}

const ordersBy = (balance: string): Record<HistorySort, string> => ({
  date_desc: 'position DESC',
  date_asc: 'position',
  amount_desc: 'abs(amount) DESC, position DESC',
  amount_asc: 'abs(amount), position DESC',
  balance_desc: `abs(${balance}) DESC, position DESC`,
  balance_asc: `abs(${balance}), position DESC`,
});

/** The running balance runs over all entries from the oldest, whatever is left out. */
export function readPartyHistory(
  sources: HistorySources,
  companyId: number,
  partyId: number,
  query: Query,
  paging: Paging,
): Promise<{ entries: HistoryEntry[]; pagination: Pagination }> {
  const { kind, balance = 'balance', typesByTab, owedOnly } = sources;
  const orders = ordersBy(balance);
  const order = orders[query.sort as HistorySort] ?? orders.date_desc;
  return readSnapshot(async (client) => {
    await findParty(client, kind, companyId, partyId);
    const { rows } = await client.query<HistoryEntry & { total_count: number }>(
      `SELECT type, record_id, date, reference, memo, status, transaction_type AS "transactionType", amount, ${balance} AS balance,
         affects_balance AS "affectsBalance", running_balance AS "runningBalance", count(*) OVER ()::integer AS total_count
       FROM (
         SELECT *, row_number() OVER history AS position,
           sum(CASE WHEN affects_balance THEN amount ELSE 0 END) OVER history AS running_balance
         FROM (${sources.entries}) entry
         WINDOW history AS (ORDER BY date, created_at, type COLLATE "C", record_id ROWS UNBOUNDED PRECEDING)
       ) entry
       WHERE ($3::text[] IS NULL OR type = ANY ($3)) AND ($4::date IS NULL OR date >= $4) AND ($5::date IS NULL OR date <= $5)
         AND (affects_balance OR NOT $6)
       ORDER BY ${order} LIMIT $7 OFFSET $8`,
      [
        companyId,
        partyId,
        typesByTab[query.tab ?? ''] ?? null,
        query.from_date || null,
        query.to_date || null,
        query[owedOnly] === 'true',
        paging.pageSize,
        (paging.page - 1) * paging.pageSize,
      ],
    );
    const pagination = paginationOf(paging, rows[0]?.total_count ?? 0);
    return { entries: rows.map(({ total_count: _, ...entry }) => entry), pagination };
  });
}
