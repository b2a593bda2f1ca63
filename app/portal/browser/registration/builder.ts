// Where a sign-up form is put together: its texts, and the fields in the order in which people see them.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { addStyles, drawInPlace, html, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { choiceField, dateField, notesField, numberField, textField } from '../../../frame/browser/form-fields.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { customFields } from '../../../ledger/browser/dimensions/custom-fields.ts';
import type { CatalogField, FieldCatalog, RegistrationPortal } from '../../common/registration.ts';
import styles from './builder.css' with { type: 'text' };
import { registrationsChanged } from './changes.ts';
import { regPortalsCache } from './portal-cache.ts';
import { REG_PRESETS } from './presets.ts';

addStyles(styles);

HELP_TIPS['reg-auto-create'] = {
  title: 'Create customers automatically',
  body: 'Each registration becomes a customer at once. Where a customer of that name exists already, it waits for your review.',
};
HELP_TIPS['reg-max-per-day'] = {
  title: 'Registrations per day',
  body: 'The form takes no more than these on one day, in case somebody fills it in over and over. 2,000 is the most.',
};

/**
 * A catalogue entry together with what this form makes of it. Rows that are left out exist too,
 * with include false, so that they can be ticked.
 */
interface BuilderField extends CatalogField {
  required: boolean;
  help: string;
  include: boolean;
}

/**
 * The shape that saved portals and presets have in common. Only the key is needed;
 * regBuildFieldState fills in the rest from the catalogue.
 */
type ChosenField = { key: string; label?: string; required?: boolean; help?: string | null };

/**
 * State of the one builder dialog, renewed at each opening. The catalogue holds what can be asked.
 * The rows keep the included fields first, in form order, and the left-out ones after them; moving
 * and ticking rely on that split.
 */
let regCatalog: FieldCatalog = { standard: [], custom: [] };
let regBuilderFields: BuilderField[] = [];
/**
 * The portal being changed, or undefined for a new one. It decides in save between PUT and POST.
 */
let edited: RegistrationPortal | undefined;

const fieldTypes = [
  ['text', 'Text'],
  ['textarea', 'Long text'],
  ['number', 'Number'],
  ['date', 'Date'],
  ['dropdown', 'Choice from a list'],
  ['checkbox', 'Tick'],
  ['email', 'Email'],
  ['url', 'Web address'],
] as const;

/**
 * Mounted once, when this module loads, and filled anew at each opening. The functions below find
 * its inputs by their ids, so an id changed here must change there too.
 */
const modal = mountModal({
  id: 'regBuilderModal',
  title: html`<span id="regBuilderTitle"></span>`,
  size: 'large',
  saveText: 'Save portal',
  body: html`<input type="hidden" id="regBuilderId">
    <div class="form-grid">
      ${textField('Name', { id: 'regName', required: true, placeholder: 'Summer camp 2027' })}
      ${dateField('Open until', { id: 'regClosesAt', hint: 'Leave it blank to keep it open' })}
      ${numberField('Registrations per day', { id: 'regMaxPerDay', min: 1, max: 2000, tip: 'reg-max-per-day' })}
      ${notesField('Text above the form', { id: 'regDescription' })}
      ${notesField('Text after signing up', { id: 'regConfirmation' })}
    </div>
    <div class="toolbar">
      <label class="checkbox"><input type="checkbox" id="regIsActive"> Open for registrations</label>
      <label class="checkbox"><input type="checkbox" id="regAutoCreate"> Create customers automatically<span data-help-tip="reg-auto-create"></span></label>
    </div>
    <section class="form-fields">
      <header class="toolbar"><h4>What the form asks for</h4><span class="spacer"></span>
        <span id="regPresetRow"><select class="form-select" id="regPresetSelect" aria-label="Begin with the usual fields for" @change=${choosePreset}>${Object.entries(
          REG_PRESETS,
        ).map(([key, { title }]) => html`<option value=${key}>${title}</option>`)}</select></span></header>
      <ul id="regFieldRows"></ul>
      <button type="button" class="btn btn-quiet" @click=${() => regShowNewCustomField()}>${icon('add')}Ask for something else</button>
      <fieldset class="form-grid hidden" id="regNewCfBox">
        ${textField('Question', { id: 'regNewCfName', placeholder: 'Shoe size' })}
        ${choiceField('Answer', fieldTypes, { id: 'regNewCfType' })}
        <label class="field wide hidden" id="regNewCfOptionsRow"><span>Choices, one per line</span>
          <textarea class="form-textarea" id="regNewCfOptions" rows="3"></textarea></label>
        <div class="wide toolbar"><span class="text-muted">Each customer's record gets this field too.</span><span class="spacer"></span>
          <button type="button" class="btn" @click=${() => regCreateCustomField()}>Add field</button></div>
      </fieldset>
    </section>`,
  async onOpen(id?: number) {
    // The catalogue has to arrive before fill, which looks up each field of the portal in it. With
    // an old catalogue, fields defined since then would be missing from the rows.
    regCatalog = await request<FieldCatalog>('GET', '/api/registration-portals/field-catalog');
    // Without an id nothing is found, and the dialog starts a new portal. To edit one, the list
    // must have put it into the cache before.
    edited = regPortalsCache.find((portal) => portal.id === id);
    fill(edited);
    activateHelpTips(modal);
  },
  save,
});
// Has to follow mountModal, which receives the markup with this select.
field('regNewCfType').addEventListener('change', showOptionsWhereNeeded);

