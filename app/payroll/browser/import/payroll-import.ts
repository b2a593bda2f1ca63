// Brings the register of an outside payroll provider into the books, in three steps: the file, what its columns are, and the
// entry that it comes to. Nothing is posted before the last one.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { currentView, mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import type {
  ConfirmedImport,
  ImportToConfirm,
  ParsedRegister,
  PayrollRun,
  RegisterPreview,
} from '../../common/payroll-import.ts';
import { savePayroll } from '../save-payroll.ts';
import {
  buildMappingUI,
  chosenProvider,
  chosenTemplateId,
  effectiveMapping,
  forgetMapping,
  getCurrentMapping,
  loadPayrollTemplate,
  loadPayrollTemplates,
  providerTemplate,
  savePayrollTemplate,
} from './column-templates.ts';
import { historyTemplate } from './payroll-history.ts';
import styles from './payroll-import.css' with { type: 'text' };
import { registerRowsTemplate, reviewTemplate } from './register-tables.ts';

addStyles(styles);

type Step = 1 | 2 | 3;
/**
 * Title and hint of each step, in the order of the keys. The steps' numbers also end the ids
 * payrollStep1 to payrollStep3, so a new step needs a page, an entry here and a place in the loops
 * of showPayrollStep and showHistory.
 */
const steps = {
  1: ['File', 'The register of your provider'],
  2: ['Columns', 'What each of them holds'],
  3: ['Review', 'Then it is posted'],
};

/**
 * The screen is built as soon as the module loads. The handlers can be named here because function
 * declarations are hoisted, but the variables below don't exist yet: a function that is called
 * while the template is built must not read them, or it throws.
 */
const section = mountView('payroll-import', {
  parent: 'payroll',
  actions: html`<button type="button" class="btn btn-quiet" @click=${showPayrollHistory}>${icon('clock')}Import history</button>`,
  body: html`
    <ol class="steps" id="payrollSteps"></ol>
    <div class="wizard-page" id="payrollStep1">
      <header><h2>Where does the register come from?</h2>
        <p>Export the payroll register as a CSV file there, with one row for each employee.</p></header>
      ${providerTemplate()}
      <label class="field payroll-template"><span>Column template</span>
        <select class="form-select" id="payrollTemplateSelect"
          @change=${({ target }: Event) => loadPayrollTemplate((target as HTMLSelectElement).value)}></select></label>
      <div class="file-field" id="payrollDropZone" @dragover=${hoverFile} @dragleave=${leaveFile} @drop=${handlePayrollFileDrop}>
        ${icon('report')}<span><strong id="payrollFileName">Drop the CSV file here</strong>
          <small>or choose it. Nothing is posted yet.</small></span>
        <input type="file" class="visually-hidden" id="payrollFileInput" accept=".csv,text/csv" aria-label="Payroll register"
          @change=${showPayrollFileName}>
        <button type="button" class="btn btn-small" @click=${() => field('payrollFileInput').click()}>Choose file</button></div>
    </div>
    <div class="wizard-page hidden" id="payrollStep2">
      <header><h2>Check the columns</h2><p id="payrollFileInfo"></p></header>
      <div class="toolbar">
        ${dateField('payrollPeriodStart', 'Pay period from')}${dateField('payrollPeriodEnd', 'to')}
        ${dateField('payrollPaymentDate', 'Payment date')}</div>
      <div class="form-grid" id="payrollMappingGrid"></div>
      <div class="toolbar"><label class="checkbox"><input type="checkbox" id="payrollSaveTemplate" @change=${followSaving}>
          Save this column mapping</label>
        <input class="form-input hidden" id="payrollTemplateName" aria-label="Name of the template"
          placeholder="Name of the template" autocomplete="off"></div>
      <div class="table-wrap" id="payrollPreviewTable"></div>
    </div>
    <div class="wizard-page hidden" id="payrollStep3">
      <header><h2>Review and post</h2><p>One journal entry for the whole payroll, and a record of each employee's pay.</p></header>
      <div class="stack" id="payrollReview"></div>
      <label class="field"><span>Notes</span><textarea class="form-textarea" id="payrollNotes" rows="2"></textarea></label>
    </div>
    <div class="wizard-page hidden" id="payrollHistory"></div>
    <footer class="wizard-foot" id="payrollFoot">
      <button type="button" class="btn btn-quiet hidden" id="payrollBack" @click=${goBack}>${icon('back')}Back</button>
      <span class="spacer"></span>
      <button type="button" class="btn btn-primary writes" id="payrollParseBtn" disabled
        @click=${parsePayrollFile}>Upload &amp; Detect Columns</button>
      <button type="button" class="btn btn-primary" id="payrollPreviewBtn" @click=${once(previewPayrollImport)}>Preview</button>
      <button type="button" class="btn btn-primary writes" id="payrollPostBtn" disabled
        @click=${confirmPayrollImport}>Post Journal Entries</button>
    </footer>`,
});
section.classList.add('wizard');

