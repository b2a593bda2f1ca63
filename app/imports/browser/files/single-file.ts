// One file that holds what the other product exported, or its text: the page shows what is in it, and the phases go on with that.

import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { isAborted } from '../../../frame/browser/request.ts';
import { readStored } from '../../../frame/browser/storage.ts';
import type { ParsedList, ParsedTransactions } from '../../common/migration-answers.ts';
import { emptyStatus, fileField, listFiles } from '../wizard/file-field.ts';
import { sendFile } from '../wizard/import-runs.ts';
import { qbImportState } from '../wizard/import-state.ts';
import { footTemplate, showView } from '../wizard/phase-views.ts';
import { keepList, startPhase1 } from '../wizard/phase1.ts';
import { transactionsTemplate, uploadTransactions } from '../wizard/phase3.ts';
import { type MappedList, mappedLists, noFiles, qbImportData } from './import-data.ts';
import { autoMapAccounts, loadMappingData, mappingTemplate, runAutoMapping } from './mapping-tables.ts';

const words: Record<MappedList, string> = { accounts: 'Accounts', customers: 'Customers', vendors: 'Vendors' };
/**
 * Only the end of the name is checked, in either case: "BANK.IIF" passes. Pasted text doesn't come
 * through this check, as it gets its name from `readPastedText`.
 */
const extensions = /\.(iif|txt|csv|xlsx|xls)$/i;

/** IIF files name their lists themselves. */
const contents = {
  '': 'What the file says',
  accounts: 'Accounts',
  customers: 'Customers',
  vendors: 'Vendors',
  transactions: 'Transactions',
};

/**
 * The ids of the figures are put together from the kind, "accounts" giving "readyAccounts".
 * `updateFileDetails` builds them in the same way, so both have to change together.
 */
export const singleFileTemplate = () => html`<div class="wizard-page qb-phase-view hidden" id="qbSingleFile">
  <header><h2>One file</h2><p>You see what is in it, and go on with that in the phases.</p></header>
  <div class="toolbar"><label class="field"><span>It holds</span><select class="form-select" id="qbFileContent" @change=${readAgain}>${Object.entries(
    contents,
  ).map(([value, title]) => html`<option value=${value}>${title}</option>`)}</select></label></div>
  <div class="import-files">${fileField({ id: 'qbFileInput', title: 'Export file', statusId: 'qbFileStatus', accept: listFiles, onChoose: handleQBFileSelect })}</div>
  <details><summary>Paste the text instead</summary><div class="stack"><textarea class="form-textarea" id="qbTextContent" rows="6" aria-label="Text of the file"></textarea>
    <div><button type="button" class="btn" @click=${readPastedText}>Read the text</button></div></div></details>
  <div class="stack hidden" id="qbFileInfo"><div><strong id="qbFileName"></strong><p class="text-muted" id="qbFileDetails"></p></div>
    <dl class="figures">${Object.entries({ ...words, transactions: 'Transactions' }).map(
      ([kind, title]) =>
        html`<div><dt>${title}</dt><dd id=${`ready${kind[0]!.toUpperCase()}${kind.slice(1)}`}>0</dd></div>`,
    )}</dl>
    ${mappingTemplate()}
    <div class="toolbar"><button type="button" class="btn btn-small" @click=${previewTransactionDetails}>Show the transactions</button>
      <button type="button" class="btn btn-small btn-quiet" @click=${autoMapAccounts}>Match accounts in suspense</button></div>
    <div class="table-wrap hidden" id="qbFileTransactions"></div></div>
  ${footTemplate(html`<button type="button" class="btn btn-primary writes" id="singleFileBtn" disabled @click=${handOver}>Continue with this file</button>`)}
</div>`;

/**
 * Starts the page afresh. Old mapping tables stay in the hidden part until the next parse draws
 * them anew, and the button stays disabled until then, so `handOver` can't pass on a file from an
 * earlier visit.
 */
export function showSingleFile(): void {
  showView('qbSingleFile');
  Object.assign(qbImportData, noFiles());
  for (const id of ['qbFileInput', 'qbTextContent']) field(id).value = '';
  emptyStatus('qbFileStatus');
  document.getElementById('qbFileInfo')!.classList.add('hidden');
  field('singleFileBtn').disabled = true;
}

