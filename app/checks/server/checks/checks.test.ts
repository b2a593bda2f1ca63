/*
 * Runs the check routes against a started server and its database, from the suggestion of a number
 * through claiming and printing to the list of other payees. All tests share the server and the
 * owner, but each takes a new company from the helper, so numbers, claims and queues don't mix.
 * Within a test the order of the steps matters, because later answers depend on the checks, claims
 * and locks that earlier steps left behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * The part of a claim's answer about checks on paper, when no check ids were sent or nobody else
 * prints them and all still wait.
 */
const unprinted = { printing: [], printed: [] };

interface Check {
  amount?: number;
  from?: 'Checking' | 'Savings';
  [field: string]: unknown;
}

/** Somebody who writes checks as the form does. */
async function writer() {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // Rent is debited and the chosen account credited with the same amount. The credit is what puts
  // a check into that account's checkbook. The other fields are spread last, so a test can replace
  // the transaction type.
  const bodyOf = (transactionDate: string, { amount = 100, from = 'Checking', ...more }: Check) => ({
    transactionDate,
    transactionType: 'Check',
    entries: [
      { accountId: accounts.Rent, debitAmount: amount, creditAmount: 0, entityName: more.payee },
      { accountId: accounts[from], debitAmount: 0, creditAmount: amount, entityName: more.payee },
    ],
    ...more,
  });
  return {
    books,
    accounts,
    bodyOf,
    async write(date: string, check: Check = {}): Promise<number> {
      const { status, body } = await books.post('/api/transactions', bodyOf(date, check));
      // A refused check stops the test here with the server's own message, instead of an undefined
      // id causing trouble further on.
      assert.equal(status, 201, body.error);
      return body.id;
    },
    async next(account: 'Checking' | 'Savings' = 'Checking') {
      return (await books.get(`/api/checks/next-number?bankAccountId=${accounts[account]}`)).body;
    },
    queue: async () => (await books.get('/api/checks/print-queue')).body.checks,
    mark: (assignments: unknown) => books.post('/api/checks/mark-printed', { assignments }),
  };
}

test('each checkbook goes on with the number of its latest check', async () => {
  const { books, accounts, write, next } = await writer();
  // Without any check the search starts after 1000.
  assert.deepEqual(await next(), { nextNumber: '1001', lastNumber: null });
  await write('2025-03-01', { reference: '0099A' });
  await write('2025-02-01', { reference: '7000' });
  await write('2025-03-02', { reference: 'EFT' });
  await write('2025-03-03', { reference: '55', from: 'Savings' });
  await write('2025-03-04', { reference: '900', transactionType: 'General Journal' });
  // 0099A is the latest by date that counts: 7000 is older, EFT has no digit, 55 is drawn on
  // Savings and 900 is no check. The next number keeps the width and the letter.
  assert.deepEqual(await next(), { nextNumber: '0100A', lastNumber: '0099A' });
  assert.deepEqual(await next('Savings'), { nextNumber: '56', lastNumber: '55' });
  const claim = (by: CompanySession, ...numbers: string[]) =>
    by.post('/api/checks/claim-numbers', { bankAccountId: accounts.Checking, numbers });
  // Only the two numbers stored for Checking are taken. 55 belongs to the other checkbook, and a
  // journal entry uses up no number.
  assert.deepEqual((await claim(books, '55', '7000', '900', '0099A')).body, {
    ...unprinted,
    taken: ['7000', '0099A'],
    claimed: [],
  });
  // The rent of April is written ahead, and the others of today go on from its number.
  await write('2025-04-01', { reference: '0100A' });
  for (const reference of ['0101A', '0102A']) {
    // The check dated April stays the latest, so each search starts at 0100A again and steps over
    // what is used: first it finds 0101A, then, with that one stored, 0102A.
    assert.deepEqual(await next(), { nextNumber: reference, lastNumber: '0100A' });
    await write('2025-03-05', { reference });
  }
  await write('2025-03-06', { reference: '0103A', from: 'Savings' });
  // Savings used 0103A, which doesn't take it from Checking.
  assert.deepEqual(await next(), { nextNumber: '0103A', lastNumber: '0100A' });
  await write('2025-04-02', { reference: '12-34' });
  // No number follows 12-34, so there is nothing to suggest, but the last number is still told.
  assert.deepEqual(await next(), { nextNumber: null, lastNumber: '12-34' });
  for (const id of ['', '0', 'first', undefined])
    assert.equal((await books.get(`/api/checks/next-number?bankAccountId=${id}`)).status, 400);
  // The account exists but belongs to another company, so none of its numbers may show.
  const stranger = await (await server.register()).createCompany();
  const { body } = await stranger.get(`/api/checks/next-number?bankAccountId=${accounts.Checking}`);
  assert.equal(body.lastNumber, null);
});

