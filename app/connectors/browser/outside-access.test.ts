/*
 * Tests two ways in which outside services meet the books: clients from Jobber that need a
 * decision, and a key with which another program reads customers. The records are prepared through
 * the server before the browser opens, and the rest is done by clicks. The second half reads the
 * customers that the first half left behind, so the two can't change places.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startIntegrationRelay } from '../../../tools/testing/integration-relay.ts';
import { connectJobber } from '../../../tools/testing/jobber-records.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

test('a plumber says who doubtful clients are, and lets an automation tool in', async () => {
  const books = await owner.createCompany('Pipes & Drains');
  // One name will differ from its client only by the umlaut, the other will be identical. Neither
  // is linked without asking, so both have to turn up for confirmation.
  for (const customer_name of ['Müller Bau', 'John Smith']) await books.post('/api/customers', { customer_name });
  const account = await connectJobber(books, relay);
  for (const name of ['Muller Bau', 'John Smith']) account.addClient({ name });
  // Must follow the adding of clients and precede the browser, so that the first view of the
  // settings already counts two contacts.
  await books.post('/api/integrations/connections/refresh');

  const { page, signIn, notice } = await openBrowser();
  await signIn(books, '/?view=settings');
  await page.locator('[data-section-link=integrations]').click();
  await page.getByRole('button', { name: '2 contacts to confirm' }).click();
  // The search is limited to the group of this contact, because other contacts may offer choices
  // of their own.
  await page.getByRole('group', { name: 'Muller Bau' }).getByRole('radio', { name: 'Müller Bau' }).check();
  await page.getByRole('button', { name: 'Link Muller Bau to this customer' }).click();
  await notice('Linked. Future entries for this contact will post to that customer.');
  await page.getByRole('button', { name: 'Add John Smith as a new customer' }).click();
  // Without exact the name would be matched as part of a longer one, such as that of the button
  // just clicked.
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await notice('Customer added and linked');
  await page.getByText('Nothing to confirm').waitFor();
  await page.getByRole('button', { name: 'Close' }).last().click();

  await page.locator('[data-section-link=api-keys]').click();
  await page.getByRole('button', { name: 'Create API key' }).click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Zapier');
  await page.getByRole('button', { name: 'Create key' }).click();
  // Read while the dialog is still open, before Done closes it.
  const key = await page.getByLabel('Key "Zapier"').inputValue();
  // Sent from the test itself and not from the signed-in page, so the key in the header is all
  // that identifies the caller.
  const answer = await fetch(`${server.url}/api/customers`, { headers: { Authorization: `Bearer ${key}` } });
  // Linking added no customer, so Müller Bau appears once. John Smith was added although the name
  // existed, and the new one carries the suffix (2).
  assert.deepEqual(
    ((await answer.json()) as { customer_name: string }[]).map((customer) => customer.customer_name),
    ['John Smith', 'John Smith (2)', 'Müller Bau'],
  );
  await page.getByRole('button', { name: 'Done' }).click();
  await page.getByRole('button', { name: 'Revoke Zapier' }).click();
  await page.getByRole('button', { name: 'Revoke', exact: true }).last().click();
  await notice('API key revoked');
  await page.getByText('0 active keys.').waitFor();
});
