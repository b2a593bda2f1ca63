// When a template's next documents are made, dated and due. The server and the previews of the forms count alike.

import { parseTemplateData } from '../../documents/common/template-totals.ts';
import { addDays, addMonths, isCalendarDate } from '../../frame/common/dates.ts';
import { toLocalDateStr } from '../../frame/common/local-dates.ts';
import type { Frequency, MemorizedTransaction, MissedDocuments } from './templates.ts';

export interface TemplateDates {
  /** What the document is dated, whatever its kind. */
  invoiceDate: string;
  dueDate: string;
  /** From this day on the document is made. */
  processingDate: string;
}

/** What of a template says when. */
export interface Schedule {
  frequency: string;
  days_in_advance: number | null;
  next_date: string;
  template_data: unknown;
}

const steps: Record<Frequency, { days: number } | { months: number }> = {
  daily: { days: 1 },
  weekly: { days: 7 },
  'bi-weekly': { days: 14 },
  monthly: { months: 1 },
  quarterly: { months: 3 },
  'semi-annually': { months: 6 },
  annually: { months: 12 },
  manual: { days: 0 },
};

/** The date so many steps later. A day that the month doesn't have runs on into the next one: 31 January, then 3 March. */
export function calculateNextDate(currentDate: string | Date, frequency: string, occurrences = 1): string {
  if (!Object.hasOwn(steps, frequency)) throw new Error(`Invalid frequency: ${frequency}`);
  const step = steps[frequency as Frequency];
  const date = typeof currentDate === 'string' ? currentDate.slice(0, 10) : toLocalDateStr(currentDate);
  if ('days' in step) return addDays(date, step.days * occurrences);
  return addDays(addMonths(`${date.slice(0, 8)}01`, step.months * occurrences), Number(date.slice(8)) - 1);
}

/** The dates of the document that the template makes next. */
export function calculateMemorizedTransactionDates(template: Schedule): TemplateDates {
  const data = parseTemplateData(template.template_data);
  const ahead = template.days_in_advance ?? 0;
  const written = String(data.original_invoice_date ?? '').slice(0, 10);
  const invoiceDate = isCalendarDate(written) ? written : addDays(toLocalDateStr(template.next_date), ahead);
  const due = readDue(data);
  return {
    invoiceDate,
    dueDate: typeof due === 'number' ? addDays(invoiceDate, due) : (due ?? invoiceDate),
    processingDate: addDays(invoiceDate, -ahead),
  };
}

/** The dates of the document after the one of that date. */
export function calculateNextOccurrence(template: Schedule, currentInvoiceDate: string): TemplateDates {
  const invoiceDate = calculateNextDate(currentInvoiceDate, template.frequency);
  const due = readDue(parseTemplateData(template.template_data));
  return {
    invoiceDate,
    // A date that stood there once is no date of later documents.
    dueDate: typeof due === 'number' ? addDays(invoiceDate, due) : invoiceDate,
    processingDate: addDays(invoiceDate, -(template.days_in_advance ?? 0)),
  };
}

/**
 * When a template begins that was made from a document of that date: with the first date after it that isn't past. That of the
 * document itself would have it created twice.
 */
export function firstDateAfter(documentDate: string, frequency: string, today: string): string {
  if (frequency === 'manual') return today;
  for (let occurrences = 1; ; occurrences += 1) {
    const date = calculateNextDate(documentDate, frequency, occurrences);
    if (date >= today) return date;
  }
}

/** The dates of the next documents, for whoever sets up a template: a day late in the month moves. */
export function upcomingDates(firstDate: string, frequency: string, endDate: string | null, count = 3): string[] {
  if (!isCalendarDate(firstDate) || !Object.hasOwn(steps, frequency)) return [];
  const dates = [firstDate];
  while (frequency !== 'manual' && dates.length < count) dates.push(calculateNextDate(dates.at(-1)!, frequency));
  return dates.filter((date) => !endDate || date <= endDate);
}

/** The first month among `upcomingDates` that gets none, because it is too short for the `day`. */
export function findLeftOutMonth(dates: readonly string[]): { month: string; day: number } | null {
  for (const [index, date] of dates.slice(1).entries()) {
    const before = dates[index]!;
    const month = addMonths(`${date.slice(0, 8)}01`, -1).slice(0, 7);
    if (date.slice(8) < before.slice(8) && month !== before.slice(0, 7)) return { month, day: Number(before.slice(8)) };
  }
  return null;
}

/** Days or a date; null for the document's own date. An offset of 0 lets an older `due_date` stand. */
function readDue({ due_date_offset: offset, due_date: older }: Record<string, unknown>): number | string | null {
  for (const value of [offset, older]) {
    const days = typeof value === 'string' && /^\s*-?\d{1,5}\s*$/.test(value) ? Number(value) : value;
    if (typeof days === 'number' && Number.isInteger(days) && days !== 0) return days;
    if (typeof value === 'string' && isCalendarDate(value.slice(0, 10))) return value.slice(0, 10);
  }
  return null;
}

type Run = Pick<MemorizedTransaction, 'is_active' | 'status' | 'auto_create' | 'end_date'> & Schedule;

/** Whether its documents are made without anybody asking. */
export function runsByItself({ is_active, status, auto_create, frequency }: Run): boolean {
  return is_active && status === 'active' && auto_create && frequency !== 'manual';
}

/** Farther behind, a template may come from a backup: nobody wants to be billed for years at once. */
const longestDelayDays = 31;

/** Whether the user decides first what becomes of missed documents: after so long, or since it was resumed. */
export function waitsForAnswer(template: Run & { resumed_on: string | null }, today: string): boolean {
  const { next_date: next, resumed_on: resumed } = template;
  return runsByItself(template) && (next < addDays(today, -longestDelayDays) || (resumed !== null && next < resumed));
}

/** How many missed documents are counted, and made at once. */
export const mostMissed = 1000;

/** The documents that would have been made before today. */
export function findMissed(template: Run, today: string): MissedDocuments | null {
  const { frequency, days_in_advance: ahead, end_date: end } = template;
  const first = calculateMemorizedTransactionDates(template).invoiceDate;
  const isMissed = (date: string) => addDays(date, -(ahead ?? 0)) < today && (!end || date <= end);
  if (!isMissed(first)) return null;
  const missed = { count: 1, first, last: first };
  if (!Object.hasOwn(steps, frequency) || frequency === 'manual') return missed;
  // A list counts those of all its templates, so it leaps. Only days that some months don't have are followed one by one.
  for (let leap = mostMissed; leap > 0; ) {
    const count = Number(missed.last.slice(8)) > 28 ? 1 : leap;
    const date = calculateNextDate(missed.last, frequency, count);
    if (missed.count + count <= mostMissed && isMissed(date)) {
      missed.count += count;
      missed.last = date;
    } else leap = Math.floor(count / 2);
  }
  return missed;
}
