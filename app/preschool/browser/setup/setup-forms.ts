// The forms for a classroom and for a tuition plan. Both are retired by being set inactive.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  fillRecord,
  numberField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Classroom, TuitionPlan } from '../../common/preschool.ts';
import { preschoolChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * What the shared form needs to know of a record. `Classroom` and `TuitionPlan` both fit it by
 * their shape, without naming it.
 */
interface SetupRecord {
  id: number;
  name: string;
  is_active: boolean;
}

/**
 * A choice in a form holds text, so the flag travels as 'true' or 'false' and is turned back into
 * a boolean on saving.
 */
const activity = [
  ['true', 'Active'],
  ['false', 'Inactive'],
] as const;

/** Both forms work alike; `noun` is what they are about. */
function mountRecordForm(id: string, path: string, noun: string, activeId: string, fields: TemplateResult) {
  // Set on opening and read on saving: null means that a new record is being made. Each of the two
  // forms has its own, as each call of the function makes a new variable.
  let edited: SetupRecord | null = null;
  const modal = mountModal({
    id,
    title: html`<span></span>`,
    body: fields,
    saveText: 'Save',
    onOpen(record: SetupRecord | null) {
      edited = record;
      // The name goes in as text content, so characters such as `<` in it are shown and not read
      // as markup.
      modal.querySelector('.modal-title span')!.textContent = record ? `Edit ${record.name}` : `New ${noun}`;
      // `is_active` stands after the spread so that its text form replaces the boolean.
      fillRecord(modal.querySelector('form')!, record ? { ...record, is_active: String(record.is_active) } : {});
      // Whether it is active can be chosen for an existing record; for a new one the field is
      // hidden.
      field(activeId).closest('.field')!.classList.toggle('hidden', !record);
    },
    // The key goes along with a creation, which the server runs through `saveOnce`. A PATCH sent
    // twice merely sets the same values again.
    async save(request_key) {
      // Taken out of the record because the hidden field must not reach the server when something
      // new is created.
      const { is_active, ...record } = readRecord(modal.querySelector('form')!);
      if (edited) await request('PATCH', `${path}/${edited.id}`, { ...record, is_active: is_active === 'true' });
      else await request('POST', path, { ...record, request_key });
      showNotice('Saved', 'success');
      // Not awaited, so saving doesn't wait for the views that reload.
      void preschoolChanged();
    },
  });
  // Turns a missing record into null, the value by which `onOpen` tells a new one.
  return (record?: SetupRecord): Promise<boolean> => openModal(id, record ?? null);
}

/**
 * Runs on import, so the dialog is mounted as soon as the module is loaded. The fourth argument
 * must be the id of the Active field in the markup, and the `name` of a field is the key under
 * which its value is sent.
 */
const openRoom = mountRecordForm(
  'psRoomModal',
  '/api/preschool/classrooms',
  'Classroom',
  'psRmActive',
  html`<div class="form-grid">${textField('Name', { id: 'psRmName', name: 'name', placeholder: 'Butterflies', required: true })}
    ${textField('Age group', { id: 'psRmAges', name: 'age_group', placeholder: '3–4 years' })}
    ${numberField('Licensed capacity', { id: 'psRmCap', name: 'capacity', required: true })}
    ${numberField('Children per staff member', { id: 'psRmRatio', name: 'ratio_children_per_staff', min: 1, value: '10', required: true })}
    ${numberField('Staff assigned', { id: 'psRmStaff', name: 'staff_assigned', value: '1' })}
    ${choiceField('Active', activity, { id: 'psRmActive', name: 'is_active' })}</div>`,
);

const openPlan = mountRecordForm(
  'psPlanModal',
  '/api/preschool/plans',
  'Tuition Plan',
  'psPlActive',
  html`<div class="form-grid">${textField('Name', { id: 'psPlName', name: 'name', placeholder: 'Full Day — 5 days', required: true })}
    ${amountField('Monthly tuition', { id: 'psPlAmt', name: 'monthly_amount', required: true })}
    ${textField('Schedule', { id: 'psPlSched', name: 'schedule_description', placeholder: 'Mon–Fri 7:30am–5:30pm', wide: true })}
    ${choiceField('Active', activity, {
      ...{ id: 'psPlActive', name: 'is_active', wide: true },
      hint: 'A rate change applies from the next tuition run; invoices already created keep their amounts.',
    })}</div>`,
);

/**
 * The two wrappers narrow the type, so that a plan can't be passed to the form for rooms, or the
 * other way round.
 */
export const psOpenRoom = (room?: Classroom): Promise<boolean> => openRoom(room);
export const psOpenPlan = (plan?: TuitionPlan): Promise<boolean> => openPlan(plan);
