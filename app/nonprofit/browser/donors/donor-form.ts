/*
 * Builds one dialog that serves both for adding a donor and for editing one, with `stored` telling
 * the two apart. Opening it sets that variable, the heading and the field values; saving reads the
 * fields back and sends either a POST or a PATCH tied to the donor that was opened. A successful
 * save ends in `givingChanged`, whose outcome is passed on as the outcome of the save.
 */
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../frame/browser/form.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { type Donor, deliveries, donorTypes } from '../../common/gifts.ts';
import { givingChanged } from '../changes.ts';

const id = 'donorModal';
/**
 * Null while a new donor is entered; otherwise the donor handed over at opening, whose `id` and
 * `updated_at` the save still needs.
 */
let stored: Donor | null = null;

const text = (name: string, label: string, type = 'text') =>
  html`<label class="field"><span>${label}</span><input class="form-input" type=${type} name=${name}></label>`;
const choice = (name: string, label: string, values: readonly string[]) =>
  html`<label class="field"><span>${label}</span><select class="form-select" name=${name}>${values.map(
    (value) => html`<option value=${value}>${capitalizeFirst(value)}</option>`,
  )}</select></label>`;

const modal = mountModal({
  id,
  title: 'New Donor',
  body: html`<div class="form-grid">
    <label class="field wide"><span>Name on the statement</span><input class="form-input" name="donor_name" required></label>
    <label class="field"><span>Salutation</span>
      <input class="form-input" name="salutation" placeholder="Mr. and Mrs. Smith"></label>${choice('donor_type', 'Type', donorTypes)}
    ${text('email', 'E-mail', 'email')}${text('phone', 'Phone', 'tel')}
    ${text('address_line1', 'Address')}${text('address_line2', 'Address, second line')}
    ${text('city', 'City')}${text('state', 'State')}${text('postal_code', 'ZIP')}
    ${choice('statement_delivery', 'Year-end statement by', deliveries)}
  </div>`,
  onOpen(donor?: Donor) {
    stored = donor ?? null;
    modal.querySelector('.modal-title')!.textContent = donor ? 'Edit Donor' : 'New Donor';
    fillForm(form(), donor ? { ...donor } : { donor_type: 'individual', statement_delivery: 'email' });
  },
  async save(request_key) {
    const donor = readForm(form());
    // `request_key` goes only with the creation; a change is tied to its record by `updated_at`
    // instead.
    const saved = stored
      ? await saveChanged(stored, donor)
      : await request('POST', '/api/donors', { ...donor, request_key });
    // A falsy result ends here with false, without a notice and without telling the other lists.
    if (!saved) return false;
    showNotice(stored ? 'Donor updated' : 'Donor added', 'success');
    return givingChanged();
  },
});

/**
 * This `id` is the donor's and hides the dialog's `id` above. `updated_at` comes after the spread,
 * so it wins over a form field of that name.
 */
const saveChanged = ({ id, updated_at }: Donor, donor: object) =>
  sendUnlessChanged({ ...donor, updated_at }, (body) => request('PATCH', `/api/donors/${id}`, body));

const form = () => modal.querySelector('form')!;

export const openDonorModal = (donor?: Donor): Promise<boolean> => openModal(id, donor);
export const submitDonor = (): Promise<boolean> => saveModal(id);
