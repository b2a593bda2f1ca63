// Dates as the page shows them. What stands in the books are 'YYYY-MM-DD' texts, which never pass through a time zone.
import { localDateStr, parseLocalDate } from '../common/local-dates.ts';

export { localDateStr, parseLocalDate, todayLocal, toLocalDateStr, utcDateStr } from '../common/local-dates.ts';

/** Two digits for day and month, so that dates below each other line up. */
const shortDate = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  timeZone: 'UTC',
});

/** In the order that the user's country writes dates; a text with slashes is one already. */
export function formatDateDisplay(dateText: string | null | undefined): string {
  if (!dateText || dateText.includes('/')) return dateText ?? '';
  const date = parseLocalDate(dateText);
  return date ? shortDate.format(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate())) : '';
}

/** When something happened, in the user's own time. */
export function formatMoment(moment: string): string {
  const time = new Date(moment).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
  return `${formatDateDisplay(localDateStr(new Date(moment)))} ${time}`;
}

/** '09/01/2025'. */
export function formatDate(dateText: string | null | undefined): string {
  const [year = '', month = '', day = ''] = (dateText ?? '').split('T', 1)[0]!.split('-');
  return year && `${month}/${day}/${year}`;
}

/** Makes `valueAsDate` of date fields write the local calendar date instead of the one in UTC. */
export function patchValueAsDate(): void {
  const fields = HTMLInputElement.prototype as HTMLInputElement & { __localValueAsDatePatched?: boolean };
  const standard = Object.getOwnPropertyDescriptor(fields, 'valueAsDate');
  if (!standard?.set || fields.__localValueAsDatePatched) return;
  Object.defineProperty(fields, 'valueAsDate', {
    ...standard,
    set(this: HTMLInputElement, date: Date | null) {
      if (this.type === 'date' && date instanceof Date && !Number.isNaN(date.getTime()))
        this.value = localDateStr(date);
      else standard.set!.call(this, date);
    },
  });
  fields.__localValueAsDatePatched = true;
}
