// What a customer was offered, as a tab of their view.
import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import type { ListedEstimate } from '../../common/estimates.ts';
import { estimateStatusBadge } from './estimate-status.ts';

/**
 * Keeps one list of estimates for the customer's tab and reuses it for whichever customer is
 * loaded. loadCustomerEstimates records the customer, mounts the list if there is none yet, and
 * then loads it. The list's read callback takes the recorded id from this module's state, so the
 * id has to be set before the load starts.
 */
let customerId: number;
let list: RecordList<ListedEstimate> | null = null;

export async function loadCustomerEstimates(customer: number): Promise<void> {
  // Must be compared before customerId is overwritten on the next line. On the first call
  // customerId is still undefined, so the answer is true and the load gets 1.
  const isOther = customer !== customerId;
  customerId = customer;
  list ??= mountList();
  await list.load(isOther ? 1 : undefined);
}

const mountList = () =>
  new RecordList<ListedEstimate>(document.getElementById('customerEstimatesTab')!, {
    records: 'estimates',
    columns: [
      { title: 'Number', className: 'col-number', show: (estimate) => estimate.estimate_number },
      { title: 'Date', className: 'col-date', show: (estimate) => estimate.estimate_date },
      { title: 'Expires', className: 'col-date roomy', show: (estimate) => estimate.expiration_date ?? '' },
      {
        title: 'Total',
        className: 'col-amount',
        leads: true,
        show: (estimate) => listedAmount(estimate.total_amount, estimate.currency),
      },
      { title: 'Status', className: 'col-status', show: estimateStatusBadge },
    ],
    nameOf: (estimate) => estimate.estimate_number,
    async read(query) {
      type Answer = { estimates: ListedEstimate[]; pagination: Pagination };
      // customerId is read when the request is made, not when the list is mounted, so one mounted
      // list can serve customer after customer.
      const answer = await request<Answer>('GET', `/api/estimates?customer_id=${customerId}&${query}`);
      return { rows: answer.estimates, pagination: answer.pagination };
    },
    open: async ({ id }) => (await import('./estimate-view.ts')).openEstimateDetailModal(id),
    empty: { icon: 'estimate', title: 'No estimates', text: 'This customer was offered nothing yet.' },
  });
