/*
 * Tests scheduled tasks over HTTP against a running test server with its database. One test
 * follows a single task from creation to deletion, the other checks how tasks are sorted, labelled
 * and counted. Both share one server and one user, but each creates its own company, so their
 * lists do not mix. Due days are written straight into the database, because the API works them
 * out from the schedule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { localDateStr, parseLocalDate, todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { calculateNextDueDate, type DueTask } from '../../common/tasks.ts';

const server = await startTestServer();
const owner = await server.register();
const path = '/api/scheduled-tasks';
/**
 * Day 0 is Sunday and also a falsy value, so these tests would notice if 0 were taken for a
 * missing day.
 */
const weekly = { task_type: 'custom', schedule_type: 'weekly', schedule_day: 0 };

/**
 * Stores the local beginning of the day that lies the given number of days from today; negative
 * numbers make the task late.
 */
const setDue = (id: number, days: number) =>
  query('UPDATE scheduled_tasks SET next_due_at = $2 WHERE id = $1', [id, parseLocalDate(addDays(todayLocal(), days))]);

test('a task through its life: made, changed, skipped, completed and deleted', async () => {
  const books = await owner.createCompany();
  // A name of blanks alone counts as missing.
  const refused = await books.post(path, { ...weekly, task_name: ' ' });
  assert.deepEqual([refused.status, refused.body.error], [400, 'Task type, name, and schedule type are required']);
  const request = { ...weekly, task_name: 'Water the plants', description: 'All of them', request_key: 'plants-1' };
  const { body: task } = await books.post(path, request);
  // The same request_key brings back the first task instead of making a second.
  assert.equal((await books.post(path, request)).body.id, task.id, 'Sent twice, made once');
  assert.deepEqual(
    [task.schedule_day, task.notify_days_before, task.auto_navigate, task.is_active, task.last_completed_at],
    [0, 0, true, true, null],
  );
  // Compares local days, since next_due_at is a moment in time and its UTC date may differ.
  const dayOf = ({ next_due_at }: DueTask) => localDateStr(new Date(next_due_at!));
  assert.equal(dayOf(task), calculateNextDueDate('weekly', 0));

  // Only another schedule counts anew.
  await setDue(task.id, -3);
  const change = async (body: object) => (await books.put(`${path}/${task.id}`, body)).body;
  // The schedule stays the same here: the text '0' equals the stored 0, and a null type keeps
  // 'weekly'. The due day therefore stays three days back, while the description, which was not
  // sent, is emptied.
  const renamed = await change({
    task_name: 'Plants',
    schedule_day: '0',
    schedule_type: null,
    updated_at: task.updated_at,
  });
  assert.deepEqual(
    [renamed.task_name, renamed.schedule_type, renamed.description, dayOf(renamed)],
    ['Plants', 'weekly', null, addDays(todayLocal(), -3)],
  );
  // The renaming gave the task a new updated_at, so the one from its creation is out of date and
  // the change is reported as a conflict.
  assert.ok((await change({ updated_at: task.updated_at })).changedMeanwhile);
  // Without updated_at no conflict is checked. Day 2 is another schedule, so the due day is worked
  // out again.
  assert.equal(dayOf(await change({ schedule_day: 2 })), calculateNextDueDate('weekly', 2));

  // Made late once more, so that it shows that running leaves the due day alone and skipping moves
  // it on.
  await setDue(task.id, -3);
  const run = (await books.post(`${path}/${task.id}/run`)).body;
  assert.deepEqual([run.navigate, run.action, run.message], [null, 'mark_complete', 'Execute Plants']);
  assert.equal(dayOf(run.task), addDays(todayLocal(), -3));
  const skipped = (await books.post(`${path}/${task.id}/skip`, {})).body.task;
  // Skipping moves the due day on, but last_completed_at stays empty, as nothing was completed.
  assert.deepEqual([dayOf(skipped), skipped.last_completed_at], [calculateNextDueDate('weekly', 2), null]);
  assert.ok((await books.post(`${path}/${task.id}/complete`)).body.task.last_completed_at);
  const { history } = (await books.get(`${path}/${task.id}`)).body;
  // The history has the latest entry first. Skipping without notes stores a standard text,
  // completing without notes stores null.
  assert.deepEqual(
    history.map((each: any) => [each.completion_type, each.notes, each.completed_by_name]),
    [
      ['manual', null, owner.username],
      ['skipped', 'Skipped this occurrence', owner.username],
    ],
  );
  assert.equal((await books.delete(`${path}/${task.id}`)).body.message, 'Task deleted');
  // After the deletion, reading and completing are refused alike.
  for (const answer of [await books.get(`${path}/${task.id}`), await books.post(`${path}/${task.id}/complete`)])
    assert.deepEqual([answer.status, answer.body.error], [404, 'Task not found']);
});

test('the list begins with what is late; the dashboard looks a week ahead, and further where a task wants it', async () => {
  const books = await owner.createCompany();
  // A null for days stands for a task without a due day. It has to be written afterwards, because
  // creating a weekly task sets one.
  const plan = async (task_name: string, days: number | null, more: object = {}) => {
    const { id } = (await books.post(path, { ...weekly, task_name, ...more })).body;
    if (days === null) await query('UPDATE scheduled_tasks SET next_due_at = NULL WHERE id = $1', [id]);
    else await setDue(id, days);
  };
  // The tasks are created out of order, so that the expected lists prove the sorting and not the
  // order of creation.
  await plan('in 10 days, told 14 before', 10, { notify_days_before: 14 });
  await plan('in 5 days, told 3 before', 5, { notify_days_before: 3 });
  await plan('in 8 days', 8);
  await plan('some day', null);
  await plan('today', 0);
  await plan('put aside', -9, { is_active: false });
  await plan('late', -2);
  const shown = (tasks: DueTask[]) => tasks.map((task) => `${task.task_name}: ${task.due_status}`);
  // Tasks without a due day come after today's and before later ones. The label depends on the
  // notice: 5 days ahead is more than the 3 of notice, so future; 10 is within 14, so upcoming.
  // The full list also holds the inactive task.
  assert.deepEqual(shown((await books.get(path)).body), [
    'put aside: overdue',
    'late: overdue',
    'today: due_today',
    'some day: no_due_date',
    'in 5 days, told 3 before: future',
    'in 8 days: future',
    'in 10 days, told 14 before: upcoming',
  ]);
  const { tasks, counts } = (await books.get(`${path}/dashboard`)).body;
  // The inactive task and the one without a due day are left out. The task in 5 days falls within
  // the week, the one in 8 days does not, and the one in 10 days is shown because of its 14 days
  // of notice.
  assert.deepEqual(shown(tasks), [
    'late: overdue',
    'today: due_today',
    'in 5 days, told 3 before: future',
    'in 10 days, told 14 before: upcoming',
  ]);
  // The counts go by label, not by what is shown: four tasks are listed, but the one labelled
  // future is in none of the three counts.
  assert.deepEqual(counts, { overdue_count: 1, due_today_count: 1, upcoming_count: 1 });
});
