// What a customer of a travel agency has booked. The section shows only where the travel screens are and know of bookings.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { writeStored } from '../../../frame/browser/storage.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Party } from '../../../parties/browser/party-actions.ts';
import { showBookings } from '../places.ts';

/**
 * Shows a customer's travel totals and a few of their bookings, and leads to the full list.
 * Loading hides the section first and shows it again only when there is something to draw, so a
 * missing travel screen, a failed request or a customer without bookings leaves it hidden. The
 * customer is remembered in a module variable, from which the links take the name to search for.
 */
interface TravelSummary {
  booking_count: number;
  gross_total: number | string;
  commission_total: number | string;
  bookings: TravelBooking[];
}

interface TravelBooking {
  id: number;
  booking_reference: string | null;
  supplier_name: string | null;
  travel_start: string | null;
  gross_trip_cost: number | string;
  status: string | null;
}

const shownAtMost = 5;
/**
 * Maps a status to the ending of its style class and the text shown. The keys are lower case,
 * which the lookup in bookingRow relies on.
 */
const statuses: Record<string, [look: string, text: string]> = {
  booked: ['draft', 'Booked'],
  commission_received: ['pending', 'Received'],
  paid: ['paid', 'Paid'],
  void: ['void', 'Void'],
};

let shownFor: Party | null = null;

export async function loadCustomerTravelSummary(customer: Party): Promise<void> {
  // Set before anything can return early, so that the links never search for the customer viewed
  // before.
  shownFor = customer;
  const place = document.getElementById('customerTravelActivity')!;
  // Hidden before the request, or the bookings of the last customer would stand under the new name
  // while it runs.
  place.classList.add('hidden');
  // Without a screen that can show bookings the request is spared.
  if (!showBookings.content) return;
  try {
    const reading = request<TravelSummary>('GET', `/api/travel/customer-summary/${customer.id}`);
    const summary = await latest(place, reading);
    if (summary && summary.booking_count > 0) renderCustomerTravelActivityPanel(place, summary);
  } catch (error) {
    // The section is an extra in the customer's view, so a failure is logged and not shown to the
    // user.
    console.error('The bookings could not be read:', error);
  }
}

export function renderCustomerTravelActivityPanel(place: HTMLElement, summary: TravelSummary): void {
  // Amounts may be numbers or text; one that gives no cents is shown as zero.
  const money = (amount: number | string) => formatMoney(toCents(amount) ?? 0);
  draw(
    place,
    html`<h2>Travel <span class="count">${summary.booking_count} booked</span></h2>
      <dl class="facts"><div><dt>Trips</dt><dd>${money(summary.gross_total)}</dd></div>
        <div><dt>Commission</dt><dd>${money(summary.commission_total)}</dd></div></dl>
      <ul class="plain-list">${summary.bookings.slice(0, shownAtMost).map((booking) => bookingRow(booking, money))}</ul>
      <button type="button" class="btn-link" @click=${travelOpenBookingsForCustomer}>All bookings</button>`,
  );
  // Shown only after drawing, so no empty or outdated section appears.
  place.classList.remove('hidden');
}

/** Shows the bookings, filtered by the customer's name. */
export async function travelOpenBookingsForCustomer(): Promise<void> {
  if (!shownFor) return;
  // The search has to be stored before the screen opens, as the name isn't handed over in the
  // call.
  writeStored('travelBookingsInitialSearch', shownFor.customer_name);
  await showBookings.content?.();
}

function bookingRow(booking: TravelBooking, money: (amount: number | string) => string): Content {
  // 'PAID' is lowered to 'paid' and found. A missing status becomes empty text, and like an
  // unknown one it is shown as booked.
  const [look, text] = statuses[booking.status?.toLowerCase() ?? ''] ?? statuses.booked!;
  // Takes the first that isn't empty: with neither reference nor supplier, booking 12 reads
  // "Booking 12".
  const trip = booking.booking_reference || booking.supplier_name || `Booking ${booking.id}`;
  // A row opens the same filtered list as the button below it, not the single booking.
  return html`<li><a href="#" role="button" @click=${(event: Event) => {
    event.preventDefault();
    void travelOpenBookingsForCustomer();
  }}><span>${trip}<small>${formatDateDisplay(booking.travel_start)}
    <span class="status status-${look}">${text}</span></small></span>
    <span class="amount">${money(booking.gross_trip_cost)}</span></a></li>`;
}
