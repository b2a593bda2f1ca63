// Everything that the books hold as CSV files, one for each kind of record.
import { html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { localDateStr, todayLocal } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import { downloadCSV } from './report-files.ts';

const modalId = 'dataExportModal';
/**
 * Files leave in this order, which the browser test checks. Each name serves as the end of the
 * request path, as the key of the rows in the answer and as the start of the file name.
 * `exportAllDataCSV` also compares with 'employees' literally.
 */
const recordKinds = ['accounts', 'customers', 'vendors', 'employees', 'invoices', 'bills'];
/** Browsers drop downloads that follow each other too quickly. */
const pauseMs = 500;
const dayMs = 86_400_000;

type Row = Record<string, string | number | boolean | null>;

// Runs while the module is being loaded, before the lines below it. The click handlers can be
// named here because they are function declarations; as `const` arrows they would not be
// initialised yet, and the import would throw.
mountModal({
  id: modalId,
  title: 'Export Data',
  body: html`<div class="stack">
    <p class="text-muted">Each file opens in any spreadsheet.</p>
    <div class="toolbar"><label class="field"><span>As of</span><input type="date" class="form-input" id="trialBalanceExportDate"></label>
      <button type="button" class="btn" @click=${exportTrialBalanceCSV}>${icon('download')}Trial balance</button></div>
    <div class="toolbar"><label class="field"><span>From</span><input type="date" class="form-input" id="transactionExportStartDate"></label>
      <label class="field"><span>To</span><input type="date" class="form-input" id="transactionExportEndDate"></label>
      <button type="button" class="btn" @click=${exportTransactionsCSV}>${icon('download')}Transactions</button></div>
  </div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary" @click=${exportAllDataCSV}>Export all data</button>`,
  // `||=` fills only empty fields, so dates chosen earlier survive closing and opening again. On
  // 2024-05-17 an untouched dialog offers 2024-01-01 to 2024-05-17.
  onOpen() {
    const today = todayLocal();
    field('trialBalanceExportDate').value ||= today;
    field('transactionExportStartDate').value ||= `${today.slice(0, 4)}-01-01`;
    field('transactionExportEndDate').value ||= today;
  },
});

export const openDataExportModal = (): Promise<boolean> => openModal(modalId);

/** False when it failed, which the user has been told. */
export async function exportTrialBalanceCSV(): Promise<boolean> {
  showNotice('Exporting trial balance...', 'info');
  // A cleared date means today, both in the query and in the file name.
  const asOfDate = field('trialBalanceExportDate').value || todayLocal();
  try {
    const { trialBalance } = await request<{ trialBalance: Row[] }>(
      'GET',
      `/api/export/trial-balance?${new URLSearchParams({ asOfDate })}`,
    );
    const names = ['account_number', 'account_name', 'account_type', 'debit', 'credit'];
    // Adds up whole cents, because decimal fractions drift: 0.1 + 0.2 is not exactly 0.3, but 10 +
    // 20 cents are 30. An amount that `toCents` answers with null counts as nothing.
    const sum = (name: string) =>
      centsToDecimal(trialBalance.reduce((cents, row) => cents + (toCents(row[name] as string) ?? 0), 0));
    // The two empty cells push the label under Account Type and the sums under Debit and Credit.
    // The names, the headers and this row must keep the same five columns.
    const rows = [...cellsOf(trialBalance, names), ['', '', 'TOTALS', sum('debit'), sum('credit')]];
    const headers = ['Account Number', 'Account Name', 'Account Type', 'Debit', 'Credit'];
    downloadCSV(headers, rows, `trial_balance_${asOfDate}.csv`);
    showNotice('Trial balance exported successfully', 'success');
    return true;
  } catch (error) {
    // The error ends here. A caller learns of it only from the answer false, so `exportAllDataCSV`
    // has to look at that answer.
    showFailure(error, 'Failed to export trial balance: ');
    return false;
  }
}

/** The same for the entries of a period. */
export async function exportTransactionsCSV(): Promise<boolean> {
  const [startDate, endDate] = ['transactionExportStartDate', 'transactionExportEndDate'].map((id) => field(id).value);
  // Without both dates nothing is requested. `exportAllDataCSV` fills the two fields first and so
  // gets past this.
  if (!startDate || !endDate) {
    showNotice('Please select both start and end dates', 'warning');
    return false;
  }
  showNotice('Exporting transactions...', 'info');
  try {
    const query = new URLSearchParams({ startDate, endDate });
    const { transactions } = await request<{ transactions: Row[] }>('GET', `/api/export/transactions?${query}`);
    // Pairs with the headers below by position alone: a column added or moved in one list has to
    // change in the other as well.
    const names = [
      'transaction_date',
      'transaction_type',
      'description',
      'account_name',
      'debit',
      'credit',
      'entity_name',
    ];
    const headers = ['Date', 'Type', 'Description', 'Account', 'Debit', 'Credit', 'Entity Name'];
    downloadCSV(headers, cellsOf(transactions, names), `transactions_${startDate}_to_${endDate}.csv`);
    showNotice(`Exported ${transactions.length} transactions`, 'success');
    return true;
  } catch (error) {
    showFailure(error, 'Failed to export transactions: ');
    return false;
  }
}

/** One file after the other. Who may not see the employees' pay gets all else, and is told. */
export async function exportAllDataCSV(): Promise<void> {
  showNotice('Exporting all data... Please wait.', 'info');
  let leavesOutEmployees = false;
  try {
    for (const kind of recordKinds) {
      try {
        await exportRecords(kind);
      } catch (error) {
        // Passes over one case only, status 403 for the employees. Any other failure goes on to
        // the outer catch, which ends the whole run: the later kinds, the trial balance and the
        // transactions are then not tried.
        if (kind !== 'employees' || !(error instanceof RequestError) || error.status !== 403) throw error;
        leavesOutEmployees = true;
      }
      await pause();
    }
    // This answers false instead of throwing, so the transactions are still exported when the
    // trial balance failed. Both answers are judged together afterwards.
    const hasBalances = await exportTrialBalanceCSV();
    await pause();
    // Goes back 365 days of 86,400,000 ms: from noon on 2025-03-10 to 2024-03-10. The transactions
    // are read from these fields, so the dates that the user had there are replaced and stay so
    // afterwards.
    field('transactionExportStartDate').value = localDateStr(new Date(Date.now() - 365 * dayMs));
    field('transactionExportEndDate').value = todayLocal();
    const hasTransactions = await exportTransactionsCSV();
    // Leads to the catch below, so that success is not announced when one of the two files is
    // missing.
    if (!hasBalances || !hasTransactions) throw new Error('The trial balance or the transactions are missing');
    const rest = leavesOutEmployees ? ' Employees were left out: your role may not see their pay.' : '';
    showNotice(`All data exported! Check your downloads folder.${rest}`, 'success');
  } catch (error) {
    console.error('Export of all data:', error);
    showNotice('Some exports may have failed. Check console for details.', 'warning');
  }
}

async function exportRecords(kind: string): Promise<void> {
  const rows = (await request<Record<string, Row[]>>('GET', `/api/export/${kind}`))[kind]!;
  // The first row decides the columns for all rows. With no rows there are no names, and both the
  // headers and the cells are empty.
  const names = Object.keys(rows[0] ?? {});
  // Turns `account_number` into `Account Number`. The underscores have to go first, since they
  // count as word characters and `\b` would find no start of a word after them.
  const headers = names.map((name) => name.replaceAll('_', ' ').replace(/\b[a-z]/g, (letter) => letter.toUpperCase()));
  downloadCSV(headers, cellsOf(rows, names), `${kind}_${todayLocal()}.csv`);
}

/**
 * Null and absent values become empty cells, while 0 and false are kept as text. Each row gets one
 * cell for each name, so the columns stay aligned.
 */
const cellsOf = (rows: readonly Row[], names: readonly string[]) =>
  rows.map((row) => names.map((name) => String(row[name] ?? '')));

const pause = () => new Promise((resolve) => setTimeout(resolve, pauseMs));
