/*
 * Exercises restrictions from end to end, through the HTTP interface of a started test server. One
 * registered owner is shared by all tests, but each test creates its own company, so their books
 * do not mix. Within a test, the steps build on each other: entries are booked, then released,
 * closed, voided or reopened, and balances are compared after each stage. Expected figures
 * therefore depend on every step before them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { openFunds } from '../../../../tools/testing/funds.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

/**
 * Runs once, before the first test, which is why the tests must not rely on anything this owner
 * did elsewhere.
 */
const owner = await (await startTestServer()).register();
const path = '/api/donor-restrictions';

test('each fund keeps its own balance, through spending, release, closing and reopening', async () => {
  const books = await owner.createCompany();
  const { companyId, book, restrict, sheet } = await openFunds(books);
  const roof = await restrict('Roof', { released_when_condition: 'Spent on the roof' });
  // The first account is debited and the second credited, so this is a gift of 200.00 that belongs
  // to the roof.
  await book('2025-03-01', 'Checking', 'Sales', 200, roof);
  // Belongs to no restriction. It must not show in the roof's figures, only in those of the whole
  // company.
  await book('2025-03-01', 'Checking', 'Sales', 1000);
  // Spending alone does not lower what is left, since expense accounts do not count towards the
  // balance. Only the release does.
  await book('2025-04-01', 'Rent', 'Checking', 150, roof);
  const release = (amount: number, release_date = '2025-04-01') =>
    books.post(`${path}/${roof}/release`, { amount, release_date, notes: null });
  // The 200.00 came on 1 March, so the overall check passes and the check for the day refuses.
  await expectRefusal(release(150, '2025-02-01'), 400, 'Only $0.00 was left of this restriction on 2025-02-01.');
  await expectRefusal(release(200.01), 400, 'Only $200.00 is left of this restriction.');
  // Sent at the same moment. One takes 150.00 and the other then finds only 50.00 left. Either may
  // win, so the statuses are sorted before they are compared.
  const both = await Promise.all([release(150), release(150)]);
  assert.deepEqual(both.map(({ status }) => status).sort(), [200, 400], 'Nobody releases the same money twice');

  const state = async () => {
    const { original_amount, released_amount, remaining_balance, status } = (await books.get(`${path}/${roof}`)).body;
    return [original_amount, released_amount, remaining_balance, status];
  };
  // No amount was typed, so the original one is worked out: 50.00 left plus 150.00 released.
  assert.deepEqual(await state(), ['200.00', '150.00', '50.00', 'active']);
  // Before the closing, the gift still stands in income, so the release alone pushes the
  // restricted net assets to -150. Net income is 200 less 150 of rent, and the total is -150 + 150
  // + 50 = 50, which equals Checking.
  const open = {
    Checking: 50,
    'Net Assets With Donor Restrictions': -150,
    'Retained Earnings': 150,
    'Net Income': 50,
    Total: 50,
  };
  assert.deepEqual(await sheet('2025-12-31', roof), open);

  const close = () => books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' });
  // The whole company's income counts here: 200 + 1000 - 150.
  assert.equal((await close()).body.netIncome, 1050);
  // The closing moves the 200 of income into the restricted net assets, -150 + 200 = 50. The rent
  // of 150 uses up the retained earnings that the release had added, so that line disappears.
  const closed = { Checking: 50, 'Net Assets With Donor Restrictions': 50, Total: 50 };
  assert.deepEqual(await sheet('2025-12-31', roof), closed);
  assert.deepEqual(await sheet('2026-06-30', roof), closed);
  const retype = (restriction_type: string) => books.patch(`${path}/${roof}`, { restriction_type });
  // The 50 now stands in equity under the present class, so changing to another class is refused
  // until the year is reopened.
  await expectRefusal(retype('permanent'), 409, /reopen the year, then change the type/);
  assert.equal((await retype('time')).status, 200, 'It stands among the same net assets');
  // The whole books: of the 1050 in Checking, 50 stays restricted, and the other 1000 is the 150
  // released plus 1000 of free income less 150 of rent.
  assert.deepEqual(await readBalances(companyId), {
    Checking: 1050,
    'Net Assets With Donor Restrictions': 50,
    'Retained Earnings': 1000,
  });
  assert.deepEqual(await state(), ['200.00', '150.00', '50.00', 'active'], 'A closing only moves what is left');

  // Taking back the closing must restore exactly the figures from before it.
  assert.equal((await books.delete('/api/accounting/close-year/2025-12-31')).status, 200);
  assert.deepEqual(await sheet('2025-12-31', roof), open);
  const { transactions } = (await books.get(`${path}/${roof}/transactions`)).body;
  // The gift, the rent and the release. The closing entry is gone, and the untagged 1000 never
  // belonged here.
  assert.equal(transactions.length, 3);
  // Entries come newest first, and on the same day the higher id first. The release shares its
  // date with the rent but was posted later, so it is at index 0.
  await books.post(`/api/transactions/${transactions[0].id}/void`);
  assert.deepEqual(await state(), ['200.00', '0.00', '200.00', 'active'], 'A voided release took nothing');
});

