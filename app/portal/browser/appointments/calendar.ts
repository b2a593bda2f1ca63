// The calendar of appointments by month, week and day, with the times at which nobody can come.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { addDays, addMonths, isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import {
  type BlockedTime,
  type BusinessDay,
  formatTime,
  type ListedAppointment,
  minutesOf,
} from '../../common/appointments.ts';
import { dovariShowDetail } from './appointment-detail.ts';
import { dovariQuickCreate } from './appointment-form.ts';
import { readTeam, type TeamMember } from './basics.ts';
import { openBlockedTime } from './blocked-time-form.ts';
import styles from './calendar.css' with { type: 'text' };
import { statusWords } from './status.ts';
import { placeIn } from './tab-place.ts';

// Draws the calendar of appointments by month, week or day from one answer of the server. show
// takes the asked date and mode, dovariRenderCalendar reads the range that these need, and
// drawCalendar draws it into pane. Moving about goes through goTo, which changes the shared date
// and mode, notes the place and reads again. The state belongs to the module, so date and mode
// outlast a redraw. show has to run first, since it sets pane.
addStyles(styles);

interface CalendarData {
  appointments: ListedAppointment[];
  blocked_times: BlockedTime[];
  business_hours: BusinessDay[];
}

const modes = ['month', 'week', 'day'] as const;
type Mode = (typeof modes)[number];

let dovariCalendarView: Mode = 'month';
let dovariCalendarDate = todayLocal();
/**
 * An answer replaces this and team whole; nothing is merged, so after a move it holds just the
 * range last read.
 */
let data: CalendarData = { appointments: [], blocked_times: [], business_hours: [] };
let team: TeamMember[] = [];
/** Whose appointments are shown; empty for all. */
let shownMember = '';
let seenPlace: Place | null = null;
let pane: HTMLElement;

export async function show(place: HTMLElement, asked: Place): Promise<void> {
  pane = placeIn(place);
  // After a change the view shows itself again, with the place that it was first opened with.
  if (asked !== seenPlace) {
    // A date that is not valid leaves the current one, and a missing or unknown mode leaves the
    // current view. Remembering the object in seenPlace keeps it from undoing later moves.
    if (isCalendarDate(asked.date)) dovariCalendarDate = asked.date;
    dovariCalendarView = modes.find((mode) => mode === asked.mode) ?? dovariCalendarView;
    seenPlace = asked;
  }
  await dovariRenderCalendar();
}

export async function dovariRenderCalendar(): Promise<void> {
  const { startDate, endDate } = dovariGetCalendarRange();
  const answer = await latest(
    pane,
    Promise.all([
      request<CalendarData>('GET', `/api/dovari/calendar?start_date=${startDate}&end_date=${endDate}`),
      readTeam(),
    ]),
  );
  // Without an answer the old data and the old drawing stay.
  if (!answer) return;
  [data, team] = answer;
  drawCalendar();
}

/**
 * Read and asked as UTC, so the browser's time zone cannot shift the day. Sunday is 0: sundayOf
 * gives a Sunday back unchanged and goes back 3 days from a Wednesday.
 */
const weekdayOf = (date: string) => new Date(`${date}T00:00:00Z`).getUTCDay();
const sundayOf = (date: string) => addDays(date, -weekdayOf(date));

/** Whole weeks, from Sunday to Saturday. */
export function dovariGetCalendarRange(
  mode: string = dovariCalendarView,
  date = dovariCalendarDate,
): { startDate: string; endDate: string } {
  if (mode === 'week') return { startDate: sundayOf(date), endDate: addDays(sundayOf(date), 6) };
  // What is neither week nor month is a single day.
  if (mode !== 'month') return { startDate: date, endDate: date };
  // Take a month of 31 days that begins on a Wednesday. The range starts on the Sunday 3 days
  // before; the 31st is a Friday, so it ends on the Saturday after, the 1st of the next month,
  // which makes 35 days.
  const first = `${date.slice(0, 8)}01`;
  const last = addDays(addMonths(first, 1), -1);
  return { startDate: sundayOf(first), endDate: addDays(sundayOf(last), 6) };
}

