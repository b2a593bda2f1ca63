// The forms of the year on their way to the IRS: created at the e-file service, transmitted, and what became of them.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import type { Form1099 } from '../../common/contractors.ts';
import { necForm } from '../../common/nec-form.ts';
import { formStatus } from './form-status.ts';
import { center, complain, refusalIn } from './tax-year.ts';

/**
 * Runs the e-filing of one year's 1099 forms: a list with actions for each form, and a toolbar for
 * submitting, transmitting and refreshing. A form is first created at TaxBandits by submitting,
 * then sent on by transmitting its whole submission, and its PDFs are asked for by submission and
 * record id. Forms are read from the server for the list and again before submitting or
 * refreshing, so no step relies on rows drawn earlier. What became of a step goes to a notice and
 * mostly also to the status line in the toolbar. The list is kept here so that the toolbar's
 * actions can load it again when they are done.
 */
let list: RecordList<Form1099> | null = null;

/**
 * Shown when the chosen year lies beyond the newest year that the built-in form knows; up to and
 * including that year there is no note.
 */
const revisionNote = (year: number) =>
  `Copies B and C are those of the form's ${necForm.revision}: the one for ${year} isn't known here yet. Compare them with the official form before you send them.`;

/**
 * The year is taken at the moment of the call, so a later change of center.taxYear counts from the
 * next reading on.
 */
const readForms = async () =>
  (await request<{ forms: Form1099[] }>('GET', `/api/1099/forms?taxYear=${center.taxYear}`)).forms;

/**
 * Call it again after a change of year: the revision note and the words for an empty list take the
 * year once, here, while only the reading of the forms follows it by itself.
 */
export async function showForms(place: HTMLElement): Promise<void> {
  draw(
    place,
    html`<div class="toolbar"><span id="efileStatus" role="status"></span><span class="spacer"></span>
      <button type="button" class="btn btn-quiet" @click=${refreshAllIrsStatus}>${icon('repeat')}Refresh IRS status</button>
      <span class="toolbar transmissions"></span>
      <button type="button" class="btn btn-primary writes" @click=${submitAllToTaxBandits}>${icon('upload')}Submit all</button></div>
      ${center.taxYear > necForm.newestYear ? html`<p class="text-muted">${revisionNote(center.taxYear)}</p>` : nothing}
      <div></div>`,
  );
  // The list is drawn into the last element of the place, so the empty div must stay the last one
  // in the template above, after the optional note.
  list = new RecordList<Form1099>(place.lastElementChild as HTMLElement, {
    records: 'forms',
    columns: [
      { title: 'Contractor', show: (form) => form.vendor_name },
      { title: 'Taxpayer number', className: 'col-type roomy', show: ({ tin }) => tin ?? 'Missing' },
      { title: 'Compensation', className: 'col-amount', leads: true, show: (form) => form.nonemployee_compensation },
      { title: 'Form', className: 'col-status', show: (form) => formStatus(form.status) },
      { title: 'IRS status', className: 'col-type roomy', show: ({ irs_status: status }) => wordsOf(status) },
    ],
    nameOf: (form) => form.vendor_name,
    // The transmit buttons are made from the very forms that the list gets, so whenever the list
    // reads, buttons and rows agree on what is still waiting.
    async read() {
      const forms = await readForms();
      draw(place.querySelector('.transmissions')!, transmitButtons(forms));
      return { rows: forms };
    },
    open: printForm,
    rowActions: [
      { text: 'Copies B and C', icon: 'print', reads: true, run: printForm },
      {
        text: 'Draft PDF',
        icon: 'eye',
        reads: true,
        // The ids are asserted in the run below, not checked: offering the draft only for
        // submitted forms is what stands for their presence.
        isOffered: (form) => form.status === 'submitted',
        run: (form) => getDraftPdf(form.id, form.tb_submission_id!, form.tb_record_id!),
      },
      {
        text: 'Filed PDF',
        icon: 'download',
        reads: true,
        // Here too the state vouches for both ids, which the action hands on without a check.
        isOffered: (form) => form.status === 'filed',
        run: (form) => getFiledPdf(form.id, form.tb_submission_id!, form.tb_record_id!),
      },
      { text: 'Take back', icon: 'undo', isOffered: (form) => form.status === 'submitted', run: withdrawForm },
      { text: 'Delete', icon: 'delete', isOffered: (form) => form.status === 'draft', run: deleteForm },
    ],
    empty: {
      icon: 'report',
      title: `No forms for ${center.taxYear} yet`,
      text: 'Generate them on the dashboard, from what the contractors were paid.',
    },
  });
  await list.load();
}

/**
 * Turns a status code into words, so IN_PROGRESS reads "in progress"; with no status there is a
 * dash.
 */
