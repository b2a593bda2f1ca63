// All bookings, and what is done with one: its commission arrives, it is changed, or it goes.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { filterPanel } from '../../../frame/browser/records/list-templates.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { ListedBooking } from '../../common/bookings.ts';
import { agentShare } from '../../common/shares.ts';
import { agentOptions, bookingStatus, readTravelLists, statusTexts, supplierOptions } from '../travel-lists.ts';
import { travelDiagnoseBooking } from './booking-entries.ts';
import { travelEditBooking } from './edit-form.ts';
import { travelOpenReceive } from './receive-form.ts';

/** The server lists no more at once: the latest trips. */
const listedAtMost = 500;

/**
 * Looked up anew at each call, so the module can load before the pane stands in the page. From
 * mountList on the pane has to be there: the exclamation mark only quiets the compiler.
 */
const pane = () => document.getElementById('tvPane_bookings')!;
/**
 * Null until the first loadTravelBookings, then the same object for as long as the page lives.
 * That is why a second visit finds the filters as they were left.
 */
let list: RecordList<ListedBooking> | null = null;

// The company can change before the list was ever opened, hence the optional call.
onCompanyChanged(() => {
  list?.reset();
});

/** Reads the list under its filters, which stay as long as the page and the company. */
export async function loadTravelBookings(): Promise<void> {
  // Mounted once only. A second mountList would append another list and another note to the pane,
  // and the ids of the filters would stand in the page twice.
  list ??= mountList();
  const drawn = list;
  // The read is mapped to true, so a falsy answer can only come from latest itself. In that case
  // this call ends here and touches neither the choices nor the rows.
  if (
    !(await latest(
      drawn,
      readTravelLists().then(() => true),
    ))
  )
    return;
  // The agent and supplier selects are mounted empty. They get their options once the lists are
  // read, and before rows are asked for under the filters.
  offerChoices();
  // A search left in storage is used once. It is set to null before the list is filtered, so the
  // next opening takes the plain load. Only null means that there is none: an empty string would
  // still go through filter.
  const guest = readStored('travelBookingsInitialSearch');
  if (guest === null) return drawn.load();
  writeStored('travelBookingsInitialSearch', null);
  return drawn.filter({ search: guest });
}

/**
 * Calls filter with no values, where the stored search above hands one over. Before the first load
 * there is no list, and the promise just resolves.
 */
export const travelClearBookingFilters = async (): Promise<void> => list?.filter();

/** That they are required only tells the button of the panel whether one is set: no form checks them. */
const month = (
  label: string,
  from: string,
  to: string,
  ids: [string, string],
) => html`<div class="field"><span>${label}</span>
  <span class="date-range"><input class="form-input" type="month" required aria-required="false" name=${from} id=${ids[0]} aria-label="${label} from" placeholder="YYYY-MM">–
    <input class="form-input" type="month" required aria-required="false" name=${to} id=${ids[1]} aria-label="${label} to" placeholder="YYYY-MM"></span></div>`;

/**
 * Appends the place of the list and, below it, the note that read fills. The labels and row
 * actions rely on functions further down in the file, which works because this runs only after the
 * whole module has been evaluated.
 */
