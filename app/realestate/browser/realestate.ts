// A broker's and landlord's workspace: deals, flats, and the money of others.
import { html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { request } from '../../frame/browser/request.ts';
import { mountTabbedView } from '../../frame/browser/tabbed-view.ts';
import { showContent } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { ListedDeal } from '../common/deals.ts';
import { onRealEstateChanged, realEstateChanged } from './changes.ts';
import { reOpenEditDeal, reOpenNewDeal } from './deals/deal-form.ts';
import './help-tips.ts';
import { reOpenNewProperty } from './properties/property-forms.ts';

/**
 * Puts the real estate workspace together from four tabs and two buttons that stay the same across
 * them. The code of a tab is imported only when its load function is called. The view follows
 * changes in real estate as well as in the journal, since the tabs show sums that come from both.
 * The other exports lead into this view from elsewhere or announce a change.
 */
export const realEstateShowTab = mountTabbedView('real-estate', {
  prefix: 're',
  actions: html`<button type="button" class="btn writes" @click=${() => reOpenNewProperty()}>${icon('add')}Property</button>
    <button type="button" class="btn btn-primary writes" @click=${() => reOpenNewDeal()}>${icon('add')}New Deal</button>`,
  tabs: [
    { key: 'deals', title: 'Deals', load: () => import('./deals/deals.ts') },
    { key: 'pm', title: 'Properties & Leases', load: () => import('./properties/properties.ts') },
    { key: 'deposits', title: 'Escrow & Deposits', load: () => import('./properties/escrow.ts') },
    { key: 'reports', title: 'Reports', load: () => import('./deals/pipeline.ts') },
  ],
  follows: [onRealEstateChanged, onJournalChanged],
});

export const loadRealEstateDashboard = (): Promise<void> => showContent('real-estate');
/** Leads from a journal entry to the deal that has posted it. */
export async function openDeal(id: number): Promise<void> {
  // The list is requested while the tab is being shown, and the form opens only when both are
  // done, so it appears over the deals.
  const [deals] = await Promise.all([
    request<ListedDeal[]>('GET', '/api/realestate/deals'),
    showContent('real-estate', { tab: 'deals' }),
  ]);
  const deal = deals.find((each) => each.id === id);
  // An id that is not in the list opens no form and leaves the user at the deals.
  if (deal) await reOpenEditDeal(deal);
}

/**
 * Loads nothing itself: it announces a change, and whoever follows it reloads.
 */
export const reReloadDeals = (): Promise<void> => realEstateChanged();
