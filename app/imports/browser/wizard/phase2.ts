// The second phase: what every account held on the migration date, from a trial balance or a balance sheet.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { centsToNumber, formatMoney, sumCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { openAccountRegister } from '../../../ledger/browser/register/register.ts';
import { balanceExports } from '../../common/export-instructions.ts';
import type { OpeningBalance, ParsedBalances } from '../../common/migration-answers.ts';
import { downloadTrialBalanceTemplate } from '../import-templates.ts';
import { fileField, reportFiles } from './file-field.ts';
import { sendFile } from './import-runs.ts';
import { qbImportState } from './import-state.ts';
import { handlePhase2DateChange } from './migration-date.ts';
import { completePhase, footTemplate, showPhase, stepsTemplate } from './phase-views.ts';
import { executePhase2Import } from './phase2-import.ts';

/**
 * Holds an upload area for each kind of report, of which one is visible. The initial state has to
 * agree with itself: the trial balance radio is checked, its area is shown, and the balance sheet
 * area and its disclaimer are hidden. Both file fields share handlePhase2Upload, which takes the
 * kind from the state and not from the field.
 */
export const phase2Template = () => html`<div class="wizard-page qb-phase-view hidden" id="qbPhase2">
  <header><h2>Opening balances</h2>
    <p>Bring the <span id="p2ImportTypeLabel">trial balance</span> of <strong id="p2DateDisplay">migration date</strong>. You see every account before anything is posted.</p></header>
  <div class="toolbar">
    <label class="field"><span>Migration date</span>
      <input class="form-input" type="date" id="p2MigrationDate" @change=${handlePhase2DateChange}></label>
    <fieldset class="toolbar" id="p2ImportType"><legend class="visually-hidden">Which report do you have?</legend>
      ${(['trial-balance', 'balance-sheet'] as const).map(
        (
          kind,
        ) => html`<label class="checkbox"><input type="radio" name="phase2ImportType" value=${kind} ?checked=${kind === 'trial-balance'}
          @change=${() => selectPhase2ImportType(kind)}> ${kind === 'trial-balance' ? 'Trial balance' : 'Balance sheet'}</label>`,
      )}</fieldset></div>
  <div id="phase2Instructions"></div>
  <div class="import-files" id="p2TrialBalanceUploadArea">${fileField({
    id: 'p2TrialBalanceInput',
    title: 'Trial balance',
    statusId: 'p2TrialBalanceStatus',
    accept: reportFiles,
    onChoose: handlePhase2Upload,
  })}</div>
  <div class="import-files hidden" id="p2BalanceSheetUploadArea">${fileField({
    id: 'p2BalanceSheetInput',
    title: 'Balance sheet',
    statusId: 'p2BalanceSheetStatus',
    accept: reportFiles,
    onChoose: handlePhase2Upload,
  })}</div>
  <p class="message message-warning hidden" id="balanceSheetDisclaimer">A balance sheet has no income and expenses. What the year has earned so far arrives in equity as one amount.</p>
  <div class="hidden" id="phase2Preview"><div class="table-wrap"><table class="table">
    <thead><tr><th class="col-number roomy">Number</th><th>In your old books</th><th class="roomy">Here</th>
      <th class="col-amount amount">Debit</th><th class="col-amount amount">Credit</th><th class="import-balance amount roomy">Balance</th></tr></thead>
    <tbody id="phase2PreviewTableBody"></tbody>
    <tfoot><tr><td class="roomy"></td><td><span id="p2AccountCount">0</span> accounts&emsp;<span class="status" id="p2Balanced"></span></td><td class="roomy"></td>
      <td class="amount" id="p2TotalDebits"></td><td class="amount" id="p2TotalCredits"></td><td class="roomy"></td></tr></tfoot></table></div></div>
  ${footTemplate(html`<button type="button" class="btn" id="clearPhase2DataBtn" disabled @click=${clearPhase2Data}>Clear</button>
    <button type="button" class="btn btn-primary writes" id="executePhase2Btn" disabled @click=${executePhase2Import}>Set opening balances</button>`)}
</div>`;

/**
 * As in the first phase, a platform is required, since the export steps are looked up by platform
 * and then by kind of report.
 */
export function startPhase2(): void {
  if (!qbImportState.platform) {
    showNotice('Please select a platform first', 'error');
    return;
  }
  showPhase(2);
  displayPhase2Instructions();
}

/** For firms that begin with zero, or have entered their balances. */
export function skipPhase2(): void {
  // Only the mark of the phase changes. Nothing is posted, and balances that were read are left in
  // the state.
  completePhase(2, 'Skipped');
  showNotice('Phase 2 skipped. You can proceed to Phase 3.', 'success');
}

