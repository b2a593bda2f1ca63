// The form for a lease: who rents which flat, for how much.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { selectOf } from '../../../frame/browser/form.ts';
import {
  amountField,
  dateField,
  fillRecord,
  notesField,
  numberField,
  pickerField,
  readRecord,
} from '../../../frame/browser/form-fields.ts';
import { ComboSelect, fillWhenRead } from '../../../frame/browser/inputs/combo-select.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { ListedLease, ListedUnit } from '../../common/properties.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * Creates and edits leases in one modal. Opening it passes a lease, or null for a new one, to
 * fillLease, which keeps it in the shared variable edited and fills the fields. On submit
 * saveLease looks at edited again to choose between a PATCH of that lease and a POST of a new one.
 * Unit, tenant and start date are set only at creation; later edits hide them and leave them out
 * of the request. A save that returns false has not gone through, and a finished one announces the
 * change to the rest of the workspace.
 */
const leaseModal = mountModal({
  id: 'reLeaseModal',
  title: html`<span id="reLsTitle"></span>`,
  body: html`<div class="form-grid" id="reLsParties">${pickerField('Unit', { id: 'reLsUnit', name: 'unit_id' })}
      ${pickerField('Tenant', { id: 'reLsTenant', name: 'tenant_customer_id', hint: 'Tenants are clients — add them in the Client Center first.' })}
      ${dateField('Lease start', { id: 'reLsStart', name: 'lease_start' })}</div>
    <div class="form-grid">${amountField('Monthly rent', { id: 'reLsRent', name: 'rent_amount', required: true })}
      ${numberField('Rent due day', { id: 'reLsDue', name: 'rent_due_day', min: 1, max: 31, value: '1' })}
      ${dateField('Lease end', { id: 'reLsEnd', name: 'lease_end' })}
      ${amountField('Security deposit', { id: 'reLsDeposit', name: 'security_deposit_amount', tip: 're-security-deposit' })}
      ${notesField('Notes', { id: 'reLsNotes', name: 'notes' })}</div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="reLsSave"></button>`,
  onOpen: fillLease,
  save: saveLease,
});
ComboSelect.attach(selectOf('reLsUnit'), { placeholder: 'Pick a vacant unit' });
customerPicker(selectOf('reLsTenant'), { placeholder: 'Pick the tenant' });
activateHelpTips(leaseModal);

/**
 * The lease being changed, or null while a new one is entered. It is written on each opening, so a
 * save follows the form that was filled last.
 */
let edited: ListedLease | null = null;

export const reOpenNewLease = (): Promise<boolean> => openModal('reLeaseModal', null);
export const reEditLease = (lease: ListedLease): Promise<boolean> => openModal('reLeaseModal', lease);

/**
 * Waits for the customers before it touches the form, so that the tenant picker can show the
 * tenant when the record is filled in.
 */
async function fillLease(lease: ListedLease | null): Promise<void> {
  await customerList.load();
  edited = lease;
  document.getElementById('reLsTitle')!.textContent = lease
    ? `Lease of ${lease.property_name} ${lease.unit_label}`
    : 'New Lease';
  document.getElementById('reLsSave')!.textContent = lease ? 'Save' : 'Create Lease';
  // Hides unit, tenant and start date while editing. They stay in the form and are still read, so
  // saveLease has to drop them itself.
  document.getElementById('reLsParties')!.classList.toggle('hidden', lease !== null);
  // A new lease starts from today and an empty unit, which clears a unit picked in an earlier
  // opening.
  fillRecord(leaseModal.querySelector('form')!, lease ?? { lease_start: todayLocal(), unit_id: '' });
  // Not awaited, so the rest of the form does not wait for the units. An edit skips the request,
  // as its unit cannot be changed here.
  if (!lease) void fillWhenRead(selectOf('reLsUnit'), readVacantUnits());
}

/**
 * Builds the options from all units, keeping those without an active lease. The first option has
 * an empty value, so a form saved without a pick ends at "Pick a unit". With no vacant unit that
 * same option tells what to do first.
 */
async function readVacantUnits() {
  const units = await request<ListedUnit[]>('GET', '/api/pm/units');
  const vacant = units.filter((unit) => unit.active_lease_id === null);
  const none = 'No vacant units — add a property/unit first';
  return [
    html`<option value="">${vacant.length > 0 ? '— Select —' : none}</option>`,
    ...vacant.map((unit) => html`<option value=${unit.id}>${unit.property_name} ${unit.unit_label}</option>`),
  ];
}

/** The first of these sentences whose field is empty keeps the form open. */
function missing(checks: readonly (readonly [value: unknown, sentence: string])[]): boolean {
  // When all values are filled, find gives undefined; the empty array then makes the sentence
  // undefined too, and the result is false.
  const [, sentence] = checks.find(([value]) => !value) ?? [];
  if (sentence) showNotice(sentence, 'error');
  return sentence !== undefined;
}

async function saveLease(request_key: string): Promise<unknown> {
  // Takes the three creation fields out, so that terms holds just what may change during a lease.
  const { unit_id, tenant_customer_id, lease_start, ...terms } = readRecord(leaseModal.querySelector('form')!);
  // Checked as cents, so a rent of 0.00 becomes 0 and counts as missing, just like an empty field.
  const rent = [toCents(terms.rent_amount), 'Enter the rent'] as const;
  if (edited) {
    if (missing([rent])) return false;
    // The time stamp read with the lease goes along, as the mark of which state this edit started
    // from.
    const body = { ...terms, updated_at: edited.updated_at };
    const path = `/api/pm/leases/${edited.id}`;
    if (!(await sendUnlessChanged(body, (sent) => request('PATCH', path, sent)))) return false;
    showNotice('Lease changed', 'success');
  } else {
    // The order follows the form: with unit and rent both empty, only "Pick a unit" is shown.
    if (missing([[unit_id, 'Pick a unit'], [tenant_customer_id, 'Pick a tenant'], rent])) return false;
    // An absent start becomes today. The request key is sent with this POST only; the PATCH above
    // goes without it.
    await request('POST', '/api/pm/leases', {
      ...{ ...terms, unit_id, tenant_customer_id, lease_start: lease_start ?? todayLocal(), request_key },
    });
    // Creating the lease records the agreed deposit but collects nothing, so the notice leads to
    // the next step. A deposit of 0 or none adds no hint.
    const next = toCents(terms.security_deposit_amount)
      ? ' — use "collect deposit" on the rent roll when the deposit arrives'
      : '';
    showNotice(`Lease created${next}`, 'success');
  }
  void realEstateChanged();
}
