// The form for an agreement under which a client pays up front.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { customerChoice, customerSelect, fillCustomerChoice } from '../../../parties/browser/customer-choice.ts';
import type { Retainer } from '../../common/retainers.ts';
import { retainersChanged } from '../changes.ts';

/**
 * One dialog serves both for writing a new retainer and for changing one. openRetainerModal passes
 * the retainer or null to fill, which keeps it in `edited` and sets every field from it or from a
 * default. save reads the fields back and lets `edited` decide between updating and creating.
 * Afterwards it calls retainersChanged, so that lists which follow the retainers can load again.
 */
const modalId = 'retainerModal';
const frequencies = ['weekly', 'monthly', 'quarterly', 'yearly', 'once'];
/**
 * The value stays in lower case as the server gets it, and just the label is capitalized:
 * "monthly" is shown as "Monthly". This must stand above mountModal, whose body calls it at once;
 * fill, save and showThreshold may stand below, being function declarations.
 */
const options = (values: readonly string[]) =>
  values.map((value) => html`<option value=${value}>${capitalize(value)}</option>`);

const modal = mountModal({
  id: modalId,
  title: 'New Retainer',
  body: html`<div class="field"><label class="field-label" for="retainerCustomer">Client</label>
      ${customerSelect('retainerCustomer', 'customer_id')}</div>
    <label class="field"><span>Name</span><input class="form-input" id="retainerName" maxlength="200" autocomplete="off" required></label>
    <div class="form-grid">
      <label class="field"><span>Amount</span>
        <input class="form-input amount amount-field" id="retainerAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Every</span><select class="form-select" id="retainerFrequency">${options(frequencies)}</select></label>
      <label class="field"><span>Begins</span><input class="form-input" type="date" id="retainerStart" required></label>
      <label class="field" id="retainerStatusRow"><span>Status</span>
        <select class="form-select" id="retainerStatus">${options(['active', 'paused', 'completed'])}</select></label>
    </div>
    <label class="checkbox"><input type="checkbox" id="retainerReplenish" @change=${showThreshold}> To be filled up again</label>
    <label class="field" id="retainerThresholdRow"><span>When less is left than</span>
      <input class="form-input amount amount-field" id="retainerThreshold" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="retainerNotes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});

const customer = document.getElementById('retainerCustomer') as HTMLSelectElement;
/**
 * Null means that a new retainer is being written. fill sets it at each opening, so an earlier
 * edit cannot leak into the next save.
 */
let edited: Retainer | null = null;
customerChoice(customer);

export function openRetainerModal(retainer?: Retainer): Promise<boolean> {
  return openModal(modalId, retainer ?? null);
}

async function fill(retainer: Retainer | null): Promise<void> {
  edited = retainer;
  // The reset comes before the values are written, as it would put the fields back to their
  // defaults.
  modal.querySelector('form')!.reset();
  modal.querySelector('.modal-title')!.textContent = retainer ? 'Edit Retainer' : 'New Retainer';
  // Awaited before the other fields are set. The customer's id and name are both handed over, so
  // the choice can show the client of an existing retainer.
  await fillCustomerChoice(customer, retainer?.customer_id ?? null, retainer?.customer_name);
  field('retainerName').value = retainer?.retainer_name ?? '';
  writeAmountField(field('retainerAmount'), toCents(retainer?.retainer_amount));
  field('retainerFrequency').value = retainer?.billing_frequency ?? 'monthly';
  // A new retainer begins today by the user's own calendar, unless another date is entered.
  field('retainerStart').value = retainer?.start_date ?? todayLocal();
  field('retainerStatus').value = retainer?.status ?? 'active';
  field('retainerReplenish').checked = retainer?.auto_replenish === true;
  writeAmountField(field('retainerThreshold'), toCents(retainer?.replenish_threshold));
  field('retainerNotes').value = retainer?.notes ?? '';
  // For whom it is and since when stays as it was agreed.
  customer.disabled = retainer !== null;
  // save leaves the customer and the start date out of an update, so an open field here would take
  // changes that are never sent.
  field('retainerStart').disabled = retainer !== null;
  // A new retainer has no status to choose, and save sends the status with updates alone.
  document.getElementById('retainerStatusRow')!.classList.toggle('hidden', retainer === null);
  // Neither the reset nor setting `checked` from script fires a change event, so the threshold row
  // has to be brought in line by hand.
  showThreshold();
}

/**
 * Hides the row but keeps its value, so ticking the box again brings back the number that was
 * typed. save must therefore look at the box and not just at the field.
 */
function showThreshold(): void {
  const isFilledUp = field('retainerReplenish').checked;
  document.getElementById('retainerThresholdRow')!.classList.toggle('hidden', !isFilledUp);
}

async function save(requestKey: string): Promise<boolean> {
  // An amount that cannot be read counts as 0 and is refused together with zero and negative ones.
  const cents = readAmountField(field('retainerAmount')) ?? 0;
  if (cents <= 0) return complainAbout(field('retainerAmount'), 'Client, name, and amount are required');
  // Read only while the box is ticked. A number left in the hidden row is dropped, and null goes
  // out in its place.
  const threshold = field('retainerReplenish').checked ? readAmountField(field('retainerThreshold')) : null;
  // Holds what creating and updating have in common. A threshold of null or 0 passes through `&&`
  // unchanged, and any other is turned from cents into a decimal.
  const body = {
    retainer_name: field('retainerName').value.trim(),
    retainer_amount: centsToDecimal(cents),
    billing_frequency: field('retainerFrequency').value,
    auto_replenish: field('retainerReplenish').checked,
    replenish_threshold: threshold && centsToDecimal(threshold),
    notes: field('retainerNotes').value.trim() || null,
  };
  // The status travels with an update, while customer, start date and request key belong to
  // creation alone. If the request throws, neither the notice nor the refresh below happens.
  if (edited) await request('PUT', `/api/retainers/${edited.id}`, { ...body, status: field('retainerStatus').value });
  else {
    const start = { customer_id: Number(customer.value), start_date: field('retainerStart').value };
    await request('POST', '/api/retainers', { ...body, ...start, request_key: requestKey });
  }
  showNotice(edited ? 'Retainer updated' : 'Retainer created!', 'success');
  // Awaited, so save reports success after those who follow the retainers have been told.
  await retainersChanged();
  return true;
}
