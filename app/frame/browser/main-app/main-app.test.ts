import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { addEntries } from './app/frame/browser/entries.ts';
  import { html } from './app/frame/browser/draw.ts';
  import { applyStandardSpecificUI, openFirstView, showMainApp, showOpenCompany } from './app/frame/browser/main-app/main-app.ts';
  import { loadVerticalSidebarVisibility, updateCount } from './app/frame/browser/main-app/sidebar.ts';
  import { resetNavPreferences, toggleNavCustomizeMode } from './app/frame/browser/main-app/nav-bar.ts';
  import { setCompany, setRole, setUser, state } from './app/frame/browser/state.ts';
  import { mountView, registerView, showContent, startViews } from './app/frame/browser/view.ts';

  document.querySelector('main').innerHTML = \`<div id="mainApp" class="screen"><header id="appHeader"></header>
    <div class="main-columns"><nav id="mainSidebar" class="sidebar"></nav><div id="content-area"></div></div></div>\`;
  const view = (name, group, adminOnly) => ({
    view: name, contentId: name + 'Content', title: name, icon: 'journal', group, adminOnly,
    load: async () => mountView(name, { body: name }),
  });
  const names = ['accounts', 'journal', 'register', 'dashboard', 'transactions', 'time-tracking', 'customers', 'vendors',
    'bills', 'invoices', 'reports', 'payroll', 'systemadmin'];
  const shown = [];
  window.form = '<input aria-label="Text"><div class="save-bar"><button type="button">Save</button></div>';
  const trades = [{ view: 'jobs', edition: 'construction' }, { view: 'gifts', edition: 'church', standard: 'fasb_958' }];
  addEntries([
    { views: trades.map((trade) => ({ ...view(trade.view, 'Trades'), ...trade })) },
    { views: [{ ...view('requests', 'Trades'), isOffered: () => state.company?.mayPay === true, count: async () => window.waiting }] },
    { views: names.map((name, index) => view(name, index < 5 ? 'Books' : 'Business', name === 'systemadmin')) },
    {
      views: [{ view: 'settings', contentId: 'settingsContent', title: 'settings', icon: 'settings', group: 'Business',
        load: () => import('./app/frame/browser/main-app/settings-view.ts') }],
      settings: ['users', 'lock-date', 'my-preferences'].map((section) => ({
        section, title: section + ' block', show: (container) => { shown.push(section); container.innerHTML = 'of ' + section + window.form; },
      })),
    },
  ]);
  startViews();
  setUser({ id: 1, username: 'ada', displayName: 'Ada' });
  Object.assign(window, { applyStandardSpecificUI, loadVerticalSidebarVisibility, openFirstView, resetNavPreferences, setCompany,
    setRole, setUser, showContent, showMainApp, showOpenCompany, shown, toggleNavCustomizeMode, updateCount });
  showMainApp();
`);

const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name](...args), [name, args] as const);
const bar = () => page.locator('.nav-item').allInnerTexts();
const more = () => page.locator('.nav-more-item').evaluateAll((items) => items.map((item) => item.textContent));
const active = () => page.locator('.active[data-section]').evaluateAll((items) => items.map((item) => item.className));
const stored = (key: string) => page.evaluate((name) => localStorage.getItem(name), key);

beforeEach(async () => {
  await call('setRole', 'admin');
  await call('showOpenCompany');
});

test('the bar shows as many views as fit, and every link marks the view on screen', async () => {
  assert.deepEqual(
    [(await bar()).length, (await more()).length],
    [10, 5],
    'with all trades, without the administration',
  );
  await page.setViewportSize({ width: 820, height: 700 });
  await page.waitForFunction(() => document.querySelectorAll('.nav-item').length === 5);
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.waitForFunction(() => document.querySelectorAll('.nav-item').length === 10);

  await page.getByRole('button', { name: 'More' }).click();
  await page.locator('.nav-more-item', { hasText: 'payroll' }).click();
  await page.locator('#payrollContent:not(.hidden)').waitFor();
  assert.deepEqual(await active(), ['nav-more-item active', 'sidebar-item active']);
  assert.equal(await page.locator('#navMoreMenu').isVisible(), false);
});

