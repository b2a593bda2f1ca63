// The form for a template: the lines of an entry, with amounts or names for them.
import { drawInto, html } from '../../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../../frame/browser/form.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { type Account, accountList } from '../../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { accountPicker, chooseStored } from '../../../../frame/browser/picker.ts';
import { request } from '../../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../../frame/common/words.ts';
import {
  type EntryTemplate,
  findAccountOf,
  type TemplateLine,
  templateCategories,
} from '../../../common/entry-templates.ts';
import { templatesChanged } from '../../changes.ts';

const modalId = 'templateModal';

/**
 * Mounted once and shared by new and existing templates. The button for a further line wraps
 * addTemplateEntry in an arrow function; passed directly, it would receive the click event as its
 * line. Name and category carry no 'required', so the name is checked in save.
 */
const modal = mountModal({
  id: modalId,
  title: 'Create Adjusting Entry Template',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" id="templateName" maxlength="200" autocomplete="off"></label>
      <label class="field"><span>Category</span><select class="form-select" id="templateCategory">${templateCategories.map(
        (category) => html`<option value=${category}>${capitalizeFirst(category)}</option>`,
      )}</select></label>
    </div>
    <label class="field"><span>Description</span><textarea class="form-textarea" id="templateDescription" rows="2"></textarea></label>
    <table class="table template-lines"><thead><tr><th>Account</th><th class="col-amount">Debit</th><th class="col-amount">Credit</th>
      <th class="col-tick"><span class="visually-hidden">Remove</span></th></tr></thead><tbody id="templateEntries"></tbody></table>
    <div><button type="button" class="btn btn-small" @click=${() => addTemplateEntry()}>${icon('add')}Add line</button></div>
    <p class="field-hint">A name in braces, such as {amount}, is asked for each time the template is applied.</p>`,
  onOpen: fill,
  save,
});
/**
 * The body of the table holds the lines themselves: there is no list beside it. Adding appends a
 * row, removing takes the row out, and save reads what is left.
 */
const rows = () => modal.querySelector<HTMLElement>('#templateEntries')!;

/**
 * Null for a new template. It decides in save between creating and updating.
 */
let editedTemplate: EntryTemplate | null = null;

/** Without a template it is for a new one. */
export const openTemplateForm = (template?: EntryTemplate): Promise<boolean> => openModal(modalId, template ?? null);

/**
 * Fills the head of the form at once and the lines after the accounts have arrived, since matching
 * a line to an account needs them.
 */
async function fill(template: EntryTemplate | null): Promise<void> {
  editedTemplate = template;
  modal.querySelector('.modal-title')!.textContent = template ? 'Edit Template' : 'Create Adjusting Entry Template';
  field('templateName').value = template?.template_name ?? '';
  field('templateDescription').value = template?.description ?? '';
  field('templateCategory').value = template?.category || 'depreciation';
  // The rows of the previous opening are still in the table. Left there, they would be saved as
  // part of this template.
  rows().replaceChildren();
  const accounts = await accountList.load();
  const lines = template?.template_data?.entries ?? [];
  // A template without lines gets one blank row to start with: the single undefined calls
  // addTemplateEntry without a line.
  for (const line of lines.length > 0 ? lines : [undefined]) addTemplateEntry(line, accounts);
}

/** Accounts of other books are shown as the same ones here, else by the name that they have there. */
export function addTemplateEntry(line?: TemplateLine, accounts: readonly Account[] = []): void {
  // Builds the row first, then turns its select into a picker, and chooses the stored account
  // last. The remove button finds its row from the click, so rows need no number and can go in any
  // order.
  const row = drawInto(
    rows(),
    html`<tr><td><select aria-label="Account" name="account"></select></td>
      <td><input class="form-input amount" name="debit" aria-label="Debit" placeholder="0.00 or {amount}" autocomplete="off"></td>
      <td><input class="form-input amount" name="credit" aria-label="Credit" placeholder="0.00 or {amount}" autocomplete="off"></td>
      <td class="col-tick"><button type="button" class="row-button" title="Remove" aria-label="Remove line"
        @click=${({ currentTarget }: Event) => (currentTarget as Element).closest('tr')!.remove()}>${icon('close')}</button></td></tr>`,
  );
  const select = row.querySelector('select')!;
  accountPicker(select, { placeholder: 'Select Account...' });
  // A blank row is finished here, which is why the button for adding one can leave out the
  // accounts.
  if (!line) return;
  // Looks for the very same account first, and for a matching one if that id isn't among those of
  // the open books.
  const account = accounts.find(({ id }) => id === line.account_id) ?? findAccountOf(line, accounts as never);
  // If the line names account 40 and its match here is account 7, then 7 is chosen, and saving the
  // template stores 7. Without a match, the stored id and name are kept, so the line isn't lost on
  // saving.
  chooseStored(select, (account?.id ?? line.account_id) as number, account?.account_name ?? line.account_name ?? '');
  for (const side of ['debit', 'credit'] as const) fieldOf(row, side).value = line[side] ?? '';
}

/**
 * Searches within one row, as the same three names recur in all of them. It also serves for the
 * account's select, of which save reads just the value.
 */
const fieldOf = (row: Element, name: string) => row.querySelector<HTMLInputElement>(`[name="${name}"]`)!;

/**
 * Reads the table from top to bottom, checks it and sends the template as a whole. Either check
 * that fails leaves the form open with nothing sent.
 */
async function save(request_key: string): Promise<boolean> {
  const template_name = field('templateName').value.trim();
  if (!template_name) return complainAbout(field('templateName'), 'Please enter a template name');
  // Debit and credit stay text, so that a name such as {amount} survives. A row counts if it has
  // an account and at least one of the two: account 12 with the debit '{amount}' is kept, account
  // 12 with both blank is dropped, and so is an amount without an account. The text '0' isn't
  // blank and is kept.
  const entries = [...rows().children]
    .map((row) => ({
      account_id: Number(fieldOf(row, 'account').value) || null,
      debit: fieldOf(row, 'debit').value.trim(),
      credit: fieldOf(row, 'credit').value.trim(),
    }))
    .filter((line) => line.account_id && (line.debit || line.credit));
  // Counts the rows that are left after the blank ones have gone, so three rows on screen of which
  // two are blank don't suffice.
  if (entries.length < 2) {
    showNotice('Please add at least 2 journal entries', 'error');
    return false;
  }
  const body = {
    template_name,
    description: field('templateDescription').value.trim(),
    category: field('templateCategory').value,
    template_data: { entries },
  };
  // An update sends all lines again, not just those that changed. A new template carries the
  // request_key, having no id yet.
  if (editedTemplate) await request('PUT', `/api/accountant/templates/${editedTemplate.id}`, body);
  else await request('POST', '/api/accountant/templates', { ...body, request_key });
  showNotice(`Template ${editedTemplate ? 'updated' : 'created'} successfully`, 'success');
  // Has the list read again before the form reports success, so the cards show the new state.
  await templatesChanged();
  return true;
}
