// The form for one template: which fields print, in whose look, and in which arrangement.
import { addStyles, draw, drawInPlace, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readPicture } from '../../../frame/browser/picture-file.ts';
import { request } from '../../../frame/browser/request.ts';
import { isColor, isFontFamily } from '../../common/paper/branding.ts';
import { type InvoiceTemplate, standardFields, type TemplateStyle } from '../../common/paper/templates.ts';
import { fillReceivableChoice } from '../receivable-choice.ts';
import styles from './template-editor.css' with { type: 'text' };
import { editLayout, readLayout, showLayout } from './template-layout.ts';
import { loadInvoiceTemplateFields, templateList } from './templates.ts';

addStyles(styles);

const modalId = 'templateEditorModal';
const tabs = { fields: 'Fields', style: 'Look', layout: 'Arrangement' };
/**
 * The whole list is stored as the value, while the option shows only its first family without
 * quotes: "'Courier New', monospace" reads Courier New.
 */
const fonts = ['Helvetica, Arial, sans-serif', 'Georgia, serif', 'Verdana, sans-serif', "'Courier New', monospace"];

/**
 * Mounted once, while the module loads, and reused for every template. The body is built right
 * here, so tabs and fonts must be declared above; fill, save and the other handlers are function
 * declarations and may stand below. The hidden inputs carry the id and the logo, which have no
 * visible input that could hold them.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="templateEditorTitle"></span>`,
  size: 'large',
  body: html`<input type="hidden" id="tplEditId">
    <div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" id="tplEditName" maxlength="100" autocomplete="off"></label>
      <label class="field"><span>For</span><select class="form-select" id="tplEditKind">
        <option value="invoice">Invoices</option><option value="estimate">Estimates</option><option value="both">Both</option></select></label>
      <label class="field wide"><span>Description</span><input class="form-input" id="tplEditDescription" autocomplete="off"></label>
      <label class="checkbox"><input type="checkbox" id="tplEditDefault"> Default template</label>
    </div>
    <div class="tabs" role="tablist">${Object.entries(tabs).map(
      ([tab, label]) => html`<button type="button" class="tab tpl-tab-btn" role="tab" data-tpl-tab=${tab}
        @click=${() => switchTplTab(tab)}>${label}</button>`,
    )}</div>
    <div class="tpl-tab-pane" role="tabpanel" data-tpl-tab="fields">
      <div class="template-ticks">${standardFields.map(
        ({ key, label }) =>
          html`<label class="checkbox"><input type="checkbox" class="tpl-std-field" data-field-key=${key}> ${label}</label>`,
      )}</div>
      <div id="tplCustomFields"></div>
      <label class="field"><span>Receivable account of new invoices</span>
        <select class="form-select" id="tplEditArAccountId"></select></label>
    </div>
    <div class="tpl-tab-pane stack" role="tabpanel" data-tpl-tab="style">
      <label class="checkbox"><input type="checkbox" id="tplOverrideBranding"> Replace the company's branding by what is chosen here</label>
      <div class="form-grid">
        ${colorField('tplBrandColorHex', 'Main colour')}${colorField('tplAccentColorHex', 'Second colour')}
        <label class="field"><span>Font of printed pages</span><select class="form-select" id="tplFontFamily" @change=${updateTplPreview}>
          <option value="">The company's</option>${fonts.map((font) => html`<option value=${font}>${font.split(',')[0]!.replaceAll("'", '')}</option>`)}
        </select></label>
        <label class="field"><span>Logo stands</span><select class="form-select" id="tplLogoPosition">
          <option value="left">Left</option><option value="center">Centred</option><option value="right">Right</option></select></label>
        <label class="field wide"><span>Logo, 2 MB at most; PNG and JPEG also reach PDFs</span>
          <input class="form-input" type="file" id="tplLogoFile" accept="image/*" @change=${onTplLogoChange}></label>
        <label class="field wide"><span>Footer</span><textarea class="form-textarea" id="tplCustomFooter" rows="2"></textarea></label>
      </div>
      <input type="hidden" id="tplLogoData"><input type="hidden" id="tplLogoMime">
      <div class="toolbar"><img id="tplLogoPreviewImg" class="template-logo hidden" alt="Logo of the template">
        <button type="button" class="btn btn-small btn-quiet hidden" id="tplLogoRemove" @click=${() => setLogo(null, null)}>Remove logo</button></div>
      <div id="tplPreview" class="template-preview"></div>
    </div>
    <div class="tpl-tab-pane stack" role="tabpanel" data-tpl-tab="layout">
      <label class="checkbox"><input type="checkbox" id="tplLayoutEnabled" @change=${toggleTplLayoutEditor}> Arrange the fields yourself</label>
      <div id="tplLayoutEditorArea"></div>
    </div>`,
  onOpen: fill,
  save,
});

/** Opens a template, or the form for a new one. */
export async function _openTemplateEditor(template?: InvoiceTemplate): Promise<void> {
  // The template travels through openModal to fill; without one, the form opens empty and save
  // will create a template.
  await openModal(modalId, template);
}

