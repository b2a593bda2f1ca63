// The key figures, their order and what people are told about them.
import { balanceSections } from '../../../reports/common/sections.ts';
import type { Direction, KpiState, KpiUnit } from '../../common/kpis/kpis.ts';

/** Which accounts make up a part of a key figure. Types that older versions wrote in the plural count with their group. */
export const TYPES = {
  cash: ['Bank'],
  ar: ['Accounts Receivable'],
  inventory: ['Inventory'],
  otherCurrentAsset: ['Other Current Asset', 'Prepayment', 'Current Assets'],
  fixedAsset: balanceSections.fixedAssets.types,
  otherAsset: balanceSections.otherAssets.types,
  ap: ['Accounts Payable'],
  otherCurrentLiability: ['Credit Card', 'Line of Credit', 'Other Current Liability', 'Current Liabilities'],
  longTermLiability: balanceSections.longTermLiabilities.types,
  income: ['Income'],
  otherIncome: ['Other Income'],
  cogs: ['Cost of Goods Sold'],
  opex: ['Expense', 'Expenses'],
  otherExpense: ['Other Expense'],
} as const satisfies Record<string, readonly string[]>;

/**
 * The shape that each entry of KPI_DEFS is checked against. It describes a figure but doesn't
 * compute it: the value under the same key comes from kpisFrom.
 */
export interface KpiDefinition {
  /**
   * Any text as far as this type goes. The exact names come from the list below, through KpiKey.
   */
  key: string;
  label: string;
  unit: KpiUnit;
  /**
   * Which side of a target is the good one. Clients of the targets route get it as
   * betterDirection.
   */
  better: Direction;
  /**
   * Text for readers that no calculation uses. When a formula in kpisFrom or the accounts in TYPES
   * change, this sentence has to be changed by hand.
   */
  howCalculated: string;
}

/**
 * The targets route lists the figures in this order. Writing "as const" keeps each key as a
 * literal, from which KpiKey is built, while "satisfies" still checks every entry; declaring the
 * list as KpiDefinition[] instead would widen the keys to plain strings.
 */
export const KPI_DEFS = [
  {
    key: 'cash',
    label: 'Cash',
    unit: 'currency',
    better: 'above',
    howCalculated: 'What all accounts of the type Bank hold together.',
  },
  {
    key: 'runway',
    label: 'Runway',
    unit: 'months',
    better: 'above',
    howCalculated: 'Cash divided by the monthly net burn: how long it lasts if nothing changes.',
  },
  {
    key: 'monthly_burn',
    label: 'Monthly net burn',
    unit: 'currency',
    better: 'below',
    howCalculated: 'By how much cash fell in a month, on average over the last three.',
  },
  {
    key: 'current_ratio',
    label: 'Current ratio',
    unit: 'ratio',
    better: 'above',
    howCalculated: 'Current assets divided by current liabilities.',
  },
  {
    key: 'quick_ratio',
    label: 'Quick ratio',
    unit: 'ratio',
    better: 'above',
    howCalculated: 'Cash and receivables divided by current liabilities.',
  },
  {
    key: 'working_capital',
    label: 'Working capital',
    unit: 'currency',
    better: 'above',
    howCalculated: 'Current assets less current liabilities.',
  },
  {
    key: 'dso',
    label: 'Days sales outstanding',
    unit: 'days',
    better: 'below',
    howCalculated: 'Receivables divided by revenue, times the days of the trailing twelve months.',
  },
  {
    key: 'dpo',
    label: 'Days payables outstanding',
    unit: 'days',
    better: 'above',
    howCalculated:
      'Payables divided by cost of goods sold and operating expenses, times the days of the trailing twelve months.',
  },
  {
    key: 'dio',
    label: 'Days inventory outstanding',
    unit: 'days',
    better: 'below',
    howCalculated: 'Inventory divided by cost of goods sold, times the days of the trailing twelve months.',
  },
  {
    key: 'ccc',
    label: 'Cash conversion cycle',
    unit: 'days',
    better: 'below',
    howCalculated: 'Days sales outstanding and days inventory outstanding, less days payables outstanding.',
  },
  {
    key: 'gross_margin',
    label: 'Gross margin',
    unit: 'percent',
    better: 'above',
    howCalculated: 'What is left of revenue after cost of goods sold, over the trailing twelve months.',
  },
  {
    key: 'net_margin',
    label: 'Net margin',
    unit: 'percent',
    better: 'above',
    howCalculated: 'Net income as a share of revenue, over the trailing twelve months.',
  },
  {
    key: 'debt_to_equity',
    label: 'Debt to equity',
    unit: 'ratio',
    better: 'below',
    howCalculated: 'All liabilities divided by equity.',
  },
] as const satisfies readonly KpiDefinition[];

/**
 * Follows the list, so a new entry there makes kpisFrom fail to compile until it returns a value
 * for the new key, and a misspelt key is caught as well.
 */
export type KpiKey = (typeof KPI_DEFS)[number]['key'];

/**
 * The Record type demands a sentence for each state, so a new KpiState can't go without one. In
 * kpisFrom a state stands beside a figure that is null. The choice can depend on more than the
 * figure: with assets of 80 and liabilities of 100, equity is −20 and the state is
 * negative_equity, while a company with neither assets nor liabilities gets no_equity.
 */
export const stateNotes: Record<KpiState, string> = {
  not_burning: 'Cash has not fallen over the last three months.',
  not_applicable: 'No account of the type Inventory holds anything.',
  negative_equity: 'The company owes more than it owns.',
  not_meaningful: 'There is too little activity to measure it against.',
  no_current_liabilities: 'There are no current liabilities to cover.',
  no_revenue: 'There was no revenue in the trailing twelve months.',
  no_costs: 'There were no costs in the trailing twelve months.',
  no_cogs: 'There was no cost of goods sold in the trailing twelve months.',
  incomplete: 'One of the figures that it consists of has no value.',
  no_equity: 'There is no equity yet.',
};
