// Calendar dates are 'YYYY-MM-DD' texts and never pass through a time zone.

/** The date of anything date-like; the empty text for nothing or anything invalid. */
export function toLocalDateStr(value: unknown): string {
  if (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value)) return value;
  const moment = typeof value === 'number' || (typeof value === 'string' && value) ? new Date(value) : value;
  if (!(moment instanceof Date) || Number.isNaN(moment.getTime())) return '';
  // A moment at midnight UTC came from a text that was only a date.
  return moment.getTime() % 86_400_000 === 0 ? utcDateStr(moment) : localDateStr(moment);
}

/** Local midnight of the date that the text begins with; null for nothing. */
export function parseLocalDate(value: string | Date | null | undefined): Date | null {
  if (!value) return null;
  if (value instanceof Date) return value;
  const date = /^(\d{4})-(\d{2})-(\d{2})/.exec(value);
  if (date) return new Date(Number(date[1]), Number(date[2]) - 1, Number(date[3]));
  const moment = new Date(value);
  return Number.isNaN(moment.getTime()) ? null : moment;
}

export function todayLocal(): string {
  return localDateStr(new Date());
}

export function localDateStr(date: Date): string {
  return dateText(date.getFullYear(), date.getMonth(), date.getDate());
}

export function utcDateStr(date: Date): string {
  return dateText(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate());
}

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

function dateText(year: number, monthIndex: number, day: number): string {
  return `${String(year).padStart(4, '0')}-${String(monthIndex + 1).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}
