// Brings memorized transactions: the report, then which accounts it means, then what each of them is for.

import { frequencyNames } from '../../../automation/common/templates.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { decodeText } from '../../../frame/common/text-file.ts';
import { countOf } from '../../../frame/common/words.ts';
import { leafOf } from '../../common/master-lists.ts';
import {
  type ImportedTemplates,
  type ListedTemplate,
  readMemorizedListing,
  type TemplatesToImport,
} from '../../common/memorized-listing.ts';
import { ImportProgress } from '../import-progress.ts';
import { fileField } from '../wizard/file-field.ts';

const modalId = 'qbMemorizedImportModal';
const unreadable = 'Could not read this file. Make sure it is the Memorized Transaction Listing exported as CSV.';

/**
 * One entry for each row of the table in step 3, in the same order. importTemplates relies on that
 * when it pairs rows and templates by index.
 */
let qbMemParsedRows: ListedTemplate[] = [];
/**
 * The distinct accounts that the templates name, in the order of the selects in step 2. The
 * position in this list is what links a template to the chosen account.
 */
let qbMemSourceAccounts: string[] = [];
/**
 * Sent with the import. It stays the same when a call fails and is renewed on each opening and
 * after an answer that lists errors.
 */
let requestKey = '';

const modal = mountModal({
  id: modalId,
  title: 'Import memorized transactions',
  size: 'large',
  body: html`<div id="qbMemStep1" class="stack">
      <ol class="text-muted"><li>Open Lists → Memorized Transaction List → Print or Reports → Memorized Transaction Listing.</li>
        <li>Choose Excel → Create New Worksheet and save it as CSV.</li></ol>
      <div class="import-files">${fileField({
        id: 'qbMemFileInput',
        title: 'Memorized Transaction Listing',
        statusId: 'qbMemFileName',
        accept: '.csv,.txt',
        onChoose: qbMemHandleFile,
      })}</div>
      <p id="qbMemParseError" class="text-danger" role="alert"></p></div>
    <div id="qbMemStep2" class="stack"><h4>Which accounts are these?</h4><div class="table-wrap"><table class="table">
      <thead><tr><th>In your old books</th><th>Account here</th></tr></thead><tbody id="qbMemAccountRows"></tbody></table></div></div>
    <div id="qbMemStep3" class="stack"><h4>What are they for?</h4><div class="table-wrap"><table class="table">
      <thead><tr><th class="col-tick"></th><th>Name</th><th class="roomy">Type</th><th class="roomy">How often</th><th class="col-date roomy">Next</th>
        <th class="col-amount amount">Amount</th><th>Category</th></tr></thead><tbody id="qbMemRows"></tbody></table></div></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="button" class="btn btn-primary" id="qbMemNextBtn" @click=${() => showStep(3)}>Next</button>
    <button type="button" class="btn btn-primary writes" id="qbMemImportBtn" @click=${importTemplates}>Import</button>`,
  // Clears what an earlier import left behind, then loads the accounts, from which drawAccounts
  // makes its suggestions.
  onOpen: async () => {
    qbMemParsedRows = [];
    qbMemSourceAccounts = [];
    requestKey = newRequestKey();
    document.getElementById('qbMemFileName')!.textContent = 'No file selected';
    // Without this, choosing the same file again would fire no change event, and nothing would be
    // read.
    field('qbMemFileInput').value = '';
    document.getElementById('qbMemParseError')!.textContent = '';
    showStep(1);
    await accountList.load();
  },
});

export const openQBMemorizedImport = (): Promise<boolean> => openModal(modalId);

export async function qbMemHandleFile(): Promise<void> {
  const [file] = field('qbMemFileInput').files ?? [];
  if (!file) return;
  document.getElementById('qbMemFileName')!.textContent = file.name;
  const complaint = document.getElementById('qbMemParseError')!;
  complaint.textContent = '';
  // The earlier rows are replaced even if the new file yields none. In that case the modal stays
  // at step 1 with the complaint, where no import button is visible.
  qbMemParsedRows = readMemorizedListing(decodeText(await file.arrayBuffer()));
  if (qbMemParsedRows.length === 0) {
    complaint.textContent = unreadable;
    return;
  }
  // Each account is asked about once, and templates without one add no question: "Checking", "",
  // "Checking", "Savings" becomes "Checking", "Savings".
  qbMemSourceAccounts = [...new Set(qbMemParsedRows.map(({ sourceAccount }) => sourceAccount))].filter(Boolean);
  drawAccounts();
  // Both tables are drawn now, although step 3 may be shown later, so the Next button only has to
  // switch the view.
  drawRows();
  // When no template names an account there is nothing to match, and step 2 is skipped.
  showStep(qbMemSourceAccounts.length > 0 ? 2 : 3);
}

function showStep(shown: 1 | 2 | 3): void {
  for (const step of [1, 2, 3]) document.getElementById(`qbMemStep${step}`)!.classList.toggle('hidden', step !== shown);
  document.getElementById('qbMemNextBtn')!.classList.toggle('hidden', shown !== 2);
  document.getElementById('qbMemImportBtn')!.classList.toggle('hidden', shown !== 3);
}

