/*
 * Drives the routes for customers, vendors and the combined list over HTTP against a test server,
 * and checks status codes, messages and stored values. One registered user owns two companies:
 * most requests go through `session`, while `elsewhere` shows that one company can't reach or
 * change the records of the other. The tests share these companies and leave their records behind,
 * so each uses names of its own, and lists are narrowed by a search, a prefix or a slice before
 * they are compared. Invoices and bills are inserted by SQL, because only their sums matter here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';

const user = await (await startTestServer()).register();
const session = await user.createCompany();
const { companyId, accounts } = await openBooks(session.companyId);
const elsewhere = await user.createCompany();

/**
 * Passing `body.error` as the assertion message makes a refused creation show the server's reason
 * instead of two differing numbers. The id it returns is what later paths are built from.
 */
async function addCustomer(customerName: string, further: object = {}, company = session): Promise<number> {
  const { status, body } = await company.post('/api/customers', { customerName, ...further });
  assert.equal(status, 201, body.error);
  return body.customerId;
}

async function addVendor(vendorName: string, further: object = {}): Promise<number> {
  const { status, body } = await session.post('/api/vendors', { vendorName, ...further });
  assert.deepEqual([status, body.message], [201, 'Vendor created successfully']);
  return body.vendorId;
}

test('a customer is saved from the form, and again from what was read', async () => {
  // The spaces around the name must be gone when it is read back, `zipCode` lands in the column
  // `zip`, and the fee flag arrives as the text 'false' but is stored as a boolean.
  const id = await addCustomer(' Acme ', {
    companyName: 'Acme Inc.',
    email: 'ann@acme.example',
    zipCode: '12345',
    notes: 'Pays late',
    defaultPassProcessingFee: 'false',
  });
  const path = `/api/customers/${id}`;
  const first = (await session.get(path)).body;
  assert.deepEqual(
    [first.customer_name, first.zip, first.default_pass_processing_fee, first.is_active, first.inactive],
    ['Acme', '12345', false, true, false],
  );

  // Sends the whole record back under its column names, which `camelCased` turns into the names of
  // the form, `zip` into `zipCode` among them. Comparing the full body afterwards proves that
  // nothing but the name changed.
  const { status } = await session.put(path, { ...first, customer_name: 'Acme Ltd' });
  assert.equal(status, 200);
  assert.deepEqual((await session.get(path)).body, { ...first, customer_name: 'Acme Ltd' });

  // A body with nothing but the name empties the contact columns, since `contactColumns` stores
  // null for what is absent. The company name survives, because `customerColumns` stores further
  // columns only when the request carries them.
  await session.put(path, { customerName: 'Acme Ltd' });
  const { email, notes, zip, company_name } = (await session.get(path)).body;
  assert.deepEqual([email, notes, zip, company_name], [null, null, null, 'Acme Inc.']);

  await expectRefusal(
    session.post('/api/customers', { customerName: 'Acme Ltd' }),
    400,
    'A customer with this name already exists',
  );
  await expectRefusal(elsewhere.put(path, { customerName: 'Mine' }), 404, 'Customer not found');
  // Names are unique within a company, not across companies, so the name just refused is accepted
  // here.
  await addCustomer('Acme Ltd', {}, elsewhere);
});

test('the customer summary tells what is open and overdue', async () => {
  const id = await addCustomer('Buyer & Sons', { phone: '555-0100' });
  const yesterday = addDays(todayLocal(), -1);
  // Owed are 100 - 40 = 60, then 50 / 2 = 25 in dollars at the rate of 2, and the draft's 30: 115
  // together. The 25 is due today and so not yet overdue, which leaves 60 + 30 = 90. The paid and
  // void rows count for nothing.
  const invoices: [status: string, due: string | null, total: number, paid: number, rate: number | null][] = [
    ['sent', yesterday, 100, 40, null],
    ['partial', todayLocal(), 50, 0, 2],
    ['paid', yesterday, 70, 70, null],
    ['draft', yesterday, 30, 0, null],
    ['void', yesterday, 1000, 0, null],
  ];
  for (const [status, due_date, total, paid, rate] of invoices)
    await query(
      `INSERT INTO invoices
         (company_id, customer_id, invoice_number, invoice_date, status, due_date, total_amount, amount_paid, exchange_rate)
       VALUES ($1, $2, $3::text, '2025-01-01', $3::text, $4, $5, $6, $7)`,
      [companyId, id, status, due_date, total, paid, rate],
    );
  const { body } = await session.get('/api/customers/summary?search=SONS');
  assert.equal(body.length, 1);
  assert.deepEqual([body[0].outstanding, body[0].overdue], [115, 90]);
  // Page 9 lies far beyond the only match, yet the sums stay the same, because they come from a
  // query without LIMIT. With a page the answer is an object; without one it is a plain list.
  const { summary } = (await session.get('/api/customers/summary?search=SONS&page=9')).body;
  assert.deepEqual(summary, { count: 1, outstanding: 115, overdue: 90 });
  // The search text is a percent sign once decoded. `strpos` looks for it literally and finds
  // nobody, whereas a LIKE pattern would have matched every customer.
  const paged = await session.get('/api/customers/summary?search=%25&page=1');
  assert.deepEqual(paged.body, {
    customers: [],
    pagination: { page: 1, pageSize: 50, totalCount: 0, totalPages: 0 },
    summary: { count: 0, outstanding: 0, overdue: 0 },
  });
  await expectRefusal(
    session.delete(`/api/customers/${id}`),
    400,
    'Cannot delete customer with existing invoices or transactions. ' +
      'Please delete those records first or mark customer as inactive.',
  );
});

