// The entries that belong to a restriction: what was given, spent and released.
import { html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type { RestrictedEntry } from '../../common/restrictions.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * Reads the entries first and opens the modal once they are there, so it never shows a half-filled
 * table. A restriction without entries gets a hint on how they come about in place of an empty
 * table.
 */
export async function showRestrictedEntries({ id, name }: { id: number; name: string }): Promise<void> {
  const { transactions } = await request('GET', `/api/donor-restrictions/${id}/transactions`);
  // Makes a click handler for one entry; the outer call runs while the row is drawn, the inner one
  // on the click.
  const open = (entry: RestrictedEntry) => async () => {
    // This list has to be gone before the editor opens, so the closing is awaited.
    await vxUi.closeModal();
    await editTransaction(entry.id);
  };
  // The description is also the button that opens the entry, so one without a description needs a
  // word to click on.
  const rows = (transactions as RestrictedEntry[]).map(
    (entry) => html`<tr><td class="date">${formatDateDisplay(entry.transaction_date)}</td>
      <td><button type="button" class="btn-link" @click=${open(entry)}>${entry.description || 'Entry'}</button></td>
      <td class="roomy">${entry.reference_number}</td>${amountCell(entry.total_amount)}</tr>`,
  );
  const table = html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>Description</th>
    <th class="col-number roomy">Reference</th><th class="amount col-amount">Amount</th></tr></thead><tbody>${rows}</tbody></table></div>`;
  const foot = html`<button type="button" class="btn btn-primary" data-close>Close</button>`;
  const nothingYet = vxUi.empty(
    'report',
    'Nothing yet',
    'Entries appear here once they are tagged with this restriction.',
  );
  await vxUi.openModal(`${name} — entries`, rows.length > 0 ? table : nothingYet, foot, true);
}
