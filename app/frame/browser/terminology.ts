// A company's books speak the language of its reporting standard: a business has equity, a non-profit net assets, a
// government body a net position. Elements with `data-term` take the label of their key when a company opens.

type Labels = Record<string, string>;

/** The first entry holds every key; the others only what they call differently. */
export const STANDARD_TERMINOLOGY: Record<string, Labels> = {
  gaap: {
    balance_sheet: 'Balance Sheet',
    income_statement: 'Income Statement',
    cash_flow_statement: 'Statement of Cash Flows',
    equity_statement: "Statement of Owners' Equity",
    equity_section: 'Equity',
    retained_earnings: 'Retained Earnings',
    net_income: 'Net Income',
    revenue_section: 'Income',
    expense_section: 'Expenses',
    customers: 'Customers',
  },
  ifrs: {
    balance_sheet: 'Statement of Financial Position',
    income_statement: 'Statement of Profit or Loss',
    equity_statement: 'Statement of Changes in Equity',
    net_income: 'Profit for the Period',
    revenue_section: 'Revenue',
  },
  fasb_958: {
    balance_sheet: 'Statement of Financial Position',
    income_statement: 'Statement of Activities',
    equity_statement: 'Statement of Changes in Net Assets',
    equity_section: 'Net Assets',
    retained_earnings: 'Net Assets Without Donor Restrictions',
    net_income: 'Change in Net Assets',
    revenue_section: 'Revenue and Support',
    customers: 'Donors and Customers',
  },
  gasb: {
    balance_sheet: 'Statement of Net Position',
    income_statement: 'Statement of Activities',
    equity_statement: 'Statement of Changes in Net Position',
    equity_section: 'Net Position',
    retained_earnings: 'Unrestricted Net Position',
    net_income: 'Change in Net Position',
    revenue_section: 'Revenues',
  },
};

/** The label under the standard, else the usual one, else the key itself. */
export function term(key: string, standard?: string | null): string {
  return getTerminology(standard)[key] || STANDARD_TERMINOLOGY.gaap![key] || key;
}

/** All labels that the standard calls by its own names; callers only read them. */
export function getTerminology(standard?: string | null): Labels {
  return STANDARD_TERMINOLOGY[(standard || 'gaap').toLowerCase()] ?? STANDARD_TERMINOLOGY.gaap!;
}
