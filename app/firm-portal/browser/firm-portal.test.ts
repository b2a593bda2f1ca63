/*
 * Takes one client and one accounting firm through the whole portal, each in a browser of its own,
 * against a test server with test gateways and a test mail relay. The steps form a chain: the link
 * comes from the mail, the account from the link, and messages, documents and payment from the
 * account. The two pages take turns, and one side waits for what the other has sent. Most checks
 * are waits for a text, so a missing text fails the test by running out of time.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startBankCloud } from '../../../tools/testing/bank-cloud.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { takeCardsOn } from '../../../tools/testing/card-page.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const gateways = await startGateways();
const cloud = await startBankCloud();
/**
 * Filled by the relay's handler below, so the test can read the invitation without a real mailbox.
 */
const mails: { to: string; subject: string; html: string }[] = [];
cloud.services.set('email-relay', ({ body }) => {
  mails.push(body as (typeof mails)[number]);
  return { status: 200, body: { success: true } };
});
const owner = await (await startTestServer()).register('Miller');
const firm = await openBrowser();
/**
 * The size of a phone, so the client's steps run in the narrow layout until the size changes near
 * the end.
 */
const phone = await openBrowser({ width: 390, height: 844 });
/**
 * The tags are part of the name. The wait for this text further down succeeds only if the page
 * shows them as text and doesn't turn them into bold type.
 */
const company = 'Harbour <b>Hotel</b> and Conference Centre of Portland';

