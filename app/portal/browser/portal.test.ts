/*
 * Drives the customers' pages through a real browser: paying an invoice, the portal, registration,
 * signing an estimate and making a payment link. The gateways, the owner and the browser page are
 * made once at the top and shared, while every test creates a company of its own under that owner.
 * A test sets up its data through the API, acts on the page, and then waits for visible text or
 * reads the stored result back. The page keeps its viewport and its session from one test to the
 * next, so the order of the tests matters and a test that needs a certain width sets it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Route } from 'playwright-core';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { takeCardsOn } from '../../../tools/testing/card-page.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { catchMail } from '../../../tools/testing/mail.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const gateways = await startGateways();
const owner = await (await startTestServer()).register();
/**
 * The first test sets no viewport of its own and relies on this phone width.
 */
const { page, screenshot, signIn, notice } = await openBrowser({ width: 390 });

/**
 * Without an exact match "PayPal" would also find "PayPal at once", and Playwright refuses to
 * click when a locator matches two elements.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabel(name, { exact: true });

// The name given here is the key that the first test sets in gateways.cards, so the two must stay
// equal.
await takeCardsOn(page, gateways, 'pm_asks');

/** Stands for PayPal's buttons: whoever presses one has approved the order. */
const buttonsScript = `window[document.currentScript.dataset.namespace] = { Buttons: (handlers) => ({
  async render(place) {
    place.innerHTML = '<button type="button">PayPal at once</button>';
    place.firstChild.onclick = () =>
      handlers.createOrder().then((orderID) => handlers.onApprove({ orderID }), handlers.onError);
  },
}) };`;
// Registered before any page is opened, so the real script is never loaded. The substitute puts
// its Buttons under the namespace that its own script tag names. Only a failing createOrder
// reaches onError here; the page has to report a failure inside onApprove itself.
await page.route('https://www.paypal.com/**', (route) =>
  route.fulfill({ contentType: 'text/javascript', body: buttonsScript }),
);

test('a customer pays half by card and half by PayPal', async () => {
  const books = await owner.createCompany('Harbour Catering and Conference Services of Portland');
  await catchMail(books);
  await addGateways(books);
  gateways.cards = { pm_asks: 'confirm' };
  const customer = { customer_name: 'Harbour Hotel and Conference Centre', email: 'office@hotel.example' };
  const customer_id = (await books.post('/api/customers', customer)).body.id;
  // The invoice comes to 3 × 350 + 150 = 1200, the flowers counting once although no quantity is
  // given. The amounts below follow from it: 600 by card leaves 600, 200 by PayPal leaves 400, and
  // the last payment leaves nothing.
  const items = [
    { description: 'Catering for the spring conference, three days', quantity: 3, unit_price: 350 },
    { description: 'Flowers', unit_price: 150 },
  ];
  const invoice = { customer_id, invoice_date: '2026-03-05', due_date: '2026-04-04', items };
  const id = (await books.post('/api/invoices', invoice)).body.id;
  const { token } = (await books.post(`/api/invoices/${id}/generate-payment-link`)).body;

  await page.goto(`/pay/${token}`);
  await page.getByText('4242').waitFor();
  await screenshot('pay-phone');
  // 1300 is more than the 1200 due, so the page must refuse it and leave the form usable for the
  // next try.
  await field('Amount to pay').fill('1300');
  await button('Pay Now').click();
  await page.getByText('Payment amount cannot exceed balance due').waitFor();
  await field('Amount to pay').fill('600');
  await button('Pay Now').click();
  await page.getByText('New balance: $600.00').waitFor();
  await screenshot('pay-done');
  await page.reload();
  await button('PayPal').click();
  await screenshot('pay-paypal');
  await field('Amount to pay').fill('200');
  // The request does reach the server, which captures the payment, but the browser is told that
  // the connection failed. This is the case in which a customer has paid and sees an error.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  // Limited to one request, so that the second press of the button gets its answer.
  await page.route('**/paypal-capture', loseAnswer, { times: 1 });
  await button('PayPal at once').click();
  await page.locator('#paymentError:visible').waitFor();
  // The second press must finish the payment already begun. 600 - 200 = 400 shows that the 200 was
  // counted once; a second booking would leave 200.
  await button('PayPal at once').click();
  await page.getByText('New balance: $400.00').waitFor();
  // Counted before the reload below, because the payment after it is a new one and may open an
  // order of its own.
  const orders = () => gateways.asked.filter(({ path }) => path === '/v2/checkout/orders').length;
  assert.equal(orders(), 1, 'Nobody is asked to approve a second payment');
  await page.reload();
  await button('PayPal').click();
  // No amount is filled in this time: the balance can only reach zero if the page proposes the
  // whole remaining 400.
  await button('PayPal at once').click();
  await page.getByText('New balance: $0.00').waitFor();
  // The account is missing from the balances, rather than present with a zero, once 600 + 200 +
  // 400 has settled the 1200.
  assert.equal((await readBalances(books.companyId))['Accounts Receivable'], undefined);
});

