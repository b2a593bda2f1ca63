/*
 * Drives the pages for backups, company files and updates in a browser against a server started
 * for this run, and checks the outcome through the API where the books themselves matter. Server,
 * owner, company and page are shared, so the tests depend on their order: the first one signs in
 * and leaves Anna as the only customer, which the second one counts on. The last two put their own
 * answers in place of some requests, and the final one also a desktop bridge, to reach states that
 * a fresh server doesn't have.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const home = makeTestFolder();
// Must come before the server starts, so that it works in folders made for this run. The export
// test later expects its file below this home folder.
Object.assign(process.env, { HOME: home, BACKUP_FOLDER: makeTestFolder(), LOG_FOLDER: makeTestFolder() });
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany('Harbour Hotel');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

const button = (name: string | RegExp) => page.getByRole('button', { name });
const addCustomer = (customer_name: string) => books.post('/api/customers', { customer_name });
/**
 * Asks the server and not the page, so that a restore is judged by what is in the books. The list
 * may come bare or within an object.
 */
async function customersOf(companyId: number): Promise<string[]> {
  const { body } = await owner.inCompany(companyId).get('/api/customers');
  return (body.customers ?? body).map((customer: { customer_name: string }) => customer.customer_name);
}

test('an administrator backs up at a click, and gets the books back with the password of their backup', async () => {
  await addCustomer('Anna');
  await signIn(books, '/?view=systemadmin&tab=backuprestore');
  await page.getByText('No backups yet').waitFor();
  await button('Back up now').click();
  await notice('Backup');
  await button(/^Restore the backup/).waitFor();
  // Made through the API and with a password, while Anna is the only customer. The one added next
  // is what a restore has to take away.
  await owner.post('/api/backups/create', { password: 'sesame' });
  await addCustomer('Came later');
  await page.reload();
  await page.getByText('With password').waitFor();
  await page.getByText('What has happened').click();
  await page.getByText('Manual backup completed: ').first().waitFor();
  await screenshot('backups');

  // The newest backup stands first, and that is the one with the password; the one made by the
  // click has none.
  await button(/^Restore the backup/)
    .first()
    .click();
  // The wrong password comes first, and both customers must still be there after the refusal.
  await page.getByLabel('Password of this backup').fill('open');
  await page.getByRole('button', { name: 'Restore', exact: true }).click();
  await notice('Restore failed: ');
  await screenshot('backup-restore-refused');
  assert.deepEqual(await customersOf(books.companyId), ['Anna', 'Came later']);
  // The page loads itself anew after a restore. Listening starts before the click, as the event
  // could otherwise pass unnoticed.
  const startedAnew = page.waitForEvent('load');
  await page.getByLabel('Password of this backup').fill('sesame');
  await page.getByRole('button', { name: 'Restore', exact: true }).click();
  await notice('Database restored successfully!');
  assert.deepEqual(await customersOf(books.companyId), ['Anna']);
  // The safety backup of what was there is listed as well.
  await startedAnew;
  // Counting starts at 0, so this is the third entry: one backup by click, one with a password,
  // and the one made before the restore.
  await button(/^Restore the backup/)
    .nth(2)
    .waitFor();

  await page.getByRole('tab', { name: 'Network access' }).click();
  await button('Enable Network Access').click();
  await page.getByText('This database stays closed').waitFor();
  await screenshot('network-access');
});

test('a company leaves as a file, and arrives as a new one', async () => {
  await page.goto('/?view=accounts');
  // Storage belongs to an origin, so a page of the app has to be open before the section can be
  // set. Settings then opens at the database.
  await page.evaluate(() => localStorage.setItem('settingsSectionPref', 'database'));
  await page.goto('/?view=settings');
  await button('Export company').click();
  await page.getByRole('button', { name: 'Export', exact: true }).click();
  const path = await page.getByLabel('Path of the file').inputValue();
  // The path lies below the home folder set above, and the folder holds the one exported file and
  // nothing else.
  assert.ok(path.startsWith(join(home, 'Documents')) && readdirSync(join(path, '..')).length === 1);
  // It is seen for a moment only.
  const isTold = page.waitForFunction(() =>
    [...document.querySelectorAll('button')].some(({ textContent }) => textContent === 'Copied'),
  );
  await button('Copy Path').click();
  await isTold;
  await screenshot('company-exported');
  // The wait for the download is set up together with the click, since the event may come before a
  // later line could listen.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Download', exact: true }).click(),
  ]);
  // Kept in a folder of its own under its suggested name, to be imported as a new company further
  // down.
  const carried = join(makeTestFolder(), download.suggestedFilename());
  await download.saveAs(carried);
  await button('Close').click();
  await screenshot('company-files');
  // Added after the export, so its absence later proves that the books were really replaced.
  await addCustomer('Came later');
  // Another window of the same administrator would go on with records that are gone.
  const otherWindow = await page.context().newPage();
  await otherWindow.goto('/?view=accounts');
  await otherWindow.getByText('Business Checking').first().waitFor();
  // Both windows are expected to load anew, the one that replaces the books and the one that
  // merely has them open.
  const loadedAnew = Promise.all([page, otherWindow].map((window) => window.waitForEvent('load')));
  await button(/^Restore Harbour Hotel/).click();
  await button('Replace').click();
  await notice('Company imported successfully!');
  assert.deepEqual(await customersOf(books.companyId), ['Anna']);
  await loadedAnew;
  await otherWindow.getByText('These books were just replaced').waitFor();
  await otherWindow.close();

  await button('Import a file').click();
  await page.getByLabel('File of a company').setInputFiles(carried);
  // The name comes from the file, which the page reads.
  await page.waitForFunction("document.getElementById('importedCompanyName').value === 'Harbour Hotel'");
  await page.getByLabel('Name of the new company').fill('Harbour Copy');
  await screenshot('company-import');
  await page.getByRole('button', { name: 'Import', exact: true }).click();
  await notice('Company imported successfully!');
  // The page has moved to the new company by itself, without a choice in the list.
  assert.equal(await page.locator('#currentCompanyName').textContent(), 'Harbour Copy');
  const { companies } = (await owner.get('/api/companies')).body;
  // The copy has an id of its own, which is needed to ask for its customers. They must be those of
  // the exported file.
  const copy = companies.find((company: { name: string }) => company.name === 'Harbour Copy');
  assert.deepEqual(await customersOf(copy.id), ['Anna']);
});

