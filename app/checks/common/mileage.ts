// Trips as server and page know them, and what they are worth by the published standard rates.
import { priceLine } from '../../frame/common/money.ts';
import type { Pagination } from '../../frame/common/pagination.ts';

export const tripCategories = { business: 'Business', personal: 'Personal', medical: 'Medical', charity: 'Charity' };

export interface Trip {
  id: number;
  trip_date: string;
  start_location: string | null;
  end_location: string | null;
  /** There and back, where it is a round trip. */
  distance: string;
  distance_unit: string;
  purpose: string | null;
  category: string;
  irs_rate: string;
  deductible_amount: string;
  customer_id: number | null;
  customer_name: string | null;
  vehicle_name: string | null;
  is_round_trip: boolean;
  notes: string | null;
  /** True as long as the entry of the trip's expense stands. */
  expense_created: boolean;
  updated_at: string;
}

/** Over all trips that match, not over the page. */
export interface MileageTotals {
  total_trips: number;
  total_miles: number;
  total_deductible: number;
  business_trips: number;
  business_miles: number;
  business_deductible: number;
  /** The standard rate of today. */
  irs_rate: number;
}

export interface MileageList {
  logs: Trip[];
  summary: MileageTotals;
  pagination?: Pagination;
}

/** A trip of a file from elsewhere. What the file doesn't say, or what can't be read, is null. */
export interface ImportedTrip {
  trip_date: string | null;
  distance: number | null;
  start_location: string | null;
  end_location: string | null;
  purpose: string | null;
  vehicle_name: string | null;
  category: string;
  file_deduction: number | null;
  notes: string | null;
  /** The log holds this trip already. */
  duplicate?: boolean;
}

/**
 * Dollars a mile, each from its first day on. A new rate is added when it is published; until then the last one goes on.
 */
const IRS_MILEAGE_RATES = [
  ['2026-01-01', 0.725],
  ['2025-01-01', 0.7],
  ['2024-01-01', 0.67],
  ['2023-01-01', 0.655],
  ['2022-07-01', 0.625],
  ['2022-01-01', 0.585],
  ['2021-01-01', 0.56],
  ['2020-01-01', 0.575],
  ['2019-01-01', 0.58],
  ['2018-01-01', 0.545],
  ['2017-01-01', 0.535],
  ['2016-01-01', 0.54],
  ['2015-01-01', 0.575],
] as const;

/** The standard rate on that day. */
export function mileageRateOn(date: string): number {
  const [, rate] = IRS_MILEAGE_RATES.find(([from]) => from <= date) ?? IRS_MILEAGE_RATES.at(-1)!;
  return rate;
}

/** A distance that somebody can drive, with the four decimals that the log keeps; null for anything else. */
export function readDistance(value: unknown): number | null {
  const distance = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
  const rounded = Math.round(distance * 10_000) / 10_000;
  return rounded > 0 && rounded < 1_000_000 ? rounded : null;
}

/** What driving that far on that day takes off the taxable income, in cents. */
export function tripDeduction(distance: number, date: string): number {
  return priceLine(distance, mileageRateOn(date))!;
}