test('a party stays while a journal line names it, and goes with all that is its own', async () => {
  const [named, free] = [await addVendor('Named'), await addVendor('Free')];
  // Only the line names the vendor, not the transaction itself, so this exercises the second
  // EXISTS of `deleteParty`. Debit and credit are both 10 to keep the entry balanced.
  await createTransaction(companyId, null, { transaction_date: '2025-01-01' }, [
    { account_id: accounts.Rent, debit: 10, entity_type: 'vendor', entity_id: named },
    { account_id: accounts.Checking, credit: 10 },
  ]);
  await expectRefusal(
    session.delete(`/api/vendors/${named}`),
    400,
    'Cannot delete vendor with existing bills or transactions. Please delete those records first or mark vendor as inactive.',
  );
  // A contact belongs to the vendor and must not stand in the way of deleting it. The attempt from
  // the other company comes first, while the vendor still exists, so its 404 is due to the company
  // alone.
  await session.post(`/api/vendors/${free}/contacts`, { email: 'x@free.example' });
  await expectRefusal(elsewhere.delete(`/api/vendors/${free}`), 404, 'Vendor not found');
  const { body } = await session.delete(`/api/vendors/${free}`);
  assert.deepEqual(body, { message: 'Vendor "Free" deleted successfully' });
  await expectRefusal(session.get(`/api/vendors/${free}`), 404, 'Vendor not found');
});

test('parties are put aside one by one and many at once', async () => {
  const [one, two] = [await addCustomer('Old one'), await addCustomer('Old two')];
  const foreign = await addCustomer('Foreign', {}, elsewhere);
  // The prefix keeps out customers that other tests left in the same company.
  const names = async (inactive: string) =>
    (await session.get(`/api/customers${inactive}`)).body
      .map((customer: { customer_name: string }) => customer.customer_name)
      .filter((name: string) => name.startsWith('Old'));

  const single = await session.patch(`/api/customers/${one}/status`, { isActive: false });
  assert.deepEqual(single.body, {
    message: 'Customer "Old one" deactivated successfully',
    customerId: `${one}`,
    isActive: false,
  });
  assert.deepEqual(await names(''), ['Old two']);
  // Ids may be numbers or text. The first customer is already inactive but still counts as
  // updated; the foreign one is passed over without an error, hence 2 of 3.
  const many = await session.patch('/api/customers/bulk-status', { ids: [one, `${two}`, foreign], isActive: false });
  assert.deepEqual(many.body, { message: '2 customer(s) deactivated', updated: 2 });
  assert.deepEqual([await names(''), await names('?includeInactive=true')], [[], ['Old one', 'Old two']]);

  // Text is refused for this flag, unlike the processing fee flag, which accepts 'false'. The same
  // body serves both routes.
  const text = { ids: [one], isActive: 'false' };
  await expectRefusal(session.patch('/api/customers/bulk-status', text), 400, 'isActive must be a boolean');
  await expectRefusal(session.patch(`/api/customers/${one}/status`, text), 400, 'isActive must be a boolean value');
});

test('vendors keep payee details and a default expense account that can be used', async () => {
  // An empty recipient type is read back as 'business', and a sales account is not kept as the
  // default expense account: it becomes null.
  const id = await addVendor('Printer', {
    zelle_recipient_type: '',
    zelle_email: 'pay@printer.example',
    defaultExpenseAccountId: accounts.Sales,
    paymentTerms: 'Net 30',
  });
  const read = async () => {
    const { body } = await session.get(`/api/vendors/${id}`);
    const { zelle_recipient_type, zelle_email, default_expense_account_id, payment_terms } = body;
    return [zelle_recipient_type, zelle_email, default_expense_account_id, payment_terms];
  };
  assert.deepEqual(await read(), ['business', 'pay@printer.example', null, 'Net 30']);
  // The account id is sent as text and read back as a number. Leaving out the payee e-mail clears
  // it, while the payment terms that are left out stay.
  await session.put(`/api/vendors/${id}`, { vendorName: 'Printer', defaultExpenseAccountId: `${accounts.Rent}` });
  assert.deepEqual(await read(), ['business', null, accounts.Rent, 'Net 30']);
});

