// The four ways to write to support: a problem, a wish, a question, an opinion. All of them send a report, which becomes a
// ticket.
import { appVersion, supportServiceUrl } from '../../frame/browser/branding.ts';
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { field, readForm } from '../../frame/browser/form.ts';
import { faultsAsText } from '../../frame/browser/health/page-log.ts';
import { writeToSupport } from '../../frame/browser/health/service-notices.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { state } from '../../frame/browser/state.ts';
import type { SentReport } from '../common/reports.ts';
import { PictureField } from './picture-field.ts';
import { askSupportService, refuse, supportEmail } from './support-service.ts';
import { loadRecentFeedback } from './tickets.ts';
import './support-styles.ts';

/**
 * One entry describes one form. mountReportForm reads the texts, the body and the picture while it
 * builds the modal; send comes back to the same object at each save for report, thanks and the two
 * sentences of failure.
 */
interface ReportForm {
  /** The modal's id, and what the ids of its contact fields begin with. */
  id: string;
  /**
   * The beginning of three ids: 'bugReport' gives bugReportName, bugReportEmail and
   * bugReportEmailField. prefillSupportContact looks them up again by these names, so both places
   * must build them alike.
   */
  contact: string;
  title: string;
  subtitle: string;
  body: TemplateResult;
  saveText: string;
  picture?: PictureField;
  /** What the form's fields say, beside who writes. */
  report(
    fields: Record<string, any>,
  ): Pick<SentReport, 'subject' | 'description' | 'severity' | 'category'> & Partial<SentReport>;
  /**
   * Gets the report_id out of the service's answer, so it can be called only after a report was
   * accepted.
   */
  thanks(reportId: number): string;
  failure: string;
  unreachable: string;
}

/**
 * Stands above the form that uses it, because that form's body calls template() while the module
 * loads, and a const cannot be read before its line has run. Each form has a picture field of its
 * own, since the field holds the chosen file and finds its elements by ids that must be unique in
 * the page.
 */
const bugPicture = new PictureField({
  ids: {
    input: 'bugReportScreenshot',
    preview: 'screenshotPreview',
    image: 'screenshotImg',
    placeholder: 'screenshotPlaceholder',
  },
  tooLarge: 'Screenshot must be less than 5MB',
});

const featurePicture = new PictureField({
  ids: {
    input: 'featureRequestScreenshot',
    preview: 'featureScreenshotPreview',
    image: 'featureScreenshotImg',
    placeholder: 'featureScreenshotPlaceholder',
  },
  tooLarge: 'Screenshot must be less than 5MB',
});

/**
 * Rows decide the kind of field: 0 gives a single line of at most 450 characters, any other number
 * a textarea of that height with no such limit. The name is the key under which report() finds the
 * text, while the id serves the label-free lookups and must not occur twice in the page.
 */
const textField = (id: string, name: string, label: string, rows = 0, isRequired = true) =>
  html`<label class="field"><span>${label}</span>${
    rows
      ? html`<textarea class="form-input" id=${id} name=${name} rows=${rows} ?required=${isRequired}></textarea>`
      : html`<input class="form-input" id=${id} name=${name} maxlength="450" ?required=${isRequired}>`
  }</label>`;

mountReportForm({
  id: 'bugReportModal',
  contact: 'bugReport',
  title: 'Report a Problem',
  subtitle: 'Tell us what went wrong. You will find our answer under the bell.',
  saveText: 'Send Report',
  picture: bugPicture,
  body: html`${textField('bugReportSubject', 'subject', 'What is the problem, in a few words?')}
    <div class="form-grid">
      <label class="field"><span>How bad is it?</span>
        <select class="form-select" id="bugReportSeverity" name="severity">
          <option value="low">Low: a blemish</option>
          <option value="normal" selected>Normal: it bothers me</option>
          <option value="high">High: I can't finish something</option>
          <option value="critical">Critical: I can't work, or figures are wrong</option>
        </select></label>
      <label class="field"><span>Where is it?</span>
        <select class="form-select" id="bugReportCategory" name="category">
          <option value="general" selected>General</option>
          <option value="accounting">Accounting</option>
          <option value="sales">Invoices and customers</option>
          <option value="purchases">Bills and vendors</option>
          <option value="banking">Banking</option>
          <option value="reports">Reports</option>
          <option value="payroll">Payroll</option>
          <option value="performance">Speed</option>
        </select></label>
    </div>
    ${textField('bugReportDescription', 'description', 'What happened?', 4)}
    ${textField('bugReportSteps', 'steps_to_reproduce', 'What did you do before it, step by step?', 3, false)}
    <div class="form-grid">
      ${textField('bugReportExpected', 'expected_behavior', 'What should have happened?', 2, false)}
      ${textField('bugReportActual', 'actual_behavior', 'What happened instead?', 2, false)}
    </div>
    ${bugPicture.template()}
    <label class="checkbox"><input type="checkbox" id="bugReportIncludeSystem" name="with_system" checked>
      Send along which browser and operating system I use</label>
    <label class="checkbox"><input type="checkbox" id="bugReportIncludeLogs" name="with_logs" checked>
      Send along the latest errors of this page</label>`,
  // The two checkboxes are choices about the report and not part of it, so they are taken out
  // before the rest is spread. The remaining names go out unchanged, which is why the fields of
  // this form must be named like those of SentReport. A choice that is falsy spreads nothing, so
  // its key is absent. The errors are gathered at sending, and therefore include what went wrong
  // while the form was open.
  report: ({ with_system: withSystem, with_logs: withLogs, ...fields }) => ({
    ...(fields as SentReport),
    ...(withSystem && { os_info: navigator.userAgent.slice(0, 255) }),
    ...(withLogs && { console_logs: faultsAsText() }),
  }),
  thanks: (id) => `Problem report #${id} sent! Check the bell for updates.`,
  failure: 'Failed to submit your report',
  unreachable: 'Unable to submit your report. Please try again later.',
});

