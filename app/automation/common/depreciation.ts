// What a company's fixed assets lose in value, month by month.
import { addMonths, dayInMonth } from '../../frame/common/dates.ts';
import { shareCents, toCents } from '../../frame/common/money.ts';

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
}

export interface FixedAsset extends DepreciationTerms {
  id: number;
  asset_number: string | null;
  asset_name: string;
  category: string | null;
  /** All that was recorded so far, here or before the asset was entered. */
  accumulated_depreciation: string;
  disposal_date: string | null;
  notes: string | null;
}

export interface ListedAsset extends FixedAsset {
  company_name: string;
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

export function lastDayOf(date: string): string {
  return dayInMonth(Number(date.slice(0, 4)), Number(date.slice(5, 7)), 31);
}

const monthNames = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric', timeZone: 'UTC' });

/** 'March 2027' */
export const monthOf = (date: string): string => monthNames.format(new Date(`${date.slice(0, 10)}T00:00:00Z`));

/** All months in which the asset loses value, from that of its purchase on. Its salvage value stays. */
export function planDepreciation(asset: DepreciationTerms): PlannedPeriod[] {
  const firstDay = `${asset.purchase_date.slice(0, 7)}-01`;
  const amounts = asset.depreciation_method === 'declining-balance' ? decliningAmounts(asset) : equalAmounts(asset);
  return amounts
    .map((cents, month) => ({ date: lastDayOf(addMonths(firstDay, month)), cents }))
    .filter(({ cents }) => cents > 0);
}

/**
 * The periods that are still to be posted. What the books hold beyond the posted ones was recorded elsewhere: the first
 * periods leave it out, so that in the end exactly cost less salvage is written off.
 */
export function planUnposted(asset: FixedAsset, posted: readonly { period_date: string }[]): PlannedPeriod[] {
  const postedMonths = new Set(posted.map(({ period_date }) => period_date.slice(0, 7)));
  const isPosted = ({ date }: PlannedPeriod) => postedMonths.has(date.slice(0, 7));
  const planned = planDepreciation(asset);
  let recordedCents = toCents(asset.accumulated_depreciation)!;
  for (const period of planned) if (isPosted(period)) recordedCents -= period.cents;
  const open: PlannedPeriod[] = [];
  for (const period of planned) {
    if (isPosted(period)) continue;
    const leftOutCents = Math.min(recordedCents, period.cents);
    recordedCents -= leftOutCents;
    if (period.cents > leftOutCents) open.push({ ...period, cents: period.cents - leftOutCents });
  }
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
