// What people type from a statement: its closing date and balance, and the interest and charge that the books don't have
// yet. A statement that is there as a PDF fills the form by itself.

import { draw, html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { LastUsedAccounts } from '../../frame/browser/inputs/last-used-accounts.ts';
import { latest } from '../../frame/browser/latest.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { formatDate, todayLocal } from '../../frame/browser/local-dates.ts';
import { confirmDialog, mountModal, openModal, saveModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import { centsToDecimal, formatMoney, toCents } from '../../frame/common/money.ts';
import { type AdjustmentType, adjustmentTypes } from '../common/adjustment-types.ts';
import type { SessionRow, StartedSession } from '../common/sessions.ts';
import { chooseUsualAccount, isOffsetAccount, postAdjustment } from './adjustments.ts';
import { rollbackLastReconciliation } from './rollback.ts';
import {
  checkIncompleteReconciliation,
  formatReconBalance,
  reconciling,
  reconIsLiability,
  reconSign,
} from './session-state.ts';
import { forgetStatement, statementDrop } from './statement-reading.ts';

const modalId = 'statementEntryModal';

interface AdjustmentRow {
  type: AdjustmentType;
  id: string;
  label: string;
}

const adjustmentRows: readonly AdjustmentRow[] = [
  { type: 'interest_income', id: 'stmtInterest', label: 'Interest earned' },
  { type: 'fee', id: 'stmtServiceCharge', label: 'Service charge' },
];

const modal = mountModal({
  id: modalId,
  title: 'Statement',
  body: html`
    ${statementDrop(takeReading)}
    <p class="text-muted hidden" id="lastReconciliationInfo"></p>
    <div class="form-grid">
      <label class="field"><span>Statement date</span><input class="form-input" type="date" id="statementDate" required
        @keydown=${noteKey} @change=${advanceFromStatementDate}></label>
      <label class="field"><span id="statementBalanceLabel"></span>
        <input class="form-input amount amount-field" id="statementBalanceInput" inputmode="decimal" autocomplete="off"></label>
    </div>
    <div class="stack" id="statementAdjustmentFields">${adjustmentRows.map(
      ({ id, label }) => html`<div class="form-grid">
        <label class="field"><span>${label}</span>
          <input class="form-input amount amount-field" id="${id}Amount" inputmode="decimal" autocomplete="off"></label>
        <div class="field"><label class="field-label" for="${id}Account">Account</label><select id="${id}Account"></select></div>
      </div>`,
    )}</div>
    <p class="text-muted hidden" id="statementAdjustmentEditNote">Interest and charges are added in the reconciliation itself.</p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="reconciliationNotes" rows="2"></textarea></label>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="statementModalSubmitBtn"></button>`,
  onOpen: fill,
  save: (requestKey) => (isEdit ? saveStatement() : startSession(requestKey)),
  onClose: () => {
    // What is still being read comes too late.
    forgetStatement();
    // The dialog lay over the workspace while that was opened.
    document.querySelector<HTMLElement>('#reconciliationWorkspace:not(.hidden) .content-title')?.focus();
  },
});
const balanceField = field('statementBalanceInput');
for (const { type, id } of adjustmentRows)
  accountPicker(document.getElementById(`${id}Account`) as HTMLSelectElement, { where: isOffsetAccount(type) });

/** The dialog corrects the figures of the session on screen. */
let isEdit = false;
/** Who types faster than the accounts come waits for them when the session begins. */
let areAccountsChosen: Promise<void> = Promise.resolve();

/** Opens the dialog for the next statement of the chosen account. */
export async function showStatementEntryModal(): Promise<void> {
  await openModal(modalId, false);
}

/** Opens it with the statement of the session on screen. */
export async function editStatement(): Promise<void> {
  if (reconciling.session) await openModal(modalId, true);
  else showNotice('No active reconciliation session.', 'error');
}

/** "Begin Reconciliation". */
export const startReconciliationSession = (): Promise<boolean> => saveModal(modalId);

async function fill(edits: boolean): Promise<void> {
  isEdit = edits;
  const { account, session } = reconciling;
  modal.querySelector('form')!.reset();
  forgetStatement();
  modal.querySelector('.modal-title')!.textContent = `Statement of ${account?.account_name ?? 'the account'}`;
  field('statementDate').value = edits ? (session?.statementDate ?? '').slice(0, 10) : todayLocal();
  writeAmountField(balanceField, edits ? reconSign(account) * (toCents(session?.statementBalance) ?? 0) : null);
  document.getElementById('statementBalanceLabel')!.textContent = reconIsLiability(account)
    ? 'New Statement Ending Balance (amount owed):'
    : 'New Statement Ending Balance:';
  document.getElementById('statementModalSubmitBtn')!.textContent = edits ? 'Save' : 'Begin Reconciliation';
  for (const id of ['statementAdjustmentFields', 'statementDrop'])
    document.getElementById(id)!.classList.toggle('hidden', edits);
  document.getElementById('reconciliationNotes')!.parentElement!.classList.toggle('hidden', edits);
  document.getElementById('statementAdjustmentEditNote')!.classList.toggle('hidden', !edits);
  activateHelpTips(modal);
  balanceField.focus();
  if (edits) document.getElementById('lastReconciliationInfo')!.classList.add('hidden');
  else {
    // The form can be typed in meanwhile.
    areAccountsChosen = populateStatementAdjustmentAccounts();
    void showLastReconciliation();
  }
}

async function populateStatementAdjustmentAccounts(): Promise<void> {
  await accountList.load().catch(() => {});
  for (const { type, id } of adjustmentRows)
    chooseUsualAccount(document.getElementById(`${id}Account`) as HTMLSelectElement, type);
}

/** The last statement that was proved, to type the next one beside it. */
async function showLastReconciliation(): Promise<void> {
  const line = document.getElementById('lastReconciliationInfo')!;
  line.classList.add('hidden');
  const { account } = reconciling;
  const path = `/api/bank-accounts/${account?.id}/reconciliation-history-simple`;
  const sessions = await latest(
    line,
    request<SessionRow[]>('GET', path).catch(() => []),
  );
  const last = sessions?.find((session) => session.completed_at);
  if (!last || reconciling.account !== account) return;
  draw(
    line,
    html`Last reconciled: ${formatDate(last.statement_date)} · Statement balance: ${formatReconBalance(last.statement_balance)}
      <button type="button" class="btn-link writes" @click=${rollBackLast}>Roll back</button>`,
  );
  line.classList.remove('hidden');
}

/** The account has no session in progress here, so the newest one is the last that was completed. */
async function rollBackLast(): Promise<void> {
  await rollbackLastReconciliation();
  await showLastReconciliation();
}

function noteKey({ currentTarget }: Event): void {
  (currentTarget as HTMLElement).dataset.keyAt = String(Date.now());
}

/** A date chosen in the calendar leads on to the balance; one that is still typed keeps its keys. */
function advanceFromStatementDate({ currentTarget }: Event): void {
  const date = currentTarget as HTMLInputElement;
  if (Date.now() - Number(date.dataset.keyAt ?? 0) < 500) return;
  setTimeout(() => {
    balanceField.focus();
    balanceField.select();
  });
}

/** Reads what the statement shows into the form. */
function takeReading({ statementDate, endingBalance }: { statementDate: string | null; endingBalance: number | null }) {
  if (statementDate) field('statementDate').value = statementDate;
  if (typeof endingBalance === 'number')
    writeAmountField(balanceField, reconSign(reconciling.account) * toCents(endingBalance)!);
}

interface Statement {
  statementDate: string;
  /** Debits less credits. */
  statementBalance: string;
}

/** Null when something is missing, which the field has said. */
function readStatement(): Statement | null {
  const date = field('statementDate');
  const cents = readAmountField(balanceField);
  if (date.value !== '' && cents !== null)
    return { statementDate: date.value, statementBalance: centsToDecimal(reconSign(reconciling.account) * cents) };
  complainAbout(date.value === '' ? date : balanceField, 'Please enter a valid statement date and balance.');
  return null;
}

async function saveStatement(): Promise<boolean> {
  const statement = readStatement();
  const { session } = reconciling;
  if (!statement || !session) return false;
  await request('PUT', `/api/reconciliation/sessions/${session.sessionId}`, statement);
  Object.assign(session, statement);
  const open = reconciling.openSessions[session.accountId];
  if (open)
    Object.assign(open, { statement_date: statement.statementDate, statement_balance: statement.statementBalance });
  await showContent('reconciliation-workspace');
  showNotice('The statement was corrected', 'success');
  return true;
}

/** Whose answer may have been lost: the session in progress is its own then. */
let sentKey = '';

/** Beginning anew takes the ticks of a session away that a colleague has begun since the accounts were read. */
async function mayBegin(accountId: number, requestKey: string): Promise<boolean> {
  if (sentKey === requestKey || !(await checkIncompleteReconciliation(accountId))) return true;
  return confirmDialog({
    title: 'Already in progress',
    message: 'Somebody has begun to reconcile this account meanwhile. If you begin anew, their ticks are lost.',
    confirmText: 'Begin anew',
    danger: true,
  });
}

async function startSession(requestKey: string): Promise<boolean> {
  const statement = readStatement();
  const { account } = reconciling;
  if (!statement || !account || !(await mayBegin(account.id, requestKey))) return false;
  sentKey = requestKey;
  const body = {
    accountId: account.id,
    ...statement,
    notes: (document.getElementById('reconciliationNotes') as HTMLTextAreaElement).value.trim(),
    request_key: requestKey,
  };
  let started: StartedSession;
  try {
    started = await request<StartedSession>('POST', '/api/reconciliation/start', body);
  } catch (error) {
    // A form that was saved without an answer before is the frame's to explain.
    if (!(error instanceof RequestError) || error.body?.savedRecord) throw error;
    showFailure(error, 'Failed to start reconciliation: ');
    return false;
  }
  reconciling.session = started;
  await postStatementAdjustments(started, requestKey);
  await showContent('reconciliation-workspace');
  return true;
}

/** What the user has stated up front. What is refused is named: the session goes on without it. */
async function postStatementAdjustments(
  { sessionId, statementDate }: StartedSession,
  requestKey: string,
): Promise<void> {
  await areAccountsChosen;
  for (const { type, id, label } of adjustmentRows) {
    const cents = readAmountField(field(`${id}Amount`));
    const offsetAccountId = field(`${id}Account`).value;
    if (cents === null || cents <= 0) continue;
    const adjustment = {
      sessionId,
      adjustmentType: type,
      transactionDate: statementDate,
      amount: centsToDecimal(cents),
      description: adjustmentTypes[type].description,
      offsetAccountId,
      request_key: `${requestKey}-${type}`,
    };
    const named = `${label} of ${formatMoney(cents)} was not recorded. Add it in the reconciliation.`;
    try {
      if (await postAdjustment(adjustment))
        LastUsedAccounts.remember(adjustmentTypes[type].accountName, offsetAccountId);
      else showNotice(named, 'warning', null, 10_000);
    } catch (error) {
      showFailure(error, `${named} `);
    }
  }
}
