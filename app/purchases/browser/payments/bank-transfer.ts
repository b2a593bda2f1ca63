// The part of the payment form that sends the money, too: by Zelle, from a bank account that is linked to the books.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { type BooksRecord, saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';

/**
 * Two ids matter here: id names the link and is sent as source_id, while linked_account_id is the
 * account in the books that the payment is booked against.
 */
interface Source {
  id: number;
  teller_account_id: string;
  linked_account_id: number;
  local_account_name: string;
  institution_name: string | null;
  last_four: string | null;
}

/**
 * The contact details arrive masked, so the form can show them for recognition without holding
 * them in full.
 */
interface VendorBankInfo {
  has_bank_info: boolean;
  zelle_recipient_name: string;
  zelle_email_masked: string;
  zelle_phone_masked: string;
}

export interface SentTransfer {
  id: number;
  status: string;
  reopenedYears: ReopenedYear[];
}

/**
 * Returns markup alone. The other functions find its elements by id, so it has to be in the page
 * before any of them runs, as do the payment form's own fields and buttons.
 */
export function transferSection(): Content {
  return html`<section id="bankTransferSection" class="stack">
    <label class="checkbox"><input type="checkbox" id="enableBankTransfer" @change=${toggleBankTransferMode}>
      Send the money now, by Zelle from a linked bank account</label>
    <div id="bankTransferDetails" class="stack hidden">
      <label class="field"><span>From</span><select class="form-select" id="bankTransferSourceAccount"
        @change=${onBankTransferSourceChange}></select></label>
      <div id="vendorBankStatus"></div>
      <div id="bankTransferPreview" class="hidden"></div>
    </div></section>`;
}

const place = (id: string) => document.getElementById(id)!;
/**
 * An empty field gives Number('') = 0, which becomes null, so a missing vendor never passes for an
 * id.
 */
const vendorId = () => Number(field('paymentVendorId').value) || null;

/**
 * The accounts last loaded into the select; chosenSource looks up the choice here.
 */
let sources: Source[] = [];
/**
 * Null while nothing is known: before an answer, after a failed one, and whenever the mode or the
 * vendor changes. The preview stays hidden for as long.
 */
let bankInfo: VendorBankInfo | null = null;

export const isTransfer = (): boolean => field('enableBankTransfer').checked;

/** For a form that opens: nothing is sent unless somebody asks for it anew. */
export function resetBankTransfer(): void {
  // Setting checked from code fires no change event, so toggleBankTransferMode is called by hand
  // below.
  field('enableBankTransfer').checked = false;
  place('bankTransferSection').classList.remove('ready');
  // With the box cleared, the function returns before it reaches a request, so there is nothing to
  // wait for.
  void toggleBankTransferMode();
}

/** Shows whether the vendor could be paid this way. */
export async function checkVendorHasBankForHint(id: number | string | null): Promise<void> {
  // Forgotten before the new vendor is asked about, otherwise the preview could show the former
  // vendor's contact beside the new name.
  bankInfo = null;
  place('bankTransferSection').classList.remove('ready');
  updateBankTransferPreview();
  if (!id) return;
  // With the transfer switched on, the full check also draws the status and the preview; the
  // lighter reading below just decides on the ready class.
  if (isTransfer()) return checkVendorBankInfo(id);
  // This is a hint that nobody asked for, so a failed reading shows no error and simply counts as
  // not ready.
  const info = await readBankInfo(id).catch(() => null);
  // The user may have chosen another vendor meanwhile. If the answer for vendor 3 arrives when 5
  // is chosen, it is dropped.
  if (Number(id) === vendorId()) place('bankTransferSection').classList.toggle('ready', info?.has_bank_info === true);
}

const readBankInfo = (id: number | string) => request<VendorBankInfo>('GET', `/api/vendors/${Number(id)}/bank-info`);

export async function toggleBankTransferMode(): Promise<void> {
  // The checkbox is the only record of the mode; what is shown and hidden below follows from it,
  // so calling this again does no harm.
  const isOn = isTransfer();
  place('bankTransferDetails').classList.toggle('hidden', !isOn);
  place('btnRecordPayment').classList.toggle('hidden', isOn);
  place('btnSendZellePayment').classList.toggle('hidden', !isOn);
  for (const id of ['billPaymentMethod', 'billPaymentReference'])
    field(id).closest('.field')!.classList.toggle('hidden', isOn);
  // Printing later depends on two things: with the transfer off and 'Check' as the method the row
  // shows, with any other method it stays hidden.
  place('billPaymentPrintLaterRow').classList.toggle('hidden', isOn || field('billPaymentMethod').value !== 'Check');
  // Cleared in both directions, so that the preview vanishes until the check below has answered.
  bankInfo = null;
  updateBankTransferPreview();
  if (!isOn) return;
  const id = vendorId();
  // Both requests run side by side. Without a vendor the second entry is null, which Promise.all
  // accepts as done.
  await Promise.all([loadBankTransferSources(), id && checkVendorBankInfo(id)]);
}

export async function loadBankTransferSources(): Promise<void> {
  const select = place('bankTransferSourceAccount');
  // Leaves a single option with an empty value, so chosenSource finds nothing and no transfer can
  // be sent from it.
  const only = (text: string, isDisabled = true) =>
    draw(select, html`<option value="" ?disabled=${isDisabled} selected>${text}</option>`);
  // Emptied before the request, so that a failure leaves no accounts from an earlier load to be
  // chosen.
  sources = [];
  try {
    sources = await request<Source[]>('GET', '/api/bank-sync/mappings');
  } catch (error) {
    if (error instanceof RequestError) only('No connected bank accounts', false);
    else only('Error loading bank accounts');
    return;
  }
  if (sources.length === 0) return only('No connected bank accounts — connect a bank in Bank Import');
  draw(
    select,
    html`<option value="">Select connected bank account...</option>${sources.map(
      (source) => html`<option value=${source.id} data-teller-account-id=${source.teller_account_id}
        data-linked-account-id=${source.linked_account_id} data-account-name=${source.local_account_name}>${nameOf(source)}</option>`,
    )}`,
  );
}