export const regOpenBuilder = (id?: number): Promise<boolean> => openModal('regBuilderModal', id);

/**
 * Sets every input for both cases, so nothing from the previous opening remains. A new portal
 * starts open, with 200 registrations per day and without automatic customers.
 */
function fill(portal: RegistrationPortal | undefined): void {
  document.getElementById('regBuilderTitle')!.textContent = portal
    ? 'Edit Registration Portal'
    : 'New Registration Portal';
  field('regBuilderId').value = String(portal?.id ?? '');
  field('regName').value = portal?.name ?? '';
  field('regDescription').value = portal?.description ?? '';
  field('regConfirmation').value = portal?.confirmation_message ?? '';
  // The input wants a plain local day, while the portal holds a moment. save turns the day back
  // into its last second, so opening and saving keep the same day in the same time zone.
  field('regClosesAt').value = portal?.closes_at ? localDateStr(new Date(portal.closes_at)) : '';
  field('regMaxPerDay').value = String(portal?.max_submissions_per_day ?? 200);
  field('regAutoCreate').checked = portal?.auto_create ?? false;
  field('regIsActive').checked = portal?.is_active ?? true;
  // Presets are offered only for a new portal, because choosing one replaces the whole list of
  // fields.
  document.getElementById('regPresetRow')!.classList.toggle('hidden', portal !== undefined);
  field('regPresetSelect').value = 'individual';
  regBuilderFields = regBuildFieldState(portal?.fields ?? REG_PRESETS.individual!.fields);
  document.getElementById('regNewCfBox')!.classList.add('hidden');
  drawFields();
}

/**
 * Replaces all rows, so labels, help texts and ticks changed before are lost.
 */
function choosePreset(): void {
  regBuilderFields = regBuildFieldState(REG_PRESETS[field('regPresetSelect').value]!.fields);
  drawFields();
}

/** The chosen fields first, as the form has them; then what else could be asked. */
function regBuildFieldState(chosen: readonly ChosenField[]): BuilderField[] {
  // Standard fields come before custom ones, and the left-out rows keep this order.
  const catalog = [...regCatalog.standard, ...regCatalog.custom];
  const included = chosen.flatMap(({ key, label, required, help }) => {
    const known = catalog.find((each) => each.key === key);
    // A chosen key that the catalogue does not have is dropped without a word. A blank label falls
    // back to the catalogue's own, and required counts only when it is exactly true.
    return known
      ? [{ ...known, label: label || known.label, required: required === true, help: help ?? '', include: true }]
      : [];
  });
  // With a catalogue of name, email and phone, and email chosen, the rows become email (ticked),
  // name, phone.
  const others = catalog.filter(({ key }) => !included.some((each) => each.key === key));
  return [...included, ...others.map((each) => ({ ...each, required: false, help: '', include: false }))];
}

