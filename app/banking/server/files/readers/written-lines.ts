// Lines of statement files on their way from texts to days and amounts. How a file writes both is found out from all of its
// lines: 1.850 and 4/5 mean different things in different countries.
import { isCalendarDate } from '../../../../frame/common/dates.ts';
import { centsToNumber } from '../../../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../../../frame/common/written-amounts.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';

/** Answers a reader for all these amounts: cents, or null for what is none. A minus may stand behind, or 'CR' and 'DR'. */
export function amountReader(amounts: readonly string[]): (text: string) => number | null {
  const sign = findDecimalSign(amounts);
  return (text) => {
    const [, written = text, behind] = /^(.*\d)\s*(-|CR|DR)$/i.exec(text.trim()) ?? [];
    const cents = parseWrittenAmount(written.trim().replace(currencyCode, ''), sign);
    return cents && behind && !/^CR$/i.test(behind) ? -cents : cents;
  };
}

/** As in '4.50 USD', 'CAD -4.50', 'US$4.50' or 'A$4.50'. */
const currencyCode =
  /(?<=^[-+(]?)(?!CR|DR)(?:[A-Z]{2,3}\s*(?=[\p{Sc}\d.(+-])|[A-Z](?=\$))|(?<=\d)\s*(?!CR|DR)[A-Z]{3}(?=\)?$)/u;

/** A line without a readable amount isn't left out unseen: the books would lack it. */
export function refuseUnreadable(amount: string, day: string): [] {
  if (!/\d/.test(amount)) return [];
  throw badRequest(`The amount “${amount.trim()}” of ${day} cannot be read. Correct it in the file, then try again.`);
}

/**
 * Of programs that write 1/15'24, 15.01.2024, 2024-01-15, 20240115 or 15 Jan 2024. A text that is no day stays as it is.
 * `usual` comes first where none of them tells.
 */
export function dayReader(days: readonly string[], usual: 'month' | 'day' = 'month'): (text: string) => string {
  const parts = days.map(partsOf);
  const isAboveMonths = (place: 0 | 1) => parts.some((each) => each && each[place] > 12 && each[place] < 32);
  const isDayFirst = isAboveMonths(0) || (usual === 'day' && !isAboveMonths(1));
  return (text) => {
    const each = partsOf(text);
    if (!each) return text;
    const [first, second, third] = each;
    const [year, month, day] = first > 31 ? each : isDayFirst ? [third, second, first] : [third, first, second];
    const date = [fullYear(year), month, day].map((part) => String(part).padStart(2, '0')).join('-');
    return isCalendarDate(date) ? date : text;
  };
}

const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];

function partsOf(text: string): [number, number, number] | null {
  const whole = /^\s*((?:19|20)\d{2})(\d{2})(\d{2})\s*$/.exec(text);
  if (whole) return [Number(whole[1]), Number(whole[2]), Number(whole[3])];
  const named = /^\s*(\d{1,2})?[ -]*([a-z]{3})[a-z]*\.?[ -]*(?:(\d{1,2}),? )?\s*(\d{4}|\d{2})\s*$/i.exec(text);
  const month = months.indexOf(named?.[2]?.toLowerCase() ?? '') + 1;
  if (named && month) return [fullYear(Number(named[4])), month, Number(named[1] ?? named[3])];
  const parts = /^\s*(\d{1,4})\s*[/.'-]\s*(\d{1,2})\s*[/.'-]+\s*(\d{1,4})(?!\d)/.exec(text.replaceAll('"', ''));
  return parts && [Number(parts[1]), Number(parts[2]), Number(parts[3])];
}

/** Programs that write two digits are older than this century. */
function fullYear(year: number): number {
  return year >= 100 ? year : year < 50 ? 2000 + year : 1900 + year;
}

/** An amount as files with a column for each direction say it. */
export function twoColumns(cents: number): { amount: number; debitAmount: number; creditAmount: number } {
  const amount = centsToNumber(cents);
  return { amount, debitAmount: cents < 0 ? -amount : 0, creditAmount: cents > 0 ? amount : 0 };
}

/** Who is meant: what stands before the numbers of the shop, the card or the transfer. */
export function extractEntityFromDescription(description: string): string {
  return description.replace(/\s*[#*\d].*$/s, '').trim() || description.trim();
}