test("the user's order survives, by mouse and by keyboard, and hidden views keep their places", async () => {
  await call('toggleNavCustomizeMode');
  assert.deepEqual((await bar()).slice(0, 3), ['dashboard', 'invoices', 'customers'], 'what is opened every day');
  await page.locator('.nav-item', { hasText: 'dashboard' }).dragTo(page.locator('.nav-item', { hasText: 'customers' }));
  assert.deepEqual((await bar()).slice(0, 3), ['invoices', 'customers', 'dashboard']);
  await page.locator('.nav-item', { hasText: 'customers' }).press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  assert.equal(await stored('navBarOrder'), null, 'nothing is stored before the end');
  await page.getByRole('button', { name: 'Done' }).click();
  assert.deepEqual((await bar()).slice(0, 3), ['customers', 'invoices', 'dashboard']);

  const order = JSON.parse((await stored('navBarOrder'))!);
  assert.deepEqual(order.slice(-2), [{ id: 'systemadmin' }, { id: 'settings' }]);
  await call('setUser', { id: 1, username: 'ada', isPrimaryAdmin: true });
  await call('showOpenCompany');
  assert.deepEqual((await more()).slice(-2), ['systemadmin', 'settings']);
  await call('setUser', { id: 1, username: 'ada' });
});

test('a contractor opens on time tracking and sees little else', async () => {
  await call('setRole', 'contractor');
  await call('showOpenCompany');
  assert.deepEqual(await bar(), ['dashboard', 'time-tracking', 'settings']);
  // The view that the address names would open again.
  await page.evaluate(() => history.replaceState(null, '', location.pathname));
  await call('openFirstView');
  assert.equal(await page.locator('.content-section:not(.hidden)').getAttribute('data-view'), 'time-tracking');
});

test('the sidebar lists what the trade or the reporting standard of the open company needs', async () => {
  const listed = async (standard: string, used?: Record<string, boolean>) => {
    await page.route('**/api/verticals/visibility', (route) =>
      used ? route.fulfill({ json: used }) : route.fulfill({ status: 500, json: {} }),
    );
    await call('applyStandardSpecificUI', standard);
    await call('loadVerticalSidebarVisibility');
    await page.unroute('**/api/verticals/visibility');
    return page.locator('.sidebar-section', { hasText: 'Trades' }).locator(':is(button, a):visible').allInnerTexts();
  };
  assert.deepEqual(await listed('gaap', { construction: false, church: false }), []);
  assert.deepEqual(await listed('gaap', { construction: true }), ['Trades', 'jobs']);
  assert.deepEqual(await listed('gaap'), ['Trades', 'jobs'], 'without an answer');
  assert.deepEqual(await listed('gaap', { construction: false, church: true }), ['Trades', 'gifts']);
  assert.deepEqual(await listed('FASB_958', { construction: true, church: false }), ['Trades', 'jobs', 'gifts']);
});

test('a view is offered to those whom it is for, with the number of what waits there', async () => {
  const link = page.locator('.sidebar-item[data-section="requests"]');
  const open = async (company: object) => {
    await call('setCompany', company);
    await call('showOpenCompany');
  };
  const readNumber = async (waiting: number) => {
    await page.evaluate((number) => Object.assign(window, { waiting: number }), waiting);
    await call('updateCount', 'requests');
    return link.innerText();
  };
  await open({ id: 1, name: 'Bakery' });
  assert.equal(await link.count(), 0);
  await open({ id: 2, name: 'Brewery', mayPay: true });
  assert.equal(await readNumber(3), 'requests\n3');
  assert.equal(await readNumber(100), 'requests\n99+');
  assert.equal(await readNumber(0), 'requests');
  await readNumber(7);
  await open({ id: 3, name: 'Winery', mayPay: true });
  assert.equal(await link.innerText(), 'requests', 'the number of other books');
  await call('openFirstView');
  await link.getByText('7').waitFor();
  await call('setCompany', null);
});