export async function handleQBFileSelect({ target }: Event): Promise<void> {
  // Without a chosen file the list is empty and nothing happens.
  const [file] = (target as HTMLInputElement).files ?? [];
  if (file) await processQBFile(file);
}

/** The same file, read as something else. */
async function readAgain(): Promise<void> {
  // This looks only at the file field. Pasted text is read again with its own button.
  const [file] = field('qbFileInput').files ?? [];
  if (file) await processQBFile(file);
}

export async function processQBFile(file: File): Promise<void> {
  // Both checks come before anything is changed, so a refused file leaves the former one and its
  // results in place.
  if (!readStored('token')) {
    await messageDialog('Not signed in', 'You must be logged in to upload files. Please log in first.');
    return;
  }
  if (!extensions.test(file.name)) {
    const sentence = 'Please select a valid QuickBooks file (.iif, .txt, .csv, .xlsx, or .xls)';
    await messageDialog('Not a file of this kind', sentence);
    return;
  }
  // Set before parsing, because `updateFileDetails` describes the source from it once the answers
  // are in.
  qbImportData.file = file;
  document.getElementById('qbFileName')!.textContent = file.name;
  document.getElementById('qbFileDetails')!.textContent = describeSource(file);
  document.getElementById('qbFileInfo')!.classList.remove('hidden');
  await parseQBFile(file);
}

async function readPastedText(): Promise<void> {
  const text = field('qbTextContent').value;
  // Null stands for pasted text: `describeSource` then measures the text field instead of a file.
  qbImportData.file = null;
  document.getElementById('qbFileName')!.textContent = 'Pasted text';
  document.getElementById('qbFileInfo')!.classList.remove('hidden');
  // The name decides how the text is read. Text whose first visible character is "!", as in the
  // header lines of IIF, becomes "pasted.iif" and may say itself what it holds. Any other becomes
  // "pasted.csv", for which `parseQBFile` insists on a choice of content.
  await parseQBFile(new File([text], text.trimStart().startsWith('!') ? 'pasted.iif' : 'pasted.csv'));
}

/**
 * A kilobyte is 1024 here: 2560 gives "2.50 KB".
 */
const inKilobytes = (size: number): string => `${(size / 1024).toFixed(2)} KB`;

function describeSource(file: File | null): string {
  if (!file) return `Content size: ${inKilobytes(field('qbTextContent').value.length)}, Source: Text paste`;
  const modified = formatDateDisplay(localDateStr(new Date(file.lastModified)));
  return `File size: ${inKilobytes(file.size)}, Last modified: ${modified}`;
}

/**
 * The last file that gave an answer, kept for `handOver`. Unlike `qbImportData.file` it also holds
 * pasted text, which was wrapped in a file for sending.
 */
let parsedFile: File | null = null;