/**
 * Also called whenever the kind of report changes, which can happen without a platform; it then
 * draws nothing. The template button appears only for 'manual' together with the trial balance.
 */
export function displayPhase2Instructions(): void {
  const { platform, phase2ImportType } = qbImportState;
  if (!platform) return;
  draw(
    document.getElementById('phase2Instructions')!,
    html`${stepsTemplate(balanceExports[platform][phase2ImportType])}${
      platform === 'manual' && phase2ImportType === 'trial-balance'
        ? html`<p class="import-templates"><button type="button" class="btn btn-small" @click=${downloadTrialBalanceTemplate}>
            ${icon('download')}Trial balance template</button></p>`
        : ''
    }`,
  );
}

/** What was read of the other report is dropped. */
export function selectPhase2ImportType(kind: string): void {
  // Any value other than 'balance-sheet' counts as the trial balance, so the state holds one of
  // the two known kinds whatever text comes in.
  const isSheet = kind === 'balance-sheet';
  qbImportState.phase2ImportType = isSheet ? 'balance-sheet' : 'trial-balance';
  // A click has already set the radios, but a call from code has not; setting them here keeps them
  // in step with the state in both cases.
  for (const radio of document.querySelectorAll<HTMLInputElement>('[name=phase2ImportType]'))
    radio.checked = radio.value === qbImportState.phase2ImportType;
  document.getElementById('p2TrialBalanceUploadArea')!.classList.toggle('hidden', isSheet);
  for (const id of ['p2BalanceSheetUploadArea', 'balanceSheetDisclaimer'])
    document.getElementById(id)!.classList.toggle('hidden', !isSheet);
  document.getElementById('p2ImportTypeLabel')!.textContent = isSheet ? 'balance sheet' : 'trial balance';
  displayPhase2Instructions();
  // The balances in the state belong to the former kind. Left there, they would be sent to the
  // route of the new kind, as runPhase2Execution picks it by phase2ImportType.
  emptyPhase2Preview();
}

export async function clearPhase2Data(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Clear',
    message: 'Clear trial balance upload? This will reset opening balances data.',
    confirmText: 'Clear',
  });
  if (!agrees) return;
  emptyPhase2();
  showNotice('Trial balance data cleared', 'success');
}

/**
 * Clears the fields of both kinds, the hidden one included, and then the data. The migration date
 * and the chosen kind stay, so another file can be uploaded straight away.
 */
export function emptyPhase2(): void {
  for (const report of ['TrialBalance', 'BalanceSheet']) {
    // Emptying the value lets the same file be chosen again, as a browser fires no change event
    // for an unchanged choice.
    field(`p2${report}Input`).value = '';
    document.getElementById(`p2${report}Status`)!.textContent = '';
  }
  emptyPhase2Preview();
}

const preview = (): HTMLElement => document.getElementById('phase2Preview')!;

function emptyPhase2Preview(): void {
  // Writes into the existing object instead of replacing it. That keeps the migration date, and an
  // upload under way holds a reference to this same object.
  Object.assign(qbImportState.phase2Data, { trialBalance: [], accountsToCreate: [], parentAccounts: [] });
  preview().classList.add('hidden');
  // A report of the other kind that is still being read is dropped too.
  askFor(preview());
  document.getElementById('phase2PreviewTableBody')!.replaceChildren();
  document.getElementById('p2AccountCount')!.textContent = '0';
  allowPhase2(false);
}

/**
 * Posting and clearing go together: both need balances that have been read.
 */
function allowPhase2(isReady: boolean): void {
  for (const id of ['executePhase2Btn', 'clearPhase2DataBtn']) field(id).disabled = !isReady;
}

/**
 * An emptied choice has no first file and leaves the balances on the screen as they are.
 */
export async function handlePhase2Upload({ target }: Event): Promise<void> {
  const [file] = (target as HTMLInputElement).files ?? [];
  if (file) await uploadBalances(file);
}