/**
 * The date is midnight in UTC and must be worded in UTC too; in a zone west of it the day before
 * would appear.
 */
const inWords = (date: string, style: Intl.DateTimeFormatOptions) =>
  new Date(`${date}T00:00:00Z`).toLocaleDateString('en-US', { ...style, timeZone: 'UTC' });

export function dovariGetWeekLabel(date = dovariCalendarDate): string {
  const [first, last] = [sundayOf(date), addDays(sundayOf(date), 6)];
  const short = { month: 'short', day: 'numeric' } as const;
  return `${inWords(first, short)} - ${inWords(last, { ...short, year: 'numeric' })}`;
}

function labelOfPeriod(): string {
  if (dovariCalendarView === 'week') return dovariGetWeekLabel();
  if (dovariCalendarView === 'month') return inWords(dovariCalendarDate, { month: 'long', year: 'numeric' });
  return inWords(dovariCalendarDate, { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' });
}

export function dovariCalendarNav(direction: 1 | -1): Promise<void> {
  // Months are stepped from the 1st, so leaving a 31st does not depend on whether the next month
  // has such a day.
  if (dovariCalendarView === 'month') return goTo(addMonths(`${dovariCalendarDate.slice(0, 8)}01`, direction));
  return goTo(addDays(dovariCalendarDate, direction * (dovariCalendarView === 'week' ? 7 : 1)));
}

export const dovariMonthDayClick = (date: string): Promise<void> => goTo(date, 'day');

/**
 * Date and mode are set before the reading, because dovariGetCalendarRange takes them as its
 * defaults.
 */
function goTo(date: string, mode: Mode = dovariCalendarView): Promise<void> {
  dovariCalendarDate = date;
  dovariCalendarView = mode;
  notePlace('dovari', { tab: 'calendar', mode, date });
  return dovariRenderCalendar();
}

/**
 * Ids are compared as text because the picker's value is text. With a member chosen, appointments
 * assigned to nobody are left out. Blocked times do not pass through here and stay in view.
 */
const dovariGetFilteredAppointments = (): ListedAppointment[] =>
  data.appointments.filter((each) => !shownMember || String(each.assigned_user_id) === shownMember);

function drawCalendar(): void {
  const grids = { month: dovariRenderMonthView, week: renderWeekView, day: dovariRenderDayView };
  const step = (direction: 1 | -1, words: string) =>
    html`<button type="button" class="btn btn-quiet" aria-label="${words} ${dovariCalendarView}" title=${words}
      @click=${() => dovariCalendarNav(direction)}>${icon(direction < 0 ? 'left' : 'right')}</button>`;
  // The request is not limited to a member, so a new choice can be drawn from the data at hand.
  const showMember = (event: Event) => {
    shownMember = (event.target as HTMLSelectElement).value;
    drawCalendar();
  };
  drawInPlace(
    pane,
    html`<div class="toolbar calendar-head">${step(-1, 'Previous')}${step(1, 'Next')}
        <h2 aria-live="polite">${labelOfPeriod()}</h2>
        <button type="button" class="btn btn-quiet" @click=${() => goTo(todayLocal())}>Today</button><span class="spacer"></span>
        ${
          team.length > 1
            ? html`<select class="form-select" aria-label="Team member" @change=${showMember}><option value="">Everybody</option>
                ${team.map(({ id, username }) => html`<option value=${id} ?selected=${String(id) === shownMember}>${username}</option>`)}</select>`
            : nothing
        }
        <span class="calendar-modes" role="group" aria-label="Show by">${modes.map(
          (mode) => html`<button type="button" class="btn" aria-pressed=${mode === dovariCalendarView}
            @click=${() => goTo(dovariCalendarDate, mode)}>${mode.charAt(0).toUpperCase() + mode.slice(1)}</button>`,
        )}</span></div>
      <div id="dovariViewContent">${grids[dovariCalendarView]()}</div>`,
  );
}

/**
 * Empty text falls through just as null does, so the entry has some name in any case.
 */
const nameOf = ({ customer_name, title, service_name }: ListedAppointment): string =>
  customer_name || title || service_name || 'Appointment';

function entryOf(appointment: ListedAppointment, text: unknown, label: string): TemplateResult {
  // The entry lies within a day or an hour that has its own click. Without stopPropagation the
  // click would also open that day or start a new appointment.
  const open = (event: Event) => {
    event.stopPropagation();
    void dovariShowDetail(appointment.id);
  };
  return html`<button type="button" class="entry entry-${appointment.status}" title=${label} aria-label=${label} @click=${open}>${text}</button>`;
}

function shortEntry(appointment: ListedAppointment): TemplateResult {
  const [time, name] = [formatTime(appointment.start_time), nameOf(appointment)];
  return entryOf(appointment, html`<b>${time}</b> ${name}`, `${time} ${name}, ${statusWords[appointment.status]}`);
}

function blockEntry(block: BlockedTime): TemplateResult {
  const open = (event: Event) => {
    event.stopPropagation();
    void openBlockedTime(block);
  };
  const time = block.start_time ? `${formatTime(block.start_time)} ` : '';
  return html`<button type="button" class="entry entry-blocked" title="${time}${block.title}" @click=${open}>${time}${block.title}</button>`;
}

const headOfWeek = (): TemplateResult =>
  html`<div class="weekdays" aria-hidden="true">${['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'].map((day) => html`<span>${day}</span>`)}</div>`;

/**
 * Appointments listed in a day of the month view: of 5, three are shown and "+2 more" follows.
 * Blocked times are shown besides and are not counted.
 */
const mostOfDay = 3;

export function dovariRenderMonthView(): TemplateResult {
  const { startDate, endDate } = dovariGetCalendarRange('month');
  // The first ten characters are the day. Appointments without a date gather under undefined,
  // which no cell asks for.
  const ofDay = Map.groupBy(dovariGetFilteredAppointments(), (each) => each.appointment_date?.slice(0, 10));
  const cells: TemplateResult[] = [];
  for (let date = startDate; date <= endDate; date = addDays(date, 1)) {
    const number = Number(date.slice(8));
    // Days of the neighbouring months fill up the weeks with a bare number, without entries or a
    // click.
    if (date.slice(0, 7) !== dovariCalendarDate.slice(0, 7)) {
      cells.push(html`<div class="day other">${number}</div>`);
      continue;
    }
    const appointments = ofDay.get(date) ?? [];
    const more = appointments.length - mostOfDay;
    const count = appointments.length > 0 ? `, ${countOf(appointments.length, 'appointment')}` : '';
    // The button with the number has no handler of its own: its click rises to the cell, which
    // gives the keyboard a way to open the day.
    cells.push(html`<div class="day ${date === todayLocal() ? 'today' : ''} ${isClosed(date) ? 'closed' : ''}" @click=${() => dovariMonthDayClick(date)}>
      <button type="button" class="day-number" aria-label="${inWords(date, { month: 'long', day: 'numeric' })}${count}">${number}</button>
      ${data.blocked_times.filter((block) => block.blocked_date === date).map(blockEntry)}
      ${appointments.slice(0, mostOfDay).map(shortEntry)}
      ${more > 0 ? html`<small>+${more} more</small>` : nothing}</div>`);
  }
  return html`${headOfWeek()}<div class="month">${cells}</div>`;
}

/**
 * A weekday without business hours on record counts as open.
 */
const isClosed = (date: string): boolean =>
  data.business_hours.some((day) => day.day_of_week === weekdayOf(date) && !day.is_open);

/**
 * Unlike the month, the week lists a day's appointments in full, and it treats days of a
 * neighbouring month like the rest.
 */
function renderWeekView(): TemplateResult {
  const { startDate } = dovariGetCalendarRange('week');
  const ofDay = Map.groupBy(dovariGetFilteredAppointments(), (each) => each.appointment_date?.slice(0, 10));
  const days = Array.from({ length: 7 }, (_, place) => addDays(startDate, place));
  return html`<div class="week">${days.map(
    (
      date,
    ) => html`<section class="day ${date === todayLocal() ? 'today' : ''} ${isClosed(date) ? 'closed' : ''}" @click=${() => dovariMonthDayClick(date)}>
      <button type="button" class="day-number">${inWords(date, { weekday: 'short', day: 'numeric' })}</button>
      ${data.blocked_times.filter((block) => block.blocked_date === date).map(blockEntry)}
      ${(ofDay.get(date) ?? []).map(shortEntry)}</section>`,
  )}</div>`;
}

/**
 * Both hours get a row, so the day view has 14 rows and covers 7:00 to 21:00.
 */
const [firstHour, lastHour] = [7, 20];

export function dovariRenderDayView(): TemplateResult {
  const date = dovariCalendarDate;
  const appointments = dovariGetFilteredAppointments().filter((each) => each.appointment_date?.slice(0, 10) === date);
  const blocks = data.blocked_times.filter((block) => block.blocked_date === date);
  const day = data.business_hours.find((each) => each.day_of_week === weekdayOf(date));
  const rows = Array.from({ length: lastHour - firstHour + 1 }, (_, place) => {
    const hour = firstHour + place;
    const time = `${String(hour).padStart(2, '0')}:00`;
    // Tells whether a span touches this hour, its end not included: 9:30 to 11:00 meets the rows
    // of 9 and 10 but not of 11, as 660 > 660 fails. A start without an end counts as one minute,
    // enough for one row; with neither, the span is 0 to 1440 and meets each row.
    const meets = (start: string | null, end: string | null) => {
      const from = minutesOf(start) ?? 0;
      return from < (hour + 1) * 60 && (minutesOf(end) ?? (start ? from + 1 : 1440)) > hour * 60;
    };
    // A break closes a row that it covers in full: 12:00 to 13:00 closes the row of 12, while
    // 12:30 to 13:30 closes none. Without a break the defaults 1440 and 0 make this false.
    const isBreak =
      (minutesOf(day?.break_start) ?? 1440) <= hour * 60 && (minutesOf(day?.break_end) ?? 0) >= (hour + 1) * 60;
    // Without business hours for the weekday the row is open. A row open in part counts as open
    // too: closing at 17:30 keeps the row of 17. A closed row looks different but still takes a
    // click.
    const isOpen = !day || (day.is_open && !isBreak && meets(day.open_time, day.close_time));
    const label = formatTime(time).replace(':00', '');
    return html`<div class="hour ${isOpen ? '' : 'closed'}" @click=${() => dovariQuickCreate(date, time)}>
      <button type="button" class="writes" aria-label="New appointment at ${label}">${label}</button>
      <div>${blocks.filter((block) => meets(block.start_time, block.end_time)).map(blockEntry)}
        ${appointments.filter((each) => meets(each.start_time, each.end_time)).map(longEntry)}</div></div>`;
  });
  return html`<div class="hours ${date === todayLocal() ? 'today' : ''}">${rows}</div>`;
}

/**
 * Empty parts drop out together with their separators. With everything present the words read as
 * customer - service (title).
 */
function longEntry(appointment: ListedAppointment): TemplateResult {
  const { start_time, end_time, customer_name, service_name, title, status } = appointment;
  const times = [formatTime(start_time), formatTime(end_time)].filter(Boolean).join(' - ');
  const what = [customer_name, service_name].filter(Boolean).join(' - ');
  const words = [what, title && `(${title})`].filter(Boolean).join(' ');
  return entryOf(appointment, html`<b>${times}</b> ${words}`, `${times} ${words}, ${statusWords[status]}`);
}