mountReportForm({
  id: 'featureRequestModal',
  contact: 'featureRequest',
  title: 'Request a Feature',
  subtitle: 'Tell us what would make your work easier.',
  saveText: 'Submit Feature Request',
  picture: featurePicture,
  body: html`${textField('featureRequestTitle', 'subject', 'What would you like?')}
    <label class="field"><span>Which part of the program is it about?</span>
      <select class="form-select" id="featureRequestCategory" name="area">
        ${['Accounting', 'Sales', 'Purchases', 'Banking', 'Reports', 'Payroll', 'Other'].map(
          (area) => html`<option value=${area.toLowerCase()}>${area}</option>`,
        )}
      </select></label>
    ${textField('featureRequestDescription', 'description', 'How should it work?', 4)}
    ${textField('featureRequestBenefit', 'benefit', 'What would it help you with?', 3, false)}
    ${featurePicture.template()}`,
  // The benefit and the area travel inside the description, under a line of dashes, and the
  // category is fixed. The select is therefore named area: 'Dark rows' about sales arrives with
  // the subject '[Feature Request] Dark rows' and a last line 'Area: sales'. A benefit left empty
  // keeps its heading with nothing below.
  report: ({ subject, area, description, benefit }) => ({
    subject: `[Feature Request] ${subject}`,
    description: `${description}\n\n---\nBenefit/Use Case:\n${benefit}\n\nArea: ${area}`,
    severity: 'low',
    category: 'feature_request',
  }),
  thanks: (id) => `Feature request #${id} submitted! Check the bell for updates.`,
  failure: 'Failed to submit feature request',
  unreachable: 'Unable to submit feature request. Please try again later.',
});

mountReportForm({
  id: 'askQuestionModal',
  contact: 'askQuestion',
  title: 'Ask a Question',
  subtitle: 'We answer by email and under the bell.',
  saveText: 'Send Question',
  body: html`${textField('askQuestionSubject', 'subject', 'What is it about?')}
    ${textField('askQuestionMessage', 'description', 'Your question', 6)}`,
  // Severity and category are set here because this form does not ask for them; the prefix lets
  // the subject alone tell what kind of report it is.
  report: ({ subject, description }) => ({
    subject: `[Question] ${subject}`,
    description,
    severity: 'low',
    category: 'question',
  }),
  thanks: (id) => `Question #${id} sent! We'll reply by email and under the bell.`,
  failure: 'Failed to send your question',
  unreachable: 'Unable to send your question. Please try again later.',
});

mountReportForm({
  id: 'generalFeedbackModal',
  contact: 'feedback',
  title: 'Give Feedback',
  subtitle: 'What do you like, and what not?',
  saveText: 'Submit Feedback',
  body: html`<div class="field" role="group" aria-label="How satisfied are you?">
      <span>How satisfied are you? 5 is best.</span>
      <span class="toolbar">${[1, 2, 3, 4, 5].map(
        (rating) => html`<button type="button" class="btn feedback-rating" data-rating=${rating} aria-pressed="false"
          @click=${() => selectFeedbackRating(rating)}>${rating}</button>`,
      )}</span>
      <input type="hidden" id="feedbackRating" name="rating"></div>
    ${textField('feedbackSubject', 'subject', 'What is it about?')}
    ${textField('feedbackMessage', 'description', 'Your feedback', 5)}`,
  // The rating is the text of the hidden input, empty until a button is pressed. Then the
  // description goes out as typed; with 4 it ends in 'Satisfaction Rating: 4/5'.
  report: ({ subject, description, rating }) => ({
    subject: `[Feedback] ${subject}`,
    description: rating ? `${description}\n\n---\nSatisfaction Rating: ${rating}/5` : description,
    severity: 'low',
    category: 'feedback',
  }),
  thanks: () => 'Thank you for your feedback! We appreciate you taking the time to share your thoughts.',
  failure: 'Failed to submit feedback',
  unreachable: 'Unable to submit feedback. Please try again later.',
});

