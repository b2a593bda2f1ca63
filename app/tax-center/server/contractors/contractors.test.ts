/*
 * Checks the contractor half of the 1099 center, partly by calling its functions directly but
 * mostly over HTTP, against one test server with one owner and one company. Vendors and payments
 * made by one test are still there for the next, so a test that marks a vendor as eligible has to
 * undo it, or the exact lists expected at the end could change. Steps within a test build on each
 * other as well. Payments are posted as ledger transactions and read back through the summary and
 * the payments routes, which must agree on the total.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { taxNumberEncryption } from '../../../parties/server/tax-numbers.ts';
import { thresholdOf } from '../../common/contractors.ts';
import { CASH_ACCOUNT_SQL } from './contractor-payments.ts';
import { flagSharedTins, vendorGroupIds, vendorNameKey } from './recipients.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);

const addVendor = async (vendor_name: string, fields: object = {}): Promise<number> =>
  (await books.post('/api/vendors', { vendor_name, ...fields })).body.id;
const setUp = (id: number, fields: object) => books.patch(`/api/vendors/${id}/1099`, fields);
/**
 * The target is `unknown` so that tests can send text, nonsense or an empty string as well as an
 * id.
 */
const link = (id: number, same_person_as_id: unknown) =>
  books.patch(`/api/vendors/${id}/same-person`, { same_person_as_id });
const listed = async (query = 'taxYear=2026') => (await books.get(`/api/1099/summary?${query}`)).body.vendors;

test('names and numbers tell who may be the same person', () => {
  // Word order, a bracketed remark, a middle initial and a suffix don't count, but a repeated word
  // does. A single word has no key, so a first name alone suggests nobody.
  const keys = {
    'Lovelace, Ada (old)': 'ada|lovelace',
    'Ada B. Lovelace Jr.': 'ada|lovelace',
    'Ada Ada Lovelace': 'ada|ada|lovelace',
    Ada: null,
  };
  for (const [name, key] of Object.entries(keys)) assert.equal(vendorNameKey(name), key, name);
  const row = (
    vendor_name: string,
    tin: string | null,
  ): { vendor_name: string; tin: string | null; tin_shared_with?: string[] } => ({ vendor_name, tin });
  // A and B hold the same nine digits with different punctuation, so each names the other. C and D
  // are equal too, but eight digits are no full number and raise no flag.
  const rows = [
    row('A', '12-3456789'),
    row('B', '123456789'),
    row('C', '12345678'),
    row('D', '12345678'),
    row('E', null),
  ];
  assert.deepEqual(
    flagSharedTins(rows).map((each) => each.tin_shared_with),
    [['B'], ['A'], undefined, undefined, undefined],
  );
  // `threshold_year` tells which year's amount applies: 2028 has none of its own and takes the
  // 2000 of 2026.
  assert.deepEqual([2025, 2026, 2028].map(thresholdOf), [
    { threshold: 600, threshold_year: 2025 },
    { threshold: 2000, threshold_year: 2026 },
    { threshold: 2000, threshold_year: 2026 },
  ]);
});

test('a bank account is one however it is marked', async () => {
  // The name counts only by whole words, so 'Cash 2' is a bank account and 'Cashflow reserve' is
  // not. An expense or credit card account stays out whatever its name or subtype says, and
  // undeposited money stays out even when the type is Bank.
  const cases: [name: string, type: string, subtype: string | null, tag: string | null, isCash: boolean][] = [
    ['Main Checking', 'Other Current Asset', null, null, true],
    ['Cash 2', 'Current Assets', null, null, true],
    ['Cashflow reserve', 'Current Assets', null, null, false],
    ['Undeposited Cash', 'Other Current Asset', null, null, false],
    ['Bank fees', 'Expense', null, null, false],
    ['Till', 'Other Current Asset', 'Petty Cash', null, true],
    ['Visa', 'Credit Card', 'Bank', null, false],
    ['Waiting', 'Bank', null, 'undeposited_funds', false],
  ];
  for (const [account_name, account_type, account_subtype, system_account_type, isCash] of cases) {
    const account = { account_name, account_type, account_subtype, system_account_type };
    // The JSON becomes a row of the `accounts` type without being inserted, so the condition runs
    // on real column types and leaves the books alone.
    const { rows } = await query(
      `SELECT ${CASH_ACCOUNT_SQL} AS is_cash FROM json_populate_record(NULL::accounts, $1) account`,
      [JSON.stringify(account)],
    );
    assert.equal(rows[0].is_cash, isCash, account_name);
  }
});

