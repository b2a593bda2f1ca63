/*
 * Runs the request modules in one browser page and plays the server itself by catching whatever
 * the page asks of `/api/`. A test sets `answers` to choose replies by path, calls the page's
 * functions through `window`, then looks at three things: what went out (`sent`), how the promise
 * ended, and what the page shows. All tests share the page, so the session, company, client mode
 * and notices are set back before each one. Answers that must come late are held as routes and
 * fulfilled by the test.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { Route } from 'playwright-core';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { checkAnswer } from './app/frame/browser/requests/answer-check.ts';
  import { captureErrors } from './app/frame/browser/health/error-capture.ts';
  import { dropModal } from './app/frame/browser/modal.ts';
  import { showFailure } from './app/frame/browser/notice.ts';
  import { remoteClient } from './app/frame/browser/requests/remote-client.ts';
  import { authenticatedFetch, installRequestRules, request } from './app/frame/browser/request.ts';
  import { endRefusedSession, storeSession } from './app/frame/browser/requests/session.ts';
  import { onCompanyWanted, setCompany, state } from './app/frame/browser/state.ts';

  captureErrors();
  installRequestRules({ judgeAnswer: checkAnswer, endSession: endRefusedSession });
  onCompanyWanted(async () => (await import('./app/frame/browser/main-app/company-selector.ts')).showCompanySelector());
  Object.assign(window, {
    authenticatedFetch, dropModal, remoteClient, request, setCompany, showFailure, state, storeSession,
  });
`);

/** What the server answers next, by path; without an entry it confirms. */
let answers: Record<string, (route: Route) => Promise<void>> = {};
let sent: { path: string; headers: Record<string, string>; body: any }[] = [];
// The request is noted before it is answered, so held and refused ones count too. The path has no
// query, so keys of `answers` must not have one either.
await page.route('/api/**', async (route) => {
  const request = route.request();
  const path = new URL(request.url()).pathname;
  sent.push({ path, headers: request.headers(), body: request.postDataJSON() });
  await (answers[path] ?? ((known) => known.fulfill({ json: { ok: true } })))(route);
});
const refuse = (status: number, body: object) => (route: Route) => route.fulfill({ status, json: body });

const notices = () => page.locator('.notice-text').allInnerTexts();
/**
 * Gives the stored token instead of true, so a test can also tell whose session is open.
 */
const isSignedIn = () => page.evaluate(() => (window as any).state.user !== null && localStorage.getItem('token'));
/** How a request ends: its answer, or the name and message of its error. */
const ask = (method: string, path: string, body?: unknown) =>
  page.evaluate(
    ([method, path, body]) =>
      (window as any).request(method, path, body).catch((error: Error) => `${error.name}: ${error.message}`),
    [method, path, body] as const,
  );

beforeEach(async () => {
  answers = {};
  await page.evaluate(() => {
    const page = window as any;
    page.storeSession('token-1', { id: 7, username: 'ada' });
    page.setCompany({ id: 1, name: 'First' });
    page.remoteClient.isOn = false;
    document.getElementById('notices')?.remove();
  });
  // Emptied after the page is set back, so that a request noted until then does not count in the
  // test.
  sent = [];
});

