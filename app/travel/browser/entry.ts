// What travel agencies find in the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { request } from '../../frame/browser/request.ts';
import { travelUtilities } from '../../imports/browser/places.ts';
import type { Dimension } from '../../ledger/common/dimensions.ts';
import { showBookings } from '../../receivables/browser/places.ts';

/**
 * These are functions so that a module is fetched only when something in it is first needed. Later
 * calls get the same module again, with its state, such as the mounted list of bookings.
 */
const workspace = () => import('./workspace.ts');
const form = () => import('./bookings/booking-form.ts');
const bookings = () => import('./bookings/booking-list.ts');
const receipts = () => import('./bookings/receive-form.ts');
const edit = () => import('./bookings/edit-form.ts');
const entries = () => import('./bookings/booking-entries.ts');
const payouts = () => import('./payouts/payouts.ts');
const history = () => import('./history/history.ts');
const gross = () => import('./history/gross.ts');
const stub = () => import('./payouts/stub.ts');

/** Their dimension comes with the first look at the workspace, before there is any booking. */
async function worksWithSuppliers(): Promise<boolean> {
  // A failed request counts as having no suppliers: the section is then not offered, and no error
  // reaches the caller.
  const reading = request<{ dimensions: Dimension[] }>('GET', '/api/tracking-dimensions');
  const answer = await reading.catch(() => null);
  return answer?.dimensions.some((dimension) => dimension.dimension_key === 'supplier') ?? false;
}

/**
 * The published names are plain strings that have to match the exports of the module beside them,
 * so renaming an export means changing it here too. Of the owners, a booking is opened by its id,
 * while a payout run leads to the payouts as a whole and ignores the id.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'travel',
      contentId: 'travelContainer',
      title: 'Travel Bookings',
      icon: 'place',
      group: 'Sales',
      edition: 'travel_agency',
      load: workspace,
    },
  ],
  published: [
    offer(workspace, 'loadTravelDashboard', 'travelShowTab'),
    offer(form, 'refreshBookingDropdowns', 'travelRecalc', 'travelSaveBooking', 'travelScanConfirmation'),
    offer(bookings, 'loadTravelBookings', 'travelClearBookingFilters', 'travelDeleteBooking', 'travelReverseReceipt'),
    offer(receipts, 'travelOpenReceive'),
    offer(edit, 'travelEditBooking'),
    offer(entries, 'travelDiagnoseBooking', 'travelCopyDiag'),
    offer(payouts, 'loadPayoutsPane', 'loadPayoutHistory', 'travelVoidPayout', 'travelDeletePayout'),
    offer(stub, 'travelOpenStub', 'travelCloseStub', 'travelPrintStub'),
    offer(() => import('./reports.ts'), 'loadTravelReports'),
    offer(history, 'openTravelHistoricalSynthesis', 'travelSynthShowStep'),
    offer(gross, 'openTravelBackfillGross', 'travelBackfillGrossCommit'),
  ],
  settings: [
    {
      section: 'preferences',
      title: 'Travel suppliers',
      isOffered: worksWithSuppliers,
      // Imported only when the section is shown; deciding whether to offer it does not need the
      // module.
      show: async (container) => (await import('./supplier-settings.ts')).showSupplierRates(container),
    },
  ],
  owners: {
    'travel booking': async (id) => (await edit()).travelEditBooking(id),
    'commission payout run': async () => (await workspace()).openPayouts(),
  },
  fills: [
    fill(showBookings, async () => (await workspace()).openBookings()),
    fill(travelUtilities, {
      // The import has to finish first: loading gross.ts is what mounts its modal, and opening
      // relies on that.
      synthesizeBookings: async () => (await history()).openTravelHistoricalSynthesis(),
      backfillGross: async () => (await gross()).openTravelBackfillGross(),
    }),
  ],
};
