// Sends the package to the accountant in two steps: to whom, then the e-mail as it will leave.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { mountModal, openModal, renewRequestKey } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { isMailAddress, type PreparedPackage, type SendContext } from '../../common/package/package-reports.ts';
import { attachmentOf, getReturnWorksheetFile, getTaxTrialBalanceFile } from '../returns/return-files.ts';
import { shown } from '../returns/tax-year.ts';
import { chosenFormat, fetchTaxPackage, getTaxPackageReportLabels, getTaxPackageSelection } from './package-choice.ts';
import { loadTaxPackageSendHistory } from './send-history.ts';

/**
 * Runs the send dialog, whose one submit button does two jobs. While prepared is null, a submit
 * has the server write the mail and shows it as step two; once prepared is set, the next submit
 * builds the documents and sends them. Closing the dialog or going back to step one clears
 * prepared, so a mail is previewed again before it can leave. The reports and the format are not
 * asked for here but read from the boxes of the package tab, which therefore has to be in the
 * page. The modal is mounted when the module loads.
 */
const modalId = 'taxPackageSendModal';
const previewText = 'Preview the email';

/**
 * What the server knew when the dialog was last opened: the last accountant and whether access may
 * be offered. Null until the answer is there, and after a failed request, so it is read with "?.".
 */
let context: SendContext | null = null;
/**
 * The mail as the server wrote it for the preview. It also decides what the next submit does.
 */
let prepared: PreparedPackage | null = null;
/** The subject as it was proposed last: another one is the user's own. */
let proposedSubject = '';

const modal = mountModal({
  id: modalId,
  title: 'Send the tax package',
  subtitle: 'The documents lie behind a link that ends after 30 days, and that you can withdraw at any time.',
  body: html`<div id="taxPackageSendProblem"></div>
    <div class="stack" id="taxPackageStep1">
      <div class="form-grid">
        <label class="field"><span>Accountant's name</span><input class="form-input" name="accountantName" maxlength="200"></label>
        <label class="field"><span>Accountant's e-mail</span><input class="form-input" type="email" name="accountantEmail"></label>
      </div>
      <label class="field"><span>Personal message</span><textarea class="form-textarea" name="personalMessage" rows="4" maxlength="5000"></textarea></label>
      <div id="taxPackageOffer" class="stack hidden">
        <label class="checkbox"><input type="checkbox" name="offerConnect" @change=${updateTaxPackageConnectNote}>
          Also offer direct access to the books, with a code that you can revoke at any time</label>
        <p class="text-muted hidden" id="taxPackageConnectNote">This switches on the connection relay of this installation, so that your accountant gets through without a VPN. It stays on until you switch it off under Settings, Accountant Access.</p>
      </div>
    </div>
    <div class="stack hidden" id="taxPackageStep2">
      <p class="message message-warning hidden" id="taxPackageRelayWarning">The relay is not connected at the moment. Your accountant then needs a Tailscale private network with this computer.</p>
      <p>To <strong id="taxPackageRecipient"></strong></p>
      <label class="field"><span>Subject</span><input class="form-input" name="subject" maxlength="200"></label>
      <iframe class="package-mail" sandbox="" title="The e-mail"></iframe>
      <p class="text-muted" id="taxPackageSendProgress" aria-live="polite"></p>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet hidden" id="taxPackageBack" @click=${taxPackageSendBack}>Back</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="taxPackageNext">${previewText}</button>`,
  // These callbacks use field and offer, constants that are set further down, so they can only run
  // once the whole module has been evaluated.
  async onOpen() {
    showStep(1);
    // Cleared together with the field, so that a subject from an earlier opening does not count as
    // the user's own.
    proposedSubject = '';
    field('subject').value = '';
    modal.querySelector('.modal-title')!.textContent = `Send the ${shown.taxYear} tax package`;
    // A failure here does not stop the dialog: it opens with empty fields for the accountant and
    // without the offer of access.
    context = await request<SendContext>('GET', '/api/tax/package/send-context').catch((error) => {
      console.warn('The last accountant is not known:', error);
      return null;
    });
    field('accountantName').value = context?.lastAccountant?.accountant_name ?? '';
    field('accountantEmail').value = context?.lastAccountant?.accountant_email ?? '';
    // Shown only on a clear true, so an unknown context hides the offer.
    document.getElementById('taxPackageOffer')!.classList.toggle('hidden', context?.mayOfferAccess !== true);
    offer().checked = false;
    // Setting checked from code fires no change event, so the note has to be brought up to date by
    // hand.
    updateTaxPackageConnectNote();
    const problem = context?.unavailable;
    // Drawn without a problem as well, which takes away the warning of an earlier opening.
    draw(
      document.getElementById('taxPackageSendProblem')!,
      problem ? html`<p class="message message-warning">${problem}</p>` : nothing,
    );
  },
  onClose: () => {
    prepared = null;
  },
  // Gives false after the preview, because step two is still to come. An error from either step is
  // passed on to the caller.
  save: async (requestKey) => {
    if (prepared) return send(requestKey);
    await taxPackageSendPreview();
    return false;
  },
});

const field = (name: string) => modal.querySelector<HTMLInputElement>(`[name="${name}"]`)!;

