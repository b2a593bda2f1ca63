// Mends exported files in which several accounts share a name, before they are imported: every line gets the full path of the
// account that it belongs to.

import { saveFile } from '../../../frame/browser/downloads.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type DuplicateChildren, needsPreciseMatch, type TypeStats } from '../../common/duplicate-children.ts';
import { ImportProgress } from '../import-progress.ts';
import { fileField, listFiles } from '../wizard/file-field.ts';
import { acceptAllSuggestions, renderReviewItems } from './duplicates-review.ts';
import { emptyDuplicates, fixDuplicatesData } from './duplicates-state.ts';
import styles from './fix-duplicates.css' with { type: 'text' };

addStyles(styles);

const modalId = 'fixDuplicateChildAccountsModal';
/**
 * The order counts: showStep pairs the first three steps with the footer buttons by position, so
 * index 0 goes with fixDuplicatesProcessBtn and index 2 with fixDuplicatesGenerateBtn. The results
 * step stands last because it has no button of its own.
 */
const steps = [
  'fixDuplicatesStep1',
  'fixDuplicatesTypeSelection',
  'fixDuplicatesReview',
  'fixDuplicatesResults',
] as const;
type Step = (typeof steps)[number];

/**
 * Each key serves three times: as the stem of the ids of the input and its status text
 * (hierarchyFileInput, hierarchyFileName), and as the name of the form part in which send passes
 * the file on. Renaming a key therefore changes what the server receives.
 */
const files = {
  hierarchyFile: { title: 'Account hierarchy', isRequired: true },
  chartOfAccountsFile: { title: 'Chart of accounts', isRequired: true },
  transactionsFile: { title: 'All transactions', isRequired: true },
  customerTransFile: { title: 'Transactions by customer', isRequired: false },
  vendorTransFile: { title: 'Transactions by vendor', isRequired: false },
};
type FileName = keyof typeof files;
const fileNames = Object.keys(files) as FileName[];

/**
 * The keys are the ids of the buttons, and their order must match the list of texts in generate,
 * which shows or hides the buttons by index. The handlers are function declarations further down,
 * which are hoisted, so they can be named here already.
 */
const downloads = {
  downloadFixedAccountsBtn: { title: 'Accounts', run: downloadFixedAccountsCSV },
  downloadFixedCSVBtn: { title: 'Transactions', run: downloadFixedCSV },
  downloadFixedCustomerBtn: { title: 'Transactions by customer', run: downloadFixedCustomerCSV },
  downloadFixedVendorBtn: { title: 'Transactions by vendor', run: downloadFixedVendorCSV },
};

mountModal({
  id: modalId,
  title: 'Fix duplicate child accounts',
  subtitle:
    'For exports in which several accounts share a name under different parents. Nothing in your books changes.',
  size: 'large',
  body: html`<div id="fixDuplicatesStep1" class="import-files">${fileNames.map((name) =>
    fileField({
      id: `${name}Input`,
      title: files[name].title,
      statusId: `${name}Name`,
      accept: listFiles,
      onChoose: ({ target }) => updateFileName(name, target as HTMLInputElement),
    }),
  )}</div>
    <div id="fixDuplicatesTypeSelection" class="stack"><p>Which transactions may go to a collective account without a look at each line?</p>
      <div id="typeSelectionList" class="stack"></div></div>
    <div id="fixDuplicatesReview" class="stack"><div class="toolbar"><span id="reviewCount"></span><span class="spacer"></span>
      <button type="button" class="btn btn-small" @click=${acceptAllSuggestions}>Accept all suggestions</button></div>
      <div id="reviewItemsList" class="stack"></div></div>
    <div id="fixDuplicatesResults" class="stack"><p id="downloadInstructions">Import the accounts in phase 1 with the platform "Spreadsheets", then the transactions in phase 3.</p>
      <div class="toolbar">${Object.entries(downloads).map(
        ([id, { title, run }]) =>
          html`<button type="button" class="btn" id=${id} @click=${run}>${icon('download')}${title}</button>`,
      )}</div></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary" id="fixDuplicatesProcessBtn" @click=${analyze}>Process files</button>
    <button type="button" class="btn btn-primary" id="fixDuplicatesTypesBtn" @click=${takeTypes}>Continue</button>
    <button type="button" class="btn btn-primary" id="fixDuplicatesGenerateBtn" @click=${generate}>Write corrected files</button>`,
  onOpen: resetFixDuplicatesModal,
});
// What was read from the files of one company must not stay on show for the next. The reset looks
// up the modal's elements without checking that they exist, so this comes after mountModal.
onCompanyChanged(resetFixDuplicatesModal);

export const openFixDuplicates = (): Promise<boolean> => openModal(modalId);

/**
 * Runs on opening as well as on a change of company, so a repair that was closed halfway starts
 * again from the files, with no answers left over.
 */
