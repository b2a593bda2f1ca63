// All files at once, with a first look at each: then the phases go on with them.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { centsToNumber, formatMoney, sumCents } from '../../../frame/common/money.ts';
import { decodeText } from '../../../frame/common/text-file.ts';
import { balanceExports, historyExports, listExports } from '../../common/export-instructions.ts';
import {
  readListFile,
  readTransactionLines,
  readTrialBalance,
  type TransactionLine,
  type TrialBalanceLine,
} from '../../common/page-files.ts';
import { fileField, listFiles } from '../wizard/file-field.ts';
import { qbImportState } from '../wizard/import-state.ts';
import { handlePhase2DateChange, longDate } from '../wizard/migration-date.ts';
import { footTemplate, showView, stepsTemplate } from '../wizard/phase-views.ts';
import { startPhase1, uploadList } from '../wizard/phase1.ts';
import { selectPhase2ImportType, uploadBalances } from '../wizard/phase2.ts';
import { uploadTransactions } from '../wizard/phase3.ts';
import { type MappedList, mappedLists, noFiles, qbImportData } from './import-data.ts';

/**
 * `as const` keeps the numbers as literal types, so `Step` is 1, 2 or 3 and a new step in this
 * list widens the type with it.
 */
const steps = [1, 2, 3] as const;
type Step = (typeof steps)[number];

/**
 * As a `Record` over `MappedList` it won't compile while a list has no title.
 */
const titles: Record<MappedList, string> = {
  accounts: 'Chart of accounts',
  customers: 'Customers',
  vendors: 'Vendors',
};

/**
 * Everything that the functions below look up by id is drawn here, so this has to be on the page
 * before they run. The ids of the lists are put together from their names: 'vendors' gives
 * `vendorsFile` and `vendorsFileStatus`, and `initializeQBImport` builds them the same way. The
 * two Continue buttons start disabled and are released by the files that are chosen; Back reads
 * the current step at the click, and is hidden on the first.
 */
export const fileStepsTemplate = () => html`<div class="wizard-page qb-phase-view hidden" id="qbFileSteps">
  <div class="stack" id="qbStep1"><header><h2>Your lists</h2><p>Choose all three to go on.</p></header><div id="fileStepsLists"></div>
    <div class="import-files" id="uploadAreas">${mappedLists.map((list) =>
      fileField({
        id: `${list}File`,
        title: titles[list],
        statusId: `${list}FileStatus`,
        accept: listFiles,
        onChoose: (event) => handleListFileUpload(event, list),
      }),
    )}</div></div>
  <div class="stack hidden" id="qbStep2"><header><h2>Trial balance</h2><p>Of <strong id="tbMigrationDateDisplay">the migration date</strong></p></header>
    <div class="toolbar"><label class="field"><span>Migration date</span>
      <input class="form-input" type="date" id="migrationDate" @change=${handleMigrationDateChange}></label></div>
    <div id="fileStepsBalances"></div>
    <div class="import-files">${fileField({
      id: 'trialBalanceFile',
      title: 'Trial balance',
      statusId: 'trialBalanceStatus',
      accept: '.csv,.txt',
      onChoose: handleTrialBalanceUpload,
    })}</div>
    <div class="stack hidden" id="trialBalancePreview"><p class="message" id="balanceCheck"></p><div class="table-wrap"><table class="table">
      <thead><tr><th>Account</th><th class="col-amount amount">Debit</th><th class="col-amount amount">Credit</th>
        <th class="import-balance amount roomy">Balance</th></tr></thead><tbody id="trialBalanceBody"></tbody>
      <tfoot><tr><td>Totals</td><td class="amount" id="totalDebits"></td><td class="amount" id="totalCredits"></td>
        <td class="amount roomy" id="difference"></td></tr></tfoot></table></div></div></div>
  <div class="stack hidden" id="qbStep3"><header><h2>Transactions</h2><p>After <strong id="txnMigrationDateDisplay">the migration date</strong></p></header>
    <div id="fileStepsHistory"></div>
    <div class="import-files">${fileField({
      id: 'transactionsFile',
      title: 'Transactions',
      statusId: 'transactionsStatus',
      accept: '.csv,.txt',
      onChoose: handleTransactionsUpload,
    })}</div>
    <div class="hidden" id="transactionsPreview"><p class="text-muted"><span id="transactionCount"></span> rows</p><div class="table-wrap"><table class="table">
      <thead><tr><th class="col-date">Date</th><th class="col-type roomy">Type</th><th>Description</th><th class="roomy">Account</th>
        <th class="col-amount amount">Amount</th></tr></thead><tbody id="transactionsBody"></tbody></table></div></div></div>
  ${footTemplate(html`<button type="button" class="btn" id="fileStepsBack" @click=${() => goToQBStep((qbImportData.currentStep - 1) as Step)}>Back</button>
    <button type="button" class="btn btn-primary" id="continueToTrialBalance" disabled @click=${proceedToTrialBalance}>Continue</button>
    <button type="button" class="btn btn-primary" id="proceedToTransactions" disabled @click=${() => goToQBStep(3)}>Continue</button>
    <button type="button" class="btn btn-primary writes" id="handOverFiles" @click=${handOver}>Review in the phases</button>`)}
</div>`;

