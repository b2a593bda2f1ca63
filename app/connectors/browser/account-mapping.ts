// Which accounts the money of a connected service goes to. Nothing is recorded before somebody has said so.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import {
  CLEARING_ACCOUNT_NAMES,
  type MappingField,
  type MappingForm,
  type MappingQuestion,
} from '../common/integrations.ts';
import { integrationsChanged } from './changes.ts';

/**
 * The service whose dialog was opened last. The form is null until fill has read it for the first
 * time; the functions that use it with "!" run only from the filled dialog.
 */
const integrationMappingState = { slug: '', form: null as MappingForm | null };

const modal = mountModal({
  id: 'integrationMappingModal',
  title: 'Accounts',
  size: 'medium',
  body: html`<div class="stack" id="integrationMappingFields" tabindex="-1" autofocus></div>
    <div class="message message-error hidden" id="integrationMappingErrors" role="alert"></div>`,
  onOpen: fill,
  save: saveIntegrationMapping,
});

export function openIntegrationMapping(slug: string, name: string): Promise<boolean> {
  return openModal('integrationMappingModal', slug, name);
}

/**
 * Reads the form and the accounts together, draws the fields with empty selects, then turns each
 * select into a picker and sets its value. The clearing offer comes last because it depends on the
 * value of a select.
 */
async function fill(slug: string, name: string): Promise<void> {
  modal.querySelector('.modal-title')!.textContent = `Accounts for ${name}`;
  const [form] = await Promise.all([
    request<MappingForm>('GET', `/api/integrations/${slug}/mapping`),
    accountList.load(),
  ]);
  // Has to be set before showClearingOffer, which reads slug and form from here.
  Object.assign(integrationMappingState, { slug, form });
  // The dialog is used again for each service, so errors of an earlier attempt have to go.
  complain([]);
  // Groups come in the order in which their first field appears, and fields without a group share
  // the empty title, which draws no heading.
  const groups = [...Map.groupBy(form.fields, (field) => field.group ?? '')];
  draw(
    document.getElementById('integrationMappingFields')!,
    html`${form.mapping ? nothing : html`<p class="text-muted">These are suggestions. Nothing is recorded before you save them.</p>`}
      ${form.questions.map((question) => questionField(question, form.options[question.key]))}
      ${groups.map(([title, fields]) => html`${title ? html`<h3>${title}</h3>` : nothing}${fields.map(accountField)}`)}
      ${form.hint ? html`<p class="text-muted">${form.hint}</p>` : nothing}`,
  );
  // The selects exist only after the drawing above. The value follows the picker, since a select
  // can take only a value that it has an option for; without a choice it becomes the empty string.
  for (const { field, allowed_types } of form.fields) {
    const select = selectOf(field);
    accountPicker(select, {
      placeholder: 'Not chosen',
      where: (account) => allowed_types.includes(account.account_type),
    });
    select.value = String(chosen(form, field) ?? '');
  }
  showClearingOffer();
}

/** What is saved, and for a service without that the suggestion. */
function chosen({ mapping, suggested }: MappingForm, field: string): unknown {
  // Suggestions are keyed by the whole field name, dots included.
  if (!mapping) return suggested[field];
  // A saved mapping is nested one level deep: "a.b" is read as mapping.a["b"], and "a.b.c" as
  // mapping.a["b.c"]. If "a" is missing, the result is undefined and the field shows as not
  // chosen.
  const [head, ...tail] = field.split('.');
  const value = mapping[head!];
  return tail.length > 0 ? (value as Record<string, unknown> | undefined)?.[tail.join('.')] : value;
}

/**
 * The quotes that JSON.stringify adds let names with dots stand in the selector. The field must
 * have been drawn already.
 */
const selectOf = (field: string) =>
  modal.querySelector<HTMLSelectElement>(`select[data-field=${JSON.stringify(field)}]`)!;

/**
 * Both radio buttons share the key as name, so one excludes the other. An answer that is neither
 * true nor false leaves both empty, and saving then omits the question.
 */
function questionField({ key, label, help }: MappingQuestion, answer: unknown): TemplateResult {
  return html`<fieldset class="field mapping-question"><legend>${label}</legend>
    <span class="toolbar">${[true, false].map(
      (
        value,
      ) => html`<label class="checkbox"><input type="radio" name=${key} data-question=${key} value=${String(value)}
        ?checked=${answer === value}> ${value ? 'Yes' : 'No'}</label>`,
    )}</span><span class="field-hint">${help}</span></fieldset>`;
}

/**
 * The select starts empty and is filled by the picker in fill. Only the clearing account gets a
 * place for the offer; for a form without that field showClearingOffer finds no place and stops.
 */
