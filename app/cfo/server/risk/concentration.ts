// How much of the revenue hangs on few customers.
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { type Concentration, type Party, thresholds } from '../../common/risk/risk.ts';
import type { Period } from '../account-figures.ts';
import { memberLinesSql } from '../profitability/line-members.ts';

/** Half a cent. */
const negligible = 0.5;
/**
 * Customers shown by name; the rest are added up in `other_customers`.
 */
const listed = 10;

/**
 * Ranks customers by revenue and measures each against the whole, including revenue that belongs
 * to no known customer. Such revenue lowers the shares but isn't ranked.
 */
export async function readConcentration(client: Runner, companyId: number, year: Period): Promise<Concentration> {
  // The left join keeps lines whose member is no customer of this company; they gather in one row
  // with a null id.
  const { rows } = await client.query<Party & { cents: number }>(
    `SELECT customer.id, COALESCE(NULLIF(customer_name, ''), NULLIF(company_name, ''), 'Customer #' || customer.id) AS name,
       (sum(amount) * 100)::float8 AS cents
     FROM (${memberLinesSql('customer')}) line LEFT JOIN customers customer ON customer.id = member AND company_id = $1
     GROUP BY customer.id ORDER BY cents DESC, customer.id`,
    [companyId, ['Income'], year.from, year.to],
  );
  const unlinked = sumOf(rows.filter(({ id }) => id === null));
  const total = sumOf(rows);
  // Customers whose revenue nets to nothing or below are left out of the ranking and the count,
  // though `total` still includes them.
  const customers = rows.filter(({ id, cents }) => id !== null && cents > negligible);
  const part = (cents: number) => ({ amount: centsToNumber(cents), share: shareOf(cents, total) });
  const top = (count: number) => part(sumOf(customers.slice(0, count)));
  const [first] = customers;
  // Measured among the ranked customers alone, so unlinked revenue doesn't dilute it. Two
  // customers with 60 and 40 give 3,600 + 1,600 = 5,200.
  const hhi = indexOf(customers.map(({ cents }) => cents));
  const others = customers.slice(listed);
  return {
    total_revenue: centsToNumber(total),
    linked_revenue: centsToNumber(total - unlinked),
    unlinked_revenue: centsToNumber(unlinked),
    customer_count: customers.length,
    top1: { ...top(1), customer: first ? { id: first.id, name: first.name } : null },
    ...{ top5: top(5), top10: top(10) },
    hhi: hhi && Math.round(hhi),
    hhi_band: hhi === null ? null : bandOf(hhi),
    customers: customers.slice(0, listed).map(({ id, name, cents }) => {
      return { id, name, revenue: centsToNumber(cents), share: shareOf(cents, total) };
    }),
    other_customers: {
      count: others.length,
      revenue: centsToNumber(sumOf(others)),
      share: shareOf(sumOf(others), total),
    },
  };
}

/**
 * Rounds each row to whole cents first, so that fractions from the float conversion don't add up.
 */
const sumOf = (rows: readonly { cents: number }[]) => rows.reduce((sum, { cents }) => sum + Math.round(cents), 0);

/** Percent with one decimal. */
export function shareOf(part: number, whole: number): number | null {
  // One third gives 333 after rounding and so 33.3. Adding 0 turns a -0, as from a tiny negative
  // part, into a plain 0. Without a positive whole there is no share, hence null.
  return whole > negligible ? Math.round((part / whole) * 1000) / 10 + 0 : null;
}

/** The sum of the squared shares: 10,000 for a single customer. */
function indexOf(amounts: readonly number[]): number | null {
  const total = amounts.reduce((sum, cents) => sum + cents, 0);
  return total > negligible ? amounts.reduce((sum, cents) => sum + ((cents / total) * 100) ** 2, 0) : null;
}

/**
 * A value exactly on either threshold is moderate.
 */
function bandOf(hhi: number): Concentration['hhi_band'] {
  if (hhi > thresholds.hhiHigh) return 'high';
  return hhi >= thresholds.hhiModerate ? 'moderate' : 'low';
}