test("a contractor's number is shown to nobody, wherever it was typed", async () => {
  const id = await addVendor('Nora Tamm', { tax_id: '123-45-6789' });
  const readers = [
    `/api/vendors/${id}`,
    '/api/vendors',
    '/api/vendors?brief=true',
    '/api/export/vendors',
    `/api/reports/vendor-transactions?vendorId=${id}`,
    '/api/audit-log',
  ];
  const stored = async () => (await query('SELECT tax_id FROM vendors WHERE id = $1', [id])).rows[0].tax_id;
  const before = await stored();
  assert.match(before, /^[0-9a-f]{32}:/);
  // A null number leaves the stored one in place, as the mask in the answer shows.
  assert.equal((await setUp(id, { tin: null, is_1099_eligible: true })).body.tin, '***-**-6789');
  for (const path of readers) {
    const { status, body } = await books.get(path);
    assert.equal(status, 200, path);
    const answer = JSON.stringify(body);
    // Catches the number with or without its first hyphen, and also its encrypted form. The masked
    // last four digits pass.
    assert.doesNotMatch(answer, /123-?45|[0-9a-f]{32}:/, path);
  }
  // The forms send back what they were shown.
  await books.put(`/api/vendors/${id}`, { vendor_name: 'Nora Tamm', tax_id: '***-**-6789' });
  await setUp(id, { tin: '***-**-6789', tin_type: 'SSN' });
  // The column still holds the very text it had at the start: neither the null nor the returned
  // mask has replaced it.
  assert.equal(await stored(), before);
  assert.equal((await setUp(id, { tin: '98-765432' })).body.error, 'A taxpayer number has nine digits');
  assert.equal((await setUp(id, { tin: '98-7654321' })).body.tin, '***-**-4321');

  // Written straight to the table, past the routes that encrypt, so that the step below finds a
  // plain number to convert.
  await query("UPDATE vendors SET tax_id = '111-22-3333' WHERE id = $1", [id]);
  // A section's `run` may also be SQL text, so the cast is needed to call it.
  await (taxNumberEncryption.run as (client: { query: typeof query }) => Promise<void>)({ query });
  assert.match(await stored(), /^[0-9a-f]{32}:/);
  assert.equal((await books.get(`/api/vendors/${id}`)).body.tax_id, '***-**-3333');
  await expectRefusal(setUp(999_999, { is_1099_eligible: true }), 404, 'Vendor not found');
  await setUp(id, { is_1099_eligible: false });
});

test('links lead to the one row that carries the 1099, and nowhere else', async () => {
  const [a, b, c, d, gone] = [
    await addVendor('Ada Byron'),
    await addVendor('Byron, Ada'),
    await addVendor('A. Byron'),
    await addVendor('Dan Olsen'),
    await addVendor('Old Row'),
  ];
  await books.patch(`/api/vendors/${gone}/status`, { isActive: false });
  // None of these vendors is marked as eligible, so only `all=true` brings them up. 'A. Byron' is
  // not suggested, since an initial doesn't match a first name, and is linked by hand below.
  const suggested = (await listed('all=true')).find((row: any) => row.id === a);
  assert.deepEqual(suggested.name_matches, [{ id: b, vendor_name: 'Byron, Ada' }]);
  assert.deepEqual((await link(b, `${a}`)).body, {
    success: true,
    vendor: { id: b, vendor_name: 'Byron, Ada', same_person_as_id: a },
  });
  await link(c, a);
  // The carrier comes first and the others follow by name, not in the order they were linked.
  // `ids` and `names` run in parallel.
  const group = { canonicalId: a, ids: [a, c, b], names: ['Ada Byron', 'A. Byron', 'Byron, Ada'] };
  for (const member of [a, b, c]) assert.deepEqual(await vendorGroupIds(books.companyId, member), group);
  assert.equal(await vendorGroupIds(books.companyId + 1, a), null);
  // At this point b and c hang on a, and d is free. Linking d to b would make the chain d, b, a,
  // and linking a to d would make b, a, d; both are refused.
  const refusals: [id: number, target: unknown, status: number, error: RegExp][] = [
    [999_999, a, 404, /^Vendor not found/],
    [d, 'x', 400, /^Invalid vendor/],
    [d, d, 400, /to themselves/],
    [d, 999_999, 404, /^That contractor was not found/],
    [d, gone, 400, /^Link to an active contractor/],
    [d, b, 400, /already linked to someone else/],
    [a, d, 400, /^Other contractors are linked/],
  ];
  for (const [id, target, status, error] of refusals) await expectRefusal(link(id, target), status, error);
  // Nobody may make a chain by linking both ends at once.
  for (const id of [b, c]) await link(id, '');
  // Either link is fine alone. Once b hangs on c, c can't be linked on; once c hangs on d, it
  // can't be a target. Which one wins is open, hence the sorted statuses.
  const answers = await Promise.all([link(b, c), link(c, d)]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 400]);
});