function accountField({ field, label, required }: MappingField): TemplateResult {
  const id = `mapping-${field}`;
  return html`<div class="field"><label class="field-label" for=${id}>${label}${
    required ? nothing : html` <span class="text-muted">(optional)</span>`
  }</label><select id=${id} data-field=${field}></select>${
    field === 'clearing_account_id' ? html`<span id="integrationClearingOffer"></span>` : nothing
  }</div>`;
}

/** A suggestion is nobody's choice yet, unless it is the account that would be created. */
function isChosen(accountId: string, dedicatedName: string): boolean {
  const { mapping, suggested, accounts } = integrationMappingState.form!;
  // Select values are strings, hence the conversion. If account 12 is suggested and nothing is
  // saved, "12" counts as chosen only when that account bears the dedicated name. With a saved
  // mapping, any account counts.
  const isSuggestion = !mapping && accountId === String(suggested.clearing_account_id);
  const account = accounts.find(({ id }) => String(id) === accountId);
  return accountId !== '' && (!isSuggestion || account?.account_name === dedicatedName);
}

/** An account of its own shows by its balance whether everything was paid out. */
function showClearingOffer(): void {
  const place = document.getElementById('integrationClearingOffer');
  const name = CLEARING_ACCOUNT_NAMES[integrationMappingState.slug];
  if (!place) return;
  // A service without a dedicated name gets no offer.
  const isOffered = name && !isChosen(selectOf('clearing_account_id').value, name);
  draw(
    place,
    isOffered
      ? html`<button type="button" class="btn btn-small" @click=${once(createIntegrationClearingAccount)}>${icon('add')}Create a “${name}”
          account</button> <span class="field-hint">Recommended: a dedicated account keeps the balance meaningful.</span>`
      : nothing,
  );
}

// Listens on the modal, so that it also hears selects drawn later. Setting a value by script fires
// no change event, which is why fill and createIntegrationClearingAccount call showClearingOffer
// themselves.
modal.addEventListener('change', ({ target }) => {
  if ((target as HTMLElement).dataset.field === 'clearing_account_id') showClearingOffer();
});

/**
 * Only selects the account in the dialog; the mapping itself is not sent until
 * saveIntegrationMapping runs.
 */
async function createIntegrationClearingAccount(): Promise<void> {
  const { account, created } = await request<{ account: { id: number; account_name: string }; created: boolean }>(
    'POST',
    `/api/integrations/${integrationMappingState.slug}/clearing-account`,
  );
  // The account can be selected only once it is among the options, so the list is reloaded first.
  await accountList.reload();
  selectOf('clearing_account_id').value = String(account.id);
  // A new account is missing from the accounts of the form, but it is not the suggested one
  // either. So isChosen accepts it and the button goes away.
  showClearingOffer();
  showNotice(`${account.account_name} account ${created ? 'created' : 'selected'}`, 'success');
}

async function saveIntegrationMapping(): Promise<boolean> {
  const { slug, form } = integrationMappingState;
  // Sent flat under the full field names, unlike the nested mapping that chosen reads. Fields left
  // empty are omitted, required ones too; nothing is checked here.
  const mapping = Object.fromEntries(
    form!.fields.flatMap(({ field }) => {
      const { value } = selectOf(field);
      return value ? [[field, Number(value)]] : [];
    }),
  );
  // Only checked buttons are read, and their string value becomes a boolean. A question without an
  // answer is not sent.
  const answered = modal.querySelectorAll<HTMLInputElement>('[data-question]:checked');
  const options = Object.fromEntries([...answered].map((input) => [input.dataset.question!, input.value === 'true']));
  complain([]);
  try {
    const { warnings } = await request<{ warnings: string[] }>('PUT', `/api/integrations/${slug}/mapping`, {
      mapping,
      options,
    });
    if (warnings[0]) showNotice(warnings[0], 'info');
  } catch (error) {
    // Only an answer with a list of errors is shown inside the dialog. Anything else, such as a
    // failure without such a list, goes on to the caller.
    if (!(error instanceof RequestError) || !Array.isArray(error.body.errors)) throw error;
    complain(error.body.errors as string[]);
    return false;
  }
  showNotice('Account mapping saved', 'success');
  await integrationsChanged();
  return true;
}

/** All problems at once, so that they can be mended together. */
function complain(errors: readonly string[]): void {
  // An empty list hides the place, which is how fill and each new attempt clear it. A single error
  // stands as plain text, several as a list.
  const place = document.getElementById('integrationMappingErrors')!;
  place.classList.toggle('hidden', errors.length === 0);
  draw(place, errors.length > 1 ? html`<ul>${errors.map((error) => html`<li>${error}</li>`)}</ul>` : errors[0]);
  if (errors.length > 0) place.scrollIntoView({ block: 'nearest' });
}