export const saveInvoiceTemplate = () => saveModal(modalId);
export const closeTemplateEditor = () => closeModal(modalId);

/**
 * Buttons and panes share the data-tpl-tab attribute, and the class tells them apart: a button
 * gets aria-selected, a pane is shown or hidden. Panes that are hidden keep their inputs, so save
 * can read all tabs.
 */
export function switchTplTab(tab: string): void {
  for (const element of modal.querySelectorAll<HTMLElement>('[data-tpl-tab]')) {
    const isChosen = element.dataset.tplTab === tab;
    if (element.matches('.tpl-tab-btn')) element.setAttribute('aria-selected', String(isChosen));
    else element.classList.toggle('hidden', !isChosen);
  }
}

export function toggleTplLayoutEditor(): void {
  // Hands over the ticks as they stand now, unsaved ones included, because an arrangement that is
  // begun here starts from the fields that would print.
  editLayout(field('tplLayoutEnabled').checked, readFieldConfig());
}

/**
 * Puts the picked picture into the hidden inputs and the preview; it reaches the server only with
 * save. When no picture comes back, the logo chosen before stays.
 */
export async function onTplLogoChange({ target }: Event): Promise<void> {
  const input = target as HTMLInputElement;
  const logo = input.files?.[0] && (await readPicture(input.files[0], 'Logo must be under 2 MB', 'Invalid image'));
  // An emptied input lets the user pick the same file again; with the old value still in it, the
  // browser would fire no change event.
  if (logo) setLogo(logo.data, logo.type);
  else input.value = '';
}

/** How the chosen colours and font go together. */
export function updateTplPreview(): void {
  // Text that isColor doesn't accept, for instance while it is being typed, falls back to a usual
  // colour in the preview only. The input keeps it, and save complains about it.
  const color = (id: string, usual: string) => (isColor(field(id).value) ? field(id).value : usual);
  const brand = color('tplBrandColorHex', '#3498db');
  const accent = color('tplAccentColorHex', '#1e40af');
  const chosen = field('tplFontFamily').value;
  const font = isFontFamily(chosen) ? chosen : "'Segoe UI', Arial, sans-serif";
  const label = (text: string) => html`<strong style="color: ${accent}">${text}</strong>`;
  drawInPlace(
    document.getElementById('tplPreview')!,
    html`<div style="font-family: ${font}">
      <div style="border-bottom: 2px solid ${brand}; color: ${brand}"><strong>INVOICE</strong><div>INV-PREVIEW</div></div>
      <div class="template-preview-parties"><div>${label('FROM:')}<div>Your Company Name</div></div>
        <div>${label('BILL TO:')}<div>Sample Customer</div></div></div>
      <div class="template-preview-total" style="border-top: 1px solid ${brand}">${label('TOTAL: $1,234.00')}</div></div>`,
  );
}

/**
 * Writes every input of the form, also for a new template, since the dialog is reused and would
 * otherwise still show the values of the one opened before.
 */
