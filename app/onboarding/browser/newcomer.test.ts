/*
 * Drives a real page against a test server, from registration to the first money, and then through
 * the settings for setting up the books. Both tests share one page, one server and one database,
 * and they need their order: the second finds the user signed in, the company created and the plan
 * accepted by the first. Steps wait for a text, a notice or a field before they go on, and the
 * checks that don't wait by themselves come after such a step. Screenshots are taken along the
 * way, first at desktop width and later at phone width.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

await startTestServer();
const { page, notice, screenshot } = await openBrowser({ width: 1280, height: 860 });
const home = page.locator('.ez-home');
/** Clicks a tile and waits until its form can be typed into. */
async function openTile(title: string, modalId: string): Promise<void> {
  await home.locator('.ez-tile', { hasText: title }).click();
  // What follows types with page.keyboard, which writes to whatever has the focus. Typing before
  // the form is ready and holds the focus would lose the first letters.
  await page.locator(`#${modalId}:not([aria-busy=true]) :focus`).waitFor();
}

test('a tiler registers, answers a few questions, and sees the first money on the plain home', async () => {
  await page.goto('/');
  await page.locator('#regUsername').fill('tiler');
  await page.locator('#regEmail').fill('tiler@example.com');
  await page.locator('#regPassword').fill('correct horse');
  await page.locator('#regConfirmPassword').fill('correct horse');
  await page.keyboard.press('Enter');
  await page.locator('#newCompanyName').fill('Stone & Joint');
  await page.getByRole('button', { name: 'What happens next?' }).click();
  await page.getByText('Your books begin with the accounts').waitFor();
  await screenshot('onboarding-company');
  await page.getByRole('button', { name: 'Create company' }).click();

  await page.locator('#ezChooser').getByText('How would you like to work?').waitFor();
  await screenshot('onboarding-chooser');
  // The choice hasn't been made yet, so the chooser has to be there again after a reload.
  await page.reload();
  await page.locator('#ezChooser [data-home=ez-home]').click();
  await home.getByText('Owed to you').waitFor();
  assert.equal(await page.locator('.sidebar').isVisible(), false);
  await screenshot('onboarding-home');

  await home.getByRole('button', { name: 'Answer the questions' }).click();
  // Next is pressed with nothing chosen, which must give the notice and stay on the first page of
  // questions.
  await page.getByRole('button', { name: 'Next' }).click();
  await notice('Please select your business type');
  await page.locator('#wizardBusinessType').selectOption('trades');
  await page.getByRole('button', { name: 'Next' }).click();
  await screenshot('onboarding-questions');
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByText('Job Materials').waitFor();
  // The plan hasn't been kept yet and lives in the memory of the page only. The reload drops it,
  // so the questions are answered a second time.
  await page.reload();
  await home.getByRole('button', { name: 'Answer the questions' }).click();
  await page.locator('#wizardBusinessType').selectOption('trades');
  // The first click leads from page 1 to page 2, the second sends the answers and leads to the
  // plan.
  for (let step = 1; step <= 2; step += 1) await page.getByRole('button', { name: 'Next' }).click();
  await page.getByText('Job Materials').waitFor();
  await screenshot('onboarding-plan');
  await page.getByRole('button', { name: 'Add chosen accounts' }).click();
  // Eight ticked accounts were handled: 7 are new, and the one that the chart has already is
  // passed over without an error.
  await notice('Created 7 account(s), 1 already existed');
  // This writes the plan to the browser's storage, where the second test looks for it.
  await page.getByRole('button', { name: 'Keep this plan' }).click();
  await page.getByRole('button', { name: 'Done' }).click();

  await openTile('I did some work', 'newInvoiceModal');
  await page.keyboard.type('Harbour Hotel');
  // Enter picks from the list, so the entry for a new customer must be there before the key is
  // pressed.
  await page.locator('.cs-list-item', { hasText: 'Add New Customer' }).waitFor();
  await page.keyboard.press('Enter');
  await page
    .locator('.modal')
    .last()
    .getByRole('button', { name: /^Create/ })
    .click();
  const line = page.locator('#invoiceItemsBody tr').first();
  await line.getByLabel('Description').fill('Tiling of the lobby');
  await line.getByLabel('Price', { exact: true }).fill('900');
  // The name alone may fit more than one button, so the primary one is asked for.
  await page.getByRole('button', { name: 'Save and finalize' }).and(page.locator('.btn-primary')).click();
  await notice('Invoice INV-0001 finalized');
  await page.locator('#invoiceDetailModal .modal-close').click();
  await home.locator('#ezOwedToYou', { hasText: '$900.00' }).waitFor();

  await openTile('I got paid', 'customerPaymentModal');
  await page.keyboard.type('harb');
  await page.locator('.cs-list-item', { hasText: 'Harbour Hotel' }).first().waitFor();
  await page.keyboard.press('Enter');
  await page.locator('#custPayAmount').fill('900');
  // The payment must have been applied to the invoice before it is saved, or the invoice could
  // stay open.
  await page.locator('#custPayAppliedAmount', { hasText: '$900.00' }).waitFor();
  await page.getByRole('button', { name: 'Save payment' }).click();
  await notice('of $900.00 recorded');
  await home.locator('#ezCash', { hasText: '$900.00' }).waitFor();
  // innerText reads once and doesn't wait for a value. It comes after the cash has changed, when
  // the tiles are up to date: 900 invoiced less 900 paid leaves $0.00.
  assert.equal(await home.locator('#ezOwedToYou').innerText(), '$0.00');
  assert.equal(await home.getByText('Tell us what you do').isVisible(), false);
  await screenshot('onboarding-money');

  await openTile('I spent money', 'quickExpenseModal');
  await page.keyboard.type('job mat');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  await page.keyboard.type('credit card');
  await page.keyboard.press('Enter');
  await page.locator('#quickExpenseAmount').fill('84.50');
  await page.getByRole('button', { name: 'Save expense' }).click();
  await notice('Expense recorded');

  await page.reload();
  // The expense of 84.50 went on the credit card, so the cash is still $900.00. Paid from the bank
  // it would be $815.50.
  await home.locator('#ezCash', { hasText: '$900.00' }).waitFor();
  assert.equal(await page.locator('#ezChooserOverlay').count(), 0);
  await home.getByRole('button', { name: 'Invoices' }).click();
  await page.getByRole('button', { name: 'Back to the start' }).click();
  await home.waitFor();
  await page.getByRole('button', { name: 'Full', exact: true }).click();
  await notice('Full view — click EZ at the top any time to go back.');
  await page.locator('.sidebar-item[data-section=dashboard].active').waitFor();
});