/**
 * Starts over with no files. The template has to be drawn already, as fields and messages are
 * emptied in place.
 */
export function initializeQBImport(): void {
  showView('qbFileSteps');
  // Writes into the shared object instead of replacing it, because other modules hold the same
  // one. The platform is set last, over whatever `noFiles` brings.
  Object.assign(qbImportData, noFiles(), { platform: qbImportState.platform });
  // Without a chosen platform the instructions are those for 'manual'.
  const platform = qbImportData.platform ?? 'manual';
  draw(document.getElementById('fileStepsLists')!, stepsTemplate(listExports[platform]));
  draw(document.getElementById('fileStepsBalances')!, stepsTemplate(balanceExports[platform]['trial-balance']));
  draw(document.getElementById('fileStepsHistory')!, stepsTemplate(historyExports[platform]));
  // Emptying a file field also lets the same file be chosen again: a browser reports no change
  // when the choice stays the same.
  for (const id of [
    ...mappedLists.map((list) => `${list}File`),
    'trialBalanceFile',
    'transactionsFile',
    'migrationDate',
  ])
    field(id).value = '';
  for (const id of [...mappedLists.map((list) => `${list}FileStatus`), 'trialBalanceStatus', 'transactionsStatus'])
    document.getElementById(id)!.textContent = '';
  for (const id of ['trialBalancePreview', 'transactionsPreview']) document.getElementById(id)!.classList.add('hidden');
  for (const id of ['continueToTrialBalance', 'proceedToTransactions']) field(id).disabled = true;
  goToQBStep(1);
}

/**
 * Shows one step with the button that belongs to it: for 2 these are `qbStep2` and `buttons[1]`,
 * the one that leads on to the transactions. It doesn't ask whether the files for a step are
 * there; the disabled buttons see to that.
 */
export function goToQBStep(shown: Step): void {
  qbImportData.currentStep = shown;
  const buttons = ['continueToTrialBalance', 'proceedToTransactions', 'handOverFiles'];
  for (const step of steps) {
    document.getElementById(`qbStep${step}`)!.classList.toggle('hidden', step !== shown);
    document.getElementById(buttons[step - 1]!)!.classList.toggle('hidden', step !== shown);
  }
  document.getElementById('fileStepsBack')!.classList.toggle('hidden', shown === 1);
}

export const proceedToTrialBalance = (): void => goToQBStep(2);

export function handleMigrationDateChange(): void {
  const { value } = field('migrationDate');
  // A cleared date leaves the headings as they were.
  if (!value) return;
  for (const id of ['tbMigrationDateDisplay', 'txnMigrationDateDisplay'])
    document.getElementById(id)!.textContent = longDate(value);
}

/**
 * Undefined when the field is left without a file; the handlers then return and keep what they
 * had.
 */
const chosenFile = ({ target }: Event): File | undefined => (target as HTMLInputElement).files?.[0];

/** Undefined when another file of its kind was chosen meanwhile. */
async function textOf(file: File, statusId: string): Promise<string | undefined> {
  // The element also stands for the kind of file: questions asked of the same one supersede each
  // other, so a slow older file can't overwrite a newer one.
  const status = document.getElementById(statusId)!;
  status.textContent = file.name;
  const content = await askFor(status).answer(file.arrayBuffer());
  // A buffer is truthy even with no bytes in it, so an empty file is still decoded. That is why
  // callers compare with undefined and don't just test for a text.
  return content && decodeText(content);
}

export async function handleListFileUpload(event: Event, list: MappedList): Promise<void> {
  const file = chosenFile(event);
  if (!file) return;
  // The file itself is kept, since it is what `handOver` uploads. The parsed lines serve this
  // page.
  qbImportData.files[list] = file;
  checkAllFilesUploaded();
  await parseListFile(file, list);
}

export async function parseListFile(file: File, list: MappedList): Promise<void> {
  const text = await textOf(file, `${list}FileStatus`);
  // The ending decides how the file is read, in capitals or not: 'Accounts.IIF' counts as IIF,
  // 'accounts.iif.csv' doesn't.
  if (text !== undefined) qbImportData.parsedData[list] = readListFile(text, /\.iif$/i.test(file.name));
}

/**
 * Asks only whether all three were chosen, not whether they could be read. It never disables the
 * button again; that is left to `initializeQBImport`.
 */
export function checkAllFilesUploaded(): void {
  if (mappedLists.every((list) => qbImportData.files[list])) field('continueToTrialBalance').disabled = false;
}

export async function handleTrialBalanceUpload(event: Event): Promise<void> {
  const file = chosenFile(event);
  if (!file) return;
  qbImportData.files.trialBalance = file;
  await parseTrialBalance(file);
}

