/*
 * Runs offerings, members and funds through the HTTP routes of a test server and compares the
 * answers with what the database, the journal and the printed count sheet then hold. The tests
 * share one server and one registered owner, but they work in companies of their own, so balances
 * and ids of one test don't disturb another. Inside a test the order matters: a batch is saved,
 * posted, unposted and posted again, and each step relies on the state that the last one left.
 * Direct SQL sets up states such as a reconciled line without going through the routes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { readBalances } from '../../../../tools/testing/books.ts';
import { openChurch } from '../../../../tools/testing/church.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { orgLetterhead } from '../papers/org-paper.ts';
import { drawCountSheet } from './count-sheet.ts';
import { loadBatch } from './offerings.ts';

const owner = await (await startTestServer()).register();
const path = '/api/church/batches';

test('an offering is deposited by restriction and credited to its givers, as often as it is posted', async () => {
  // A new company starts with empty books, which is why the balances below can be compared as a
  // whole.
  const books = await owner.createCompany();
  // A required class has no field on a count.
  await books.put('/api/tracking-settings', { track_classes: true, track_locations: false });
  const { dimensions } = (await books.get('/api/tracking-dimensions')).body;
  await books.patch(`/api/tracking-dimensions/${dimensions[0].id}`, { is_required: true });
  const { bank, general, missions, building, member } = await openChurch(books);
  const [ann, bob] = [await member('Ann'), await member('Bob')];
  // The lines are chosen for their edges: a check number of 50 characters, an empty line without
  // giver or amount, and a method that doesn't exist.
  const count = {
    batch_date: '2026-03-01',
    description: 'Sunday',
    deposit_account_id: bank,
    loose_cash: 30,
    loose_cash_fund_id: general,
    counted_by_1: 'Eve',
    gifts: [
      { donor_id: ann, fund_id: general, amount: 100, method: 'check', check_number: '7'.repeat(50), memo: 'Tithe' },
      { donor_id: '', fund_id: general, amount: 0 },
      { donor_id: bob, fund_id: general, amount: 50, method: 'cash' },
      { donor_id: ann, fund_id: building, amount: 20, method: 'card' },
      { donor_id: bob, fund_id: missions, amount: 200, method: 'shells' },
    ],
  };
  const { body: batch } = await books.post(path, { ...count, request_key: 'the-count-of-sunday' });
  // Sending the same count with the same request key again must answer with the first batch
  // instead of saving a second one.
  assert.equal((await books.post(path, { ...count, request_key: 'the-count-of-sunday' })).body.id, batch.id);
  // The empty line at position 1 is gone, but the others keep the position they were sent with.
  // The check number is cut to 40 characters, and the unknown method has become 'check'.
  assert.deepEqual(
    batch.gifts.map((gift: any) => [gift.sort_order, gift.method, gift.check_number?.length ?? null]),
    [
      [0, 'check', 40],
      [2, 'cash', null],
      [3, 'card', null],
      [4, 'check', null],
    ],
  );
  // Cash is the loose 30 plus Bob's 50, checks are 100 + 200, and the card gift of 20 is other.
  // The loose cash is in the total of 400 but isn't counted as a gift.
  assert.deepEqual(batch.totals, { cash: 80, check: 300, other: 20, total: 400, gift_count: 4 });

  const post = () => books.post(`${path}/${batch.id}/post`);
  // Both requests start together. The second waits until the first lets go of the batch and then
  // finds it posted, so the money is deposited once. Which of the two wins is open, so the answers
  // are told apart by status.
  const answers = await Promise.all([post(), post()]);
  const posted = answers.find(({ status }) => status === 200)!.body;
  assert.equal(answers.find(({ status }) => status !== 200)!.body.error, 'Batch is already posted.');
  assert.deepEqual([posted.total, posted.transaction_ids.length], [400, 3]);
  const entries = await query(
    `SELECT description, reference_number, total_amount FROM transactions WHERE id = ANY ($1) ORDER BY id`,
    [posted.transaction_ids],
  );
  // There is one entry for each restriction: 100 + 50 + the loose 30 make 180 unrestricted, and
  // the building and missions gifts stand alone. All three carry the same reference.
  assert.deepEqual(
    entries.rows.map((entry) => Object.values(entry)),
    [
      ['Offering 2026-03-01 — Sunday (Unrestricted)', `OFF-${batch.id}`, '180.00'],
      ['Offering 2026-03-01 — Sunday (Building Fund)', `OFF-${batch.id}`, '20.00'],
      ['Offering 2026-03-01 — Sunday (Missions)', `OFF-${batch.id}`, '200.00'],
    ],
  );
  const inBooks = {
    'Business Checking': 400,
    'Tithes and Offerings': 180,
    'Missions Contributions': 200,
    'Building Fund Contributions': 20,
  };
  assert.deepEqual(await readBalances(books.companyId), inBooks);
  const giving = async (id: number) =>
    (await books.get(`/api/church/members/${id}/giving?year=2026`)).body.map((gift: any) => [gift.memo, gift.amount]);
  // Both gifts have the same date, so the later one comes first. The card gift has neither check
  // number nor memo, which leaves just the fund's name.
  assert.deepEqual(await giving(ann), [
    ['Building Fund', '20.00'],
    [`General Fund (check #${'7'.repeat(40)}) — Tithe`, '100.00'],
  ]);
  // The fund reports 100 + 50 = 150 from two gifts, although its income account above holds 180.
  const [fund] = (await books.get('/api/church/funds?year=2026')).body;
  assert.deepEqual([fund.ytd_total, fund.ytd_gifts], ['150.00', 2], 'Loose cash is nobody’s gift');
  const sheet = await books.get(`${path}/${batch.id}/count-sheet.pdf`);
  assert.match(sheet.headers.get('Content-Disposition')!, /^inline; filename="count-sheet-2026-03-01\.pdf"/);

  // While the batch is posted, neither it nor one of its journal entries can be changed from the
  // side; unposting is the way back.
  await expectRefusal(books.put(`${path}/${batch.id}`, count), 422, /is posted/);
  await expectRefusal(books.delete(`${path}/${batch.id}`), 422, /Only open/);
  await expectRefusal(books.delete(`/api/transactions/${posted.transaction_ids[0]}`), 400, /belongs to offering OFF-/);
  // Marking the lines of one entry out of three is enough to keep the whole batch from being
  // unposted.
  await query('UPDATE transaction_entries SET is_reconciled = 2 WHERE transaction_id = $1', [
    posted.transaction_ids[2],
  ]);
  await expectRefusal(books.post(`${path}/${batch.id}/unpost`), 422, /has been reconciled/);
  // The leftover reconciliation_batch_id must not count: the mark of 2 is what blocks, and it is
  // gone.
  await query(
    "UPDATE transaction_entries SET is_reconciled = 0, reconciliation_batch_id = '5' WHERE transaction_id = $1",
    [posted.transaction_ids[2]],
  );
  assert.equal((await books.post(`${path}/${batch.id}/unpost`)).status, 200, 'What was unticked again is free');
  // Unposting takes back both sides, the balances in the journal and the gifts in the giver's
  // history.
  assert.deepEqual([await readBalances(books.companyId), await giving(ann)], [{}, []]);
  const again = (await post()).body;
  // Posting again writes new entries with higher ids instead of reviving the old ones, and the
  // balances come out the same.
  assert.ok(again.transaction_ids[0] > posted.transaction_ids[2]);
  assert.deepEqual(await readBalances(books.companyId), inBooks);
});

test('the count sheet says what the counters sign', async () => {
  const books = await owner.createCompany('Grace Church');
  const { bank, general, member } = await openChurch(books);
  // The envelope number is sent with spaces around it, and the sheet below has to show it as 12.
  const gifts = [
    { donor_id: await member('Ann', { envelope_number: ' 12 ' }), fund_id: general, amount: 5, method: 'cash' },
  ];
  // Only the first counter is named, so the sheet must end with an unnamed line for the second.
  const count = { batch_date: '2026-03-01', deposit_account_id: bank, gifts, counted_by_1: 'Eve' };
  const { id } = (await books.post(path, count)).body;
  const batch = (await loadBatch(books.companyId, id))!;
  const [page] = await readPdf(await drawCountSheet(await orgLetterhead(books.companyId), batch));
  assert.match(page!, /^Grace Church\nOffering Count Sheet\nMar 1, 2026\n/);
  // The pattern [\s\S]* also runs across line breaks, so the test doesn't depend on what stands
  // between the gift and the total.
  assert.match(page!, /12 Ann General Fund Cash \$5\.00[\s\S]*Total \$5\.00\nEve, counter 1\nCounter 2$/);
});

test('what a count lacks is said before anything is posted', async () => {
  const books = await owner.createCompany();
  const { bank, general, member } = await openChurch(books);
  const ann = await member('Ann');
  // Each case spoils one field of a count that could otherwise be posted. Zero loose cash makes
  // the batch empty, because these counts have no gifts.
  const cases: [fields: object, error: string][] = [
    [{ deposit_account_id: null }, 'Choose the bank account this offering is deposited to.'],
    [{ loose_cash: 0 }, 'The batch is empty.'],
    [{ loose_cash_fund_id: null }, 'Choose which fund the loose plate cash goes to.'],
  ];
  for (const [fields, error] of cases) {
    const count = { deposit_account_id: bank, loose_cash: 5, loose_cash_fund_id: general, ...fields };
    const { id } = (await books.post(path, count)).body;
    await expectRefusal(books.post(`${path}/${id}/post`), 400, error);
    // Just an open batch can be deleted, so this success also shows that the refused posting left
    // the status alone.
    assert.equal((await books.delete(`${path}/${id}`)).status, 200);
  }
  // A negative sum is refused on saving already, while the gaps above may be saved and matter
  // first on posting.
  await expectRefusal(books.post(path, { loose_cash: -1 }), 400, 'Loose cash cannot be negative');
  const stranger = await openChurch(await owner.createCompany());
  // The giver belongs to this company and the fund to another, so the refusal has to name the
  // fund.
  const foreign = [{ donor_id: ann, fund_id: stranger.general, amount: 1 }];
  await expectRefusal(
    books.post(path, { gifts: foreign }),
    400,
    `Fund #${stranger.general} does not belong to this company`,
  );

  const count = { batch_date: '2026-01-31', deposit_account_id: bank, loose_cash: 5, loose_cash_fund_id: general };
  const { id } = (await books.post(path, count)).body;
  assert.equal((await books.post(`${path}/${id}/post`)).status, 200);
  // The batch is posted before its month is locked. Its date equals the lock date, so the test
  // also shows that the locked period includes that last day.
  await books.put('/api/settings/lock-date', { lock_date: '2026-01-31' });
  await expectRefusal(books.post(`${path}/${id}/unpost`), 403, /lock date/);
});

test('a first visit gives a church its funds once, and members share no envelope', async () => {
  const books = await owner.createCompany();
  // Three first visits at once must end with one set of four funds, not with several.
  const lists = await Promise.all([1, 2, 3].map(() => books.get('/api/church/funds')));
  const names = ['General Fund', 'Missions', 'Building Fund', 'Benevolence'];
  for (const { body } of lists)
    assert.deepEqual(
      body.map((fund: any) => fund.name),
      names,
    );
  const { body } = await books.get('/api/donor-restrictions');
  // Four funds come with three restrictions, as the general one has none. A restriction that a
  // fund uses can't be deleted.
  assert.equal(body.restrictions.length, 3);
  await expectRefusal(books.delete(`/api/donor-restrictions/${body.restrictions[0].id}`), 409, /Gifts to the fund/);
  const camp = (await books.post('/api/church/funds', { name: 'Camp', restricted: true })).body;
  assert.equal(camp.sort_order, 5);
  await expectRefusal(books.post('/api/church/funds', { name: 'Camp' }), 409, 'A fund with that name already exists');
  const accounts = (await books.get('/api/accounts')).body;
  // Rent is an expense account, so a fund can't credit its gifts to it.
  const rent = accounts.find((account: any) => account.account_name === 'Rent').id;
  const odd = { name: 'Odd', income_account_id: rent };
  await expectRefusal(books.post('/api/church/funds', odd), 400, 'A fund must post to an Income account');

  const members = '/api/church/members';
  const ann = (await books.post(members, { donor_name: ' Ann ', envelope_number: ' 7 ', email: 'Ann@Example.org' }))
    .body;
  assert.deepEqual([ann.donor_name, ann.envelope_number, ann.statement_delivery], ['Ann', '7', 'email']);
  const taken = 'Envelope #7 already belongs to Ann';
  await expectRefusal(books.post(members, { donor_name: 'Bob', envelope_number: '7' }), 409, taken);
  const bob = (await books.post(members, { donor_name: 'Bob' })).body;
  assert.equal(bob.statement_delivery, 'print');
  // The number is compared after trimming, so a leading space doesn't get Bob past Ann's claim.
  await expectRefusal(books.patch(`${members}/${bob.id}`, { envelope_number: ' 7' }), 409, taken);
  // Ann may send her own number along with another change.
  assert.equal((await books.patch(`${members}/${ann.id}`, { envelope_number: '7', phone: '555-0100' })).status, 200);
  // An inactive member gives up the claim to the envelope. Once Bob has it, Ann can't be made
  // active again with the same number.
  await books.patch(`/api/donors/${ann.id}`, { is_active: false });
  assert.equal((await books.patch(`${members}/${bob.id}`, { envelope_number: '7' })).status, 200);
  await expectRefusal(books.patch(`/api/donors/${ann.id}`, { is_active: true }), 409, /Somebody else has/);
  const found = async (query: string) =>
    (await books.get(`${members}?${query}`)).body.map((each: any) => each.donor_name);
  // Both searches match Ann's email, whatever the case of the letters. She is inactive by now, so
  // the first one finds nobody.
  assert.deepEqual([await found('q=example'), await found('q=EXAMPLE&include_inactive=true')], [[], ['Ann']]);
});

test('the deposit that the bank shows is found in the books, although they have an entry for each restriction', async () => {
  const { books, bring, act, post, states } = await openReview(owner);
  const { bank: deposit_account_id, general, building, member } = await openChurch(books, 'Checking');
  await query('UPDATE accounts SET is_bank_account = TRUE WHERE id = $1', [deposit_account_id]);
  const donor_id = await member('Ann');
  // Two funds with different restrictions give two journal entries of 60, while the bank shows one
  // deposit of 120.
  const gifts = [general, building].map((fund_id) => ({ donor_id, fund_id, amount: 60 }));
  const { body: batch } = await books.post(path, { batch_date: '2027-01-03', deposit_account_id, gifts });
  assert.equal((await books.post(`${path}/${batch.id}/post`)).status, 200);
  // The first line equals the sum of both entries. The second equals just one of them and must not
  // be matched, and the third comes when the deposit already has its match.
  await bring('Checking', [
    ['2027-01-04', 120, 'Counter deposit'],
    ['2027-01-04', 60, 'Rent of the hall'],
    ['2027-01-05', 120, 'Another deposit'],
  ]);
  assert.equal((await post('detect-existing')).body.matchesFound, 1);
  assert.equal((await act('confirm-existing', 'Counter deposit', { action: 'confirm' })).status, 200);
  // The confirmed line counts as imported, and the other two are left for somebody to decide.
  assert.deepEqual(Object.values(await states()), ['imported', 'needs_review', 'needs_review']);
});