export function resetFixDuplicatesModal(): void {
  emptyDuplicates();
  for (const name of fileNames) {
    const input = field(`${name}Input`);
    // An empty value also empties the file list of the input. Setting it from code fires no change
    // event, so updateFileName is called by hand to write "No file selected" and to disable the
    // process button again.
    input.value = '';
    updateFileName(name, input);
  }
  for (const id of [...Object.keys(downloads), 'downloadInstructions'])
    document.getElementById(id)!.classList.add('hidden');
  showStep('fixDuplicatesStep1');
}

/**
 * Exactly one step is visible at a time, and with it at most one of the three action buttons.
 */
function showStep(shown: Step): void {
  for (const step of steps) document.getElementById(step)!.classList.toggle('hidden', step !== shown);
  // For the results step no index matches, since its index is 3 and the buttons end at 2. All
  // three are hidden then, and only Close remains.
  for (const [index, id] of ['fixDuplicatesProcessBtn', 'fixDuplicatesTypesBtn', 'fixDuplicatesGenerateBtn'].entries())
    document.getElementById(id)!.classList.toggle('hidden', steps[index] !== shown);
}

function updateFileName(name: FileName, input: HTMLInputElement): void {
  const shown = document.getElementById(`${name}Name`)!;
  const [file] = input.files ?? [];
  shown.textContent = file?.name ?? 'No file selected';
  shown.classList.toggle('text-success', Boolean(file));
  // Optional files have no say in whether the processing can start, so a change to one of them
  // needs no new check.
  if (files[name].isRequired) checkFixDuplicatesReady();
}
export const updateHierarchyFileName = (input: HTMLInputElement): void => updateFileName('hierarchyFile', input);
export const updateChartOfAccountsFileName = (input: HTMLInputElement): void =>
  updateFileName('chartOfAccountsFile', input);
export const updateTransactionsFileName = (input: HTMLInputElement): void => updateFileName('transactionsFile', input);
export const updateCustomerTransFileName = (input: HTMLInputElement): void =>
  updateFileName('customerTransFile', input);
export const updateVendorTransFileName = (input: HTMLInputElement): void => updateFileName('vendorTransFile', input);

export function checkFixDuplicatesReady(): void {
  // An optional file passes at once, while a required one needs at least one chosen file. With the
  // hierarchy and the chart chosen but no transactions, the length is 0 and the button stays
  // disabled.
  const isReady = fileNames.every((name) => !files[name].isRequired || field(`${name}Input`).files?.length);
  field('fixDuplicatesProcessBtn').disabled = !isReady;
}

/** The server keeps nothing between the two questions, so the files go with both. */
async function send(title: string, decisions: Record<string, string> = {}): Promise<DuplicateChildren | null> {
  // The first question goes without decisions, the second with autoDumpTypes and confirmedMappings
  // as JSON texts beside the files.
  const form = new FormData();
  for (const [name, value] of Object.entries(decisions)) form.append(name, value);
  for (const name of fileNames) {
    const [file] = field(`${name}Input`).files ?? [];
    // An optional file that nobody chose is left out of the form altogether, rather than sent as
    // an empty part.
    if (file) form.append(name, file);
  }
  ImportProgress.start({ title, indeterminate: true });
  try {
    const answer = await request<DuplicateChildren>('POST', '/api/qb-import/fix-duplicate-children', form);
    ImportProgress.finish('Done');
    return answer;
  } catch (error) {
    ImportProgress.fail('The files could not be read');
    // Thrown on after the progress display has ended, so neither analyze nor generate reaches its
    // later lines: the state and the visible step stay as they were, and the same button can be
    // pressed again.
    throw error;
  }
}

async function analyze(): Promise<void> {
  const answer = await send('Reading your files…');
  if (!answer) return;
  const { typeStats, allAccounts, reviewItems, analysisStats } = answer;
  // The shared object is filled in place and not replaced, because other modules hold the same
  // reference. The four CSV texts are still null at this point; only generate sets them.
  Object.assign(fixDuplicatesData, { typeStats, allAccounts, reviewItems, analysisStats });
  renderTypeSelectionList(typeStats);
  showStep('fixDuplicatesTypeSelection');
}

export function renderTypeSelectionList(typeStats: Record<string, TypeStats>): void {
  // The types with the most transactions come first: counts of 3, 40 and 12 are listed as 40, 12,
  // 3.
  const types = Object.entries(typeStats).sort(([, one], [, other]) => other.count - one.count);
  draw(
    document.getElementById('typeSelectionList')!,
    types.length === 0
      ? html`<p>No transaction names an account that several parents have. The files can be imported as they are.</p>`
      : html`<div class="type-cards">${types.map(([type, stats]) => typeTemplate(type, stats))}</div>
        <p class="text-muted"><strong>Legend:</strong> a ticked type is moved to review accounts named after the account with
          "-NEEDS REVIEW" appended (AccountName-NEEDS REVIEW). An unticked type stays for "Manual review for precise matching".</p>`,
  );
}

