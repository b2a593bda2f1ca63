// A bookkeeper plans the month's work, ticks it off, and leaves the rest to the server.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { parseLocalDate, todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';

// Drives the tasks screen, the automated jobs and the dashboard tile in a real browser against a
// test server. HOME is redirected before the server starts, so that whatever looks up the home
// directory from then on finds the test folder. One company is shared by the whole run, and its
// tasks build up from step to step, so later counts depend on what was created, completed and
// skipped earlier.
process.env.HOME = makeTestFolder();
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany('Harbour Hotel');

/**
 * Creates a task through the API and then moves its due date directly in the database, because the
 * request itself names only a schedule and no date. `days` counts from today: -3 is three days
 * late, 0 is today and 2 is the day after tomorrow. `more` is spread last, so it can override the
 * defaults, including the schedule.
 */
async function plan(task_name: string, task_type: string, days: number, more: object = {}): Promise<void> {
  const { id } = (
    await books.post('/api/scheduled-tasks', {
      task_name,
      task_type,
      schedule_type: 'monthly',
      schedule_day: 22,
      ...more,
    })
  ).body;
  const due = parseLocalDate(addDays(todayLocal(), days));
  await query('UPDATE scheduled_tasks SET next_due_at = $2 WHERE id = $1', [id, due]);
}