test('what counts is money that left the bank for the contractor', async () => {
  const [ann, other] = [await addVendor('Ann Lee'), await addVendor('Lee, Ann')];
  // Eligibility and number are given to the second name before it is linked; further down they are
  // expected on Ann Lee's row.
  await setUp(other, { is_1099_eligible: true, tin: '123-45-6789' });
  await link(other, ann);
  const { Checking, Savings, Card, Rent } = accounts;
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
  const [toAnn, toOther] = [ann, other].map((entity_id) => ({ entity_type: 'vendor', entity_id }));
  const forCustomer = { entity_type: 'customer', entity_id: customer };
  // A positive amount is a debit and a negative one a credit, so the lines of one call must add up
  // to zero. The payee may stand in the header, on a line, or both.
  const pay = async (header: object, ...lines: [account: number, amount: number, party?: object][]) => {
    const entries = lines.map(([account_id, amount, party]) => ({
      account_id,
      [amount > 0 ? 'debit' : 'credit']: Math.abs(amount),
      ...party,
    }));
    const entry = { transaction_date: '2026-05-04', ...header };
    return (await createTransaction(books.companyId, null, entry, entries)).id;
  };
  // The list is read by the carrier and the payments by the linked name, so each step also proves
  // that both ways give the same total.
  const paid = async () => {
    const [row] = (await listed()).filter((each: any) => each.id === ann);
    const payments = (await books.get(`/api/1099/payments?taxYear=2026&vendorId=${other}`)).body;
    assert.equal(payments.total_paid, row?.total_paid);
    return payments.total_paid;
  };
  // Each total is the running sum after its step, so the order can't change. Only the bank's share
  // counts: of 150 paid with 100 from Checking and 50 by card, 100 is added, taking 1000 to 1100.
  // Of a check for 100 with 40 for Ann, 40 is added.
  const steps: [what: string, total: number, () => Promise<unknown>][] = [
    ['a check', 700, () => pay(toAnn!, [Rent, 700], [Checking, -700])],
    ['a card', 700, () => pay(toAnn!, [Rent, 5000], [Card, -5000])],
    ['a check to the other name', 1000, () => pay({}, [Rent, 300, toOther], [Checking, -300])],
    ['part of it by card', 1100, () => pay(toAnn!, [Rent, 150], [Checking, -100], [Card, -50])],
    ['one check, two payees', 1140, () => pay({}, [Rent, 40, toAnn], [Rent, 60], [Checking, -100])],
    ["somebody else's part", 1140, () => pay(toAnn!, [Rent, 60, forCustomer], [Checking, -60])],
    ['named at the bank line alone', 1150, () => pay({}, [Rent, 10], [Checking, -10, toAnn])],
    ['between banks', 1150, () => pay(toAnn!, [Savings, 80], [Checking, -80])],
    ['money that came back', 1100, () => pay(toAnn!, [Checking, 50], [Rent, -50])],
    ['another year', 1100, () => pay({ ...toAnn, transaction_date: '2027-01-01' }, [Rent, 9], [Checking, -9])],
    [
      'a void check',
      1100,
      async () => books.post(`/api/transactions/${await pay(toAnn!, [Rent, 70], [Checking, -70])}/void`),
    ],
  ];
  for (const [what, total, step] of steps) {
    await step();
    assert.equal(await paid(), total, what);
  }
  const { names, payments } = (await books.get(`/api/1099/payments?taxYear=2026&vendorId=${ann}`)).body;
  assert.deepEqual(names, ['Ann Lee', 'Lee, Ann']);
  // The six are 700, 300, 100, 40, 10 and the returned -50, together 1100.
  assert.equal(payments.length, 6);

  const [row] = await listed();
  assert.deepEqual(
    [row.linked_names, row.is_1099_eligible, row.tin, row.total_paid],
    [['Lee, Ann'], true, '***-**-6789', 1100],
  );
  // With `all=true` a linked name has a row of its own, and the search ignores case.
  const page = (await books.get('/api/1099/summary?taxYear=2026&all=true&page=1&limit=10&search=lee')).body;
  assert.deepEqual(
    [page.vendors.map((each: any) => each.vendor_name), page.pagination.totalCount],
    [['Ann Lee', 'Lee, Ann'], 2],
  );
  // Another 900 takes 1100 to exactly 2000, the threshold for 2026, so reaching it is enough for a
  // form to be due.
  await pay(toAnn!, [Rent, 900], [Checking, -900]);
  await books.patch(`/api/vendors/${ann}/status`, { isActive: false });
  const { vendors, inactive_due: inactive } = (await books.get('/api/1099/summary?taxYear=2026')).body;
  assert.deepEqual([vendors, inactive], [[], ['Ann Lee']], 'Who was put aside still gets a form');
  await books.patch(`/api/vendors/${ann}/status`, { isActive: true });
  // The mark was first set on 'Lee, Ann', yet taking it from the carrier is enough to empty the
  // list.
  await setUp(ann, { is_1099_eligible: false });
  assert.deepEqual(await listed(), []);
});
