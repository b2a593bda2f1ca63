/*
 * Drives the intake of reports and the staff's back office over HTTP against one running server
 * and reads the outcome from the answers or the database. The tests share the server and the
 * tables, so those that need a store begin with openStore, which empties it and puts its address
 * into the settings. signInAsStaff then sets a password and hands back a sender that carries the
 * staff's token. After each test the settings are removed again, so nothing set by one reaches the
 * next. The text for analysis, the error hash and the suppression of errors are also called
 * directly.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { createSupportStore, supportStoreAddress } from '../../../../tools/testing/support-store.ts';
import { hashPassword } from '../../../admin/server/passwords.ts';
import { query } from '../../../frame/server/database.ts';
import { analysisRequest, isUnresolved } from '../../common/analysis-request.ts';
import { generateErrorHash, shouldSuppressError } from './automatic-reports.ts';

const server = await startTestServer();
/**
 * An ordinary user of the program. The token is valid there, and a later test shows that it opens
 * nothing in the back office.
 */
const owner = await server.register();
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=',
  'base64',
);
/**
 * Holds the three fields that intake insists on. The tests spread it and put their own values
 * after it, so theirs win.
 */
const report = {
  contact_email: 'ada@example.com',
  subject: 'The total is wrong',
  description: 'It says 0.01 too much',
};

/**
 * Without a body none is sent. An answer that is no JSON gives a null body instead of throwing, so
 * its status can still be checked.
 */
async function send(method: string, path: string, body?: object, headers: Record<string, string> = {}) {
  const answer = await fetch(server.url + path, {
    method,
    headers: { 'Content-Type': 'application/json', ...headers },
    body: body && JSON.stringify(body),
  });
  return { status: answer.status, headers: answer.headers, body: await answer.json().catch(() => null) };
}

async function openStore(): Promise<void> {
  await createSupportStore();
  // The numbers expected below, such as four reports in all, hold only from empty tables. Emptying
  // the attempt counters keeps the sign-ins of one test from counting in another.
  await query('TRUNCATE bug_reports, attempt_counters CASCADE');
  process.env.SUPPORT_DATABASE_URL = supportStoreAddress();
}

async function signInAsStaff(): Promise<(method: string, path: string, body?: object) => ReturnType<typeof send>> {
  // The hash must stand in the settings before the login, or the right password is refused too.
  process.env.ADMIN_PASSWORD_HASH = await hashPassword('for the staff');
  const { body } = await send('POST', '/api/admin/login', { username: 'admin', password: 'for the staff' });
  return (method, path, content) =>
    send(method, `/api/admin/bug-reports${path}`, content, { Authorization: `Bearer ${body.token}` });
}

afterEach(() => {
  delete process.env.SUPPORT_DATABASE_URL;
  delete process.env.ADMIN_PASSWORD_HASH;
});

// No openStore here: the missing address is the case under test. The POST requests carry a
// complete report, so the 404 cannot come from a field left out.
test('an installation without a support store has neither intake nor back office', async () => {
  for (const [method, path] of [
    ['POST', '/api/bug-reports'],
    ['POST', '/api/bug-reports/auto'],
    ['POST', '/api/admin/login'],
    ['GET', '/api/admin/bug-reports'],
    ['GET', '/admin'],
  ] as const)
    assert.equal((await send(method, path, method === 'POST' ? report : undefined)).status, 404, path);
});

