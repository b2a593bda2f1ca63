// Works out the balance of every account again, for books whose cached balances have gone wrong.
import { draw, html } from '../../../frame/browser/draw.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../journal/journal-changes.ts';

/** Draws the block of the settings. */
export function showBalanceRepair(container: HTMLElement): void {
  draw(
    container,
    html`<div class="setting"><span><strong>Balances of all accounts</strong>
        <p>If balances appear incorrect, rebuild them from the journal.</p></span>
      <button type="button" class="btn" @click=${recalculateAccountBalances}>Recalculate Balances</button></div>`,
  );
}

/**
 * Runs from the button in the settings and also under its published name, so the question is asked
 * here and not in the button.
 */
export async function recalculateAccountBalances(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Recalculate account balances',
    message:
      'This will recalculate all account balances from transaction entries. This is useful if balances appear incorrect after imports or data changes. Continue?',
    confirmText: 'Recalculate',
  });
  // Up to this point nothing has been sent.
  if (!agrees) return;
  try {
    // The request is already on its way when showProgress gets its promise.
    const summing = request('POST', '/api/accounts/recalculate-balances');
    const { message } = await showProgress('Recalculating account balances...', summing);
    // An empty or missing message falls back to the fixed sentence.
    showNotice(message || 'Account balances recalculated successfully!', 'success');
  } catch (error) {
    showFailure(error, 'Failed to recalculate balances: ');
    // Leaves before the announcement below, as a failed run gives the other views no reason to
    // read again.
    return;
  }
  // Tells whoever follows the journal, such as the list of transactions, to read again, because
  // balances shown elsewhere may now be out of date.
  journalChanged();
}