function drawAccounts(): void {
  const rows = document.getElementById('qbMemAccountRows')!;
  draw(
    rows,
    qbMemSourceAccounts.map(
      (name) =>
        html`<tr><td class="clip" title=${name}>${name}</td><td><select aria-label="Account for ${name}"></select></td></tr>`,
    ),
  );
  // The selects are drawn empty and handed to the picker afterwards. The suggestion comes last,
  // because a select accepts only a value that one of its options has.
  for (const [index, select] of rows.querySelectorAll('select').entries()) {
    accountPicker(select, { placeholder: 'Choose an account…' });
    const written = leafOf(qbMemSourceAccounts[index]!).toLowerCase();
    const named = accountList.current().filter(({ account_name: name }) => leafOf(name).toLowerCase() === written);
    // Suggested only if exactly one account here has the same leaf name, regardless of case. If
    // two parents each have a "Fees", the choice is left open, as picking the first could book to
    // the wrong one.
    if (named.length === 1) select.value = String(named[0]!.id);
  }
}

/**
 * A preference and no filter: the picker in drawRows is also given a heading for the other
 * accounts.
 */
const isCategory = ({ account_type: type }: Account) =>
  ['Income', 'Other Income', 'Expense', 'Other Expense', 'Cost of Goods Sold'].includes(type);

/**
 * Every template starts ticked, so people take out what they do not want. The row order must stay
 * that of qbMemParsedRows.
 */
function drawRows(): void {
  const rows = document.getElementById('qbMemRows')!;
  draw(
    rows,
    qbMemParsedRows.map(
      ({
        name,
        type,
        frequency,
        nextDate,
        amount,
      }) => html`<tr><td class="col-tick"><input type="checkbox" aria-label="Import ${name}" checked></td>
        <td class="clip" title=${name}>${name}</td><td class="roomy">${type}</td><td class="roomy">${frequencyNames[frequency]}</td>
        <td class="date roomy">${formatDateDisplay(nextDate) || '–'}</td>${amountCell(amount)}<td><select aria-label="Category of ${name}"></select></td></tr>`,
    ),
  );
  for (const select of rows.querySelectorAll('select'))
    accountPicker(select, { placeholder: 'Decide later', prefers: { where: isCategory, others: 'Other accounts' } });
}

/**
 * Joins the parsed templates with what was chosen in the two tables, sends the ticked ones
 * together, and closes the modal only if the answer lists no errors.
 */
async function importTemplates(): Promise<void> {
  // An open choice has an empty value, which Number turns into 0 and the fallback into null. An
  // account without a counterpart thus travels as null, not as 0.
  const accountIds = [...document.querySelectorAll<HTMLSelectElement>('#qbMemAccountRows select')].map(
    ({ value }) => Number(value) || null,
  );
  const rows = [...modal.querySelectorAll<HTMLTableRowElement>('#qbMemRows tr')];
  // An unticked row returns an empty array, which flatMap drops, so filtering and converting
  // happen in one pass while the index still fits the table.
  const transactions = qbMemParsedRows.flatMap((template, index) => {
    const row = rows[index]!;
    if (!row.querySelector<HTMLInputElement>('input[type=checkbox]')!.checked) return [];
    // A template without a source account is not in the list: indexOf gives -1, the lookup gives
    // undefined, and null is sent. With "Checking", "Savings" in the list, a template on "Savings"
    // takes the second choice.
    return {
      ...template,
      sourceAccountId: accountIds[qbMemSourceAccounts.indexOf(template.sourceAccount)] ?? null,
      categoryAccountId: Number(row.querySelector('select')!.value) || null,
    };
  });
  if (transactions.length === 0) {
    showNotice('Nothing selected to import', 'error');
    return;
  }
  ImportProgress.start({
    title: 'Importing memorized transactions…',
    indeterminate: true,
    label: `Creating ${countOf(transactions.length, 'template')}…`,
  });
  try {
    const body: TemplatesToImport & { request_key: string } = { transactions, request_key: requestKey };
    const path = '/api/memorized-transactions/import-qb';
    const { imported, skipped, errors = [] } = await request<ImportedTemplates>('POST', path, body);
    ImportProgress.finish(`${countOf(imported, 'template')} created`);
    if (imported > 0) {
      const done = `${countOf(imported, 'memorized transaction')} imported. They create nothing by themselves until you say so.`;
      showNotice(done, 'success');
    }
    // Skipped templates are reported but are no errors, so they do not keep the modal open.
    if (skipped > 0) showNotice(`${countOf(skipped, 'memorized transaction')} of that name here already`, 'info');
    if (errors.length === 0) {
      await closeModal(modalId);
      return;
    }
    // What is sent again differs by what people mend.
    requestKey = newRequestKey();
    const reasons = errors.map(({ name, error }) => `${name}: ${error}`);
    showNotice(
      `${countOf(errors.length, 'memorized transaction')} could not be imported. ${reasons.join('; ')}`,
      'error',
    );
  } catch (error) {
    // The key is not renewed here. A call that failed may still have reached the server, and
    // another press of Import sends the same key as before.
    ImportProgress.fail('Import failed');
    showFailure(error);
  }
}