export async function parseTrialBalance(file: File): Promise<void> {
  const text = await textOf(file, 'trialBalanceStatus');
  if (text === undefined) return;
  const lines = readTrialBalance(text);
  qbImportData.parsedData.trialBalance = lines;
  // Added up in whole cents and turned back at the end, so that 0.1 and 0.2 make 0.3 exactly and a
  // balanced file doesn't seem off by a fraction.
  const sum = (side: 'debit' | 'credit') => centsToNumber(sumCents(lines.map((line) => line[side])));
  displayTrialBalancePreview(lines, sum('debit'), sum('credit'));
  // Out of balance or not, the way on is open: the preview only tells of the difference.
  field('proceedToTransactions').disabled = false;
}

export function displayTrialBalancePreview(lines: readonly TrialBalanceLine[], debits: number, credits: number): void {
  draw(
    document.getElementById('trialBalanceBody')!,
    lines.map(({ accountName, debit, credit }) => {
      // A debit of 100 and a credit of 250 give -15,000 cents, shown without the sign and marked
      // CR. Zero is marked DR.
      const cents = sumCents([debit, -credit]);
      return html`<tr><td class="clip" title=${accountName}>${accountName}</td>${amountCell(debit)}${amountCell(credit)}
        <td class="amount roomy">${formatMoney(Math.abs(cents))} ${cents >= 0 ? 'DR' : 'CR'}</td></tr>`;
    }),
  );
  // In cents again, so the comparisons with 0 below are exact: 1000.10 against 1000.00 leaves 10,
  // and even a single cent counts as out of balance.
  const difference = Math.abs(sumCents([debits, -credits]));
  const amounts = {
    totalDebits: formatCurrency(debits),
    totalCredits: formatCurrency(credits),
    difference: formatMoney(difference),
  };
  for (const [id, amount] of Object.entries(amounts)) document.getElementById(id)!.textContent = amount;
  const check = document.getElementById('balanceCheck')!;
  // Replaces the whole class name, so the colour of an earlier file's result doesn't stay behind.
  check.className = `message ${difference === 0 ? 'message-success' : 'message-error'}`;
  draw(
    check,
    difference === 0
      ? html`<strong>Trial Balance is Balanced!</strong> Debits equal credits.`
      : html`<strong>Trial Balance is Out of Balance</strong><br>Difference: ${formatMoney(difference)}. Please review your export and try again.`,
  );
  // Last, when table, totals and verdict are all filled in.
  document.getElementById('trialBalancePreview')!.classList.remove('hidden');
}

export async function handleTransactionsUpload(event: Event): Promise<void> {
  const file = chosenFile(event);
  if (!file) return;
  qbImportData.files.transactions = file;
  const text = await textOf(file, 'transactionsStatus');
  if (text === undefined) return;
  const rows = readTransactionLines(text);
  // Draws the first 100 rows at most, but passes the full number: of 2,500 rows 100 are listed and
  // the count says 2,500. The rows aren't kept, as the upload sends the file.
  displayTransactionsPreview(rows.slice(0, 100), rows.length);
}

/**
 * `count` comes separately because `rows` may be just the beginning of the file. A row without a
 * type shows "N/A", and one without a description gets no tooltip.
 */
export function displayTransactionsPreview(rows: readonly TransactionLine[], count: number): void {
  draw(
    document.getElementById('transactionsBody')!,
    rows.map(
      ({
        date,
        type,
        description,
        account,
        amount,
      }) => html`<tr><td class="date">${date}</td><td class="col-type roomy">${type || 'N/A'}</td>
        <td class="clip" title=${description || nothing}>${description}</td><td class="clip roomy">${account}</td><td class="amount">${amount}</td></tr>`,
    ),
  );
  document.getElementById('transactionCount')!.textContent = count.toLocaleString('en-US');
  document.getElementById('transactionsPreview')!.classList.remove('hidden');
}

/** The server reads the files again, and the phases post them. */
async function handOver(): Promise<void> {
  const { files } = qbImportData;
  // Read before `startPhase1` moves on to the phases, so that what is handed over is what stood
  // here at the click.
  const date = field('migrationDate').value;
  startPhase1();
  // One upload after the other, in the order of `mappedLists`; a list without a file is passed
  // over.
  for (const list of mappedLists) if (files[list]) await uploadList(files[list], list);
  if (date) {
    // Setting a value from code fires no change event, so the handler has to be called by hand for
    // the second phase to take up the date.
    field('p2MigrationDate').value = date;
    handlePhase2DateChange();
  }
  // Balances hold for a certain day, so without a date they aren't sent. The type of import is
  // selected before the upload that belongs to it.
  if (date && files.trialBalance) {
    selectPhase2ImportType('trial-balance');
    await uploadBalances(files.trialBalance);
  }
  // Needs no date, and comes last, after the lists and balances have been uploaded.
  if (files.transactions) await uploadTransactions(files.transactions);
}
