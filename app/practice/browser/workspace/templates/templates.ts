// Patterns of adjusting entries: the accountant's own, and those of the system.
import { deleteRecord } from '../../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { state } from '../../../../frame/browser/state.ts';
import { whileShown } from '../../../../frame/browser/view.ts';
import { capitalizeFirst } from '../../../../frame/common/words.ts';
import type { EntryTemplate } from '../../../common/entry-templates.ts';
import { onTemplatesChanged } from '../../changes.ts';
import { loadList } from '../section-loading.ts';

/**
 * The templates of the latest load. The cards are drawn from it, and editing and applying look
 * their template up in it by id.
 */
let adjustingTemplatesData: readonly EntryTemplate[] = [];

// Runs once, on import. The loader takes no parameters, so it can be passed as it is. It is a
// function declaration and thus exists already, though it stands further down.
onTemplatesChanged(whileShown('practice', loadAdjustingTemplates));

export async function showCreateTemplateModal(): Promise<void> {
  await (await import('./template-form.ts')).openTemplateForm();
}

/**
 * Gives the form the template as it was last loaded, without asking the server again. The form
 * reads it and keeps its changes in its own fields, so cancelling leaves this list as it was.
 */
export async function showEditTemplateModal(templateId: number): Promise<void> {
  const template = findListed(templateId);
  if (template) await (await import('./template-form.ts')).openTemplateForm(template);
}

/**
 * Needs both a listed template and an open company, and says which is lacking. The company that
 * receives the entry is then chosen in the form itself and may be another one.
 */
export async function applyTemplate(templateId: number): Promise<void> {
  const template = findListed(templateId);
  if (!template) return;
  if (state.companyId === null) showNotice('Please select a company first', 'error');
  else await (await import('./template-applying.ts')).openApplyForm(template);
}

/**
 * Also serves as the refresh after a change: the whole section is drawn anew from the answer.
 */
export async function loadAdjustingTemplates(): Promise<void> {
  await loadList<{ templates: EntryTemplate[] }>(
    'adjusting-templates',
    '/api/accountant/templates',
    'Failed to load adjusting entry templates',
    ({ templates }, section) => {
      // Has to be set before the drawing, because templatesSection takes no argument and reads
      // this variable. A missing list shows the same text as an empty one.
      adjustingTemplatesData = templates ?? [];
      draw(section, templatesSection());
    },
  );
}

/** One of those on screen; undefined, which the user is told, when it isn't there. */
function findListed(id: number): EntryTemplate | undefined {
  const template = adjustingTemplatesData.find((listed) => listed.id === id);
  if (!template) showNotice('Template not found', 'error');
  return template;
}

/**
 * Keeps the order of the server's answer.
 */
function templatesSection(): TemplateResult {
  return html`<div class="toolbar"><h2 class="card-title">Adjusting Entry Templates</h2><span class="spacer"></span>
      <button type="button" class="btn btn-primary" @click=${showCreateTemplateModal}>${icon('add')}Create Template</button></div>
    ${
      adjustingTemplatesData.length > 0
        ? html`<div class="practice-cards">${adjustingTemplatesData.map(templateCard)}</div>`
        : html`<p>No templates found. Create your first template to get started.</p>`
    }`;
}

/**
 * A template of the system can be applied but offers no button to edit or delete it. The buttons
 * pass on the id, which is looked up again on the click; Delete alone passes the template, since
 * its question needs the name.
 */
function templateCard(template: EntryTemplate): TemplateResult {
  const { id, template_name: name, description, category, is_system_template: isSystem } = template;
  return html`<article class="card" aria-label=${name ?? ''}>
    <div class="toolbar"><h3 class="card-title">${name}</h3><span class="spacer"></span><span class="badge">${
      category ? capitalizeFirst(category) : 'General'
    }</span></div>
    <p class="text-muted">${description || 'No description provided'}</p>
    <div class="toolbar">
      <button type="button" class="btn btn-small" aria-label="Apply ${name} to a company" @click=${() => applyTemplate(id)}>Apply to Company</button>
      ${
        isSystem
          ? nothing
          : html`<button type="button" class="btn btn-small btn-quiet" aria-label="Edit ${name}" @click=${() => showEditTemplateModal(id)}>Edit</button>
            <span class="spacer"></span><button type="button" class="row-button delete" title="Delete" aria-label="Delete ${name}"
              @click=${() => remove(template)}>${icon('delete')}</button>`
      }
    </div></article>`;
}

/**
 * Asks first, and loads the list again once the deletion has gone through. If it hasn't, the cards
 * stay as they are.
 */
async function remove({ id, template_name: name }: EntryTemplate): Promise<void> {
  const question = `Delete the template "${name}"? Entries that it has made stay.`;
  if (await deleteRecord(`/api/accountant/templates/${id}`, 'template', question)) await loadAdjustingTemplates();
}