test('a report from any web site is kept with its picture; the first thing that is missing is named', async () => {
  await openStore();
  // When several fields are missing, the answer names the first in the order address, subject,
  // description. Two addresses in one field count as no address.
  for (const [missing, field] of [
    [{}, 'contact_email'],
    [{ contact_email: 'one@example.com, two@example.com', subject: 'Two' }, 'contact_email'],
    [{ contact_email: 'ada@example.com' }, 'subject'],
    [{ contact_email: 'ada@example.com', subject: 'Wrong' }, 'description'],
  ] as const) {
    const refusal = await send('POST', '/api/bug-reports', missing);
    assert.deepEqual([refusal.status, refusal.body.field], [400, field]);
  }

  const origin = 'https://books.example';
  const first = await send(
    'POST',
    '/api/bug-reports',
    {
      ...report,
      severity: '',
      os_info: 'x'.repeat(300),
      console_logs: 'TypeError: no total',
      screenshot_data: `data:image/png;base64,${picture.toString('base64')}`,
    },
    { origin },
  );
  // The foreign origin is sent back by name, which lets a browser on that site read the answer.
  assert.deepEqual([first.status, first.headers.get('access-control-allow-origin')], [200, origin]);
  const { report_id: id, message, details } = first.body;
  assert.equal(message, 'Thank you for letting us know about this issue.');
  assert.match(details, new RegExp(`\\(#${id}\\).*ada@example\\.com`));
  // The same origin is refused at another path, so the opening to other sites holds for the intake
  // and not for the whole server.
  assert.equal((await send('GET', '/api/companies', undefined, { origin })).status, 403, 'nothing else is open');

  const staff = await signInAsStaff();
  const { bug_report: stored } = (await staff('GET', `/${id}`)).body;
  // The empty severity and the category left out take the defaults of the insert, and the 300
  // characters of os_info are cut to 255.
  assert.deepEqual(
    [stored.severity, stored.category, stored.status, stored.report_type, stored.os_info.length, stored.console_logs],
    ['normal', 'general', 'new', 'manual', 255, 'TypeError: no total'],
  );
  const token = {
    Authorization: `Bearer ${(await send('POST', '/api/admin/login', { username: 'admin', password: 'for the staff' })).body.token}`,
  };
  // Fetched without send, which would try to read the picture as JSON. The sender for the staff
  // keeps its token to itself, hence the second login above.
  const shown = await fetch(server.url + stored.screenshot_url, { headers: token });
  assert.equal(shown.headers.get('content-type'), 'image/png');
  assert.deepEqual(Buffer.from(await shown.arrayBuffer()), picture);

  // The address claims a PNG but holds a script. The report is accepted, and the content comes
  // back as a plain download, so a browser does not run it as a page of this server.
  const script = Buffer.from('<script>alert(1)</script>').toString('base64');
  const strange = await send('POST', '/api/bug-reports', {
    ...report,
    screenshot_data: `data:image/png;base64,${script}`,
  });
  const offered = await fetch(`${server.url}/api/admin/bug-reports/${strange.body.report_id}/screenshot`, {
    headers: token,
  });
  assert.deepEqual(
    [offered.headers.get('content-type'), offered.headers.get('content-disposition')],
    ['application/octet-stream', 'attachment'],
  );
});

