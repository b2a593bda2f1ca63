// What is done with a matter from wherever it is listed: its status, an hour of work, the bill for all that waits.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import {
  amountField,
  amountOf,
  dateField,
  dayOf,
  formFoot,
  labelled,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { BilledWork } from '../../common/billing.ts';
import { matterStatuses } from '../../common/matters.ts';
import { mattersChanged } from '../changes.ts';
import { inWords } from '../kit.ts';

/**
 * The current status only decides which option is selected at first. Saving sends whatever is
 * selected then, even if it was not changed.
 */
export function lfChangeStatus(id: number, current: string): Promise<boolean> {
  const body = html`${labelled(
    'New status',
    html`<select class="form-select" id="lfStatusNew">${matterStatuses.map(
      (status) => html`<option value=${status} ?selected=${status === current}>${inWords(status)}</option>`,
    )}</select>`,
  )}${textField('Notes (optional)', 'lfStatusNotes')}`;
  return vxUi.openModal('Change Matter Status', body, formFoot('Save'), false, async () => {
    // Read once at saving, so that the status sent and the date chosen by it can't differ.
    const status = field('lfStatusNew').value;
    // Spreading false adds no key, so a date goes along only with its own status. Choosing closed
    // sends status, notes and closed_date; settled sends settlement_date instead; active sends no
    // date at all. The day is the one of the user's own clock.
    await request('PATCH', `/api/matters/${id}`, {
      status,
      status_notes: textOf('lfStatusNotes'),
      ...(status === 'closed' && { closed_date: todayLocal() }),
      ...(status === 'settled' && { settlement_date: todayLocal() }),
    });
    showNotice('Matter status updated', 'success');
    void mattersChanged();
  });
}

/**
 * The matter id is held by the save callback, so the form has no field for it and the entry goes
 * to the matter it was opened from.
 */
export function lfQuickTime(matter_id: number): Promise<boolean> {
  const body = html`<div class="form-grid">${dateField('Date', 'lfTimeDate')}
      ${labelled(
        'Hours',
        html`<input class="form-input amount" type="number" id="lfTimeHours" step="0.1" min="0.1" max="24" placeholder="1.5" required autofocus>`,
      )}</div>
    ${textField('Description', 'lfTimeDesc', 'Drafted motion to dismiss')}
    ${amountField('Rate override (optional)', 'lfTimeRate', false, 'Auto from matter / your billing rate')}`;
  return vxUi.openModal('Add Time Entry', body, formFoot('Save Time'), false, async (request_key) => {
    const hours = field('lfTimeHours');
    // Asked as "not above zero" because a comparison with NaN is false. An empty field turns into
    // 0 and is refused like 0 or -1, and so is text that is no number; 0.1 passes.
    if (!(Number(hours.value) > 0)) return complainAbout(hours, 'Enter hours');
    // The hours go out as typed, so "1.5" stays text and is not rounded here. The entry is
    // billable in any case, since the form has no choice for it.
    await request('POST', '/api/time-entries', {
      ...{ matter_id, entry_date: dayOf('lfTimeDate'), hours: hours.value, billable: true, request_key },
      ...{ description: textOf('lfTimeDesc'), hourly_rate: amountOf('lfTimeRate') },
    });
    showNotice('Time entry saved', 'success');
    void mattersChanged();
  });
}

/**
 * Works without a form: a question, one request, a notice. The server gathers the time and costs;
 * nothing is chosen or added up here.
 */
export async function lfBillWip(matterId: number): Promise<void> {
  const message =
    'Pull all unbilled time and costs on this matter into a DRAFT invoice? You can review and edit it before sending.';
  // Declining ends it before a key is made or anything is sent.
  if (!(await confirmDialog({ title: 'Bill unbilled work', message, confirmText: 'Create draft' }))) return;
  // There is no form to supply a key as in lfQuickTime, so one is made for each confirmed run.
  const { invoice, line_count, warning } = await request<BilledWork>('POST', `/api/matters/${matterId}/bill-wip`, {
    request_key: newRequestKey(),
  });
  const created = `Draft invoice ${invoice.invoice_number} created (${line_count} lines, ${formatCurrency(invoice.total_amount)})`;
  // A warning does not mean failure: the draft exists, and the notice names it first and then adds
  // the warning. Only the tone changes, from success to warning.
  showNotice(warning ? `${created} — ${warning}` : created, warning ? 'warning' : 'success');
  // Awaited here, unlike after the two forms, so the caller's promise settles only once this call
  // is through.
  await mattersChanged();
}
