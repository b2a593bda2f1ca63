// Brings a statement in as a file of any format. What it holds is shown before anything is imported.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { friendlyFetchError } from '../../../frame/browser/health/service-notices.ts';
import { closeModal, markModalSaved, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ReadStatementFile } from '../../common/files/statements.ts';
import { offerStatementAccounts } from './statement-accounts.ts';
import { showTransactionPreview } from './statement-review.ts';

const modalId = 'bankImportModal';
/**
 * This list only steers the browser's file chooser. People can still pick another file, and
 * `readFile` sends whatever was picked.
 */
const formats = '.csv,.txt,.xlsx,.xls,.qif,.qfx,.qbo,.iif';

// The handlers named in here are function declarations further down, which exist before this call
// runs. `select` is a constant and doesn't yet, so nothing that uses it may run while the dialog
// is being mounted.
mountModal({
  id: modalId,
  title: 'Import a bank statement',
  formId: 'bankImportForm',
  saveText: 'Read the file',
  body: html`<div class="stack">
    <label class="field"><span>Statement</span>
      <input type="file" id="bankImportFile" name="statementFile" class="form-input" accept=${formats} required @change=${showOptions}></label>
    <p class="text-muted">Is it a PDF? <button type="button" class="btn-link" @click=${takePdf}>Import PDF statements</button></p>
    <label class="field"><span>Bank account</span>
      <select id="importBankAccount" class="form-select" required><option value="">Select bank account...</option></select></label>
    <input type="hidden" id="fileFormat">
    <div class="form-grid hidden" id="bankImportTable">
      <label class="field"><span>Columns are parted by</span><select id="delimiter" class="form-select">
        <option value="auto">What the file uses</option><option value="comma">Comma</option>
        <option value="semicolon">Semicolon</option><option value="tab">Tab</option><option value="pipe">|</option></select></label>
      <label class="checkbox"><input type="checkbox" id="hasHeader" checked> Headings stand above the columns</label>
    </div>
    <progress id="progressBar" class="hidden" max="100" value="0" aria-label="Reading the file"></progress>
  </div>`,
  async onOpen() {
    // Emptying the input by script fires no change event, so `showOptions` has to be called by
    // hand. It then finds no file, clears the format and hides the table choices left from the
    // last time.
    field('bankImportFile').value = '';
    showOptions();
    await populateBankAccounts();
  },
  save: readFile,
});

async function takePdf(): Promise<void> {
  // The PDF dialog opens only when this one reports that it did close. On false everything stays
  // as it is.
  if (await closeModal(modalId)) await openModal('statementBucketModal');
}

export const openBankImportModal = (): Promise<boolean> => openModal(modalId);
export const uploadBankFile = (): Promise<boolean> => saveModal(modalId);

/** Fills the choices of the dialog, and of the lines that were read if they are on the page. */
export async function populateBankAccounts(): Promise<void> {
  const account = select('importBankAccount');
  // Awaited because the next step counts the options. With the placeholder alone the count is 1
  // and the account may stay empty; with one account it is 2 and a choice is required.
  await offerStatementAccounts(account, 'Select bank account...');
  // Who has none yet can look at the statement all the same.
  account.required = account.options.length > 1;
  // This list belongs to the review of lines already read, so its absence is normal and simply
  // skips the second filling.
  const ofReview = document.getElementById('bankAccountSelect') as HTMLSelectElement | null;
  if (ofReview) await offerStatementAccounts(ofReview, 'Select account...');
}

/**
 * The cast checks nothing: a wrong id gives null here and fails only where the result is used.
 */
const select = (id: string) => document.getElementById(id) as HTMLSelectElement;

/** Only tables leave anything open. */
function showOptions(): void {
  // Takes what follows the last dot, in small letters: `June.2027.CSV` gives `csv`. No file, no
  // dot or a dot at the very end gives an empty string, which counts as no table.
  const extension = /\.([^.]*)$/.exec(field('bankImportFile').files?.[0]?.name ?? '')?.[1]?.toLowerCase() ?? '';
  // The hidden field carries the format over to `readFile`, which doesn't look at the file name
  // again.
  field('fileFormat').value = extension;
  const isTable = ['csv', 'txt', 'xls', 'xlsx'].includes(extension);
  document.getElementById('bankImportTable')!.classList.toggle('hidden', !isTable);
}

async function readFile(): Promise<boolean> {
  const form = new FormData();
  form.set('fileFormat', field('fileFormat').value);
  form.set('bankAccount', select('importBankAccount').value);
  // Form data carries text, so the server gets the word `true` or `false`. This and the delimiter
  // are sent for formats without a table too, with whatever the hidden controls hold.
  form.set('hasHeader', String(field('hasHeader').checked));
  form.set('delimiter', select('delimiter').value);
  // The assertions hold only once a file is chosen, which the `required` attribute on the input
  // asks for.
  form.set('statementFile', field('bankImportFile').files![0]!);
  const bar = document.getElementById('progressBar') as HTMLProgressElement;
  bar.classList.remove('hidden');
  // Nobody knows how long it takes: the bar moves by itself.
  bar.removeAttribute('value');
  try {
    const { transactions, fileInfo } = await request<ReadStatementFile>('POST', '/api/bank-import/upload', form);
    markModalSaved(modalId);
    await showTransactionPreview(transactions, fileInfo, true);
    showNotice(`Successfully parsed ${transactions.length} transactions`, 'success');
    return true;
  } catch (error) {
    showNotice(`Upload failed: ${friendlyFetchError(error)}`, 'error');
    return false;
  } finally {
    // Runs after success and failure alike, so a second try starts with the bar hidden.
    bar.classList.add('hidden');
  }
}
