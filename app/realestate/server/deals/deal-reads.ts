// Deals as lists and reports show them, with the names of all who take part and what the client has in escrow.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { sumCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { containing, readChoices } from '../../../frame/server/filters.ts';
import { readDay, readReference } from '../../../frame/server/routes.ts';
import { computeDealSplit, type ListedDeal, type Pipeline } from '../../common/deals.ts';
import { openCommissionSql } from './deals.ts';

/**
 * Filters arrive as plain text or not at all, so the functions below turn each one into a typed
 * value before it reaches SQL.
 */
type Filters = Record<string, string | undefined>;

/** `condition` is constant SQL; its parameters begin with $2. */
async function readDeals(companyId: number, condition: string, values: readonly unknown[], order: string) {
  // The left joins keep deals that have no customer, agent or referrer, with null for those names.
  // `openCommissionSql` refers to the table by the alias `deal`, so that alias must stay.
  const { rows } = await query<Omit<ListedDeal, 'split'>>(
    `SELECT deal.*, customer_name, rep.name AS agent_name, rep.initials AS agent_initials,
       referrer.vendor_name AS referral_vendor_name, (
         SELECT COALESCE(sum(signed_amount), 0)::float8 FROM trust_ledger_entries WHERE customer_id = deal.customer_id
       ) AS escrow_balance, ${openCommissionSql}::float8 AS commission_open
     FROM re_deals deal LEFT JOIN customers customer ON customer.id = deal.customer_id
       LEFT JOIN sales_reps rep ON rep.id = sales_rep_id LEFT JOIN vendors referrer ON referrer.id = referral_vendor_id
     WHERE deal.company_id = $1 AND ${condition} ORDER BY ${order}`,
    [companyId, ...values],
  );
  // The split is worked out here and not in SQL, so lists agree with `createDeal` and
  // `changeDeal`, which use the same function.
  return rows.map((deal): ListedDeal => ({ ...deal, split: computeDealSplit(deal) }));
}

export function listDeals(companyId: number, { status, sales_rep_id, q }: Filters): Promise<ListedDeal[]> {
  // A null parameter switches its condition off, so a list without filters shows the deals of
  // every status and agent. The pattern in $4 may match either the address or the deal number.
  return readDeals(
    companyId,
    `($2::text[] IS NULL OR deal.status = ANY ($2)) AND ($3::integer IS NULL OR sales_rep_id = $3)
       AND ($4::text IS NULL OR property_address ILIKE $4 OR deal_number ILIKE $4)`,
    [readChoices(status), readReference(sales_rep_id), containing(q)],
    'COALESCE(expected_closing_date, contract_date) DESC NULLS LAST, deal.id DESC',
  );
}

/**
 * The period limits only the closed deals, by their closing date and with both end days included.
 * Pending deals are all listed, whatever `from` and `to` say.
 */
export async function readPipeline(companyId: number, filters: Filters): Promise<Pipeline> {
  const today = todayLocal();
  // Without a start day the period begins on January 1 of the current year: on 2025-03-14 it runs
  // from 2025-01-01 to 2025-03-14.
  const from = readDay(filters.from) ?? `${today.slice(0, 4)}-01-01`;
  const to = readDay(filters.to) ?? today;
  const [pending, closed] = await Promise.all([
    readDeals(companyId, "deal.status = 'pending'", [], 'expected_closing_date NULLS LAST, deal.id'),
    readDeals(
      companyId,
      "deal.status = 'closed' AND closed_date BETWEEN $2 AND $3",
      [from, to],
      'closed_date DESC, deal.id DESC',
    ),
  ]);
  // Adds in whole cents and divides once at the end, so rounding errors of fractions don't pile
  // up: 0.10 and 0.20 become 10 + 20 = 30 cents, which gives 0.3.
  const sum = (deals: readonly ListedDeal[], figure: (deal: ListedDeal) => string | number | null) =>
    sumCents(deals.map(figure)) / 100;
  return {
    ...{ from, to, pending, closed },
    totals: {
      pending_volume: sum(pending, (deal) => deal.sale_price),
      pending_gross_commission: sum(pending, (deal) => deal.split.gross),
      closed_volume: sum(closed, (deal) => deal.sale_price),
      closed_gross_commission: sum(closed, (deal) => deal.split.gross),
      closed_brokerage_net: sum(closed, (deal) => deal.split.brokerageNet),
    },
  };
}
