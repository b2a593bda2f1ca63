// All estimates of the open company, newest first, and how many of them still wait for an answer.

import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { html } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { type EstimateSummary, estimateStatuses, type ListedEstimate } from '../../common/estimates.ts';
import { onEstimatesChanged } from '../changes.ts';
import { deleteEstimate } from './estimate-actions.ts';
import { estimateStatusBadge } from './estimate-status.ts';
import { checkEstimateAcceptances } from './signatures.ts';

/**
 * Mounted once, when the module is loaded. The list follows two signals, changes in the journal
 * and changes of estimates, so a saved, answered or billed estimate needs no call from here to
 * show up.
 */
export const estimateList = mountRecordList<ListedEstimate, EstimateSummary>('estimates', {
  records: 'estimates',
  follows: [onJournalChanged, onEstimatesChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (estimate) => estimate.estimate_number },
    { title: 'Customer', show: (estimate) => estimate.customer_name ?? 'N/A' },
    { title: 'Date', className: 'col-date roomy', show: (estimate) => estimate.estimate_date },
    { title: 'Expires', className: 'col-date spare', show: (estimate) => estimate.expiration_date ?? '' },
    {
      title: 'Billed',
      className: 'col-amount spare',
      // Both amounts of a row are shown in the estimate's own currency.
      show: (estimate) => listedAmount(estimate.total_invoiced, estimate.currency),
    },
    {
      title: 'Total',
      className: 'col-amount',
      leads: true,
      show: (estimate) => listedAmount(estimate.total_amount, estimate.currency),
    },
    { title: 'Status', className: 'col-status', show: estimateStatusBadge },
  ],
  nameOf: (estimate) => estimate.estimate_number,
  figures: [
    { title: 'Estimates', id: 'estimateTotalCount', count: (summary) => summary.count },
    { title: 'Total value', id: 'estimateTotalValue', amount: (summary) => summary.total },
    { title: 'Pending', id: 'estimatePendingCount', count: (summary) => summary.pending },
    { title: 'Converted', id: 'estimateConvertedCount', count: (summary) => summary.converted },
  ],
  search: {},
  filters: html`<span><select id="estimateFilterCustomer" name="customer_id" aria-label="Customer"></select></span>
    <select class="form-select" id="estimateFilterStatus" name="status" aria-label="Status"><option value="">All statuses</option>
      ${estimateStatuses.map((status) => html`<option value=${status}>${capitalize(status)}</option>`)}</select>`,
  // The query comes from the list and carries the filters under the name attributes of their
  // fields, customer_id and status, so those names must match what the server reads.
  async read(query) {
    const answer = await request<{ estimates: ListedEstimate[]; pagination: Pagination; summary: EstimateSummary }>(
      'GET',
      `/api/estimates?${query}`,
    );
    // The summary is taken from the answer and not added up from the rows, which are one page of
    // the estimates.
    return { rows: answer.estimates, pagination: answer.pagination, summary: answer.summary };
  },
  // The view is imported when an estimate is first opened, so the list can be shown without
  // loading it. The form below is treated alike.
  open: async ({ id }) => (await import('./estimate-view.ts')).openEstimateDetailModal(id),
  rowActions: [
    {
      text: 'Edit',
      icon: 'edit',
      // A converted estimate lives on as an invoice, so it is offered neither for editing nor for
      // deletion; the server refuses the deletion as well.
      isOffered: ({ status }) => status !== 'converted',
      // Waits until the editing call is done but drops its result, as an action returns nothing.
      run: async ({ id }) => void (await (await import('./estimate-form.ts')).editEstimate(id)),
    },
    {
      text: 'Delete',
      icon: 'delete',
      isOffered: ({ status }) => status !== 'converted',
      run: async ({ id }) => void (await deleteEstimate(id)),
    },
  ],
  create: {
    text: 'New estimate',
    icon: 'add',
    run: async () => (await import('./estimate-form.ts')).openNewEstimateModal(),
  },
  empty: {
    icon: 'estimate',
    title: 'No estimates yet',
    text: 'Say what the work will cost, have the customer sign it, and bill it whole or in parts.',
  },
  // Needs no catch, because the check handles its own failures. News it brings is announced
  // through estimatesChanged.
  onShow: () => void checkEstimateAcceptances(),
  ids: { body: 'estimatesTableBody' },
});
// Has to come after mountRecordList, which puts the filter's select into the page; before that the
// lookup would give null, and the cast would hide it.
customerPicker(document.getElementById('estimateFilterCustomer') as HTMLSelectElement, {
  placeholder: 'All Customers',
});

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadEstimates(): Promise<void> {
  // Without an open company there is nothing to ask for.
  if (state.companyId === null) return;
  // The failure is shown here and goes no further, so callers can await this without a catch.
  await estimateList.load().catch(showFailure);
}