const wordsOf = (status: string | null) => (status ? status.replaceAll('_', ' ').toLowerCase() : '–');

/**
 * Makes one button per submission, because transmitting works on a submission and not on a form.
 * Forms still marked transmitting count as waiting too, so one whose transmission was not
 * confirmed can be sent again. With two forms in one submission and one in another, the buttons
 * end in (2) and (1); a single submission shows no number.
 */
function transmitButtons(forms: readonly Form1099[]): Content {
  const waiting = forms.filter((form) => form.status === 'submitted' || form.status === 'transmitting');
  const submissions = [...Map.groupBy(waiting, (form) => form.tb_submission_id!)];
  return submissions.map(
    ([id, { length: count }]) => html`<button type="button" class="btn writes" @click=${() => transmitToIRS(id)}
      >Transmit to IRS${submissions.length > 1 ? ` (${count})` : ''}</button>`,
  );
}

/**
 * Serves both a click on the row and the "Copies B and C" action; the PDF comes from this
 * program's own server, so it needs no submission or record id.
 */
async function printForm({ id }: Form1099): Promise<void> {
  saveFile(await requestFile('GET', `/api/1099/forms/${id}/pdf`));
}

function deleteForm({ id, vendor_name: name }: Form1099): Promise<boolean> {
  return deleteRecord(`/api/1099/forms/${id}`, 'draft', `The form of ${name} can be generated again.`);
}

/** Also after a refusal the form may stand elsewhere than before. */
async function withdrawForm({ id, vendor_name: name }: Form1099): Promise<boolean> {
  const agrees = await confirmDialog({
    title: 'Take this form back?',
    message: `TaxBandits deletes the form of ${name}, which has not gone to the IRS yet. Here it is a draft again: correct what was wrong, and submit it anew.`,
    confirmText: 'Take back',
  });
  // Declining is the one way to false; from here on the answer is true, whether or not the request
  // succeeds.
  if (!agrees) return false;
  try {
    await request('POST', `/api/1099/forms/${id}/withdraw`);
    // An older message, such as how many forms were submitted, no longer fits once one of them is
    // taken back.
    say('');
    showNotice(`The form of ${name} is a draft again`, 'success');
  } catch (error) {
    complain(error);
  }
  return true;
}

/**
 * Leaving out the look also clears the colour of the message before. The line is looked up each
 * time, and its absence is accepted, since a request can end after the user has gone to another
 * page.
 */
function say(text: string, look = ''): void {
  const line = document.getElementById('efileStatus');
  if (!line) return;
  line.className = look;
  line.textContent = text;
}

/** A refusal stands in the status line too; after any other failure that is empty. */
function complainOf(error: unknown, prefix: string, noReason: string): void {
  const refusal = refusalIn(error);
  if (refusal === null) {
    say('');
    complain(error);
    return;
  }
  showNotice(`${prefix}${refusal || 'Unknown error'}`, 'error');
  say(`✗ ${refusal || noReason}`, 'text-danger');
}

/**
 * Creates the waiting forms at the e-file service in one request and then loads the list again,
 * also after a failure, because the server may have changed some forms before it failed.
 */
export async function submitAllToTaxBandits(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Submit forms',
    message: html`Submit all generated 1099-NEC forms to TaxBandits for e-filing?<br><br>This will create the forms in TaxBandits but NOT transmit to the IRS yet.`,
    confirmText: 'Submit',
  });
  if (!agrees) return;
  say('Submitting forms to TaxBandits...');
  try {
    // Picks forms without a submission id, drafts among them, and also those that are generated
    // but still carry an id from before.
    const waiting = (await readForms()).filter((form) => !form.tb_submission_id || form.status === 'generated');
    if (waiting.length === 0) {
      showNotice('No new forms to submit — all forms already submitted', 'info');
      return say('');
    }
    const { message, formsSubmitted } = await request('POST', '/api/1099/taxbandits/submit', {
      formIds: waiting.map(({ id }) => id),
      taxYear: center.taxYear,
    });
    // Compares the server's count with what was sent: if three forms went out and two were
    // created, the notice is a warning.
    showNotice(message, formsSubmitted === waiting.length ? 'success' : 'warning');
    say(`✓ ${formsSubmitted} form(s) submitted. Click "Transmit to IRS" when ready to file.`, 'text-success');
  } catch (error) {
    complainOf(error, 'Submission failed: ', 'Submission failed');
  }
  await list?.load();
}

/**
 * Sends a submission id and no form ids, so the forms of one submission go together. The list is
 * loaded afterwards in either case, which also redraws the transmit buttons.
 */
