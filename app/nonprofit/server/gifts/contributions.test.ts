/*
 * Tests gifts and donors through the HTTP routes of a running test server, from recording a gift
 * to taking it off again. The tests share one registered owner, but each opens its own company
 * through charity(), so donors and totals of one test don't show up in another. Within a test the
 * steps build on each other: later totals depend on the gifts recorded, moved or voided before
 * them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openFunds } from '../../../../tools/testing/funds.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();

/**
 * Opens a company with funds and returns helpers bound to it. Fields passed to give() are spread
 * last and so replace the defaults, a gift of 100 on 2026-05-01. listed() cuts each donor down to
 * name, total of the year and number of gifts.
 */
async function charity() {
  const books = await owner.createCompany();
  const funds = await openFunds(books);
  const donor = async (donor_name: string) => (await books.post('/api/donors', { donor_name })).body.donor.id as number;
  const give = (donor_id: number, further: object = {}) =>
    books.post('/api/contributions', {
      donor_id,
      contribution_date: '2026-05-01',
      amount: 100,
      deposit_account_id: funds.accounts.Checking,
      income_account_id: funds.accounts.Sales,
      ...further,
    });
  const listed = async (query = '?year=2026') =>
    (await books.get(`/api/donors${query}`)).body.donors.map((each: any) => [
      each.donor_name,
      each.ytd_total,
      each.gift_count,
    ]);
  return { books, ...funds, donor, give, listed };
}

test('a gift gets into the books and onto its donor’s record, and can be taken off again', async () => {
  const { books, donor, give, listed, restrict, sheet, accounts } = await charity();
  // The spaces are there on purpose: the list further down expects plain 'Ann'.
  const ann = await donor(' Ann ');
  const roof = await restrict('Roof');
  const given = await give(ann, { donor_restriction_id: roof, request_key: 'the-gift-of-ann' });
  assert.equal(given.status, 201);
  // Sending the same request key again must return the first answer and not post twice. The sheet
  // below would otherwise show 200.
  assert.deepEqual((await give(ann, { donor_restriction_id: roof, request_key: 'the-gift-of-ann' })).body, given.body);
  assert.deepEqual(await sheet('2026-12-31', roof), { Checking: 100, 'Net Income': 100, Total: 100 });
  const goods = { is_noncash: true, noncash_description: 'A piano', amount: 900 };
  // Goods create no entry. The piano raises the number of gifts to 2, but its 900 stays out of the
  // yearly total of 100.00.
  assert.equal((await give(ann, goods)).body.transaction_id, null);
  assert.deepEqual([await listed(), await listed('?year=2025')], [[['Ann', '100.00', 2]], [['Ann', '0.00', 0]]]);

  const cases: [fields: object, status: number, error: string | RegExp][] = [
    [{ amount: 0 }, 400, 'Enter an amount greater than zero'],
    [{ income_account_id: null }, 400, 'Choose both a deposit account and a contribution income account'],
    [{ income_account_id: accounts.Rent }, 400, 'A gift must post to an Income account'],
    [{ deposit_account_id: accounts.Card }, 400, 'The money has to go to a bank account or other asset'],
    [{ donor_id: 999_999 }, 404, 'Donor not found'],
  ];
  // Each case spoils one field of an otherwise valid gift, so the refusal can only come from that
  // field.
  for (const [fields, status, error] of cases) await expectRefusal(give(ann, fields), status, error);

  const { contribution, transaction_id } = given.body;
  // The order matters: the entry can't be deleted while the gift owns it, and removing the gift is
  // what sets it free for the last step.
  await expectRefusal(books.delete(`/api/transactions/${transaction_id}`), 400, /belongs to gift/);
  const removed = await books.delete(`/api/contributions/${contribution.id}`);
  assert.deepEqual(removed.body, { success: true, transaction_id });
  // The piano is the one gift left, hence a count of 1 beside a total of 0.00.
  assert.deepEqual(await listed(), [['Ann', '0.00', 1]]);
  assert.equal((await books.delete(`/api/transactions/${transaction_id}`)).status, 200, 'It is a plain entry now');
});

test('money that is in the books already becomes somebody’s gift, once', async () => {
  const { books, donor, book, listed } = await charity();
  const [ann, bob] = [await donor('Ann'), await donor('Bob')];
  const entry = await book('2026-02-03', 'Checking', 'Sales', 75);
  const attribute = (body: object) => books.post('/api/contributions/attribute', body);
  await expectRefusal(attribute({ donor_id: ann }), 400, 'transaction_id and donor_id are required');
  const first = (await attribute({ transaction_id: entry, donor_id: ann })).body.contribution;
  // No amount was sent, so the gift takes the total of the entry, and its date as well.
  assert.deepEqual([first.amount, first.contribution_date], ['75.00', '2026-02-03']);
  const second = (await attribute({ transaction_id: entry, donor_id: bob, amount: 0 })).body.contribution;
  // The second call rewrites the same gift, as the equal ids show. An amount of 0 that was sent
  // stays 0 and isn't replaced by the entry's 75.00.
  assert.deepEqual([second.id, second.donor_id, second.amount], [first.id, bob, '0.00']);
  // Brings the amount back to 75.00, so that the zeros after voiding are due to the void and not
  // to the 0 sent before.
  await attribute({ transaction_id: entry, donor_id: bob });
  await books.post(`/api/transactions/${entry}/void`);
  assert.deepEqual(await listed(), [
    ['Ann', '0.00', 0],
    ['Bob', '0.00', 0],
  ]);
});

test('nobody learns a colleague’s pay by calling it a gift', async () => {
  const { books, donor, book } = await charity();
  const pay = await book('2026-02-03', 'Rent', 'Checking', 75);
  // Written straight to the table, as the owner alone decides the refusal; no payroll run has to
  // exist.
  await query(
    "UPDATE transactions SET owner_type = 'payroll run', owner_id = 1, entity_type = 'employee' WHERE id = $1",
    [pay],
  );
  const gift = { transaction_id: pay, donor_id: await donor('Ann') };
  await expectRefusal(books.post('/api/contributions/attribute', gift), 400, /pays employees/);
});

test('a donor with a history is put aside instead of deleted', async () => {
  const { books, donor, give, listed } = await charity();
  const [ann, bob] = [await donor('Ann'), await donor('Bob')];
  await give(ann);
  const { deactivated, message } = (await books.delete(`/api/donors/${ann}`)).body;
  assert.equal(deactivated, true);
  assert.match(message, /^Donor has 1 recorded gift\(s\) and was deactivated/);
  assert.deepEqual((await books.delete(`/api/donors/${bob}`)).body, { success: true, deactivated: false });
  // An inactive donor disappears from the plain list but keeps name, total and count when asked
  // for.
  assert.deepEqual([await listed(''), await listed('?include_inactive=true')], [[], [['Ann', '100.00', 1]]]);
  await expectRefusal(books.post('/api/donors', { donor_name: ' ' }), 400, 'donor_name is required');
  await expectRefusal(books.patch(`/api/donors/${ann}`, {}), 400, 'No fields to update');
  await expectRefusal(books.delete('/api/donors/x'), 400, 'Invalid ID');
});
