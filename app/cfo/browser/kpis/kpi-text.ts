// How the values of key figures are written, in full and for tiles.

import { shortAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import type { KpiState, KpiStatus, KpiUnit } from '../../common/kpis/kpis.ts';

/** A burn close to nothing would give a runway of centuries. */
const longRunwayMonths = 120;

const steps = [
  { from: 100_000_000, unit: 'M', decimals: 0 },
  { from: 1_000_000, unit: 'M', decimals: 1 },
  { from: 100_000, unit: 'K', decimals: 0 },
] as const;

export function fmtCurrency(value: number | null, compact = false): string {
  if (value === null) return '—';
  return compact ? shortAmount(value, steps) : formatCurrency(value);
}

/** In full with its unit; compact without, as `unitSuffix` stands beside it. */
export function fmt(unit: KpiUnit, value: number | null, compact = false): string {
  if (value === null) return '—';
  switch (unit) {
    case 'currency':
      return fmtCurrency(value, compact);
    case 'ratio':
      return `${value.toFixed(2)}×`;
    case 'days':
      return `${Math.round(value).toLocaleString()}${compact ? '' : ' days'}`;
    case 'months':
      if (value >= longRunwayMonths) return compact ? '10+ yrs' : 'over 10 years';
      return `${value.toFixed(1)}${compact ? '' : ' months'}`;
    case 'percent':
      return `${value.toFixed(1)}%`;
  }
}

export function unitSuffix(unit: KpiUnit, value: number): string {
  if (unit === 'days') return 'days';
  return unit === 'months' && value < longRunwayMonths ? 'months' : '';
}

export function fmtChange(unit: KpiUnit, change: number | null): string {
  if (change === null) return '';
  const size = Math.abs(change);
  const sign = change > 0 ? '+' : change < 0 ? '−' : '';
  const written: Record<KpiUnit, () => string> = {
    currency: () => fmtCurrency(size, true),
    ratio: () => size.toFixed(2),
    days: () => `${size.toFixed(0)} d`,
    months: () => `${size.toFixed(1)} mo`,
    percent: () => `${size.toFixed(1)} pts`,
  };
  return sign + written[unit]();
}

/** In place of a value. */
export function stateText(state: KpiState | null): string {
  const texts: Partial<Record<KpiState, string>> = {
    not_burning: 'Not burning',
    not_applicable: 'Not applicable',
    negative_equity: 'Negative equity',
    not_meaningful: 'Not meaningful',
  };
  return (state && texts[state]) ?? 'Not available';
}

/** Each by its colour and its word, never by the colour alone. */
export const STATUS: Record<KpiStatus, { className: string; label: string }> = {
  good: { className: 'status status-paid', label: 'On target' },
  warning: { className: 'status status-soon', label: 'Near target' },
  bad: { className: 'status status-refused', label: 'Off target' },
  'no-target': { className: 'status status-draft', label: 'No target' },
  'no-data': { className: 'status status-draft', label: 'No data' },
};
