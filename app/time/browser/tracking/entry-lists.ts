// What the screen of recorded hours shows of them: one by one, those to bill, or each person's days.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { type BulkAction, type Column, RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { ListedTimeEntry, TimeEntryList, TimesheetRow } from '../../common/time-entries.ts';
import { projectLabel } from '../projects.ts';
import { billHours } from './bill-hours.ts';
import { editTimeEntry, openTimeEntryModal } from './entry-form.ts';
import { timeTrackingData } from './time-tracking-data.ts';

/**
 * Shows recorded hours in three ways inside `timeTrackingContent`, which must be in the document
 * by then. The list and the unbilled hours share one `RecordList`: `showList` stores the query in
 * `filters`, mounts a list if none is on screen and loads its first page, and every read joins
 * `filters` with what the list asks for. Each page read is also left in
 * `timeTrackingData.entries`, from where `renderTimeEntryRows` draws it again. The timesheet keeps
 * nothing: one request is summed and drawn as a plain table.
 */
const columns: readonly Column<ListedTimeEntry>[] = [
  { title: 'Date', className: 'col-date', show: (entry) => entry.entry_date },
  { title: 'Customer', show: (entry) => entry.customer_name ?? 'No customer' },
  { title: 'Project', className: 'roomy', show: projectOf },
  { title: 'Description', className: 'roomy', show: (entry) => entry.description ?? '' },
  { title: 'Who', className: 'col-type spare', show: (entry) => entry.user_name ?? '' },
  { title: 'Hours', className: 'col-hours amount', show: (entry) => formatNumber(entry.hours) },
  { title: 'Rate', className: 'col-amount spare', show: (entry) => entry.hourly_rate ?? 0 },
  { title: 'Total', className: 'col-amount', leads: true, show: (entry) => entry.total_amount ?? 0 },
  { title: 'Status', className: 'col-status', show: statusOf },
];
/** Among the unbilled hours all are. */
const billableColumn: Column<ListedTimeEntry> = {
  title: 'Billable',
  className: 'col-hours spare',
  show: ({ billable }) => (billable ? html`<span class="text-success" title="Billable">${icon('done')}</span>` : '–'),
};

/**
 * Hours typed in by hand have no `timer_start`, so a missing end alone doesn't make an entry a
 * running one.
 */
const isRunning = ({ timer_start, timer_end }: ListedTimeEntry) => timer_start !== null && timer_end === null;
/**
 * Invoiced entries and those of the time clock are closed to everybody. A contractor may change
 * only entries with their own `user_id`; without a signed-in user the comparison is with undefined
 * and fails.
 */
const mayChange = (entry: ListedTimeEntry) =>
  !entry.invoiced && entry.punch_id === null && (state.role !== 'contractor' || entry.user_id === state.user?.id);

/**
 * Kept outside the list because `read` needs it again for each further page, long after `showList`
 * has returned.
 */
let filters = new URLSearchParams();
let list: RecordList<ListedTimeEntry> | null = null;
/**
 * Once this element has left the document, the list in it is given up and the next `showList`
 * mounts another.
 */
let container: HTMLElement | null = null;

export function loadTimeEntryList(query: URLSearchParams): Promise<void> {
  return showList('list', query, []);
}

/** Whoever writes invoices ticks hours and bills them. */
export function loadUnbilledView(query: URLSearchParams): Promise<void> {
  // `set` replaces a value that is already there, so `invoiced=true` from the filters becomes
  // `false`. The caller's own query is changed by this.
  query.set('invoiced', 'false');
  query.set('billable', 'true');
  // A missing role becomes an empty text, which is not among these, so no bulk action is offered.
  const mayBill = ['admin', 'manager', 'accountant', 'bookkeeper'].includes(state.role ?? '');
  return showList('unbilled', query, mayBill ? [{ text: 'Create invoice', icon: 'invoice', run: billHours }] : []);
}

/** Draws the entries of `timeTrackingData` again. */
export function renderTimeEntryRows(): void {
  // Does nothing before a list has been mounted.
  list?.show({ rows: timeTrackingData.entries });
}

export async function loadTimesheetView(query: URLSearchParams): Promise<void> {
  const place = document.getElementById('timeTrackingContent')!;
  const reading = request<{ timesheet: TimesheetRow[] }>('GET', `/api/time-entries/timesheet?${query}`);
  // Without an answer nothing is drawn, and the place is left to whatever was asked for since.
  const answer = await latest(place, reading);
  if (!answer) return;
  const { timesheet } = answer;
  // The hours come as text, and a bare `+` would join them: 0 and "7.50" would give "07.50".
  // `Number` makes it 7.5.
  const sum = (key: 'entry_count' | 'total_hours' | 'billable_hours') =>
    timesheet.reduce((total, row) => total + Number(row[key]), 0);
  // Amounts are added as whole cents, since decimal fractions drift: 0.10 and 0.20 make 10 + 20 =
  // 30 cents, shown as 0.3, where adding them directly gives 0.30000000000000004. A day without an
  // amount counts as 0.
  const cents = timesheet.reduce((total, row) => total + (toCents(row.total_amount) ?? 0), 0);
  if (timesheet.length === 0) {
    draw(place, html`<div class="empty-state"><strong>No hours in this period</strong></div>`);
    return;
  }
  draw(
    place,
    html`<div class="table-wrap fills-view"><table class="table">
      <thead><tr><th class="col-date">Date</th><th>Who</th><th class="amount roomy">Entries</th><th class="amount">Hours</th>
        <th class="amount roomy">Billable</th><th class="amount">Amount</th></tr></thead>
      <tbody>${timesheet.map(
        (
          row,
        ) => html`<tr><td class="date">${formatDateDisplay(row.entry_date)}</td><td class="clip">${row.username}</td>
          <td class="amount roomy">${row.entry_count}</td><td class="amount leads">${formatNumber(row.total_hours)}</td>
          <td class="amount roomy">${formatNumber(row.billable_hours)}</td>${amountCell(row.total_amount)}</tr>`,
      )}</tbody>
      <tfoot><tr><td colspan="2">Total</td><td class="amount roomy">${sum('entry_count')}</td>
        <td class="amount">${formatNumber(sum('total_hours'))}</td><td class="amount roomy">${formatNumber(sum('billable_hours'))}</td>
        ${amountCell(cents / 100)}</tr></tfoot>
    </table></div>`,
  );
}

