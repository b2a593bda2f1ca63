// Hours and days on which nobody can come, although the company usually works.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { dateField, labelled, notesField, textField } from '../../../frame/browser/form-fields.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { BlockedTime } from '../../common/appointments.ts';
import { appointmentsChanged } from './changes.ts';

/**
 * Keeps one modal for entering and changing blocked time. openBlockedTime hands a block, or
 * nothing, to onOpen, which remembers it in edited; save and remove then work on that. A new entry
 * may span several days and is stored as one record a day, while an existing record is changed
 * alone. After a save or a deletion appointmentsChanged tells the views that show these times.
 */
const id = 'dovariBlockedTimeModal';
let edited: BlockedTime | undefined;
/** A summer's holidays. */
const mostDays = 62;

const time = (label: string, name: string) =>
  labelled(label, html`<input class="form-input" type="time" name=${name}>`);

const modal = mountModal({
  id,
  title: 'Block time',
  size: 'small',
  body: html`${textField('Reason', { name: 'title', required: true, placeholder: 'Holiday' })}
    <div class="form-grid">${dateField('Date', { name: 'blocked_date', required: true })}
      ${dateField('Last day', { id: 'dovariBlockUntil', hint: 'For several days' })}</div>
    <div class="form-grid">${time('From', 'start_time')}${time('To', 'end_time')}</div>
    <p class="text-muted">Without times it is the whole day. Customers cannot book it online.</p>
    ${notesField('Notes', { name: 'notes' })}
    <button type="button" class="btn btn-quiet hidden" id="dovariDeleteBlock" @click=${remove}>Delete</button>`,
  onOpen(block?: BlockedTime) {
    edited = block;
    // Today is the date of a new entry; a block that is given overrides it, as its fields are
    // spread last.
    fillForm(modal.querySelector('form')!, { blocked_date: todayLocal(), ...block });
    document.getElementById('dovariDeleteBlock')!.classList.toggle('hidden', !block);
    // An edited block is a single day, so its last day is blank and hidden, which makes save take
    // the first day for the last.
    field('dovariBlockUntil').value = '';
    field('dovariBlockUntil')
      .closest('.field')!
      .classList.toggle('hidden', block !== undefined);
  },
  async save(request_key) {
    const body = readForm(modal.querySelector('form')!);
    const first = String(body.blocked_date);
    const last = field('dovariBlockUntil').value || first;
    // Dates written year first sort as text in the order of time. Both ends count: from 1 July the
    // latest last day is 31 August, 61 days on and so the 62nd day.
    if (last < first || last > addDays(first, mostDays - 1))
      return complainAbout(field('dovariBlockUntil'), `Choose a day within ${mostDays} days from the first`);
    if (edited) await request('PUT', `/api/dovari/blocked-times/${edited.id}`, body);
    else
      for (let date = first; date <= last; date = addDays(date, 1)) {
        // One save sends a request for each day, so the date is added to request_key to keep the
        // keys apart.
        const day = { ...body, blocked_date: date, request_key: `${request_key} ${date}` };
        await request('POST', '/api/dovari/blocked-times', day);
      }
    showNotice('Time blocked', 'success');
    await appointmentsChanged();
    return undefined;
  },
});

export const openBlockedTime = (block?: BlockedTime): Promise<boolean> => openModal(id, block);

async function remove(): Promise<void> {
  // The button is hidden unless a block is open, so edited is set here.
  const { id: blockId, title } = edited!;
  if (!(await deleteRecord(`/api/dovari/blocked-times/${blockId}`, 'blocked time', `Delete "${title}"?`))) return;
  // A deletion does not pass through save, so the modal is marked as saved before it closes.
  markModalSaved(id);
  await closeModal(id);
  await appointmentsChanged();
}
