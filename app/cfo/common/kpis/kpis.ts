// The key figures as the server answers them.

export type KpiUnit = 'currency' | 'ratio' | 'days' | 'months' | 'percent';
export type Direction = 'above' | 'below';

/** Why a figure has no value. */
export type KpiState =
  | 'not_burning'
  | 'not_applicable'
  | 'negative_equity'
  | 'not_meaningful'
  | 'no_current_liabilities'
  | 'no_revenue'
  | 'no_costs'
  | 'no_cogs'
  | 'incomplete'
  | 'no_equity';

export interface KpiPoint {
  date: string;
  value: number | null;
}

export interface KpiTile {
  key: string;
  label: string;
  unit: KpiUnit;
  betterDirection: Direction;
  value: number | null;
  state: KpiState | null;
  note: string | null;
  notApplicable: boolean;
  priorValue: number | null;
  change: number | null;
  howCalculated: string;
  /** The last 12 month-ends, the current day in place of the last one. */
  series: KpiPoint[];
}

export interface KpiOverview {
  asOf: string;
  priorDate: string;
  hasData: boolean;
  basis: 'accrual';
  companyAccountingMethod: 'cash' | 'accrual';
  /** The first day lies before the trailing twelve months. */
  ttm: { from: string; to: string };
  tiles: KpiTile[];
  /** Amounts at the end of the day, for whoever puts them beside other reports. */
  components: Record<string, number>;
}

export type KpiStatus = 'good' | 'warning' | 'bad' | 'no-target' | 'no-data';

export interface JudgedTile extends KpiTile {
  target: number | null;
  targetDirection: Direction | null;
  direction: Direction;
  status: KpiStatus;
}

export interface JudgedOverview extends Omit<KpiOverview, 'tiles'> {
  tiles: JudgedTile[];
  /** How many figures miss their target by more than a little. */
  alertCount: number;
}

export interface KpiTarget {
  kpi_key: string;
  target_value: string;
  direction: Direction;
  updated_by: number | null;
  updated_at: string;
}