/**
 * Missing parts take their punctuation with them: 'Harbour Bank - Business Checking (****1234)' in
 * full, or just 'Business Checking' without a bank and digits.
 */
function nameOf({ institution_name: bank, local_account_name: account, last_four: digits }: Source): string {
  return `${bank ? `${bank} - ` : ''}${account}${digits ? ` (****${digits})` : ''}`;
}

/**
 * Option values are text and ids are numbers, hence the String. The empty option matches no id and
 * gives undefined.
 */
const chosenSource = () => sources.find(({ id }) => String(id) === field('bankTransferSourceAccount').value);

/** The payment is booked against the account that the money leaves. */
export function onBankTransferSourceChange(): void {
  const source = chosenSource();
  // Going back to the empty option leaves the account as it was, since there is no other one to
  // put in its place.
  if (source) field('paymentAccountId').value = String(source.linked_account_id);
  updateBankTransferPreview();
}

export async function checkVendorBankInfo(id: number | string): Promise<void> {
  const status = place('vendorBankStatus');
  // A failure is turned into null before latest sees it. That keeps it apart from undefined, which
  // means that a newer check has taken over and this one must draw nothing.
  const reading = readBankInfo(id).catch(() => null);
  const answer = await latest(status, reading);
  // Nobody asks about a vendor who is no longer chosen.
  if (answer === undefined || Number(id) !== vendorId()) return;
  bankInfo = answer;
  // Null draws the error message, and as bankInfo is then null too, the preview stays away.
  draw(status, answer ? statusTemplate(answer, Number(id)) : failureTemplate());
  updateBankTransferPreview();
}

const failureTemplate = () =>
  html`<p class="message message-error">${icon('close')}Failed to check vendor bank details</p>`;

function statusTemplate(info: VendorBankInfo, id: number): Content {
  if (!info.has_bank_info) {
    // The vendor form is loaded when the button is pressed, not with the payment form.
    const edit = async () => (await import('../../../parties/browser/vendor-form.ts')).editVendor(id);
    return html`<div class="message message-warning"><div>${icon('warning')} <strong>No Zelle details on file for this vendor</strong></div>
      <div>To send a Zelle payment, add the vendor's Zelle email or phone number.
        <button type="button" class="btn-link" @click=${edit}>Edit Vendor</button></div></div>`;
  }
  const { zelle_recipient_name: name, zelle_email_masked: email, zelle_phone_masked: phone } = info;
  // A missing detail stays an empty value and is filtered out below. With a name and an email but
  // no phone, two facts remain, joined by one dot.
  const facts = [name && `Recipient: ${name}`, email && `Email: ${email}`, phone && `Phone: ${phone}`];
  return html`<div class="message message-success"><div>${icon('done')} <strong>Vendor Zelle details on file</strong></div>
    <div>${facts.filter(Boolean).join(' · ')}</div></div>`;
}

export function updateBankTransferPreview(): void {
  // An amount that cannot be read counts as 0 cents and so hides the preview.
  const [source, cents] = [chosenSource(), readAmountField(field('billPaymentAmount')) ?? 0];
  // All four have to hold: the mode is on, an account is chosen, the vendor has details and the
  // amount is above 0. Since any of them can change by itself, this is called again after each
  // such change here.
  const isShown = isTransfer() && source !== undefined && bankInfo?.has_bank_info === true && cents > 0;
  place('bankTransferPreview').classList.toggle('hidden', !isShown);
  if (!isShown) return;
  const facts = {
    From: nameOf(source),
    To: field('paymentVendorName').value,
    'Zelle contact': bankInfo!.zelle_email_masked || bankInfo!.zelle_phone_masked || 'Not set',
    Amount: formatMoney(cents),
  };
  draw(
    place('bankTransferPreview'),
    html`<dl class="facts">${Object.entries(facts).map(([title, text]) => html`<div><dt>${title}</dt><dd>${text}</dd></div>`)}</dl>`,
  );
}

/** Sends what the form says. Null when the user would rather not. */
export async function sendTransfer(body: BooksRecord): Promise<SentTransfer | null> {
  const source = chosenSource();
  // Complains at the field and sends nothing; the caller gets the same null as when the user
  // declines.
  if (!source) {
    complainAbout(field('bankTransferSourceAccount'), 'Choose the account that the money comes from');
    return null;
  }
  // Used for both attempts, so the second repeats the first and differs by the added flag alone.
  // source_id comes after the body's own fields and wins over one of the same name.
  const send = (further?: object) =>
    saveToBooks<SentTransfer>('POST', '/api/bank-transfers', { ...body, source_id: source.id, ...further });
  try {
    return await send();
  } catch (error) {
    // Just the refusal that reports an open transfer becomes a question. Other errors go on to the
    // caller, who has to handle them.
    if (!(error instanceof RequestError) || error.body?.openTransfer !== true) throw error;
    const title = 'Send another transfer?';
    const agrees = await confirmDialog({
      title,
      message: error.message,
      confirmText: 'Send another one',
      danger: true,
    });
    // This second attempt runs outside the try, so if it fails as well, the error reaches the
    // caller and the question is not asked again.
    return agrees ? send({ despite_open_transfers: true }) : null;
  }
}
