// A dance school's calendar on screen: a lesson that is booked online, and one at the desk whose card is charged afterwards.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';

// Walks through a school's business in a browser, against a test server: a service, business
// hours, an online booking, a lesson at the desk that is charged on completion, a prepaid one and
// blocked days. It is a single test whose steps build on each other, so their order matters. The
// company, its customer and the page are set up once before it, and a fake script takes the place
// of the card form.
await startGateways();
const server = await startTestServer();
const school = await (await server.register()).createCompany('Step by Step Dance School');
await addGateways(school);
await school.post('/api/customers', { customer_name: 'Ana Reyes', email: 'ana@example.org' });
const browser = await openBrowser();
const { page } = browser;

/**
 * The fake has just a few calls: mount writes a card number as text, which the test waits for, and
 * createPaymentMethod makes a new id at each call. The others do nothing.
 */
const cardScript = `window.Stripe = () => ({
  elements: () => ({ create: () => ({ mount(place) { place.textContent = '4242 4242 4242 4242'; }, on() {}, destroy() {} }) }),
  createPaymentMethod: async () => ({ paymentMethod: { id: 'pm_' + crypto.randomUUID().replaceAll('-', '') } }),
});`;
// Has to be in place before a page asks for the script.
await page.route('https://js.stripe.com/**', (route) =>
  route.fulfill({ contentType: 'text/javascript', body: cardScript }),
);

test('a lesson is booked online, the next one at the desk', async () => {
  const dialog = page.getByRole('dialog');
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  await browser.signIn(school, '/?view=dovari');
  await page.getByRole('tab', { name: 'Services' }).click();
  await page.getByRole('button', { name: 'Add Service' }).first().click();
  await dialog.getByLabel('Name').fill('Private lesson');
  await dialog.getByLabel('Price').fill('80');
  await press('Save service');
  await browser.notice('Service created!');
  await page.getByRole('cell', { name: '80.00' }).waitFor();

  await page.getByRole('tab', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Break on Monday' }).click();
  await page.getByRole('button', { name: 'Save hours' }).click();
  await browser.notice('Business hours saved!');
  // Monday is read as the second entry of the list. The button alone has to have filled in the
  // break, as no times are typed.
  const [, monday] = (await school.get('/api/dovari/business-hours')).body;
  assert.deepEqual([monday.break_start, monday.break_end], ['12:00', '13:00']);
  await page.getByLabel('Customers book by themselves').check();
  await page.getByRole('button', { name: 'Save settings' }).click();
  await browser.notice('Settings saved!');
  // The link may appear some time after the notice; the wait ends once the field holds text.
  const link = await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#dovariBookingLink')?.value);
  const address = (await link.jsonValue())!;

  // Just the path is kept, so the page opens on the test server whatever host the link names.
  await page.goto(new URL(address).pathname);
  // The days are buttons named by weekday, month and number; the third of them is taken.
  await page
    .getByRole('button', { name: /^\w{3} \w{3} \d+/ })
    .nth(2)
    .click();
  await page.getByRole('button', { name: '10:00 AM' }).click();
  await page.getByLabel('Name').fill('Ana Reyes');
  await page.getByLabel('Email').fill('ana@example.org');
  await page.getByRole('button', { name: /^Book / }).click();
  await page.getByText('See you soon!').waitFor();

  await browser.signIn(school, '/?view=dovari');
  const desk = addDays(todayLocal(), 1);
  await page.getByRole('button', { name: 'New appointment', exact: true }).click();
  await dialog.getByRole('combobox', { name: 'Customer' }).click();
  await page.keyboard.type('Ana');
  await page.keyboard.press('Enter');
  await dialog.getByLabel('Service').selectOption('Private lesson');
  await dialog.getByLabel('Date').fill(desk);
  await dialog.getByLabel('Start').fill('18:00');
  await dialog.getByLabel('Payment').selectOption('card_on_file');
  // The card form is there once its number shows, and saving waits for that.
  await dialog.getByText('4242').waitFor();
  await press('Save appointment');
  await browser.notice('Appointment created!');
  await page.getByRole('button', { name: 'Week', exact: true }).click();
  await page.getByRole('tab', { name: 'Appointments' }).click();
  await page.getByRole('button', { name: 'Ana Reyes' }).first().waitFor();
  // The online lesson is at 10:00 AM, so the time 6:00 PM picks out the one from the desk.
  await page
    .getByRole('row', { name: /6:00 PM/ })
    .locator('.row-link')
    .click();
  await dialog.getByText('Card on file').waitFor();
  await press('Complete & invoice');
  await press('Charge and invoice');
  await browser.notice('generated for $80.00');
  // This is a fresh load, so the calendar has to take the day and the mode from the address.
  await page.goto(`/?view=dovari&tab=calendar&mode=day&date=${desk}`);
  // Only a start was entered, so this also checks that the lesson lasts an hour.
  await page.getByRole('button', { name: '6:00 PM - 7:00 PM Ana Reyes - Private lesson, Invoiced' }).waitFor();
  // The row hands its date and 08:00 to the form, so neither is filled in below.
  await page.getByRole('button', { name: 'New appointment at 8 AM' }).click();
  await dialog.getByRole('combobox', { name: 'Customer' }).click();
  await page.keyboard.type('Ana');
  await page.keyboard.press('Enter');
  await dialog.getByLabel('Payment').selectOption('prepaid');
  await dialog.getByText('4242').waitFor();
  await press('Save appointment');
  // No service was chosen here that could bring a price, so one is entered before the second
  // press.
  await dialog.getByLabel('Price').fill('35');
  await press('Save appointment');
  await browser.notice('Payment of $35.00 successful!');
  await page.getByRole('button', { name: /^8:00 AM - 9:00 AM Ana Reyes.*Confirmed/ }).waitFor();
  await page.getByRole('button', { name: 'Block time' }).click();
  await dialog.getByLabel('Reason').fill('Holidays');
  await dialog.getByLabel('Date').fill(addDays(desk, 20));
  await dialog.getByLabel('Last day').fill(addDays(desk, 22));
  await press('Save');
  await browser.notice('Time blocked');
  const blocked: { blocked_date: string }[] = (await school.get('/api/dovari/blocked-times')).body;
  // Both ends count: from day 20 to day 22 there are three records, expected in the order of their
  // dates.
  assert.deepEqual(
    blocked.map((each) => each.blocked_date),
    [20, 21, 22].map((days) => addDays(desk, days)),
  );
  // The list is read whether it comes under invoices or bare.
  const [invoice] = (await school.get('/api/invoices')).body.invoices ?? (await school.get('/api/invoices')).body;
  assert.equal(invoice.status, 'paid');
});
