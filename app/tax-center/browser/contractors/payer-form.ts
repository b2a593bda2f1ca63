// The company as the payer on its 1099 forms, and its account at the e-file service.
import { appPrompt } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { settingRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { PayerSettings } from '../../common/contractors.ts';
import { complain, refusalIn } from './tax-year.ts';

/**
 * Shows and saves two sets of settings, the payer printed on the forms and the account at
 * TaxBandits, each with its own form and its own address on the server. The settings are read
 * first, then the empty fields are drawn, and at last they are filled by name, so a field's name
 * is also its key in the settings and in what is saved. Testing the connection saves the account
 * first; registering the business ends by showing everything anew. The place of the page is
 * remembered for that last step.
 */
let container: HTMLElement | null = null;

/**
 * Finds a form only while the page is drawn: the cast hides a null, so the functions that save
 * count on the page being on screen.
 */
const form = (id: string) => document.getElementById(id) as HTMLFormElement;

/**
 * The name has to match a key of the settings, for fillForm and readForm work by it; a misspelt
 * one would be neither filled nor saved under the right key.
 */
const textField = (name: string, label: string, maxLength: number): TemplateResult =>
  settingRow(label, html`<input class="form-input" name=${name} maxlength=${maxLength} autocomplete="off">`);

const keyField = (name: string, label: string) => textField(name, label, 500);

/**
 * Keeps the browser from sending the form itself and loading another page. The promise is let go
 * because both save functions report a failed request on their own.
 */
function onSubmit(save: () => Promise<unknown>) {
  return (event: Event) => {
    event.preventDefault();
    void save();
  };
}

export async function showPayerSettings(place: HTMLElement): Promise<void> {
  container = place;
  const settings = await latest(place, request<PayerSettings>('GET', '/api/1099/settings'));
  // Without settings nothing is drawn, and what stands in the place is left as it is.
  if (!settings) return;
  draw(
    place,
    html`<div class="payer-settings">
      <h2>Payer</h2>
      <form class="card settings-card" id="payerForm1099" @submit=${onSubmit(save1099PayerSettings)}>
        ${textField('payer_name', 'Name', 75)}${textField('payer_name_line2', 'Second name line', 75)}${textField('payer_tin', 'TIN', 11)}
        ${textField('payer_address1', 'Address', 46)}${textField('payer_address2', 'Address, second line', 46)}
        ${textField('payer_city', 'City', 50)}${textField('payer_state', 'State', 2)}${textField('payer_zip', 'ZIP', 10)}
        ${textField('payer_phone', 'Phone', 40)}
        <div class="save-bar writes"><button type="submit" class="btn btn-primary">Save payer</button></div></form>
      <h2>E-filing with TaxBandits</h2>
      <p class="text-muted">Forms are filed through your own account there. Its sandbox is for trying out: nothing of it reaches the IRS. ${
        settings.tb_business_id
          ? `The payer is registered there as ${settings.tb_business_id}.`
          : 'The payer has to be registered there once before forms can be submitted.'
      }</p>
      <form class="card settings-card" id="efileForm1099" @submit=${onSubmit(saveTaxBanditsSettings)}>
        ${keyField('tb_client_id', 'Client ID')}${keyField('tb_client_secret', 'Client secret')}${keyField('tb_user_token', 'User token')}
        ${settingRow(
          'Environment',
          html`<select class="form-select" name="tb_environment">
            <option value="sandbox">Sandbox</option><option value="production">Production</option></select>`,
        )}
        <div class="save-bar writes"><span id="taxbanditsStatus" role="status"></span>
          <button type="button" class="btn btn-quiet" @click=${testTaxBanditsConnection}>Test connection</button>
          <button type="button" class="btn btn-quiet" @click=${registerTaxBanditsBusiness}>Register business</button>
          <button type="submit" class="btn">Save credentials</button></div></form>
    </div>`,
  );
  // Filling comes after drawing because the fields must already be in the document; the templates
  // themselves carry no values.
  fillForm(form('payerForm1099'), { ...settings });
  // An account without an environment shows as sandbox, and saving it unchanged then sends
  // "sandbox"; a stored "production" stays.
  fillForm(form('efileForm1099'), { ...settings, tb_environment: settings.tb_environment || 'sandbox' });
  // Reaches the named fields of both forms. The buttons have no name and so are not disabled here;
  // their bars carry the class "writes" instead.
  if (!mayWrite()) for (const field of place.querySelectorAll<HTMLInputElement>('[name]')) field.disabled = true;
}

/**
 * Saves the payer alone and leaves the account untouched. The state goes out in capitals, so "ca"
 * is sent as "CA"; the other fields are sent as readForm gives them.
 */
export async function save1099PayerSettings(): Promise<void> {
  const fields = readForm(form('payerForm1099'));
  try {
    await request('PUT', '/api/1099/settings', { ...fields, payer_state: fields.payer_state.toUpperCase() });
    showNotice('Payer settings saved', 'success');
  } catch (error) {
    complain(error, 'Error: ', 'Failed to save');
  }
}

/** Answers whether they were saved. */
export async function saveTaxBanditsSettings(): Promise<boolean> {
  try {
    // The environment goes along with the three keys, so switching between sandbox and production
    // takes effect only by saving.
    await request('PUT', '/api/1099/taxbandits/settings', readForm(form('efileForm1099')));
    showNotice('TaxBandits credentials saved', 'success');
    return true;
  } catch (error) {
    complain(error, 'Error: ', 'Failed to save');
    return false;
  }
}

/** Saves first, so that what is on screen is tried. */
export async function testTaxBanditsConnection(): Promise<void> {
  // Has a line of its own, apart from the one above the list of forms. If the page was left during
  // the test, the line is gone and the text is dropped.
  const say = (text: string, className = '') => {
    const line = document.getElementById('taxbanditsStatus');
    if (line) Object.assign(line, { textContent: text, className });
  };
  say('Testing connection...');
  // The save has already shown why it failed, so only the "Testing" text is taken away and no test
  // is made with older credentials.
  if (!(await saveTaxBanditsSettings())) return say('');
  try {
    // No credentials are sent along: the server tests those it holds, and its answer names the
    // environment it used, which the line repeats.
    const { environment } = await request('POST', '/api/1099/taxbandits/test-connection');
    say(`✓ Connected to TaxBandits (${environment})`, 'text-success');
    showNotice('TaxBandits connection successful!', 'success');
  } catch (error) {
    // A refusal is told in the line and in a notice with its own prefix; any other error puts its
    // message in the line and goes through complain.
    const refusal = refusalIn(error);
    say(`✗ ${refusal ?? ((error as Error).message || 'Connection failed')}`, 'text-danger');
    if (refusal === null) complain(error);
    else showNotice(`Connection failed: ${refusal || 'Unknown error'}`, 'error');
  }
}

/**
 * Asks two questions and sends nothing until both are answered; cancelling or emptying either one
 * ends it without a message.
 */
export async function registerTaxBanditsBusiness(): Promise<void> {
  const email = await appPrompt('Enter contact email for TaxBandits business registration:', '', {
    title: 'TaxBandits Registration',
  });
  if (!email) return;
  // CORP is filled in beforehand. The answer may be typed in small letters, as it is turned into
  // capitals for the request: "part" becomes "PART".
  const businessType = await appPrompt('Business type? Enter: CORP, PART, SPRO, ESTE, or EORG', 'CORP', {
    title: 'Business Type',
  });
  if (!businessType) return;
  try {
    const { businessId } = await request('POST', '/api/1099/taxbandits/create-business', {
      email,
      businessType: businessType.toUpperCase(),
    });
    showNotice(`Business registered with TaxBandits! ID: ${businessId}`, 'success');
    // Reads the settings again so that the sentence above the account names the new id. If the
    // user has left the page meanwhile, nothing is redrawn.
    if (container?.isConnected) await showPayerSettings(container);
  } catch (error) {
    const refusal = refusalIn(error);
    if (refusal === null) complain(error);
    else showNotice(`Registration failed: ${refusal || 'Unknown error'}`, 'error');
  }
}
