/*
 * Drives a real browser against a test server, with a small HTTP service in place of the one that
 * receives reports. The service passes reports on to the test server's own intake, so they land in
 * the support store, and answers ticket requests from fixed data plus the replies it has
 * collected. The service must listen before its address goes into the environment, and the server
 * must run before the service can pass anything on. The tests share one page, one owner, one set
 * of books and the collected replies, so their order matters: the unread count stays at 12 until
 * the second test replies.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { createSupportStore, supportStoreAddress } from '../../../tools/testing/support-store.ts';
import { hashPassword } from '../../admin/server/passwords.ts';
import { query } from '../../frame/server/database.ts';

/** Stands in for the cloud service: it hands reports on to the intake, and answers one ticket. */
const replies: any[] = [];
/**
 * Filled in once the test server runs. The handler below reads it at each request, so it may be
 * empty while the service is being set up.
 */
let serverUrl = '';
const service = createServer(async (request, response) => {
  const { pathname } = new URL(request.url!, 'http://service');
  const body = await buffer(request);
  // Preflights go to the intake as well as reports, so the browser is held to the intake's own
  // rules about origins. Other requests are about tickets and are answered here.
  if (request.method === 'OPTIONS' || pathname === '/api/bug-reports') {
    const answer = await fetch(serverUrl + pathname, {
      method: request.method,
      headers: {
        'Content-Type': 'application/json',
        origin: request.headers.origin!,
        'Access-Control-Request-Method': 'POST',
        'Access-Control-Request-Headers': 'content-type',
      },
      body: request.method === 'POST' ? body : undefined,
    });
    // Only the access and vary headers are handed back. Fetch has already unpacked the body, so a
    // length or an encoding copied from the intake might no longer fit the text that is sent.
    response.writeHead(
      answer.status,
      Object.fromEntries([...answer.headers].filter(([name]) => /^(access|vary)/.test(name))),
    );
    response.end(await answer.text());
    return;
  }
  // Kept before the answer is made, so that the answer already counts this reply.
  if (request.method === 'POST') replies.push(JSON.parse(body.toString()));
  answerTicket(response, pathname);
});
// Port 0 lets the system choose a free port; which one it is can be read only after 'listening'.
service.listen(0, '127.0.0.1');
await once(service, 'listening');
releaseAfterTests(() => service.close());
process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;

/**
 * The ticket and the count depend on whether a reply has come in: before it 12 are unread, which
 * the badge shows as 9+, and afterwards 0. The subject contains markup on purpose, so a test can
 * see that it is shown as plain text.
 */
function answerTicket(response: ServerResponse, pathname: string): void {
  const ticket = {
    id: 7,
    subject: 'Where is <b>the total</b>?',
    description: 'I can not find it.',
    category: null,
    status: 'in_progress',
    created_at: '2026-12-30T10:00:00Z',
    has_unread_support_message: replies.length === 0,
  };
  const support = {
    sender_type: 'support',
    sender_name: 'Grace',
    message: 'Below the lines.',
    created_at: ticket.created_at,
  };
  // A reply is a support message with its sender, name and text replaced; the spread must come
  // first, or it would overwrite them.
  const own = replies.map(({ message, sender_name }) => ({ ...support, sender_type: 'user', message, sender_name }));
  const answers: Record<string, object> = {
    '/api/bug-reports/my-submissions': { bug_reports: [ticket] },
    '/api/bug-reports/unread-count': { unread_count: replies.length === 0 ? 12 : 0 },
    '/api/bug-reports/7/messages': { messages: [support, ...own] },
  };
  // The page comes from another port and thus another origin, so the browser lets it read this
  // answer only with such a header.
  response.writeHead(200, { 'Access-Control-Allow-Origin': '*' });
  response.end(JSON.stringify(answers[pathname]));
}

const server = await startTestServer();
serverUrl = server.url;
const owner = await server.register('ada');
const books = await owner.createCompany();
await createSupportStore();
process.env.SUPPORT_DATABASE_URL = supportStoreAddress();
// The hash of the password that the first test types at the back office.
process.env.ADMIN_PASSWORD_HASH = await hashPassword('for the staff');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