// The steps run in one page and in a fixed order: the first task through the form, the others
// through plan, then the list, the history, the jobs, a run, and last the dashboard.
test('recurring work is planned, done and left to the server', async () => {
  const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280, height: 800 });
  await signIn(books, '/?view=scheduled-tasks');
  const row = (name: string) => page.locator('#scheduledTaskList tbody tr', { hasText: name });
  // The exact name matters because role names otherwise match on a part: "Run" would also find
  // "Run now" and the buttons that run a task.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const form = page.locator('#scheduledTaskModal');
  await page.getByText('No tasks yet').waitFor();
  await page.getByText('Bank Feed Sync').waitFor();
  await screenshot('tasks-empty');

  await page.locator('#scheduledTaskList').getByRole('button', { name: 'New task' }).click();
  await form.getByLabel('Name').fill('Count the till');
  await form.getByLabel('Type').selectOption('Custom');
  await form.getByText('you mark it complete manually').waitFor();
  await form.getByLabel('Repeats').selectOption('Monthly');
  // Monthly offers the days 1 to 31; the switch to weekly below has to replace them.
  assert.equal(await form.getByLabel('Day of Month:').locator('option').count(), 31);
  await form.getByLabel('Repeats').selectOption('Weekly');
  // Changing the schedule selects day 1, which is Monday in the list of weekdays.
  assert.equal(await form.getByLabel('Day of Week:').locator('option:checked').innerText(), 'Monday');
  // Sunday is day 0, a falsy value that could get lost on the way; reopening the form further down
  // checks that it is kept.
  await form.getByLabel('Day of Week:').selectOption('Sunday');
  await form.getByLabel('Remind days before').fill('0');
  await screenshot('tasks-form');
  await press('Save');
  await notice('Task created!');
  await row('Count the till').getByText('Every Sunday').waitFor();

  await plan('Look who owes us more than thirty days and call the three largest of them', 'ar_aging', 0);
  await plan('Reconcile checking and both cards', 'reconciliation', -3, { notify_days_before: 3 });
  await plan('Import the statements of the savings bank', 'pdf_import', 2, { notify_days_before: 3 });
  await plan('Send the old forms', 'custom', -40, { is_active: false });
  await page.reload();
  await row('Reconcile').getByText('3 days ago').waitFor();
  const figures = await page.locator('#scheduledTaskList .figures dd').allInnerTexts();
  // Five tasks exist by now and four are active: one three days late, one due today, one due in
  // two days and so within its three days' notice, and the till. The task that is 40 days late is
  // inactive; if it counted, two would be late.
  assert.deepEqual(figures, ['1', '1', '1', '4']);
  await screenshot('tasks');
  await page.getByLabel('Show inactive').check();
  await row('old forms').getByText('Inactive').waitFor();
  await page.locator('#taskStatusFilter').selectOption('Overdue');
  await row('Count the till').waitFor({ state: 'detached' });
  await press('Clear');

  await page.getByRole('button', { name: 'Count the till', exact: true }).click();
  // This button belongs to the history, which closes itself before the form opens.
  await press('Edit');
  await form.getByText('Edit Scheduled Task').waitFor();
  assert.equal(await form.getByLabel('Day of Week:').inputValue(), '0');
  await press('Cancel');
  await row('Count the till').hover();
  // The first of the manual completions that are counted at the end.
  await page.getByRole('button', { name: 'Complete Count the till' }).click();
  await notice('Task marked as complete!');
  await page.getByRole('button', { name: 'More for Count the till' }).click();
  await page.getByRole('menuitem', { name: 'Skip' }).click();
  // The menu item only brings up the question; this press confirms it.
  await press('Skip');
  await notice('Task skipped, rescheduled for next occurrence');
  await page.getByRole('button', { name: 'More for Count the till' }).click();
  await page.getByRole('menuitem', { name: 'History' }).click();
  // The history itself writes just "Skipped", so the longer text has to come from the notes of the
  // entry.
  await page.getByText('Skipped this occurrence').waitFor();
  await screenshot('tasks-history');
  await page.keyboard.press('Escape');

  // What is left to the server.
  const job = (name: string) => page.locator('#automatedJobs li', { hasText: name });
  await job('Monthly Report PDFs').getByRole('button', { name: 'Configure' }).click();
  // Waits until the modal is no longer marked as busy before typing into it.
  await page.locator('#automatedJobConfigModal:not([aria-busy])').getByLabel('Schedule Time:').fill('05:30');
  await screenshot('jobs-form');
  await press('Save');
  await job('Monthly Report PDFs').getByRole('checkbox').check();
  await notice('Job enabled');
  await job('Monthly Report PDFs').getByText('Monthly at 05:30, next on').waitFor();
  await job('Company Data Export').getByRole('button', { name: 'Run now' }).click();
  await press('Run');
  await notice('Company backup saved to');
  await job('Company Data Export').getByText('Company backup saved to').waitFor();
  await page.locator('#automatedJobs').scrollIntoViewIfNeeded();
  await screenshot('jobs');

  await row('Look who owes').hover();
  await page.getByRole('button', { name: /^Run Look who owes/ }).click();
  // This notice appears only for a task that opens its screen at once; otherwise an offer would be
  // shown.
  await notice('Navigating to reports...');
  await page.locator('#reportsContent').getByText('Receivables Aging Detail').first().waitFor();

  await page.goto('/?view=dashboard');
  const tile = page.locator('#dashboardTasksWidget');
  await tile.getByText('1 Overdue').waitFor();
  await screenshot('tasks-dashboard');
  // The delay spaces the two clicks, so the list may have moved up and the second click may land
  // on another task.
  await tile.getByRole('button', { name: 'Complete Reconcile' }).dblclick({ delay: 150 });
  await tile.getByText('1 Overdue').waitFor({ state: 'detached' });
  // Only the number of rows matters, so no columns are selected. Skips are left out by the
  // condition.
  const completions = async () =>
    (await query("SELECT FROM task_completions WHERE completion_type = 'manual'")).rows.length;
  // Two are expected: the till from the list and Reconcile just now. A second click that took
  // effect would make three.
  assert.equal(await completions(), 2, 'the second click, where the next task stands by then, completes nothing');
  // Without a delay the second click follows at once, while the first request may still be under
  // way.
  await tile.getByRole('button', { name: /^Complete Look who owes/ }).dblclick();
  await tile.getByText('1 Due Today').waitFor({ state: 'detached' });
  assert.equal(await completions(), 3, 'nor does one that comes before the answer');

  await page.emulateMedia({ colorScheme: 'dark' });
  await screenshot('tasks-dashboard-dark');
  await tile.getByRole('link', { name: 'View All Tasks' }).click();
  await row('Reconcile').waitFor();
  await screenshot('tasks-dark');
  await page.setViewportSize({ width: 390, height: 780 });
  await screenshot('tasks-phone');
  await page.locator('#automatedJobs li').last().scrollIntoViewIfNeeded();
  await screenshot('jobs-phone');
});
