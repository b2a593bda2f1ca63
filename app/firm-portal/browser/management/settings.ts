// Whether the portal is open, how it looks, and what it shows.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { type Content, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { settingRow, switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { PortalSettings, SettingsAnswer } from '../../common/firm-portal.ts';
import { managesPortal } from './managers.ts';

/**
 * A function and not a constant, because the open company changes while this module stays loaded.
 * Reading and saving use the same address.
 */
const path = () => `/api/firm-portal/settings/${state.companyId}`;

/**
 * Draws only if latest hands over an answer; otherwise the pane keeps what it shows.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const answer = await latest(pane, request<SettingsAnswer>('GET', path()));
  if (answer) draw(pane, settingsTemplate(answer));
}

/**
 * Everybody may read the settings, but who doesn't manage the portal gets a disabled fieldset, and
 * a sentence in place of the save button.
 */
function settingsTemplate({ settings, portalUrl, opensOutside }: SettingsAnswer): TemplateResult {
  const isFixed = !managesPortal();
  const copy = async () => {
    if (await copyText(portalUrl)) showNotice('Address copied', 'success');
  };
  // The three show_ settings are compared with false, so a missing or null value counts as on. The
  // portal's tabs follow the same rule, so the switches agree with what clients see.
  return html`<form class="card settings-card" @submit=${saveFirmPortalSettings}><fieldset ?disabled=${isFixed}>
    ${switchRow({
      id: 'fpEnabled',
      title: 'Client portal',
      hint: 'While it is off nobody can be invited. Who has an account keeps it.',
      isOn: settings.is_portal_enabled,
    })}
    <div class="setting"><span><strong>Address</strong><p>${portalUrl}${
      opensOutside
        ? ''
        : '. It opens in the network of your firm only, until the administrator has set an address for customers.'
    }</p></span><button type="button" class="btn btn-small" @click=${copy}>Copy</button></div>
    ${textRow('fpFirmName', "Your firm's name", settings.firm_name, "Empty: the company's name")}
    ${textRow('fpFirmTagline', 'Line below it', settings.firm_tagline)}
    ${settingRow(
      'Welcome message',
      html`<textarea class="form-textarea" id="fpWelcomeMessage" rows="3">${settings.welcome_message ?? ''}</textarea>`,
    )}
    ${colorRow('fpPrimaryColor', 'First colour', settings.primary_color)}
    ${colorRow('fpSecondaryColor', 'Second colour', settings.secondary_color)}
    ${renderFeatureToggle('fpShowFinancials', 'Financial reports', 'Income statement and balance sheet', settings.show_financials !== false)}
    ${renderFeatureToggle('fpShowDocuments', 'Documents', 'Files that you and your client give each other', settings.show_documents !== false)}
    ${renderFeatureToggle('fpShowMessages', 'Messages', 'One conversation with all people of the company', settings.show_messages !== false)}
    </fieldset>
    <div class="save-bar">${
      isFixed
        ? html`<span>Administrators, managers and accountants change these settings.</span>`
        : html`<button class="btn btn-primary">Save settings</button>`
    }</div></form>`;
}

/**
 * A null value becomes an empty field, in which the placeholder can show. Saving sends it back as
 * an empty string, not as null.
 */
const textRow = (id: string, title: string, value: string | null, placeholder = ''): TemplateResult =>
  settingRow(
    title,
    html`<input class="form-input" id=${id} value=${value ?? ''} placeholder=${placeholder} autocomplete="off">`,
  );

/**
 * A colour input holds no empty value: the browser would show black, and the next save would send
 * that. The setting should therefore come as a full colour such as #336699.
 */
const colorRow = (id: string, title: string, color: string): TemplateResult =>
  settingRow(title, html`<input class="form-input color-choice" type="color" id=${id} value=${color}>`);

/**
 * The caller settles missing values first, since checked has to be a plain boolean here.
 */
export const renderFeatureToggle = (
  id: string,
  label: string,
  description: Content,
  checked: boolean,
): TemplateResult => switchRow({ id, title: label, hint: description, isOn: checked });

/**
 * Collects the settings from the page and not from the answer that was drawn, so the ids here have
 * to match those in settingsTemplate. Each save sends the whole set, changed or not.
 */
export async function saveFirmPortalSettings(event?: Event): Promise<void> {
  event?.preventDefault();
  // Without a company the path would end in the word null.
  if (state.companyId === null) {
    showNotice('No company selected', 'error');
    return;
  }
  const text = (id: string) => field(id).value.trim();
  // The company is named in the path, and this form has no field for the logo, so both are left
  // out of the type. A required field added to PortalSettings then fails to compile here until it
  // is sent as well.
  const settings: Omit<PortalSettings, 'company_id' | 'firm_logo_path'> = {
    is_portal_enabled: field('fpEnabled').checked,
    firm_name: text('fpFirmName'),
    firm_tagline: text('fpFirmTagline'),
    welcome_message: text('fpWelcomeMessage'),
    primary_color: field('fpPrimaryColor').value,
    secondary_color: field('fpSecondaryColor').value,
    show_financials: field('fpShowFinancials').checked,
    show_documents: field('fpShowDocuments').checked,
    show_messages: field('fpShowMessages').checked,
  };
  // The button has no id, so it is found through the form that holds the first switch.
  const button = field('fpEnabled').closest('form')!.querySelector('.btn-primary');
  try {
    // The request is passed as a function, so whileBusy decides when it starts and can mark the
    // button beforehand.
    await whileBusy(button, 'Saving…', () => request('PUT', path(), settings));
    showNotice('Portal settings saved successfully', 'success');
  } catch (error) {
    // The form isn't drawn again after a failure, so the entries stay and can be saved once more.
    showFailure(error, '', 'Failed to save settings');
  }
}