// Follows one report the whole way: form, store, and back office. Reports go to the intake and not
// into the replies, so the unread count is still 12 for the next test.
test('an owner reports a problem with a picture, and support finds it in the back office', async () => {
  await signIn(books);
  await page.locator('#supportNotificationBadge', { hasText: '9+' }).waitFor();
  // A picture of the page itself serves as the attachment. It is as wide as the window, 1280,
  // which is checked again at the far end.
  const picture = await page.screenshot();
  await page.getByRole('button', { name: 'Help desk' }).click();
  await screenshot('support-help-desk');
  await page.getByRole('button', { name: 'Report a Problem' }).click();
  const form = page.locator('#bugReportModal');
  await form.getByLabel('What is the problem').fill('The total is one cent too high');
  await form.getByLabel('What happened?').fill('Invoice 1001 says 100.01');
  await form.getByLabel('How bad is it?').selectOption('high');
  const choose = (bytes: Buffer, name: string) =>
    page.locator('#bugReportScreenshot').setInputFiles({ name, mimeType: 'image/png', buffer: bytes });
  // 5,242,881 bytes, one more than 5 MB. The refusal empties the input, and the next file must be
  // accepted all the same.
  await choose(Buffer.alloc(5 * 1024 * 1024 + 1), 'large.png');
  await notice('Screenshot must be less than 5MB');
  await choose(picture, 'invoice.png');
  // The picture stays hidden until the file has been read, so waiting for it keeps the report from
  // leaving without it.
  await page.locator('#screenshotImg').waitFor();
  // Fifty equal errors must arrive as one entry that says '50 times', with the token replaced by
  // [REDACTED].
  await page.evaluate(() => {
    for (let time = 0; time < 50; time += 1) console.error('No total', { token: 'secret-1', lines: 2 });
  });
  await screenshot('support-report');
  await form.getByRole('button', { name: 'Send Report' }).click();
  await notice('Problem report #1 sent!');
  const { rows } = await query('SELECT contact_email, severity, console_logs FROM bug_reports');
  // Nobody typed the address: it was filled in from the account.
  assert.deepEqual([rows[0].contact_email, rows[0].severity], [await emailOf(books.userId), 'high']);
  assert.match(rows[0].console_logs, /error: No total .*\n.*\[REDACTED\].*\n.*\n\} \(50 times, last at /);
  assert.doesNotMatch(rows[0].console_logs, /secret-1/);

  await page.goto('/admin');
  await page.getByLabel('Username').fill('admin');
  await page.getByLabel('Password').fill('for the staff');
  await page.keyboard.press('Enter');
  await page.getByRole('cell', { name: 'The total is one cent too high' }).waitFor();
  await screenshot('back-office');
  await page.getByRole('button', { name: 'View report 1' }).click();
  const shown = page.getByAltText('The screenshot of the report');
  await shown.waitFor();
  // decode() fails on damaged data, so this shows that the picture survived the data address, the
  // store and the way back.
  assert.equal(await shown.evaluate((image: HTMLImageElement) => image.decode().then(() => image.naturalWidth)), 1280);
  await screenshot('back-office-report');
  await page.locator('#bugReportStatus').selectOption('in_progress');
  await page.getByRole('button', { name: 'Save Changes' }).click();
  await notice('Bug report updated');
  // The list as it first stands leaves out reports in progress, so the only report disappears from
  // it once saved.
  await page.getByText('No bug reports found').waitFor();

  // However many strangers send, no report is out of reach.
  await query(`INSERT INTO bug_reports (contact_email, subject, description, severity, status)
    SELECT 'x@example.com', 'Noise ' || nr, 'x', 'critical', 'new' FROM generate_series(1, 60) nr`);
  await page.getByLabel('Status', { exact: true }).first().selectOption('all');
  await page.getByRole('button', { name: 'Show more' }).click();
  await page.getByRole('cell', { name: 'The total is one cent too high' }).waitFor();
  // The 60 inserted rows and the one from the form. With all of them shown, the button for more
  // must be gone.
  assert.equal(await page.locator('#bugReportRows tr').count(), 61);
  assert.equal(await page.getByRole('button', { name: 'Show more' }).isVisible(), false);
  await screenshot('back-office-many');
});

