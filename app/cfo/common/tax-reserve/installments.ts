// When estimated tax is due, and how much of it: four instalments a year.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { weekday, weekdayOf } from '../risk/holidays.ts';
import type { EffectiveRate, EntityType, TaxReserveSettings } from './tax-reserve.ts';
import { usualFederalRates } from './tax-reserve.ts';

/** On the days on which offices are closed. Filing also waits for Emancipation Day, which the District of Columbia keeps. */
function holidaysFor(year: number): Set<string> {
  const observed = (monthAndDay: string) => {
    const date = `${year}-${monthAndDay}`;
    return addDays(date, { 6: -1, 0: 1 }[weekday(date)] ?? 0);
  };
  return new Set([
    ...['01-01', '04-16', '06-19', '07-04', '11-11', '12-25'].map(observed),
    weekdayOf(year, 1, 1, 3),
    weekdayOf(year, 2, 1, 3),
    weekdayOf(year, 5, 1, 'last'),
    weekdayOf(year, 9, 1, 1),
    weekdayOf(year, 10, 1, 2),
    weekdayOf(year, 11, 4, 4),
  ]);
}

function nextBusinessDay(date: string): string {
  let day = date;
  while (weekday(day) % 6 === 0 || holidaysFor(Number(day.slice(0, 4))).has(day)) day = addDays(day, 1);
  return day;
}

export interface InstallmentSchedule {
  yearStart: string;
  /** What is paid before it belongs to the last instalment of the year before, which people pay in January. */
  paidFrom: string;
  dates: { quarter: number; nominal: string; due: string }[];
}

/**
 * Corporations go by their own year. Everybody else's tax is owed by people, whose year is the calendar's: income falls in the
 * one in which the business year ends.
 */
export function installmentSchedule(
  entityType: EntityType,
  { start, end }: { start: string; end: string },
): InstallmentSchedule {
  const isCorporation = entityType === 'c_corp';
  const yearStart = isCorporation ? start : `${end.slice(0, 4)}-01-01`;
  const paidFrom = isCorporation ? start : addDays(nextBusinessDay(`${yearStart.slice(0, 8)}15`), 1);
  const months = isCorporation ? [3, 5, 8, 11] : [3, 5, 8, 12];
  const dates = months.map((month, index) => {
    const nominal = `${addMonths(`${yearStart.slice(0, 8)}01`, month).slice(0, 8)}15`;
    return { quarter: index + 1, nominal, due: nextBusinessDay(nominal) };
  });
  return { yearStart, paidFrom, dates };
}

/** State tax lowers the federal tax of a corporation. */
export function effectiveRate(
  settings: Pick<TaxReserveSettings, 'entity_type' | 'federal_rate' | 'state_rate' | 'effective_rate_override'>,
): EffectiveRate {
  const { entity_type: type, effective_rate_override: override } = settings;
  if (override !== null) return { rate: override, source: 'override', how: `Your effective rate of ${override}%.` };
  const federal = settings.federal_rate ?? usualFederalRates[type].rate;
  const state = settings.state_rate ?? 0;
  const round = (rate: number) => Math.round(rate * 1000) / 1000;
  if (type === 'c_corp') {
    const rate = round(federal + state * (1 - federal / 100));
    const how = `Federal ${federal}% + state ${state}% × (1 − ${federal}%) = ${rate}%. State income tax is deductible for federal purposes, so it is netted.`;
    return { rate, source: 'combined', how };
  }
  const rate = round(federal + state);
  return {
    rate,
    source: 'combined',
    how: `Federal ${federal}% + state ${state}% = ${rate}% (the owners' marginal rates).`,
  };
}
