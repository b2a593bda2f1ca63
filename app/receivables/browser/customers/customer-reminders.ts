// When a customer is reminded of payments, in place of what the company's settings say. Every choice is saved at once.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';

/**
 * Shows and saves when one customer is reminded, where null for the days means that the usual
 * settings apply. The fields are drawn hidden and stay so until the settings of the current
 * customer have been read. A module variable remembers that customer, since the change handlers
 * get no id, and each change sends all three settings together, read back from the fields.
 */
interface ReminderSettings {
  enabled: boolean;
  days_before_due: number | null;
  days_after_due: number[] | null;
}

const usualDaysBefore = ['1', '3', '7', '14'];
/**
 * Each choice is a list of days joined by commas, the same form that a stored list is turned into
 * when it is read.
 */
const usualDaysAfter = ['1', '7', '7,14', '7,14,30'];

/**
 * Null until the first load, and then the customer that a save goes to.
 */
let customerId: number | null = null;

export function reminderFields(): Content {
  // Builds one select of days. The empty value stands for the company's own setting and is saved
  // as null.
  const days = (id: string, label: string, choices: readonly string[]) =>
    html`<label class="field"><span>${label}</span><select class="form-select" id=${id} @change=${saveCustomerReminderSettings}>
      <option value="">As usual</option>${choices.map((each) => html`<option value=${each}>${daysText(each)}</option>`)}
    </select></label>`;
  return html`<section class="hidden" id="customerReminders">
    <h2>Payment reminders <span id="customerReminderStatus"></span></h2>
    <label class="checkbox"><input type="checkbox" id="customerReminderEnabled" @change=${toggleCustomerReminders}>
      Send reminders to this customer</label>
    <div class="form-grid">${days('customerReminderDaysBefore', 'Before due', usualDaysBefore)}
      ${days('customerReminderDaysAfter', 'After due', usualDaysAfter)}</div></section>`;
}

export async function loadCustomerReminderSettings(id: number): Promise<void> {
  // Another customer's settings must not stay in sight while the new ones are read, because a
  // change made then would be saved under the new id. Loading the same customer again leaves the
  // section visible.
  if (id !== customerId) section().classList.add('hidden');
  customerId = id;
  let settings: ReminderSettings | undefined;
  try {
    const reading = request<ReminderSettings>('GET', `/api/customers/${id}/reminder-settings`);
    settings = await latest(section(), reading);
  } catch (error) {
    // Only logged, so the rest of the customer's view isn't disturbed. After a change of customer
    // the section stays hidden.
    console.error('The reminder settings could not be read:', error);
    return;
  }
  if (!settings) return;
  // Only an explicit false switches reminders off; a missing value counts as on.
  field('customerReminderEnabled').checked = settings.enabled !== false;
  choose('customerReminderDaysBefore', settings.days_before_due?.toString());
  // A stored [7, 14] becomes '7,14', which matches one of the usual choices. Null becomes
  // undefined and then the empty value, "As usual".
  choose('customerReminderDaysAfter', settings.days_after_due?.join(','));
  // Those who may not write still see the settings but can't change them.
  for (const control of section().querySelectorAll<HTMLInputElement>('input, select')) control.disabled = !mayWrite();
  showStatus();
  section().classList.remove('hidden');
}

export async function toggleCustomerReminders(): Promise<void> {
  // The label follows the checkbox at once, without waiting for the save.
  showStatus();
  await saveCustomerReminderSettings();
}

export async function saveCustomerReminderSettings(): Promise<void> {
  if (customerId === null) return;
  const before = field('customerReminderDaysBefore').value;
  const after = field('customerReminderDaysAfter').value;
  // A choice of '7,14,30' is sent as [7, 14, 30] and an empty one as null. The test for empty text
  // is needed because Number('') would give 0 days.
  const settings: ReminderSettings = {
    enabled: field('customerReminderEnabled').checked,
    days_before_due: before === '' ? null : Number(before),
    days_after_due: after === '' ? null : after.split(',').map(Number),
  };
  try {
    await request('PUT', `/api/customers/${customerId}/reminder-settings`, settings);
    showNotice('Reminder settings saved', 'success');
  } catch (error) {
    // The fields keep what the user chose, even though it wasn't saved.
    showFailure(error, '', 'Failed to save reminder settings');
  }
}

/**
 * Looked up on each call, because the section isn't in the document yet when this module loads.
 */
const section = () => document.getElementById('customerReminders')!;

/** Also what was chosen elsewhere and isn't among the usual choices. */
function choose(id: string, value = ''): void {
  chooseStored(document.getElementById(id) as HTMLSelectElement, value, daysText(value));
}

/**
 * '1' gives "1 day" and '7,14' gives "7, 14 days".
 */
function daysText(days: string): string {
  return days === '1' ? '1 day' : `${days.replaceAll(',', ', ')} days`;
}

function showStatus(): void {
  const isEnabled = field('customerReminderEnabled').checked;
  draw(
    document.getElementById('customerReminderStatus')!,
    html`<span class="status ${isEnabled ? 'status-paid' : 'status-void'}">${isEnabled ? 'Enabled' : 'Disabled'}</span>`,
  );
}