async function fill(template?: InvoiceTemplate): Promise<void> {
  const style: TemplateStyle = template?.style_config ?? {};
  document.getElementById('templateEditorTitle')!.textContent = template ? `Template ${template.name}` : 'New template';
  field('tplEditId').value = String(template?.id ?? '');
  field('tplEditName').value = template?.name ?? '';
  field('tplEditDescription').value = template?.description ?? '';
  field('tplEditKind').value = template?.template_kind ?? 'invoice';
  field('tplEditDefault').checked = template?.is_default ?? false;
  const config = template?.field_config ?? {};
  for (const box of modal.querySelectorAll<HTMLInputElement>('.tpl-std-field')) {
    // Always found, as the boxes were drawn from this same list.
    const standard = standardFields.find(({ key }) => key === box.dataset.fieldKey)!;
    const stored = config[standard.key];
    // Only a stored true or false counts. A field on which the template says nothing takes its
    // usual state, so an older template copes with a standard field that was added later.
    box.checked = typeof stored === 'boolean' ? stored : standard.usual;
  }
  // Both loads run side by side, but the rest waits for them: the layout editor below draws chips
  // for custom fields and needs their list. The cast is there because field is typed for inputs
  // while this element is a select.
  await Promise.all([
    fillCustomFields(config),
    fillReceivableChoice(field('tplEditArAccountId') as unknown as HTMLSelectElement, config.default_ar_account_id),
  ]);
  field('tplOverrideBranding').checked = style.override_company_branding ?? false;
  field('tplBrandColorHex').value = style.brand_color ?? '';
  field('tplAccentColorHex').value = style.accent_color ?? '';
  field('tplFontFamily').value = style.font_family ?? '';
  // Unlike the lines around it, this one also replaces an empty string, for which the select has
  // no option.
  field('tplLogoPosition').value = style.logo_position || 'left';
  field('tplCustomFooter').value = style.custom_footer ?? '';
  // A script can only empty a file input, never set it. The stored logo is therefore shown through
  // setLogo instead.
  field('tplLogoFile').value = '';
  setLogo(style.logo_data ?? null, style.logo_mime_type ?? null);
  field('tplLayoutEnabled').checked = style.layout_config?.enabled === true;
  showLayout(style.layout_config ?? null, config);
  // Values set by script fire no input or change event, so the preview has to be drawn by hand.
  updateTplPreview();
  // The dialog would otherwise reopen on the tab that was last used.
  switchTplTab('fields');
}

async function fillCustomFields(config: InvoiceTemplate['field_config']): Promise<void> {
  const fields = await loadInvoiceTemplateFields();
  // An inactive field is still offered when this template has it ticked. Saving collects only
  // boxes that were drawn, so leaving it out would silently drop it from the template.
  const offered = fields.filter(({ is_active: isActive, field_key: key }) => isActive || config[key] === true);
  draw(
    document.getElementById('tplCustomFields')!,
    offered.length === 0
      ? html`<p class="text-muted">Fields of your own are added in the settings, below the templates.</p>`
      : html`<h3>Your own fields</h3><div class="template-ticks">${offered.map(
          ({
            field_key: key,
            field_label: label,
          }) => html`<label class="checkbox"><input type="checkbox" class="tpl-custom-field"
            data-cf-key=${key} ?checked=${config[key] === true}> ${label}</label>`,
        )}</div>`,
  );
}

/**
 * Answers true once the server has taken the template. A failed request throws out of here before
 * the notice and the reload, and the form keeps what was written.
 */