/**
 * Kept while the user is on other screens, so that coming back leads to the step that was left.
 */
let shownStep: Step = 1;
/**
 * The answer of the parse request. The preview takes all its rows from here and the post takes the
 * file's name, so the file itself is sent only once.
 */
let parsed: ParsedRegister | null = null;
/**
 * The answer of the preview request, whose employee summaries are what gets posted.
 */
let preview: RegisterPreview | null = null;
/** Made with each preview: sent again after a lost answer, the same payroll is not posted twice. */
let requestKey = '';

registerView('payroll-import', { onShow: initPayrollImport });
// Another company must not be offered the file, dates and preview of the one before.
onCompanyChanged(reset);

/** Makes the screen ready. The templates are loaded once it resolves. */
export async function initPayrollImport(): Promise<void> {
  // The step is drawn before the templates are awaited, so a slow or failed reading of them
  // doesn't hold up the screen.
  showPayrollStep(shownStep);
  await loadPayrollTemplates();
}

/**
 * Shows one step's page with its button and hides the others. It neither checks nor clears what
 * the steps hold, so the caller has to have the data of the step in place first.
 */
export function showPayrollStep(shown: Step): void {
  shownStep = shown;
  draw(
    document.getElementById('payrollSteps')!,
    ([1, 2, 3] as const).map(
      (step) => html`<li class=${step < shown ? 'done' : step === shown ? 'current' : ''}
        aria-current=${step === shown ? 'step' : 'false'}><span class="step-sign">${step < shown ? icon('done') : step}</span>
        <span>${steps[step][0]}<small>${steps[step][1]}</small></span></li>`,
    ),
  );
  for (const step of [1, 2, 3])
    document.getElementById(`payrollStep${step}`)!.classList.toggle('hidden', step !== shown);
  // entries() counts from 0 and the steps from 1: payrollPreviewBtn has index 1 and is shown at
  // step 2.
  for (const [step, id] of ['payrollParseBtn', 'payrollPreviewBtn', 'payrollPostBtn'].entries())
    field(id).classList.toggle('hidden', step + 1 !== shown);
  field('payrollBack').classList.toggle('hidden', shown === 1);
  // The history may have hidden the bar of steps and the foot, so they are brought back with every
  // step.
  showWizard(true);
}

/** A file that was dropped becomes the file field's own. */
export function handlePayrollFileDrop(event: DragEvent): void {
  // Without this the browser would open the dropped file in place of the page.
  event.preventDefault();
  leaveFile();
  const [file] = event.dataTransfer?.files ?? [];
  // This also catches a drop without any file, such as dragged text. Of several files only the
  // first is looked at, and 'REGISTER.CSV' passes, as the case of the name doesn't matter.
  if (!file?.name.toLowerCase().endsWith('.csv')) {
    showNotice('Please upload a CSV file', 'error');
    return;
  }
  // A file field only takes a FileList, and a DataTransfer is the way to make one from a single
  // file.
  const files = new DataTransfer();
  files.items.add(file);
  field('payrollFileInput').files = files.files;
  // Setting the files by script fires no change event, so the name and the button are brought up
  // to date by hand.
  showPayrollFileName();
}

export function showPayrollFileName(): void {
  const file = field('payrollFileInput').files?.[0];
  document.getElementById('payrollFileName')!.textContent = file?.name ?? 'Drop the CSV file here';
  field('payrollParseBtn').disabled = !file;
}

