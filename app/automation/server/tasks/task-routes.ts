/*
 * Maps the HTTP calls for scheduled tasks to the functions in tasks.ts, which do the work. Each
 * handler passes on the company of the call, and with it the task id where the path has one, so
 * that a task is looked up within its company. Creating, completing and skipping also pass the
 * author, because tasks and completions record a user. Some answers are wrapped here with a
 * message for the user, and the others are passed on as they come.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  changeTask,
  completeTask,
  createTask,
  deleteTask,
  listTasks,
  missingTask,
  readDueTasks,
  readTask,
  runTask,
  skipTask,
} from './tasks.ts';

/**
 * Uses the text that tasks.ts exports for a missing task, so that both places refuse in the same
 * words.
 */
const taskId = (call: CompanyCall) => pathId(call, missingTask);

const base = '/api/scheduled-tasks';

export const taskRoutes: Route[] = [
  {
    method: 'GET',
    path: base,
    failure: 'Failed to fetch scheduled tasks',
    handle: ({ companyId }) => listTasks(companyId),
  },
  {
    method: 'GET',
    path: `${base}/dashboard`,
    failure: 'Failed to fetch dashboard tasks',
    handle: ({ companyId }) => readDueTasks(companyId),
  },
  {
    method: 'GET',
    path: `${base}/:id`,
    failure: 'Failed to fetch task',
    handle: (call) => readTask(call.companyId, taskId(call)),
  },
  {
    method: 'POST',
    path: base,
    failure: 'Failed to create scheduled task',
    handle: (call) => createTask(authorOf(call), call.body),
  },
  {
    method: 'PUT',
    path: `${base}/:id`,
    failure: 'Failed to update scheduled task',
    handle: (call) => changeTask(call.companyId, taskId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${base}/:id`,
    failure: 'Failed to delete scheduled task',
    // The deletion is awaited before success is reported, so a refusal for a missing task reaches
    // the caller instead.
    handle: async (call) => {
      await deleteTask(call.companyId, taskId(call));
      return { success: true, message: 'Task deleted' };
    },
  },
  {
    method: 'POST',
    path: `${base}/:id/complete`,
    failure: 'Failed to complete task',
    // The body is optional: a completion without one is accepted and stored without notes.
    handle: async (call) => ({
      task: await completeTask(authorOf(call), taskId(call), call.body),
      message: 'Task marked as completed',
    }),
  },
  {
    method: 'POST',
    path: `${base}/:id/skip`,
    failure: 'Failed to skip task',
    handle: async (call) => ({
      task: await skipTask(authorOf(call), taskId(call), call.body),
      message: 'Task skipped',
    }),
  },
  {
    method: 'POST',
    path: `${base}/:id/run`,
    writes: 'viewersToo',
    failure: 'Failed to run task',
    // Running a task answers with what to do next and leaves its due day alone; only completing or
    // skipping moves the task on.
    handle: (call) => runTask(call.companyId, taskId(call)),
  },
];