function drawFields(): void {
  // Rows are matched by their field's key and not by position, so a row that moves stays tied to
  // its own field. Keys must therefore be unique in the list.
  drawInPlace(document.getElementById('regFieldRows')!, html`${repeat(regBuilderFields, ({ key }) => key, fieldRow)}`);
}

const included = () => regBuilderFields.filter((each) => each.include);

/**
 * Draws one row: a lone tick for a left-out field, the full set of inputs for an included one. The
 * handlers hold the index from this drawing, so each change of order must be followed by
 * drawFields.
 */
function fieldRow(row: BuilderField, index: number): TemplateResult {
  const { key, label, required, help, include } = row;
  const tick = html`<input type="checkbox" id="regField_${key}" aria-label="Ask for ${label}" .checked=${include}
    @change=${() => regToggleField(index, !include)}>`;
  if (!include) return html`<li class="left-out"><label class="checkbox">${tick} ${label}</label></li>`;
  // The position among the included rows only, so that the first cannot move up and the last
  // cannot move down past the left-out ones.
  const place = included().indexOf(row);
  const move = (dir: 1 | -1) => regMoveField(index, dir);
  return html`<li>${tick}
    <input class="form-input" aria-label="Label of ${label}" maxlength="120" .value=${label}
      @input=${(event: Event) => {
        row.label = textIn(event);
      }}>
    <input class="form-input roomy" aria-label="Help for ${label}" placeholder="Help below the field" maxlength="240" .value=${help}
      @input=${(event: Event) => {
        row.help = textIn(event);
      }}>
    <label class="checkbox"><input type="checkbox" .checked=${required}
      @change=${(event: Event) => {
        row.required = (event.target as HTMLInputElement).checked;
      }}> Required</label>
    <button type="button" class="row-button" title="Move up" aria-label="Move ${label} up" data-move="${key} -1"
      ?disabled=${place === 0} @click=${() => move(-1)}>${icon('up')}</button>
    <button type="button" class="row-button" title="Move down" aria-label="Move ${label} down" data-move="${key} 1"
      ?disabled=${place === included().length - 1} @click=${() => move(1)}>${icon('down')}</button></li>`;
}

const textIn = (event: Event) => (event.target as HTMLInputElement).value;

/** What is added becomes the form's last field. */
export function regToggleField(index: number, include: boolean): void {
  // The row is taken out first, so that included() below does not count it.
  const [row] = regBuilderFields.splice(index, 1);
  // An index outside the list removes nothing and changes nothing.
  if (!row) return;
  row.include = include;
  // With rows A, B included and C, D left out, ticking D removes it, counts two included rows and
  // inserts it at 2: A, B, D, C. Unticking A puts it at the very end: B, C, D, A.
  regBuilderFields.splice(include ? included().length : regBuilderFields.length, 0, row);
  drawFields();
  // The row has changed its place and form, so the focus is set on its tick again for people who
  // work with the keyboard.
  document.getElementById(`regField_${row.key}`)?.focus();
}

export function regMoveField(index: number, dir: 1 | -1): void {
  const row = regBuilderFields[index];
  const rows = included();
  // The neighbour is looked up among the included rows. At either end there is none: index -1 and
  // the index past the last both give undefined, and the move is dropped.
  const neighbour = row && rows[rows.indexOf(row) + dir];
  if (!row?.include || !neighbour) return;
  const other = regBuilderFields.indexOf(neighbour);
  // The two rows trade places in the full list; the others keep theirs.
  regBuilderFields[index] = neighbour;
  regBuilderFields[other] = row;
  drawFields();
  modal
    .querySelector<HTMLElement>(`[data-move="${row.key} ${dir}"]:enabled, [data-move="${row.key} ${-dir}"]:enabled`)
    ?.focus();
}

/**
 * Empties the box as well as opening it, so an earlier question does not reappear.
 */
export function regShowNewCustomField(): void {
  document.getElementById('regNewCfBox')!.classList.remove('hidden');
  field('regNewCfName').value = '';
  field('regNewCfType').value = 'text';
  field('regNewCfOptions').value = '';
  // Setting a value from code fires no change event, so the line for the choices has to be
  // adjusted here by hand.
  showOptionsWhereNeeded();
  field('regNewCfName').focus();
}