test('two people who write checks at the same moment do not get one number', async () => {
  const { books, accounts, next, write } = await writer();
  const colleague = await books.addMember('accountant');
  const claim = async (by: CompanySession, ...numbers: string[]) =>
    (await by.post('/api/checks/claim-numbers', { bankAccountId: accounts.Checking, numbers })).body;
  // The two ask in opposite order on purpose. The claims are inserted sorted by number, so both
  // begin with 1001 and whoever gets it gets 1002 as well: one is told of no foreign claims, the
  // other of two.
  const answers = await Promise.all([claim(books, '1001', '1002'), claim(colleague, '1002', '1001')]);
  const claimed = answers.map((answer) => answer.claimed.length);
  assert.deepEqual(
    [claimed.toSorted(), answers.map((answer) => answer.taken)],
    [
      [0, 2],
      [[], []],
    ],
  );
  // Either may win the race. The one who was told of no claims holds both numbers and is called
  // first from here on.
  const [first, second] = claimed[0] === 0 ? [books, colleague] : [colleague, books];
  const path = `/api/checks/next-number?bankAccountId=${accounts.Checking}`;
  assert.equal((await first.get(path)).body.nextNumber, '1001');
  // Own claims don't stand in the way, foreign ones do: the holder is offered 1001, the colleague
  // the first number after both.
  assert.equal((await second.get(path)).body.nextNumber, '1003');
  // A claim replaces the writer's earlier ones, so an empty one gives them all back.
  await claim(first);
  assert.equal((await second.get(path)).body.nextNumber, '1001');
  await claim(first, '1001', '1002');
  // Who prints once more isn't asked about the own numbers, until they are in the books.
  assert.deepEqual((await claim(first, '1001', '1002')).claimed, []);
  await write('2025-03-01', { reference: '1001' });
  // 1001 is now in the books and counts as taken, even for a number that was claimed before. 1002
  // is still only claimed.
  assert.deepEqual(await claim(second, '1001', '1002'), { ...unprinted, taken: ['1001'], claimed: ['1002'] });
  // An hour is more than the 30 minutes that a claim lasts, so 1002 is free again without anybody
  // giving it back.
  await query("UPDATE check_number_claims SET claimed_at = claimed_at - interval '1 hour'");
  assert.equal((await next()).nextNumber, '1002');
  assert.deepEqual(await claim(second, '1002'), { ...unprinted, taken: [], claimed: [] });

  const stranger = await (await server.register()).createCompany();
  assert.deepEqual(await claim(stranger, '1002'), { ...unprinted, taken: [], claimed: [] });
  // The stranger's call stored no claim on the foreign account, or the colleague would hear of one
  // here.
  assert.deepEqual((await claim(second, '1002')).claimed, []);
});

