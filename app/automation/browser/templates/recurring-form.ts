// The form for an invoice or a bill that comes again and again: for whom, when, and with which lines.
import { complainAtPicker } from '../../../checks/browser/bank-account-field.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import { storeTemplate } from './memorize-dialog.ts';
import { RecurringLines, recurringSheet } from './recurring-lines.ts';
import { fillSchedule, followFrequency, readSchedule, scheduleFields } from './schedule-fields.ts';
import { partyOfKind, showPartyChoice } from './template-party.ts';
import { saveTemplate } from './template-saving.ts';

/**
 * Runs one dialog for both new and existing templates of invoices and bills. Opening it with a
 * template passes that to fill, which remembers it in `edited`; opening it without one sets
 * `edited` to null. The chosen type decides which parties are offered, which accounts are usual
 * and what the saved body is called. On saving, the party and the lines are checked, and `edited`
 * then decides between changing the stored template and storing a new one.
 */
const modalId = 'recurringTransactionFormModal';
const prefix = 'recurring';
const previewId = 'recurringFirstCreated';

const modal = mountModal({
  id: modalId,
  title: 'New Recurring Transaction',
  size: 'large',
  body: html`<input type="hidden" id="recurringId">
    <div class="form-grid">
      <label class="field"><span>Name of the template</span>
        <input class="form-input" id="recurringName" maxlength="255" required autocomplete="off"></label>
      <label class="field"><span>Type</span>
        <select class="form-select" id="recurringType" required @change=${onRecurringTypeChange}><option value="">Choose…</option>
          <option value="invoice">Invoice</option><option value="bill">Bill</option></select></label>
      <div class="field"><label class="field-label" id="recurringEntityLabel" for="recurringEntity"></label>
        <div id="recurringEntityChoice"></div></div>
    </div>
    ${scheduleFields(prefix, previewId)}
    ${recurringSheet}`,
  onOpen: fill,
  save,
});

/**
 * Comes after mountModal, because the constructor looks up the table that the dialog's body holds.
 * It gets a function instead of a value, so the accounts on offer follow the type that is chosen
 * at that moment.
 */
const lines = new RecurringLines(() => field('recurringType').value === 'bill');
let edited: ListedTemplate | null = null;

/** Opens an empty form, or one with this template. */
export async function showRecurringTransactionForm(id?: number): Promise<boolean> {
  return id ? editRecurringTransaction(id) : openModal(modalId);
}

export async function editRecurringTransaction(id: number): Promise<boolean> {
  // The template is fetched before the dialog opens. When latest gives undefined, nothing opens
  // and the answer is false.
  const template = await latest(modal, request<ListedTemplate>('GET', `/api/memorized-transactions/${id}`));
  return template !== undefined && (await openModal(modalId, template));
}

async function fill(template?: ListedTemplate): Promise<void> {
  // Set at each opening, also to null: a template left over from an earlier edit would otherwise
  // be overwritten by a new one.
  edited = template ?? null;
  modal.querySelector('.modal-title')!.textContent = `${template ? 'Edit' : 'New'} Recurring Transaction`;
  field('recurringId').value = String(template?.id ?? '');
  field('recurringName').value = template?.template_name ?? '';
  field('recurringType').value = template?.transaction_type ?? '';
  // A template stays what it is.
  field('recurringType').disabled = template !== undefined;
  // The form starts from the next date, not from the first one ever: a template begun on 15
  // January and due next on 15 March opens with 15 March, and saving sends that as start_date. For
  // a new template this is undefined, and fillSchedule uses its defaults.
  const schedule = template && { ...template, start_date: template.calculated_dates.invoice_date };
  fillSchedule(prefix, schedule, previewId);
  // The type must be set by now, since showParties reads it from the field. The lines wait for
  // both loads, because each of them sets up an account picker.
  await Promise.all([accountList.load(), showParties(template)]);
  lines.fillFrom(template?.template_data ?? {});
}

export function onRecurringTypeChange(): Promise<void> {
  return showParties();
}

/** Offers the customers or the vendors, whatever the type is. */
export async function loadRecurringEntities(
  type: 'customer' | 'vendor' | null,
  chosen?: ListedTemplate,
): Promise<void> {
  // Null also gives "Vendor" here, but the placeholder then asks for the type and doesn't use the
  // name.
  const name = type === 'customer' ? 'Customer' : 'Vendor';
  const choice = {
    id: 'recurringEntity',
    type,
    placeholder: type ? `-- Select ${name} --` : '-- Select type first --',
    failure: '-- Error loading --',
  };
  await showPartyChoice(document.getElementById('recurringEntityChoice')!, choice, chosen);
}

async function showParties(chosen?: ListedTemplate): Promise<void> {
  // Without a type there is no party yet, and the label names both kinds. After a change of type
  // `chosen` is left out, so no earlier party is handed on.
  const type = partyOfKind(field('recurringType').value);
  const label = type === 'customer' ? 'Customer' : type === 'vendor' ? 'Vendor' : 'Customer/Vendor';
  document.getElementById('recurringEntityLabel')!.textContent = `${label} *`;
  await loadRecurringEntities(type, chosen);
}

export const onRecurringFrequencyChange = (): void => followFrequency(prefix);
export const updateRecurringLineTotal = (): void => lines.changed();

export function addRecurringLineItem(): void {
  lines.append();
  lines.changed();
}

async function save(requestKey: string): Promise<boolean> {
  // A disabled select still has its value, so this also works for a template being edited.
  const isBill = field('recurringType').value === 'bill';
  const party = document.getElementById('recurringEntity') as HTMLSelectElement;
  if (!party.value) return complainAtPicker(party, `Choose the ${isBill ? 'vendor' : 'customer'}`);
  const [first] = lines.lines();
  // Complains at the first line, whether or not it is the one the user meant to fill.
  if (lines.filledLines().length === 0)
    return complainAbout(lines.fieldsOf(first!).description, 'Enter what it is for, and the amount');
  // Asked of bills alone; an invoice may leave its lines at "Usual account".
  const homeless = isBill ? lines.findWithoutAccount() : undefined;
  if (homeless) return complainAtPicker(lines.fieldsOf(homeless).account, 'Choose the account that this line goes to');
  // The content is built upon what the template already holds, so entries that this form doesn't
  // show are kept. A new template starts from an empty object.
  const body = {
    transaction_type: isBill ? 'bill' : 'invoice',
    entity_type: isBill ? 'vendor' : 'customer',
    entity_id: Number(party.value),
    template_name: field('recurringName').value.trim(),
    ...readSchedule(prefix),
    template_data: lines.writeInto(edited?.template_data ?? {}),
  } as const;
  return edited ? saveTemplate(edited, body) : storeTemplate(body, requestKey);
}
