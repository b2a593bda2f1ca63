// On whom the company relies for what it buys.
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import { type Party, thresholds, type VendorReliance } from '../../common/risk/risk.ts';
import type { Period } from '../account-figures.ts';
import { TYPES } from '../kpis/kpi-definitions.ts';
import { memberLinesSql } from '../profitability/line-members.ts';
import { shareOf } from './concentration.ts';

const listedVendors = 10;
const listedCategories = 20;
/** Goods are bought when they come in, not when they are sold. */
const boughtTypes = [...expenseTypes, ...TYPES.inventory, ...TYPES.fixedAsset];

/**
 * One vendor's net purchases on one account, so a vendor has as many rows as accounts it was
 * booked to. The cents come as floating point and may carry a tiny fraction.
 */
interface SpendRow extends Party {
  account: string;
  account_type: string;
  cents: number;
}

export async function readVendorReliance(client: Runner, companyId: number, year: Period): Promise<VendorReliance> {
  // Amounts are negated so that purchases come out positive and credits lower them. Only $1 is
  // visible here; the other three parameters are used inside the SQL for the lines. Lines without
  // a vendor are dropped. Within an account the largest vendor comes first, which the search for
  // single vendors depends on.
  const { rows } = await client.query<SpendRow>(
    `SELECT vendor.id, COALESCE(NULLIF(vendor_name, ''), NULLIF(company_name, ''), 'Vendor #' || vendor.id) AS name,
       concat_ws(' · ', account_number, account_name) AS account, account_type, cents
     FROM (
       SELECT member, account_id, (-sum(amount) * 100)::float8 AS cents FROM (${memberLinesSql('vendor')}) line
       WHERE member IS NOT NULL GROUP BY member, account_id
     ) spend
     JOIN vendors vendor ON vendor.id = member AND vendor.company_id = $1
     JOIN accounts account ON account.id = account_id
     ORDER BY account.id, cents DESC, vendor.id`,
    [companyId, boughtTypes, year.from, year.to],
  );
  // A vendor's accounts are added up before the filter, so a credit on one is set against
  // purchases on another. Vendors with nothing left, or less, count neither in the total nor in
  // the number of vendors. The id settles ties.
  const vendors = [...Map.groupBy(rows, ({ id }) => id).values()]
    .map((ofVendor) => ({ id: ofVendor[0]!.id, name: ofVendor[0]!.name, cents: sumOf(ofVendor) }))
    .filter(({ cents }) => cents > 0)
    .sort((one, other) => other.cents - one.cents || one.id - other.id);
  const total = sumOf(vendors);
  const [first] = vendors;
  const top = (count: number) => sumOf(vendors.slice(0, count));
  return {
    total_spend: centsToNumber(total),
    vendor_count: vendors.length,
    vendors: vendors.slice(0, listedVendors).map(({ id, name, cents }) => {
      return { id, name, spend: centsToNumber(cents), share: shareOf(cents, total) };
    }),
    top1: {
      amount: centsToNumber(top(1)),
      share: shareOf(top(1), total),
      vendor: first ? { id: first.id, name: first.name } : null,
    },
    top5: { share: shareOf(top(5), total) },
    single_vendor_categories: singleVendorCategories(rows.filter((row) => expenseTypes.includes(row.account_type))),
  };
}

/**
 * Each amount is rounded to whole cents before it is added, so fractions cannot pile up in a sum.
 */
const sumOf = (rows: readonly { cents: number }[]) => rows.reduce((sum, { cents }) => sum + Math.round(cents), 0);

function singleVendorCategories(rows: readonly SpendRow[]): VendorReliance['single_vendor_categories'] {
  return [...Map.groupBy(rows, ({ account }) => account)]
    .flatMap(([account, ofAccount]) => {
      const spend = sumOf(ofAccount);
      // The first row is the largest, because the query sorted by cents within each account and
      // both filtering and grouping keep that order.
      const { id, name, cents } = ofAccount[0]!;
      const vendor_share = shareOf(cents, spend);
      // An account without a meaningful share is passed over, and so is one whose largest vendor
      // stays below the threshold. With 900 of 1000 spent at one vendor the share is 90, and that
      // is what gets compared.
      if (vendor_share === null || vendor_share < thresholds.singleVendorPct) return [];
      return [{ account, vendor: { id, name }, vendor_share, spend: centsToNumber(spend) }];
    })
    .sort((one, other) => other.spend - one.spend)
    .slice(0, listedCategories);
}
