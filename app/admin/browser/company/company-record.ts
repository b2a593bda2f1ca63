// The open company's own record, in three blocks of the settings. They stand in different sections and are edited
// together: one of their buttons opens all fields, and Save and Cancel act on whatever was changed in any of them.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field, fillFields, readForm } from '../../../frame/browser/form.ts';
import { applyStandardSpecificUI, showOpenCompany } from '../../../frame/browser/main-app/main-app.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { isManager, onCompanyChanged, setCompany, state } from '../../../frame/browser/state.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { emailFields, emailHelp, informationFields, preferenceFields } from './record-fields.ts';

type Values = Record<string, unknown>;

const formName = 'companyRecord';

/** Replaced together by their route, which keeps only the password. */
const emailSettings = [
  'email_method',
  'reply_to_email',
  'invoice_thank_you_url',
  'smtp_host',
  'smtp_port',
  'smtp_secure',
  'smtp_user',
  'smtp_password',
  'smtp_from_name',
  'smtp_from_email',
];

/** What the program does where the record says nothing. */
const usual: Values = {
  fiscal_year_end: '12-31',
  accounting_method: 'accrual',
  reporting_standard: 'gaap',
  base_currency: 'USD',
  allow_draft_invoices: true,
  default_invoice_status: 'draft',
  email_method: 'relay',
  smtp_secure: true,
};

let stored: Values = {};
let isEditing = false;
/** What each panel showed before anything was changed in it. */
const shown = new WeakMap<Element, Values>();

unsavedChanges.init(formName, save);
onCompanyChanged(() => (isEditing = false));

export const showCompanyInformation = (container: HTMLElement): Promise<void> =>
  showPanel(container, informationFields(), ['editCompanyBtn', 'saveCompanyBtn', 'cancelCompanyBtn']);

export async function showCompanyPreferences(container: HTMLElement): Promise<void> {
  const ids = ['editCompanyPreferencesBtn', 'saveCompanyPreferencesBtn', 'cancelCompanyPreferencesBtn'];
  const currencies = await request<{ currency_code: string; currency_name: string }[]>('GET', '/api/currencies');
  await showPanel(container, preferenceFields(currencies), ids);
}

export const showCompanyEmail = (container: HTMLElement): Promise<void> =>
  showPanel(container, emailFields(toggleEmailMethod));

/** Opens the fields of all panels. */
export function toggleCompanyEdit(): void {
  isEditing = true;
  for (const panel of panels()) fillPanel(panel);
}

export function cancelCompanyEdit(): void {
  isEditing = false;
  unsavedChanges.markClean(formName);
  for (const panel of panels()) fillPanel(panel);
}

export { cancelCompanyEdit as cancelCompanyPreferencesEdit, toggleCompanyEdit as toggleCompanyPreferencesEdit };

/** Shows what the chosen way of sending needs, and says what it does. */
export function toggleEmailMethod(): void {
  const method = field('companyEmailMethod').value;
  document.getElementById('smtpConfigSection')!.classList.toggle('hidden', method !== 'smtp');
  document.getElementById('sentMailSection')!.classList.toggle('hidden', method === 'mailto');
  document.getElementById('emailMethodHelp')!.textContent = emailHelp(method);
}

/** A panel that comes on screen while the record is edited takes part in that, and keeps what was typed in it. */
async function showPanel(container: HTMLElement, fields: TemplateResult, buttonIds: string[] = []): Promise<void> {
  if (!isEditing) stored = await readRecord();
  const isDrawn = container.querySelector('.company-record') !== null;
  if (!isDrawn) drawPanel(container, fields, buttonIds);
  if (!isDrawn || !isEditing) fillPanel(container.querySelector('.company-record')!);
}

const readRecord = () => request<Values>('GET', `/api/companies/${state.companyId}/info`);

function drawPanel(container: HTMLElement, fields: TemplateResult, [editId, saveId, cancelId]: string[]): void {
  const submit = (event: Event) => {
    event.preventDefault();
    void saveAndTell();
  };
  draw(
    container,
    html`<form class="company-record" data-keeps-typed @submit=${submit} @input=${markDirty} @change=${markDirty}>${fields}
      <div class="save-bar">
        <button type="button" class="btn" data-while="reading" id=${editId} @click=${toggleCompanyEdit}>Edit</button>
        <button type="button" class="btn btn-quiet" data-while="editing" id=${cancelId} @click=${cancelCompanyEdit}>Cancel</button>
        <button type="submit" class="btn btn-primary" data-while="editing" id=${saveId}>Save</button>
      </div></form>`,
  );
  const account = container.querySelector<HTMLSelectElement>('#companyDefaultIncomeAccount');
  if (account)
    accountPicker(account, { placeholder: 'None', where: ({ account_type: type }) => /income$/i.test(type) });
}

/** Puts the stored record into a panel, open for changes or not. */
function fillPanel(panel: HTMLFormElement): void {
  const known = Object.fromEntries(Object.entries(stored).filter(([, value]) => value !== null));
  const values: Values = { ...usual, ...known };
  for (const { name } of panel.querySelectorAll<HTMLInputElement>('[name]')) values[name] ??= '';
  fillFields(panel, values);
  shown.set(panel, readForm(panel));
  for (const input of panel.querySelectorAll<HTMLInputElement>('[name]')) input.disabled = !isEditing;
  for (const button of panel.querySelectorAll<HTMLElement>('[data-while]'))
    button.classList.toggle('hidden', (button.dataset.while === 'editing') !== isEditing);
  panel.querySelector('.save-bar')!.classList.toggle('hidden', !isManager());
  if (panel.querySelector('#companyEmailMethod')) toggleEmailMethod();
}

function markDirty(): void {
  if (isEditing) unsavedChanges.markDirty(formName);
}

async function saveAndTell(): Promise<void> {
  try {
    await save();
  } catch (error) {
    showFailure(error);
  }
}

/** Sends what was changed, so that nobody's change of another field is undone by it. */
async function save(): Promise<void> {
  const changes: Values = Object.assign({}, ...panels().map(changesIn));
  const names = Object.keys(changes);
  const details = names.filter((name) => !emailSettings.includes(name));
  if (details.length > 0) await store('', pick(changes, details));
  if (details.length < names.length) {
    // A colleague may have changed others of them since.
    const current = await readRecord();
    await store('/email-settings', { ...pick(current, emailSettings), ...pick(changes, emailSettings) });
  }
  cancelCompanyEdit();
  showNotice('Saved', 'success');
}

/** What is stored holds from then on, also when the next request is refused. */
async function store(route: string, values: Values): Promise<void> {
  const { company } = await request('PUT', `/api/companies/${state.companyId}${route}`, values);
  stored = { ...stored, ...company };
  setCompany({ ...state.company, ...company });
  applyStandardSpecificUI(state.company?.reporting_standard);
  showOpenCompany();
}

function changesIn(panel: HTMLFormElement): Values {
  const before = shown.get(panel)!;
  return Object.fromEntries(Object.entries(readForm(panel)).filter(([name, value]) => value !== before[name]));
}

const pick = (values: Values, names: readonly string[]): Values =>
  Object.fromEntries(names.filter((name) => name in values).map((name) => [name, values[name]]));

function panels(): HTMLFormElement[] {
  return [...document.querySelectorAll<HTMLFormElement>('.company-record')];
}
