// The programs of a non-profit, in the settings.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { draw, html } from '../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import type { ListedProgram } from '../common/programs.ts';

const path = '/api/nonprofit-programs';
/**
 * Where the list was last drawn. Saving and deleting redraw it there without having to know the
 * place.
 */
let container: HTMLElement | null = null;
/**
 * The program in the dialog, or null for a new one. `onOpen` sets it at each opening, and `save`
 * chooses by it between changing and creating.
 */
let stored: ListedProgram | null = null;

/**
 * Mounted once, when the module loads. The callbacks use `modal` themselves, so they can only run
 * after `mountModal` has returned.
 */
const modal = mountModal({
  id: 'programModal',
  title: 'Program',
  size: 'small',
  body: html`<div class="stack"><label class="field"><span>Name</span><input class="form-input" name="name" required></label>
    <label class="field"><span>Description</span><input class="form-input" name="description"></label>
    <label class="checkbox"><input type="checkbox" name="is_active"> Accounts can be kept for it</label></div>`,
  onOpen(program?: ListedProgram) {
    stored = program ?? null;
    // A new program starts with the box ticked; an existing one fills the form from a copy of its
    // fields.
    fillForm(modal.querySelector('form')!, program ? { ...program } : { is_active: true });
  },
  async save(request_key) {
    const body = readForm(modal.querySelector('form')!);
    // A change is addressed by the stored id. Only a creation sends the `request_key` along with
    // the fields. If either request fails, the notice and the redrawing below are skipped.
    if (stored) await request('PATCH', `${path}/${stored.id}`, body);
    else await request('POST', path, { ...body, request_key });
    showNotice('Program saved', 'success');
    await showPrograms();
  },
});

/**
 * The default is read at each call, so a call without a place means the last one used. Before the
 * list was ever shown there is none, and nothing is requested.
 */
export async function showPrograms(into = container): Promise<void> {
  if (!into) return;
  container = into;
  // Inactive programs are asked for too, otherwise nobody could reach them here to make them
  // active again.
  const { programs } = await request('GET', `${path}?include_inactive=true`);
  draw(
    into,
    html`<div class="setting"><p class="text-muted">What the organization exists to do. Accounts say in their form which program they are kept for.</p></div>
      ${(programs as ListedProgram[]).map(
        (program) => html`<div class="setting"><div><strong>${program.name}</strong>
            <p class="text-muted">${[program.description, countOf(program.account_count, 'account'), program.is_active ? '' : 'inactive'].filter(Boolean).join(' · ')}</p></div>
          <div class="toolbar"><button type="button" class="btn btn-quiet writes" aria-label="Edit ${program.name}"
              @click=${() => openModal('programModal', program)}>Edit</button>
            <button type="button" class="btn btn-quiet writes" aria-label="Delete ${program.name}" @click=${() => remove(program)}>Delete</button></div></div>`,
      )}
      <div class="setting"><button type="button" class="btn writes" @click=${() => openModal('programModal')}>${icon('add')}Program</button></div>`,
  );
}

async function remove({ id, name }: ListedProgram): Promise<void> {
  // The list is read anew only when `deleteRecord` answers that something was deleted; otherwise
  // it stays as drawn.
  if (await deleteRecord(`${path}/${id}`, 'program', `Delete the program ${name}?`)) await showPrograms();
}