test('two people who print the same queue hear of each other, also once one of them is done', async () => {
  const { books, accounts, write, mark } = await writer();
  const colleague = await books.addMember('accountant');
  const stranger = await (await server.register()).createCompany();
  const [rent, travel] = [
    await write('2025-03-01', { printLater: true }),
    await write('2025-03-02', { printLater: true }),
  ];
  const begin = async (by: CompanySession, ...numbers: string[]) => {
    // Numbers and ids are paired by position, so a call without numbers names no checks either and
    // only drops the claims of whoever calls.
    const body = { bankAccountId: accounts.Checking, numbers, checkIds: [rent, travel] };
    const { printing, printed } = (await by.post('/api/checks/claim-numbers', body)).body;
    return { printing, printed };
  };
  assert.deepEqual(await begin(books, '1001', '1002'), unprinted);
  assert.deepEqual(await begin(books, '1001', '1002'), unprinted);
  // The colleague picked other numbers and is told all the same, because a claim remembers the
  // waiting check too.
  assert.deepEqual(await begin(colleague, '1003', '1004'), { printing: [rent, travel], printed: [] });
  await begin(colleague);
  await mark([{ id: rent, checkNumber: '1001' }]);
  // The rent has left the queue and counts as printed, no longer as printing. The claim on the
  // other check still holds.
  assert.deepEqual(await begin(colleague, '1003', '1004'), { printing: [travel], printed: [rent] });
  // For another company these ids don't wait in its queue, which reads as printed. Nothing tells
  // that somebody is printing them.
  assert.deepEqual(await begin(stranger, '1003', '1004'), { printing: [], printed: [rent, travel] });
});