function typeTemplate(type: string, { count, items }: TypeStats) {
  const isPrecise = needsPreciseMatch(type);
  // The id replaces whatever is no letter or digit, so "Sales Receipt" gives
  // typeCheck_Sales_Receipt, and two types could end up with the same id. The unaltered type is
  // kept in data-txtype, which is what takeTypes reads.
  return html`<label class="checkbox ${isPrecise ? 'precise' : ''}">
    <input type="checkbox" id=${`typeCheck_${type.replace(/[^a-z\d]/gi, '_')}`} data-txtype=${type} ?checked=${!isPrecise}>
    <span>${type}<small class="text-muted">${items} unique items, ${count} transactions</small></span>
    <span class="badge">${isPrecise ? 'Review' : 'Auto-dump'}</span></label>`;
}

/**
 * Turns the ticks into the set of types that need no look, keeps the accounts that still need one,
 * and goes on either to the review or straight to the corrected files.
 */
async function takeTypes(): Promise<void> {
  const ticked = document.querySelectorAll<HTMLElement>('#typeSelectionList input:checked');
  const autoDumpTypes = new Set([...ticked].map(({ dataset }) => dataset.txtype!));
  const { reviewItems } = fixDuplicatesData;
  // An item stays for review as soon as one of its lines has an unticked type. With only "Check"
  // ticked, an item with a Check and a Bill line stays, and one with Check lines alone drops out.
  // A line without a type counts as an empty text, so it normally keeps its item in the review.
  const filteredReviewItems = reviewItems.filter(({ lines }) =>
    lines.some(({ transaction }) => !autoDumpTypes.has(transaction.type ?? '')),
  );
  // Stored before anything else runs: generate reads autoDumpTypes from the shared state, and
  // renderReviewItems is handed no arguments.
  Object.assign(fixDuplicatesData, { autoDumpTypes, filteredReviewItems });
  // With nothing left to settle, the review would be an empty page, so the files are written at
  // once.
  if (filteredReviewItems.length === 0) {
    await generate();
    return;
  }
  document.getElementById('reviewCount')!.textContent = `${countOf(filteredReviewItems.length, 'account')} to settle`;
  renderReviewItems();
  showStep('fixDuplicatesReview');
}

/**
 * Asks the second question with the same files and the decisions made meanwhile, then offers a
 * button for each text that came back. It is reached from the review's button or directly from
 * takeTypes.
 */
async function generate(): Promise<void> {
  const { autoDumpTypes, confirmedMappings } = fixDuplicatesData;
  // A Set would turn into {} in JSON, so it is spread into an array first.
  const answer = await send('Writing corrected files…', {
    autoDumpTypes: JSON.stringify([...autoDumpTypes]),
    confirmedMappings: JSON.stringify(confirmedMappings),
  });
  if (!answer) return;
  // A text that the answer leaves out becomes null, so an earlier result in the shared state is
  // overwritten and cannot be downloaded by mistake.
  const { fixedAccountsCSV = null, fixedCSV = null, fixedCustomerCSV = null, fixedVendorCSV = null } = answer;
  Object.assign(fixDuplicatesData, { fixedAccountsCSV, fixedCSV, fixedCustomerCSV, fixedVendorCSV });
  // In the order of the entries in downloads, since the loop below matches the two by index.
  const texts = [fixedAccountsCSV, fixedCSV, fixedCustomerCSV, fixedVendorCSV];
  for (const [index, id] of Object.keys(downloads).entries())
    document.getElementById(id)!.classList.toggle('hidden', !texts[index]);
  document.getElementById('downloadInstructions')!.classList.remove('hidden');
  showStep('fixDuplicatesResults');
}

/**
 * An empty text counts as missing, just as in generate, which hides the button for it. The notice
 * covers calls that come by another way than the button.
 */
function download(text: string | null, name: string, done: string, missing: string): void {
  if (!text) {
    showNotice(missing, 'error');
    return;
  }
  saveFile(new File([text], `${name}-Fixed-${todayLocal()}.csv`, { type: 'text/csv' }));
  showNotice(done, 'success');
}

export function downloadFixedAccountsCSV(): void {
  const done = 'Fixed Accounts CSV downloaded! Import this using Phase 1 with "Manual" platform.';
  download(fixDuplicatesData.fixedAccountsCSV, 'ChartOfAccounts', done, 'No fixed accounts CSV available');
}

export function downloadFixedCSV(): void {
  const done = 'Fixed Transactions CSV downloaded! Import this using Phase 3.';
  download(fixDuplicatesData.fixedCSV, 'TransactionsALL', done, 'No fixed CSV available');
}

export function downloadFixedCustomerCSV(): void {
  const missing = 'No fixed customer transactions CSV available';
  download(
    fixDuplicatesData.fixedCustomerCSV,
    'TransactionListByCustomer',
    'Fixed Customer Transactions CSV downloaded!',
    missing,
  );
}

export function downloadFixedVendorCSV(): void {
  const missing = 'No fixed vendor transactions CSV available';
  download(
    fixDuplicatesData.fixedVendorCSV,
    'TransactionListByVendor',
    'Fixed Vendor Transactions CSV downloaded!',
    missing,
  );
}
