/*
 * Ties the booking addresses of the API to the functions that answer them, handing each the
 * caller's company or, for writes, the author. Reads go straight to their queries. Entering,
 * changing and receiving a commission carry a body and run through `postOnce`, while deleting and
 * reversing a receipt have none to pass on and run in a `journalTransaction`; both supply the
 * client that the work is done with.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { diagnoseBooking, diagnoseBookings, listBookings, summarizeCustomer } from './booking-reads.ts';
import { changeBooking, createBooking, deleteBooking } from './bookings.ts';
import { receiveCommission, reverseReceipt } from './receipts.ts';

const bookingId = (call: CompanyCall) => pathId(call, 'Booking not found');

export const bookingRoutes: Route[] = [
  { method: 'GET', path: '/api/travel/bookings', handle: ({ companyId, query }) => listBookings(companyId, query) },
  {
    method: 'POST',
    path: '/api/travel/bookings',
    handle: async (call) =>
      created(await postOnce(call.companyId, call.body, (client) => createBooking(client, authorOf(call), call.body))),
  },
  {
    method: 'PATCH',
    path: '/api/travel/bookings/:id',
    handle: (call) => {
      const id = bookingId(call);
      // The id is spread in last, so it wins over an id in the body, and the same change to two
      // bookings looks different to `postOnce`. `changeBooking` itself gets the body as it came.
      return postOnce(call.companyId, { ...call.body, id }, (client) =>
        changeBooking(client, authorOf(call), id, call.body),
      );
    },
  },
  {
    method: 'DELETE',
    path: '/api/travel/bookings/:id',
    handle: async (call) => {
      // Read before the transaction, so a refused id opens none.
      const id = bookingId(call);
      const reopenedYears = await journalTransaction((client) => deleteBooking(client, authorOf(call), id));
      return { message: 'Booking deleted', reopenedYears };
    },
  },
  {
    method: 'POST',
    path: '/api/travel/bookings/:id/receive-commission',
    handle: (call) => {
      const id = bookingId(call);
      return postOnce(call.companyId, { ...call.body, id }, (client) =>
        receiveCommission(client, authorOf(call), id, call.body),
      );
    },
  },
  {
    method: 'POST',
    path: '/api/travel/bookings/:id/reverse-receipt',
    handle: async (call) => {
      const id = bookingId(call);
      const reopenedYears = await journalTransaction((client) => reverseReceipt(client, authorOf(call), id));
      return { success: true, reopenedYears };
    },
  },
  {
    method: 'GET',
    path: '/api/travel/bookings/:id/diagnose',
    handle: (call) => diagnoseBooking(call.companyId, call.userRole, bookingId(call)),
  },
  { method: 'GET', path: '/api/travel/diagnose-bookings', handle: ({ companyId }) => diagnoseBookings(companyId) },
  {
    method: 'GET',
    path: '/api/travel/customer-summary/:customerId',
    // An id that reads as null is refused by `summarizeCustomer`.
    handle: ({ companyId, params }) => summarizeCustomer(companyId, readId(params.customerId)),
  },
];