export const openBugReportModal = () => openModal('bugReportModal');
export const openFeatureRequestModal = () => openModal('featureRequestModal');
export const openAskQuestionModal = () => openModal('askQuestionModal');
export const openGeneralFeedbackModal = () => openModal('generalFeedbackModal');

/**
 * The hidden input carries the rating into the form's fields, and aria-pressed shows it. Both
 * sides are compared as text, since data attributes are text. Null empties the input and releases
 * all the buttons, because none of them has 'null' as its rating.
 */
export function selectFeedbackRating(rating: number | null): void {
  field('feedbackRating').value = String(rating ?? '');
  for (const button of document.querySelectorAll<HTMLElement>('.feedback-rating'))
    button.ariaPressed = String(button.dataset.rating === String(rating));
}

/**
 * Called above its own declaration, which works because function declarations are hoisted; it must
 * stay one and not become a const. The modal is built once for each form, and onOpen brings it
 * back to its starting state whenever it opens.
 */
function mountReportForm(kind: ReportForm): void {
  const { id, contact, title, subtitle, body, saveText, picture } = kind;
  const modal = mountModal({
    id,
    title,
    subtitle,
    saveText,
    body: html`<p class="report-address hidden"></p>
      <div class="stack report-fields">
        <div class="form-grid">
          <label class="field"><span>Your name</span>
            <input class="form-input" id="${contact}Name" name="contact_name" autocomplete="name"></label>
          <label class="field" id="${contact}EmailField"><span>Your email, for our answer</span>
            <input class="form-input" id="${contact}Email" name="contact_email" type="email" autocomplete="email"></label>
        </div>
        ${body}
      </div>`,
    onOpen() {
      // The reset comes first, because it would also wipe the name and email that are filled in
      // below. It does not reach the picture, whose data is held by the PictureField, so that is
      // cleared separately.
      modal.querySelector('form')!.reset();
      picture?.clear();
      // A form reset leaves the value of a hidden input as it is, and knows nothing of
      // aria-pressed. Without this call the rating of the last time would be sent again.
      if (id === 'generalFeedbackModal') selectFeedbackRating(null);
      prefillSupportContact(`${contact}Name`, `${contact}Email`, `${contact}EmailField`);
      offerAddressInstead(modal);
    },
    save: () => send(kind, modal),
  });
}

/** Whoever has no address on file types one. */
export function prefillSupportContact(nameId: string, emailId: string, emailFieldId: string): void {
  // An empty string stands for no address. Then the email field is shown and required; otherwise
  // it is hidden by a class but keeps the address as its value, so it still belongs to the form.
  const email = supportEmail();
  field(nameId).value = state.user?.username ?? '';
  field(emailId).value = email;
  field(emailId).required = !email;
  document.getElementById(emailFieldId)!.classList.toggle('hidden', email !== '');
}

/** Without a support service nobody would get what is typed here. */
function offerAddressInstead(modal: HTMLElement): void {
  // Decided anew at each opening, and every toggle is given its state, so the form comes back if a
  // service address has turned up since. The fields, the subtitle and the submit button go
  // together: what is left is the text with the address.
  const hasService = supportServiceUrl() !== null;
  const address = modal.querySelector('.report-address')!;
  draw(address, writeToSupport());
  address.classList.toggle('hidden', hasService);
  for (const part of modal.querySelectorAll('.report-fields, .modal-subtitle'))
    part.classList.toggle('hidden', !hasService);
  modal.querySelector('[type="submit"]')!.classList.toggle('hidden', !hasService);
}

/**
 * Resolves to true once the service has accepted the report. False leaves the form and its picture
 * as they are, so that the user can send again without typing anything twice.
 */
async function send(kind: ReportForm, modal: HTMLElement): Promise<boolean> {
  // The contact fields are split off here, so each report() sees just the fields of its own form.
  // The version and the picture are added after its result and would win over equal keys in it.
  const { contact_name, contact_email, ...fields } = readForm(modal.querySelector('form')!);
  const report: SentReport = {
    contact_name,
    contact_email,
    ...kind.report(fields),
    app_version: appVersion(),
    ...(kind.picture?.data && { screenshot_data: kind.picture.data }),
  };
  // The empty path posts to the address of the reports itself.
  const answer = await askSupportService('', report);
  // Both the HTTP status and the success flag must agree. No answer at all gives the sentence for
  // an unreachable service; a refusal gives the service's own error text, or the form's general
  // sentence if it sent none.
  if (!answer?.ok || answer.body.success !== true) {
    refuse(answer ? answer.body.error || kind.failure : kind.unreachable);
    return false;
  }
  kind.picture?.clear();
  showNotice(kind.thanks(answer.body.report_id), 'success');
  // Not awaited: the report has arrived, and reloading the list should not keep the form waiting.
  void loadRecentFeedback();
  return true;
}