test('folded parts of the sidebar stay folded', async () => {
  await page.getByRole('button', { name: 'Books' }).click();
  await page.getByRole('button', { name: 'Hide the sidebar' }).click();
  assert.deepEqual(
    [await stored('sidebarCollapsed'), await stored('sidebarSectionStates')],
    ['true', '{"Trades":false,"Books":true,"Business":false}'],
  );
  await call('showMainApp');
  assert.equal(await page.locator('#mainSidebar').isVisible(), false);
  await page.getByRole('button', { name: 'Show the sidebar' }).click();
  assert.equal(await page.locator('.sidebar-item', { hasText: 'journal' }).isVisible(), false);
  assert.equal(await page.locator('.sidebar-item', { hasText: 'vendors' }).isVisible(), true);
});

test('the settings show one section and remember it, and read only what they show', async () => {
  const sections = () =>
    page.locator('.settings-section:not(.hidden)').evaluateAll((all: any[]) => all.map((one) => one.dataset.section));
  await call('showContent', 'settings');
  assert.deepEqual(await sections(), ['users']);
  assert.equal(await stored('settingsSectionPref'), 'users');
  await page.getByLabel('Jump to').selectOption('Lock Date');
  await page.getByText('of lock-date').waitFor();
  assert.deepEqual(await page.evaluate(() => (window as any).shown), ['users', 'lock-date']);

  await call('showContent', 'journal');
  await call('showContent', 'settings');
  assert.deepEqual(await sections(), ['lock-date']);
  await page.getByLabel('Show All').check();
  assert.deepEqual(await sections(), ['users', 'my-preferences', 'lock-date']);
  await page.getByLabel('Show All').uncheck();
  assert.deepEqual(await sections(), ['users']);
  await call('showContent', 'settings', 'my-preferences');
  assert.equal(await stored('settingsSectionPref'), 'my-preferences');

  const section = page.locator('.settings-section:not(.hidden)');
  const text = section.getByLabel('Text');
  await text.fill('Dear customer');
  const lookElsewhere = async () => {
    await call('showContent', 'journal');
    await call('showContent', 'settings', 'users');
    await call('showContent', 'settings', 'my-preferences');
    return text.inputValue();
  };
  assert.equal(await lookElsewhere(), 'Dear customer', 'what is not saved yet waits');
  await page.getByText('What you typed here before is not saved yet.').waitFor();
  await section.getByRole('button', { name: 'Save' }).click();
  assert.equal(await lookElsewhere(), '', 'then the section is read anew');
  await text.fill('Dear customer');
  await call('setCompany', { id: 99, name: 'Others' });
  assert.equal(await lookElsewhere(), '', 'and in other books');
});

test('the bell rings when its count rises, once for a burst', async () => {
  const bell = page.locator('#supportNotificationBell');
  const rings = () =>
    page.evaluate(async (count) => {
      const badge = document.getElementById('supportNotificationBadge')!;
      const { classList } = document.getElementById('supportNotificationBell')!;
      badge.textContent = count;
      badge.style.display = 'inline';
      await new Promise((resolve) => setTimeout(resolve));
      return classList.contains('bell-ringing');
    }, nextCount);
  assert.equal(await bell.isVisible(), false);
  let nextCount = '2';
  assert.equal(await rings(), true);
  assert.equal(await bell.isVisible(), true);
  // The page's own timers come in their order, however busy it is.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1600)));
  nextCount = '1';
  assert.equal(await rings(), false, 'a falling count');
  nextCount = '3';
  assert.equal(await rings(), true);
});
