// Voiding a transaction: it stays on record, and a second entry takes its effect back.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { confirmReconciledEdit } from '../reconciliation/reconciled-guard.ts';
import { type ListedTransaction, purposeOf } from '../transactions/transaction-table.ts';
import { announceReopenedYears, changeJournal } from './closed-year.ts';
import { journalChanged } from './journal-changes.ts';
import type { StoredEntry } from './journal-lines.ts';

const pickerId = 'voidTransactionModal';
const questionId = 'voidConfirmModal';

/** What the question is about. */
let chosen: StoredEntry | null = null;

// One click handler on the container serves all rows, so the list can be redrawn without attaching
// anything to them.
mountModal({
  id: pickerId,
  title: 'Void a Transaction',
  subtitle: 'Choose one of the latest. Earlier ones can be voided from the list of all transactions.',
  body: html`<div id="voidTransactionList" class="table-wrap" @click=${chooseRow}></div>`,
  async onOpen() {
    // The buttons exist only after the list is drawn, so the focus has to wait. With an empty
    // list, or one in which every entry is voided, there is no button and the focus is left alone.
    await loadRecentTransactionsForVoid();
    document.querySelector<HTMLElement>('#voidTransactionList button')?.focus();
  },
});

mountModal({
  id: questionId,
  title: 'Void this transaction?',
  body: html`<div id="voidConfirmDetails" class="stack"></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-danger">Void Transaction</button>`,
  // Storing the entry on opening is what lets save rely on chosen being set, since the question
  // can only be submitted once it is open.
  onOpen: (entry: StoredEntry) => {
    chosen = entry;
    draw(document.getElementById('voidConfirmDetails')!, detailsTemplate(entry));
  },
  // The result of the void decides about the dialog: false keeps the question on screen, so the
  // user can try again.
  save: () => confirmVoidTransaction(chosen!.id),
});

/** Opens the latest transactions to choose one from. */
export const openVoidTransactionModal = () => openModal(pickerId);

/**
 * Handles its own failures, so callers need no catch, and one of them does not even wait for it.
 * After a failed request the list drawn before stays in place.
 */
export async function loadRecentTransactionsForVoid(): Promise<void> {
  try {
    const answer = await request<{ transactions?: ListedTransaction[] }>('GET', '/api/transactions?limit=50');
    draw(document.getElementById('voidTransactionList')!, listTemplate(answer.transactions ?? []));
  } catch (error) {
    console.error('The latest transactions could not be read:', error);
    showNotice('Failed to load transactions', 'error');
  }
}

/** Asks about this transaction and voids it when the user agrees. */
export async function selectTransactionToVoid(transactionId: number): Promise<void> {
  const path = `/api/transactions/${transactionId}`;
  // The function itself serves as the key for latest. An empty result ends the call quietly,
  // before any question is opened.
  const entry = await latest(selectTransactionToVoid, request<StoredEntry>('GET', path));
  if (!entry) return;
  // The checks run from firm to soft: a refusal carried by the entry ends the matter with a
  // notice, then the reconciliation guard may ask, and only after its consent does the void
  // question open.
  if (entry.owner_refusal) showNotice(entry.owner_refusal, 'info');
  else if (await confirmReconciledEdit(transactionId, 'void')) await openModal(questionId, entry);
}

/** False when it stays: the user was told why, or would rather leave a closed year closed. */
export async function confirmVoidTransaction(transactionId: number): Promise<boolean> {
  try {
    const path = `/api/transactions/${transactionId}/void`;
    const answer = await changeJournal<{ reopenedYears: ReopenedYear[] }>('void', 'POST', path);
    // No answer means that nothing was voided, for example because the user declined to reopen the
    // closed year. That is no error, so no notice follows.
    if (!answer) return false;
    showNotice('Transaction voided successfully!', 'success');
    announceReopenedYears(answer);
  } catch (error) {
    // A message about the lock date explains itself and is shown as it is. Other errors get the
    // prefix, so that the user knows which action failed.
    const isLocked = /lock date/i.test((error as Error).message);
    showFailure(error, isLocked ? '' : 'Failed to void transaction: ');
    return false;
  }
  // Reached only after a successful void. It stands outside the try, so an error while announcing
  // the change is not reported as a failed void.
  journalChanged();
  // When the question was opened from the picker, the list behind it is read again to show the
  // entry as voided. This is not awaited, so the question can close at once.
  if (isModalOpen(pickerId)) void loadRecentTransactionsForVoid();
  return true;
}

/**
 * Looks upward from the clicked element, so a click anywhere in a row counts, not just one on its
 * button. Voided rows carry no id attribute and are not matched, which keeps them from being
 * voided again.
 */
function chooseRow({ target }: Event): void {
  const row = (target as Element).closest<HTMLElement>('tr[data-transaction-id]');
  if (row) void selectTransactionToVoid(Number(row.dataset.transactionId));
}

function listTemplate(transactions: readonly ListedTransaction[]): TemplateResult {
  if (transactions.length === 0) return html`<div class="empty-state">No transactions found</div>`;
  return html`<table class="table"><tbody>${transactions.map(rowTemplate)}</tbody></table>`;
}

/**
 * Draws a voided entry muted, with plain text for a name and without the id that chooseRow
 * searches for. Both conditions belong together: a button without the id would do nothing when
 * clicked.
 */
function rowTemplate(entry: ListedTransaction): TemplateResult {
  const { id, transaction_date: date, reference_number: reference, is_voided: isVoided } = entry;
  const name = purposeOf(entry) || 'Transaction';
  return html`<tr class=${isVoided ? 'text-muted' : ''} data-transaction-id=${isVoided ? nothing : id}>
    <td class="clip fills" title=${name}>${
      isVoided ? html`${name} (VOIDED)` : html`<button type="button" class="btn-link">${name}</button>`
    }
      <div class="text-small text-muted">${formatDateDisplay(date)} - Ref: ${reference || 'N/A'}</div></td>
    <td class="amount">${formatCurrency(entry.total_amount)}</td>
  </tr>`;
}

function detailsTemplate(entry: StoredEntry): TemplateResult {
  const { description, transaction_date: date, transaction_type: type, reference_number: reference, entries } = entry;
  // Amounts arrive as text, and 0.00 would count as true, so they are converted to cents first. A
  // line with a debit of 70.00 and a credit of 0.00 shows $70.00 and an empty cell.
  const amount = (value: string) => (toCents(value) ? formatCurrency(value) : nothing);
  return html`<p><strong>${description || 'Transaction'}</strong><br>
      ${type}, ${formatDateDisplay(date)}${reference ? html`, reference ${reference}` : nothing}</p>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Account</th><th class="amount">Debit</th><th class="amount">Credit</th></tr></thead>
      <tbody>${entries.map(
        (line) => html`<tr><td class="clip fills" title=${line.account_name}>${line.account_name}</td>
          <td class="amount">${amount(line.debit)}</td><td class="amount">${amount(line.credit)}</td></tr>`,
      )}</tbody>
    </table></div>
    <p class="text-muted">It stays on record, marked as voided, and a second entry on the same day takes these amounts
      back.</p>`;
}
