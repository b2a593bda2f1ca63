// What the accountant has noted about clients.
import { deleteRecord } from '../../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { whileShown } from '../../../../frame/browser/view.ts';
import type { ClientNote } from '../../../common/workspace.ts';
import { onNotesChanged } from '../../changes.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';
import { loadList } from '../section-loading.ts';

/**
 * Lists the notes about clients, filtered by company, and lets them be added, edited, resolved and
 * deleted. Every change ends in loadClientNotes, which reads the notes again, keeps them here and
 * redraws the section. A note saved in the form gets there through onNotesChanged, while resolving
 * and deleting call it themselves. Editing is given only an id and looks it up in the kept list,
 * so it works for loaded notes alone.
 */
let clientNotesData: readonly ClientNote[] = [];
/**
 * Outlives the redraws, so a reload after a change keeps the filter.
 */
let chosenCompany = '';

// The arrow function passes nothing on; an argument from the caller would otherwise be taken for
// the filters.
onNotesChanged(whileShown('practice', () => loadClientNotes()));

/**
 * Takes no parameter, so the click event of the Add button is dropped here and cannot be mistaken
 * for a note to edit.
 */
export async function showCreateNoteModal(): Promise<void> {
  await (await import('./note-form.ts')).openNoteForm();
}

/**
 * An id that is not in the loaded list ends with the notice from findNote, and no form opens.
 */
export async function showEditNoteModal(noteId: number): Promise<void> {
  const note = findNote(noteId);
  if (note) await (await import('./note-form.ts')).openNoteForm(note);
}

/**
 * The default is worked out at each call, so it holds the company chosen by then: "5" asks for
 * company_id=5. Filters that are passed replace it as a whole.
 */
export async function loadClientNotes(filters: Record<string, string> = { company_id: chosenCompany }): Promise<void> {
  // When the companies cannot be read, the filter goes without them, but the notes are still
  // loaded.
  const clients = await readClients().catch(() => []);
  await loadList<{ notes: ClientNote[] }>(
    'client-notes',
    `/api/accountant/notes?${new URLSearchParams(filters)}`,
    'Failed to load client notes',
    ({ notes }, section) => {
      // Runs only once an answer has come, so after a failed reading the kept list and the cards
      // on screen still belong together.
      clientNotesData = notes ?? [];
      draw(
        section,
        html`<div class="toolbar"><h2 class="card-title">Client Notes & Workpapers</h2><span class="spacer"></span>
            <select class="form-select" aria-label="Filter by Company" @change=${filterByCompany}>${clientOptions(clients, 'All Companies')}</select>
            <button type="button" class="btn btn-primary" @click=${showCreateNoteModal}>${icon('add')}Add Note</button></div>
          ${
            clientNotesData.length > 0
              ? html`<div class="practice-cards">${clientNotesData.map(noteCard)}</div>`
              : html`<p>No notes found. Add your first note to get started.</p>`
          }`,
      );
      // The choice is set after drawing, when the options for it exist.
      section.querySelector('select')!.value = chosenCompany;
    },
  );
}

async function filterByCompany({ currentTarget }: Event): Promise<void> {
  // The choice has to be stored first, as loadClientNotes takes its filter from it.
  chosenCompany = (currentTarget as HTMLSelectElement).value;
  await loadClientNotes();
}

function findNote(id: number): ClientNote | undefined {
  const note = clientNotesData.find((listed) => listed.id === id);
  if (!note) showNotice('Note not found', 'error');
  return note;
}

function noteCard(note: ClientNote): TemplateResult {
  // The default stands in for an undefined name only; null would pass through.
  const { id, company_name: company = 'Unknown', is_resolved: isResolved, tags } = note;
  return html`<article class="card" aria-label="Note about ${company}">
    <div class="toolbar"><h3 class="card-title">${company}</h3><span class="spacer"></span>
      <span class="text-muted text-small">${new Date(note.created_at).toLocaleDateString()}</span></div>
    <p class="practice-text">${note.note_text}</p>
    ${tags.length > 0 ? html`<div class="toolbar">${tags.map((tag) => html`<span class="badge">${tag}</span>`)}</div>` : nothing}
    <div class="toolbar">
      ${
        isResolved
          ? html`<span class="status status-paid">Resolved</span>`
          : html`<button type="button" class="btn btn-small" @click=${() => resolveNote(id)}>${icon('done')}Mark Resolved</button>`
      }
      <button type="button" class="btn btn-small btn-quiet" @click=${() => showEditNoteModal(id)}>Edit</button><span class="spacer"></span>
      <button type="button" class="row-button delete" title="Delete" aria-label="Delete the note about ${company}"
        @click=${() => remove(id)}>${icon('delete')}</button>
    </div></article>`;
}

/**
 * Only the request is inside the try, so the error notice speaks of the mark and not of the
 * reload. After a failure the card keeps its button, and the user can press it again.
 */
export async function resolveNote(noteId: number): Promise<void> {
  try {
    await request('PATCH', `/api/accountant/notes/${noteId}`, { is_resolved: true });
  } catch {
    showNotice('Failed to resolve note', 'error');
    return;
  }
  showNotice('Note marked as resolved', 'success');
  await loadClientNotes();
}

async function remove(id: number): Promise<void> {
  // The list is read again only if deleteRecord answers true; otherwise the card stays.
  if (await deleteRecord(`/api/accountant/notes/${id}`, 'note', 'Delete this note?')) await loadClientNotes();
}
