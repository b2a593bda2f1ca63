// The three classes in which non-profits show what belongs to them.

export type NetAssetClass =
  'without_donor_restrictions' | 'with_donor_restrictions_temporary' | 'with_donor_restrictions_permanent';

export const netAssetClasses: readonly NetAssetClass[] = [
  'without_donor_restrictions',
  'with_donor_restrictions_temporary',
  'with_donor_restrictions_permanent',
];

/** By the account's classification; without one, by the numbers that restricted accounts usually have. */
export function classifyNetAsset(account: {
  account_subtype: string | null;
  account_number: string | null;
}): NetAssetClass {
  const stated = netAssetClasses.find((each) => account.account_subtype === `net_assets_${each}`);
  if (stated) return stated;
  if (account.account_number === '3100') return 'with_donor_restrictions_temporary';
  if (account.account_number === '3200') return 'with_donor_restrictions_permanent';
  return 'without_donor_restrictions';
}

export type RestrictionType = 'purpose' | 'time' | 'permanent';

export const restrictionTypes: readonly RestrictionType[] = ['purpose', 'time', 'permanent'];

export const classOfRestriction = (type: RestrictionType): NetAssetClass =>
  type === 'permanent' ? 'with_donor_restrictions_permanent' : 'with_donor_restrictions_temporary';
