// The brokerage's deals, the pending ones first.
import { html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { ListedDeal } from '../../common/deals.ts';
import { reOpenEditDeal, reOpenNewDeal } from './deal-form.ts';
import { dealStatus } from './deal-status.ts';
import { reFallThrough, reOpenCloseDeal, reOpenReceive, reReopenDeal, reSettleDifference } from './deal-steps.ts';

/**
 * These three tests decide which row actions a deal offers. They judge by the deal as it was
 * listed, so the list has to be read again after each step.
 */
const isPending = ({ status }: ListedDeal) => status === 'pending';
const isClosed = ({ status }: ListedDeal) => status === 'closed';
/**
 * The receipt has no status of its own: a deal stays closed, and only the id of the receipt's
 * entry tells that the check came in.
 */
const isReceived = (deal: ListedDeal) => deal.commission_received_transaction_id !== null;

/**
 * The status filter starts with Pending, so an empty list needn't mean that there are no deals.
 * That is why the last argument reads once more without filters: it is true only if there isn't a
 * single deal of whatever status.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedDeal, unknown>(
    pane,
    {
      records: 'deals',
      columns: [
        { title: 'Deal #', className: 'col-type roomy', show: (deal) => deal.deal_number },
        { title: 'Property', show: (deal) => deal.property_address },
        { title: 'Client', show: (deal) => [deal.customer_name, deal.side].filter(Boolean).join(', ') },
        { title: 'Status', className: 'col-status', show: (deal) => dealStatus(deal) },
        { title: 'Agent', className: 'col-type spare', show: (deal) => deal.agent_name ?? '' },
        { title: 'Price', className: 'col-amount spare', show: (deal) => deal.sale_price },
        { title: 'Gross Comm.', className: 'col-amount roomy', show: (deal) => deal.split.gross },
        { title: 'Brokerage Net', className: 'col-amount', leads: true, show: (deal) => deal.split.brokerageNet },
        { title: 'Close', className: 'col-date roomy', show: (deal) => deal.closed_date ?? deal.expected_closing_date },
      ],
      nameOf: (deal) => `${deal.deal_number} ${deal.property_address}`,
      search: { id: 'reDealSearch' },
      filters: html`<select class="form-select" id="reDealStatus" name="status" aria-label="Status">
        <option value="pending" selected>Pending</option><option value="closed">Closed</option>
        <option value="fell_through">Fell through</option><option value="">All</option></select>`,
      // Empty filters are left out and not sent as empty text. Searching "main" under All gives
      // q=main alone, so that deals of each status are found. The search is called q in the
      // request.
      async read(query) {
        const [q, status] = [query.get('search'), query.get('status')];
        return { rows: await readDeals({ ...(q && { q }), ...(status && { status }) }) };
      },
      // Opens closed deals as well, which the form then shows without letting them be changed. The
      // Edit action below is left out for those.
      open: (deal) => reOpenEditDeal(deal),
      rowActions: [
        { text: 'Close deal', icon: 'done', run: reOpenCloseDeal, isOffered: isPending },
        {
          text: 'Receive commission',
          icon: 'deposit',
          // The receipt modal takes an id, unlike the closing modal, which needs the whole deal
          // for its split. The action goes away once a receipt is posted, so a second check can't
          // be entered from here.
          run: (deal) => reOpenReceive(deal.id),
          isOffered: (deal) => isClosed(deal) && !isReceived(deal),
        },
        {
          text: 'Settle the difference',
          icon: 'scales',
          run: reSettleDifference,
          // Above 0 the check was short, below 0 it was over; both have to be settled. It is the
          // same test by which dealStatus shows "Paid short" or "Paid over".
          isOffered: (deal) => deal.commission_open !== 0,
        },
        { text: 'Reopen', icon: 'undo', run: reReopenDeal, isOffered: isClosed },
        { text: 'Edit', icon: 'edit', run: reOpenEditDeal, isOffered: (deal) => !isClosed(deal) },
        { text: 'Fell through', icon: 'void', run: (deal) => reFallThrough(deal.id), isOffered: isPending },
      ],
      create: { text: 'New Deal', icon: 'add', run: () => reOpenNewDeal() },
      empty: {
        icon: 'key',
        title: 'No deals here yet',
        text: 'A deal is one transaction — a listing or a buyer-side closing. Click + New Deal (top right), set the price, rate, and agent, and the commission split computes itself.',
      },
    },
    async () => (await readDeals({})).length === 0,
  );

/**
 * URLSearchParams escapes what was typed in the search. An empty object asks for all deals.
 */
const readDeals = (filters: Record<string, string>): Promise<ListedDeal[]> =>
  request('GET', `/api/realestate/deals?${new URLSearchParams(filters)}`);
