// Where the result of a year belongs that nobody has reserved: closings carry it there, balance sheets show it there before,
// and money that donors release joins it.

export interface EquityAccount {
  id: number;
  accountName: string;
  accountType: string;
  subtype: string | null;
  /** Set where the program posts to the account for a purpose of its own. */
  systemType: string | null;
}

/**
 * Of non-profits, of governments that charge for their services, of those that don't, of everybody else, and of funds that hold
 * money for others, where nothing is free.
 */
const subtypes = [
  'net_assets_without_donor_restrictions',
  'net_position_unrestricted',
  'fund_balance_unassigned',
  'retained_earnings',
  'net_position_restricted',
];

export function findResultAccount<Account extends EquityAccount>(accounts: readonly Account[]): Account | undefined {
  const equity = accounts
    .filter(({ accountType, systemType }) => accountType === 'Equity' && !systemType)
    .sort((a, b) => a.id - b.id);
  for (const subtype of subtypes) {
    const account = equity.find((each) => each.subtype === subtype);
    if (account) return account;
  }
  return equity.find((account) => account.accountName.toLowerCase() === 'retained earnings');
}