test('a client is invited by mail, registers on a phone, reads, sends a receipt, asks and pays', async () => {
  const books = await owner.createCompany(company);
  await addGateways(books);
  // takeCardsOn gets the same name further down, so the two must change together.
  gateways.cards = { pm_asks: 'confirm' };
  const customer_id = (await books.post('/api/customers', { customer_name: 'Ferry Line and Cruise Company Ltd' })).body
    .id;
  const bill = (unit_price: number, fields: object = {}) =>
    books.post('/api/invoices', {
      customer_id,
      invoice_date: '2026-03-05',
      due_date: '2026-04-05',
      items: [{ description: 'Rooms for the crew', unit_price }],
      ...fields,
    });
  // Awaited one after the other, because the numbers follow the order of creation: this becomes
  // INV-0001 and the one for 420 becomes INV-0002, which is paid later.
  await bill(1_185_828.89);
  await bill(420);

  const { page } = firm;
  // Without exact, 'Send' would also match 'Send invitation', and a click needs a single match.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await firm.signIn(books, '/?view=firmPortal');
  await page.locator('#fpEnabled').check();
  await page.getByLabel("Your firm's name").fill('Miller & Partners');
  await page.getByLabel('Line below it').fill('Accountants since 1982');
  await firm.screenshot('firm-portal-settings');
  await button('Save settings').click();
  await firm.notice('Portal settings saved successfully');
  await button('Invite a client').first().click();
  await page.getByLabel('Name', { exact: true }).fill('Ann Harbour');
  await page.getByLabel('Email', { exact: true }).fill('ann@hotel.example');
  await button('Send invitation').click();
  // The notice comes before the look at the mails; read right after the click, the list could
  // still be empty.
  await firm.notice('Invitation sent to ann@hotel.example');
  assert.equal(mails.length, 1);
  assert.equal(mails[0]!.to, 'ann@hotel.example');
  // Takes the address out of the first link that ends in an invite code. Without such a link the
  // match is null and the test fails here.
  const link = /href="([^"]+invite=\w+)"/.exec(mails[0]!.html)![1]!;

  const client = phone.page;
  await takeCardsOn(client, gateways, 'pm_asks');
  const press = (name: string) => client.getByRole('button', { name, exact: true }).click();
  const openTab = (name: string) => client.getByRole('tab', { name }).click();
  // Only the path and the query are used, so it doesn't matter which host the mail names.
  await client.goto(new URL(link).pathname + new URL(link).search);
  // Seven characters, one too few, and a confirmation that differs. The page is expected to report
  // the difference first; once both agree, it reports the length.
  await client.getByLabel('Password (at least 8 characters)').fill('seven 7');
  await client.getByLabel('Confirm Password').fill('other');
  await press('Create Account');
  await client.getByText('Passwords do not match').waitFor();
  await client.getByLabel('Confirm Password').fill('seven 7');
  await press('Create Account');
  await client.getByText('Password must be at least 8 characters', { exact: true }).waitFor();
  await phone.screenshot('firm-portal-register');
  // Five letters, two spaces and a digit make exactly eight. If the spaces were trimmed to one,
  // the password would be too short.
  for (const name of ['Password (at least 8 characters)', 'Confirm Password'])
    await client.getByLabel(name).fill('eight  8');
  await press('Create Account');
  // Registration leads straight into the portal, with no separate sign-in.
  await client.getByText('Welcome back, Ann Harbour!').waitFor();
  await client.getByText(company).waitFor();
  // The title carries the name that the firm saved in its settings above.
  assert.equal(await client.title(), 'Miller & Partners - Client Portal');
  await phone.screenshot('firm-portal-overview');

  await openTab('Financial Reports');
  await client.getByLabel('From').fill('2026-01-01');
  await press('Income Statement');
  await client.getByText('Net Income').waitFor();
  await phone.screenshot('firm-portal-report');

  await openTab('Documents');
  // Checked before the upload, so the document that appears later must be the new one.
  await client.getByText('No Documents').waitFor();
  await client
    .getByLabel('File')
    .setInputFiles({ name: 'receipt.txt', mimeType: 'text/plain', buffer: Buffer.from('Paint, $40') });
  await client.getByLabel('Description').fill('Paint for the lobby');
  await press('Upload');
  await client.getByText('Paint for the lobby').waitFor();
  await phone.screenshot('firm-portal-documents');

  await openTab('Messages');
  await client.getByLabel('Message', { exact: true }).fill('Is paint for the lobby deductible at once?');
  await press('Send');
  // The class marks messages of the side that is looking; the firm's page is checked the same way
  // below.
  await client.locator('.bubble.own').waitFor();

  await openTab('Invoices');
  await client.getByRole('button', { name: 'INV-0002' }).click();
  await press('Pay by card');
  await client.getByText('4242').waitFor();
  // The label of the button follows the amount, so an amount of 0 makes it 'Pay $0.00'. The click
  // must bring the error and no payment.
  await client.getByLabel('Amount', { exact: true }).fill('0');
  await press('Pay $0.00');
  await client.getByText('Please enter a valid amount.').waitFor();
  await client.getByLabel('Amount', { exact: true }).fill('420');
  await phone.screenshot('firm-portal-pay');
  await press('Pay $420.00');
  // The full 420 is paid, so 420 - 420 leaves $0.00.
  await client.getByText('$420.00 paid successfully. Remaining balance: $0.00').waitFor();
  await press('Close');
  await phone.screenshot('firm-portal-invoices');

  // Back to the firm's page, which has stayed open since the invitation and now has to show the
  // client's question.
  await page.getByRole('tab', { name: 'Messages' }).click();
  await page.getByText('deductible at once?').waitFor();
  await page.getByLabel('Message', { exact: true }).fill('Yes, in the year in which you paid for it.');
  await button('Send').click();
  await page.locator('.bubble.own').waitFor();
  await firm.screenshot('firm-portal-conversation');
  // The client was last on the invoices, so opening the tab again has to bring the firm's reply.
  await openTab('Messages');
  await client.getByText('Yes, in the year').waitFor();
  await phone.screenshot('firm-portal-messages');
  await page.getByRole('tab', { name: 'Documents' }).click();
  // The firm finds by its file name what the client uploaded.
  await page.getByText('receipt.txt').waitFor();
  await firm.screenshot('firm-portal-firm-documents');
  await page.getByRole('tab', { name: 'Invitations' }).click();
  // The invitation changed its state when the client registered, with no step by the firm.
  await page.getByText('Accepted').waitFor();
  await firm.screenshot('firm-portal-invitations');
  await page.getByRole('tab', { name: 'Activity' }).click();
  await page.getByText('Sent a document').waitFor();
  await firm.screenshot('firm-portal-activity');

  // Same page and same sign-in, only narrower, to picture the firm's side on a phone.
  await page.setViewportSize({ width: 390, height: 844 });
  await firm.screenshot('firm-portal-activity-phone');
  await page.getByRole('tab', { name: 'Settings' }).click();
  await page.locator('#fpEnabled').waitFor();
  await firm.screenshot('firm-portal-settings-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  // The client's page now gets the wide layout and dark colours, the reverse of its earlier steps.
  await client.setViewportSize({ width: 1280, height: 800 });
  await client.emulateMedia({ colorScheme: 'dark' });
  await openTab('Invoices');
  await client.getByText('INV-0001').waitFor();
  await phone.screenshot('firm-portal-dark');
  await page.getByRole('tab', { name: 'Users' }).click();
  await page.getByRole('button', { name: 'Revoke access' }).first().click();
  await firm.screenshot('firm-portal-users');
  // Confirms the question that 'Revoke access' opened. The exact name keeps the two buttons apart.
  await button('Revoke').click();
  await firm.notice('Portal access revoked for ann@hotel.example');
  // The client was signed in until now. After the reload the page must ask for a sign-in, which
  // shows that revoking also ends a session already open.
  await client.reload();
  await client.getByRole('heading', { name: 'Sign In' }).waitFor();
  await phone.screenshot('firm-portal-sign-in');
});