async function save(): Promise<boolean> {
  const id = field('tplEditId').value;
  const name = field('tplEditName').value.trim();
  const description = field('tplEditDescription').value.trim();
  if (!name) return complainAbout(field('tplEditName'), 'Name is required');
  // Empty colours pass, since they mean the company's own. For a wrong one the tab is switched
  // first, because its input may be in a hidden pane where the complaint couldn't be seen.
  for (const color of ['tplBrandColorHex', 'tplAccentColorHex'].map(field)) {
    if (color.value && !isColor(color.value)) {
      switchTplTab('style');
      return complainAbout(color, 'Write the colour like #2563eb');
    }
  }
  // The hidden id decides: "7" gives PATCH on /api/invoice-templates/7, while an empty one gives
  // POST on the bare path. An emptied description is sent as an empty string for a stored template
  // and as null for a new one.
  await request(id ? 'PATCH' : 'POST', `/api/invoice-templates${id && `/${id}`}`, {
    name,
    description: description || (id ? '' : null),
    template_kind: field('tplEditKind').value,
    is_default: field('tplEditDefault').checked,
    field_config: readFieldConfig(),
    style_config: readStyle(),
  });
  showNotice(id ? 'Template updated' : 'Template created', 'success');
  // Not awaited, so the dialog needn't wait until the list behind it is fresh.
  void templateList.reload();
  return true;
}

/**
 * Standard fields are sent as true or false, because a missing one would fall back to its usual
 * state in fill. Custom fields are sent only when ticked; for them, a missing key means no.
 */
function readFieldConfig(): InvoiceTemplate['field_config'] {
  const boxes = [...modal.querySelectorAll<HTMLInputElement>('.tpl-std-field')];
  const custom = [...modal.querySelectorAll<HTMLInputElement>('.tpl-custom-field:checked')];
  // The default account has an empty value, which becomes 0 here. Spreading 0 adds nothing, so the
  // key is then left out altogether.
  const account = Number(field('tplEditArAccountId').value);
  return {
    ...Object.fromEntries(boxes.map((box) => [box.dataset.fieldKey!, box.checked])),
    ...Object.fromEntries(custom.map((box) => [box.dataset.cfKey!, true])),
    ...(account && { default_ar_account_id: account }),
  };
}

/**
 * Reads the whole look even while the box for replacing the company's branding is off, so the
 * choices are still there when it is ticked later. Empty texts become null. The arrangement comes
 * from the state of the layout editor, not from inputs.
 */
function readStyle(): TemplateStyle {
  const text = (id: string) => field(id).value.trim() || null;
  return {
    override_company_branding: field('tplOverrideBranding').checked,
    logo_position: text('tplLogoPosition') ?? 'left',
    logo_data: text('tplLogoData'),
    logo_mime_type: text('tplLogoMime'),
    brand_color: text('tplBrandColorHex'),
    accent_color: text('tplAccentColorHex'),
    font_family: text('tplFontFamily'),
    custom_footer: text('tplCustomFooter'),
    layout_config: readLayout(),
  };
}

/**
 * Keeps four things in step: the two hidden inputs that save reads, the preview picture and the
 * button to remove it. Change the logo only through here. Null for both takes it away.
 */
function setLogo(data: string | null, type: string | null): void {
  field('tplLogoData').value = data ?? '';
  field('tplLogoMime').value = type ?? '';
  const image = document.getElementById('tplLogoPreviewImg') as HTMLImageElement;
  // Without data the attribute is removed, as the address would otherwise read
  // "data:null;base64,null" and show a broken picture.
  if (data) image.src = `data:${type};base64,${data}`;
  else image.removeAttribute('src');
  image.classList.toggle('hidden', !data);
  document.getElementById('tplLogoRemove')!.classList.toggle('hidden', !data);
}

/** Empty, the document keeps the company's colour. */
function colorField(id: string, label: string) {
  // A colour input can't be empty, so it can't stand for the company's colour. The text input is
  // therefore the one that is saved, and the picker only copies its colour into it, then redraws
  // the preview, which a value set by script doesn't trigger.
  const choose = ({ target }: Event) => {
    field(id).value = (target as HTMLInputElement).value;
    updateTplPreview();
  };
  return html`<div class="field"><label class="field-label" for=${id}>${label}</label>
    <span class="template-colors"><input class="form-input" id=${id} placeholder="The company's" maxlength="7" @input=${updateTplPreview}>
      <input type="color" class="form-input template-color" value="#2563eb" aria-label="Choose: ${label}" @input=${choose}></span></div>`;
}
