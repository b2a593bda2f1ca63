/*
 * Runs the error capture in a real page whose server answers are all faked, and collects in
 * `reports` whatever reaches the support service. The first test depends on its order: the version
 * answer names the service, faults before consent must leave `reports` empty, and the same page
 * then agrees and fails again. The second test only calls the shortening function.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const support = 'https://support.example';

const page = await openComponent(`
  import { checkAnswer } from './app/frame/browser/requests/answer-check.ts';
  import { fetchAppVersion } from './app/frame/browser/branding.ts';
  import { captureErrors, checkAutoBugReportPrompt, truncateMiddle } from './app/frame/browser/health/error-capture.ts';
  import { installRequestRules, request } from './app/frame/browser/request.ts';

  captureErrors();
  installRequestRules({ judgeAnswer: checkAnswer, endSession: () => {} });
  Object.assign(window, { checkAutoBugReportPrompt, fetchAppVersion, request, truncateMiddle });
`);
const reports: any[] = [];
await page.route(`${support}/**`, (route) => {
  reports.push(route.request().postDataJSON());
  // The intake fails on purpose: if a failed report were itself reported, `reports` would grow
  // beyond the two expected entries.
  return route.fulfill({ status: 500, body: 'The intake is down' });
});
await page.route('/api/version', (route) => route.fulfill({ json: { version: '3.1.4', supportService: support } }));
await page.route('/api/books', (route) => route.fulfill({ status: 500, json: { error: 'Something broke' } }));
await page.route('/api/bank', (route) =>
  route.fulfill({ status: 503, json: { error: 'The bank does not answer', errorType: 'disconnected' } }),
);

/**
 * The refusal is swallowed here, so it does not also arrive as an unhandled rejection.
 */
const ask = (path: string) => page.evaluate((path) => (window as any).request('GET', path).catch(() => {}), path);
const notices = page.locator('.notice-text');
const fail = (message: string) =>
  page.evaluate((message) => {
    // The promise is not returned, since `evaluate` would then reject in the test and the page
    // would see no unhandled rejection.
    void Promise.reject(new Error(message));
  }, message);

test('nothing leaves the page before the user has agreed, and then each fault once', async () => {
  await page.evaluate(() => (window as any).fetchAppVersion());
  await ask('/api/books');
  await fail('First fault');
  await notices.filter({ hasText: 'An unexpected error occurred. Please try again.' }).waitFor();
  assert.deepEqual(reports, []);

  await page.evaluate(() => {
    // Without a token the prompt function answers false and asks nothing.
    localStorage.setItem('token', 'token-1');
    (window as any).checkAutoBugReportPrompt();
  });
  await page.getByRole('button', { name: 'Yes, Enable' }).click();
  // The second failure of the books repeats the first and is dropped. The one before consent does
  // not count as a repeat, because faults are remembered only once reporting is enabled.
  for (const path of ['/api/books', '/api/books', '/api/bank']) await ask(path);
  // The wait begins before the fault is raised, or a quick response could be missed.
  const told = page.waitForResponse((response) => response.request().postData()?.includes('Second fault') === true);
  await fail('Second fault');
  await told;
  await notices.filter({ hasText: 'Our team has been notified.' }).waitFor();
  assert.deepEqual(
    reports.map(({ message, severity, app_version }) => [message, severity, app_version]),
    [
      ['GET /api/books answered 500', 'normal', '3.1.4'],
      ['Second fault', 'normal', '3.1.4'],
    ],
    'expected conditions and failed reports are no faults',
  );

  const asksAgain = await page.evaluate(() => (window as any).checkAutoBugReportPrompt());
  assert.equal(asksAgain, false, 'the question is asked once');
});

test('a long text loses its middle, not its end', async () => {
  // 1001 characters less 400 at the head and 600 at the tail leave one to omit, the smallest cut
  // there is.
  const shortened = await page.evaluate(() => (window as any).truncateMiddle(`${'a'.repeat(401)}${'z'.repeat(600)}`));
  assert.equal(shortened, `${'a'.repeat(400)}\n\n…[1 characters omitted]…\n\n${'z'.repeat(600)}`);
});