/**
 * Uploads the chosen file and fills step 2 from the answer. The step is changed last, so after a
 * failed request the user is still at step 1 with the file chosen.
 */
export async function parsePayrollFile(): Promise<void> {
  const file = field('payrollFileInput').files?.[0];
  if (!file) {
    showNotice('Please select a CSV file first', 'error');
    return;
  }
  const form = new FormData();
  form.append('file', file);
  await working('payrollParseBtn', 'Parsing...', async () => {
    parsed = await request<ParsedRegister>('POST', '/api/payroll/import/parse', form);
    const { fileName, headers, rowCount, previewRows, autoMapping } = parsed;
    // The detected columns are first merged with the template's, and the selects are drawn from
    // the result.
    buildMappingUI(headers, effectiveMapping(headers, autoMapping));
    draw(document.getElementById('payrollPreviewTable')!, registerRowsTemplate(headers, previewRows));
    document.getElementById('payrollFileInfo')!.textContent =
      `${fileName} — ${rowCount} employee rows, ${headers.length} columns detected`;
    showPayrollStep(2);
  });
}

/**
 * Sends the rows with the chosen columns and dates, and shows the entry that comes back. Whatever
 * stops it on the way leaves the user at step 2.
 */
export async function previewPayrollImport(): Promise<void> {
  const columnMapping = getCurrentMapping();
  // getCurrentMapping leaves out skipped fields, so a missing key means that no column was chosen.
  if (!columnMapping.gross_wages) {
    showNotice('Gross Wages column is required', 'error');
    return;
  }
  // The mapping is saved before the preview is asked for, and only a missing name stops the
  // preview here.
  if (field('payrollSaveTemplate').checked && !(await saveMapping())) return;
  // All rows are sent, not just the previewRows that the table of step 2 shows.
  const body = { rows: parsed!.allRows, columnMapping, ...readDates() };
  try {
    const reading = request<RegisterPreview>('POST', '/api/payroll/import/preview', body);
    const answer = await latest(previewPayrollImport, reading);
    // Without an answer nothing is drawn, and the preview and its key stay as they were.
    if (!answer) return;
    preview = answer;
  } catch (error) {
    showFailure(error);
    return;
  }
  requestKey = newRequestKey();
  draw(document.getElementById('payrollReview')!, reviewTemplate(preview));
  // Both conditions have to hold: a balanced entry with a single problem can't be posted, nor can
  // an unbalanced one without problems. The notes and the hint at a same run don't block it.
  field('payrollPostBtn').disabled = !preview.summary.isBalanced || preview.problems.length > 0;
  showPayrollStep(3);
}

export async function confirmPayrollImport(): Promise<void> {
  if (!preview) return;
  await working('payrollPostBtn', 'Posting...', async () => {
    const posted = await showProgress('Posting payroll…', post());
    // The user chose not to post. The preview and its key are kept, and the screen stays at step
    // 3.
    if (!posted) return;
    showNotice(posted.message, 'success');
    // Done only after a successful post. When the request fails, this is never reached, so the
    // same preview can be sent again with the same key.
    reset();
    await showHistory();
  });
}

/** Leads there from any screen. */
export async function showPayrollHistory(): Promise<void> {
  // The screen has to be open before the history is shown, since opening it shows a step, and that
  // hides the history again.
  if (currentView() !== 'payroll-import') await showContent('payroll-import');
  await showHistory();
}

async function showHistory(): Promise<void> {
  // The history is not a step, so all three pages are hidden and shownStep is left alone.
  for (const step of [1, 2, 3]) document.getElementById(`payrollStep${step}`)!.classList.add('hidden');
  showWizard(false);
  await loadPayrollHistory();
}

export async function loadPayrollHistory(): Promise<void> {
  const place = document.getElementById('payrollHistory')!;
  try {
    const reading = request<{ imports: PayrollRun[] }>('GET', '/api/payroll/import/history');
    const answer = await latest(place, reading);
    if (!answer) return;
    const { imports } = answer;
    draw(
      place,
      historyTemplate(imports, () => showPayrollStep(1)),
    );
  } catch (error) {
    // The failure is written where the list would be, so an old list doesn't pass for the current
    // one.
    draw(place, html`<p class="text-danger" role="alert">Error loading history: ${(error as Error).message}</p>`);
  }
}

