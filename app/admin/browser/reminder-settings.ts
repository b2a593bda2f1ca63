// The block of the settings that says whether and when customers are reminded of what they owe.
import { draw, html } from '../../frame/browser/draw.ts';
import { field, lockWhile } from '../../frame/browser/form.ts';
import { switchRow } from '../../frame/browser/main-app/setting-row.ts';
import { request } from '../../frame/browser/request.ts';
import { mayWrite, state } from '../../frame/browser/state.ts';

/**
 * As the server answers. Missing or null days mean that nothing was chosen yet, and
 * loadReminderSettings fills in the usual ones.
 */
interface ReminderSettings {
  enabled: boolean;
  days_before_due: number | null;
  days_after_due?: number[] | null;
}

const usualDaysBefore = 3;
/**
 * Decides which boxes are drawn, which of them are ticked on loading and which days are sent. It
 * also serves as the default, so a new day needs to be added only here.
 */
const overdueDays = [7, 14, 30];
const messageMs = 3000;

/**
 * Belongs to the latest success message, so that a further save can cancel its removal.
 */
let messageTimer: ReturnType<typeof setTimeout> | undefined;

/** Draws the block of the settings. */
export async function showReminderSettings(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`${switchRow({
      id: 'reminderEnabled',
      title: 'Remind customers of their invoices by e-mail',
      hint: 'Each customer can have days of their own.',
      onChange: showOptions,
    })}
      <div class="setting" id="reminderOptionsSection"><strong>When</strong>
        <span class="toolbar"><input class="form-input reminder-days" type="number" id="reminderDaysBefore" min="1" max="365" step="1"
          aria-label="Days before the due date"> days before the due date, and
          ${overdueDays.map(
            (days) => html`<label class="checkbox"><input type="checkbox" id="reminderOverdue${days}"> ${days}</label>`,
          )} days after it</span></div>
      <div class="save-bar writes"><span id="reminderSaveMessage" role="status"></span>
        <button type="button" class="btn btn-primary" @click=${saveReminderSettings}>Save</button></div>`,
  );
  // The inputs exist only once draw has run. Whoever may not write sees the settings but can't
  // change them.
  for (const input of container.querySelectorAll('input')) input.disabled = !mayWrite();
  // Loading finds the fields by their ids, so it has to start after the drawing.
  await lockWhile(container, loadReminderSettings());
}

export async function loadReminderSettings(): Promise<void> {
  // Without an open company there is no address to ask, and the fields stay as they were drawn.
  if (state.companyId === null) return;
  const settings = await request<ReminderSettings>('GET', address());
  // Only a missing list means all three days. An empty one is a choice, and leaves every box
  // unticked.
  const daysAfter = settings.days_after_due ?? overdueDays;
  field('reminderEnabled').checked = settings.enabled === true;
  // Here zero counts as missing too, so both null and 0 show 3.
  field('reminderDaysBefore').value = String(settings.days_before_due || usualDaysBefore);
  for (const days of overdueDays) field(`reminderOverdue${days}`).checked = daysAfter.includes(days);
  showOptions();
}

/**
 * Failures end here as a message and are not passed on to the caller.
 */
export async function saveReminderSettings(): Promise<void> {
  showOptions();
  // Otherwise the timer of a save two seconds ago would wipe the new message after one second.
  clearTimeout(messageTimer);
  const message = document.getElementById('reminderSaveMessage')!;
  try {
    // Sends all settings, even those hidden while reminders are off. An empty or unreadable number
    // of days becomes 3, and the ticks for 7 and 30 become [7, 30].
    await request('PUT', address(), {
      enabled: field('reminderEnabled').checked,
      days_before_due: Number.parseInt(field('reminderDaysBefore').value, 10) || usualDaysBefore,
      days_after_due: overdueDays.filter((days) => field(`reminderOverdue${days}`).checked),
    });
    message.textContent = 'Reminder settings saved';
    messageTimer = setTimeout(() => (message.textContent = ''), messageMs);
  } catch (error) {
    // No timer is set on this path, so the failure stays visible until the next save.
    console.error('The reminder settings could not be saved:', error);
    message.textContent = 'Failed to save settings';
  }
}

/**
 * Only hides the options. Their values remain in the fields and return when the switch is turned
 * on again.
 */
function showOptions(): void {
  const isEnabled = field('reminderEnabled').checked;
  document.getElementById('reminderOptionsSection')!.classList.toggle('hidden', !isEnabled);
}

function address(): string {
  return `/api/companies/${state.companyId}/reminder-settings`;
}
