// A travel agency's workspace: a new booking, those that there are, the agents' commissions, and what all of it comes to.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, html } from '../../frame/browser/draw.ts';
import { mountView, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { vxUi } from '../../nonprofit/browser/kit/vx-ui.ts';
import { showBookingForm } from './bookings/booking-form.ts';
import { loadTravelBookings } from './bookings/booking-list.ts';
import { loadPayoutHistory, loadPayoutsPane } from './payouts/payouts.ts';
import { loadTravelReports } from './reports.ts';
import styles from './travel.css' with { type: 'text' };

addStyles(styles);
vxUi.injectStyles();

const view = 'travel';
/**
 * Goes both into the markup of the tab bar and into activateTab, so the two must be given the same
 * one.
 */
const prefix = 'tv';

interface Tab {
  key: string;
  label: string;
  /** Runs each time that the tab opens. */
  show(): unknown;
  /** After a change of the books: reads again what the tab shows, and leaves what is being typed there. */
  follow?(): unknown;
}

/**
 * The first tab is also the fallback for an unknown key. Entry has no `follow`, so a change of the
 * books leaves a half-typed booking alone, and payouts reads only its history again, not the whole
 * pane.
 */
const tabs: readonly Tab[] = [
  { key: 'entry', label: 'New Booking', show: showBookingForm },
  { key: 'bookings', label: 'Bookings', show: loadTravelBookings, follow: loadTravelBookings },
  { key: 'payouts', label: 'Pay Commissions', show: loadPayoutsPane, follow: loadPayoutHistory },
  { key: 'reports', label: 'Reports', show: loadTravelReports, follow: loadTravelReports },
];
/**
 * The journal listener below asks this for what to read again. It has to be set before the view is
 * mounted, whose tab bar is drawn with its key.
 */
let shown = tabs[0]!;

const section = mountView(view, {
  purpose: 'Record a booking once — Corvanta posts the commission entry and feeds your supplier & agent reports.',
  body: html`<div id="travelTabs">${vxUi.tabs(prefix, tabs, shown.key)}</div>`,
});
for (const tab of section.querySelectorAll<HTMLElement>('.vx-tab'))
  tab.addEventListener('click', () => void travelShowTab(tab.dataset.tab!));

// A tab asked for by the caller goes before the one in the address, and without either the booking
// form opens.
registerView(view, {
  onShow: ({ tab }: { tab?: string } = {}, place: Place = {}) => travelShowTab(tab ?? place.tab ?? 'entry'),
});
// `shown` is looked up when the change comes, not when the listener is registered, so it is the
// tab open at that moment that follows.
onJournalChanged(whileShown(view, () => shown.follow?.()));

export const loadTravelDashboard = (): Promise<void> => showContent(view);
export const openBookings = (): Promise<void> => showContent(view, { tab: 'bookings' });
export const openPayouts = (): Promise<void> => showContent(view, { tab: 'payouts' });

/**
 * `shown` is set before the tab loads, so a change of the books meanwhile already reaches the new
 * tab. The entry tab is noted as an empty text, which matches no key when it is read back and so
 * leads to the first tab again.
 */
export async function travelShowTab(key: string): Promise<void> {
  shown = tabs.find((tab) => tab.key === key) ?? tabs[0]!;
  vxUi.activateTab(prefix, tabs, shown.key);
  notePlace(view, { tab: shown.key === 'entry' ? '' : shown.key });
  await shown.show();
}