test('a customer gets access, looks around, pays, pauses a subscription and changes the password', async () => {
  const books = await owner.createCompany('Harbour Catering');
  await addGateways(books);
  // The apostrophe, the tags and the ampersand must appear as plain text. The locators below look
  // for this exact name, so they find nothing if a page treats it as markup.
  const name = "O'Hara <b>& Sons</b> Hotel and Conference Centre Ltd";
  const customer_id = (await books.post('/api/customers', { customer_name: name, email: 'office@ohara.example' })).body
    .id;
  // Posted one after the other, so that the invoice of 42 becomes INV-0002, which is opened and
  // paid further down.
  for (const unit_price of [1_185_828.89, 42])
    await books.post('/api/invoices', {
      customer_id,
      invoice_date: '2026-03-05',
      items: [{ description: 'Catering', unit_price }],
    });
  const plan = { plan_name: 'Flowers every week', amount: 30, billing_interval: 'weekly' };
  const plan_id = (await books.post('/api/subscription-plans', plan)).body.plan.id;
  await books.post('/api/subscriptions', { customer_id, plan_id, start_date: '2027-01-01' });

  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(books, '/?view=customers');
  // The wait begins before the click, since a window that opens faster than the next line runs
  // would otherwise be missed.
  const opened = page.waitForEvent('popup');
  await button('Customer portal').click();
  const admin = await opened;
  await admin.getByRole('button', { name: `Create Access ${name}` }).click();
  // Read while the dialog is still open, because the customer signs in with this proposed password
  // later on.
  const [password] = await Promise.all([admin.getByLabel('Initial Password').inputValue()]);
  // Twelve characters without those that are easily confused: I, O, i, l, o, 0 and 1 are all left
  // out.
  assert.match(password, /^[A-HJ-NP-Za-hjkmnp-z2-9]{12}$/);
  await admin.getByRole('button', { name: 'Create Portal Access' }).click();
  await admin.getByText('Portal access created!').waitFor();
  // The button to revoke takes the place of the one to create, which shows that the list has been
  // drawn again.
  await admin.getByRole('button', { name: `Revoke ${name}` }).waitFor();
  await admin.setViewportSize({ width: 1280, height: 800 });
  await admin.locator('#createAccessModal').waitFor({ state: 'hidden' });
  await admin.screenshot({ path: 'dist/screenshots/portal-admin.png' });
  await admin.close();

  await page.setViewportSize({ width: 390, height: 844 });
  await page.goto('/customer-portal.html');
  // The registration form on the same page has fields with these labels too, and a locator also
  // counts hidden ones, so the first match is taken.
  await field('Email Address').first().fill('office@ohara.example');
  await field('Password').first().fill('wrong');
  await button('Sign In').first().click();
  await page.getByText('Invalid email or password').waitFor();
  await screenshot('portal-sign-in');
  await field('Password').first().fill(password);
  await button('Sign In').first().click();
  await page.getByText(name).waitFor();
  await screenshot('portal-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await screenshot('portal-dashboard');
  await page.emulateMedia({ colorScheme: 'light' });
  await button('View INV-0002').click();
  await screenshot('portal-invoice');
  await button('Pay $42.00').click();
  await button('Pay Now').click();
  await page.getByText('New balance: $0.00').waitFor();

  // Opened without signing in again, so the session has to survive the visit to the payment page.
  await page.goto('/customer-portal.html');
  await button('Payment History').click();
  // Searched within the list, as the same amount can stand elsewhere on the page.
  await page.locator('#paymentList').getByText('$42.00').waitFor();
  await button('Subscriptions').click();
  await button('Pause Flowers every week').click();
  await button('Yes').click();
  await page.getByText('Subscription paused successfully').waitFor();
  await button('OK').click();
  await button('Resume Flowers every week').waitFor();
  await screenshot('portal-subscriptions');
  await button('Account Settings').click();
  await page.locator('#profileForm [name="name"]').and(page.locator(':valid')).waitFor();
  await screenshot('portal-settings');
  await button('Change Password').first().click();
  const dialog = page.locator('#changePasswordModal');
  await dialog.getByLabel('Current Password').fill(password);
  // The label is cut after "minimum" because "New Password" alone would also match the field that
  // confirms it.
  await dialog.getByLabel('New Password (minimum').fill('a new password');
  // The confirmation differs on purpose. After the refusal only this field is filled again, so the
  // dialog must keep the other two.
  await dialog.getByLabel('Confirm New Password').fill('another password');
  await dialog.getByRole('button', { name: 'Change Password' }).click();
  await page.getByText('Passwords do not match').waitFor();
  await dialog.getByLabel('Confirm New Password').fill('a new password');
  await dialog.getByRole('button', { name: 'Change Password' }).click();
  // Confirming the message is what logs the customer out, and the sign-in screen follows. The next
  // test needs that screen to reach the registration.
  await button('OK').click();
  await page.getByText('Welcome Back').waitFor();
});

test('a customer registers and chooses the password behind the link in the e-mail', async () => {
  const books = await owner.createCompany('Harbour Catering');
  const mails = await catchMail(books);
  const id = (await books.post('/api/customers', { customer_name: 'Ann', email: 'ann@example.org' })).body.id;
  await page.goto('/customer-portal.html');
  await button('Register').click();
  const form = page.locator('#registerScreen');
  await form.getByLabel('Email Address').fill('ann@example.org');
  // This password is not the one that ends up in use: the customer signs in below with the one
  // chosen behind the link.
  await form.getByLabel('Password').fill('typed at first');
  await form.getByLabel('Customer ID').fill(String(id));
  await button('Create Account').click();
  await page.getByText('First open the link that we have sent to your address.').waitFor();
  // Only the path is taken from the mail, so the browser opens it on the test server whatever host
  // the mail names.
  const [link] = /\/api\/portal\/verify-email\/\w+/.exec(mails[0]!.part('text/plain').toString())!;
  await page.goto(link);
  // A token left in the fragment would stay in the address bar and the history.
  assert.equal(new URL(page.url()).hash, '', 'The token leaves the address');
  await page.locator('#passwordForm').getByLabel('New Password').fill('chosen by Ann');
  await button('Save password').click();
  await page.getByText('Password reset successful.').waitFor();
  await page.locator('#loginForm').getByLabel('Email Address').fill('ann@example.org');
  await page.locator('#loginForm').getByLabel('Password', { exact: true }).fill('chosen by Ann');
  await button('Sign In').first().click();
  await page.locator('#customerName', { hasText: 'Ann' }).waitFor();
  await button('Logout').click();
});

test('a customer draws their signature below an estimate, behind the link that the company has sent', async () => {
  const books = await owner.createCompany('Harbour Catering');
  const mails = await catchMail(books);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Inn', email: 'inn@example.org' })).body.id;
  const items = [{ description: 'Catering for the spring conference', quantity: 3, unit_price: 350 }];
  // 3 × 350 gives the €1,050.00 expected below. The exchange rate of 0.9 must not alter what the
  // customer sees, which stays in the currency of the estimate.
  const estimate = { customer_id, estimate_date: '2026-03-05', currency: 'EUR', exchange_rate: 0.9, items };
  const id = (await books.post('/api/estimates', estimate)).body.id;
  // Set just for this one request and removed afterwards, so that the address does not reach the
  // links of later tests.
  process.env.PAYMENT_PORTAL_URL = 'https://pay.example';
  assert.equal((await books.post(`/api/estimates/${id}/send-for-acceptance`, {})).status, 200);
  delete process.env.PAYMENT_PORTAL_URL;
  const [link] = /https:\/\/pay\.example\/estimate\/\w+/.exec(mails[0]!.part('text/plain').toString())!;

  await page.setViewportSize({ width: 390, height: 844 });
  // The host in the mail is made up, so only its path is opened.
  await page.goto(new URL(link).pathname);
  await page.getByText('€1,050.00').first().waitFor();
  await screenshot('estimate-phone');
  await button('✓ Accept & Sign Estimate').click();
  await page.getByText('Draw Signature').click();
  // Pressed while the canvas is still blank, which has to be refused.
  await button('Sign & Accept').click();
  await page.getByText('Please draw your signature.').waitFor();
  // Measured once the canvas is shown, because the mouse moves in the same viewport coordinates
  // and the stroke would miss it if the layout shifted later.
  const canvas = (await page.locator('#signatureCanvas').boundingBox())!;
  await page.mouse.move(canvas.x + 30, canvas.y + 90);
  await page.mouse.down();
  // The steps produce moves in between, so the canvas receives a stroke of several points instead
  // of one jump.
  await page.mouse.move(canvas.x + 200, canvas.y + 40, { steps: 8 });
  await page.mouse.up();
  await screenshot('estimate-sign');
  await button('Sign & Accept').click();
  await page.getByText('A copy is on file with Harbour Catering.').waitFor();
  const stored = (await books.get(`/api/estimates/${id}`)).body;
  assert.deepEqual([stored.status, stored.signature_type], ['accepted', 'drawn']);
  await page.reload();
  await page.getByText('✓ This estimate was accepted on').waitFor();
  // isVisible answers at once without waiting, so it comes after the text that proves the reloaded
  // page is drawn.
  assert.equal(await button('✕ Decline').isVisible(), false);
});

test('a link to pay is made at the invoice, and copied', async () => {
  // No gateways are added to this company, which is why the dialog says that cards cannot be taken
  // while it still offers the link.
  const books = await owner.createCompany('Harbour Catering');
  const customer_id = (await books.post('/api/customers', { customer_name: 'Inn' })).body.id;
  const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price: 100 }] };
  const id = (await books.post('/api/invoices', invoice)).body.id;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(books, '/?view=invoices');
  await page.evaluate((id) => (window as any).viewInvoice(id), id);
  // The dialog is marked busy while it loads; acting earlier could hit buttons that are about to
  // be replaced.
  await page.locator('#invoiceDetailModal:not([aria-busy])').waitFor();
  await screenshot('invoice-actions');
  await button('Payment link').click();
  await page.getByText('Customers cannot pay by card: Stripe is not set up.').waitFor();
  await screenshot('payment-link');
  await button('Copy link').click();
  await notice('Payment link copied to clipboard!');
});
