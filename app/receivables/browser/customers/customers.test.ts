/*
 * Drives the customer views in a real browser and checks them against what the server's API
 * reports. All tests share one server, one registered owner and one page, but each creates its own
 * company, so each starts from an empty customer list and can wait for 'No customers yet' or for
 * ids of its own. Data comes in two ways: typed into the forms, or posted straight to the API
 * through `books` to stand for work done elsewhere. Screenshots are taken between the steps, so
 * the order of the steps also decides what they show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

const form = page.locator('#newCustomerModal');
/**
 * Counts from 1, as the tests speak of the first and second contact, while `nth` counts from 0:
 * contact(2) is the row with index 1.
 */
const contact = (number: number) => page.locator('#customerContactsList tr').nth(number - 1);
/**
 * The form is visible before its fields are filled. Typing while `aria-busy` is still set could be
 * overwritten by the values that arrive, so wait for this after opening a saved customer.
 */
const isFilled = () => page.locator('#newCustomerModal:not([aria-busy])').waitFor();
const text = (selector: string) => page.locator(selector).innerText();

test('a customer is put on file, billed, found again and put aside', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  await signIn(books, '/?view=customers');
  await page.getByText('No customers yet').waitFor();
  await screenshot('customers-empty');

  // Several at once: what the server refuses stays in the sheet.
  await page.getByRole('button', { name: 'Add several' }).last().click();
  // The locators are looked up anew at each use, so `names.nth(0)` means whichever row stands
  // first at that moment, also after saved rows have gone.
  const names = page.locator('.mac-name');
  await names.nth(0).fill('Harbour Hotel');
  // The same name twice on purpose: one of the two is accepted and the other has to come back as
  // refused.
  await names.nth(1).fill('Harbour Hotel');
  // An email without a name. The notice of success is expected only after this row gets its name
  // and Save All is pressed again.
  await page.locator('.mac-email').nth(3).fill('office@nameless.example');
  await page.getByRole('button', { name: 'Save All' }).click();
  await names.nth(3).fill('Baltic Trading and Shipping Company of Greifswald, formerly Hansen & Daughters Ltd');
  await page.getByRole('button', { name: 'Save All' }).click();
  // Three rows are filled by now: two named Harbour Hotel and the long one. One of the twins is
  // refused, which leaves two added.
  await notice('2 client(s) added successfully!');
  // The refused row is the one that remains, and it now stands first with its name still in it,
  // ready to be corrected.
  assert.equal(await names.nth(0).inputValue(), 'Harbour Hotel');
  await page.getByText('A customer with this name already exists').waitFor();
  await screenshot('customers-multi-add');
  await names.nth(0).fill('Quayside Café');
  await page.getByRole('button', { name: 'Save All' }).click();
  // With the last row accepted nothing is left to correct, so the sheet closes by itself.
  await page.locator('#multiAddClientsModal').waitFor({ state: 'hidden' });

  // Two contacts, the second one saved together with the form.
  await page.getByRole('button', { name: 'Harbour Hotel', exact: true }).click();
  await page.getByRole('heading', { name: 'Harbour Hotel' }).waitFor();
  await screenshot('customer-new');
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  await isFilled();
  await form.getByLabel('City').fill('Portland');
  const addContact = form.getByRole('button', { name: 'Add Contact' });
  await addContact.click();
  await addContact.click();
  await contact(1).getByLabel('Name').fill('Annie Easley');
  await contact(1).getByLabel('Email').fill('annie@harbour.example');
  await contact(2).getByLabel('Email').fill('books@harbour.example');
  await contact(1).getByRole('button', { name: 'Save' }).click();
  await notice('Contact saved');
  // The mark of the primary contact is waited for, because the next checks read the fields once
  // and do not retry.
  await page.waitForFunction(() => document.querySelector('.primary-contact'));
  // Saving the first contact must not wipe what was typed into the second, which is still unsaved.
  // The customer's own email field, empty so far, takes over the address of the saved contact.
  assert.equal(await contact(2).getByLabel('Email').inputValue(), 'books@harbour.example');
  assert.equal(await form.locator('#customerEmail').inputValue(), 'annie@harbour.example');
  await screenshot('customer-form');
  await form.getByRole('button', { name: 'Update Customer' }).click();
  await form.waitFor({ state: 'hidden' });
  await page.getByText('annie@harbour.example • No phone').waitFor();
  // The list above shows only one address, so the server is asked whether the second contact was
  // saved along with the form. Only Harbour Hotel matches the search, hence the first row is the
  // right one.
  const [customer] = (await books.get('/api/customers/summary?search=harbour')).body;
  assert.equal((await books.get(`/api/customers/${customer.id}/contacts`)).body.contacts.length, 2);

  // What is billed elsewhere stands here at once.
  const bill = (price: number, days: number, status = 'sent') =>
    books.post('/api/invoices', {
      customer_id: customer.id,
      invoice_date: addDays(todayLocal(), days - 30),
      due_date: addDays(todayLocal(), days),
      notes: 'Bread and pastry, delivered every morning before six',
      status,
      items: [{ description: 'Bread', quantity: 1, unit_price: price, account_id: accounts.Sales }],
    });
  // Dates are relative to today, so the test holds on every day. With -2 the invoice is dated 32
  // days ago and fell due 2 days ago, which makes it the only overdue one.
  await bill(1798, -2);
  await bill(1_915_250.75, 12);
  await bill(40, 20, 'draft');
  // A cheque that is entered as a plain journal entry, not as a payment: it names the customer on
  // the receivable line and is applied to no invoice.
  await books.post('/api/transactions', {
    transaction_date: todayLocal(),
    reference_number: 'Cheque 7',
    entries: [
      { account_id: accounts.Checking, debit: 98 },
      { account_id: accounts.Receivable, credit: 98, entity_type: 'customer', entity_id: customer.id },
    ],
  });
  // The invoices and the cheque went in through the API, behind the back of the open page, so it
  // is loaded again.
  await page.reload();
  await page.getByText('Cheque 7').waitFor();
  await page.locator('#customerReminders:not(.hidden)').waitFor();
  // Outstanding adds up the open invoices, the draft among them: 1,798.00 + 1,915,250.75 + 40.00 =
  // 1,917,088.75. The cheque does not lower it, as it settles no invoice.
  assert.deepEqual(await Promise.all(['#customerOutstanding', '#customerOverdue', '#customerOpenInvoices'].map(text)), [
    '$1,917,088.75',
    '$1,798.00',
    '3',
  ]);
  // The running balance of the history does count the cheque: 1,917,088.75 - 98.00 = 1,916,990.75.
  assert.match(await text('#customerHistory tr[data-id="1"]'), /98\.00\s+1,916,990\.75/);
  await screenshot('customer');
  await page.getByLabel('Before due').selectOption({ label: '7 days' });
  await notice('Reminder settings saved');
  // The Payments tab narrows the history, and clearing the filters has to bring the cheque back.
  await page.getByRole('tab', { name: 'Payments' }).click();
  await page.getByRole('button', { name: 'Clear the filters' }).click();
  await page.getByText('Cheque 7').waitFor();
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('customer-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('customer-dark');

  await page.getByRole('combobox', { name: 'Switch customer' }).click();
  // Part of a name in small letters is enough to find the customer, and Enter takes the match.
  await page.keyboard.type('quay');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Quayside Café' }).waitFor();
  await page.getByText('Nothing yet').waitFor();

  // The theme was set on the root element by hand, so it is taken off by hand before the list is
  // photographed.
  await page.evaluate(() => delete document.documentElement.dataset.theme);
  await page.getByRole('link', { name: 'Customers' }).last().click();
  const row = page.getByRole('row', { name: /Quayside/ });
  await row.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Make inactive' }).click();
  // An inactive customer leaves the list at once and returns, marked as such, only when inactive
  // ones are asked for.
  await row.waitFor({ state: 'hidden' });
  await page.getByLabel('Show Inactive').check();
  await page.getByText('Quayside Café (inactive)').waitFor();
  await screenshot('customers');
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('customers-phone');
});