test('an intercompany partner is another company of the caller', async () => {
  const vendor = (intercompanyPartnerCompanyId: number) =>
    session.post('/api/vendors', { vendorName: 'Sister', intercompanyPartnerCompanyId });
  const stranger = await (await (await startTestServer()).register()).createCompany();
  await expectRefusal(vendor(companyId), 400, 'Partner cannot be the same company');
  await expectRefusal(vendor(stranger.companyId), 403, 'You do not own the partner company');
  // The same vendor name succeeds now, so the two refused requests before it stored nothing.
  assert.equal((await vendor(elsewhere.companyId)).status, 201);
});

test('the vendor list is searched, paged and shows what is owed', async () => {
  const id = await addVendor('Supplies 24', { email: 'desk@supplies.example' });
  // The balance is 500 - 200 = 300 plus the draft's 20, thus 320. The last bill has no payment
  // recorded, but its status 'paid' alone keeps its 70 out.
  for (const [status, total, paid] of [
    ['unpaid', 500, 200],
    ['draft', 20, 0],
    ['paid', 70, 0],
  ])
    await query(
      `INSERT INTO bills (company_id, vendor_id, bill_date, status, total_amount, amount_paid)
       VALUES ($1, $2, '2025-01-01', $3, $4, $5)`,
      [companyId, id, status, total, paid],
    );
  const { body } = await session.get('/api/vendors?search=DESK@');
  assert.deepEqual(
    body.map((vendor: { id: number; balance: number }) => [vendor.id, vendor.balance]),
    [[id, 320]],
  );
  // Page 0 is raised to 1 and a page size of 5 to 10, rather than refused.
  const pages = await session.get('/api/vendors?page=0&pageSize=5&search=supplies');
  assert.deepEqual(pages.body.pagination, { page: 1, pageSize: 10, totalCount: 1, totalPages: 1 });
});

test('the combined list names customers before vendors of the same name', async () => {
  await addCustomer('Zenith');
  await addVendor('Zenith');
  await addVendor('zander');
  const { body } = await session.get('/api/entities');
  // The slice relies on no other active party of this company sorting after 'zander'. That name
  // precedes 'Zenith' because the collator compares letters before case; by character codes the
  // capital Z would come first.
  const last = body.slice(-3).map((entity: { name: string; type: string }) => [entity.name, entity.type]);
  assert.deepEqual(last, [
    ['zander', 'vendor'],
    ['Zenith', 'customer'],
    ['Zenith', 'vendor'],
  ]);
});

test('a customer may have reminders of its own', async () => {
  const id = await addCustomer('Forgetful');
  const path = `/api/customers/${id}/reminder-settings`;
  assert.deepEqual((await session.get(path)).body, { enabled: true, days_before_due: null, days_after_due: null });
  // Only a real `false` disables reminders, so the text 'no' leaves them enabled. Numbers in text
  // are converted, and 'x' becomes null in its place instead of being dropped from the list.
  const sent = { enabled: 'no', days_before_due: '3', days_after_due: [7, '14', 'x'] };
  const settings = { enabled: true, days_before_due: 3, days_after_due: [7, 14, null] };
  assert.deepEqual((await session.put(path, sent)).body, { message: 'Reminder settings updated', settings });
  assert.deepEqual((await session.get(path)).body, settings);
  // Each save replaces the whole override: the 3 days stored before are gone because this body
  // doesn't mention them, and '7,14' becomes null since it is not an array.
  const off = await session.put(path, { enabled: false, days_after_due: '7,14' });
  assert.deepEqual(off.body.settings, { enabled: false, days_before_due: null, days_after_due: null });
  await expectRefusal(elsewhere.put(path, {}), 404, 'Customer not found');
});

test('forms get customers and vendors without sums, and without fields that are empty', async () => {
  // A new company lets the test compare complete lists, including the empty one of vendors, which
  // must be `[]` and not null.
  const books = await user.createCompany();
  await books.post('/api/customers', { customerName: 'Zuse', email: 'zuse@example.com' });
  await books.post('/api/customers', { customerName: 'Ada' });
  const { body } = await books.get('/api/customers/summary?brief=true');
  assert.deepEqual(
    body.map(({ customer_name, email }: Record<string, string>) => [customer_name, email]),
    [
      ['Ada', undefined],
      ['Zuse', 'zuse@example.com'],
    ],
  );
  assert.deepEqual((await books.get('/api/vendors?brief=true')).body, []);
});