test('staff see what is new and urgent first, and move reports on', async () => {
  await openStore();
  const staff = await signInAsStaff();
  const ids: number[] = [];
  for (const [subject, severity] of [
    ['old', 'normal'],
    ['low', 'low'],
    ['bad', 'critical'],
    ['new', 'normal'],
  ])
    ids.push((await send('POST', '/api/bug-reports', { ...report, subject, severity })).body.report_id);
  const subjects = async (filter: string) =>
    (await staff('GET', filter)).body.bug_reports.map((each: { subject: string }) => each.subject);
  // All four are new, so severity decides: critical, then the two normal ones with the later
  // first, then low. The filter value all means no filter.
  assert.deepEqual(await subjects('?status=all&severity=all'), ['bad', 'new', 'old', 'low']);

  const [old] = ids as [number];
  const resolved = await staff('PATCH', `/${old}`, { status: 'resolved', admin_notes: 'Mended' });
  const { resolved_at: resolvedAt } = resolved.body.bug_report;
  assert.ok(resolvedAt);
  // Taking the report up again leaves resolved_at as it was, and the empty string clears the notes
  // where a missing field would leave them.
  const reopened = await staff('PATCH', `/${old}`, { status: 'in_progress', admin_notes: '' });
  assert.deepEqual([reopened.body.bug_report.resolved_at, reopened.body.bug_report.admin_notes], [resolvedAt, '']);
  assert.equal((await staff('PATCH', `/${old}`, {})).status, 400);
  // The quote arrives as part of the value compared with the status, so it matches no report
  // instead of changing the query.
  assert.deepEqual(await subjects("?status=new'%20OR%20true--"), []);
  // No report is closed, yet the counts cover the whole table: four reports, one of them taken up
  // again, which leaves three new.
  const { counts, pagination } = (await staff('GET', '?status=closed')).body;
  assert.deepEqual(
    [counts.total, counts.new_count, counts.in_progress_count, counts.critical_count, counts.last_24h_count],
    [4, 3, 1, 1, 4],
  );
  assert.equal(pagination.total, 4);

  assert.equal((await staff('DELETE', `/${old}`)).status, 200);
  assert.equal((await staff('DELETE', `/${old}`)).status, 404);
  const everything = (await staff('GET', '/export')).body;
  assert.equal(everything.total_reports, 3);
  // Four were sent and one was deleted, and the three left are all still new, so the text speaks
  // of three.
  const text = analysisRequest(everything.bug_reports.filter(isUnresolved), () => 'today');
  assert.match(text, /I have 3 unresolved bug reports from my Velmora application\./);
  assert.match(
    text,
    new RegExp(`### Bug #${ids[2]}: bad\n- \\*\\*Status:\\*\\* new\n- \\*\\*Severity:\\*\\* critical`),
  );
});

test('only staff get in, and guessing their password ends soon', async () => {
  await openStore();
  const signIn = (password: string) => send('POST', '/api/admin/login', { username: 'admin', password });
  // Must come before signInAsStaff, while the settings still hold no hash.
  assert.equal((await signIn('')).status, 401, 'without a password in the settings nobody does');
  await signInAsStaff();
  const list = (authorization: string) =>
    send('GET', '/api/admin/bug-reports', undefined, { Authorization: authorization });
  // No token at all gives 401. A token that is unknown, or that belongs to a user of the program,
  // gives 403.
  assert.deepEqual(
    [(await list('')).status, (await list('Bearer x')).status, (await list(`Bearer ${owner.token}`)).status],
    [401, 403, 403],
  );
  const answers: number[] = [];
  for (let guess = 0; guess < 11; guess += 1) answers.push((await signIn(`guess ${guess}`)).status);
  // Only the first and the last of the eleven answers are checked, so the test does not pin the
  // exact guess at which the limit sets in.
  assert.deepEqual([answers[0], answers.at(-1)], [401, 429]);
});

test('the same error of many pages is one report, and what is no fault of the program is none', async () => {
  await openStore();
  const error = { message: 'x is undefined', stack_trace: 'TypeError\n at a\n at b\n at c', severity: 'high' };
  // Sent at the same time on purpose of the check: three requests racing each other must still end
  // in one row with a count of 3.
  await Promise.all([1, 2, 3].map(() => send('POST', '/api/bug-reports/auto', error)));
  await send('POST', '/api/bug-reports/auto', { ...error, message: 'Failed to fetch' });
  // One row also proves that the failed fetch was not stored, since its message differs from the
  // first.
  const { rows } = await query('SELECT subject, severity, occurrence_count, category FROM bug_reports');
  assert.deepEqual(rows, [
    { subject: '[Auto] x is undefined', severity: 'high', occurrence_count: 3, category: 'auto_captured' },
  ]);

  const long = 'm'.repeat(200);
  // The messages differ only in character 201 and the stacks only in their fourth line, and
  // neither changes the hash. The next check shows that the third line does.
  assert.equal(generateErrorHash(`${long}1`, 'a\nb\nc\nd'), generateErrorHash(`${long}2`, 'a\nb\nc\ne'));
  assert.notEqual(generateErrorHash(long, 'a\nb\nc'), generateErrorHash(long, 'a\nb\nd'));
  assert.deepEqual(['Request Timeout', '', 'x is not a function'].map(shouldSuppressError), [true, true, false]);
});