/** True when the report could be read. */
export async function uploadBalances(file: File): Promise<boolean> {
  // The kind and the platform are taken once, at the start, so the route, the status element and
  // the error text agree for the whole upload.
  const { phase2Data, phase2ImportType, platform } = qbImportState;
  // The date is sent along with the file, so the report can't be read without it. The check comes
  // before askFor and therefore doesn't disturb a report that is still being read.
  if (!phase2Data.migrationDate) {
    showNotice('Please select a migration date first', 'error');
    return false;
  }
  const isSheet = phase2ImportType === 'balance-sheet';
  const status = document.getElementById(isSheet ? 'p2BalanceSheetStatus' : 'p2TrialBalanceStatus')!;
  // Tied to the preview and not to the status, unlike the lists of the first phase: both kinds of
  // report fill the same preview, so just the latest request may write to it, whichever kind it is
  // for.
  const asking = askFor(preview());
  status.textContent = 'Uploading...';
  // The balances before would be posted in the place of the new ones.
  field('executePhase2Btn').disabled = true;
  try {
    const path = isSheet ? '/api/qb-import/parse-balance-sheet' : '/api/qb-import/parse-trial-balance';
    const fields = { migrationDate: phase2Data.migrationDate, platform: platform ?? 'quickbooks-desktop' };
    const answer = await asking.answer(sendFile<ParsedBalances>(path, file, fields));
    // Overtaken by a later upload, or dropped by a reset. The state and the buttons now belong to
    // whoever came after, so nothing is written.
    if (!answer) return false;
    const { records, accountsToCreate = [], parentAccounts = [] } = answer;
    // All three are replaced together. The defaults matter: a report with no accounts to create
    // has to empty the former list, or the review would ask about accounts of the earlier file.
    Object.assign(phase2Data, { trialBalance: records, accountsToCreate, parentAccounts });
    status.textContent = countOf(records.length, 'account');
    // Has to finish before the preview is drawn, because rowTemplate looks up the names of the
    // matched accounts in this list.
    await accountList.load();
    // Adds in whole cents and converts once at the end, so binary fractions don't pile up: 0.1 and
    // 0.2 give 30 cents and then 0.3, where adding them directly gives 0.30000000000000004.
    const sum = (side: 'debit' | 'credit') => centsToNumber(sumCents(records.map((record) => record[side])));
    displayPhase2Preview(records, sum('debit'), sum('credit'));
    allowPhase2(true);
    return true;
  } catch (error) {
    status.textContent = 'Error';
    // If reading fails, the balances of an earlier file are still in the state and may be posted
    // again, so the button comes back. With nothing read before, the length is 0 and it stays
    // disabled.
    field('executePhase2Btn').disabled = phase2Data.trialBalance.length === 0;
    showFailure(error, `Failed to upload ${isSheet ? 'balance sheet' : 'trial balance'}: `);
    return false;
  }
}

/**
 * Takes the totals as currency amounts, not cents. It only shows them: a difference gives a
 * warning but doesn't disable the posting.
 */
export function displayPhase2Preview(accounts: readonly OpeningBalance[], debits: number, credits: number): void {
  draw(document.getElementById('phase2PreviewTableBody')!, accounts.map(rowTemplate));
  document.getElementById('p2AccountCount')!.textContent = accounts.length.toLocaleString('en-US');
  document.getElementById('p2TotalDebits')!.textContent = formatCurrency(debits);
  document.getElementById('p2TotalCredits')!.textContent = formatCurrency(credits);
  // Back to cents for an exact comparison with 0. Debits of 1,500.25 against credits of 1,500.00
  // leave 25 cents, and the absolute value gives the same 25 when the credits are larger.
  const differenceCents = Math.abs(sumCents([debits, -credits]));
  const balanced = document.getElementById('p2Balanced')!;
  // Sets the whole class attribute, so the colour of an earlier report doesn't linger beside the
  // new one.
  balanced.className = differenceCents === 0 ? 'status status-paid' : 'status status-overdue';
  balanced.textContent =
    differenceCents === 0 ? 'Debits and credits agree' : `Out of balance by ${formatMoney(differenceCents)}`;
  preview().classList.remove('hidden');
  if (differenceCents === 0) showNotice(`Trial balance is balanced! ${accounts.length} accounts loaded.`, 'success');
  else showNotice(`Warning: Trial balance is out of balance by ${formatMoney(differenceCents)}`, 'warning');
}

function rowTemplate(record: OpeningBalance) {
  const { id, accountNumber, accountName, debit, credit, balance } = record;
  // Without an id the account doesn't exist here yet, and the row says 'New account'. With an id,
  // the name in the chart is shown; if the loaded list lacks that id, the name from the report
  // stands in, so the link to the register still has a text.
  const here = id && (accountList.current().find((account) => account.id === id)?.account_name ?? accountName);
  // The sign of the balance becomes a letter pair and the amount is shown without it: -250 reads
  // as 250 CR, 250 as 250 DR, and 0 counts as DR.
  return html`<tr><td class="roomy">${accountNumber || 'N/A'}</td><td class="clip" title=${accountName}>${accountName}</td>
    <td class="clip roomy">${
      here
        ? html`<button type="button" class="btn-link" @click=${() => openAccountRegister(id, here)}>${here}</button>`
        : html`<span class="text-muted">New account</span>`
    }</td>
    ${amountCell(debit)}${amountCell(credit)}
    <td class="amount roomy">${formatCurrency(Math.abs(balance))} ${balance >= 0 ? 'DR' : 'CR'}</td></tr>`;
}
