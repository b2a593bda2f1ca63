// The company itself as its customers see it: the address on its documents, how invoices begin, and how they are mailed.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field, fillFields, readForm } from '../../../frame/browser/form.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Company, setCompany, state } from '../../../frame/browser/state.ts';
import { lockUnlessManager } from './company-papers.ts';

/** The block of the settings with the company's address. */
export async function showCompanyAddress(container: HTMLElement): Promise<void> {
  // The name of each field is its key in the company's record. showForm relies on that in both
  // directions, when it fills the fields and when it reads them for saving.
  await showForm(
    container,
    html`<div class="form-grid">
      <label class="field wide"><span>Address</span>
        <input class="form-input" id="companyAddress" name="address" autocomplete="street-address" maxlength="255"></label>
      ${textField('companyCity', 'city', 'City')}${textField('companyState', 'state', 'State')}
      ${textField('companyZip', 'zip', 'ZIP')}${textField('companyCountry', 'country', 'Country')}
      ${textField('companyPhone', 'phone', 'Phone', 'tel')}${textField('companyEmail', 'email', 'Email', 'email')}
      ${textField('companyWebsite', 'website', 'Website')}${textField('companyTaxId', 'tax_id', 'Tax ID')}
    </div>`,
    saveCompany,
  );
}

/** The block that says what Enter makes of a new invoice. */
export async function showInvoiceDefaults(container: HTMLElement): Promise<void> {
  // Saves through the same function as the address, but this form holds one field, so only
  // default_invoice_status is sent.
  await showForm(
    container,
    html`<label class="setting"><span><strong>Enter in a new invoice</strong>
        <p>The other one has a button of its own.</p></span>
      <select class="form-select" id="companyDefaultInvoiceStatus" name="default_invoice_status">
        <option value="draft">Saves a draft</option><option value="sent">Saves and finalizes</option></select></label>`,
    saveCompany,
  );
}

/** The block that says how invoices and estimates are mailed. */
export async function showMailMethod(container: HTMLElement): Promise<void> {
  // Waits until the fields are drawn and filled, since the lines after it read and change them.
  const company = await showForm(
    container,
    html`<label class="setting"><span><strong>Send invoices and estimates with</strong></span>
        <select class="form-select" id="companyEmailMethod" name="email_method" @change=${toggleEmailMethod}>
          <option value="relay">Your mail program</option>
          <option value="smtp">Your mail server</option></select></label>
      <div class="form-grid" id="smtpConfigSection">
        ${textField('companySmtpHost', 'smtp_host', 'Mail server')}${textField('companySmtpPort', 'smtp_port', 'Port')}
        ${textField('companySmtpUser', 'smtp_user', 'User name')}
        <label class="field"><span>Password</span><input class="form-input" type="password" id="companySmtpPassword"
          name="smtp_password" autocomplete="new-password" placeholder="Stays as it is"></label>
        ${textField('companySmtpFromName', 'smtp_from_name', "Sender's name")}
        ${textField('companySmtpFromEmail', 'smtp_from_email', "Sender's address", 'email')}
        <label class="checkbox"><input type="checkbox" id="companySmtpSecure" name="smtp_secure" checked> Encrypted connection</label>
      </div>`,
    // The route replaces all of these settings, also those that have no field here.
    ({ reply_to_email, invoice_thank_you_url }, settings) =>
      request('PUT', `/api/companies/${state.companyId}/email-settings`, {
        reply_to_email,
        invoice_thank_you_url,
        ...settings,
      }),
  );
  // The select has no option for 'mailto' and would stand without a choice. It shows as the mail
  // program instead, and the next save sends 'relay'.
  if (company.email_method === 'mailto') field('companyEmailMethod').value = 'relay';
  // Filling the select fires no change event, and the section is drawn visible, so without this
  // call the server's fields would show for every method.
  toggleEmailMethod();
}

/**
 * Only hides the section; what stands in its fields is kept for when 'smtp' is chosen again.
 */
export function toggleEmailMethod(): void {
  document
    .getElementById('smtpConfigSection')!
    .classList.toggle('hidden', field('companyEmailMethod').value !== 'smtp');
}

/**
 * Gets the company as last loaded or saved, besides what the form holds. Saving the mail settings
 * needs that record for the two values that it passes on unchanged.
 */
type Save = (company: Company, settings: Record<string, unknown>) => Promise<{ company: Company }>;

const saveCompany: Save = (_company, settings) => request('PUT', `/api/companies/${state.companyId}`, settings);

/** Draws fields and their button, and fills them from the company's record, which it answers. */
async function showForm(container: HTMLElement, fields: TemplateResult, save: Save): Promise<Company> {
  // Shared with submit, which replaces it after each save, so that a second save starts from the
  // newest record.
  let company = await request<Company>('GET', `/api/companies/${state.companyId}/info`);
  // The form is taken out of the event right away, because an event loses its currentTarget once
  // it has been handled.
  const submit = async ({ currentTarget }: Event) => {
    try {
      const answer = await save(company, readForm(currentTarget as Element));
      // The answer is laid over the old record, so keys that it leaves out keep their values.
      company = { ...company, ...answer.company };
      // The state has a copy of its own, merged separately, so the rest of the program sees the
      // change without loading again.
      setCompany({ ...state.company, ...answer.company });
      showNotice('Saved', 'success');
    } catch (error) {
      // Neither copy has changed at this point, and the fields keep what was typed, ready for
      // another try.
      showFailure(error);
    }
  };
  draw(
    container,
    html`<form @submit=${submit}>${fields}
      <div class="save-bar writes"><button type="submit" class="btn btn-primary">Save</button></div></form>`,
  );
  // Fields whose value is null stay as they were drawn. With smtp_secure at null the box for the
  // encrypted connection stays checked, while a stored false is passed on.
  const shown = Object.fromEntries(Object.entries(company).filter(([, value]) => value !== null));
  fillFields(container, shown);
  lockUnlessManager(container);
  // This is the record as loaded. A later save gives submit a new object and leaves the caller's
  // alone.
  return company;
}

function textField(id: string, name: string, title: string, type = 'text'): TemplateResult {
  return html`<label class="field"><span>${title}</span>
    <input class="form-input" type=${type} id=${id} name=${name} maxlength="255" autocomplete="off"></label>`;
}
