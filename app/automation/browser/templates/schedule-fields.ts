// How often a template repeats, and from when on: the same fields in every form for templates. Their ids begin with the
// form's prefix: `memorizeFrequency`, `memorizeStartDate`.
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { addDays, isCalendarDate } from '../../../frame/common/dates.ts';
import { findLeftOutMonth, upcomingDates } from '../../common/template-dates.ts';
import { frequencyNames, type TemplateBody } from '../../common/templates.ts';

/** With `previewId` documents may be made some days before their date: the text of that id says when. */
export function scheduleFields(prefix: string, previewId?: string): Content {
  const update = () => showSchedule(prefix, previewId);
  return html`<div class="form-grid" @input=${update} @change=${update}>
      ${frequencyField(prefix, () => followFrequency(prefix))}
      <label class="field"><span>First date</span>
        <input class="form-input" type="date" id="${prefix}StartDate" required></label>
      ${endField(prefix)}
      ${
        previewId
          ? html`${daysField(prefix)}
            <div class="field"><span>First created on</span><output id=${previewId}>-</output></div>`
          : nothing
      }
    </div>
    ${autoCreateField(prefix)}`;
}

export const frequencyField = (prefix: string, follow: () => void): Content =>
  html`<label class="field"><span>Repeats</span>
    <select class="form-select" id="${prefix}Frequency" @change=${follow}>
      ${Object.entries(frequencyNames).map(([value, name]) => html`<option value=${value}>${name}</option>`)}</select></label>`;

export const endField = (prefix: string): Content =>
  html`<label class="field"><span>Ends on</span><input class="form-input" type="date" id="${prefix}EndDate"></label>`;

export const daysField = (prefix: string): Content => html`<label class="field"><span>Days in advance</span>
  <input class="form-input" type="number" id="${prefix}DaysInAdvance" min="0" max="366" step="1"></label>`;

/** Below it stand the dates to come. */
export const autoCreateField = (prefix: string): Content =>
  html`<label class="checkbox"><input type="checkbox" id="${prefix}AutoCreate"> Create it automatically when it is due</label>
    <p class="text-muted" id="${prefix}Dates" role="status"></p>`;

export interface Schedule {
  frequency: string;
  start_date: string;
  end_date: string | null;
  days_in_advance: number;
  auto_create: boolean;
}

/** Fills the fields; what is left out is as for a new monthly template of today. */
export function fillSchedule(prefix: string, schedule: Partial<Schedule> = {}, previewId?: string): void {
  field(`${prefix}Frequency`).value = schedule.frequency ?? 'monthly';
  field(`${prefix}StartDate`).value = schedule.start_date ?? todayLocal();
  field(`${prefix}EndDate`).value = schedule.end_date ?? '';
  const advance = field(`${prefix}DaysInAdvance`);
  if (advance) advance.value = String(schedule.days_in_advance ?? 0);
  field(`${prefix}AutoCreate`).checked = schedule.auto_create ?? false;
  followFrequency(prefix);
  showSchedule(prefix, previewId);
}

export function readSchedule(prefix: string): Pick<TemplateBody, keyof Schedule> {
  return {
    frequency: field(`${prefix}Frequency`).value,
    start_date: field(`${prefix}StartDate`).value,
    end_date: field(`${prefix}EndDate`).value || null,
    days_in_advance: daysInAdvance(prefix),
    auto_create: field(`${prefix}AutoCreate`).checked,
  };
}

/** What has no schedule is never made by itself. */
export function followFrequency(prefix: string): void {
  const isManual = field(`${prefix}Frequency`).value === 'manual';
  const tick = field(`${prefix}AutoCreate`);
  tick.disabled = isManual;
  if (isManual) tick.checked = false;
}

/** Days late in a month move to the next one, so the form shows the dates to come. */
export function showSchedule(prefix: string, previewId?: string): void {
  const { frequency, start_date: start, end_date: end } = readSchedule(prefix);
  const first = isCalendarDate(start) ? formatDateDisplay(addDays(start, -daysInAdvance(prefix))) : '-';
  const preview = previewId ? document.getElementById(previewId) : null;
  if (preview) preview.textContent = first;
  showUpcoming(prefix, upcomingDates(start, frequency, end));
}

export function showUpcoming(prefix: string, upcoming: readonly string[]): void {
  const dates = upcoming.map((date) => formatDateDisplay(date));
  const leftOut = findLeftOutMonth(upcoming);
  const why = leftOut ? `. ${monthName(leftOut.month)} has no day ${leftOut.day}, so it is left out.` : '';
  draw(document.getElementById(`${prefix}Dates`)!, dates.length > 1 ? `Next dates: ${dates.join(', ')}${why}` : '');
}

const monthName = (month: string): string =>
  new Date(`${month}-01`).toLocaleDateString('en-US', { month: 'long', timeZone: 'UTC' });

export function daysInAdvance(prefix: string): number {
  const days = Number(field(`${prefix}DaysInAdvance`)?.value || 0);
  return Number.isInteger(days) && days >= 0 ? days : 0;
}