const offer = () => field('offerConnect');

/**
 * The note appears only if the box is ticked and the relay is known to be off. If it is on
 * already, ticking changes nothing that the user would need to be told.
 */
export function updateTaxPackageConnectNote(): void {
  const isNews = offer().checked && context?.relayEnabled === false;
  document.getElementById('taxPackageConnectNote')!.classList.toggle('hidden', !isNews);
}

/**
 * Boxes that are not in the page count as not ticked, so without the package tab this ends with
 * the notice and the dialog stays shut.
 */
export async function openTaxPackageSendModal(): Promise<void> {
  if (!Object.values(getTaxPackageSelection()).includes(true)) {
    showNotice('Tick at least one report to include first', 'error');
    return;
  }
  await openModal(modalId);
}

function showStep(step: 1 | 2): void {
  // The user may change the accountant or the message now, so the prepared mail no longer counts.
  if (step === 1) prepared = null;
  document.getElementById('taxPackageStep1')!.classList.toggle('hidden', step === 2);
  document.getElementById('taxPackageStep2')!.classList.toggle('hidden', step === 1);
  document.getElementById('taxPackageBack')!.classList.toggle('hidden', step === 1);
  document.getElementById('taxPackageNext')!.textContent = step === 1 ? previewText : 'Send';
}

/** What was typed stays. */
function taxPackageSendBack(): void {
  showStep(1);
}

/**
 * What the mail lists, not the files one by one: four ticked reports give six names, though they
 * travel as three files, because the ticked reports come as one package.
 */
const included = () => [
  ...getTaxPackageReportLabels(getTaxPackageSelection()),
  'Return Worksheet',
  'Tax Trial Balance',
];

/**
 * Read from the fields on each call, for the preview and again for sending. In step two these
 * fields are hidden, so both calls get the same entries.
 */
const message = () => ({
  taxYear: shown.taxYear,
  accountantName: field('accountantName').value.trim(),
  accountantEmail: field('accountantEmail').value.trim(),
  personalMessage: field('personalMessage').value.trim(),
  offerConnect: offer().checked,
  fileNames: included(),
});

async function taxPackageSendPreview(): Promise<void> {
  if (!isMailAddress(field('accountantEmail').value.trim())) {
    complainAbout(field('accountantEmail'), 'Enter a valid email address for your accountant.');
    return;
  }
  const button = document.getElementById('taxPackageNext')!;
  button.textContent = 'Preparing...';
  // The label is put back on success and on failure. It happens before showStep(2) below, which
  // would otherwise have its "Send" overwritten.
  const answer = await request<PreparedPackage>('POST', '/api/tax/package/prepare', message()).finally(() => {
    button.textContent = previewText;
  });
  const subject = field('subject');
  // A subject that is empty or still the last proposal gives way to the new one. If the user wrote
  // "Our books" instead, that stays, however often the preview is made.
  if (subject.value === '' || subject.value === proposedSubject) subject.value = answer.subject;
  proposedSubject = answer.subject;
  document.getElementById('taxPackageRecipient')!.textContent = answer.recipient;
  const lacksRelay = offer().checked && !answer.relayReady;
  document.getElementById('taxPackageRelayWarning')!.classList.toggle('hidden', !lacksRelay);
  // The frame has an empty sandbox attribute, so the mail is displayed without running scripts or
  // submitting forms.
  modal.querySelector('iframe')!.srcdoc = answer.html;
  say('');
  showStep(2);
  // Set last, after the mail is on the screen: from here on a submit sends.
  prepared = answer;
}

const say = (sentence: string) => {
  document.getElementById('taxPackageSendProgress')!.textContent = sentence;
};

async function send(requestKey: string): Promise<void> {
  say('Building the documents...');
  try {
    const made = await fetchTaxPackage(({ name, done, total }) => say(`Fetching ${name}... (${done}/${total})`));
    // The worksheet and the trial balance go along whatever is ticked. They are fetched side by
    // side, after the package is made.
    const files = await Promise.all([
      attachmentOf(made, 'Tax Package'),
      getReturnWorksheetFile(),
      getTaxTrialBalanceFile(),
    ]);
    // Either of the two can come back as null. Stopping before the request keeps an incomplete set
    // from going out. This is a plain Error, so the request key stays the same.
    if (files.includes(null))
      throw new Error('The worksheet or the trial balance could not be made. Nothing was sent.');
    say('Sending...');
    await request('POST', '/api/tax/package/send', {
      ...message(),
      connectCode: prepared?.connectCode,
      subject: field('subject').value.trim(),
      packageFormat: chosenFormat(),
      files,
      request_key: requestKey,
    });
  } catch (error) {
    say('');
    // A refusal settles this attempt, and the next one publishes anew. Only where the cloud service gave no clear answer
    // (502) the documents may be there already: the same key finds them.
    if (error instanceof RequestError && error.status !== 502) renewRequestKey(modalId);
    // Thrown on so that the submit counts as failed; the notice and the new history below are for
    // a package that was accepted.
    throw error;
  }
  showNotice(`The ${shown.taxYear} tax package is on its way to ${prepared?.recipient}`, 'success');
  await loadTaxPackageSendHistory();
}
