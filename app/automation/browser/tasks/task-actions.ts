// What can be done with a reminder, from its list and from the dashboard.

import { announcement } from '../../../frame/browser/announcement.ts';
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { findView } from '../../../frame/browser/entries.ts';
import { showNotice, showOffer } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { TaskRun } from '../../common/tasks.ts';

/**
 * Sends what a user does with one scheduled task to the server and lets the rest of the page know
 * that tasks changed. Completing, skipping and deleting lead to tasksChanged; the last two do so
 * only when their helper answers that the request was carried out. Running asks the server first,
 * and its answer decides whether the task is simply completed, its screen is offered, or that
 * screen is opened at once.
 */
export const tasksPath = '/api/scheduled-tasks';
const reports = () => import('../../../reports/browser/report-names.ts');

export const [tasksChanged, onTasksChanged] = announcement();

export async function completeScheduledTask(id: number): Promise<void> {
  await request('POST', `${tasksPath}/${id}/complete`, {});
  showNotice('Task marked as complete!', 'success');
  await tasksChanged();
}

export async function skipScheduledTask(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Skip task',
    message: 'Skip this occurrence? The task will be rescheduled for the next due date.',
    confirmText: 'Skip',
    method: 'POST',
    path: `${tasksPath}/${id}/skip`,
    done: 'Task skipped, rescheduled for next occurrence',
  });
  if (isDone) await tasksChanged();
}

export async function deleteScheduledTask(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${tasksPath}/${id}`,
    'task',
    'Are you sure you want to delete this scheduled task?',
  );
  if (isGone) await tasksChanged();
}

/** What the screen does next, by the action that the server names. */
const nextSteps: Record<string, () => unknown> = {
  // The keys are action names from the server's answer to a run. The two reports load their module
  // only when called.
  sync: () => showContent('bank-feeds'),
  ar_aging: async () => (await reports()).generateARAgingReport(),
  ap_aging: async () => (await reports()).generateAPAgingReport(),
};

/** Leads to where the work is done. A chore without such a place is done by saying so. */
export async function runScheduledTask(id: number): Promise<void> {
  const { task, navigate, action } = await request<TaskRun>('POST', `${tasksPath}/${id}/run`);
  if (!navigate) return completeScheduledTask(id);
  const open = async () => {
    await showContent(navigate);
    // The view is awaited first, so the step works on a screen that is already shown. A missing
    // action, or one without an entry in nextSteps, ends with the view alone.
    await nextSteps[action ?? '']?.();
  };
  // Here `open` is handed over uncalled, so nothing navigates until the offer is taken up.
  if (!task.auto_navigate) {
    showOffer(task.task_name, 'info', `Open ${findView(navigate)?.title}`, open);
    return;
  }
  showNotice(`Navigating to ${navigate}...`);
  await open();
}
