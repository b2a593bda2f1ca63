// A company's fiscal year ends on a month and day of its choosing, written 'MM-DD'.
import { addDays, dayInMonth } from '../../frame/common/dates.ts';

export interface FiscalYear {
  start: string;
  end: string;
  /** The last day of the year before. */
  priorEnd: string;
}

/** A year that is over and whose income and expenses still stand in their accounts. */
export interface UnclosedYear {
  year: number;
  fiscalYearEnd: string;
  /** The first day that the closing would cover. */
  startDate: string;
  netIncome: number;
  /** How many accounts the closing would bring to zero. */
  incomeAccounts: number;
  expenseAccounts: number;
}

/** A closed year that a change of its entries has opened again. */
export interface ReopenedYear {
  year: number;
  fiscalYearEnd: string;
}

/** The fiscal year that holds a date. A year end that is missing or no date counts as December 31. */
export function fiscalYearContaining(date: string, yearEnd: string | null | undefined): FiscalYear {
  const [month, day] = yearEndParts(yearEnd);
  const endIn = (year: number) => dayInMonth(year, month, day);
  const calendarYear = Number(date.slice(0, 4));
  const endYear = date > endIn(calendarYear) ? calendarYear + 1 : calendarYear;
  const priorEnd = endIn(endYear - 1);
  return { start: addDays(priorEnd, 1), end: endIn(endYear), priorEnd };
}

export function yearEndParts(yearEnd: string | null | undefined): [month: number, day: number] {
  // Older companies hold the whole date of one of their year ends.
  const found = /^(?:\d{4}-)?(\d{1,2})-(\d{1,2})/.exec(yearEnd?.trim() ?? '') ?? [];
  const [month, day] = [Number(found[1]), Number(found[2])];
  return month >= 1 && month <= 12 && day >= 1 && day <= 31 ? [month, day] : [12, 31];
}
