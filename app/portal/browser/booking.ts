// The page on which customers book a free time. Nobody signs in; the address says whose calendar it is.
import './booking.css';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { RequestError } from '../../frame/browser/request-error.ts';
import { api, followTheme, sentenceOf } from '../../frame/browser/small-page.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { type BookableService, type BookingPage, bookableDays, formatTime } from '../common/appointments.ts';
import { applyOrgBranding, textOn } from './org-branding.ts';

/**
 * Takes what follows `/book/` up to the end of the path, so `/book/abc` gives `abc`. Any other
 * path gives an empty string.
 */
const token = /\/book\/(.+)$/.exec(location.pathname)?.[1] ?? '';
/**
 * Encoding keeps a slash or question mark in the token from changing the address of the request.
 */
const path = `/api/public/dovari/${encodeURIComponent(token)}`;
const newKey = () => crypto.getRandomValues(new Uint32Array(4)).join('-');

interface Booked {
  appointment: { appointment_date: string; start_time: string; end_time: string; service_name: string };
}

/**
 * Filled by `load` before services, times or form are drawn; the functions below rely on that and
 * do not check.
 */
let page: BookingPage;
let service: BookableService | undefined;
/**
 * Holds only days with at least one free time. `readTimes` appends to it, `chooseService` empties
 * it.
 */
let days: [date: string, times: string[]][] = [];
/** Up to which day the free times are known. */
let knownUntil = '';
/**
 * Eleven days and the "Later days" button make twelve places. `showLater` adds twelve, so 11
 * becomes 23 and the button again completes a multiple of twelve.
 */
const daysAtOnce = 11;
let shownDays = daysAtOnce;
/**
 * A date without a time means that a day is picked but no hour yet; the form for the person stays
 * hidden until both are there.
 */
let chosen: { date: string; time?: string } | undefined;
/** The same for each attempt, so that a booking whose answer got lost is not made twice. */
let request_key = newKey();

const byId = (id: string) => document.getElementById(id)!;

followTheme();
// The frame has to stand before `load` runs, which looks up `booking` and `orgName` by id.
draw(
  document.body,
  html`<header class="page-head" id="portalHeader"><img id="orgLogo" class="hidden" alt=""><strong id="orgName"></strong></header>
    <main class="card stack" id="booking"><p class="text-muted" role="status">Loading…</p></main>`,
);
void load();

async function load(): Promise<void> {
  try {
    page = await api<BookingPage>('GET', path);
  } catch (error) {
    draw(
      byId('booking'),
      html`<h1>${sentenceOf(error)}</h1><p class="text-muted">Please ask the company for its address.</p>`,
    );
    // Ends here with the message on the page; `page` is still unset, so nothing further could be
    // drawn.
    return;
  }
  document.title = page.page_title;
  byId('orgName').textContent = page.company_name;
  applyOrgBranding(page.branding);
  const { style } = byId('booking');
  // Set on the container and not within its content, so the colors remain when `thank` draws over
  // everything inside.
  style.setProperty('--fill-accent', page.page_color);
  style.setProperty('--text-on-fill', textOn(page.page_color));
  draw(
    byId('booking'),
    html`<header><h1>${page.page_title}</h1>
        ${page.page_description ? html`<p class="lines">${page.page_description}</p>` : nothing}
        ${page.default_location ? html`<p class="text-muted">${page.default_location}</p>` : nothing}</header>
      <section id="services"></section><section id="times" aria-live="polite"></section><section id="person"></section>`,
  );
  drawServices();
  // With a single service there is nothing to choose, so its free times are looked up straight
  // away.
  if (page.services.length === 1) await chooseService(page.services[0]!);
}

function drawServices(): void {
  draw(
    byId('services'),
    page.services.length === 0
      ? html`<p>Nothing can be booked online at the moment. Please call us${page.branding?.phone ? ` at ${page.branding.phone}` : ''}.</p>`
      : html`<h2>What would you like to book?</h2><div class="services">${page.services.map(serviceButton)}</div>`,
  );
}

