// The statements of governments, as the API answers them. Amounts are numbers.
import type { FundGroup } from './funds.ts';

/**
 * The base of the rows below, which add to it the figures their statement needs.
 */
export interface FundAccount {
  accountId: number;
  accountName: string;
  accountNumber: string | null;
}

export interface FundBalanceRow extends FundAccount {
  accountType: string;
  accountSubtype: string | null;
  balance: number;
}

/**
 * The excess stands beside the rows of fund balance, not among them, since no account holds it
 * until the books are closed.
 */
export interface FundBalanceSheet {
  assets: FundBalanceRow[];
  liabilities: FundBalanceRow[];
  fundBalance: FundBalanceRow[];
  /** Revenues less expenditures that no closing has carried over yet. */
  currentYearExcess: number;
  /**
   * Numbers worked out before they get here, so a table can show them without adding up the rows.
   */
  totals: { assets: number; liabilities: number; fundBalance: number };
}

export interface FundActivityRow extends FundAccount {
  amount: number;
}

/**
 * An example of how the figures connect: a beginning of 100 and an excess of 20 end at 120. With 5
 * posted straight to equity as other changes, the balance sheet and the next beginning stand at
 * 125.
 */
export interface FundActivity {
  revenues: FundActivityRow[];
  expenditures: FundActivityRow[];
  totals: { revenues: number; expenditures: number; excess: number };
  beginningFundBalance: number;
  /** The beginning and the excess, without what was posted straight to equity. */
  endingFundBalance: number;
  /** That: it leads on to the balance sheet and to the beginning of the next period. */
  otherChanges: number;
}

export interface NamedFund {
  id: number;
  name: string;
  fund_type: string | null;
}

/**
 * The literal tells these answers apart from those of other standards: a check of
 * `reportingStandard` narrows a union to the right type.
 */
interface Gasb {
  reportingStandard: 'gasb';
}

type NamedGroup = Pick<FundGroup, 'id' | 'name'>;

/**
 * The same sheet as within a group of funds, with the day and the fund it belongs to.
 */
export interface OneFundSheet extends FundBalanceSheet, Gasb {
  asOf: string;
  fund: NamedFund;
}

export interface OperatingStatement extends FundActivity, Gasb {
  dateFrom: string;
  dateTo: string;
  fund: NamedFund;
}

/**
 * Heads one column of a combined statement. A fund is identified by a company id here, and by `id`
 * in `NamedFund`.
 */
export interface FundColumn {
  company_id: number;
  name: string;
  fund_type: string | null;
}

/** Accounts of one number and name, with what each fund has on them. */
export interface MergedRow {
  accountNumber: string | null;
  accountName: string;
  accountSubtype?: string | null;
  /**
   * Object keys are texts at run time, so Object.keys gives "7" and not 7. A fund without an entry
   * reads as undefined, whatever the type says.
   */
  byFund: Record<number, number>;
  total: number;
  /** Of the accounts, by fund. */
  accountIds: Record<number, number>;
}

export interface BalanceSheetByFund extends Gasb {
  asOf: string;
  group: NamedGroup;
  /**
   * A fund brings its own totals and excess along, so the foot of its column needs no sums over
   * the merged rows.
   */
  funds: (FundColumn & Pick<FundBalanceSheet, 'totals' | 'currentYearExcess'>)[];
  assets: MergedRow[];
  liabilities: MergedRow[];
  fundBalance: MergedRow[];
  totals: FundBalanceSheet['totals'] & { currentYearExcess: number };
}

/**
 * What remains of a fund's activity without its rows and totals: the beginning, the ending and the
 * other changes. It is used for a single fund and for the group alike.
 */
type ActivityTotals = Omit<FundActivity, 'revenues' | 'expenditures' | 'totals'>;

export interface CombinedStatement extends Gasb {
  dateFrom: string;
  dateTo: string;
  group: NamedGroup;
  funds: (FundColumn & ActivityTotals & Pick<FundActivity, 'totals'>)[];
  revenues: MergedRow[];
  expenditures: MergedRow[];
  /**
   * Flat, unlike a fund's own figures: the excess is at `totals.excess` here, but at
   * `funds[0].totals.excess` for a fund.
   */
  totals: FundActivity['totals'] & ActivityTotals;
}

export interface ClassificationRow {
  classification: string;
  label: string;
  byFund: Record<number, number>;
  total: number;
}

export interface FundBalanceByClassification extends Gasb {
  asOf: string;
  group: NamedGroup;
  funds: (FundColumn & { total: number })[];
  rows: ClassificationRow[];
  totals: { fundBalance: number };
}

/**
 * The shape of both a row's amounts and the totals. Its keys also serve as column names in
 * `StatementOfNetPosition`.
 */
export interface ThreeColumns {
  governmental: number;
  business_type: number;
  total: number;
}

export interface ThreeColumnRow extends ThreeColumns {
  accountNumber: string | null;
  accountName: string;
}

export interface StatementOfNetPosition extends Gasb {
  group: NamedGroup;
  asOf: string;
  assets: ThreeColumnRow[];
  liabilities: ThreeColumnRow[];
  netPosition: ThreeColumnRow[];
  /**
   * Column first, then line: `totals.governmental.assets`. The statement of activities below nests
   * them the other way round.
   */
  totals: Record<keyof ThreeColumns, { assets: number; liabilities: number; netPosition: number }>;
}

export interface GovernmentWideActivities extends Gasb {
  group: NamedGroup;
  dateFrom: string;
  dateTo: string;
  expensesByFunction: ThreeColumnRow[];
  programRevenues: ThreeColumnRow[];
  generalRevenues: ThreeColumnRow[];
  /**
   * Line first, then column: `totals.expenses.governmental`.
   */
  totals: Record<
    'expenses' | 'programRevenues' | 'netExpenseRevenue' | 'generalRevenues' | 'changeInNetPosition',
    ThreeColumns
  >;
}

/**
 * Leads in labelled steps to the net position of governmental activities, and the order of the
 * array is the order of the steps.
 */
export interface NetPositionReconciliation extends Gasb {
  asOf: string;
  group: NamedGroup;
  lines: { label: string; amount: number }[];
  netPositionGovernmentalActivities: number;
}

/**
 * Shared by the rows and the totals of the ledger, so a column added here has to be filled in
 * both.
 */
export interface AppropriationAmounts {
  original: number;
  amendments: number;
  revised: number;
  encumbered: number;
  expended: number;
  available: number;
}

export interface AppropriationsLedger extends Gasb {
  fund: NamedFund;
  /**
   * Null when there is no budget to show; rows and totals are still present then, so read the name
   * and dates with care.
   */
  budget: { id: number; name: string; start_date: string; end_date: string } | null;
  /** Orders may name no account yet. */
  rows: (Omit<FundAccount, 'accountId'> & { accountId: number | null } & AppropriationAmounts)[];
  totals: AppropriationAmounts;
}

/**
 * Describes purchase orders with their encumbered, liquidated and open amounts. The dates and the
 * vendor can be null and need a substitute on screen.
 */
export interface OpenEncumbrances extends Gasb {
  fund: NamedFund;
  encumbrances: {
    po_id: number;
    po_number: string;
    po_date: string;
    expected_date: string | null;
    vendor_name: string | null;
    encumbrance_status: string;
    encumbered_on: string | null;
    encumbered_amount: number;
    liquidated_amount: number;
    open_amount: number;
  }[];
  totals: { open: number; count: number };
}
