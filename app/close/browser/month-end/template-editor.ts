// The checklist from which new months start. Each change is saved by itself.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { CloseState, TaskTemplate, TemplateList } from '../../common/month-end.ts';
import { applyTemplates } from './close-dialogs.ts';
import { showMonth, shown } from './close-state.ts';

const id = 'closeTemplateModal';
const path = '/api/cfo/close/templates';

const modal = mountModal({
  id,
  title: 'Month-end checklist template',
  subtitle:
    'New months start from this list. Due is counted in business days after month end. Changes do not alter months already opened; use “Add missing tasks” to bring new tasks into the month you are viewing.',
  size: 'full',
  body: html`<div class="close-template"></div>`,
  footer: html`<button type="button" class="btn" @click=${addTask}>${icon('add')}Add task</button>
    <span class="spacer"></span>
    <button type="button" class="btn" @click=${addMissing}>Add missing tasks to this month</button>
    <button type="button" class="btn btn-primary" data-close>Done</button>`,
  async onOpen() {
    drawList(await request<TemplateList>('GET', path));
  },
  async onClose() {
    if (shown.key) showMonth(await request<CloseState>('GET', `/api/cfo/close?period=${shown.key}`));
  },
});

export const openTemplateEditor = () => openModal(id);

async function addTask(): Promise<void> {
  const task = { title: 'New task', category: 'Review', day_offset: 5 };
  const list: TemplateList & { id: number } = await request('POST', path, task);
  drawList(list);
  modal.querySelector<HTMLInputElement>(`[data-template="${list.id}"] [name="title"]`)?.select();
}

async function addMissing(): Promise<void> {
  if (await closeModal(id)) await applyTemplates();
}

function drawList(list: TemplateList): void {
  const { templates, categories, auto_checks: checks, users } = list;
  draw(
    modal.querySelector('.close-template')!,
    html`<table class="table"><thead><tr><th class="close-active">Used</th><th>Task</th><th>Group</th><th>Due</th><th>Owner</th>
        <th>Automatic check</th><th class="close-order"><span class="visually-hidden">Order</span></th></tr></thead>
      <tbody>${templates.map((template, index) => {
        const {
          id: templateId,
          title,
          description,
          category,
          day_offset,
          default_owner_user_id,
          auto_check_key,
          active,
        } = template;
        const groups = [...new Set([...categories, category])];
        return html`<tr data-template=${templateId} class=${active ? '' : 'is-unused'} @change=${(event: Event) => save(event, template, list)}>
          <td><input type="checkbox" name="active" ?checked=${active} aria-label="Use ${title}"></td>
          <td><input class="form-input" name="title" value=${title} maxlength="200" aria-label="Title">
            <input class="form-input text-muted" name="description" value=${description ?? ''} maxlength="2000" placeholder="What the task asks"
              aria-label="Description of ${title}"></td>
          <td>${choice(
            'category',
            `Group of ${title}`,
            category,
            groups.map((name) => [name, name]),
          )}</td>
          <td><input type="number" class="form-input close-days" name="day_offset" min="0" max="60" value=${day_offset}
            aria-label="Business days after month end: ${title}"></td>
          <td>${choice('default_owner_user_id', `Owner of ${title}`, default_owner_user_id, [
            ['', 'Unassigned'],
            ...users.map((user) => [user.id, user.username] as const),
          ])}</td>
          <td>${choice('auto_check_key', `Automatic check of ${title}`, auto_check_key, [
            ['', 'None'],
            ...checks.map(({ key, label }) => [key, label] as const),
          ])}</td>
          <td class="close-order">${moveButton(template, templates[index - 1], 'up')}${moveButton(template, templates[index + 1], 'down')}</td></tr>`;
      })}</tbody></table>`,
  );
}

const choice = (
  name: string,
  label: string,
  chosen: string | number | null,
  options: readonly (readonly [string | number, string])[],
): TemplateResult =>
  html`<select class="form-select" name=${name} aria-label=${label}>${options.map(
    ([value, text]) => html`<option value=${value} ?selected=${value === (chosen ?? '')}>${text}</option>`,
  )}</select>`;

function moveButton(template: TaskTemplate, neighbour: TaskTemplate | undefined, way: 'up' | 'down') {
  const label = `Move ${template.title} ${way}`;
  return html`<button type="button" class="btn btn-quiet" title="Move ${way}" aria-label=${label} ?disabled=${!neighbour}
    @click=${() => (neighbour ? swap(template, neighbour, label) : nothing)}>${icon(way)}</button>`;
}

async function swap(one: TaskTemplate, other: TaskTemplate, label: string): Promise<void> {
  await change(one.id, { sort_order: other.sort_order });
  drawList(await change(other.id, { sort_order: one.sort_order }));
  modal.querySelector<HTMLElement>(`[aria-label="${CSS.escape(label)}"]`)?.focus();
}

const change = (templateId: number, body: object) => request<TemplateList>('PUT', `${path}/${templateId}`, body);

/** What was refused goes back to what is stored. */
async function save({ target }: Event, { id: templateId }: TaskTemplate, list: TemplateList): Promise<void> {
  const field = target as HTMLInputElement;
  const value = field.type === 'checkbox' ? field.checked : field.value;
  try {
    const { templates } = await change(templateId, { [field.name]: value });
    Object.assign(
      list.templates.find((each) => each.id === templateId)!,
      templates.find((each) => each.id === templateId),
    );
    field.closest('tr')!.classList.toggle('is-unused', !list.templates.find((each) => each.id === templateId)!.active);
  } catch (error) {
    showFailure(error);
    drawList(list);
  }
}