test('a plan stays with its company, and a pasted chart is read before anything is created', async () => {
  await page.evaluate(() => (window as any).showContent('settings', 'setup-assistant'));
  await page.getByText('Plan Accepted').waitFor();
  // From here on the page has the width of a phone.
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('onboarding-settings-phone');
  await page.getByRole('button', { name: 'Browse templates' }).click();
  await page.locator('.use-case', { hasText: 'Restaurant' }).waitFor();
  await screenshot('onboarding-templates-phone');
  await page.locator('.use-case', { hasText: 'Restaurant' }).click();
  await page.getByText('Accounts Included (7)').waitFor();
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('onboarding-template-phone-dark');
  await page.getByRole('button', { name: 'Add these accounts' }).click();
  await notice('Template applied! Created 7 accounts.');

  await page.getByRole('button', { name: 'Paste accounts' }).click();
  // Two lines are headings, one with a colon and one without, and give their type to the accounts
  // below them. Two accounts have a number, and the last has none.
  await page.locator('#importChartText').fill('Expenses\n6910 Grout\n6920 Sealant\nIncome:\nSold samples');
  await page.getByRole('button', { name: 'Read accounts' }).click();
  // What was read starts out ticked, so this click on the label unticks Sealant. Of 3 accounts
  // read, 2 are created.
  await page.locator('#importChartModal').getByText('Sealant').click();
  await screenshot('onboarding-chart-phone-dark');
  await page.getByRole('button', { name: 'Add chosen accounts' }).click();
  await notice('Created 2 accounts.');
  // Sealant is asked for on purpose: had it been created in spite of the missing tick, its row
  // would break the comparison below.
  const { rows } = await query(
    "SELECT account_name, account_number, account_type FROM accounts WHERE account_name IN ('Grout', 'Sealant', 'Sold samples') ORDER BY id",
  );
  assert.deepEqual(rows, [
    { account_name: 'Grout', account_number: '6910', account_type: 'Expense' },
    { account_name: 'Sold samples', account_number: null, account_type: 'Income' },
  ]);
  await page.evaluate(() => (window as any).EzMode.enter());
  await home.waitFor();
  // The import's progress display may still lie over the page and would be in the screenshot.
  await page.locator('#importProgressOverlay').waitFor({ state: 'detached' });
  await screenshot('onboarding-home-phone-dark');

  await page.evaluate(async () => {
    const { authenticatedFetch, selectCompany } = window as any;
    const answer = await authenticatedFetch('/api/companies/create', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ companyName: 'Second Books' }),
    });
    // The new company has to be open before the plan is viewed, because the plan's company is
    // compared with the open one at that moment.
    await selectCompany((await answer.json()).companyId, 'Second Books');
    await (window as any).viewSavedPlan();
  });
  await page.getByText('This plan was made for Stone & Joint.').waitFor();
  // count() doesn't wait. The warning above is drawn together with the rest of the plan, so once
  // it is there, a button would be there too.
  assert.equal(await page.getByRole('button', { name: 'Add chosen accounts' }).count(), 0);
});
