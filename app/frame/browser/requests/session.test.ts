/*
 * Runs the page against a real server and ends its session in the different ways that session.ts
 * handles: by the user, in another window, by a sign-in elsewhere, and on the server alone. The
 * tests share one page, whose clock they can move, and one server in the same process, so
 * connectedClients shows when the page's socket is known there. Before each test a new user with a
 * new company signs in, so a session that one test ended doesn't matter to the next.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Request } from 'playwright-core';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { connectedClients } from '../../server/events.ts';

const server = await startTestServer();
const { page, signIn, notice } = await openBrowser();
// With the clock installed, fastForward brings the next session check at once instead of after
// five real minutes.
await page.clock.install();

const signInScreen = page.locator('#loginScreen');
const mainPage = page.locator('#mainApp');
/**
 * Has to be at least the interval between two checks in session.ts, or moving the clock would
 * trigger none.
 */
const fiveMinutesMs = 300_000;

let books: CompanySession;

beforeEach(async () => {
  books = await (await server.register()).createCompany();
  await signIn(books);
  await mainPage.waitFor();
});

test('signing out asks first, and then ends the session on the server too', async () => {
  const answer = async (name: string) => {
    // The void keeps evaluate from waiting for logout, which resolves only after the dialog is
    // answered by the click below.
    await page.evaluate(() => void (window as any).logout());
    await page.locator('#confirmModal').getByRole('button', { name }).click();
  };
  await answer('Cancel');
  assert.equal((await books.get('/api/validate-token')).status, 200);
  // Listens before the click, because the screen changes without waiting for the server. Asking
  // for the token's status before this answer could still give 200.
  const isTold = page.waitForResponse('/api/logout');
  await answer('Sign out');
  await signInScreen.waitFor();
  await isTold;
  assert.equal((await books.get('/api/validate-token')).status, 401);
  const left = await page.evaluate(() => ['token', 'currentUser', 'currentCompanyId'].map((key) => localStorage[key]));
  assert.deepEqual(left, [undefined, undefined, undefined]);
});

test('signing out in one window ends the others of the same browser', async () => {
  // A page of the same context shares localStorage, so what it removes reaches the first page as a
  // storage event. Nothing is unsaved there, so it leaves without offering to sign in again.
  const other = await page.context().newPage();
  await other.goto('/');
  await other.locator('#mainApp').waitFor();
  await other.evaluate(() => (window as any).forceLogout());
  await signInScreen.waitFor();
  await other.close();
});

test('whoever signs in elsewhere is told so in the older window', async () => {
  // Until the page's socket is registered, the server has no window to tell about the second
  // sign-in.
  while (!connectedClients.has(books.userId)) await setTimeout(10);
  const answer = await books.post('/api/login', { username: books.username, password: 'correct horse' });
  assert.equal(answer.status, 200);
  await page.getByText('You were signed out because your account signed in from').waitFor();
  assert.ok(await mainPage.isVisible(), 'the message comes before the screen changes');
  await page.getByRole('button', { name: 'OK' }).click();
  await signInScreen.waitFor();
});

test('a window that hears late of an ended session leaves the present one alone', async () => {
  while (!connectedClients.has(books.userId)) await setTimeout(10);
  // A request still under way with the old token could be refused after the new sign-in and end
  // the session before the new token is stored.
  await page.waitForLoadState('networkidle');
  const [socket] = connectedClients.get(books.userId)!;
  // Taken off the list, the old socket hears nothing of the sign-in below. The event is sent to it
  // by hand once the new token is stored, which makes it late.
  connectedClients.delete(books.userId);
  const { token } = (await books.post('/api/login', { username: books.username, password: 'correct horse' })).body;
  await page.evaluate((present) => localStorage.setItem('token', present), token);
  socket!.emit('session_invalidated', {});
  // The entry comes back only when the page has connected again, as it does on finding a token
  // other than the one it connected with.
  while (!connectedClients.has(books.userId)) await setTimeout(10);
  assert.equal(await page.evaluate(() => localStorage.token), token);
  assert.ok(await mainPage.isVisible());
});

test('a session that ended on the server ends in the page at the next check, a silent server ends none', async () => {
  const failures = ['a server error', 'no answer'];
  // The first check gets status 500 and the second no answer at all. Neither is a 401 or 403, so
  // the session goes on.
  await page.route('/api/validate-token', (route) =>
    failures.shift() === 'no answer' ? route.abort() : route.fulfill({ status: 500 }),
  );
  const isCheck = (request: Request) => request.url().endsWith('/api/validate-token');
  const refused = page.waitForEvent('requestfinished', isCheck);
  await page.clock.fastForward(fiveMinutesMs);
  await refused;
  const unanswered = page.waitForEvent('requestfailed', isCheck);
  await page.clock.fastForward(fiveMinutesMs);
  await unanswered;
  await page.unroute('/api/validate-token');
  assert.ok(await mainPage.isVisible());

  await books.post('/api/logout');
  await page.clock.fastForward(fiveMinutesMs);
  await notice('Your session has expired. Please log in again.');
  await signInScreen.waitFor();
});

test('what is being typed when the session ends is saved after signing in again, in the same books', async () => {
  const dialog = page.locator('#signInAgainModal');
  const name = page.locator('#newCustomerModal [name="customer_name"]');
  await page.evaluate(() => (window as any).openModal('newCustomerModal'));
  await name.fill('Harbour Hotel');
  await books.post('/api/logout');
  const save = page.locator('#newCustomerModal [type="submit"]');
  // Runs the check directly instead of moving the clock. The filled field counts as unsaved, so
  // the refusal opens the dialog above the form.
  await page.evaluate(() => (window as any).validateSessionWithServer());
  await dialog.getByText('What you were entering is still here.').waitFor();
  // Escape must not close the dialog, since the password is filled into it next.
  await page.keyboard.press('Escape');
  await dialog.getByLabel('Password').fill('a guess');
  await page.keyboard.press('Enter');
  await dialog.getByRole('alert').waitFor();
  await dialog.getByLabel('Password').fill('correct horse');
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  assert.equal(await name.inputValue(), 'Harbour Hotel');
  await save.click();
  await name.waitFor({ state: 'hidden' });
  // The token that books holds was ended above, so the list is asked for with the one from signing
  // in again.
  const token = await page.evaluate(() => localStorage.token);
  const headers = { Authorization: `Bearer ${token}`, 'X-Company-ID': String(books.companyId) };
  const listed = await (await page.request.get('/api/customers', { headers })).text();
  assert.match(listed, /Harbour Hotel/);

  await page.evaluate(() => (window as any).openModal('newCustomerModal'));
  await name.fill('Somebody');
  const other = await page.context().newPage();
  await other.goto('/');
  await other.locator('#mainApp').waitFor();
  await other.evaluate(() => (window as any).forceLogout());
  await dialog.waitFor();
  await other.getByLabel('Username').fill(books.username);
  await other.getByLabel('Password').fill('correct horse');
  await other.keyboard.press('Enter');
  // The sign-in in the other window stores the same user, which dismisses the dialog here. The
  // form stays open and unsaved, so the next sign-out brings the dialog back.
  await dialog.waitFor({ state: 'detached' });
  assert.equal(await name.inputValue(), 'Somebody', 'signed in there, signed in here');
  await other.evaluate(() => (window as any).forceLogout());
  await dialog.getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Sign out' }).click();
  await signInScreen.waitFor();
  await other.close();
});
