// The offerings that were counted, posted or not.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { ListedBatch } from '../../common/church.ts';
import { givingChanged } from '../changes.ts';
import { listInPane, paneHead } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { chOpenBatch } from './offering-form.ts';
import { postOffering } from './offering-posting.ts';

/**
 * Decides which row actions are offered: edit, post and delete belong to an open batch.
 */
const isOpen = (batch: ListedBatch) => batch.status === 'open';
/**
 * Defined as the opposite, so any status other than 'open' is offered Unpost and none falls
 * between the two.
 */
const isPosted = (batch: ListedBatch) => !isOpen(batch);

/**
 * statusOf and nameOf are constants declared further down. That works because they are read when
 * this function runs, after the module has loaded.
 */
export function paneOfferings(pane: HTMLElement): Promise<void> {
  return listInPane<ListedBatch>(pane, paneHead('Offering counts', 'ch-offering-batch'), {
    records: 'offerings',
    // Ignores the query and fetches the list in one request without parameters.
    read: async () => ({ rows: await vxUi.api<ListedBatch[]>('GET', '/api/church/batches') }),
    columns: [
      { title: 'Date', className: 'col-date', show: (batch) => batch.batch_date },
      { title: 'Description', show: (batch) => batch.description },
      { title: 'Deposit to', className: 'roomy', show: (batch) => batch.deposit_account_name ?? '—' },
      {
        title: 'Counted by',
        className: 'roomy',
        // With a single counter the name stands alone, and with none the cell is empty.
        show: (batch) => [batch.counted_by_1, batch.counted_by_2].filter(Boolean).join(' & '),
      },
      { title: 'Gifts', className: 'col-quantity amount roomy', show: (batch) => html`${batch.gift_count}` },
      { title: 'Total', className: 'col-amount', leads: true, show: (batch) => batch.total },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf,
    // Used for open and posted batches alike; chOpenBatch fetches the batch and picks the form or
    // the read-only view by its status.
    open: (batch) => chOpenBatch(batch.id),
    rowActions: [
      { text: 'Edit', icon: 'edit', isOffered: isOpen, run: (batch) => chOpenBatch(batch.id) },
      { text: 'Post', icon: 'done', isOffered: isOpen, run: (batch) => chPostBatch(batch) },
      { text: 'Count sheet', icon: 'print', reads: true, run: (batch) => openCountSheet(batch.id) },
      { text: 'Unpost', icon: 'undo', isOffered: isPosted, run: (batch) => chUnpostBatch(batch.id) },
      { text: 'Delete', icon: 'delete', isOffered: isOpen, run: chDeleteBatch },
    ],
    empty: {
      icon: 'cash',
      title: 'No offerings counted yet',
      text: "After the service, two counters enter each envelope and check, plus the loose plate cash. Post sends one deposit to your bank register and credits every member's giving record.",
    },
  });
}

/**
 * Only 'posted' gets the Posted badge; any other value shows as Open.
 */
const statusOf = ({ status }: ListedBatch) =>
  status === 'posted'
    ? html`<span class="status status-paid">Posted</span>`
    : html`<span class="status status-pending">Open</span>`;

/**
 * Worded to fit inside a sentence, as in the delete question, which reads 'Delete the offering of'
 * followed by the date.
 */
const nameOf = (batch: ListedBatch) => `offering of ${formatDateDisplay(batch.batch_date)}`;

/**
 * Changes nothing, which is why its row action is marked as reading and is offered whatever the
 * status.
 */
export const openCountSheet = (id: number): Promise<void> => vxUi.openPdf(`/api/church/batches/${id}/count-sheet.pdf`);

/** From the list, where nobody sees who has counted. */
export async function chPostBatch(batch: ListedBatch): Promise<void> {
  // The names come from the listed row, so the question about a single counter is asked here too.
  // postOffering announces the result and refreshes the giving data itself, so its answer is not
  // needed.
  await postOffering(batch.id, [batch.counted_by_1, batch.counted_by_2]);
}

/**
 * Tells the caller whether the offering was really unposted. The request is sent through
 * toBooks('delete'), because taking back a deposit also changes the ledger.
 */
export async function chUnpostBatch(id: number): Promise<boolean> {
  const isDone = await askAndSend({
    title: 'Unpost this offering?',
    message:
      "The deposit is removed from the ledger and the gifts come off members' giving records until you post it again.",
    confirmText: 'Unpost',
    method: 'POST',
    path: `/api/church/batches/${id}/unpost`,
    send: toBooks('delete'),
    done: 'Offering unposted — edit and post again',
  });
  // Skipped when the unposting did not go through, since the lists are then still right.
  if (isDone) await givingChanged();
  return isDone;
}

async function chDeleteBatch(batch: ListedBatch): Promise<void> {
  const question = `Delete the ${nameOf(batch)}? Its gifts were not posted yet.`;
  // Refreshes only after a real deletion. The row action is offered for open batches, whose gifts
  // have not reached the giving records.
  if (await deleteRecord(`/api/church/batches/${batch.id}`, 'offering', question)) await givingChanged();
}
