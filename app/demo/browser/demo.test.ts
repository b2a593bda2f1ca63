/*
 * Takes one visitor through entry, a blocked action, a reload and a new sign-in, all in a single
 * browser page. The steps build on each other through that page's storage, so their order matters.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { DEMO_COMPANY, seedDemoCompany } from '../server/shared-company.ts';

const { page, notice } = await openBrowser();
const server = await startTestServer();

test('a visitor lands in a company of their own, and comes back through the shared account', async () => {
  Object.assign(process.env, {
    DEMO_MODE: 'true',
    DEMO_MONTHS: '1',
    DEMO_USERNAME: 'demo',
    DEMO_PASSWORD: 'look around',
  });
  await seedDemoCompany();
  // The server gives no visit to an agent that calls itself HeadlessChrome.
  await page.setExtraHTTPHeaders({ 'User-Agent': 'Mozilla/5.0 Firefox/140.0' });
  await page.goto(`${server.url}/demo?brand=velmora`);
  const banner = page.locator('#demoModeBanner');
  await banner.getByText('Velmora DEMO — data resets nightly.').waitFor();
  const company = page.locator('#mainApp').getByText(DEMO_COMPANY).first();
  await company.waitFor();
  // The stored id is used up when the company opens, so the reload below has to find the company
  // without it.
  assert.equal(await page.evaluate(() => localStorage.getItem('demoCompanyId')), null);
  assert.equal(await page.evaluate(() => document.body.style.marginTop), '32px');

  await page.evaluate(() => (window as any).DemoMode.handleDemoBlocked({ demoBlocked: true, message: 'Stays here' }));
  await notice('Stays here');
  await page.reload();
  await company.waitFor();
  assert.equal(await banner.count(), 1);

  // The form arrives filled in with the shared account, so the click alone signs in.
  await page.evaluate(() => (window as any).forceLogout());
  await page.locator('#demoLoginHint').waitFor();
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  await page.locator('.company-item', { hasText: DEMO_COMPANY }).waitFor();
});