export async function transmitToIRS(submissionId: string): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Transmit to IRS',
    message: html`TRANSMIT TO IRS?<br><br>This will file all submitted forms with the IRS. Forms cannot be edited after transmission.<br><br>Are you sure?`,
    confirmText: 'Transmit',
  });
  if (!agrees) return;
  say('Transmitting to IRS...');
  try {
    await request('POST', '/api/1099/taxbandits/transmit', { submissionId });
    showNotice('Forms transmitted to IRS!', 'success');
    say(
      '✓ Transmitted to IRS. Status will update when IRS processes the filing (usually within 6 hours for IRIS).',
      'text-success',
    );
  } catch (error) {
    complainOf(error, 'Transmit failed: ', 'Transmit failed');
  }
  await list?.load();
}

export async function refreshAllIrsStatus(): Promise<void> {
  try {
    // Forms without a submission id drop out, and the set leaves each id once: five forms in one
    // submission cost one request.
    const ids = new Set((await readForms()).flatMap((form) => form.tb_submission_id ?? []));
    if (ids.size === 0) {
      showNotice('No forms have been submitted to TaxBandits yet', 'info');
      return;
    }
    let refreshed = 0;
    // The submissions are asked for one after another. A refusal of one is passed over and merely
    // not counted, so with three ids and one refusal the notice warns of 2; any other error ends
    // the loop and goes to the outer catch.
    for (const id of ids)
      try {
        await request('GET', `/api/1099/taxbandits/status?submissionId=${encodeURIComponent(id)}`);
        refreshed += 1;
      } catch (error) {
        if (refusalIn(error) === null) throw error;
      }
    showNotice(`IRS status refreshed for ${refreshed} submission(s)`, refreshed === ids.size ? 'success' : 'warning');
    await list?.load();
  } catch (error) {
    complain(error, 'Error refreshing status: ');
  }
}

/** Both may be opened only at once after a click, so the window comes before the question. */
async function openPdf(
  path: string,
  submissionId: string,
  recordId: string,
  linkOf: (reply: any) => string | null | undefined,
  otherwise: (reply: any) => string,
  refusal: string,
): Promise<void> {
  // The browser may block the window and give null; the request is made all the same, and the user
  // then gets the notice instead of the PDF.
  const paper = window.open('', '_blank');
  try {
    const { pdfUrls } = await request('POST', path, { submissionId, recordIds: [recordId] });
    const link = linkOf(pdfUrls);
    if (link && paper) {
      // The link to this window is cut before the address is set, so the page that loads there has
      // no hold on the program.
      paper.opener = null;
      paper.location.href = link;
      return;
    }
    showNotice(otherwise(pdfUrls), 'info');
  } catch (error) {
    const reason = refusalIn(error);
    if (reason === null) complain(error);
    else showNotice(`${refusal}${reason || 'Unknown error'}`, 'error');
  }
  // Reached whenever no PDF was opened, after a notice as well as after an error, so that no blank
  // window stays behind.
  paper?.close();
}

/**
 * Lets through only text that begins with http: or https:, since the result becomes the address of
 * a window; anything else, such as a missing field or a javascript: link, becomes null.
 */
const webLink = (link: unknown) => (typeof link === 'string' && /^https?:/.test(link) ? link : null);

/**
 * Nothing may be awaited before openPdf, or its window would no longer open directly from the
 * click. The link is looked for in DraftPdfRecords, or in FormRecords where that is absent, and
 * only in the first record, as one record id was asked for.
 */
export async function getDraftPdf(_formId: number, submissionId: string, recordId: string): Promise<void> {
  showNotice('Requesting draft PDF...', 'info');
  await openPdf(
    '/api/1099/taxbandits/draft-pdf',
    submissionId,
    recordId,
    (reply) => webLink((reply.DraftPdfRecords ?? reply.FormRecords)?.[0]?.DraftPdfUrl),
    () => 'Draft PDF generated — check TaxBandits console for download',
    'Failed to get draft PDF: ',
  );
}

/**
 * Prefers the masked Copy B and falls back to the unmasked one when the first has no usable web
 * link. Without either, the notice depends on whether any record came back.
 */
export async function getFiledPdf(_formId: number, submissionId: string, recordId: string): Promise<void> {
  showNotice('Requesting filed PDF copies...', 'info');
  await openPdf(
    '/api/1099/taxbandits/pdf',
    submissionId,
    recordId,
    ({ FormRecords: records }) => webLink(records?.[0]?.CopyB?.Masked) ?? webLink(records?.[0]?.CopyB?.Unmasked),
    ({ FormRecords: records }) =>
      records?.length > 0 ? 'PDF copies ready — check TaxBandits console' : 'No PDF copies available yet',
    'Failed to get PDF: ',
  );
}