/** The history and the steps take turns. */
function showWizard(isShown: boolean): void {
  for (const id of ['payrollSteps', 'payrollFoot']) document.getElementById(id)!.classList.toggle('hidden', !isShown);
  document.getElementById('payrollHistory')!.classList.toggle('hidden', isShown);
}

async function goBack(): Promise<void> {
  // Going back only hides and shows pages: from step 3 the user finds the columns and dates of
  // step 2 as they were left.
  if (shownStep === 1) await showContent('payroll');
  else showPayrollStep((shownStep - 1) as Step);
}

/** False stops the preview: the user wants the template and has to name it. */
async function saveMapping(): Promise<boolean> {
  const name = field('payrollTemplateName');
  if (!name.value.trim())
    return complainAbout(name, 'Enter a name for the template, or untick "Save this column mapping"');
  // Once saved, the box is unticked, so that the next preview doesn't save the template a second
  // time. After a failure it stays ticked and the preview goes on all the same, since the import
  // doesn't depend on the template.
  if (await savePayrollTemplate(name.value.trim(), getCurrentMapping())) {
    field('payrollSaveTemplate').checked = false;
    followSaving();
  }
  return true;
}

function followSaving(): void {
  const isSaved = field('payrollSaveTemplate').checked;
  const name = field('payrollTemplateName');
  name.classList.toggle('hidden', !isSaved);
  if (isSaved) name.focus();
  else name.value = '';
}

/** Null when the user would rather not, since the same payroll seems to be there already. */
async function post(): Promise<ConfirmedImport | null> {
  // The fields of step 2 are read once more. An empty date field gives '', which is sent as null
  // below, as are empty notes.
  const { payPeriodStart, payPeriodEnd, paymentDate } = readDates();
  const payroll = {
    employeeSummaries: preview!.employeeSummaries,
    sourceProvider: chosenProvider(),
    sourceFileName: parsed?.fileName ?? null,
    payPeriodStart: payPeriodStart || null,
    payPeriodEnd: payPeriodEnd || null,
    paymentDate: paymentDate || null,
    notes: field('payrollNotes').value.trim() || null,
    templateId: chosenTemplateId(),
    request_key: requestKey,
  } satisfies ImportToConfirm;
  return savePayroll<ConfirmedImport>('/api/payroll/import/confirm', payroll);
}

function readDates() {
  return {
    payPeriodStart: field('payrollPeriodStart').value,
    payPeriodEnd: field('payrollPeriodEnd').value,
    paymentDate: field('payrollPaymentDate').value,
  };
}

/**
 * Clears what belongs to one import. It sets shownStep but draws no step: that is left to the next
 * showPayrollStep, and after a post the history is shown instead.
 */
function reset(): void {
  parsed = null;
  preview = null;
  shownStep = 1;
  forgetMapping();
  for (const id of ['payrollFileInput', 'payrollNotes', 'payrollPeriodStart', 'payrollPeriodEnd', 'payrollPaymentDate'])
    field(id).value = '';
  // Emptying the file field by script fires no change event either; this call puts the prompt back
  // and disables the upload button.
  showPayrollFileName();
}

/**
 * Runs the work with its button marked as busy. A failure goes to showFailure and ends there, so
 * the callers need no catch of their own.
 */
async function working(buttonId: string, text: string, work: () => Promise<void>): Promise<void> {
  await whileBusy(field(buttonId), text, work).catch(showFailure);
  // The upload button follows the file field whichever button was busy: after a post, reset has
  // emptied the field, and the button has to stay disabled.
  field('payrollParseBtn').disabled = !field('payrollFileInput').files?.length;
}

function hoverFile(event: DragEvent): void {
  // A browser lets nothing be dropped on an element unless its dragover event is cancelled.
  event.preventDefault();
  document.getElementById('payrollDropZone')!.classList.add('hovered');
}

function leaveFile(): void {
  document.getElementById('payrollDropZone')!.classList.remove('hovered');
}

function dateField(id: string, title: string) {
  return html`<label class="field"><span>${title}</span><input class="form-input" type="date" id=${id}></label>`;
}
