// What a child costs beyond its tuition. It waits for the next tuition run.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, selectOf } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  dateField,
  fillRecord,
  numberField,
  pickerField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Charge, chargeTypes, type ListedCharge, type ListedChild } from '../../common/preschool.ts';
import { preschoolChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * Read by the template below while the module loads, so it has to be declared before `mountModal`
 * is called. `showMinutes` later puts it in or takes it out as the type changes.
 */
const auto = 'Auto for late pickup';

/**
 * The handlers refer to `modal` itself, which works because they run after this assignment, not
 * during it. The change listener sits on a wrapper around the type field and catches the select's
 * event as it bubbles up.
 */
const modal = mountModal({
  id: 'psChargeModal',
  title: 'Add a Charge',
  body: html`<p class="field-hint">Charges wait for the next tuition run and land on that family's invoice.</p>
    ${pickerField('Child', { id: 'psChgChild', name: 'child_id', required: true })}
    <div class="form-grid"><div @change=${showMinutes}>${choiceField('Type', Object.entries(chargeTypes), { id: 'psChgType', name: 'charge_type' })}</div>
      ${dateField('Date', { id: 'psChgDate', name: 'charge_date' })}
      <div id="psChgMinWrap">${numberField('Minutes late', { id: 'psChgMinutes', name: 'minutes_late', min: 1, tip: 'ps-late-pickup' })}</div>
      ${textField('Description', { id: 'psChgDesc', name: 'description', placeholder: auto })}
      ${amountField('Amount', { id: 'psChgAmount', name: 'amount', placeholder: auto })}</div>`,
  saveText: 'Add Charge',
  // Receives the two values that `psOpenCharge` hands to `openModal`, in that order.
  onOpen(children: readonly ListedChild[], childId: number | null) {
    const select = selectOf('psChgChild');
    // The options must be in place before `fillRecord` runs, as a select can only take a value it
    // has an option for.
    draw(select, [
      html`<option value="">— Select —</option>`,
      ...children.map(
        (child) =>
          html`<option value=${child.id}>${child.first_name} ${child.last_name} (${child.family_name})</option>`,
      ),
    ]);
    // A null id becomes an empty string, which matches the "— Select —" option, so the user has to
    // pick a child.
    fillRecord(modal.querySelector('form')!, { child_id: childId ?? '', charge_date: todayLocal() });
    // Options and value were both set by code, so the combo box has to be brought in line with its
    // select.
    ComboSelect.sync(select);
    // No user has changed the type yet, so the listener has not run for this opening.
    showMinutes();
  },
  async save(request_key) {
    const body = { ...readRecord(modal.querySelector('form')!), request_key };
    // The notice uses the answer and not the form, because description and amount may have been
    // left blank for a late pickup.
    const charge = await request<Charge>('POST', '/api/preschool/charges', body);
    showNotice(`${charge.description}: ${formatCurrency(charge.amount)} — added to the next tuition run`, 'success');
    void preschoolChanged();
  },
});
ComboSelect.attach(selectOf('psChgChild'), { placeholder: 'Select a child' });
activateHelpTips(modal);

/**
 * A function declaration, so the template above can already name it. For `late_pickup` the minutes
 * appear and both placeholders promise an automatic value; for another type the minutes are hidden
 * and the placeholders emptied.
 */
function showMinutes(): void {
  const isLate = field('psChgType').value === 'late_pickup';
  document.getElementById('psChgMinWrap')!.classList.toggle('hidden', !isLate);
  for (const id of ['psChgDesc', 'psChgAmount']) field(id).placeholder = isLate ? auto : '';
}

/**
 * Loads the children before opening, so that the form has somebody to charge. With an empty list
 * it shows an error and resolves to false without opening.
 */
export async function psOpenCharge(childId?: number): Promise<boolean> {
  const children = await request<ListedChild[]>('GET', '/api/preschool/children');
  if (children.length > 0) return openModal('psChargeModal', children, childId ?? null);
  showNotice('Enroll a child first', 'error');
  return false;
}

/**
 * Listeners hear of the change only if `deleteRecord` answers that the charge is gone; a refusal
 * at the question changes nothing.
 */
export async function psDeleteCharge({ id, description, amount }: ListedCharge): Promise<void> {
  const question = `Remove ${description}, ${formatCurrency(amount)}?`;
  if (await deleteRecord(`/api/preschool/charges/${id}`, 'charge', question)) await preschoolChanged();
}
