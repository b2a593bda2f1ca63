// The hours worked for customers and on projects: as a list, by days, or those that nobody has billed yet. Whoever runs the
// time clock reviews its punches here too.

import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { field, fillFields, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { isAtHome, mayNameUsers } from '../../../frame/browser/requests/remote-client.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { managesClock } from '../../common/time-clock.ts';
import { onHoursChanged } from '../changes.ts';
import { projectLabel, readActiveProjects } from '../projects.ts';
import { mount as mountPunchPanel } from '../punch/punch-panel.ts';
import { openTimeEntryModal } from './entry-form.ts';
import { loadTimeEntryList, loadTimesheetView, loadUnbilledView } from './entry-lists.ts';
import styles from './time-tracking.css' with { type: 'text' };
import { type TimeView, timeTrackingData } from './time-tracking-data.ts';
import { checkActiveTimer, stopActiveTimer, stopAllTimers } from './timer.ts';

// Runs the screen of recorded hours: its tabs, its filters and the place where the chosen view is
// drawn. Showing the screen fills the filters once per company, looks for a running timer and
// opens the view named by `timeTrackingData.currentView`. `showTimeTrackingView` adapts the
// filters to a tab and empties the place; `applyTimeTrackingFilters` then turns the form into a
// query and passes it to that view's loader. Changed filters and changed hours go through the same
// function, so they read the current view anew. The approvals draw themselves and take no query.
addStyles(styles);
publishValue('timeTrackingData', () => timeTrackingData);

/**
 * The tabs appear in this order. `showTimeTrackingView` finds each button by its `id` to mark the
 * chosen one.
 */
const views: readonly { view: TimeView; id: string; title: string }[] = [
  { view: 'list', id: 'btnViewList', title: 'All hours' },
  { view: 'timesheet', id: 'btnViewTimesheet', title: 'Timesheet' },
  { view: 'unbilled', id: 'btnViewUnbilled', title: 'Unbilled' },
  { view: 'approvals', id: 'btnViewApprovals', title: 'Time clock' },
];

/**
 * Must run before the lookups below, which find the elements it creates. The `name` of each field
 * becomes the name of a query parameter, so renaming one changes what the server is asked. One
 * `change` listener on the form serves all its fields, as the event bubbles up; `submit` is held
 * back because Enter in a field would otherwise load the page anew.
 */
const section = mountView('time-tracking', {
  actions: html`<button type="button" class="btn btn-primary writes" @click=${() => openTimeEntryModal()}>${icon('add')}New entry</button>`,
  tabs: views.map(
    ({ view, id, title }) => html`<button type="button" class="tab" role="tab" id=${id}
      @click=${() => showTimeTrackingView(view)}>${title}</button>`,
  ),
  body: html`<form class="toolbar filters" role="search" id="timeFilters" @change=${() => applyTimeTrackingFilters()}
      @submit=${(event: Event) => event.preventDefault()}>
      <span class="date-range"><input class="form-input" type="date" id="timeFilterStartDate" name="start_date" aria-label="From">
        to <input class="form-input" type="date" id="timeFilterEndDate" name="end_date" aria-label="To"></span>
      <span class="time-customer-filter"><select id="timeFilterCustomer" name="customer_id" aria-label="Customer"></select></span>
      <select class="form-select" id="timeFilterProject" name="project_id" aria-label="Project"><option value="">All Projects</option></select>
      <select class="form-select" id="timeFilterUser" name="user_id" aria-label="User"><option value="">All Users</option></select>
      <select class="form-select" id="timeFilterInvoiced" name="invoiced" aria-label="Billed">
        <option value="">Billed or not</option><option value="true">Invoiced</option><option value="false">Unbilled</option></select>
    </form>
    <div id="timeTrackingContent"></div>`,
});
const filters = document.getElementById('timeFilters') as HTMLFormElement;
const content = document.getElementById('timeTrackingContent')!;
customerPicker(document.getElementById('timeFilterCustomer') as HTMLSelectElement, {
  placeholder: 'All Customers',
  waits: true,
});
// `onShow` and the timer look up the elements this creates, so it has to run before the view is
// first shown.
placeWhatRuns();

/** The filters belong to the books whose customers and projects they name. */
let filledFor: number | null = null;

registerView('time-tracking', {
  async onShow() {
    // Those who only read hours aren't let in by the server.
    const reviewsPunches = managesClock(state.role ?? '') || state.role === 'accountant';
    document.getElementById('btnViewApprovals')!.classList.toggle('hidden', !reviewsPunches);
    // The view is remembered between showings, while the role may have changed with the company.
    // Without this the screen could open on a tab that is hidden.
    if (!reviewsPunches && timeTrackingData.currentView === 'approvals') timeTrackingData.currentView = 'list';
    // Compared before the next line overwrites it. Coming back to the screen with the same company
    // keeps the dates and choices that were set.
    const isNew = filledFor !== state.companyId;
    filledFor = state.companyId;
    // Not awaited here, yet the dates are already set when this call returns, since an async
    // function runs up to its first `await` at once. The view opened below therefore reads with
    // the right period, while projects and users are still on their way.
    const choices = isNew ? loadTimeTrackingFilters() : null;
    const clock = document.getElementById('timePunchPanel')!;
    // An accountant has no clock at the client's.
    clock.classList.toggle('hidden', !isAtHome());
    if (isAtHome()) void mountPunchPanel(clock);
    await Promise.all([choices, checkActiveTimer(), showTimeTrackingView(timeTrackingData.currentView)]);
  },
});
onHoursChanged(whileShown('time-tracking', applyTimeTrackingFilters));
// Customers, projects and users of the former company mean nothing in the next one. With
// `filledFor` at null the next showing sets the dates and reads the choices again.
onCompanyChanged(() => {
  filters.reset();
  filledFor = null;
});

/** Sets this month, and offers users and projects. A list that can't be read keeps its choices. */
export async function loadTimeTrackingFilters(): Promise<void> {
  fillFields(filters, { start_date: firstOfMonth(), end_date: todayLocal() });
  await Promise.all([
    offer('timeFilterProject', 'All Projects', async () =>
      (await readActiveProjects()).map((project) => ({ id: project.id, label: projectLabel(project) })),
    ),
    offer('timeFilterUser', 'All Users', async () => {
      // Nobody else may read the list of users.
      if (!mayNameUsers() || !managesClock(state.role ?? '')) return [];
      // Whoever got the empty list above is left with 'All Users' as the only choice.
      const users = await request<{ id: number; username: string }[]>('GET', `/api/companies/${state.companyId}/users`);
      return users.map(({ id, username }) => ({ id, label: username }));
    }),
  ]);
}

/**
 * Keeps the first eight characters, year and month with their hyphens, and puts 01 for the day: a
 * date ending in -17 gives the same month ending in -01.
 */
const firstOfMonth = () => `${todayLocal().slice(0, 8)}01`;

export async function showTimeTrackingView(view: TimeView): Promise<void> {
  // In the first days of a month nearly all that is still to be billed is older.
  const start = field('timeFilterStartDate');
  // Only the start that was set by default is cleared; a date the user chose stays. Leaving the
  // unbilled hours puts the first of the month back into an empty field. Setting a value from code
  // fires no `change` event, so this doesn't read the view an extra time.
  if (view === 'unbilled' && start.value === firstOfMonth()) start.value = '';
  else if (view !== 'unbilled' && start.value === '') start.value = firstOfMonth();
  // Set before anything is read, since `applyTimeTrackingFilters` picks the loader by it.
  timeTrackingData.currentView = view;
  for (const { view: each, id } of views) document.getElementById(id)!.ariaSelected = String(each === view);
  filters.classList.toggle('hidden', view === 'approvals');
  // The unbilled hours are found by what they are.
  document.getElementById('timeFilterInvoiced')!.classList.toggle('hidden', view !== 'list' && view !== 'timesheet');
  document.getElementById('timeFilterProject')!.classList.toggle('hidden', view === 'timesheet');
  // What is still read for the view before belongs nowhere any more.
  askFor(content);
  // Also takes the mounted list out of the document, by which `showList` knows that it must build
  // one with the columns and actions of the new view.
  draw(content, null);
  if (view === 'approvals') await (await import('../review/approvals.ts')).show(content);
  else await applyTimeTrackingFilters();
}

/** Reads the view on screen anew, with what is set above it. */
export async function applyTimeTrackingFilters(): Promise<void> {
  // Fields left empty are dropped: no customer and project 5 give just `project_id=5`, not an
  // empty `customer_id` beside it.
  const query = new URLSearchParams(Object.entries(readForm(filters)).filter(([, value]) => value));
  try {
    // Each loader is awaited inside the `try`, or its failure would pass the `catch` by. For the
    // approvals no branch matches and nothing is read.
    if (timeTrackingData.currentView === 'list') await loadTimeEntryList(query);
    else if (timeTrackingData.currentView === 'timesheet') await loadTimesheetView(query);
    else if (timeTrackingData.currentView === 'unbilled') await loadUnbilledView(query);
  } catch (error) {
    // A read that was broken off is no failure the user needs to hear of.
    if (!isAborted(error)) showFailure(error, 'Error loading data: ', 'Error loading data');
  }
}

/** Above the tabs, since it is the same whatever they show. */
function placeWhatRuns(): void {
  const place = document.createElement('div');
  place.className = 'toolbar time-running';
  section.querySelector('.content-body')!.prepend(place);
  // Drawn once. Afterwards the timer writes its texts straight into these elements by their ids
  // and shows or hides the widget, which starts out hidden.
  draw(
    place,
    html`<div id="timePunchPanel"></div>
      <div id="activeTimerWidget" class="time-now hidden"><span class="tcm-dot on"></span>
        <div><strong id="activeTimerCustomer"></strong><p class="text-muted" id="activeTimerDescription"></p></div>
        <span class="elapsed" id="activeTimerElapsed"></span>
        <button type="button" class="btn" @click=${stopActiveTimer}>Stop</button>
        <button type="button" class="btn btn-quiet" @click=${stopAllTimers}>Stop all</button></div>`,
  );
}

async function offer(id: string, all: string, read: () => Promise<{ id: number; label: string }[]>): Promise<void> {
  try {
    // Awaited before anything is drawn, so a failed read leaves the options that were there.
    const choices = await read();
    // The first option has an empty value, which `applyTimeTrackingFilters` leaves out of the
    // query: nothing is narrowed down.
    draw(field(id), [
      html`<option value="">${all}</option>`,
      ...choices.map((each) => html`<option value=${each.id}>${each.label}</option>`),
    ]);
  } catch (error) {
    // Caught here so that one failed list neither stops the other nor makes
    // `loadTimeTrackingFilters` fail.
    console.warn(`${all} could not be read:`, error);
  }
}
