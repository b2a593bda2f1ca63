import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { notePlace } from './app/frame/browser/address.ts';
  import { draw, html } from './app/frame/browser/draw.ts';
  import { addEntries, offer } from './app/frame/browser/entries.ts';
  import { watchHistory } from './app/frame/browser/main-app/view-history.ts';
  import { installRequestRules, request } from './app/frame/browser/request.ts';
  import { setCompany } from './app/frame/browser/state.ts';
  import { mountView, registerView, showContent, startViews } from './app/frame/browser/view.ts';

  document.body.insertAdjacentHTML('beforeend', '<button id="link">Go</button><main id="content-area"></main>');
  window.log = [];
  const screen = (view, load) => ({
    view, contentId: view + 'Content', title: view,
    load: async () => {
      await load?.();
      if (window.loaded?.has(view)) return;
      (window.loaded ??= new Set()).add(view);
      mountView(view, { body: html\`<input id="\${view}Field">\` });
      registerView(view, {
        onShow: async (options) => {
          window.log.push(view + (options ? ' ' + options : ''));
          if (view === 'refused') await request('GET', '/api/refused');
        },
        onLeave: () => window.log.push('left ' + view),
      });
    },
  });
  const chunk = '/chunks/of-an-older-version.js';
  const missing = () => import(chunk);
  addEntries([{
    views: [screen('accounts'), screen('slow', () => window.gate), screen('refused'), screen('gone', missing)],
    published: [offer(async () => ({ openThing: async (name) => 'opened ' + name }), 'openThing')],
  }]);
  startViews();
  watchHistory();
  Object.assign(window, { notePlace, setCompany, showContent });
`);
await page.route('/api/refused', (route) => route.fulfill({ status: 400, json: { error: 'Choose a bank first' } }));
await page.route('/api/version', (route) => route.fulfill({ json: { version: '2.0.0' } }));
await page.route('/chunks/**', (route) => route.fulfill({ status: 404 }));

const show = (view: string, options?: unknown) =>
  page.evaluate(([view, options]) => (window as any).showContent(view, options), [view, options] as const);
const shown = () => page.locator('.content-section:not(.hidden)').evaluateAll((all) => all.map(({ id }) => id));
const log = () => page.evaluate(() => (window as any).log.splice(0));

beforeEach(async () => {
  await page.evaluate(() => (window as any).setCompany({ id: 1, name: 'First' }));
  await show('accounts');
  await log();
});

test('the view that was asked for last is shown, however long an earlier one takes to load', async () => {
  await page.evaluate(() => {
    const page = window as any;
    page.gate = new Promise((resolve) => {
      page.openGate = resolve;
    });
    page.first = page.showContent('slow');
  });
  await show('accountsContent', 'by its section');
  await page.evaluate(() => {
    (window as any).openGate();
    return (window as any).first;
  });
  assert.deepEqual([await shown(), await log()], [['accountsContent'], ['accounts by its section']]);
  await show('slow');
  assert.deepEqual([await shown(), await log()], [['slowContent'], ['left accounts', 'slow']]);
});

test('another company makes the view on screen read its data again, once', async () => {
  await page.evaluate(() => {
    const page = window as any;
    page.setCompany({ id: 2, name: 'Second' });
    page.setCompany({ id: 2, name: 'Second, renamed' });
  });
  assert.deepEqual(await log(), ['accounts']);
});

test('what a view shows of other books is out of sight until the data of the open ones are there', async () => {
  const opacity = () =>
    page.locator('#refusedContent > .content-body').evaluate((body) => getComputedStyle(body).opacity);
  await show('refused');
  assert.equal(await opacity(), '1');
  await page.evaluate(() => (window as any).setCompany({ id: 2, name: 'Second' }));
  await show('refused');
  assert.equal(await opacity(), '0');
  await page.route('/api/refused', (route) => route.fulfill({ json: {} }), { times: 1 });
  await show('refused');
  assert.equal(await opacity(), '1');
});

test('a view that cannot read its data says why, and is there all the same', async () => {
  await show('refused');
  assert.deepEqual(await shown(), ['refusedContent']);
  await page.getByRole('alert').filter({ hasText: 'Choose a bank first' }).waitFor();
});

test('the keyboard goes on in the view that it opened, but nobody is interrupted while typing', async () => {
  await page.locator('#link').focus();
  await show('slow');
  await page.keyboard.press('Tab');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'slowField');
  await page.evaluate(() => document.body.insertAdjacentHTML('beforeend', '<input id="search">'));
  await page.locator('#search').focus();
  await show('accounts');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'search');
});

test('a screen of a version that is gone offers to load the page again', async () => {
  await show('gone');
  assert.deepEqual(await shown(), ['accountsContent']);
  await page.getByRole('button', { name: 'Load again' }).waitFor();
  await page.getByRole('button', { name: 'Later' }).click();
});

test('a published name answers like the function that it stands for', async () => {
  const calls = () => page.evaluate(() => (window as any).openThing('it'));
  assert.deepEqual([await calls(), await calls()], ['opened it', 'opened it']);
});

test('a record that hears of its data only after a step back doesn’t add itself to the steps', async () => {
  const note = (id: string) => page.evaluate((id) => (window as any).notePlace('slow', { id }), id);
  await page.evaluate(() => {
    (window as any).gate = undefined;
  });
  await show('slow');
  await note('1');
  await note('2');
  await page.evaluate(() => {
    const page = window as any;
    page.gate = new Promise((resolve) => {
      page.openGate = resolve;
    });
  });
  await page.goBack();
  await note('2');
  assert.match(page.url(), /view=slow&id=1$/);
  await page.evaluate(() => (window as any).openGate());
  await page.waitForFunction(() => (window as any).log.at(-1) === 'slow');
  await page.goBack();
  await page.locator('#accountsContent:not(.hidden)').waitFor();
  assert.match(page.url(), /view=accounts$/);
});
