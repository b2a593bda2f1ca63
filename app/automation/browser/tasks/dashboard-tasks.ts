// The reminders on the dashboard: how many there are, and the next ones to tick off.
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { tileHead } from '../../../reports/browser/tile-head.ts';
import { formatTaskDate } from '../../common/task-words.ts';
import type { DueStatus, DueTask, DueTasks } from '../../common/tasks.ts';
import styles from './dashboard-tasks.css' with { type: 'text' };
import { dueStatuses } from './due-status.ts';
import { completeScheduledTask, onTasksChanged, tasksPath } from './task-actions.ts';

// Keeps the dashboard's list of reminders up to date. Loading makes one request for the tasks and
// their counts together and hands the answer to updateDashboardTasksWidget, which redraws the
// whole widget. The load is repeated when tasks change while the dashboard is shown.
addStyles(styles);

const tasksShown = 5;

/**
 * Only the two urgent states colour the date; for the others the class is left off.
 */
const looks: Partial<Record<DueStatus, string>> = { overdue: 'text-danger', due_today: 'text-warning' };

onTasksChanged(whileShown('dashboard', loadDashboardTasks));

/** The figures beside them say enough where these can't be read. */
export async function loadDashboardTasks(): Promise<void> {
  // A failed reading becomes null, and the widget then keeps what it already shows.
  const reading = request<DueTasks>('GET', `${tasksPath}/dashboard`).catch(() => null);
  const answer = await latest(loadDashboardTasks, reading);
  if (answer) updateDashboardTasksWidget(answer);
}

/**
 * Draws from an answer already in hand and asks the server for nothing. Where the page has no
 * widget it does nothing.
 */
export function updateDashboardTasksWidget({ tasks, counts }: DueTasks): void {
  const widget = document.getElementById('dashboardTasksWidget');
  if (!widget) return;
  const badges: [DueStatus, number][] = [
    ['overdue', counts.overdue_count],
    ['due_today', counts.due_today_count],
    ['upcoming', counts.upcoming_count],
  ];
  // States with a count of zero get no badge: 2 overdue, 0 due today and 5 upcoming give two
  // badges, in that order. When all are zero the line is left out.
  const shown = badges.filter(([, count]) => count > 0);
  draw(
    widget,
    html`${tileHead('Tasks', 'scheduled-tasks', 'View All Tasks')}
      ${
        shown.length > 0
          ? html`<p class="toolbar due-counts">${shown.map(
              ([status, count]) =>
                html`<span class="status ${dueStatuses[status].look}">${count} ${dueStatuses[status].label}</span>`,
            )}</p>`
          : nothing
      }
      ${
        tasks.length > 0
          ? html`<ul class="plain-list due-tasks">${tasks.slice(0, tasksShown).map(taskTemplate)}</ul>`
          : html`<p class="text-muted">No tasks due soon</p>`
      }`,
  );
}

/**
 * At most tasksShown of these are drawn, in the order the server sent them, while the badges count
 * by the server's figures.
 */
function taskTemplate({ id, task_name: name, due_date, due_status }: DueTask): TemplateResult {
  return html`<li><span>${name}<small class=${looks[due_status] ?? nothing}>${formatTaskDate(due_date)}</small></span>
    <button type="button" class="row-button writes" title="Complete" aria-label="Complete ${name}"
      @click=${once(() => completeScheduledTask(id))}>${icon('done')}</button></li>`;
}
