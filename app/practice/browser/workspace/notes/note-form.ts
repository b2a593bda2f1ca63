// The form for a note about a client.
import { draw, html } from '../../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import type { ClientNote } from '../../../common/workspace.ts';
import { notesChanged } from '../../changes.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';

/**
 * One modal serves both for a new note and for editing one. fill runs at each opening and keeps
 * the note in editedNote, by which save later tells a change from a creation. save turns the
 * fields into a body, sends it and announces the change through notesChanged, so that lists can
 * reload without this form knowing them.
 */
const modalId = 'noteModal';
const categories = {
  general: 'General',
  tax: 'Tax',
  audit: 'Audit',
  review: 'Review',
  advisory: 'Advisory',
  year_end: 'Year End',
  other: 'Other',
};

const modal = mountModal({
  id: modalId,
  title: 'Create Client Note',
  body: html`<div class="form-grid">
      <label class="field"><span>Company</span><select class="form-select" name="company_id" id="noteCompany" required></select></label>
      <label class="field"><span>Category</span><select class="form-select" name="note_category">${Object.entries(
        categories,
      ).map(([category, label]) => html`<option value=${category}>${label}</option>`)}</select></label>
    </div>
    <label class="field"><span>Note</span><textarea class="form-textarea" name="note_text" rows="6" placeholder="Enter your note here..."
      required></textarea></label>
    <label class="field"><span>Tags (comma-separated)</span><input class="form-input" name="tags" placeholder="e.g., audit, 2024, important"
      autocomplete="off"><small class="field-hint">Separate multiple tags with commas</small></label>`,
  saveText: 'Save Note',
  onOpen: fill,
  save,
});
const form = () => modal.querySelector('form')!;

let editedNote: ClientNote | null = null;

/** Without a note it is for a new one. */
export const openNoteForm = (note?: ClientNote): Promise<boolean> => openModal(modalId, note ?? null);

async function fill(note: ClientNote | null): Promise<void> {
  editedNote = note;
  // The title given at mounting is only the first one: the same modal is opened again and again,
  // so it is set anew each time.
  modal.querySelector('.modal-title')!.textContent = note ? 'Edit Note' : 'Create Client Note';
  // Drawn before fillForm, because the select can take the note's company only once its option is
  // there.
  draw(document.getElementById('noteCompany')!, clientOptions(await readClients(), 'Select Company...'));
  // The tags become one line of text, which save splits again: ["audit", "2024"] is shown as
  // "audit, 2024". A new note starts with just the open company.
  const record = note ? { ...note, tags: note.tags.join(', ') } : { company_id: state.companyId };
  // The category comes after the spread, so it wins over the one in the record. An empty or
  // missing category becomes general.
  fillForm(form(), { ...record, note_category: note?.note_category || 'general' });
}

async function save(request_key: string): Promise<boolean> {
  const { tags, company_id, ...columns } = readForm(form());
  // Spaces and empty pieces are dropped: "audit, , 2024 " gives ["audit", "2024"], and an empty
  // field gives an empty list. A tag entered twice stays twice.
  const body = {
    ...columns,
    company_id: Number(company_id),
    tags: String(tags ?? '')
      .split(',')
      .map((tag) => tag.trim())
      .filter(Boolean),
  };
  // The request key goes with a creation alone; a change names its note by the id in the path.
  if (editedNote) await request('PUT', `/api/accountant/notes/${editedNote.id}`, body);
  else await request('POST', '/api/accountant/notes', { ...body, request_key });
  showNotice(`Note ${editedNote ? 'updated' : 'created'} successfully`, 'success');
  // Reached only after the request has succeeded, so a failed save sets off no reload.
  await notesChanged();
  return true;
}