test('what goes back to a donor in a later year is no release, also once that year is closed', async () => {
  const books = await owner.createCompany();
  const { restrict, book } = await openFunds(books);
  const roof = await restrict('Roof');
  const close = (fiscalYearEnd: string) => books.post('/api/accounting/close-year', { fiscalYearEnd });
  await book('2024-03-01', 'Checking', 'Sales', 200, roof);
  assert.equal((await close('2024-12-31')).status, 200);
  // A refund with the accounts swapped. In 2025 the fund has no other income, so that year closes
  // with -50 and takes 50 out of the restricted net assets.
  await book('2025-02-01', 'Sales', 'Checking', 50, roof);
  assert.equal((await close('2025-12-31')).status, 200);
  const { original_amount, released_amount, remaining_balance } = (await books.get(`${path}/${roof}`)).body;
  // The 50 taken by the closing must not count as released. What is left is 200 - 50 = 150, and
  // the original amount is that plus 0.
  assert.deepEqual([original_amount, released_amount, remaining_balance], ['150.00', '0.00', '150.00']);
});

test('a typed amount holds over the books, and the restriction is released once nothing is left of it', async () => {
  const books = await owner.createCompany();
  const { restrict, book } = await openFunds(books);
  // The typed 100 decides what is left, whatever the books hold.
  const grant = await restrict('Camp', { original_amount: '100', donor_name: 'City' });
  // The same name on purpose, to see how the two are told apart in forms.
  const other = await restrict('Camp');
  const release = (id: number, amount: number) =>
    books.post(`${path}/${id}/release`, { amount, release_date: '2026-03-01' });
  await book('2026-02-01', 'Checking', 'Sales', 60, grant);
  // The books' balance is given only where it differs from what is left: here 60.00 against a
  // typed 100.00.
  assert.equal((await books.get(`${path}/${grant}`)).body.books_balance, '60.00');
  // All 100 may go although only 60 was booked, because the check uses the typed amount.
  const { transaction_id } = (await release(grant, 100)).body;
  const listed = async (query = '') =>
    (await books.get(path + query)).body.restrictions.map((each: any) => [each.id, each.status]);
  // A released restriction is left out unless it is asked for.
  assert.deepEqual(await listed(), [[other, 'active']]);
  assert.deepEqual(await listed('?include_released=true'), [
    [other, 'active'],
    [grant, 'released'],
  ]);
  const { dimensions } = (await books.get('/api/tracking-dimensions')).body;
  const dimension = dimensions.find((each: any) => each.dimension_key === 'donor_restriction');
  const values = `/api/tracking-dimensions/${dimension.id}/values`;
  const offered = async () =>
    (await books.get(values)).body.filter((each: any) => each.is_active).map((each: any) => each.name);
  // The release used up the typed amount, so the first tag went inactive.
  assert.deepEqual(await offered(), ['Camp (2)'], 'Forms offer what has money left');
  // Voiding the release has to make its tag active again, although nobody touched the restriction
  // itself.
  await books.post(`/api/transactions/${transaction_id}/void`);
  assert.deepEqual(await offered(), ['Camp', 'Camp (2)']);
  // Values of this dimension come only from restrictions, so none can be typed in by hand.
  await expectRefusal(books.post(values, { name: 'Typed here' }), 400, /under Donor-Restricted Funds/);
  await expectRefusal(books.patch(`/api/tracking-dimensions/${dimension.id}`, { is_required: true }), 400, /none can/);
  const endowment = await restrict('Endowment', { restriction_type: 'permanent', original_amount: 5 });
  // The amount of 1 lies below the 5 typed, so it is the type and not the balance that refuses.
  await expectRefusal(release(endowment, 1), 400, /never released/);
});

