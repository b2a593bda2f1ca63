// The rules of a payee portal: who may submit, how often, and what its form asks for.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, fillForm, readForm } from '../../../frame/browser/form.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedProfile } from '../../common/portal.ts';
import { paymentMethods } from '../../common/requests.ts';
import { portalChanged } from '../changes.ts';

/**
 * Keeps one dialog for both creating and editing the profile of a payee portal. Opening it runs
 * fill, which notes the id in openedId, sets the title and puts the stored values into the form.
 * Saving reads the same form and sends a PUT when an id was noted, a POST when not. Two change
 * handlers hide the parts that depend on another field, and fill calls them as well once the
 * values are in.
 */
const modalId = 'tamrixPortalProfileModal';
const path = '/api/tamrix/portal-profiles';

const choices = { off: 'Not asked for', optional: 'Optional', required: 'Required' };
/**
 * Marks the choice that the form starts with: options('off') draws "Not asked for" as the selected
 * one of the three.
 */
const options = (chosen: string) =>
  Object.entries(choices).map(
    ([value, text]) => html`<option value=${value} ?selected=${value === chosen}>${text}</option>`,
  );

const modal = mountModal({
  id: modalId,
  title: 'New Portal Profile',
  size: 'medium',
  body: html`<div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" name="name" maxlength="200"></label>
      <label class="field"><span>Who may submit</span><select class="form-select" name="access_mode" @change=${onPortalProfileAccessModeChange}>
        <option value="login">Invited people</option><option value="link">Whoever has the link</option></select></label>
      <label class="field wide"><span>Description</span><input class="form-input" name="description" maxlength="500"></label>
      <label class="field"><span>Receipt</span><select class="form-select" name="receipt_policy">${options('off')}</select></label>
      <label class="field"><span>Zelle contact</span><select class="form-select" name="zelle_field_mode">${options('optional')}</select></label>
      <label class="field"><span>Requests a day, at most</span><input class="form-input amount" type="number" name="max_submissions_per_day" min="1" max="1000" value="50"></label>
    </div>
    <p class="field-hint" id="tamrixLinkHint">The link and its QR code are in the list once the portal is saved.</p>
    <label class="checkbox"><input type="checkbox" name="show_payment_method" @change=${onPortalProfilePayMethodToggle}> Tell payees how the company pays</label>
    <div class="form-grid" id="tamrixPayMethodFields">
      <label class="field"><span>Payment method</span><select class="form-select" name="payment_method_label">
        ${paymentMethods.map((method) => html`<option value=${method}>${method}</option>`)}</select></label>
      <label class="field"><span>Note</span><input class="form-input" name="payment_method_note" maxlength="500"></label></div>
    <label class="checkbox"><input type="checkbox" name="is_active" checked> Takes requests</label>`,
  onOpen: fill,
  save,
});
const form = modal.querySelector('form')!;
/**
 * Null stands for a new profile. Each opening sets it anew in fill, and save chooses between PUT
 * and POST by it.
 */
let openedId: number | null = null;

export const openPortalProfileModal = (id?: number): Promise<boolean> => openModal(modalId, id);
export const closePortalProfileModal = (): Promise<boolean> => closeModal(modalId);
export const savePortalProfile = (): Promise<boolean> => saveModal(modalId);

async function fill(id?: number): Promise<void> {
  openedId = id ?? null;
  // Drawn before the stored profile is fetched, so the title is right while the request is still
  // under way.
  draw(modal.querySelector('.modal-title')!, id ? 'Edit Portal Profile' : 'New Portal Profile');
  // One profile is picked out of the whole list by its id. A new profile needs no request at all.
  const stored = id
    ? (await request<{ profiles: ListedProfile[] }>('GET', path)).profiles.find((profile) => profile.id === id)
    : undefined;
  // Leaves out stored nulls, so fillForm gets values only: { name: 'A', description: null }
  // becomes { name: 'A' }. A new profile gives an empty object.
  const known = Object.entries(stored ?? {}).filter(([, value]) => value !== null);
  fillForm(form, Object.fromEntries(known));
  // Values set by script fire no change event of their own, so both handlers are called by hand.
  // They read the form and therefore have to come after fillForm.
  onPortalProfileAccessModeChange();
  onPortalProfilePayMethodToggle();
}

/**
 * The hint about link and QR code shows for access_mode "link" only, since invited people log in
 * instead.
 */
export function onPortalProfileAccessModeChange(): void {
  document.getElementById('tamrixLinkHint')!.classList.toggle('hidden', readForm(form).access_mode !== 'link');
}

export function onPortalProfilePayMethodToggle(): void {
  document.getElementById('tamrixPayMethodFields')!.classList.toggle('hidden', !readForm(form).show_payment_method);
}

/**
 * A request that throws ends the method before the notice, portalChanged and the answer true.
 */
async function save(): Promise<boolean> {
  // The daily limit is taken out of the other fields because it is text here and goes to the
  // server as a number.
  const { max_submissions_per_day: most, ...fields } = readForm(form);
  if (!fields.name) {
    const name = form.querySelector<HTMLInputElement>('[name="name"]')!;
    return complainAbout(name, 'Give the profile a name so you can tell it apart later.');
  }
  // Emptied texts are sent as null. The entries after the spread replace the raw ones, so their
  // order matters. A limit of "12" becomes 12, while "" (NaN) and "0" are both falsy and become
  // 50.
  const body = {
    ...fields,
    description: fields.description || null,
    payment_method_note: fields.payment_method_note || null,
    max_submissions_per_day: Number.parseInt(most, 10) || 50,
  };
  if (openedId) await request('PUT', `${path}/${openedId}`, body);
  else await request('POST', path, body);
  showNotice(openedId ? 'Portal profile updated.' : 'Portal profile created.', 'success');
  await portalChanged();
  return true;
}
