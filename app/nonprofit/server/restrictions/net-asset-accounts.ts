// The accounts of equity that hold what donors have restricted.
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { type NetAssetClass, netAssetClasses } from '../../common/net-assets.ts';

const stated = netAssetClasses.map((each) => `'net_assets_${each}'`).join(', ');

/** The class of a row of `accounts` of the type Equity: the same as `classifyNetAsset`, in SQL. */
export const netAssetClassSql = `(CASE
  WHEN account_subtype IN (${stated}) THEN replace(account_subtype, 'net_assets_', '')
  WHEN account_number = '3100' THEN 'with_donor_restrictions_temporary'
  WHEN account_number = '3200' THEN 'with_donor_restrictions_permanent'
  ELSE 'without_donor_restrictions' END)`;

type RestrictedClass = Exclude<NetAssetClass, 'without_donor_restrictions'>;

const usual: Record<RestrictedClass, { name: string; number: number }> = {
  with_donor_restrictions_temporary: { name: 'Net Assets With Donor Restrictions', number: 3100 },
  with_donor_restrictions_permanent: { name: 'Net Assets With Permanent Donor Restrictions', number: 3200 },
};

/**
 * The account for one class. It comes with the first restriction of the class, so that the closing of a year, which holds all
 * accounts, finds it there.
 */
export async function restrictedAccount(
  client: Transaction,
  companyId: number,
  netAssetClass: NetAssetClass,
): Promise<number> {
  const { name, number } = usual[netAssetClass as RestrictedClass];
  const subtype = `net_assets_${netAssetClass}`;
  const id = await findOrCreateAccount(client, companyId, {
    name,
    type: 'Equity',
    subtype,
    number,
    // Many charts number something else so: only a name that says it tells.
    servesToo: `account_type = 'Equity' AND (account_subtype = '${subtype}'
      OR ${netAssetClassSql} = '${netAssetClass}' AND account_name ~* 'restrict')`,
    preference: `account_subtype IS NOT DISTINCT FROM '${subtype}' DESC`,
  });
  // An account of that name without a classification would count among the net assets that are free.
  await client.query(
    `UPDATE accounts SET account_subtype = $2, updated_at = now()
     WHERE id = $1 AND account_type = 'Equity' AND ${netAssetClassSql} <> $3`,
    [id, subtype, netAssetClass],
  );
  return id;
}