test('a restriction stays as long as something names it', async () => {
  const books = await owner.createCompany();
  // A second company of the same owner, to show that ids do not reach across companies.
  const stranger = await owner.createCompany();
  const { restrict } = await openFunds(books);
  const [id, free] = [await restrict('Roof'), await restrict('Organ')];
  const customer = (await books.post('/api/customers', { customer_name: 'Estate of Ann' })).body.id;
  const invoice = { customer_id: customer, invoice_date: '2026-01-05', status: 'draft', items: [{ unit_price: 5 }] };
  // The invoice is only a draft and has posted nothing, so the refusal below counts one invoice
  // and no transactions. Naming the restriction is enough to keep it.
  assert.equal((await books.post('/api/invoices', { ...invoice, donor_restriction_id: id })).status, 201);
  const refused = await books.delete(`${path}/${id}`);
  assert.deepEqual(
    [refused.status, refused.body],
    [
      409,
      {
        error: 'Cannot delete a restriction with linked transactions or invoices',
        transaction_count: 0,
        invoice_count: 1,
      },
    ],
  );
  // To another company it looks the same as one that does not exist.
  await expectRefusal(stranger.delete(`${path}/${free}`), 404, 'Donor restriction not found');
  assert.deepEqual((await books.delete(`${path}/${free}`)).body, { message: 'Donor restriction deleted', id: free });

  // An empty amount is refused when changing, while creating takes it as no amount. A status
  // cannot be set, since it is worked out from the balance; sent alone, it leaves nothing to
  // update.
  const cases: [method: 'post' | 'patch', body: object, error: string][] = [
    ['post', { name: '  ', restriction_type: 'time' }, 'Name is required'],
    ['post', { name: 'x' }, 'restriction_type must be one of: purpose, time, permanent'],
    ['post', { name: 'x', restriction_type: 'time', original_amount: 'y' }, 'original_amount must be a number'],
    ['post', { name: 'x', restriction_type: 'time', original_amount: -1 }, 'original_amount must not be below 0'],
    ['patch', { original_amount: '' }, 'original_amount must be a number'],
    ['patch', { restriction_type: 'x' }, 'Invalid restriction_type'],
    ['patch', { status: 'released' }, 'No editable fields provided'],
  ];
  for (const [method, body, error] of cases)
    await expectRefusal(method === 'post' ? books.post(path, body) : books.patch(`${path}/${id}`, body), 400, error);
});

