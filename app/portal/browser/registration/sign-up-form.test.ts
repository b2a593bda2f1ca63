// A dance school on screen: from its first form to the customers that came of it.
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startFormsCloud } from '../../../../tools/testing/forms-cloud.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const online = await startFormsCloud();
const server = await startTestServer();
const school = await (await server.register()).createCompany('Step by Step Dance School');
// Ana is on file before she signs up. Her registration shares only the name with this customer: no
// email is stored here, and she gives no phone number later.
await school.post('/api/customers', { customer_name: 'Ana Reyes', phone: '555 0100' });
const browser = await openBrowser();

// Follows one form from the builder through the forms service to review, where one registration
// becomes a new customer and the other joins an existing one. The steps build on each other, so
// their order matters.
test('a form with a field of its own brings two customers', async () => {
  await browser.signIn(school, '/?view=registrationPortals');
  const { page } = browser;
  const dialog = page.getByRole('dialog');
  await page.getByRole('button', { name: 'Create your first portal' }).click();
  // Without exact, Playwright would also accept labels that merely contain "name".
  await dialog.getByLabel('Name', { exact: true }).fill('Summer classes');
  await dialog.getByRole('button', { name: 'Ask for something else' }).click();
  await dialog.getByLabel('Question').fill('Shoe size');
  await dialog.getByRole('button', { name: 'Add field' }).click();
  await browser.notice('"Shoe size" added.');
  await dialog.getByRole('button', { name: 'Move Shoe size up' }).click();
  await dialog.getByRole('button', { name: 'Save portal' }).click();
  await browser.notice('Portal created.');
  const [form] = online.forms.values();
  // The new field was added at the end and moved up once, so it is the last but one: the first of
  // the final two. This also checks that the move was saved.
  const [shoes] = form!.fields.slice(-2);
  for (const first_name of ['Ana', 'Ben'])
    online.register(form!.share_token, { first_name, last_name: 'Reyes', email: 'r@example.org', [shoes.key]: '30' });
  await page.getByRole('button', { name: 'Check now' }).click();
  await browser.notice('2 new registration(s) received.');
  // The 2 is the pending badge, which belongs to the tab's accessible name.
  await page.getByRole('tab', { name: 'Registrations 2' }).click();
  await page.getByRole('button', { name: 'Create customer Ben Reyes' }).waitFor();
  await page.getByRole('button', { name: 'Create customer Ben Reyes' }).click();
  await browser.notice('Customer created.');
  // A pattern, because the button's label goes on with the customer's name and contact.
  await page.getByRole('button', { name: /Add Ana Reyes to customer/ }).click();
  await browser.notice('Added to the existing customer.');
  await page.getByText('Nothing waiting for review.').waitFor();
  // Only Ben shows up under this status; Ana's registration was merged.
  await page.getByLabel('Status').selectOption('approved');
  await page.getByRole('button', { name: 'Open customer Ben Reyes' }).click();
  await page.getByRole('heading', { name: 'Ben Reyes' }).waitFor();
});