function mountList(): RecordList<ListedBooking> {
  const place = pane().appendChild(document.createElement('div'));
  const note = pane().appendChild(document.createElement('p'));
  note.className = 'text-muted';
  return new RecordList<ListedBooking>(place, {
    records: 'bookings',
    columns: [
      { title: 'Guest', show: ({ guest_name: guest }) => guest ?? 'No guest' },
      { title: 'Supplier', className: 'roomy', show: (booking) => booking.supplier_name },
      { title: 'Agent', className: 'roomy', show: (booking) => booking.agent_name },
      { title: 'Reference', className: 'col-number spare', show: (booking) => booking.booking_reference },
      { title: 'Travel start', className: 'col-date', show: (booking) => booking.travel_start ?? '–' },
      { title: 'Trip cost', className: 'col-amount spare', show: (booking) => booking.gross_trip_cost ?? '' },
      { title: 'Commission', className: 'col-amount', leads: true, show: (booking) => booking.commission_amount ?? '' },
      { title: 'Agent gets', className: 'col-amount roomy', show: shareOf },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf: nameOfBooking,
    search: { id: 'tvFltQ' },
    filters: html`<select class="form-select" name="status" id="tvFltStatus" aria-label="Status"><option value="">All statuses</option>
        ${Object.entries(statusTexts).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
      <select class="form-select" name="sales_rep_id" id="tvFltAgent" aria-label="Agent"></select>
      <select class="form-select" name="supplier_value_id" id="tvFltSupplier" aria-label="Supplier"></select>
      ${filterPanel(
        'Months',
        html`<div class="stack">${month('Travel date', 'travel_from', 'travel_to', ['tvFltTravelFrom', 'tvFltTravelTo'])}
          ${month('Commission period', 'period_start', 'period_end', ['tvFltPeriodFrom', 'tvFltPeriodTo'])}</div>`,
      )}`,
    // Turns the query of the list into that of the server: paging is dropped, since the rows come
    // in one answer, and search is sent as q. So page=2&limit=50&search=Lee&status=paid becomes
    // status=paid&q=Lee.
    async read(query) {
      // A copy, so the caller's query stays whole; the search is still read from it after it was
      // deleted here.
      const filters = new URLSearchParams(query);
      for (const name of ['page', 'limit', 'search']) filters.delete(name);
      // An empty search sends no q at all, not an empty one.
      if (query.get('search')) filters.set('q', query.get('search')!);
      const rows = await request<ListedBooking[]>('GET', `/api/travel/bookings?${filters}`);
      // The answer does not tell whether more exist, so exactly 500 rows already count as cut,
      // while 499 do not.
      const isCut = rows.length >= listedAtMost;
      // Drawn after each read, also with nothing: otherwise the note of a cut list would stay
      // under a shorter one.
      draw(note, isCut ? `These are the ${listedAtMost} latest trips. Filters find earlier ones.` : nothing);
      return { rows };
    },
    open: ({ id }) => travelEditBooking(id),
    rowActions: [
      {
        text: 'Receive commission',
        icon: 'deposit',
        // A booking with an empty status counts as booked.
        isOffered: ({ status }) => (status || 'booked') === 'booked',
        run: (booking) => travelOpenReceive(booking),
      },
      {
        text: 'Reverse receipt',
        icon: 'undo',
        // Only this one status. A booking that is paid or void is offered neither the receipt nor
        // its reversal.
        isOffered: ({ status }) => status === 'commission_received',
        run: (booking) => reverseReceipt(booking),
      },
      { text: 'Edit', icon: 'edit', run: ({ id }) => travelEditBooking(id) },
      { text: 'Show journal entries', icon: 'journal', reads: true, run: ({ id }) => travelDiagnoseBooking(id) },
      { text: 'Delete', icon: 'delete', run: (booking) => deleteBooking(booking) },
    ],
    empty: {
      icon: 'place',
      title: 'No bookings yet',
      text: 'Enter the first one under New Booking. Its commission is followed here until the supplier has paid and the agent has a share.',
    },
  });
}

/** The choices come from the server, what is chosen stays. */
function offerChoices(): void {
  // Runs on each load, so it has to cope with selects that are still empty and with ones where
  // something is chosen. Both must be in the page already, which mountList sees to.
  for (const [id, options] of [
    ['tvFltAgent', agentOptions('All agents')],
    ['tvFltSupplier', supplierOptions('All suppliers')],
  ] as const) {
    const select = document.getElementById(id) as HTMLSelectElement;
    // Taken before the options are drawn anew, because replacing them can change what is selected.
    const chosen = select.value;
    draw(select, options);
    // If the chosen agent or supplier is no longer among the options, the browser selects nothing
    // and the value reads as an empty string.
    select.value = chosen;
  }
}

/**
 * Leaves out what is null or empty: guest Lee with reference AB12 gives "Lee AB12", Lee alone
 * gives "Lee", and with neither the booking 7 is called "booking 7".
 */
const nameOfBooking = ({ id, guest_name, booking_reference }: ListedBooking): string =>
  [guest_name, booking_reference].filter(Boolean).join(' ') || `booking ${id}`;

/**
 * The share is worked out here from commission and percentage, in cents, with the same agentShare
 * that the receipt form uses. A missing commission counts as 0.
 */
const shareOf = ({ commission_amount: amount, agent_commission_percent: percent }: ListedBooking): string =>
  centsToDecimal(agentShare(toCents(amount) ?? 0, percent));

/**
 * Whether the books differ comes with the row; nothing is compared here.
 */
const statusOf = ({ status, books_differ: differs }: ListedBooking) =>
  html`${bookingStatus(status)}${
    differs
      ? html` <span class="text-warning" title="The journal has other amounts for this booking. Edit it to see why.">${icon('warning')}</span>`
      : nothing
  }`;

/**
 * The row actions have the whole booking at hand, the exported functions only an id. They fetch
 * the booking here first, since the questions are worded by its fields.
 */
const findBooking = (id: number): Promise<ListedBooking> =>
  request<{ booking: ListedBooking }>('GET', `/api/travel/bookings/${id}/diagnose`).then(({ booking }) => booking);

/**
 * Takes the same way as the row action once the booking is read. If reading fails, the promise
 * rejects before anything is asked.
 */
export const travelReverseReceipt = async (id: number): Promise<boolean> => reverseReceipt(await findBooking(id));

/**
 * The request is the same in both cases; booked_commission only decides the wording. Null means
 * that there is no deposit entry of the booking's own to delete, so the question must not announce
 * that.
 */
function reverseReceipt({ id, booked_commission: isEntered }: ListedBooking): Promise<boolean> {
  const entered =
    'Reverse the commission receipt? This deletes the deposit entry and returns the booking to Booked status.';
  return askAndSend({
    title: 'Reverse receipt',
    message:
      isEntered !== null
        ? entered
        : 'Return this booking to Booked status? The supplier’s payment stands in the imported books and stays there.',
    confirmText: 'Reverse',
    method: 'POST',
    path: `/api/travel/bookings/${id}/reverse-receipt`,
    done: 'Receipt reversed — booking is back to Booked',
    send: toBooks('delete'),
  });
}

export const travelDeleteBooking = async (id: number): Promise<boolean> => deleteBooking(await findBooking(id));

/**
 * For an imported booking the status plays no part in the question. For others a status with
 * consequences adds its paragraph: paid and commission_received have one, booked adds nothing.
 */
function deleteBooking(booking: ListedBooking): Promise<boolean> {
  const { id, status, synthesized_from_import: isImported } = booking;
  const stays = isImported
    ? 'Delete this booking? The imported entries that it was made of stay in the books.'
    : `Delete this booking and reverse its commission entry?${consequences[status] ?? ''}`;
  return deleteRecord(`/api/travel/bookings/${id}`, 'booking', stays, { send: toBooks('delete') });
}

/** What has moved stays in the books. */
const consequences: Record<string, string> = {
  commission_received: '\n\nThe supplier’s payment stays in the books, as commission income of its day.',
  paid: '\n\nThe supplier’s payment stays in the books as commission income, and what the agent got as an expense. The payout run keeps its total.',
};