test('payments belong to the restriction that all they pay shares', async () => {
  const books = await owner.createCompany();
  const { restrict, accounts, sheet, book } = await openFunds(books);
  const roof = await restrict('Roof');
  await book('2026-01-02', 'Checking', 'Sales', 200, roof);
  const vendor = (await books.post('/api/vendors', { vendor_name: 'Roofer' })).body.id;
  const bill = {
    vendor_id: vendor,
    bill_date: '2026-01-03',
    items: [{ account_id: accounts.Rent, quantity: 1, unit_price: 150 }],
  };
  const { id } = (await books.post('/api/bills', { ...bill, bill_number: 'R-1', donor_restriction_id: roof })).body;
  // The payment names no restriction itself. It has to take over the one of the bill that it pays.
  const paid = await books.post('/api/bill-payments/batch', {
    vendor_id: vendor,
    payment_date: '2026-01-04',
    payment_account_id: accounts.Checking,
    payment_method: 'Check',
    allocations: [{ bill_id: id, amount: 150 }],
  });
  assert.ok(paid.status < 300, JSON.stringify(paid.body));
  // Checking falls from 200 to 50 only if the payment counts for the roof along with the bill.
  assert.deepEqual(await sheet('2026-01-31', roof), { Checking: 50, 'Net Income': 50, Total: 50 });
  // Once the bill is taken off the restriction, its rent and its payment both leave the roof's
  // figures, and the full 200 is back.
  await books.put(`/api/bills/${id}`, { ...bill, bill_number: 'R-1', donor_restriction_id: null });
  assert.deepEqual(await sheet('2026-01-31', roof), { Checking: 200, 'Net Income': 200, Total: 200 });
});

test('accounts of equity are classified by the reporting standard, and expenses by the program', async () => {
  const books = await owner.createCompany();
  // The subtypes come as a list when an account type is asked for, and otherwise may be an object
  // keyed by type. Both are turned into a list so that they compare alike.
  const subtypes = async (query: string) => {
    const { body } = await books.get(`/api/account-subtypes${query}`);
    const { subtypes, ...rest } = body;
    return [rest, Array.isArray(subtypes) ? subtypes.map((each: any) => each.value) : Object.keys(subtypes)];
  };
  // The standard comes back in lower case, while the account type is echoed as it was sent.
  assert.deepEqual(await subtypes('?standard=FASB_958&account_type=Equity'), [
    { standard: 'fasb_958', account_type: 'Equity' },
    [
      'net_assets_without_donor_restrictions',
      'net_assets_with_donor_restrictions_temporary',
      'net_assets_with_donor_restrictions_permanent',
    ],
  ]);
  assert.deepEqual(await subtypes('?standard=gasb&account_type=equity'), [
    { standard: 'gasb', account_type: 'equity' },
    [],
  ]);
  // An unknown standard is no error: it answers with an empty list.
  assert.deepEqual(await subtypes('?standard=xyz'), [{ standard: 'xyz', account_type: null }, []]);
  assert.deepEqual(await subtypes(''), [{ standard: 'gaap' }, ['Equity']]);

  const programs = '/api/nonprofit-programs';
  await expectRefusal(books.post(programs, { name: ' ' }), 400, 'Name is required');
  const { id } = (await books.post(programs, { name: ' Food bank ' })).body;
  const account = { accountName: 'Food', accountType: 'Expense', functional_classification: 'program' };
  const made = await books.post('/api/accounts', { ...account, program_id: id });
  // An assigned account blocks the deletion; the program can go only after the account lets go of
  // it further down.
  await expectRefusal(books.delete(`${programs}/${id}`), 409, /1 account\(s\) are assigned/);
  await expectRefusal(books.patch(`${programs}/${id}`, {}), 400, 'No fields to update');
  await books.patch(`${programs}/${id}`, { is_active: false });
  const named = async (query = '') => (await books.get(programs + query)).body.programs.map((each: any) => each.name);
  // An inactive program is hidden unless asked for. The name was also trimmed when it was saved.
  assert.deepEqual([await named(), await named('?include_inactive=true')], [[], ['Food bank']]);
  const stranger = await owner.createCompany();
  await expectRefusal(stranger.post('/api/accounts', { ...account, program_id: id }), 404, /not found/);
  await books.put(`/api/accounts/${made.body.id}`, { program_id: null });
  assert.deepEqual((await books.delete(`${programs}/${id}`)).body, { message: 'Program deleted', id });
});