test('the bell leads to the answers of support and to what is new', async () => {
  await signIn(books);
  await page.locator('#supportNotificationBadge', { hasText: '9+' }).waitFor();
  await page.locator('#supportNotificationBell').click();
  await page.getByText('NEW REPLY').waitFor();
  await screenshot('support-bell');
  // Found by its literal tags: had the subject been drawn as markup, the button's name would lack
  // them.
  await page.getByRole('button', { name: 'Where is <b>the total</b>?' }).click();
  await page.getByText('Below the lines.').waitFor();
  await page.getByLabel('Your reply').fill('Found it, thank you.');
  await page.getByRole('button', { name: 'Send Reply' }).click();
  await notice('Reply sent successfully!');
  await page.locator('.ticket-message.own', { hasText: 'Found it, thank you.' }).waitFor();
  await screenshot('support-ticket');
  // The reply carries the address of the account, though the form did not ask for it.
  assert.equal(replies[0].email, await emailOf(books.userId));
});

test('whoever has waited long enough for the support service gets the form back, and can send it again', async () => {
  await signIn(books);
  // A handler that neither answers nor continues leaves the request hanging, as a silent service
  // would.
  await page.route('**/api/bug-reports', () => {});
  await page.getByRole('button', { name: 'Help desk' }).click();
  await page.getByRole('button', { name: 'Ask a Question' }).click();
  const form = page.locator('#askQuestionModal');
  await form.getByLabel('What is it about?').fill('Closing');
  await form.getByLabel('Your question').fill('How do I close the year?');
  await form.getByRole('button', { name: 'Send Question' }).click();
  // Escape while the request is under way brings up the offer to stop waiting. Stopping aborts the
  // request, askSupportService then gives null, and the form shows its sentence for an unreachable
  // service.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Stop waiting' }).click();
  await notice('Unable to send your question. Please try again later.');
  await page.unroute('**/api/bug-reports');
  // Sent again without filling anything in, which works only if the failed attempt kept the text.
  await form.getByRole('button', { name: 'Send Question' }).click();
  await notice('reply by email and under the bell.');
  await form.waitFor({ state: 'hidden' });
});

test('a support service that never answers keeps no warning about backups back', async () => {
  await signIn(books);
  // A page of its own in the same context: it shares the sign-in, while its shortened limit and
  // its routes leave the common page alone.
  const other = await page.context().newPage();
  await other.addInitScript(() => {
    // The real limit would be long for a test.
    const limit = AbortSignal.timeout.bind(AbortSignal);
    // The original was taken aside first, or this would call itself. The 20 seconds that
    // askSupportService allows become 2, and shorter limits stay as they are.
    AbortSignal.timeout = (ms) => limit(Math.min(ms, 2_000));
  });
  // The unread count never gets an answer, so the warning can appear only once the page has given
  // up on it.
  await other.route('**/unread-count?*', () => {});
  const health = {
    healthy: false,
    severity: 'error',
    newest_backup_at: '2026-01-01T00:00:00Z',
    days_since_backup: 300,
  };
  await other.route('**/api/backups/health', (route) => route.fulfill({ json: health }));
  await other.goto('/?view=accounts');
  await other.getByText('Your newest backup is 300 days old.').waitFor();
  await other.close();
});

