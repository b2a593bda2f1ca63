// What belongs to a non-profit at the end of a day, by what donors allow. Income that no closing has carried over yet counts where
// it is going to.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { incomeStatementTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import { classOfRestriction, type NetAssetClass, type RestrictionType } from '../../common/net-assets.ts';
import { netAssetClassSql } from '../restrictions/net-asset-accounts.ts';
import { restrictedEntriesSql } from '../restrictions/restriction-balances.ts';

export interface RestrictedShare {
  id: number;
  name: string;
  netAssetClass: NetAssetClass;
  cents: number;
}

export interface NetAssetsOnDay {
  /** Whole cents. */
  totals: Record<NetAssetClass, number>;
  shares: RestrictedShare[];
}

export async function readNetAssets(client: Runner, companyId: number, day: string): Promise<NetAssetsOnDay> {
  const held = await readHeld(client, companyId, day);
  const restricted = await readRestricted(client, companyId, day);
  const totals: Record<NetAssetClass, number> = {
    without_donor_restrictions: 0,
    with_donor_restrictions_temporary: 0,
    with_donor_restrictions_permanent: 0,
  };
  for (const { net_asset_class, amount } of held) totals[net_asset_class] += toCents(amount)!;
  const shares = new Map<string, RestrictedShare>();
  for (const { id, name, restriction_type, equity_class, amount } of restricted) {
    const cents = toCents(amount)!;
    const netAssetClass = equity_class ?? classOfRestriction(restriction_type);
    // Income that isn't closed yet stands among all income, which would go to the net assets that are free.
    if (equity_class === null) {
      totals[netAssetClass] += cents;
      totals.without_donor_restrictions -= cents;
    }
    const key = `${netAssetClass} ${id}`;
    const share = shares.get(key) ?? { id, name, netAssetClass, cents: 0 };
    share.cents += cents;
    shares.set(key, share);
  }
  return { totals, shares: [...shares.values()].filter((share) => share.cents !== 0) };
}

/** Credits less debits of equity by its class, and of all income and expenses among what is free. */
async function readHeld(
  client: Runner,
  companyId: number,
  day: string,
): Promise<{ net_asset_class: NetAssetClass; amount: string }[]> {
  const { rows } = await client.query<{ net_asset_class: NetAssetClass; amount: string }>(
    `SELECT net_asset_class, sum(amount) AS amount
     FROM (
       SELECT id, CASE WHEN account_type = 'Equity' THEN ${netAssetClassSql} ELSE 'without_donor_restrictions' END
         AS net_asset_class
       FROM accounts WHERE company_id = $1 AND (account_type = 'Equity' OR account_type = ANY ($3))
     ) account
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(credit) - sum(debit), 0) AS amount FROM transaction_entries
       WHERE account_id = account.id AND transaction_date <= $2
     ) line
     GROUP BY net_asset_class`,
    [companyId, day, incomeStatementTypes],
  );
  return rows;
}

interface RestrictedSum {
  id: number;
  name: string;
  restriction_type: RestrictionType;
  /** Null for income. */
  equity_class: NetAssetClass | null;
  amount: string;
}

/** What each restriction holds on income and on restricted equity. */
async function readRestricted(client: Runner, companyId: number, day: string): Promise<RestrictedSum[]> {
  const { rows } = await client.query<RestrictedSum>(
    `WITH restricted AS MATERIALIZED (${restrictedEntriesSql}), counted AS MATERIALIZED (
       SELECT id, CASE WHEN account_type = 'Equity' THEN ${netAssetClassSql} END AS equity_class
       FROM accounts WHERE company_id = $1 AND (account_type = ANY ($3) OR account_type = 'Equity')
     )
     SELECT restriction.id, name, restriction_type, equity_class, sum(credit - debit) AS amount
     FROM restricted
     JOIN donor_restrictions restriction ON restriction.id = restriction_id
     JOIN transaction_entries line ON line.transaction_id = entry_id
     JOIN counted ON counted.id = account_id
     WHERE line.transaction_date <= $2 AND equity_class IS DISTINCT FROM 'without_donor_restrictions'
     GROUP BY restriction.id, equity_class HAVING sum(credit - debit) <> 0
     ORDER BY name, restriction.id`,
    [companyId, day, incomeTypes],
  );
  return rows;
}
