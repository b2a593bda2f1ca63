/*
 * Runs the shared lists in a browser page and checks how often they ask the server and which rows
 * they end up with. A route handler answers the `/api/` requests from `stored`, `status` and
 * `held`, and notes each one in `asked`. The tests set those variables, then call the functions
 * that `publishLists` put on `window`. Before each test a company with a new number is opened,
 * which empties the lists and makes the next load ask again.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { accountList, publishLists } from './app/frame/browser/lists.ts';
  import { setCompanyId } from './app/frame/browser/state.ts';
  publishLists();
  Object.assign(window, { accountList, setCompanyId });
`);

/** What the server has; each request answers what stood here when it came in. */
let stored: unknown = [];
let status = 200;
/**
 * A promise here keeps requests unanswered until it resolves; null lets them through at once.
 */
let held: Promise<void> | null = null;
const asked: string[] = [];
await page.route('/api/**', async (route) => {
  const { pathname, search } = new URL(route.request().url());
  asked.push(`${route.request().headers()['x-company-id']} ${pathname}${search}`);
  // Built before the wait: in the second test the first request still answers one row, though
  // `stored` has two by the time it is released.
  const answer = { status, json: stored };
  await held;
  await route.fulfill(answer).catch(() => {});
});

/**
 * The function runs inside the page, so it can't use this file's variables, and its result comes
 * back as a copy. Identity is therefore compared within the page.
 */
const run = <Result>(work: () => Promise<Result> | Result) => page.evaluate(work);
const load = () => run(async () => (await (window as any).ensureAccountsLoaded()).map((row: any) => row.id));
const openCompany = (id: number) => page.evaluate((companyId) => (window as any).setCompanyId(companyId), id);
let companyId = 0;

beforeEach(async () => {
  status = 200;
  held = null;
  stored = [{ id: 1 }];
  companyId += 1;
  await openCompany(companyId);
  asked.splice(0);
});

test('callers of the same moment share one request, and a fresh list needs none', async () => {
  const lists = await run(async () => {
    const { ensureAccountsLoaded } = window as any;
    const [first, second] = await Promise.all([ensureAccountsLoaded(), ensureAccountsLoaded(true)]);
    return [first === second, (await ensureAccountsLoaded()) === first, (window as any).allAccounts === first];
  });
  assert.deepEqual(lists, [true, true, true]);
  assert.deepEqual(asked, [`${companyId} /api/accounts?packed=true`]);
  stored = [{ id: 1 }, { id: 2 }];
  await run(() => (window as any).invalidateDataCache('customers'));
  assert.deepEqual(await load(), [1]);
  await run(() => (window as any).invalidateDataCache('accounts'));
  assert.deepEqual(await load(), [1, 2]);
});

test('a record that is created while the list is on its way is in the list that is asked for next', async () => {
  let release = () => {};
  held = new Promise((resolve) => {
    release = resolve;
  });
  const early = load();
  // Only once the request has come in is its answer fixed, so `stored` may change after this.
  while (asked.length === 0) await page.waitForTimeout(5);
  stored = [{ id: 1 }, { id: 2 }];
  await run(() => (window as any).invalidateDataCache('all'));
  const late = load();
  while (asked.length === 1) await page.waitForTimeout(5);
  release();
  // The early caller gets both rows too: `read` finds that the turn has risen, drops its answer
  // and joins the second request through `load`.
  assert.deepEqual(
    [await early, await late],
    [
      [1, 2],
      [1, 2],
    ],
  );
});

test('another company never sees the list of the one before, not even when its answer comes late', async () => {
  let release = () => {};
  held = new Promise((resolve) => {
    release = resolve;
  });
  // The handler is attached now, because the rejection may come before `late` is awaited.
  const late = load().catch((error) => error.message);
  while (asked.length === 0) await page.waitForTimeout(5);
  companyId += 1;
  await openCompany(companyId);
  release();
  assert.match(String(await late), /Another company was opened/);
  assert.deepEqual(await run(() => (window as any).allAccounts), []);
  stored = [{ id: 7 }];
  assert.deepEqual(await load(), [7]);
});

test('a refused request leaves the list as it was; answers come bare or wrapped', async () => {
  await load();
  status = 500;
  stored = { error: 'Failed' };
  await run(() => (window as any).invalidateDataCache('all'));
  // The failure leaves `rows` alone, so the old [1] is answered although the list counts as out of
  // date.
  assert.deepEqual(await load(), [1]);
  status = 200;
  stored = { customers: [{ id: 5 }] };
  await run(() => {
    (window as any).showInactiveCustomers = true;
  });
  assert.deepEqual(await run(() => (window as any).ensureCustomersLoaded()), [{ id: 5 }]);
  assert.equal(asked.at(-1), `${companyId} /api/customers/summary?brief=true&includeInactive=true`);
});
