// Applies a template in a client's books. It stays open, since the next client often follows.
import { draw, html } from '../../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../../frame/browser/form.ts';
import { readAmountField } from '../../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { centsToDecimal } from '../../../../frame/common/money.ts';
import { saveToBooks } from '../../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../../ledger/common/fiscal-years.ts';
import { type EntryTemplate, extractTemplateVariables } from '../../../common/entry-templates.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';

const modalId = 'applyTemplateModal';

/**
 * There are two ways to save. The submit button goes through the form; the other has type
 * 'button', so that it doesn't submit as well, and calls saveModal itself with false. Both rely on
 * the save function given here.
 */
const modal = mountModal({
  id: modalId,
  title: 'Apply Template',
  body: html`<div class="form-grid">
      <label class="field"><span>Company</span><select class="form-select" id="applyTemplateCompany" required></select></label>
      <label class="field"><span>Transaction Date</span><input class="form-input" type="date" id="applyTemplateDate" required></label>
    </div>
    <label class="field"><span>Description</span><input class="form-input" id="applyTemplateDescription" maxlength="500"
      placeholder="Transaction description..." autocomplete="off" required></label>
    <div class="form-grid" id="applyTemplateVariables"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn" @click=${() => saveModal(modalId, false)}>Create and Next Company</button>
    <button type="submit" class="btn btn-primary">Create Transaction</button>`,
  onOpen: fill,
  save,
});

/**
 * Set by fill and read by save, which needs the id for the address. It is null until the form has
 * first been opened.
 */
let currentApplyingTemplate: EntryTemplate | null = null;
/**
 * The names in the order in which their inputs are drawn. Since save matches names and amounts by
 * index, this list must not be sorted or changed between fill and save.
 */
let variables: string[] = [];

export const openApplyForm = (template: EntryTemplate): Promise<boolean> => openModal(modalId, template);

/**
 * Sets up the shared modal for another template. What depends on the template alone is shown
 * first; the companies follow once they have been read.
 */
async function fill(template: EntryTemplate): Promise<void> {
  currentApplyingTemplate = template;
  variables = extractTemplateVariables(template);
  modal.querySelector('.modal-title')!.textContent = `Apply Template: ${template.template_name}`;
  modal.querySelector('.modal-subtitle')!.textContent = template.description || 'No description';
  // Whoever closes a month applies several templates on the same day.
  field('applyTemplateDate').value ||= todayLocal();
  // Starts anew from the template's name at each opening, in contrast to the date, which stays as
  // the user last left it.
  field('applyTemplateDescription').value = template.template_name ?? '';
  // Replaces the inputs of the template applied before, so their number and order match the new
  // variables. Without variables there are no inputs, and save then sends an empty set of values.
  draw(
    document.getElementById('applyTemplateVariables')!,
    variables.length > 0
      ? variables.map(
          (
            name,
          ) => html`<label class="field"><span>${name}</span><input class="form-input amount amount-field" id=${`var_${name}`}
            inputmode="decimal" placeholder="Enter amount..." autocomplete="off" required></label>`,
        )
      : html`<p class="text-muted">No variables in this template</p>`,
  );
  // No company is chosen in advance here: the list starts with the prompt, and the field is
  // required.
  draw(document.getElementById('applyTemplateCompany')!, clientOptions(await readClients(), 'Select Company...'));
}

/**
 * Checks the amounts, posts the entry and reports the company by name. The result tells the modal
 * whether the entry was made.
 */
async function save(request_key: string): Promise<boolean> {
  // By their place: names may differ in capitals or blanks alone, which selectors would not tell apart.
  const fields = [...modal.querySelectorAll<HTMLInputElement>('#applyTemplateVariables input')];
  const amounts = fields.map(readAmountField);
  // The position of the first field without a readable amount, or -1 when there is none. For the
  // amounts 1500, null and null it is 1, so the complaint goes to the second field. An amount of 0
  // isn't null and passes.
  const missing = amounts.indexOf(null);
  if (missing >= 0) return complainAbout(fields[missing]!, 'Enter an amount');
  const company = field('applyTemplateCompany') as unknown as HTMLSelectElement;
  // The values go out as decimals under their names: with the variables 'rent' and 'fee' and the
  // amounts 120000 and 9600 in cents, 'rent' gets the decimal for 120000. An empty list of
  // variables makes an empty object.
  const answer = await saveToBooks<{ transactionId: number; reopenedYears: ReopenedYear[] }>(
    'POST',
    `/api/accountant/templates/${currentApplyingTemplate!.id}/apply`,
    {
      company_id: Number(company.value),
      transaction_date: field('applyTemplateDate').value,
      description: field('applyTemplateDescription').value.trim(),
      values: Object.fromEntries(variables.map((name, index) => [name, centsToDecimal(amounts[index]!)])),
      request_key,
    },
  );
  // Without an answer no entry is reported, and what the user typed stays in the form for another
  // try.
  if (!answer) return false;
  // Names the company as the list shows it, which helps when the same template is applied for one
  // client after another.
  showNotice(`Transaction created in ${company.selectedOptions[0]!.text}`, 'success');
  return true;
}