test('a waiting check has all that is printed on it, and gets its number once', async () => {
  const { books, accounts, bodyOf, write, queue, mark, next } = await writer();
  const address = '1 Main St\nReno, NV 89501';
  const { body: vendor } = await books.post('/api/vendors', { vendor_name: 'Ada', address: '9 Elm', city: 'Reno' });
  const rent = await write('2025-03-02', {
    printLater: true,
    payee: 'Lee',
    payeeAddress: address,
    description: 'March',
  });
  // No payee is typed here, so the name and address in the queue must come from the vendor's
  // record.
  const toVendor = { printLater: true, amount: 20.5, entityType: 'vendor', entityId: vendor.id };
  const earlier = await write('2025-03-01', toVendor);
  const voided = await write('2025-03-01', { printLater: true });
  await books.post(`/api/transactions/${voided}/void`);
  const own = { bank_account_id: accounts.Checking, bank_account_name: 'Checking' };
  // The order is by date, not by writing. An address typed on the check is used as it is, and the
  // voided check is absent.
  assert.deepEqual(await queue(), [
    {
      id: earlier,
      ...own,
      transaction_date: '2025-03-01',
      payee_name: 'Ada',
      total_debit: '20.50',
      payee_address: '9 Elm\nReno',
      memo: null,
      lines: [{ accountName: 'Rent', amount: '20.50', memo: null }],
    },
    {
      id: rent,
      ...own,
      transaction_date: '2025-03-02',
      payee_name: 'Lee',
      total_debit: '100.00',
      payee_address: address,
      memo: 'March',
      lines: [{ accountName: 'Rent', amount: '100.00', memo: null }],
    },
  ]);
  assert.deepEqual((await books.get(`/api/checks/print-queue?bankAccountId=${accounts.Savings}`)).body.checks, []);

  // Printing needs no open period.
  assert.equal((await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' })).status, 200);
  for (const assignments of [
    [],
    undefined,
    [
      { id: rent, checkNumber: '1' },
      { id: earlier, checkNumber: ' ' },
    ],
  ])
    assert.equal((await mark(assignments)).status, 400);
  // The blank number spoils its whole list: all assignments are read before anything is stored, so
  // the rent didn't get number 1 either.
  assert.equal((await queue()).length, 2);
  const assignments = [
    { id: rent, checkNumber: ' 1024 ' },
    { id: earlier, checkNumber: '1025' },
    { id: voided, checkNumber: '1026' },
  ];
  const balances = await readBalances(books.companyId);
  // The number is stored without its spaces. The voided check is passed over without an error and
  // left out of the answer.
  assert.deepEqual((await mark(assignments)).body.updated, [
    { id: rent, reference_number: '1024' },
    { id: earlier, reference_number: '1025' },
  ]);
  // Both have left the queue by now, so 9 replaces neither number.
  assert.deepEqual((await mark(assignments.map((each) => ({ ...each, checkNumber: '9' })))).body.updated, []);
  assert.deepEqual([await queue(), await readBalances(books.companyId)], [[], balances]);
  // The rent has the latest date and number 1024. 1025 is used by the earlier check, and 1026 is
  // free because the voided check never got it.
  assert.equal((await next()).nextNumber, '1026');

  // The lock reaches past April, and the next check is posted anew, not just numbered.
  await books.put('/api/settings/lock-date', { lock_date: null });
  const byHand = await write('2025-04-01', { printLater: true, payeeAddress: address });
  await books.put(`/api/transactions/${byHand}`, bodyOf('2025-04-01', { printLater: false, reference: '77' }));
  const { body: stored } = await books.get(`/api/transactions/${byHand}`);
  // An edit by hand takes the check out of the queue as well, and the address stays although the
  // edit doesn't send one.
  assert.deepEqual([stored.reference_number, stored.payee_address, (await queue()).length], ['77', address, 0]);
});

test('the payment of a bill is printed with the bills that it pays, and they know its number', async () => {
  const { books, accounts, queue, mark } = await writer();
  const { body: vendor } = await books.post('/api/vendors', { vendor_name: 'Ada' });
  const items = [{ description: 'Paper', quantity: 1, unit_price: 30, account_id: accounts.Rent }];
  const { body: bill } = await books.post('/api/bills', {
    vendor_id: vendor.id,
    bill_number: 'A-7',
    bill_date: '2025-03-01',
    due_date: '2025-03-31',
    items,
  });
  const paid = await books.post('/api/bill-payments/batch', {
    vendor_id: vendor.id,
    payment_date: '2025-03-05',
    payment_account_id: accounts.Checking,
    payment_method: 'Check',
    amount: '30.00',
    allocations: [{ bill_id: bill.id, amount: '30.00' }],
    print_later: true,
  });
  assert.equal(paid.status, 201, JSON.stringify(paid.body));
  const [waiting] = await queue();
  // The stub names the bill instead of the account that the payment was posted to.
  assert.deepEqual([waiting.payee_name, waiting.lines], ['Ada', [{ accountName: 'Bill A-7', amount: '30.00' }]]);
  await mark([{ id: waiting.id, checkNumber: '1030' }]);
  const { body: payments } = await books.get(`/api/bills/${bill.id}`);
  // The payment's row keeps its own copy of the number. The text of the whole answer is searched,
  // wherever the payment stands in it.
  assert.match(JSON.stringify(payments), /"reference_number":"1030"/);
});

test('names that belong to nobody on file are listed', async () => {
  const { books, write } = await writer();
  await books.post('/api/vendors', { vendor_name: 'Ada Supply' });
  await write('2025-03-01', { payee: 'Lee' });
  await write('2025-03-04', { payee: 'Lee', amount: 20 });
  const mistaken = await write('2025-03-05', { payee: 'Lee', amount: 30 });
  assert.equal((await books.post(`/api/transactions/${mistaken}/void`)).status, 200);
  await write('2025-03-02', { payee: 'lee' });
  await write('2025-03-03', { payee: ' ADA supply' });
  const { payees } = (await books.get('/api/other-payees')).body;
  // Lee has 100 and 20 from two entries, without the voided 30. Another spelling is a name of its
  // own, but the comparison with vendors ignores case and outer spaces, so ' ADA supply' is left
  // out.
  assert.deepEqual(payees, [
    { name: 'Lee', transaction_count: 2, total_amount: '120.00', first_date: '2025-03-01', last_date: '2025-03-04' },
    { name: 'lee', transaction_count: 1, total_amount: '100.00', first_date: '2025-03-02', last_date: '2025-03-02' },
  ]);
});
