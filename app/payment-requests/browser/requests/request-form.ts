// Asking for money: what for, how much, and who is to get it.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { fillForm, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, vendorPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, parseAmount, toCents } from '../../../frame/common/money.ts';
import { type PaymentRequest, paymentMethods, priorities } from '../../common/requests.ts';
import { getTamrixPriorityLabel } from './badges.ts';
import { requestsPath, tellRequestsChanged } from './request-actions.ts';
import { dropPendingFiles, handleTamrixFileSelect, sendPendingFiles } from './request-files.ts';

/**
 * One modal serves both for asking anew and for editing. It is mounted when the module loads, and
 * the elements looked up afterwards come from its body. Opening runs fill, which sets the shared
 * variables edited and payee; save reads them to choose between PATCH and POST and to decide
 * whether a vendor is named as payee. Choosing a vendor copies its contact into the payee fields.
 * Files wait in their own list and are sent only after a new request is stored, as they need its
 * id.
 */
const modalId = 'tamrixRequestModal';

/**
 * The keys are the two results of chosenType, which picks the text shown under the payee fields.
 */
const hints = {
  vendor:
    "Add the vendor's Zelle info so the treasurer has it handy when paying through their bank's Zelle service. Skip if not paying via Zelle.",
  submitter:
    "Add your own Zelle info so the treasurer has it handy when reimbursing you through their bank's Zelle service. Skip if you'd rather get a check.",
};

const modal = mountModal({
  id: modalId,
  title: 'New payment request',
  size: 'medium',
  body: html`<div class="form-grid">
      <label class="field wide"><span>What is to be paid</span><input class="form-input" name="title" maxlength="200" required></label>
      <label class="field"><span>Amount</span><input class="form-input amount-field" name="amount" required></label>
      <label class="field"><span>Due date</span><input class="form-input" type="date" name="due_date"></label>
      <label class="field"><span>Category</span><input class="form-input" name="category" list="tamrixCategories" maxlength="200"><datalist id="tamrixCategories"></datalist></label>
      <label class="field"><span>Priority</span><select class="form-select" name="priority">
        ${priorities.map((priority) => html`<option value=${priority} ?selected=${priority === 'normal'}>${getTamrixPriorityLabel(priority)}</option>`)}</select></label>
      <div class="field"><label class="field-label" for="tamrixVendor">Vendor</label><select id="tamrixVendor" name="vendor_id"></select></div>
      <div class="field"><label class="field-label" for="tamrixAccount">Expense account</label><select id="tamrixAccount" name="account_id"></select></div>
      <label class="field wide"><span>Description</span><textarea class="form-textarea" name="description" rows="2"></textarea></label>
    </div>
    <div class="stack" role="group" aria-label="Who gets the money"><span class="field-label">Who gets the money</span>
      <div class="toolbar">
        <label class="checkbox"><input type="radio" name="pay_to_type" value="submitter" checked @change=${onTamrixPayToTypeChange}> Whoever asks</label>
        <label class="checkbox"><input type="radio" name="pay_to_type" value="vendor" @change=${onTamrixPayToTypeChange}> A vendor</label></div>
      <div class="form-grid">
        <label class="field wide" id="tamrixPayToNameRow"><span>Payee name</span><input class="form-input" name="pay_to_name" maxlength="200"></label>
        <label class="field"><span>Zelle email</span><input class="form-input" type="email" name="pay_to_zelle_email"></label>
        <label class="field"><span>Zelle phone</span><input class="form-input" type="tel" name="pay_to_zelle_phone"></label>
        <label class="field"><span>Preferred method</span><select class="form-select" name="preferred_payment_method"><option value="">Any</option>
          ${paymentMethods.map((method) => html`<option value=${method}>${method}</option>`)}</select></label>
        <label class="field wide"><span>Also notify</span><input class="form-input" name="additional_notify_emails" placeholder="E-mail addresses, separated by commas"></label>
      </div>
      <p class="field-hint" id="tamrixPayToHint"></p></div>
    <div id="tamrixNewFiles"><label class="btn btn-small" tabindex="-1">${icon('attach')}Attach files
        <input type="file" class="visually-hidden" id="tamrixFileInput" multiple @change=${handleTamrixFileSelect}></label>
      <span class="toolbar" id="tamrixAttachmentPreview"></span></div>`,
  onOpen: fill,
  onClose: dropPendingFiles,
  save,
  // The owner is looked up at the time of the call, and without one the result is undefined.
  openSaved: (id) => findOwner('payment request')?.(id),
});
/**
 * This and the lookups below must stay after mountModal, which puts the elements into the page.
 */
const form = modal.querySelector('form')!;
const vendor = document.getElementById('tamrixVendor') as HTMLSelectElement;
vendorPicker(vendor, { placeholder: 'None' });
vendor.addEventListener('change', () => void onTamrixVendorChange());
// The test looks for a part of the type's name, in any case, so "Other Expense" counts as well as
// "expense".
accountPicker(document.getElementById('tamrixAccount') as HTMLSelectElement, {
  placeholder: 'Decided later',
  prefers: { where: ({ account_type: type }) => /expense|cost of goods/i.test(type), others: 'Other accounts' },
});

/** Null for a new request. */
let edited: PaymentRequest | null = null;
/** The vendor that was chosen as the payee, as long as the name says the same. */
let payee: { id: number; name: string } | null = null;

/**
 * Without a second argument fill gets no request and sets up an empty form.
 */
export const openCreateTamrixRequestModal = (): Promise<boolean> => openModal(modalId);
export const editTamrixRequest = (shown: PaymentRequest): Promise<boolean> => openModal(modalId, shown);
export const closeTamrixRequestModal = (): Promise<boolean> => closeModal(modalId);

