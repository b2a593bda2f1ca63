// The last look before a request is paid by Zelle.
import type { BankMapping } from '../../../banking/common/bank-links.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { booksChanged } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { PaymentRequest } from '../../common/requests.ts';
import { requestsPath, tellRequestsChanged } from './request-actions.ts';
import { findZelleAccounts } from './zelle-accounts.ts';

/**
 * Shows amount, payee and source account once more and then has the server send the payment.
 * Opening first finds the accounts that can be used and stops if there are none; fill then draws
 * the modal from them and remembers the request for sending. Sending checks the input, adds
 * further readers, and posts the payment, with a question in between if an earlier transfer is
 * still open. Afterwards the books and the lists of requests are told.
 */
const modalId = 'tamrixZelleConfirmModal';

mountModal({
  id: modalId,
  title: 'Pay by Zelle',
  body: html`<label class="field"><span>Amount</span><input class="form-input amount-field" id="tamrixZelleAmount" required></label>
    <p id="tamrixZelleDestination"></p>
    <label class="field"><span>Pay from</span><select class="form-select" id="tamrixZelleSource" required></select></label>
    <label class="field"><span>Also notify</span><input class="form-input" id="tamrixZelleAdditionalNotify" placeholder="E-mail addresses, separated by commas"></label>
    <p class="field-hint">Corvanta doesn't pre-check whether your bank supports outbound Zelle. If your bank rejects this, we'll cache it and hide the button next time.</p>`,
  saveText: 'Send Zelle Payment',
  onOpen: fill,
  save: send,
});

/**
 * Set by fill at each opening, and read by everything that happens on sending. It stays as it was
 * shown, even if the request changes on the server meanwhile.
 */
let paid: PaymentRequest;
/**
 * The options of the source field hold positions in this array, so it must not change while the
 * modal is open.
 */
let accounts: BankMapping[] = [];

export async function openTamrixZelleConfirm(shown: PaymentRequest): Promise<void> {
  // Must be finished before the modal opens, since fill draws the options from it. A failed lookup
  // also gives an empty list and so ends in the same notice.
  accounts = await findZelleAccounts();
  if (accounts.length === 0) {
    showNotice('No eligible bank accounts available for Zelle send.', 'error');
    return;
  }
  await openModal(modalId, shown);
}

export const closeTamrixZelleConfirm = (): Promise<boolean> => closeModal(modalId);
export const submitTamrixZellePayment = (): Promise<boolean> => saveModal(modalId);

function fill(shown: PaymentRequest): void {
  paid = shown;
  writeAmountField(field('tamrixZelleAmount'), toCents(shown.amount));
  // The e-mail goes before the phone; an empty text counts as missing, just like null.
  const contact = shown.pay_to_zelle_email || shown.pay_to_zelle_phone;
  const payee = shown.pay_to_name || shown.submitted_by_name || 'Payee';
  draw(document.getElementById('tamrixZelleDestination')!, html`To <strong>${payee}</strong> (${contact})`);
  field('tamrixZelleAdditionalNotify').value = '';
  draw(
    field('tamrixZelleSource'),
    accounts.map((account, index) => {
      // The account's name at the bank goes before the local one, and unknown last digits appear
      // as "????".
      const { institution_name: bank, teller_account_name: name, local_account_name: local, last_four: end } = account;
      return html`<option value=${index}>${bank} — ${name || local} (•••${end || '????'})</option>`;
    }),
  );
}

async function send(requestKey: string): Promise<boolean> {
  const cents = readAmountField(field('tamrixZelleAmount'));
  if (!cents || cents <= 0) return complainAbout(field('tamrixZelleAmount'), 'Enter a valid amount.');
  // The field's value is the position as text: "1" is the second account.
  const source = accounts[Number(field('tamrixZelleSource').value)];
  if (!source) return complainAbout(field('tamrixZelleSource'), 'Select a source bank account.');
  // Failing to add readers is only logged; the payment goes ahead without them.
  await addReaders().catch((error) => console.warn('Nobody further is told of the payment:', error));
  // terms_version is the one from the request as shown, so it stands for the amount, payee and
  // contact that the user has seen. The amount goes as a number, converted from whole cents.
  const body = {
    amount: centsToNumber(cents),
    teller_account_id: source.teller_account_id,
    source_account_id: source.linked_account_id,
    terms_version: paid.terms_version,
    request_key: requestKey,
  };
  const sent = await pay(body);
  // The user declined to pay again. The result is false, and nothing is closed or refreshed.
  if (!sent) return false;
  showNotice('Zelle payment sent.', 'success');
  booksChanged(sent);
  await Promise.all([closeModal('tamrixDetailModal'), tellRequestsChanged()]);
  return true;
}

/** Whoever can't know whether an earlier payment has arrived is asked. Null when they would rather look first. */
async function pay(body: object): Promise<{ reopenedYears: ReopenedYear[] } | null> {
  try {
    return await request('POST', `${requestsPath}/${paid.id}/pay-via-zelle`, body);
  } catch (error) {
    // Only a RequestError carries the server's answer; anything else, such as a programming error,
    // is passed on unchanged.
    if (!(error instanceof RequestError)) throw error;
    const { openTransfer, errorType } = error.body ?? {};
    // Added before the error is thrown on or its message shown in the dialog, so the advice
    // appears either way.
    if (errorType === 'limit_exceeded' || errorType === 'unsupported_institution')
      error.message += ' Use Mark Paid instead.';
    if (!openTransfer) throw error;
    const agrees = await confirmDialog({
      title: 'Pay again?',
      message: error.message,
      confirmText: 'Send it all the same',
      danger: true,
    });
    // The second attempt has the same body, request_key included, plus the consent. If it is
    // refused as well, it goes through the same handling.
    return agrees ? pay({ ...body, despite_open_transfers: true }) : null;
  }
}

/** Before the payment, so that its notices reach them. */
async function addReaders(): Promise<void> {
  const typed = field('tamrixZelleAdditionalNotify').value.split(',');
  // Pieces without "@" are dropped silently, among them the empty one that a trailing comma
  // leaves.
  const added = typed.map((address) => address.trim()).filter((address) => address.includes('@'));
  if (added.length === 0) return;
  const path = `${requestsPath}/${paid.id}`;
  // The list is read afresh, because the request shown may be older than the latest change to its
  // readers.
  const { request: now } = await request<{ request: PaymentRequest }>('GET', path);
  // Stored A and B with typed B and C give A, B, C. Only exact repeats fall together, so a
  // different case counts as another address.
  const additional_notify_emails = [...new Set([...(now.additional_notify_emails ?? []), ...added])];
  await request('PATCH', path, { additional_notify_emails });
}