function showOptionsWhereNeeded(): void {
  const isChoice = field('regNewCfType').value === 'dropdown';
  document.getElementById('regNewCfOptionsRow')!.classList.toggle('hidden', !isChoice);
}

/**
 * Creates the field on the server at once, not only when the portal is saved, so it remains even
 * if the dialog is then cancelled. If a request fails, the box stays open with what was typed.
 */
export async function regCreateCustomField(): Promise<void> {
  const fieldName = field('regNewCfName').value.trim();
  const fieldType = field('regNewCfType').value;
  // One choice per line, without surrounding spaces and blank lines: "S", an empty line and " M "
  // give two choices, just enough to pass the check below.
  const fieldOptions = field('regNewCfOptions')
    .value.split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  if (!fieldName) return void complainAbout(field('regNewCfName'), 'Name the field first.');
  if (fieldType === 'dropdown' && fieldOptions.length < 2)
    return void complainAbout(field('regNewCfOptions'), 'A dropdown needs at least two options, one per line.');
  const { id } = await request<{ id: number }>('POST', '/api/custom-fields/definitions', {
    entityType: 'customer',
    fieldName,
    fieldType,
    ...(fieldType === 'dropdown' && { fieldOptions }),
  });
  customFields.forget();
  // Read again because the new definition must be in the catalogue before the next step can find
  // it by its key.
  regCatalog = await request<FieldCatalog>('GET', '/api/registration-portals/field-catalog');
  // Passing the included rows along keeps their order, labels and help. The new field follows as
  // the last of them: an id of 12 is looked up as "cf_12". Left-out rows are built afresh.
  regBuilderFields = regBuildFieldState([...included(), { key: `cf_${id}` }]);
  drawFields();
  document.getElementById('regNewCfBox')!.classList.add('hidden');
  showNotice(`"${fieldName}" added. It is saved on each customer too.`, 'success');
}

/**
 * Checks the inputs, sends the whole form and announces the change. What it returns goes back to
 * the modal that called it.
 */
async function save(request_key: string): Promise<unknown> {
  const day = field('regClosesAt').value;
  // A time without a zone is read as local time, so the chosen day counts to its end where the
  // user is: 2027-06-30 closes at 23:59:59 on June 30. It is sent as the same moment in UTC.
  const closesAt = day ? new Date(`${day}T23:59:59`) : null;
  const is_active = field('regIsActive').checked;
  if (!field('regName').value.trim()) return complainAbout(field('regName'), 'Give the portal a name.');
  // Only an open portal needs a closing date in the future; one that is closed can still be edited
  // with its old date.
  if (is_active && closesAt && closesAt.getTime() <= Date.now())
    return complainAbout(
      field('regClosesAt'),
      'The closing date is already past. Pick a later date or leave it blank.',
    );
  const body = {
    name: field('regName').value.trim(),
    description: field('regDescription').value.trim(),
    confirmation_message: field('regConfirmation').value.trim(),
    closes_at: closesAt?.toISOString() ?? null,
    max_submissions_per_day: Number.parseInt(field('regMaxPerDay').value, 10) || 200,
    auto_create: field('regAutoCreate').checked,
    is_active,
    fields: included().map(({ key, label, required, help }) => ({ key, label, required, help: help || null })),
  };
  const answer = edited
    ? await sendUnlessChanged({ ...body, updated_at: edited.updated_at as string | undefined }, (sent) =>
        request<{ published: boolean }>('PUT', `/api/registration-portals/${edited!.id}`, sent),
      )
    : await request<{ published: boolean }>('POST', '/api/registration-portals', { ...body, request_key });
  // Without an answer nothing is reported as saved and no change is announced.
  if (!answer) return false;
  // Saving and publishing are separate outcomes: the portal is stored in either case, and only the
  // notice differs.
  if (answer.published)
    showNotice(edited ? 'Portal updated.' : 'Portal created. Share the link or print the QR code.', 'success');
  else
    showNotice(
      'Saved, but it could not reach the online form service yet. It will publish automatically once it can.',
      'warning',
    );
  await registrationsChanged();
  return undefined;
}

export const regSaveBuilder = (): Promise<boolean> => saveModal('regBuilderModal');
