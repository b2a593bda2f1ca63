// The figures behind a covenant's value, as a calculation that people can follow from the top.
import type { CovenantStatus, CovenantUnit } from './covenants.ts';

/**
 * A key names a figure, not a row: in dscr, 'interest' stands both in the earnings and in the debt
 * service. Keys are therefore not unique within a list.
 */
export interface ComponentRow {
  key: string;
  label: string;
  isSubtotal?: true;
}

const row = (key: string, label: string): ComponentRow => ({ key, label });
const subtotal = (key: string, label: string): ComponentRow => ({ key, label, isSubtotal: true });

/**
 * Shared by the three calculations that start from or end with EBITDA; a change here shows in all
 * of them.
 */
const earnings = [
  row('netIncome', 'Net income'),
  row('interest', '+ Interest'),
  row('taxes', '+ Income taxes'),
  row('depreciation', '+ Depreciation and amortization'),
  subtotal('ebitda', 'EBITDA'),
];

/**
 * Rows are in reading order, each subtotal below the rows that lead to it. A metric may be absent,
 * so whoever looks one up must handle undefined.
 */
export const componentRows: Partial<Record<string, readonly ComponentRow[]>> = {
  dscr: [
    ...earnings,
    row('distributions', '− Distributions'),
    subtotal('available', 'Available for debt service'),
    row('interest', 'Interest'),
    row('principal', '+ Principal repaid'),
    subtotal('debtService', 'Debt service'),
  ],
  fixed_charge_coverage: [
    ...earnings,
    row('rent', '+ Rent'),
    row('taxes', '− Income taxes'),
    row('distributions', '− Distributions'),
    row('capex', '− Capital expenditure'),
    subtotal('available', 'Available for fixed charges'),
    row('interest', 'Interest'),
    row('principal', '+ Principal repaid'),
    row('rent', '+ Rent'),
    subtotal('fixedCharges', 'Fixed charges'),
  ],
  max_debt_to_ebitda: [subtotal('fundedDebt', 'Funded debt'), ...earnings],
  current_ratio: [row('currentAssets', 'Current assets'), row('currentLiabilities', 'Current liabilities')],
  quick_ratio: [row('cash', 'Cash'), row('ar', '+ Receivables'), row('currentLiabilities', 'Current liabilities')],
  working_capital: [row('currentAssets', 'Current assets'), row('currentLiabilities', '− Current liabilities')],
  min_cash: [row('cash', 'Cash')],
  tangible_net_worth: [
    row('totalAssets', 'Total assets'),
    row('totalLiabilities', '− Total liabilities'),
    subtotal('equity', 'Equity'),
    row('intangibles', '− Intangible assets'),
  ],
  debt_to_equity: [row('totalLiabilities', 'Total liabilities'), row('equity', 'Equity')],
};

type ActualOf = Pick<CovenantStatus, 'value' | 'state' | 'unit'>;

/** The value, or why there is none. */
export function actualText(
  { value, state, unit }: ActualOf,
  write: (value: number, unit: CovenantUnit) => string,
  usual: string,
): string {
  // Compared with null, so that a value of 0 is written as a figure.
  if (value !== null) return write(value, unit);
  const texts: Partial<Record<string, string>> = {
    no_debt_service: 'Unlimited',
    no_fixed_charges: 'Unlimited',
    no_current_liabilities: 'Unlimited',
    nonpositive_ebitda: 'EBITDA ≤ 0',
    negative_equity: 'Negative equity',
    needs_mapping: 'Needs setup',
    awaiting_value: 'Not entered',
  };
  // States without a text above, such as 'incomplete' or 'no_equity', and a missing state get the
  // wording that the caller passed in.
  return texts[state ?? ''] ?? usual;
}

/** '−$500.00', '1.35×', '12.5%'. */
export function covenantFigure(value: number, unit: CovenantUnit): string {
  // The size is written without its sign, which is put in front at the end, so that it stands
  // before the dollar sign and not after it.
  const size = Math.abs(value);
  const decimals = (least: number, most: number) =>
    size.toLocaleString('en-US', { minimumFractionDigits: least, maximumFractionDigits: most });
  // Functions, so only the one for the given unit runs. As a number, 1234.567 becomes 1,234.57 and
  // 3 stays 3; as currency, 3 becomes $3.00.
  const written = {
    currency: () => `$${decimals(2, 2)}`,
    ratio: () => `${size.toFixed(2)}×`,
    percent: () => `${size.toFixed(1)}%`,
    number: () => decimals(0, 2),
  }[unit]();
  return `${value < 0 ? '−' : ''}${written}`;
}

/**
 * Covers every status by its type, the inactive one included.
 */
export const statusWords: Record<CovenantStatus['status'], string> = {
  good: 'Passing',
  warning: 'Near limit',
  breach: 'In breach',
  needs_mapping: 'Needs setup',
  no_value: 'No value yet',
  inactive: 'Inactive',
};