test('an answer for the company before is dropped, an answer to a write is not', async () => {
  const held: Route[] = [];
  answers['/api/accounts'] = async (route) => void held.push(route);
  // The promises stay on the page and are not returned, as `evaluate` would wait for answers that
  // are still held. `unheardRead` leaves its rejection without a handler, and even that must not
  // bring up a notice.
  await page.evaluate(() => {
    const page = window as any;
    page.read = page.request('GET', '/api/accounts').catch((error: Error) => {
      page.showFailure(error);
      return error.name;
    });
    page.unheardRead = void page.request('GET', '/api/accounts');
    page.write = page.request('POST', '/api/accounts', { name: 'Till' });
  });
  // All three must have reached the route before the company changes: the loop below would miss a
  // later one, and its promise would never settle.
  while (held.length < 3) await new Promise((resolve) => setTimeout(resolve, 5));
  await page.evaluate(() => (window as any).setCompany({ id: 2, name: 'Second' }));
  for (const route of held) await route.fulfill({ json: { of: 'First' } });
  // `send` noted the open books before it asked. When they differ after the answer is read, a GET
  // is rejected, while a POST passes the same check.
  assert.equal(await page.evaluate(() => (window as any).read), 'AbortError');
  assert.deepEqual(await page.evaluate(() => (window as any).write), { of: 'First' });
  assert.deepEqual(await notices(), [], 'nobody is told about what nobody waits for any more');
  await ask('GET', '/api/vendors');
  assert.deepEqual(
    sent.map(({ headers }) => headers['x-company-id']),
    ['1', '1', '1', '2'],
  );
});

test('each refusal does what it means: to the page, to the session, or to the screen that asked', async () => {
  // The codes about the company are looked at before the status, so the 403 'Gone' leads to the
  // selector although it has `permissionDenied`. Otherwise a 401 spares the session if it has an
  // `errorType` or comes from a password form, and a 403 if `permissionDenied` is true.
  const cases: [string, number, object, { staysIn: boolean; choosesCompany?: boolean }][] = [
    ['/api/invoices', 403, { error: 'Viewers only read', permissionDenied: true }, { staysIn: true }],
    ['/api/invoices', 400, { error: 'Choose a date' }, { staysIn: true }],
    ['/api/bank-links', 401, { error: 'Connect the bank again', errorType: 'disconnected' }, { staysIn: true }],
    ['/api/users/change-password', 401, { error: 'Current password is incorrect' }, { staysIn: true }],
    [
      '/api/invoices',
      403,
      { error: 'Gone', permissionDenied: true, code: 'COMPANY_UNAVAILABLE' },
      { staysIn: true, choosesCompany: true },
    ],
    ['/api/invoices', 400, { error: 'Choose', code: 'NO_COMPANY_SELECTED' }, { staysIn: true, choosesCompany: true }],
    ['/api/invoices', 403, { error: 'Invalid token' }, { staysIn: false }],
    ['/api/invoices', 401, { error: 'Your session has ended' }, { staysIn: false }],
  ];
  for (const [path, status, body, { staysIn, choosesCompany = false }] of cases) {
    answers = { [path]: refuse(status, body) };
    // An earlier case may have ended the session.
    await page.evaluate(() => (window as any).storeSession('token-1', { id: 7, username: 'ada' }));
    const outcome = await ask('POST', path, {});
    assert.equal(outcome, `RequestError: ${(body as { error: string }).error}`);
    assert.equal(Boolean(await isSignedIn()), staysIn, `${status} ${JSON.stringify(body)}`);
    const selector = page.locator('#companyModal');
    // The selector's module is imported on demand, so it can appear after the request has already
    // failed.
    if (choosesCompany) await selector.waitFor();
    assert.equal(await selector.isVisible(), choosesCompany);
    if (choosesCompany) await page.evaluate(() => (window as any).dropModal(document.getElementById('companyModal')));
  }
});

test('several refused requests end the session once, and a late one leaves the next session alone', async () => {
  const held: Route[] = [];
  answers['/api/late'] = async (route) => void held.push(route);
  answers['/api/invoices'] = refuse(401, { error: 'Your session has ended' });
  await page.evaluate(async () => {
    const page = window as any;
    page.late = page.request('POST', '/api/late').catch(() => {});
    // All three carry token-1, and each failure is handed to `showFailure`, yet one notice and one
    // sign-out are expected.
    await Promise.all([1, 2, 3].map(() => page.request('POST', '/api/invoices').catch(page.showFailure)));
  });
  assert.deepEqual(await notices(), ['Your session has expired. Please log in again.']);
  const signOuts = () => sent.filter(({ path }) => path === '/api/logout').length;
  while (signOuts() === 0) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.equal(signOuts(), 1);
  await page.evaluate(() => (window as any).storeSession('token-2', { id: 7, username: 'ada' }));
  // This refusal answers a request that carried token-1. The rule gets that authorization along
  // with the answer, so token-2 must survive.
  for (const route of held) await refuse(401, { error: 'Your session has ended' })(route);
  // The answer is judged before the promise settles, so the check below cannot come too early.
  await page.evaluate(() => (window as any).late);
  assert.equal(await isSignedIn(), 'token-2');
});

