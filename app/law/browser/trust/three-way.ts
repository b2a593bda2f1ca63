// Proves that bank, books and clients' ledgers agree, and keeps each proof.
import type { Place } from '../../../frame/browser/address.ts';
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { amountField, amountOf, dateField, dayOf, textField, textOf } from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { ListedRun, ThreeWayPreview, ThreeWayRun } from '../../common/trust.ts';
import { activeAccount, readTrustAccounts } from './active-account.ts';

/** Of the day that is set, as the server works them out. */
let sides: ThreeWayPreview | null = null;

/**
 * Reads the accounts, draws the form if it isn't there yet, then loads the figures and the history
 * into it.
 */
export async function show(pane: HTMLElement, _place: Place): Promise<void> {
  // Comes before activeAccount because this read also settles the choice: a chosen account that
  // isn't in the list gives way to the first one. The lookup of the account's name below relies on
  // that.
  const accounts = await latest(pane, readTrustAccounts());
  if (!accounts) return;
  const account = await activeAccount();
  if (!account) {
    draw(pane, vxUi.empty('scales', 'No trust account yet', 'Set one up on the Trust Account tab first.'));
    return;
  }
  // A form already on the page is kept, so amounts typed into it survive another call. A new form
  // starts without sides, so that figures read for an earlier one don't decide its verdict.
  if (!document.getElementById('lfRecDate')) {
    sides = null;
    draw(pane, frame(accounts.find(({ id }) => id === account)!.account_name));
    activateHelpTips(pane);
  }
  // Both fill elements of the form and preview reads its date, so they can start only after it is
  // drawn.
  await Promise.all([preview(), showHistory()]);
}

/**
 * Amounts are worked out in the browser as they are typed, through the handlers on the form. Only
 * the date has preview around it, because another day needs other figures from the server. The
 * explanation starts hidden and is shown by showVerdict when the sides differ.
 */
const frame = (
  name: string,
) => html`<form class="law-form stack" @input=${showVerdict} @change=${showVerdict} @submit=${run}>
    <h2>${name}${vxUi.tip('three-way-rec')}</h2>
    <div class="form-grid"><div @change=${preview}>${dateField('As-of date', 'lfRecDate')}</div>
      ${amountField('Bank statement balance', 'lfRecStmt', true)}${amountField('Outstanding deposits', 'lfRecDep')}
      ${amountField('Outstanding checks', 'lfRecChk')}${amountField('Other adjustments', 'lfRecAdj')}</div>
    <dl class="figures"><div><dt>Bank, adjusted</dt><dd id="lfRecSideBank">—</dd></div>
      <div><dt>Books</dt><dd id="lfRecSideBook">—</dd></div><div><dt>Clients' ledgers</dt><dd id="lfRecSideSub">—</dd></div></dl>
    <div class="message" id="lfRecVerdictBox" role="status"><span id="lfRecVerdictText">Enter statement</span></div>
    <div class="hidden" id="lfRecExplField">${textField('Variance explanation', 'lfRecExpl')}</div>
    <div class="toolbar"><button type="submit" class="btn btn-primary writes">Save reconciliation</button></div>
  </form>
  <section class="stack"><h2>History</h2><div id="lfRecHistory"></div></section>`;

/**
 * Fetches the books and the sum of the clients' ledgers for the day that is set; the bank's side
 * comes from the typed fields.
 */
async function preview(): Promise<void> {
  const path = `/api/trust/three-way-rec/preview?trust_account_id=${await activeAccount()}&as_of=${dayOf('lfRecDate')}`;
  // The answer goes into two elements, so latest gets the frame function as its first argument and
  // not a box to draw into, as the other reads do.
  const answer = await latest(frame, request<ThreeWayPreview>('GET', path));
  // The form may have left the page while the request was under way, and then there is nowhere to
  // draw.
  if (!answer || !document.getElementById('lfRecSideBook')) return;
  // Must be set before showVerdict runs, which compares against it.
  sides = answer;
  draw(document.getElementById('lfRecSideBook')!, leadingAmount(answer.book_balance));
  draw(document.getElementById('lfRecSideSub')!, leadingAmount(answer.subledger_sum));
  showVerdict();
}

/**
 * Compares the three sides in whole cents. A statement of 1,000.00 with deposits of 200.00, checks
 * of 150.00 and no adjustment gives 100000 + 20000 - 15000 + 0 = 105000, shown as 1,050.00. It is
 * balanced only if books and ledgers are 105000 as well.
 */
function showVerdict(): void {
  const cents = (id: string) => readAmountField(field(id)) ?? 0;
  // Kept apart from the other fields, where blank counts as 0: a statement balance of zero is a
  // real answer, a blank one isn't.
  const statement = readAmountField(field('lfRecStmt'));
  const bank = statement === null ? null : statement + cents('lfRecDep') - cents('lfRecChk') + cents('lfRecAdj');
  draw(document.getElementById('lfRecSideBank')!, bank === null ? '—' : leadingAmount(bank / 100));
  const box = document.getElementById('lfRecVerdictBox')!;
  const text = document.getElementById('lfRecVerdictText')!;
  // No verdict until both the statement and the server's figures are there.
  if (bank === null || !sides) {
    box.className = 'message';
    text.textContent = 'Enter statement';
    return;
  }
  // Rounded because multiplying can miss the whole cent: 19.99 * 100 gives 1998.9999999999998,
  // which would never equal the 1999 read from a field.
  const [books, ledgers] = [Math.round(sides.book_balance * 100), Math.round(sides.subledger_sum * 100)];
  // Two comparisons are enough, since bank and ledgers then agree as well. One cent of difference
  // is out of balance.
  const isBalanced = bank === books && books === ledgers;
  box.className = `message ${isBalanced ? 'message-success' : 'message-error'}`;
  text.textContent = isBalanced ? '✓ BALANCED' : 'OUT OF BALANCE';
  document.getElementById('lfRecExplField')!.classList.toggle('hidden', isBalanced);
}

