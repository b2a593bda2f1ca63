// The form for hours that an accountant has worked for a client.
import { draw, html } from '../../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { centsToDecimal, toCents } from '../../../../frame/common/money.ts';
import type { AccountantTimeEntry } from '../../../common/workspace.ts';
import { hoursChanged } from '../../changes.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';

const modalId = 'accountantTimeModal';

/**
 * The rate has an id but no name, unlike the other fields, for it is written and read apart from
 * them as an amount in cents. The limits on hours let the browser turn down zero and steps finer
 * than a hundredth.
 */
const modal = mountModal({
  id: modalId,
  title: 'Record time',
  body: html`<div class="form-grid">
      <label class="field"><span>Company</span><select class="form-select" name="company_id" id="accountantTimeCompany" required></select></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" name="entry_date" required></label>
      <label class="field"><span>Hours</span><input class="form-input amount" type="number" name="hours" min="0.01" max="999999" step="0.01" required></label>
      <label class="field"><span>Hourly rate</span><input class="form-input amount amount-field" id="accountantTimeRate" inputmode="decimal" autocomplete="off"></label>
    </div>
    <label class="field"><span>Work</span><textarea class="form-textarea" name="description" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});
const form = () => modal.querySelector('form')!;

/**
 * Undefined while new hours are being entered. It is set on each opening, as save chooses by it
 * between updating and creating.
 */
let edited: AccountantTimeEntry | undefined;

export const openAccountantTimeForm = (entry?: AccountantTimeEntry): Promise<boolean> => openModal(modalId, entry);

/**
 * Makes the shared modal fit for this entry, including the lock on the company, which must be
 * lifted again when new hours follow an edit.
 */
async function fill(entry?: AccountantTimeEntry): Promise<void> {
  edited = entry;
  modal.querySelector('.modal-title')!.textContent = entry ? 'Edit time' : 'Record time';
  // Comes before fillForm, because a company can be selected only once its option exists.
  draw(document.getElementById('accountantTimeCompany')!, clientOptions(await readClients(), 'Select Company...'));
  // New hours start with the open company and today's date.
  fillForm(form(), { ...(entry ?? { company_id: state.companyId, entry_date: todayLocal() }) });
  // Hours stay with the client for whom they were recorded.
  field('accountantTimeCompany').disabled = entry !== undefined;
  // Without a rate of its own, the entry still gets this call, so that the rate of the previous
  // opening doesn't stay in the field.
  writeAmountField(field('accountantTimeRate'), toCents(entry?.hourly_rate));
}

async function save(request_key: string): Promise<boolean> {
  // Null stands for a rate that isn't given and is sent as null, which differs from a rate of 0.
  const cents = readAmountField(field('accountantTimeRate'));
  // The rate is added after the form's columns, so it would win over one of the same name. A rate
  // of 85.50 is held as 8550 cents and turned back into a decimal here.
  const columns = { ...readForm(form()), hourly_rate: cents === null ? null : centsToDecimal(cents) };
  if (edited) {
    // The form has no field for is_billed, so the update hands on the value that the entry came
    // with.
    await request('PUT', `/api/accountant/time-entries/${edited.id}`, { ...columns, is_billed: edited.is_billed });
  } else {
    // New hours have no id to address, so the request_key goes with them.
    await request('POST', '/api/accountant/time-entries', { ...columns, request_key });
  }
  showNotice('Time recorded', 'success');
  // Lets whatever shows hours load them again before the form reports success.
  await hoursChanged();
  return true;
}