test('the wrapper for code that reads answers itself ends the session on any 403', async () => {
  answers['/api/invoices'] = refuse(403, { error: 'Viewers only read', permissionDenied: true });
  // The same refusal leaves the user signed in when `request` gets it; this wrapper goes by the
  // status alone. It also replaces the caller's Authorization with the session's.
  const outcome = await page.evaluate(() =>
    (window as any)
      .authenticatedFetch('/api/invoices', { headers: { Authorization: 'Bearer other' } })
      .catch((error: Error) => error.message),
  );
  assert.equal(outcome, 'SESSION_EXPIRED');
  assert.equal(sent[0]?.headers.authorization, 'Bearer token-1');
  assert.equal(await isSignedIn(), false);
});

test("in a client's books only the books' own requests go to the client", async () => {
  await page.evaluate(() => Object.assign((window as any).remoteClient, { isOn: true, address: '100.64.0.9' }));
  // Some paths of the two lists begin alike, such as `/api/register` and
  // `/api/register-transactions`, so comparing bare beginnings would send a client's request to
  // the wrong place.
  const own = ['/api/companies/current', '/api/users', '/api/user-roles', '/api/register', '/api/logout'];
  const clients = ['/api/invoices?page=2', '/api/register-transactions', '/api/user-defined-fields'];
  for (const path of [...own, ...clients]) await ask('GET', path);
  assert.deepEqual(
    sent.map(({ path, body }) => body?.endpoint ?? path),
    [...own, ...clients],
  );
  // An own path sent through the proxy would look the same in the comparison above; the count of
  // three rules that out.
  assert.equal(sent.filter(({ path }) => path === '/api/accountant-access/proxy').length, clients.length);
  await ask('POST', '/api/invoices', { total: 12 });
  assert.deepEqual(sent.at(-1)?.body, {
    clientIP: '100.64.0.9',
    relayConnectionId: null,
    transport: 'tailscale',
    targetCompanyId: null,
    endpoint: '/api/invoices',
    method: 'POST',
    body: { total: 12 },
  });

  // `unanswered` makes `request` treat this 503 to a POST as a lost answer, and the `request_key`
  // marks it as repeatable.
  answers['/api/accountant-access/proxy'] = refuse(503, { error: 'The relay is away', unanswered: true });
  const lost = await page.evaluate(() =>
    (window as any)
      .request('POST', '/api/invoices', { request_key: 'first-invoice' })
      .catch((error: Error) => (window as any).showFailure(error)?.textContent),
  );
  assert.match(lost, /Saving again is safe/, 'The client may have saved it');
});

test('a failure that no screen caught shows its own sentence', async () => {
  answers['/api/invoices'] = refuse(400, { error: 'The period is locked' });
  await page.evaluate(() => {
    void (window as any).request('POST', '/api/invoices');
    void Promise.reject(new Error('ResizeObserver loop limit exceeded'));
    void Promise.reject(new Error('NotAllowedError: Permission denied'));
    void Promise.reject(undefined);
  });
  // Counting starts at 0, so this waits for the second notice. The refusal needs a round trip and
  // the other rejections do not, hence the sorting.
  await page.locator('.notice').nth(1).waitFor();
  assert.deepEqual((await notices()).sort(), [
    'An unexpected error occurred. Please try again.',
    'The period is locked',
  ]);
});
