// What was counted, and how the stock was corrected by it.

import type { Place } from '../../../frame/browser/address.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../../frame/browser/state.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { ListedAdjustment } from '../../common/stock.ts';
import { onAdjustmentsChanged } from '../changes.ts';
import { adjustmentTypes, editAdjustment, openNewAdjustmentModal } from './adjustment-form.ts';
import { fillLocationFilter } from './location-list.ts';
import { viewAdjustment } from './stored-records.ts';

/**
 * Stays null until the tab is shown for the first time, and is kept from then on. Whatever reaches
 * for it from outside the tab therefore uses ?. and does nothing before that.
 */
let list: RecordList<ListedAdjustment> | null = null;

export async function showAdjustments(
  container: HTMLElement,
  onPlace: (place: Place) => void,
  place?: Place,
): Promise<void> {
  // Later calls reuse the list, so the container and onPlace of the first call remain in force.
  list ??= mountList(container, onPlace);
  // The filter's select is part of the list, so it can't be filled before the list is mounted. Its
  // options are in place before the rows are read.
  await fillLocationFilter('adjustmentLocationFilter');
  await (place ? list.goTo(place) : list.load());
}

// Rows and filters of one company mean nothing in another, so the list is reset as soon as the
// company changes.
onCompanyChanged(() => list?.reset());

export const loadInventoryAdjustments = async (): Promise<void> => list?.load();
// A draft that the form saved but couldn't post gets into the list this way: the form reports the
// change when it closes.
onAdjustmentsChanged(whileShown('inventory', loadInventoryAdjustments));

/**
 * Posts a draft straight from its row, without opening the form. Declining the question sends
 * nothing, and when saveToBooks gives nothing back there is no notice of success.
 */
export async function postAdjustment(adjustmentId: number): Promise<void> {
  const message =
    'Are you sure you want to post this adjustment? This will create accounting entries and cannot be undone.';
  if (!(await confirmDialog({ title: 'Post adjustment', message, confirmText: 'Post' }))) return;
  // Made after the user has agreed, so each confirmed attempt has a key of its own.
  const body = { request_key: newRequestKey() };
  const path = `/api/inventory/adjustments/${adjustmentId}/post`;
  if (await saveToBooks<{ reopenedYears: ReopenedYear[] }>('POST', path, body))
    showNotice('Adjustment posted successfully!', 'success');
}

/** True when the draft is gone. */
export async function deleteAdjustment(adjustmentId: number): Promise<boolean> {
  return deleteRecord(
    `/api/inventory/adjustments/${adjustmentId}`,
    'draft',
    'Delete this draft adjustment? Drafts have not changed any stock, so nothing else is affected.',
    { done: 'Adjustment deleted successfully!' },
  );
}

/**
 * Decides the status shown, how a row opens and which actions it offers. Every status other than
 * draft is shown as posted.
 */
const isDraft = ({ status }: ListedAdjustment) => status === 'draft';

const mountList = (container: HTMLElement, onPlace: (place: Place) => void) =>
  new RecordList<ListedAdjustment>(
    container.appendChild(document.createElement('div')),
    {
      records: 'adjustments',
      columns: [
        { title: 'Number', className: 'col-number', show: (adjustment) => adjustment.adjustment_number },
        { title: 'Date', className: 'col-date', show: (adjustment) => adjustment.adjustment_date },
        { title: 'Location', show: (adjustment) => adjustment.location_name },
        {
          title: 'Type',
          className: 'col-type roomy',
          // 'count' is shown as Count. A type that isn't in the table appears as it is stored, and
          // a missing one as nothing.
          show: ({ adjustment_type: type }) => adjustmentTypes[type ?? ''] ?? type ?? '',
        },
        { title: 'Reason', className: 'roomy', show: (adjustment) => adjustment.reason ?? '' },
        { title: 'Total value', className: 'col-amount', show: (adjustment) => adjustment.total_value },
        {
          title: 'Status',
          className: 'col-status',
          show: (row) =>
            html`<span class="status ${isDraft(row) ? 'status-draft' : 'status-paid'}">${isDraft(row) ? 'Draft' : 'Posted'}</span>`,
        },
      ],
      nameOf: (adjustment) => adjustment.adjustment_number,
      filters: html`<select class="form-select" id="adjustmentStatusFilter" name="status" aria-label="Status">
          <option value="">All statuses</option><option value="draft">Draft</option><option value="posted">Posted</option></select>
        <select class="form-select" id="adjustmentLocationFilter" name="location_id" aria-label="Location"></select>`,
      // The answer is a bare array, while the list expects its rows in an object.
      read: async (query) => ({
        rows: await request<ListedAdjustment[]>('GET', `/api/inventory/adjustments?${query}`),
      }),
      // Only a draft can still be changed, and only by somebody who may write. Everything else
      // opens for reading.
      open: (row) => (isDraft(row) && mayWrite() ? editAdjustment(row.id) : viewAdjustment(row.id)),
      rowActions: [
        { text: 'View', icon: 'eye', run: ({ id }) => viewAdjustment(id), reads: true },
        { text: 'Post', icon: 'done', run: ({ id }) => postAdjustment(id), isOffered: isDraft },
        { text: 'Delete', icon: 'delete', run: ({ id }) => deleteAdjustment(id), isOffered: isDraft },
      ],
      empty: {
        icon: 'journal',
        title: 'No adjustments found',
        text: 'Count what is there. The difference goes into stock and books.',
      },
      create: { text: 'Create your first adjustment', icon: 'add', run: () => openNewAdjustmentModal() },
    },
    onPlace,
  );