function serviceButton(each: BookableService): TemplateResult {
  // A price of zero cents is left out, so such a service shows only its minutes.
  const price = toCents(each.unit_price) ? ` · ${formatMoney(toCents(each.unit_price)!)}` : '';
  return html`<button type="button" class="choice" aria-pressed=${each === service} @click=${() => chooseService(each)}>
    <strong>${each.name}</strong><span>${each.default_duration_minutes} min${price}</span>
    ${each.description ? html`<small>${each.description}</small>` : nothing}</button>`;
}

async function chooseService(each: BookableService): Promise<void> {
  service = each;
  // Free times belong to one service, so everything known about the former one is dropped. What
  // was typed about the person survives, because `drawPerson` keeps its form.
  [days, chosen, knownUntil, shownDays] = [[], undefined, '', daysAtOnce];
  drawServices();
  drawPerson();
  await readTimes();
}

/** A month at once. */
async function readTimes(): Promise<void> {
  // Remembered for comparison after the wait: if another service has been chosen meanwhile, the
  // late answer is dropped and does not end up among the other one's days.
  const asked = service!;
  // Goes on after the last known day. A first reading from 1 March reaches 31 March, the next
  // starts on 1 April, so no day is fetched twice.
  const from = knownUntil ? addDays(knownUntil, 1) : todayLocal();
  const to = addDays(from, 30);
  // Only for the first reading; when more days are fetched, those already shown stay in view.
  if (!knownUntil) draw(byId('times'), html`<p class="text-muted" role="status">Looking for free times…</p>`);
  try {
    const { slots } = await api('GET', `${path}/slots?service_id=${asked.id}&from=${from}&to=${to}`);
    if (asked !== service) return;
    days = [...days, ...Object.entries<string[]>(slots).filter(([, times]) => times.length > 0)];
    // Moved forward only after a successful answer, so "Try again" asks for the same span.
    knownUntil = to;
    drawTimes();
  } catch (error) {
    draw(
      byId('times'),
      html`<p class="message message-error" role="alert">${sentenceOf(error)}</p>
      <button type="button" class="btn" @click=${readTimes}>Try again</button>`,
    );
  }
}

/**
 * The date is read as midnight UTC and also written in UTC. In the visitor's own zone, anywhere
 * west of Greenwich, it would come out as the day before.
 */
const dayText = (date: string, style: Intl.DateTimeFormatOptions) =>
  new Date(`${date}T00:00:00Z`).toLocaleDateString('en-US', { ...style, timeZone: 'UTC' });

function drawTimes(): void {
  // There is more if loaded days are still hidden, or if the reading has not yet reached the last
  // bookable day.
  const hasMore = shownDays < days.length || knownUntil < addDays(todayLocal(), bookableDays);
  const times = days.find(([date]) => date === chosen?.date)?.[1] ?? [];
  // Compares the names of the time zones; the hint about local times appears only when they
  // differ.
  const isElsewhere = Intl.DateTimeFormat().resolvedOptions().timeZone !== page.time_zone;
  draw(
    byId('times'),
    html`<h2>When?</h2>
      ${days.length === 0 ? html`<p>There is no free time until ${dayText(knownUntil, { month: 'long', day: 'numeric' })}.</p>` : nothing}
      <div class="days">${days.slice(0, shownDays).map(
        ([
          date,
        ]) => html`<button type="button" class="choice" aria-pressed=${date === chosen?.date} @click=${() => choose(date)}>
          <span>${dayText(date, { weekday: 'short' })}</span><strong>${dayText(date, { month: 'short', day: 'numeric' })}</strong></button>`,
      )}${hasMore ? html`<button type="button" class="choice" @click=${showLater}>Later days</button>` : nothing}</div>
      ${
        times.length > 0
          ? html`<div class="times" role="group" aria-label="Free times">${times.map(
              (time) => html`<button type="button" class="choice" aria-pressed=${time === chosen?.time}
          @click=${() => choose(chosen!.date, time)}>${formatTime(time)}</button>`,
            )}</div>${isElsewhere ? html`<p class="text-muted">These are local times at ${page.company_name}.</p>` : nothing}`
          : nothing
      }`,
  );
}

async function showLater(): Promise<void> {
  shownDays += daysAtOnce + 1;
  // The server is asked only when the loaded days do not fill the places: with 20 loaded and 23 to
  // show, another month is read. `readTimes` draws by itself, hence the `else`.
  if (shownDays > days.length && knownUntil < addDays(todayLocal(), bookableDays)) await readTimes();
  else drawTimes();
}