test('the log viewer shows both streams, however many lines come, and stays beside other screens', async () => {
  await signIn(books, '/?view=settings');
  await page.locator('[data-section-link="diagnostics"]').click();
  await page.getByText('How fast these books answer').waitFor();
  await page.getByRole('button', { name: 'Check now' }).click();
  await page.getByText('All was well on').waitFor();
  await page.locator('#logViewerSwitch').check();
  await page.locator('#serverLogStatus', { hasText: 'Connected' }).waitFor();
  await page.evaluate(() => console.warn('A warning with <b>markup</b>', new TypeError('no total')));
  // Written by the test's own process, and expected in the server's stream. The first warning
  // above comes from the page and belongs to the browser's stream.
  for (let line = 0; line < 1500; line += 1) console.log(`Line ${line} of the server`);
  await page.locator('#serverLogsContent', { hasText: 'Line 1499 of the server' }).waitFor();
  assert.equal(await page.locator('#serverLogCount').textContent(), '1000');
  // Within 40 pixels of the bottom counts as the end. Scrolling may follow the lines a little
  // later, so the loop below asks again every 50 ms.
  const isAtEnd = () =>
    page
      .locator('#serverLogsContent')
      .evaluate((lines) => lines.scrollTop + lines.clientHeight > lines.scrollHeight - 40);
  while (!(await isAtEnd())) await page.waitForTimeout(50);
  await page.locator('#browserLogFilter').selectOption('warnings');
  // Capitals on purpose: the search must find 'markup' regardless of case.
  await page.locator('#browserLogSearch').fill('MARKUP');
  const warning = page.locator('#browserLogsContent .log-line');
  await warning.filter({ hasText: 'A warning with <b>markup</b> TypeError: no total (at ' }).waitFor();
  assert.deepEqual([await warning.count(), await page.locator('#browserLogCount').textContent()], [1, '1']);
  await screenshot('log-viewer');
  const collapse = page.getByRole('button', { name: 'The server logs', exact: true });
  const isCollapsed = () => page.locator('#serverLogsPanel').evaluate((panel) => panel.clientWidth === 50);
  await collapse.click();
  assert.deepEqual([await isCollapsed(), await page.locator('#serverLogsContent').isVisible()], [true, false]);
  await screenshot('log-viewer-collapsed');
  await collapse.click();
  assert.equal(await isCollapsed(), false);
  await page.getByRole('button', { name: 'Open Floating Viewer' }).click();
  // A full page load, after which the floating viewer must be there again with the earlier lines.
  await page.goto('/?view=dashboard');
  await page.locator('#floatingServerContent', { hasText: 'Line 1499 of the server' }).waitFor();
  await page.getByText('transactions tracked').waitFor({ state: 'hidden' });
  await screenshot('floating-logs');
  // Begun before the click and awaited after it, since a download that starts at once could
  // otherwise be missed.
  const download = page.waitForEvent('download');
  await page.locator('#floatingLogSidebar').getByRole('button', { name: 'Download' }).click();
  assert.match((await download).suggestedFilename(), /^corvanta-logs-\d{4}-\d{2}-\d{2}\.txt$/);
  await page.goto('/?view=file-health');
  await page.getByText('is what takes longest').waitFor();
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.setViewportSize({ width: 390, height: 800 });
  await page.locator('#floatingServerContent', { hasText: 'Line 1499 of the server' }).waitFor();
  await page.getByRole('button', { name: 'Close the log viewer' }).click();
  await screenshot('file-health-phone');
  await page.getByRole('button', { name: 'Help desk' }).click();
  await page.getByRole('button', { name: 'Give Feedback' }).click();
  // Exact, because other button names could contain a 4 as well.
  await page.getByRole('button', { name: '4', exact: true }).click();
  await screenshot('feedback-phone');

  // Fills the list of tickets, so that finding it empty after the sign-out proves something.
  await page.evaluate(() => (window as any).openSupportTickets());
  await page.locator('#bellTickets', { hasText: 'Where is' }).waitFor();

  // Whoever signs in next may not be allowed to read the server's lines, nor what others wrote to support.
  await page.evaluate(() => {
    // The promise is not returned, because evaluate would wait for it, and signing out waits for
    // the confirmation that is clicked only below.
    void (window as any).logout();
  });
  await page.locator('#confirmModal').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#loginForm').waitFor();
  assert.equal(await page.locator('#floatingServerContent').textContent(), 'No server logs');
  assert.equal(await page.locator('#bellTickets').textContent(), '');
});

/**
 * Reads the address from the users table, so the tests need not know how register makes one up.
 * The user must exist, or there is no first row.
 */
async function emailOf(userId: number): Promise<string> {
  return (await query('SELECT email FROM users WHERE id = $1', [userId])).rows[0].email;
}
