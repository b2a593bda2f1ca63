/*
 * Creates and edits donor restrictions in one modal. Opening it with an id loads that restriction,
 * and without one it starts a blank form; the choice is kept in `stored`, which decides on saving
 * between a POST and a PATCH. A creation carries a request key, while an edit carries the
 * `updated_at` it was loaded with. Once saved, either one reports the change so that open lists
 * can follow.
 */
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { restrictionTypes } from '../../common/net-assets.ts';
import type { DonorRestriction } from '../../common/restrictions.ts';
import { restrictionsChanged } from '../changes.ts';
import { typeNames } from './type-names.ts';

const id = 'donorRestrictionModal';
const path = '/api/donor-restrictions';
/**
 * Null while a new restriction is entered. It has to be set at each opening, or a new restriction
 * would be saved over the one edited before.
 */
let stored: DonorRestriction | null = null;

const modal = mountModal({
  id,
  title: 'New Donor Restriction',
  body: html`<div class="form-grid">
      <label class="field wide"><span>Name</span><input class="form-input" name="name" required placeholder="Youth camp scholarships"></label>
      <label class="field"><span>Type</span><select class="form-select" name="restriction_type">${restrictionTypes.map(
        (type) => html`<option value=${type}>${typeNames[type]}</option>`,
      )}</select></label>
      <label class="field"><span>Original amount</span><input class="form-input amount-field" name="original_amount"></label>
      <label class="field wide"><span>Donor</span><input class="form-input" name="donor_name"></label>
      <label class="field wide"><span>Released when</span>
        <input class="form-input" name="released_when_condition" placeholder="Spent on scholarships"></label>
      <label class="field wide"><span>Description</span><textarea class="form-input" rows="2" name="description"></textarea></label>
    </div>
    <p class="text-muted">Without an original amount, what the books have taken in for the restriction counts.</p>`,
  async onOpen(restrictionId?: number) {
    // Compared with undefined and not tested for truth, so that any number counts as an id.
    stored = restrictionId === undefined ? null : await request('GET', `${path}/${restrictionId}`);
    modal.querySelector('.modal-title')!.textContent = stored ? 'Edit Donor Restriction' : 'New Donor Restriction';
    // The field gets the stated amount, as `original_amount` may be what the books took in.
    // Filling in that figure would save it as if someone had stated it. The override must follow
    // the spread.
    fillForm(form(), stored ? { ...stored, original_amount: stored.stated_amount } : { restriction_type: 'purpose' });
  },
  async save(request_key) {
    // Null means that the field was left empty, which is kept apart from a typed 0.
    const cents = readAmountField(form().querySelector<HTMLInputElement>('[name="original_amount"]')!);
    // The converted amount comes last to replace the typed text; 1250 cents, for example, go out
    // as a decimal text and not as a count of cents.
    const body = { ...readForm(form()), original_amount: cents === null ? null : centsToDecimal(cents) };
    const saved = stored ? await saveChanged(stored, body) : await request('POST', path, { ...body, request_key });
    // Without a saved record there is neither a success to announce nor a change to pass on.
    if (!saved) return false;
    showNotice(stored ? 'Donor restriction updated' : 'Donor restriction created', 'success');
    return restrictionsChanged();
  },
});

/**
 * Sends along the `updated_at` of the loaded record, by which an edit made by someone else in the
 * meantime can be noticed. It follows the spread so that no form field can replace it.
 */
const saveChanged = ({ id, updated_at }: DonorRestriction, restriction: object) =>
  sendUnlessChanged({ ...restriction, updated_at }, (body) => request('PATCH', `${path}/${id}`, body));

const form = () => modal.querySelector('form')!;

export const openNewDonorRestrictionModal = (): Promise<boolean> => openModal(id);
export const openEditDonorRestrictionModal = (restrictionId: number): Promise<boolean> => openModal(id, restrictionId);
export const closeDonorRestrictionModal = (): Promise<boolean> => closeModal(id);
export const submitDonorRestriction = (): Promise<boolean> => saveModal(id);