function choose(date: string, time?: string): void {
  // Noted before `chosen` is replaced. The focus moves to the first input only when no time was
  // set before, so changing the time does not pull the visitor away from the times.
  const isFirst = !chosen?.time;
  chosen = { date, time };
  // The element exists by now: `chooseService` draws the form before the day buttons can appear.
  byId('bookingError').classList.add('hidden');
  drawTimes();
  drawPerson();
  if (time && isFirst) byId('person').querySelector('input')?.focus();
}

/** What was typed stays when another time is chosen. */
function drawPerson(): void {
  const place = byId('person');
  place.classList.toggle('hidden', !chosen?.time);
  // The form is drawn once; later calls change only its visibility and the text of the button.
  if (!place.querySelector('form'))
    draw(
      place,
      html`<form class="stack" @submit=${book}><h2>Who is coming?</h2>
        <label class="field"><span>Name</span><input class="form-input" name="name" autocomplete="name" maxlength="100" required></label>
        <label class="field"><span>Email</span><input class="form-input" type="email" name="email" autocomplete="email" required></label>
        <label class="field"><span>Phone (optional)</span><input class="form-input" type="tel" name="phone" autocomplete="tel"></label>
        <label class="field"><span>Anything we should know? (optional)</span>
          <textarea class="form-textarea" name="notes" rows="2" maxlength="2000"></textarea></label>
        <p class="message message-error hidden" id="bookingError" role="alert"></p>
        <button class="btn btn-primary btn-wide" id="bookButton"></button></form>`,
    );
  if (chosen?.time) byId('bookButton').textContent = `Book ${whenText(chosen.date, chosen.time)}`;
}

const whenText = (date: string, time: string) =>
  `${dayText(date, { weekday: 'long', month: 'long', day: 'numeric' })} at ${formatTime(time)}`;

async function book(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const button = byId('bookButton') as HTMLButtonElement;
  const failure = byId('bookingError');
  const person = Object.fromEntries(new FormData(event.target as HTMLFormElement));
  // Blocks a second submit while the first is under way; `finally` releases the button whatever
  // the outcome.
  button.disabled = true;
  failure.classList.add('hidden');
  try {
    const when = { date: chosen!.date, start_time: chosen!.time };
    const { appointment } = await api<Booked>('POST', `${path}/book`, {
      body: { ...person, ...when, service_id: service!.id, request_key },
    });
    thank(appointment);
  } catch (error) {
    const refusal = error instanceof RequestError ? error : null;
    // An error that carries a `savedRecord` counts as booked: it is not reported as a taken time,
    // and the request key is kept.
    const isBooked = Boolean(refusal?.body.savedRecord);
    const isTaken = refusal?.status === 409 && !isBooked;
    failure.textContent = isTaken
      ? 'Somebody else has just taken this time. Please choose another one.'
      : sentenceOf(error);
    failure.classList.remove('hidden');
    // A refused request was answered: what is sent next is another one.
    if (refusal && !isBooked) request_key = newKey();
    if (isTaken) {
      // Clearing `knownUntil` makes `readTimes` begin at today again, where it would otherwise
      // append the next month to an outdated list.
      [days, knownUntil] = [[], ''];
      await readTimes();
    }
  } finally {
    button.disabled = false;
  }
}

/**
 * Takes the place of the whole card, form included. Booking again reloads the page, so all state
 * and the request key start afresh.
 */
function thank({ appointment_date, start_time, end_time, service_name }: Booked['appointment']): void {
  draw(
    byId('booking'),
    html`<h1 tabindex="-1">See you soon!</h1>
      <p class="message message-success" role="status"><strong>${service_name}</strong><br>${whenText(appointment_date, start_time)} – ${formatTime(end_time)}</p>
      ${page.default_location ? html`<p>${page.default_location}</p>` : nothing}
      ${page.branding?.phone ? html`<p class="text-muted">If you cannot come, please call ${page.branding.phone}.</p>` : nothing}
      <button type="button" class="btn" @click=${() => location.reload()}>Book another appointment</button>`,
  );
  // The submit button that was in use is gone with the form. The heading takes the focus instead,
  // which `tabindex="-1"` makes possible from script.
  byId('booking').querySelector('h1')!.focus();
}