/** A file of one kind is read as that; of all others each part that can be read counts. */
export async function parseQBFile(file: File): Promise<void> {
  const status = document.getElementById('qbFileStatus')!;
  status.textContent = 'Uploading...';
  const content = field('qbFileContent').value;
  // With "ledger.csv" and no choice this stops before any request. With "customers" chosen the
  // same file leads to one request, while "ledger.iif" without a choice leads to four, one for
  // each list and one for the transactions.
  if (content === '' && !/\.(iif|txt)$/i.test(file.name)) {
    status.textContent = '';
    complainAbout(field('qbFileContent'), 'Only IIF files say what they hold. Choose it here.');
    return;
  }
  const isWanted = (kind: string) => content === '' || content === kind;
  const platform = qbImportState.platform ?? 'manual';
  const failures: Error[] = [];
  // Gives null both for a kind that isn't wanted and for one that fails, so the answers keep their
  // positions and one failure doesn't discard the rest. The errors are collected for the status
  // line.
  const read = <Answer>(kind: string, path: string, fields: Record<string, string>): Promise<Answer | null> =>
    isWanted(kind)
      ? sendFile<Answer>(`/api/qb-import/${path}`, file, { platform, ...fields }).catch((error) => {
          // An aborted request is no failure of the file. It is thrown on, so that it isn't
          // reported as one and isn't taken for an empty list.
          if (isAborted(error)) throw error;
          failures.push(error);
          return null;
        })
      : Promise.resolve(null);
  // The three lists come in the order of `mappedLists`, the transactions last. The lines below
  // pick the answers by these positions.
  const reading = Promise.all([
    ...mappedLists.map((list) => read<ParsedList>(list, 'parse-master-data', { dataType: list })),
    read<ParsedTransactions>('transactions', 'parse-transactions', {}),
  ] as const);
  const answers = await latest(status, reading);
  // Without answers nothing below runs: lists, tables and button stay as they were.
  if (!answers) return;
  const transactions = answers.at(-1) as ParsedTransactions | null;
  // Null turns into an empty list, so nothing of a former file is left over. Reading a file as
  // "vendors" therefore empties accounts and customers.
  for (const [index, list] of mappedLists.entries())
    qbImportData.parsedData[list] = (answers[index] as ParsedList | null)?.records ?? [];
  qbImportData.parsedData.transactions = transactions?.transactions ?? [];
  // Empty means that no request was answered. An answer without records still counts as read and
  // enables the button.
  const isEmpty = answers.every((answer) => answer === null);
  // When all parts fail, the message of the first failure stands for them.
  status.textContent = isEmpty ? (failures[0]?.message ?? 'Nothing was found') : file.name;
  parsedFile = isEmpty ? null : file;
  field('singleFileBtn').disabled = isEmpty;
  updateFileDetails(transactions?.count ?? 0);
  // The tables are drawn before the matching below, which writes into their rows; drawn later,
  // they would wipe out the matches. Kinds without records are hidden.
  for (const list of mappedLists) {
    loadMappingData(list);
    document.getElementById(`${list}Mapping`)!.classList.toggle('hidden', qbImportData.parsedData[list].length === 0);
  }
  if (!isEmpty) await runAutoMapping();
}

/**
 * `parseQBFile` passes the count that the server gave. Without an argument the transactions held
 * here are counted, and none parsed yet counts as 0.
 */
export function updateFileDetails(transactionCount = qbImportData.parsedData.transactions?.length ?? 0): void {
  const { accounts, customers, vendors } = qbImportData.parsedData;
  const counts = {
    accounts: accounts.length,
    customers: customers.length,
    vendors: vendors.length,
    transactions: transactionCount,
  };
  const said = Object.entries(counts).map(([kind, count]) => `${count} ${kind}`);
  // Replaces the shorter description that `processQBFile` shows while the file is being read. The
  // sentence has plain numbers such as "1234 accounts", the figures below it "1,234".
  document.getElementById('qbFileDetails')!.textContent =
    `${describeSource(qbImportData.file)}. Parsed: ${said.join(', ')}`;
  for (const [kind, count] of Object.entries(counts))
    document.getElementById(`ready${kind[0]!.toUpperCase()}${kind.slice(1)}`)!.textContent =
      count.toLocaleString('en-US');
}

export async function previewTransactionDetails(): Promise<void> {
  // `transactions` is undefined until a file has been parsed, hence the default.
  const { transactions = [] } = qbImportData.parsedData;
  if (transactions.length === 0) {
    const sentence = 'No transactions available to preview. Please upload a transaction file first.';
    await messageDialog('Transactions', sentence);
    return;
  }
  const place = document.getElementById('qbFileTransactions')!;
  draw(place, transactionsTemplate(transactions, transactions.length));
  place.classList.remove('hidden');
}

/** The phases take over what was chosen here, and the file for its transactions. */
async function handOver(): Promise<void> {
  // Taken before `startPhase1`, so the loop below reads the lists of this page even if the shared
  // object is given others meanwhile.
  const { parsedData } = qbImportData;
  startPhase1();
  // Empty lists aren't handed over. The records carry the `excluded` marks that were set in the
  // mapping tables.
  for (const list of mappedLists)
    if (parsedData[list].length > 0) keepList(list, { success: true, records: parsedData[list] });
  // Comes after the lists are kept. The file itself is sent once more, not the transactions parsed
  // from it, and only if it had some.
  if (parsedFile && parsedData.transactions?.length) await uploadTransactions(parsedFile);
}
