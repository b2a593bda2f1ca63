// The tasks of a month in their groups: who does them until when, what the checks say, and who has signed them off.
import { html, nothing, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import {
  type CheckResult,
  type CloseState,
  type DecoratedTask,
  isFailing,
  isLockTask,
} from '../../common/month-end.ts';
import { openOverrideDialog } from './close-dialogs.ts';
import { changeTask, followLink, onMonthChanged, shown } from './close-state.ts';
import { checkLook } from './close-text.ts';

/** The task whose note is being written, and nothing else of the tab changes meanwhile. */
let noted: number | null = null;
onMonthChanged(() => {
  noted = null;
});

export function taskGroups({ tasks, categories, period }: CloseState): TemplateResult[] {
  const names = [...new Set([...categories, ...tasks.map(({ category }) => category)])];
  const isReadOnly = period.status === 'closed' || !mayWrite();
  return names.flatMap((name) => {
    const ofGroup = tasks.filter(({ category }) => category === name);
    if (ofGroup.length === 0) return [];
    const complete = ofGroup.filter((task) => task.complete).length;
    return [
      html`<section class="close-group"><h3>${name} <small>${complete}/${ofGroup.length}</small></h3>
        <ul>${repeat(
          ofGroup,
          ({ id }) => id,
          (task) => taskRow(task, isReadOnly),
        )}</ul></section>`,
    ];
  });
}

function taskRow(task: DecoratedTask, isReadOnly: boolean): TemplateResult {
  const { id, title, description, check, complete, overdue, not_applicable, overridden, done_at, note } = task;
  const isLocked = shown.month!.period.status === 'closed';
  const tip = isLockTask(task)
    ? 'Completes when you lock the period'
    : isLocked
      ? 'The month is locked'
      : done_at
        ? 'Undo sign-off'
        : 'Sign off';
  return html`<li class="close-task ${complete ? 'is-done' : ''}" data-task=${id}>
    <input type="checkbox" class="close-tick" title=${tip} aria-label="${tip}: ${title}" ?disabled=${isReadOnly || isLockTask(task)}
      @change=${(event: Event) => tick(event.target as HTMLInputElement, task)}>
    <div class="close-what">
      <p><strong>${title}</strong>
        ${overdue ? html`<span class="badge badge-danger">Overdue</span>` : nothing}
        ${not_applicable ? html`<span class="badge">Not applicable</span>` : nothing}
        ${overridden ? html`<span class="badge badge-warning" title="Signed off while the automatic check was failing">Override</span>` : nothing}</p>
      ${description ? html`<p class="text-muted">${description}</p>` : nothing}
      ${check ? checkLine(task, check) : nothing}
      ${done_at ? html`<p class="text-muted">${signature(task)}</p>` : nothing}
      ${note && noted !== id ? html`<p class="close-note">${note}</p>` : nothing}
      ${noted === id ? noteEditor(task) : nothing}
    </div>
    <div class="close-who">
      <label><span class="visually-hidden">Owner of ${title}</span>
        <select class="form-select" name="owner_user_id" ?disabled=${isReadOnly} @change=${(event: Event) => changeOwner(event, task)}>
          <option value="">Unassigned</option>
          ${shown.month!.users.map((user) => html`<option value=${user.id}>${user.username}</option>`)}
        </select></label>
      <label><span class="visually-hidden">Due date of ${title}</span>
        <input type="date" class="form-input ${overdue ? 'is-late' : ''}" name="due_date" ?disabled=${isReadOnly}
          @change=${(event: Event) => changeDueDate(event, task)}></label>
      ${
        isReadOnly
          ? nothing
          : html`<button type="button" class="btn btn-quiet" @click=${() => editNote(noted === id ? null : id)}>${
              note ? 'Edit note' : 'Add note'
            }</button>`
      }
    </div></li>`;
}

function checkLine(task: DecoratedTask, { status, summary, items = [], link }: CheckResult): TemplateResult {
  const look = checkLook(status);
  return html`<p class="close-check ${status === 'fail' && !task.done_at ? 'is-failing' : ''}">
      <span class=${look.className}>${icon(look.icon)}${look.label}</span> ${summary}
      ${
        link && status !== 'na'
          ? html`<button type="button" class="btn-link" @click=${() => followLink(link)}>${link.label} →</button>`
          : nothing
      }</p>
    ${
      items.length > 1
        ? html`<details class="close-items"><summary>${items.length} accounts</summary><ul>${items.map(
            ({ label, ok, detail }) =>
              html`<li class=${ok ? '' : 'text-danger'}>${ok ? '✓' : '✕'} ${label}: ${detail}</li>`,
          )}</ul></details>`
        : nothing
    }`;
}

function signature({ done_at, done_by_name, overridden, auto_check_detail }: DecoratedTask): string {
  const signed = `✓ Signed off by ${done_by_name ?? 'Unknown'} · ${formatMoment(done_at!)}`;
  return overridden && auto_check_detail ? `${signed} · check at sign-off: ${auto_check_detail}` : signed;
}

const noteEditor = (task: DecoratedTask): TemplateResult =>
  html`<form class="close-note-form" @submit=${(event: SubmitEvent) => saveNote(event, task)}>
    <textarea class="form-textarea" rows="2" maxlength="2000" aria-label="Note for ${task.title}"
      placeholder="What was done, or what is still outstanding">${task.note ?? ''}</textarea>
    <p class="buttons"><button type="button" class="btn" @click=${() => editNote(null)}>Cancel</button>
      <button type="submit" class="btn">Save note</button></p></form>`;

let redraw = () => {};

function editNote(id: number | null): void {
  noted = id;
  redraw();
  document.querySelector<HTMLElement>('.close-note-form textarea')?.focus();
}

async function saveNote(event: SubmitEvent, { id, note }: DecoratedTask): Promise<void> {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  const [save] = form.querySelectorAll<HTMLButtonElement>('[type="submit"]');
  save!.disabled = true;
  try {
    await changeTask(id, { note: form.querySelector('textarea')!.value, note_before: note });
    showNotice('Note saved', 'success');
  } catch (error) {
    save!.disabled = false;
    showFailure(error);
  }
}

/** The box shows what the server has. Over a failing check the reason is asked for first. */
async function tick(box: HTMLInputElement, task: DecoratedTask): Promise<void> {
  const done = box.checked;
  box.checked = !done;
  if (done && isFailing(task.check)) return openOverrideDialog(task);
  box.disabled = true;
  try {
    await changeTask(task.id, { done });
    showNotice(done ? `Signed off: ${task.title}` : `Sign-off removed: ${task.title}`, 'success');
  } catch (error) {
    if (error instanceof RequestError && error.body?.needs_note) await openOverrideDialog(task);
    else showFailure(error);
  } finally {
    box.disabled = shown.month?.period.status === 'closed';
    if (document.activeElement === document.body) box.focus();
  }
}

async function changeField(task: DecoratedTask, change: Record<string, unknown>, done: string): Promise<void> {
  try {
    await changeTask(task.id, change);
    showNotice(done, 'success');
  } catch (error) {
    showFailure(error);
    redraw();
  }
}

const changeOwner = ({ target }: Event, task: DecoratedTask) =>
  changeField(task, { owner_user_id: Number((target as HTMLSelectElement).value) || null }, 'Owner updated');

function changeDueDate({ target }: Event, task: DecoratedTask): unknown {
  const { value } = target as HTMLInputElement;
  if (value !== '' && !isCalendarDate(value)) return;
  return changeField(task, { due_date: value || null }, 'Due date updated');
}

/** What people have changed in a field stays there when the row is drawn anew, so the fields are filled by themselves. */
export function syncTaskFields(body: HTMLElement, month: CloseState, drawAgain: () => void): void {
  redraw = drawAgain;
  for (const task of month.tasks) {
    const row = body.querySelector(`[data-task="${task.id}"]`)!;
    row.querySelector<HTMLInputElement>('.close-tick')!.checked = task.done_at !== null;
    row.querySelector<HTMLInputElement>('[name="due_date"]')!.value = task.due_date ?? '';
    const owner = row.querySelector<HTMLSelectElement>('[name="owner_user_id"]')!;
    owner.value = String(task.owner_user_id ?? '');
  }
}
