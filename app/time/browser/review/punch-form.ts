// Corrects the times of a punch: somebody forgot to clock out, or came in by another door.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { localDateStr } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedPunch } from '../../common/time-clock.ts';

/**
 * Fills a dialog with one punch's times and note and sends the corrections as a PATCH. The dialog
 * is mounted once, when the module loads, so the punch and the callback sit in module variables:
 * openPunchForm sets both before it opens the dialog, and onOpen and save read them. Times reach
 * the fields through fieldTime and come back through readTime.
 */
let punch: ListedPunch;
let onSaved: () => unknown;

mountModal({
  id: 'punchEditModal',
  title: html`<span id="tcaEditTitle"></span>`,
  size: 'small',
  body: html`<label class="field"><span>Clock In</span><input class="form-input" type="datetime-local" id="tcaEditIn"></label>
    <label class="field"><span>Clock Out</span><input class="form-input" type="datetime-local" id="tcaEditOut"></label>
    <label class="field"><span>Manager Note</span><textarea class="form-textarea" id="tcaEditNote"
      placeholder="Optional note for the audit trail"></textarea></label>`,
  onOpen() {
    document.getElementById('tcaEditTitle')!.textContent = `Edit Punch — ${punch.first_name} ${punch.last_name}`;
    field('tcaEditIn').value = fieldTime(punch.punch_in_at);
    field('tcaEditOut').value = fieldTime(punch.punch_out_at);
    field('tcaEditNote').value = punch.manager_note ?? '';
  },
  async save() {
    // Only the start is compulsory. An empty end goes out as null, so the punch can stay open.
    if (!field('tcaEditIn').value) return complainAbout(field('tcaEditIn'), 'Please enter when the shift began');
    const body = {
      punch_in_at: readTime('tcaEditIn', punch.punch_in_at),
      punch_out_at: readTime('tcaEditOut', punch.punch_out_at),
      manager_note: field('tcaEditNote').value.trim() || null,
      updated_at: punch.updated_at,
    };
    const saved = await sendUnlessChanged(body, (sent) =>
      request('PATCH', `/api/time-clock/punches/${punch.id}`, sent),
    );
    if (!saved) return false;
    showNotice('Punch updated', 'success');
    // Not awaited: the save counts as done whatever the callback takes.
    void onSaved();
    return true;
  },
});

export function openPunchForm(edited: ListedPunch, afterwards: () => unknown): Promise<boolean> {
  punch = edited;
  onSaved = afterwards;
  return openModal('punchEditModal');
}

/** '2027-01-31T08:05', in the time of whoever looks at it. */
function fieldTime(moment: string | null): string {
  if (!moment) return '';
  const date = new Date(moment);
  const digits = (value: number) => String(value).padStart(2, '0');
  return `${localDateStr(date)}T${digits(date.getHours())}:${digits(date.getMinutes())}`;
}

/** A time that nobody has changed keeps its seconds. */
function readTime(id: string, stored: string | null): string | null {
  const { value } = field(id);
  // The fields stop at minutes: a stored 08:00:30 shows as T08:00, and converting that back would
  // give 08:00:00. Equal text therefore returns the stored string itself.
  if (value === fieldTime(stored)) return stored;
  // Text without a zone is read as local time, and toISOString turns it into UTC.
  return value ? new Date(value).toISOString() : null;
}
