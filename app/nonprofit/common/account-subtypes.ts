// How equity is classified under each reporting standard, in the order in which screens offer it.

interface Subtype {
  /** As it is stored in `account_subtype`. */
  value: string;
  /**
   * What people read. It can be reworded freely, whereas another `value` would no longer match the
   * accounts already stored with it.
   */
  label: string;
}

/**
 * Looked up by standard and then by account type, so ['ifrs']['Equity'] gives three choices. Both
 * keys are plain strings: the compiler accepts an unknown standard or a type other than Equity,
 * and the lookup then yields undefined, so callers need a fallback. Some values belong to several
 * standards and others to one: `retained_earnings` is known to gaap and ifrs but not to fasb_958,
 * so a stored subtype may not be among the choices of another standard.
 */
export const ACCOUNT_SUBTYPES_BY_STANDARD: Readonly<Record<string, Readonly<Record<string, readonly Subtype[]>>>> = {
  gaap: {
    Equity: [
      { value: 'retained_earnings', label: 'Retained Earnings' },
      { value: 'owners_equity', label: "Owner's Equity" },
      { value: 'common_stock', label: 'Common Stock' },
      { value: 'additional_paid_in_capital', label: 'Additional Paid-in Capital' },
    ],
  },
  ifrs: {
    Equity: [
      { value: 'retained_earnings', label: 'Retained Earnings' },
      { value: 'owners_equity', label: "Owner's Equity" },
      { value: 'share_capital', label: 'Share Capital' },
    ],
  },
  fasb_958: {
    Equity: [
      { value: 'net_assets_without_donor_restrictions', label: 'Net Assets Without Donor Restrictions' },
      {
        value: 'net_assets_with_donor_restrictions_temporary',
        label: 'Net Assets With Donor Restrictions - Temporary',
      },
      {
        value: 'net_assets_with_donor_restrictions_permanent',
        label: 'Net Assets With Donor Restrictions - Permanent',
      },
    ],
  },
  gasb: {
    Equity: [
      { value: 'fund_balance_nonspendable', label: 'Fund Balance - Nonspendable' },
      { value: 'fund_balance_restricted', label: 'Fund Balance - Restricted' },
      { value: 'fund_balance_committed', label: 'Fund Balance - Committed' },
      { value: 'fund_balance_assigned', label: 'Fund Balance - Assigned' },
      { value: 'fund_balance_unassigned', label: 'Fund Balance - Unassigned' },
      { value: 'net_position_capital_assets', label: 'Net Investment in Capital Assets' },
      { value: 'net_position_restricted', label: 'Net Position - Restricted' },
      { value: 'net_position_unrestricted', label: 'Net Position - Unrestricted' },
    ],
  },
};