/** True when the entry is gone. */
export async function deleteTimeEntry(id: number): Promise<boolean> {
  return deleteRecord(`/api/time-entries/${id}`, 'time entry', 'Are you sure you want to delete this time entry?');
}

async function showList(
  view: 'list' | 'unbilled',
  query: URLSearchParams,
  bulkActions: readonly BulkAction<ListedTimeEntry>[],
): Promise<void> {
  // Has to come before `load`, whose `read` takes the filters from here.
  filters = query;
  // `showTimeTrackingView` empties the place on each change of tab, which disconnects the
  // container and leads to a new list. If only a filter changed, the mounted list is kept, and
  // `view` and `bulkActions` have no effect then.
  if (!container?.isConnected) {
    const place = document.getElementById('timeTrackingContent')!;
    draw(place, null);
    container = drawInto(place, html`<div></div>`);
    list = mountList(container, view, bulkActions);
  }
  // Other filters may leave fewer pages than the one on screen, so reading starts at the first
  // again.
  await list!.load(1);
}

/**
 * `view` decides the columns and the text for an empty list once, at mounting. `toSpliced` with -1
 * puts the billable column before the last one, Status, and returns a copy, so the shared
 * `columns` stay as they are for the unbilled view.
 */
const mountList = (
  place: HTMLElement,
  view: 'list' | 'unbilled',
  bulkActions: readonly BulkAction<ListedTimeEntry>[],
) =>
  new RecordList<ListedTimeEntry>(place, {
    records: 'hours',
    columns: view === 'list' ? columns.toSpliced(-1, 0, billableColumn) : columns,
    // Without a description a space would be left after the date; `trim` takes it off.
    nameOf: (entry) => `${formatDateDisplay(entry.entry_date)} ${entry.description ?? ''}`.trim(),
    async read(query) {
      // Both sets are strung together: `customer_id=7` here and `page=2` from the list ask for
      // `customer_id=7&page=2`. A name found in both would be sent twice, not replaced.
      const asked = new URLSearchParams([...filters, ...query]);
      const { timeEntries, pagination } = await request<TimeEntryList>('GET', `/api/time-entries?${asked}`);
      // Keeps the shared entries equal to the page on screen, which `renderTimeEntryRows` relies
      // on.
      timeTrackingData.entries = timeEntries;
      return { rows: timeEntries, pagination };
    },
    amountOf: (entry) => entry.total_amount ?? 0,
    ...(bulkActions.length > 0 && { bulkActions }),
    rowActions: [
      {
        text: 'Edit',
        icon: 'edit',
        run: ({ id }) => editTimeEntry(id),
        // A running entry still has 0 hours, so it can't be edited until its timer ends. It can be
        // deleted, as the next action asks for `mayChange` alone.
        isOffered: (entry) => mayChange(entry) && !isRunning(entry),
      },
      { text: 'Delete', icon: 'delete', run: ({ id }) => deleteTimeEntry(id), isOffered: mayChange },
    ],
    create: { text: 'New entry', icon: 'add', run: () => openTimeEntryModal() },
    empty:
      view === 'list'
        ? {
            icon: 'clock',
            title: 'No hours in this period',
            text: 'Record what was worked here, or choose other dates.',
          }
        : { icon: 'invoice', title: 'Nothing to bill', text: 'All billable hours of this period are on invoices.' },
  });

function projectOf({ project_name: name, project_code: code }: ListedTimeEntry): string {
  return name ? projectLabel({ name, code }) : '–';
}

/**
 * The first match wins, so the order matters. Approved hours of the time clock that are already
 * billed show as Invoiced, and a running billable entry shows as Running, not as Unbilled.
 */
function statusOf(entry: ListedTimeEntry): TemplateResult {
  if (entry.invoiced) return html`<span class="status status-paid" title="Locked">Invoiced</span>`;
  if (entry.punch_id !== null) return html`<span class="status">Time clock</span>`;
  if (isRunning(entry)) return html`<span class="status status-partial">Running</span>`;
  return entry.billable
    ? html`<span class="status status-pending">Unbilled</span>`
    : html`<span class="status">Not billable</span>`;
}