/**
 * Saves the reconciliation whether or not it balances; only a missing statement balance stops it.
 */
async function run(event: SubmitEvent): Promise<void> {
  // Keeps the browser from submitting the form itself and loading the page anew.
  event.preventDefault();
  if (readAmountField(field('lfRecStmt')) === null) {
    complainAbout(field('lfRecStmt'), 'Enter the bank statement balance');
    return;
  }
  // Collected before the button goes busy, so the request sends what stood in the form at that
  // time. Deposits, checks and adjustments left blank are sent as 0.
  const body = {
    ...{ trust_account_id: await activeAccount(), rec_as_of_date: dayOf('lfRecDate'), request_key: newRequestKey() },
    ...{ bank_statement_balance: amountOf('lfRecStmt'), outstanding_deposits: amountOf('lfRecDep') ?? 0 },
    ...{ outstanding_checks: amountOf('lfRecChk') ?? 0, other_adjustments: amountOf('lfRecAdj') ?? 0 },
    variance_explanation: textOf('lfRecExpl'),
  };
  await whileBusy(event.submitter as HTMLButtonElement, 'Saving…', async () => {
    const saved = await request<ThreeWayRun>('POST', '/api/trust/three-way-rec/run', body);
    // The notice follows the balance that the server worked out for the saved run, not the verdict
    // shown in the form.
    if (saved.is_balanced) showNotice('✓ Three-way reconciliation BALANCED and saved', 'success');
    else showNotice(`Saved OUT OF BALANCE (variance ${formatCurrency(saved.variance)}) with explanation`, 'warning');
  });
  // Read after saving, so that the new run is in the list.
  await showHistory();
}

/**
 * Needs the history box that frame draws. An empty list gets a text of its own, while no answer
 * from latest leaves the box as it is.
 */
async function showHistory(): Promise<void> {
  const box = document.getElementById('lfRecHistory')!;
  const runs = await latest(
    box,
    request<ListedRun[]>('GET', `/api/trust/three-way-rec?trust_account_id=${await activeAccount()}`),
  );
  if (!runs) return;
  draw(box, runs.length > 0 ? historyTable(runs) : noRuns());
}

const noRuns = () => html`<div class="empty-state"><strong>No reconciliations yet</strong>
  <p>Most state bars expect a three-way rec every month. Run your first one above — each run is stored permanently as your compliance record.</p></div>`;

const historyTable = (runs: readonly ListedRun[]) => html`<div class="table-wrap"><table class="table">
  <thead><tr><th class="col-date">As of</th><th class="col-amount amount">Bank stmt</th><th class="col-amount amount roomy">Book</th>
    <th class="col-amount amount roomy">Subledger</th><th class="col-amount amount spare">Variance</th><th class="col-status">Result</th>
    <th class="roomy">By</th><th>Sign-off</th></tr></thead>
  <tbody>${runs.map(runRow)}</tbody></table></div>`;

/**
 * The time of reconciling is turned into a local day first, while the as-of date is already a day
 * and is formatted directly. An explanation of the variance appears as the title of the badge.
 * Once signed_off_at is set, the signer's name, or Accountant if there is none, takes the place of
 * the button.
 */
function runRow(run: ListedRun): TemplateResult {
  return html`<tr><td class="date">${formatDateDisplay(run.rec_as_of_date)}</td>${amountCell(run.bank_statement_balance)}
    ${amountCell(run.book_balance, 'roomy')}${amountCell(run.subledger_sum, 'roomy')}${amountCell(run.variance, 'spare')}
    <td><span class="status ${run.is_balanced ? 'status-paid' : 'status-refused'}" title=${run.variance_explanation ?? nothing}>${run.is_balanced ? 'Balanced' : 'Variance'}</span></td>
    <td class="roomy">${run.reconciled_by_name ?? ''} <span class="text-muted">${formatDateDisplay(toLocalDateStr(run.reconciled_at))}</span></td>
    <td>${
      run.signed_off_at
        ? html`${icon('done')} ${run.signed_off_by_name ?? 'Accountant'}`
        : html`<button type="button" class="btn btn-small btn-quiet writes" aria-label="Sign off ${formatDateDisplay(run.rec_as_of_date)}"
            @click=${() => lfSignoffRec(run.id)}>Sign off</button>`
    }</td></tr>`;
}

export async function lfSignoffRec(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Sign off',
    message: 'Partner sign-off on this reconciliation? This is recorded with your name and timestamp.',
    confirmText: 'Sign off',
    method: 'POST',
    path: `/api/trust/three-way-rec/${id}/signoff`,
    body: {},
    done: 'Signed off',
  });
  // The history is read again only after a sign-off went through, which swaps the button for the
  // signer; otherwise the list stays as it is.
  if (isDone) await showHistory();
}
