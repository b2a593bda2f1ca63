/*
 * Runs the whole assisted migration once, in a real browser against a test server. A shop owner
 * fills in the intake, uploads one report in the walk-through, grants access and hands over. The
 * desk then starts the job, sends the figures and delivers, and the page has to show the
 * explanation of a difference. Each part builds on what the one before it left on the server, so
 * the steps can't be reordered. At the end a second company opens the same panel and has to find
 * it empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startMigrationDesk } from '../../../../tools/testing/migration-desk.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const desk = await startMigrationDesk();
const server = await startTestServer();
const owner = await server.register('tina');
const shop = await owner.createCompany('Tile Shop');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280, height: 1000 });
/**
 * Locators look the element up at each use, so these helpers keep working although the panel is
 * redrawn again and again.
 */
const panel = page.locator('#qbWhiteGlove');
/**
 * Without exact, a name matches any part of the label regardless of case, and "Files" would also
 * find "Next: files".
 */
const button = (name: string) => panel.getByRole('button', { name, exact: true });
/**
 * Fills the hidden input directly, without a file dialog. The kind isn't given here: it is the one
 * whose upload button was clicked last.
 */
const choose = (buffer: string, ...names: string[]) =>
  page
    .locator('#wgFileInput')
    .setInputFiles(names.map((name) => ({ name, mimeType: 'text/csv', buffer: Buffer.from(buffer) })));

test('a shop follows the walk-through, hands its books over and reads the proof', async () => {
  await signIn(shop, '/?view=quickbooks-import');
  await page.getByRole('button', { name: 'Have it done' }).click();
  // The later steps stay locked until the intake has been saved.
  await button('Files').and(page.locator(':disabled')).waitFor();
  await panel.getByLabel('Anything that we should know').fill('The van is leased.');
  // Pressed too early on purpose: without a platform the step has to refuse and say what is
  // missing.
  await button('Next: files').click();
  await notice('Pick where you are coming from');
  await panel.getByRole('button', { name: 'QuickBooks Desktop' }).click();
  await panel.getByRole('button', { name: 'Every invoice and bill' }).click();
  await panel.getByRole('button', { name: 'your last completed fiscal year' }).click();
  // Three choices have each redrawn the panel since this was typed, and it wasn't saved yet.
  assert.equal(await panel.getByLabel('Anything that we should know').inputValue(), 'The van is leased.');
  await screenshot('migration-intake');
  await button('Next: files').click();

  await panel.getByText('0 of 10 required files received').waitFor();
  await screenshot('migration-files');
  await button('Walk me through it').click();
  await panel.getByText('Report 1 of 10').waitFor();
  await screenshot('migration-guide');
  await button('Upload it').click();
  // Two files for the same report, which must count as one required kind further down.
  await choose('x', 'accounts-1.csv', 'accounts-2.csv');
  await notice('2 files added');
  await button('Next report').click();
  // Leaves the walk-through in the middle, through the list of steps, with nine reports still
  // open.
  await panel.getByRole('button', { name: 'Access', exact: true }).click();
  await button('Give access').click();
  await notice('Access granted');
  await button('Next: hand over').click();
  // Ten required kinds less nine missing ones leave 1, although two files were sent.
  await panel.getByText('1 of 10 required received — you can add the rest later').waitFor();
  await screenshot('migration-handover');
  await button('Hand it to us').click();
  // This comes from the note in the server's answer, shown after the notice of success.
  await notice('we will need these to prove the result');
  await panel.getByText('No messages yet').waitFor();
  await panel.getByLabel('Your message').fill('When do you begin?');
  await button('Send').click();
  await panel.locator('.wg-message', { hasText: 'When do you begin?' }).waitFor();

  const { ask } = desk;
  assert.equal((await desk.knock()).status, 200);
  // From here the desk acts through the interface: it starts the job, then sends the lines, asks
  // for the tie-out and delivers.
  await ask('POST', '/api/white-glove/job/start');
  // The second line carries an explanation, and that text is what the page is searched for after
  // delivery.
  const lines = [
    { checkKind: 'trial-balance', lineKey: 'Business Checking', amount: 0 },
    {
      checkKind: 'trial-balance',
      lineKey: "Owner's Equity",
      amount: 12,
      explanation: 'Booked there after the export.',
    },
  ];
  await ask('PUT', '/api/white-glove/job/baseline', { lines });
  await ask('POST', '/api/white-glove/job/tieout');
  assert.equal((await ask('POST', '/api/white-glove/job/deliver')).status, 200);
  // The desk's requests didn't go through this page, so it has to load the job again to learn of
  // the delivery.
  await page.reload();
  await page.getByRole('button', { name: 'Have it done' }).click();
  await panel.getByText('Booked there after the export.').waitFor();
  await screenshot('migration-delivered');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('migration-delivered-phone-dark');

  const other = await owner.createCompany('Second Shop');
  // Changes the company without a reload, so whatever the panel keeps in memory is still there.
  await page.evaluate((id) => (window as any).selectCompany(id, 'Second Shop'), other.companyId);
  await page.evaluate(() => (window as any).showContent('quickbooks-import'));
  await page.getByRole('button', { name: 'Have it done' }).click();
  await button('Next: files').waitFor();
  // The first shop had picked a date; an empty field shows that its answers weren't carried over.
  assert.equal(await panel.getByLabel('Migration date').inputValue(), '');
  await screenshot('migration-intake-phone-dark');
});
