// What a company's fixed assets lose in value, month by month.
import { addMonths, dayInMonth } from '../../frame/common/dates.ts';
import { centsToDecimal, shareCents, toCents } from '../../frame/common/money.ts';

export const depreciationMethods = {
  'straight-line': 'Straight-line',
  'declining-balance': 'Declining balance',
} as const;

export type DepreciationMethod = keyof typeof depreciationMethods;

export function isDepreciationMethod(value: unknown): value is DepreciationMethod {
  return typeof value === 'string' && Object.hasOwn(depreciationMethods, value);
}

/** What settles an asset's depreciation. */
export interface DepreciationTerms {
  purchase_date: string;
  purchase_cost: string;
  salvage_value: string;
  useful_life_years: number;
  depreciation_method: DepreciationMethod;
  /** When it was sold or given up. */
  disposal_date: string | null;
}

export interface FixedAsset extends DepreciationTerms {
  id: number;
  asset_number: string | null;
  asset_name: string;
  category: string | null;
  /** All that was recorded so far, here or before the asset was entered. */
  accumulated_depreciation: string;
  notes: string | null;
}

export interface ListedAsset extends FixedAsset {
  company_name: string;
  updated_at: string | null;
  /** What was recorded elsewhere: other books, or entries that nobody posted from the schedule. */
  prior_depreciation: string;
  /** Months that are over and not posted yet. */
  due_depreciation: string;
}

/** The register with its sums over the assets that are in service. */
export interface AssetRegister {
  assets: ListedAsset[];
  summary: { totalCost: number; totalDepreciation: number; netBookValue: number };
  companyName: string;
}

export interface DepreciationPeriod {
  id: number;
  asset_id: number;
  period_date: string;
  depreciation_amount: string;
  posted: boolean;
  journal_entry_id: number | null;
}

export interface PlannedPeriod {
  /** The last day of its month. */
  date: string;
  cents: number;
}

export function bookValue(asset: Pick<FixedAsset, 'purchase_cost' | 'accumulated_depreciation'>): string {
  return centsToDecimal(toCents(asset.purchase_cost)! - toCents(asset.accumulated_depreciation)!);
}

export function lastDayOf(date: string): string {
  return dayInMonth(Number(date.slice(0, 4)), Number(date.slice(5, 7)), 31);
}

const monthNames = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric', timeZone: 'UTC' });

/** 'March 2027' */
export const monthOf = (date: string): string => monthNames.format(new Date(`${date.slice(0, 10)}T00:00:00Z`));

/**
 * All months in which the asset loses value, from that of its purchase on to the last one before its disposal. Its salvage
 * value stays.
 */
export function planDepreciation(asset: DepreciationTerms): PlannedPeriod[] {
  const firstDay = `${asset.purchase_date.slice(0, 7)}-01`;
  const amounts = asset.depreciation_method === 'declining-balance' ? decliningAmounts(asset) : equalAmounts(asset);
  const monthOfDisposal = asset.disposal_date?.slice(0, 7) ?? '9999-99';
  return amounts
    .map((cents, month) => ({ date: lastDayOf(addMonths(firstDay, month)), cents }))
    .filter(({ date, cents }) => cents > 0 && date.slice(0, 7) < monthOfDisposal);
}

/**
 * The periods that are still to be posted, given those of the schedule so far. What the books hold beyond the posted ones was
 * recorded elsewhere: the first periods leave it out, so that in the end exactly cost less salvage is written off. They also
 * make up for what was posted too much or too little when the asset's cost or life is corrected.
 */
export function planUnposted(
  asset: FixedAsset,
  schedule: readonly Pick<DepreciationPeriod, 'period_date' | 'posted'>[],
): PlannedPeriod[] {
  const scheduled = new Map(schedule.map(({ period_date, posted }) => [period_date.slice(0, 7), posted]));
  const lastPosted =
    schedule
      .filter(({ posted }) => posted)
      .at(-1)
      ?.period_date.slice(0, 7) ?? '';
  // Earlier months that were none of the schedule's are settled, and mostly locked.
  const isOpen = ({ date }: PlannedPeriod) =>
    date.slice(0, 7) > lastPosted || scheduled.get(date.slice(0, 7)) === false;
  const planned = planDepreciation(asset);
  let recordedCents = toCents(asset.accumulated_depreciation)!;
  for (const period of planned) if (!isOpen(period)) recordedCents -= period.cents;
  const open: PlannedPeriod[] = [];
  for (const period of planned.filter(isOpen)) {
    const leftOutCents = Math.min(recordedCents, period.cents);
    recordedCents -= leftOutCents;
    if (period.cents > leftOutCents) open.push({ ...period, cents: period.cents - leftOutCents });
  }
  if (recordedCents < 0 && !asset.disposal_date)
    open.push({ date: lastDayOf(addMonths(`${lastPosted}-01`, 1)), cents: -recordedCents });
  return open;
}

const costCents = (asset: DepreciationTerms) => toCents(asset.purchase_cost)!;
const salvageCents = (asset: DepreciationTerms) => toCents(asset.salvage_value)!;

function equalAmounts(asset: DepreciationTerms): number[] {
  return equalParts(costCents(asset) - salvageCents(asset), asset.useful_life_years * 12);
}

/**
 * Each year takes twice the straight-line rate of the value that it begins with, until equal parts of what is left are
 * larger: without that change the asset would never be written off.
 */
function decliningAmounts(asset: DepreciationTerms): number[] {
  const years = asset.useful_life_years;
  const amounts: number[] = [];
  let leftCents = costCents(asset) - salvageCents(asset);
  for (let year = 0; year < years; year++) {
    const decliningCents = shareCents(leftCents + salvageCents(asset), 2, years);
    if (leftCents / (years - year) > decliningCents) break;
    const yearCents = Math.min(decliningCents, leftCents);
    amounts.push(...equalParts(yearCents, 12));
    leftCents -= yearCents;
  }
  return [...amounts, ...equalParts(leftCents, years * 12 - amounts.length)];
}

/** The last part takes the cents that can't be shared. */
function equalParts(cents: number, count: number): number[] {
  const part = Math.floor(cents / count);
  return Array.from({ length: count }, (_, index) => (index < count - 1 ? part : cents - part * (count - 1)));
}
