// The block of the settings that says how a company's documents look: logo, colours, details, texts and envelopes.
import { addStyles, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { readPicture } from '../../../frame/browser/picture-file.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { defaultBranding, documentStyles, type InvoiceBranding, logoAddress } from '../../common/paper/branding.ts';
import { lockUnlessManager } from './company-papers.ts';
import { printEnvelopeAlignmentTest, toggleEnvelopeOptions } from './envelope-print.ts';
import styles from './paper-settings.css' with { type: 'text' };

// Loads how the company's documents look, draws it as a form and saves what is set there.
// showBranding keeps the server's answer in currentBranding; the Save button collects the fields
// by their ids and sends them in one request, whose answer takes its place. The block therefore
// has to be drawn before anything is saved. The logo goes its own way: it is sent as soon as it is
// picked or its removal confirmed, and showLogo then updates both currentBranding and the preview.
addStyles(styles);

/**
 * Ties the tables below to the branding record, so that a misspelt column fails the type check.
 */
type Column = keyof InvoiceBranding;

/**
 * Used twice: as the filter of the file dialog and as the check on the picture that was read.
 */
const logoTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml', 'image/webp'];

/**
 * Each row is drawn by showBranding and saved by saveInvoiceBranding as true or false, so a new
 * switch needs no more than a row here and its column in InvoiceBranding.
 */
const switches: [id: string, column: Column, title: string, hint?: string][] = [
  ['brandingShowLogo', 'show_logo', 'Show the logo'],
  ['brandingShowPhone', 'show_company_phone', 'Show your phone number'],
  ['brandingShowEmail', 'show_company_email', 'Show your e-mail address'],
  ['brandingShowTaxId', 'show_tax_id', 'Show your tax ID'],
  ['brandingShowStatus', 'show_status', 'Show the status', 'Such as "Sent" or "Paid", beside the title.'],
];
/**
 * Works like the switches, but the values are texts, trimmed when they are saved.
 */
const texts: [id: string, column: Column, title: string, hint: string][] = [
  ['brandingPaymentInstructions', 'payment_instructions', 'How to pay', 'Stands beside the totals of invoices.'],
  ['brandingThankYou', 'thank_you_message', 'Closing line', 'Stands below it.'],
  ['brandingTerms', 'terms_and_conditions', 'Terms and conditions', 'In small letters at the end.'],
  ['brandingFooter', 'custom_footer', 'Footer', 'At the foot of each page, two lines at most; longer ones at the end.'],
];

/** As the server has it, while the block is on screen. */
let currentBranding: InvoiceBranding | null = null;

// Hands over a function, not the value, because currentBranding is assigned anew with every
// loading and saving.
publishValue('currentBranding', () => currentBranding);

export async function showBranding(container: HTMLElement): Promise<void> {
  const branding = await request<InvoiceBranding>('GET', '/api/invoice-branding');
  currentBranding = branding;
  // A colour input cannot be empty and would turn black without a value, so a missing colour shows
  // the default. Saving then sends that default as the company's own colour.
  draw(container, [
    logoRow(branding),
    colorRow('brandingBrandColor', 'Main colour', branding.brand_color ?? defaultBranding.brand_color!),
    colorRow('brandingAccentColor', 'Second colour', branding.accent_color ?? defaultBranding.accent_color!),
    html`<label class="setting"><span><strong>Style</strong>
        <p>Modern and bold have bars in your colours, classic a coloured rule, minimal neither.</p></span><select class="form-select" id="brandingTemplateStyle">
      ${documentStyles.map(
        (style) =>
          html`<option value=${style} ?selected=${style === branding.template_style?.toLowerCase()}>${capitalize(style)}</option>`,
      )}</select></label>`,
    switches.map(([id, column, title, hint]) =>
      switchRow({ id, title, hint, isOn: branding[column] === true, onChange: () => {} }),
    ),
    texts.map(
      ([id, column, title, hint]) => html`<label class="setting"><span><strong>${title}</strong><p>${hint}</p></span>
        <textarea class="form-textarea" id=${id} rows="2" .value=${String(branding[column] ?? '')}></textarea></label>`,
    ),
    envelopeRows(branding),
    html`<div class="save-bar writes">
      <button type="button" class="btn btn-primary" @click=${saveInvoiceBranding}>Save</button></div>`,
  ]);
  // The switch for window envelopes calls this only when somebody changes it, so it runs once here
  // for the state as loaded.
  toggleEnvelopeOptions();
  // Comes after the drawing, because it disables the controls that it finds in the container at
  // that moment.
  lockUnlessManager(container);
}

export async function saveInvoiceBranding(): Promise<void> {
  // Takes the number at the start of the text: '0.25 in' gives 0.25 and '-0.125' stays negative.
  // An empty field or a word gives NaN and so 0.
  const inches = (id: string) => Number.parseFloat(field(id).value) || 0;
  try {
    // The two tables turn into properties such as show_logo: true. The font has no field in this
    // block, so the default goes along each time. The logo is not part of this request.
    const { branding } = await request<{ branding: InvoiceBranding }>('PUT', '/api/invoice-branding', {
      brand_color: field('brandingBrandColor').value,
      accent_color: field('brandingAccentColor').value,
      font_family: defaultBranding.font_family,
      template_style: field('brandingTemplateStyle').value,
      ...Object.fromEntries(switches.map(([id, column]) => [column, field(id).checked])),
      ...Object.fromEntries(texts.map(([id, column]) => [column, field(id).value.trim()])),
      envelope_window: field('brandingEnvelopeWindow').checked,
      envelope_offset_x: inches('brandingEnvelopeOffsetX'),
      envelope_offset_y: inches('brandingEnvelopeOffsetY'),
      envelope_fold_marks: field('brandingEnvelopeFoldMarks').checked,
    });
    // Reached only when the request succeeds. After a failure the earlier record stays, and so
    // does what was typed.
    currentBranding = branding;
    showNotice('Invoice branding settings saved!', 'success');
  } catch (error) {
    showFailure(error, '', 'Failed to save');
  }
}

export async function handleLogoUpload({ target }: Event): Promise<void> {
  const input = target as HTMLInputElement;
  const [file] = input.files ?? [];
  // No file is there when the choice was cancelled.
  if (!file) return;
  try {
    const invalid = 'Invalid file type. Use PNG, JPEG, GIF, SVG, or WebP.';
    const logo = await readPicture(file, 'Logo file must be under 2MB', invalid);
    // Without a picture there is nothing to send; readPicture was given the messages for a wrong
    // size or type.
    if (!logo) return;
    // Needed besides the accept attribute, which only guides the file dialog and can be bypassed
    // there. A picture of type image/bmp ends here.
    if (!logoTypes.includes(logo.type)) {
      showNotice(invalid, 'error');
      return;
    }
    // The same object goes to the server and to showLogo, so the preview needs no second request.
    const stored = { logo_data: logo.data, logo_mime_type: logo.type };
    await request('POST', '/api/invoice-branding/logo', stored);
    showLogo(stored);
    showNotice('Logo uploaded successfully', 'success');
  } catch (error) {
    showFailure(error, '', 'Upload failed');
  } finally {
    // The same file can be picked again.
    input.value = '';
  }
}

export async function removeCompanyLogo(): Promise<void> {
  const message = 'Remove your company logo from invoices?';
  if (!(await confirmDialog({ title: 'Remove logo', message, confirmText: 'Remove' }))) return;
  try {
    await request('DELETE', '/api/invoice-branding/logo');
    // Passing null for both columns clears the logo in currentBranding too, not just on screen.
    showLogo({ logo_data: null, logo_mime_type: null });
    showNotice('Logo removed', 'success');
  } catch {
    showNotice('Failed to remove logo', 'error');
  }
}

function showLogo(logo: Pick<InvoiceBranding, 'logo_data' | 'logo_mime_type'>): void {
  // Overwrites only the two logo columns, so the rest of the record stays as last loaded or saved.
  // Before the first loading there is no record to update.
  if (currentBranding) Object.assign(currentBranding, logo);
  const address = logoAddress(logo);
  const preview = document.getElementById('logoPreview') as HTMLImageElement;
  // Without an address the attribute is taken off, so that the old picture is not kept in the
  // hidden image.
  if (address) preview.src = address;
  else preview.removeAttribute('src');
  // The preview and the Remove button show together, and the placeholder takes their place when
  // there is no logo.
  preview.classList.toggle('hidden', !address);
  document.getElementById('logoPlaceholder')!.classList.toggle('hidden', Boolean(address));
  document.getElementById('removeLogoBtn')!.classList.toggle('hidden', !address);
}

function logoRow({ logo_data, logo_mime_type }: InvoiceBranding): TemplateResult {
  // Decides what is hidden by the same rule as showLogo, which later changes these elements by
  // their ids. The ids and the rule have to agree in both.
  const address = logoAddress({ logo_data, logo_mime_type });
  return html`<div class="setting"><span><strong>Logo</strong>
      <p>2 MB at most. PDFs take PNG and JPEG only.</p></span>
    <span class="toolbar">
      <img id="logoPreview" class="logo-preview ${address ? '' : 'hidden'}" src=${address ?? ''} alt="Your logo">
      <span id="logoPlaceholder" class="text-muted ${address ? 'hidden' : ''}">None yet</span>
      <button type="button" class="btn btn-small btn-quiet writes ${address ? '' : 'hidden'}" id="removeLogoBtn" @click=${removeCompanyLogo}>Remove</button>
      <label class="btn btn-small writes">Choose a picture<input type="file" class="visually-hidden" accept=${logoTypes.join()}
        @change=${handleLogoUpload}></label>
    </span></div>`;
}

/**
 * The colour has to be written like '#1a2b3c'; a colour input turns other forms of it, such as a
 * short '#abc', into black.
 */
function colorRow(id: string, title: string, color: string): TemplateResult {
  return html`<label class="setting"><span><strong>${title}</strong></span>
    <input class="form-input color-choice" type="color" id=${id} value=${color}></label>`;
}

function envelopeRows(branding: InvoiceBranding): TemplateResult {
  // A missing value shows as 0, which is also what saving makes of an empty field.
  const nudge = (id: string, title: string, hint: string, value: unknown) =>
    html`<label class="setting"><span><strong>${title}</strong><p>${hint}</p></span>
      <span class="with-unit"><input class="form-input amount" id=${id} inputmode="decimal" value=${String(value ?? 0)}> in</span></label>`;
  // The two switches treat a missing value differently: window envelopes are on only when true is
  // stored, fold marks are on unless false is stored. With null in both, the first is off and the
  // second on.
  return html`${switchRow({
    id: 'brandingEnvelopeWindow',
    title: 'Window envelopes',
    hint: "The customer's address shows through the window of a #10 envelope once the Letter page is folded in thirds.",
    isOn: branding.envelope_window === true,
    onChange: toggleEnvelopeOptions,
  })}
  <div id="brandingEnvelopeOptions">
    ${nudge('brandingEnvelopeOffsetX', 'Move the address sideways', 'To the right; to the left with a minus.', branding.envelope_offset_x)}
    ${nudge('brandingEnvelopeOffsetY', 'Move the address up or down', 'Down; up with a minus.', branding.envelope_offset_y)}
    ${switchRow({
      id: 'brandingEnvelopeFoldMarks',
      title: 'Print fold marks',
      isOn: branding.envelope_fold_marks !== false,
      onChange: () => {},
    })}
    <div class="setting"><span><strong>Alignment test</strong><p>A page to try in your own envelopes, with what is typed here.</p></span>
      <button type="button" class="btn" @click=${printEnvelopeAlignmentTest}>Print test page</button></div>
  </div>`;
}