test('a backup that failed is told until it is dismissed, and the next failure again', async () => {
  // The route reads this variable at each request, so a later change is enough to report another
  // failure.
  let at = '2027-01-05T02:00:00Z';
  await page.route('**/api/backups/health', (route) =>
    route.fulfill({
      json: {
        healthy: false,
        severity: 'error',
        last_failure: { at, context: 'scheduled daily backup', error: 'ENOSPC: no space left on device', dir: '/b' },
        newest_backup_at: '2026-12-31T02:00:00Z',
        days_since_backup: 5,
      },
    }),
  );
  // Looks for the friendly sentence and not for the ENOSPC text that the answer carries, so the
  // translation is tested too.
  const banner = page.getByRole('alert').filter({ hasText: 'The drive your backups are saved to is full.' });
  await page.goto('/?view=accounts');
  await banner.waitFor();
  await screenshot('backup-banner');
  await banner.getByRole('button', { name: 'Dismiss' }).click();
  // Counting doesn't wait for anything. Without the finished answer, 0 could just mean that the
  // page hadn't asked yet.
  const answer = page.waitForResponse('**/api/backups/health');
  await page.reload();
  await (await answer).finished();
  assert.equal(await banner.count(), 0);
  // Only the moment differs from the failure that was dismissed, which is enough for the banner to
  // return.
  at = '2027-01-06T02:00:00Z';
  await page.reload();
  await banner.getByRole('button', { name: 'Open backups' }).click();
  await button('Back up now').waitFor();

  await page.route('**/api/backup-reminder', (route) => route.fulfill({ json: { show: true } }));
  await page.goto('/?view=accounts');
  await page.getByText('Protect your backups').waitFor();
  await screenshot('backup-reminder');
  // Listens before the click, because the button both notes the dismissal and opens the backups.
  const noted = page.waitForResponse('**/api/user-app-settings');
  await button('Choose Backup Location').click();
  assert.equal((await noted).status(), 200);
  await button('Back up now').waitFor();
  // Taken back so that the card doesn't come up again on the pages that follow.
  await page.unroute('**/api/backup-reminder');

  await page.setViewportSize({ width: 390, height: 800 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('backups-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await screenshot('backups-dark');
  await page.goto('/?view=settings');
  await page.locator('[data-section-link="updates"]').click();
  await page.getByText('Updates managed from host machine').waitFor();
  await screenshot('software-updates');
});

test('a new version is announced, and downloaded only once a backup was made', async () => {
  // Runs before the scripts of the page at each load, so the app finds the bridge from the start.
  // The list of calls also begins anew with each load, and the test therefore doesn't reload after
  // its first click.
  await page.addInitScript(() => {
    const calls: string[] = [];
    const update = { version: '1.1.0', releaseDate: '2027-01-15' };
    const desktopBridge = {
      getAppVersion: async () => '1.0.0',
      getAvailableUpdate: async () => update,
      checkForUpdates: async () => ({ success: true, updateAvailable: true, ...update }),
      downloadUpdate: async () => void calls.push('download'),
      setAutomaticUpdates: async (enabled: boolean) => void calls.push(`automatic: ${enabled}`),
    };
    Object.assign(window, { calls, desktopBridge });
  });
  await page.goto('/?view=accounts');
  await button('Update available (v1.1.0)').waitFor();
  await screenshot('update-badge');
  await button('Update available (v1.1.0)').click();
  await button('Check for updates').click();
  // Makes the backup fail, which must keep the download from starting. The real answer is restored
  // below for the second try.
  await page.route('**/api/backups/create', (route) =>
    route.fulfill({ status: 500, json: { error: 'Failed to create backup', details: 'The disk is full' } }),
  );
  await button('Back up and download').click();
  await notice('Update cancelled for safety. Error: The disk is full');
  await screenshot('software-updates-found');
  await page.unroute('**/api/backups/create');
  await button('Back up and download').click();
  await notice('Update downloaded! Restart to install.');
  await page.getByLabel('Automatic updates').uncheck();
  // A single download proves that the attempt with the failed backup never reached the bridge. The
  // list lives in the page, so it is fetched by evaluating its name there.
  assert.deepEqual(await page.evaluate('calls'), ['download', 'automatic: false']);
});
