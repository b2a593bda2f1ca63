// Going on with a session that was left in progress, or starting anew.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { SessionRow, StatementAccount } from '../common/sessions.ts';
import {
  checkIncompleteReconciliation,
  findSession,
  getBankAccounts,
  reconciling,
  reconSign,
} from './session-state.ts';

/**
 * Offers a session in progress for resuming, correcting or deleting, and otherwise leads to the
 * list of accounts. One dialog serves the three choices, and the session it shows is kept in
 * module state from its opening on, where the buttons find it. Resuming sends corrected figures to
 * the server first, then reads the session again into the shared reconciling state and shows the
 * workspace. Deleting and choosing another account both end at the account list.
 */
const modalId = 'resumeReconciliationModal';

/** The session that the dialog is about. */
let offered: { session: SessionRow; account: StatementAccount } | null = null;

mountModal({
  id: modalId,
  title: 'A reconciliation is in progress',
  body: html`<p id="resumeReconciliationText"></p>
    <div class="form-grid">
      <label class="field"><span>Statement date</span><input class="form-input" type="date" id="editStatementDate"></label>
      <label class="field"><span>Ending balance</span>
        <input class="form-input amount amount-field" id="editStatementBalance" inputmode="decimal" autocomplete="off"></label>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${removeOffered}>Delete</button>
    <span class="spacer"></span>
    <button type="button" class="btn" @click=${startNewReconciliationForce}>Another account</button>
    <button type="submit" class="btn btn-primary">Resume</button>`,
  onOpen: fill,
  save: resumeOffered,
});

/** Offers the first session in progress, or shows the accounts. */
export async function startNewReconciliation(): Promise<void> {
  // The accounts are asked one after another, in the order the server lists them, and the first
  // hit ends the search. With sessions open on the second and fourth account, only the second is
  // offered.
  for (const account of await getBankAccounts()) {
    const session = await checkIncompleteReconciliation(account.id);
    if (session) return showResumeReconciliationDialog(session, account);
  }
  await showContent('reconciliation');
}

/** Shows the accounts, whatever is in progress. */
export async function startNewReconciliationForce(): Promise<void> {
  // Figures typed into the dialog are given up here: nothing is sent before it closes.
  markModalSaved(modalId);
  await closeModal(modalId);
  await showContent('reconciliation');
}

export async function showResumeReconciliationDialog(session: SessionRow, account: StatementAccount): Promise<void> {
  await openModal(modalId, session, account);
}

/** Opens the workspace on the session that the account has in progress: there is one for each. */
export async function resumeExistingReconciliation(_sessionId: number, accountId: number): Promise<void> {
  try {
    // findSession fills the shared account and session that the workspace works on, so it has to
    // finish before the view is shown. It looks by account alone, and its false covers both an
    // unknown account and one without an open session.
    if (!(await findSession(accountId))) {
      showNotice('Account not found', 'error');
      return;
    }
    await showContent('reconciliation-workspace');
    showNotice('Resumed reconciliation session successfully', 'success');
  } catch (error) {
    showFailure(error, 'Failed to resume reconciliation: ');
  }
}

/** Deletes a session in progress after a question. False when the user would rather keep it, or it failed. */
export async function deleteIncompleteReconciliation(sessionId: number): Promise<boolean> {
  const question =
    'Are you sure you want to delete this incomplete reconciliation? All marked transactions will be unmarked.';
  const isGone = await deleteRecord(`/api/reconciliation/sessions/${sessionId}`, 'reconciliation', question, {
    done: 'Incomplete reconciliation deleted successfully',
    refused: 'Failed to delete reconciliation session: ',
  });
  // When the record stays, the dialog and the local list of open sessions stay as they are.
  if (!isGone) return false;
  // The list is keyed by account, but only the session's id is known here, so the entry is
  // searched by value. Object.entries gives a separate array, which lets entries be deleted during
  // the loop.
  for (const [accountId, session] of Object.entries(reconciling.openSessions))
    if (session.id === sessionId) delete reconciling.openSessions[Number(accountId)];
  await startNewReconciliationForce();
  return true;
}

function fill(session: SessionRow, account: StatementAccount): void {
  // Runs at each opening with the arguments given to openModal, so the buttons act on the session
  // shown last.
  offered = { session, account };
  document.getElementById('resumeReconciliationText')!.textContent =
    `The reconciliation of ${account.account_name} was begun on ${formatDateDisplay(session.session_date)}. What you ticked is still there.`;
  field('editStatementDate').value = session.statement_date;
  // Balances are stored as debits less credits, and a liability is shown with its sign turned:
  // -250.00 on a credit card appears as 250.00. resumeOffered turns it back with the same factor.
  // A balance that can't be read as money counts as zero.
  writeAmountField(field('editStatementBalance'), reconSign(account) * (toCents(session.statement_balance) ?? 0));
}

async function removeOffered(): Promise<void> {
  if (offered) await deleteIncompleteReconciliation(offered.session.id);
}

/** Saves the statement's figures first when they were corrected. */
async function resumeOffered(): Promise<boolean> {
  const { session, account } = offered!;
  const date = field('editStatementDate');
  const cents = readAmountField(field('editStatementBalance'));
  // The date is checked before the balance, so one field is complained about at a time. The test
  // is for null because a balance of zero is a valid entry.
  const missing = date.value === '' ? date : cents === null ? field('editStatementBalance') : null;
  if (missing) return complainAbout(missing, 'Please enter valid statement date and balance');
  const statementBalance = centsToDecimal(reconSign(account) * cents!);
  // Balances are compared in cents, so a mere difference in notation, such as 100 against 100.00,
  // sends no request.
  if (date.value !== session.statement_date || toCents(statementBalance) !== toCents(session.statement_balance)) {
    try {
      const path = `/api/reconciliation/sessions/${session.id}`;
      await request('PUT', path, { statementDate: date.value, statementBalance });
    } catch (error) {
      showFailure(error, 'Failed to update reconciliation session: ');
      // False keeps the dialog from counting as saved, and the session isn't resumed with figures
      // that the server didn't take.
      return false;
    }
    showNotice('Reconciliation session updated successfully', 'success');
  }
  // The session held here still has the old figures after a correction. Resuming by account
  // fetches it anew, so the workspace starts from what the server now has.
  await resumeExistingReconciliation(session.id, account.id);
  return true;
}
