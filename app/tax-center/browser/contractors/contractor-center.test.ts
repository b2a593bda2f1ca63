/*
 * Walks through the 1099 center in a real browser, from unpaid vendors to a form that the test's
 * filing service holds as transmitted. The books are prepared over HTTP and directly in the
 * journal, and all that follows happens on the page. The steps lean on each other: linking two
 * vendors makes the total, the total and the taxpayer number make a form due, and the payer must
 * be registered before forms are submitted. Notices and status texts are awaited after each
 * action, so the next step meets the finished state. Screenshots are taken along the way, at the
 * end in dark colors and at the width of a phone.
 */
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { efileAccount, startEfileService } from '../../../../tools/testing/efile-service.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';

const service = await startEfileService();
const server = await startTestServer();
const { page, signIn, screenshot, notice } = await openBrowser();

test('one form for a contractor under two names, over the checks alone, filed with the IRS', async () => {
  const owner = await server.register();
  const books = await owner.createCompany('Harbour Hotel');
  // Maps the names of the new company's accounts to their ids, so that payments can name the
  // account they come from.
  const { rows } = await query('SELECT account_name, id FROM accounts WHERE company_id = $1', [books.companyId]);
  const accounts = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
  const address = { address: '2 Hill Street', city: 'Bath', state: 'ME', zip: '04530' };
  const addVendor = async (vendor_name: string) =>
    (await books.post('/api/vendors', { vendor_name, ...address })).body.id;
  // Each payment debits the fees and credits the account given, and that credited account decides
  // whether it counts toward a 1099. The year is declared further down, which works because
  // nothing is paid before that line has run.
  const pay = (vendorId: number, account: string, amount: number) => {
    const header = { transaction_date: `${year}-01-01`, transaction_type: 'Check' };
    const party = { entity_type: 'vendor', entity_id: vendorId };
    return createTransaction(books.companyId, null, { ...header, ...party }, [
      { account_id: accounts['Professional Fees'], debit: amount },
      { account_id: accounts[account], credit: amount },
    ]);
  };
  const year = new Date().getFullYear();
  const [ann, other] = [await addVendor('Ann Lee'), await addVendor('Lee, Ann B. (imported)')];
  // The two checks make 1500 + 1234.50 = 2,734.50 once the names are linked. The 9,000 by credit
  // card must not show up in any total.
  await pay(ann, 'Business Checking', 1500);
  await pay(other, 'Business Checking', 1234.5);
  await pay(ann, 'Credit Card', 9000);
  // Is never paid, so it changes neither the total nor the number of forms.
  await addVendor('Alexandria Wolfeschlegelsteinhausen-Bergerdorff Restoration Works');

  await signIn(books, '/?view=1099-center');
  const isShownAs = (status: string) => page.locator('.status', { hasText: status }).waitFor();
  const tab = (name: string) => page.getByRole('tab', { name }).click();
  // Payments alone list nobody: no vendor is marked for a 1099 yet.
  await page.getByText(/^No contractors in/).waitFor();

  await tab('Vendor Setup');
  const row = page.locator(`#vendor1099-${ann}`);
  await row.getByText('Perhaps the same as Lee, Ann B. (imported)').waitFor();
  await screenshot('1099-vendor-setup');
  // The link is made in the row of the other name, and the joint total then appears in the row of
  // Ann Lee.
  await page.locator(`#vendor1099-${other}`).getByRole('button', { name: 'Link to it' }).click();
  await notice('Linked — their payments now total onto one 1099');
  await row.getByText('2,734.50').waitFor();
  await row.getByLabel('Ann Lee gets a 1099').check();
  await notice('Vendor 1099 info saved');
  // Eight digits, one too few: the notice refuses them, and the full number is saved afterwards.
  await row.getByLabel('Taxpayer number of Ann Lee').fill('123-45-678');
  await page.keyboard.press('Enter');
  await notice('A taxpayer number has nine digits');
  await row.getByLabel('Taxpayer number of Ann Lee').fill('123-45-6789');
  await page.keyboard.press('Enter');
  await notice('Vendor 1099 info saved');

  await tab('Payer Settings');
  const payer = { Name: 'Harbour Hotel LLC', TIN: '12-3456789', Address: '1 Quay', City: 'Portland', State: 'me' };
  // Playwright matches part of a label by default, so exact keeps a short one such as Name from
  // fitting several fields.
  for (const [label, value] of Object.entries({ ...payer, ZIP: '04101', Phone: '(207) 555-0123' }))
    await page.getByLabel(label, { exact: true }).fill(value);
  await page.getByRole('button', { name: 'Save payer' }).click();
  await notice('Payer settings saved');
  // The service started above is what these credentials belong to, so the connection can be tested
  // without the real one.
  await page.getByLabel('Client ID').fill(efileAccount.tb_client_id);
  await page.getByLabel('Client secret').fill(efileAccount.tb_client_secret);
  await page.getByLabel('User token').fill(efileAccount.tb_user_token);
  await page.getByRole('button', { name: 'Test connection' }).click();
  await page.getByText('✓ Connected to TaxBandits (sandbox)').waitFor();
  await page.getByRole('button', { name: 'Register business' }).click();
  await page.locator('#appPromptInput').fill('office@harbour.example');
  await page.keyboard.press('Enter');
  await page.getByText('Enter: CORP, PART').waitFor();
  // The second question is answered with what already stands in its field.
  await page.keyboard.press('Enter');
  await page.getByText('The payer is registered there as business-1.').waitFor();
  await screenshot('1099-payer-settings');

  await tab('Dashboard');
  await page.getByText('Ann Lee (also Lee, Ann B. (imported))').waitFor();
  await page.getByRole('button', { name: 'Generate all forms due' }).click();
  // One form for two vendors, since the linked names count as one contractor.
  await notice('Generated 1 1099 form(s)');
  await isShownAs('Draft');
  await screenshot('1099-dashboard');
  await page.locator('.row-link').click();
  // The foot of the table agrees with the total of the list, so the card payment is missing from
  // the entries too.
  await page.locator('.modal tfoot', { hasText: '2,734.50' }).waitFor();
  await screenshot('1099-payments');
  await page.keyboard.press('Escape');

  await tab('Generated Forms');
  // Begun before the click and awaited after it, or a quick download could be over before anybody
  // listens.
  const download = page.waitForEvent('download');
  await page.locator('.row-link').click();
  const [copyB] = await readPdf(await readFile(await (await download).path()));
  assert.match(copyB!, /\$2,734\.50/);
  // The contractor's copy shows only the last four digits of the number.
  assert.match(copyB!, /\*\*\*-\*\*-6789/);
  await page.getByRole('button', { name: 'Submit all' }).click();
  // The button of the confirmation. Without exact the name would also fit Submit all.
  await page.getByRole('button', { name: 'Submit', exact: true }).click();
  await page.getByText('✓ 1 form(s) submitted.').waitFor();
  await isShownAs('Submitted');
  await page.getByRole('button', { name: 'More for Ann Lee' }).click();
  // Possible because the form has been submitted to the service but not yet transmitted. It
  // returns to Draft and has to be submitted once more.
  await page.getByRole('menuitem', { name: 'Take back' }).click();
  await page.locator('#confirmModal').getByText('which has not gone to the IRS yet').waitFor();
  await screenshot('1099-take-back');
  await page.locator('#confirmModal').getByRole('button', { name: 'Take back' }).click();
  await isShownAs('Draft');
  await page.getByRole('button', { name: 'Submit all' }).click();
  await page.getByRole('button', { name: 'Submit', exact: true }).click();
  await page.getByRole('button', { name: 'Transmit to IRS' }).click();
  await page.getByRole('button', { name: 'Transmit', exact: true }).click();
  await notice('Forms transmitted to IRS!');
  await isShownAs('Filed');
  await screenshot('1099-forms');
  // One record after two submissions: the form that was taken back must not remain beside the new
  // one. The number arrives without its hyphens, and the amount as a number.
  const filed = service.records.map(({ recipient, amount, status }) => [recipient.TIN, amount, status]);
  assert.deepEqual(filed, [['123456789', 2734.5, 'TRANSMITTED']]);

  await page.emulateMedia({ colorScheme: 'dark' });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('1099-forms-dark');
  await page.setViewportSize({ width: 390, height: 800 });
  await tab('Vendor Setup');
  // Waits for the content of the tab, or the screenshot could catch an empty panel.
  await row.waitFor();
  await screenshot('1099-setup-phone');
  await tab('Dashboard');
  await page.locator('.row-link').waitFor();
  await screenshot('1099-dashboard-phone');
});