/**
 * Runs at each opening. The modal and the variables outlive a single use, so whatever the last use
 * left has to be reset here, or a new request could be saved as a change of the one edited before.
 */
async function fill(shown?: PaymentRequest): Promise<void> {
  edited = shown ?? null;
  payee = null;
  draw(modal.querySelector('.modal-title')!, edited ? 'Edit payment request' : 'New payment request');
  // The form holds the list as one text, which save splits at the commas again. In the spread
  // below it comes after the request's own fields and so replaces the array of the same name.
  const additional_notify_emails = shown?.additional_notify_emails?.join(', ');
  fillForm(form, shown ? { ...shown, additional_notify_emails } : {});
  const amount = form.querySelector<HTMLInputElement>('[name="amount"]')!;
  // An amount of zero is treated like none: toCents gives 0, and the field gets null, as it does
  // for a new request.
  writeAmountField(amount, shown ? toCents(shown.amount) || null : null);
  // Hidden while editing, because save sends waiting files only along with a new request. A stored
  // one takes files in its detail view.
  document.getElementById('tamrixNewFiles')!.classList.toggle('hidden', edited !== null);
  // Has to follow fillForm, as it reads the chosen payee type from the form.
  onTamrixPayToTypeChange();
  // The categories are only suggestions for a free text field. If they can't be fetched, the list
  // is empty and the form opens all the same.
  const { categories } = await request<{ categories: string[] }>('GET', '/api/tamrix/categories').catch(() => ({
    categories: [],
  }));
  draw(
    document.getElementById('tamrixCategories')!,
    categories.map((category) => html`<option value=${category}></option>`),
  );
}

/**
 * Whatever isn't "vendor" counts as "submitter", so the result is a valid key of hints even when
 * no radio button is set.
 */
const chosenType = () => (readForm(form).pay_to_type === 'vendor' ? 'vendor' : 'submitter');

export function onTamrixPayToTypeChange(): void {
  const type = chosenType();
  // The name is only hidden for a submitter, not emptied, so save still finds in the field
  // whatever was typed there.
  document.getElementById('tamrixPayToNameRow')!.classList.toggle('hidden', type !== 'vendor');
  draw(document.getElementById('tamrixPayToHint')!, hints[type]);
}

interface VendorContact {
  id: number;
  vendor_name: string;
  zelle_email: string | null;
  zelle_phone: string | null;
  preferred_payment_method: string | null;
}

/** The vendor who was chosen is paid, at the contact on file. */
export async function onTamrixVendorChange(): Promise<void> {
  const id = Number(vendor.value);
  // The empty choice gives Number('') = 0 and ends here: taking the vendor away leaves the payee
  // fields as they are.
  if (!id) return;
  const known = await latest(vendor, request<VendorContact>('GET', `/api/vendors/${id}`));
  // Without a vendor to go by, the form and the remembered payee stay untouched.
  if (!known) return;
  const part = (name: string) => form.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  // Setting checked from code fires no change event, so the name row and the hint have to be
  // brought up to date by the call that follows.
  form.querySelector<HTMLInputElement>('[name="pay_to_type"][value="vendor"]')!.checked = true;
  onTamrixPayToTypeChange();
  part('pay_to_name').value = known.vendor_name;
  // A missing contact empties the field. Otherwise the e-mail or phone of the vendor chosen before
  // would stand beside the new name.
  part('pay_to_zelle_email').value = known.zelle_email ?? '';
  part('pay_to_zelle_phone').value = known.zelle_phone ?? '';
  // Unlike the contact, the method stays as it was when the vendor has no preference.
  if (known.preferred_payment_method) part('preferred_payment_method').value = known.preferred_payment_method;
  // Set together with the name field, so that save can later tell whether the name was changed by
  // hand.
  payee = { id, name: known.vendor_name };
}

/**
 * True once the request is stored, false when an edit was not. The key goes along only with a new
 * request; an edit carries updated_at instead.
 */
async function save(request_key: string): Promise<boolean> {
  const fields = readForm(form);
  // The amount and the addresses replace the raw texts from the form. "a, b" becomes ["a", "b"],
  // and an amount that can't be parsed is sent as zero.
  const body = {
    ...fields,
    amount: centsToDecimal(parseAmount(fields.amount) ?? 0),
    additional_notify_emails: String(fields.additional_notify_emails)
      .split(',')
      .map((address) => address.trim()),
  };
  if (edited) {
    // updated_at is the one the request had when the form was opened, not a fresh one; only so can
    // a change made in between be noticed.
    const { id, updated_at } = edited;
    const saved = await sendUnlessChanged({ ...body, updated_at }, (sent) =>
      request('PATCH', `${requestsPath}/${id}`, sent),
    );
    // Nothing was stored, so there is neither a notice nor a refresh of the lists.
    if (!saved) return false;
    showNotice('Request updated', 'success');
  } else {
    // With vendor 7 remembered as "Oak", the id 7 is sent while the name still reads "Oak". After
    // a change to "Oak Ltd", or a switch to the submitter, it is null and only the typed details
    // count.
    const isPayee = chosenType() === 'vendor' && payee?.name === fields.pay_to_name;
    const asked = { ...body, pay_to_vendor_id: isPayee ? payee!.id : null, request_key };
    const { request: created } = await request<{ request: PaymentRequest }>('POST', requestsPath, asked);
    // Comes before the lists are told, so that they are refreshed with the files in place. A file
    // that fails shows its own message and doesn't keep the request from counting as submitted.
    await sendPendingFiles(created.id);
    showNotice(`Request ${created.request_number} submitted`, 'success');
  }
  await tellRequestsChanged();
  return true;
}