test('another form gets the customer that it asked for, and nobody else’s', async () => {
  const books = await owner.createCompany();
  await signIn(books, '/?view=customers');
  await page.getByText('No customers yet').waitFor();
  const ask = () =>
    page.evaluate(async () => {
      const window_ = window as any;
      // Kept across both calls of `ask`, so a callback that fired for the cancelled form would
      // still show up in the final comparison.
      window_.heard ??= [];
      // The asking form hands over its wish through globals: the name to fill in, and the function
      // to call with the new customer.
      window_._prefilledEntityName = 'Zoë & Partners';
      window_._onCustomerCreated = (...created: unknown[]) => window_.heard.push(created);
      await window_.openNewCustomerModal();
    });
  await ask();
  await form.getByRole('button', { name: 'Cancel' }).click();
  await form.waitFor({ state: 'hidden' });
  // Cancelling must drop the callback, or the next customer created for another reason would be
  // handed to a form that no longer waits. The comparison is strict, so `undefined` would not
  // pass.
  assert.equal(await page.evaluate(() => (window as any)._onCustomerCreated), null);
  await ask();
  assert.equal(await form.getByLabel('Customer name').inputValue(), 'Zoë & Partners');
  await form.getByRole('button', { name: 'Create Customer' }).click();
  await form.waitFor({ state: 'hidden' });
  const [customer] = (await books.get('/api/customers')).body;
  // Exactly one call, with name and id as two arguments: the cancelled round left no trace.
  assert.deepEqual(await page.evaluate(() => (window as any).heard), [['Zoë & Partners', customer.id]]);

  // Deleted from their own view, they lead back to the list.
  await page.getByRole('button', { name: 'Zoë & Partners', exact: true }).click();
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  await isFilled();
  await form.getByRole('button', { name: 'Delete' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await notice('Customer deleted successfully');
  await page.getByText('No customers yet').waitFor();
  // The view that was open belonged to the deleted customer. Reading them once more would fail, so
  // no error notice may have appeared on the way back to the list.
  assert.equal(await page.locator('.notice-error').count(), 0);
});

test('a tab that is pressed before the customer is there opens with them', async () => {
  const books = await owner.createCompany();
  const { id } = (await books.post('/api/customers', { customer_name: 'Late Arrivals Ltd' })).body;
  // Opened by the test once the tab has been pressed. Until then the customer's data is held back,
  // which makes the early click certain and not a matter of timing.
  const isTabPressed = Promise.withResolvers<void>();
  await signIn(books, '/?view=customers');
  // Set up before the page is opened, or the request could slip through. It matches the customer's
  // own address only, and `times: 1` lets later reads pass freely.
  await page.route(
    `**/api/customers/${id}`,
    async (route) => {
      await isTabPressed.promise;
      await route.continue();
    },
    { times: 1 },
  );
  await page.goto(`/?view=customer&id=${id}`);
  await page.getByRole('tab', { name: 'Subscriptions' }).click();
  isTabPressed.resolve();
  await page.getByRole('heading', { name: 'Late Arrivals Ltd' }).waitFor();
  await page.getByRole('button', { name: 'New subscription' }).waitFor();

  // What came in while another view was open is there when the user returns to the tab.
  await page.getByRole('tab', { name: 'Estimates' }).click();
  await page.getByText('No estimates', { exact: true }).waitFor();
  // Switches the view inside the same page. A `goto` would load everything afresh and prove
  // nothing about a tab that was already drawn.
  await page.evaluate(`showContent('customers')`);
  await page.getByRole('heading', { name: 'Customers' }).waitFor();
  const items = [{ description: 'Berth', quantity: 1, unit_price: 80 }];
  const estimate = { customer_id: id, estimate_date: '2027-01-04', items };
  // Posted past the page, so the tab, which has already shown 'No estimates', can learn of it only
  // by reading again on return.
  assert.equal((await books.post('/api/estimates', estimate)).status, 201);
  await page.evaluate(`showContent('customer')`);
  await page.locator('#customerEstimatesTab').getByText('80.00').waitFor();
});
