// Many people count, post and correct offerings, record gifts, spend and release what is restricted, void entries, and close and
// reopen the year at once, while gifts arrive over the giving page. Afterwards every view of a fund tells the same of it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChurch } from '../../../tools/testing/church.ts';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { openFunds } from '../../../tools/testing/funds.ts';
import { addGateways, startGateways, type Thing } from '../../../tools/testing/gateways.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReview } from '../../../tools/testing/review.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';
import type { ListedRestriction } from '../common/restrictions.ts';

/**
 * Lets a crowd of clients take random steps on the books of one company and then checks that
 * separate reckonings of the same money agree. Each client draws its steps from a table of named
 * actions, which share the church's funds, its batches and a map of payments at the gateways. A
 * step may be refused but may not fail in the server, and its first success is noted by name. Only
 * after the crowd has finished are payments, income, restrictions and reports compared, since
 * totals read earlier could change between two queries.
 */
const clients = 10;
/**
 * Steps in one call of work, counting those that find nothing to do.
 */
const stepsEach = 25;
const gateways = await startGateways();
const owner = await (await startTestServer()).register();

test('funds, giving records and statements agree whatever many clients do at once', async () => {
  const books = await owner.createCompany();
  const { accounts, sheet } = await openFunds(books);
  await query('UPDATE accounts SET is_bank_account = TRUE WHERE id = $1', [accounts.Checking]);
  const church = await openChurch(books, 'Checking');
  await addGateways(books);
  const members = [await church.member('Ann', { email: 'ann@example.org' }), await church.member('Bob')];
  // The Building Fund is left out here, so counted batches and online payments do not go to it.
  // Money is given to it by the gift step alone.
  const funds = [church.general, church.missions];
  const roof = church.fund('Building Fund');
  // Shared by all clients: a step counts as tried out once any one of them has had an answer below
  // 300 for it.
  const outcomes = new Set<string>();
  // Stays empty until work has built its table of steps. It lives out here because the callback
  // given to letCrowdWork reads it too.
  let names: string[] = [];

  // The seed steers what this client draws, but not what it meets: the state of the books depends
  // on what the others did in the meantime.
  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // An empty list gives undefined in spite of the exclamation mark, and callers whose list can
    // be empty have to allow for it, as batchOf and refund do.
    const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
    // Whole cents from 0.01 to 90.00: a draw of 0 gives 1 / 100, a draw of 8999 gives 9000 / 100.
    // Zero must not come up, since a gift in a batch has to be above it.
    const amount = () => (random(9000) + 1) / 100;
    // Two days lie in the year that close and reopen work on, one of them its very last, and two
    // lie after it. So the same step meets an open year at one time and a closed one at another.
    const day = () => pick(['2025-03-02', '2025-12-31', '2026-01-04', '2026-02-01']);
    // The status holds only for the moment of reading. Another client can post or unpost the same
    // batch before the caller's own request arrives, and that request may then be refused.
    const batchOf = async (status: string) => {
      const batches = (await books.get('/api/church/batches')).body as { id: number; status: string }[];
      return pick(batches.filter((batch) => batch.status === status))?.id ?? null;
    };
    // A step returns the answer that is to be judged, or undefined where there was nothing to work
    // on.
    const steps: Record<string, () => Promise<Answer | undefined>> = {
      // Each member gives once, to a fund drawn separately, and loose cash comes on top with a
      // fund of its own. Loose cash has no giver, which is why the check of income at the end adds
      // it from the batches.
      count: () => {
        const gifts = members.map((donor_id) => ({ donor_id, fund_id: pick(funds), amount: amount() }));
        const loose = { loose_cash: amount(), loose_cash_fund_id: pick(funds) };
        return books.post('/api/church/batches', {
          batch_date: day(),
          deposit_account_id: church.bank,
          gifts,
          ...loose,
        });
      },
      // Two clients may draw the same open batch. If both postings went through, its gifts would
      // stand twice in the books.
      post: async () => {
        const id = await batchOf('open');
        return id === null ? undefined : books.post(`/api/church/batches/${id}/post`);
      },
      // Has nothing to do until some batch has been posted, so it is not among the steps a client
      // begins with.
      unpost: async () => {
        const id = await batchOf('posted');
        return id === null ? undefined : books.post(`/api/church/batches/${id}/unpost`);
      },
      // What is given for the roof stays, so that its releases can be compared with it.
      gift: () =>
        books.post('/api/church/gifts', {
          donor_id: pick(members),
          fund_id: pick([...funds, roof.id]),
          amount: amount(),
          gift_date: day(),
          deposit_account_id: church.bank,
        }),
      // Debit 1 and credit 1 balance, and the entry names the roof's restriction. Spending thereby
      // competes with release for the same remaining balance.
      spend: () =>
        books.post('/api/transactions', {
          transaction_date: day(),
          donor_restriction_id: roof.donor_restriction_id,
          entries: [
            { account_id: accounts.Rent, debit: 1 },
            { account_id: accounts.Checking, credit: 1 },
          ],
        }),
      release: async () => {
        const path = `/api/donor-restrictions/${roof.donor_restriction_id}`;
        // The balance is read in one request and released in the next, and that gap is what is
        // tried out here. If 30 remain and two clients both read 30, only one release of 30 may
        // succeed; a second would leave -30, which the check for a balance below zero would catch.
        const { remaining_balance } = (await books.get(path)).body;
        return books.post(`${path}/release`, { amount: remaining_balance, release_date: '2026-02-01' });
      },
      // Money that is in the books already turns out to be a gift.
      attribute: async () => {
        // The entry credits the General Fund's income before any giver is known.
        const entry = await books.post('/api/transactions', {
          transaction_date: day(),
          entries: [
            { account_id: accounts.Checking, debit: 5 },
            { account_id: church.fund('General Fund').income_account_id, credit: 5 },
          ],
        });
        // Until this gift is attributed, the 5 count as income but not as given. An entry that
        // stayed so would break the comparison of the two sums at the end.
        const gift = { transaction_id: entry.body.id, donor_id: pick(members) };
        return books.post('/api/contributions/attribute', gift);
      },
      void: async () => {
        // Looks in the database itself for one entry of a donor that is not voided, has no owner
        // and is not a journal entry. Without an ORDER BY any such entry may come back, and two
        // clients may get the same one.
        const { rows } = await query<{ id: number }>(
          `SELECT id FROM transactions WHERE company_id = $1 AND entity_type = 'donor' AND owner_type IS NULL AND NOT is_voided
             AND transaction_type IS DISTINCT FROM 'Journal Entry' LIMIT 1`,
          [books.companyId],
        );
        // Without a matching row this gives undefined, and the loop passes on to the next step.
        return rows[0] && books.post(`/api/transactions/${rows[0].id}/void`, {});
      },
      // Closing can fall between any two requests of another client, even between the entry and
      // its attribution in the attribute step.
      close: () => books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' }),
      reopen: () => books.delete('/api/accounting/close-year/2025-12-31'),
      online: () => {
        // Ties the payment to this company and to one of its funds. The numbers are turned into
        // text because metadata at Stripe holds strings.
        const metadata = {
          cv_giving: '1',
          cv_company_id: String(books.companyId),
          cv_fund_id: String(pick(funds)),
          corvanta: '1',
        };
        // Stripe counts in cents: 100 to 9099 here, which is 1.00 to 90.99. The least payment is
        // thus larger than the partial refund of 50 cents.
        const cents = random(9000) + 100;
        const intent = gateways.add('pi', { amount: cents, amount_received: cents, currency: 'usd', metadata });
        // The payer is either Ann, whose address is known from the start, or an address made from
        // the seed, which comes back whenever this client draws it again. So gifts of known and of
        // new givers are mixed.
        intent.latest_charge = gateways.add('ch', {
          balance_transaction: { fee: 30, currency: 'usd' },
          billing_details: { email: pick(['ann@example.org', `${seed}@example.org`]) },
          amount_refunded: 0,
        });
        // Nothing is awaited between adding the payment and this line, so no other client of this
        // process can start a sync while the payment is only half made.
        intent.status = 'succeeded';
        // Syncs of several clients can overlap and come upon the same new payment. The count after
        // the crowd's work shows whether it was booked more than once.
        return books.post('/api/church/giving/sync', {});
      },
      refund: async () => {
        // The map holds charges and refunds as well, so payments are told apart by the start of
        // their id. It is common to all clients, so one may refund what another has paid.
        const paid = [...gateways.things.values()].filter((thing) => thing.id.startsWith('pi_'));
        const intent: Thing | undefined = pick(paid);
        // Leaves out a payment that has been refunded before, even in part. Each is therefore
        // refunded once at most, and amount_refunded cannot exceed the amount.
        if (!intent || intent.latest_charge.amount_refunded > 0) return undefined;
        // Either everything goes back or 50 cents. Of a payment of 2500 cents, 0 or 2450 are kept.
        intent.latest_charge.amount_refunded = random(2) ? intent.amount : 50;
        // The refund is added as a thing of its own, besides the new sum on the charge, before the
        // sync is asked for.
        gateways.add('re', { object: 'refund', payment_intent: intent.id });
        return books.post('/api/church/giving/sync', {});
      },
    };
    // Every call sets the same names, so it does no harm that clients overwrite each other's list.
    names = Object.keys(steps);
    for (let step = 0; step < stepsEach; step += 1) {
      // The first four steps only count, post and give, so that later ones such as unpost, release
      // and void are more likely to find something to work on.
      const name = step < 4 ? pick(['count', 'post', 'gift']) : pick(names);
      const answer = await steps[name]!();
      if (!answer) continue;
      // A refusal such as 400 or 409 is a proper answer where another client was quicker or the
      // year is closed. From 500 on the test fails, with the step's name and the answer in the
      // message.
      assert.ok(answer.status < 500, `${name}: ${JSON.stringify(answer.body)}`);
      if (answer.status < 300) outcomes.add(name);
    }
  };
  // The callback lists the steps that have not succeeded for anybody so far, reading both shared
  // variables afresh at each call.
  await letCrowdWork(clients, work, () => names.filter((name) => !outcomes.has(name)));

  // Every payment is booked once, and what was paid back is taken off.
  assert.deepEqual((await books.post('/api/church/giving/sync', {})).body.errors, []);
  // The gateways' own list is the measure here, and it is taken after the last sync, when no
  // client adds payments any more.
  const payments = [...gateways.things.values()].filter((thing) => thing.id.startsWith('pi_'));
  const online = await query<{ count: number; kept: string }>(
    'SELECT count(*), sum(gross - refunded) AS kept FROM ch_online_gifts WHERE company_id = $1',
    [books.companyId],
  );
  // Adds up whole cents and leaves the division by 100 to the end, so no rounding errors gather.
  // Payments of 2500 with 50 paid back and of 1000 in full give 3450, which is 34.50.
  const kept = payments.reduce((sum, intent) => sum + intent.amount - intent.latest_charge.amount_refunded, 0);
  // The count finds a payment booked twice or not at all; the sum finds a refund that was missed
  // or taken off twice. Fees play no part, as both sides reckon with the gross.
  assert.deepEqual([online.rows[0]!.count, Number(online.rows[0]!.kept)], [payments.length, kept / 100]);

  // The income of all funds is what was credited to givers, and loose cash.
  const { rows } = await query<{ income: string; given: string }>(
    `SELECT
       (SELECT sum(credit - debit) FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id
        WHERE account_id IN (SELECT income_account_id FROM ch_funds WHERE company_id = $1)
          AND NOT is_voided AND void_transaction_id IS NULL AND owner_type IS DISTINCT FROM 'year closing') AS income,
       (SELECT sum(amount) FROM contribution_details WHERE company_id = $1 AND NOT is_voided)
         + (SELECT COALESCE(sum(loose_cash), 0) FROM ch_offering_batches WHERE company_id = $1 AND status = 'posted') AS given`,
    [books.companyId],
  );
  // Year closing entries are left out of the income because they would empty the accounts that are
  // summed. Voided entries and voided gifts drop out on either side, and open batches add no loose
  // cash. Without COALESCE, having no posted batch would turn the whole second sum into null. The
  // sums are compared as the database gives them, without rounding.
  assert.equal(rows[0]!.income, rows[0]!.given);

  // Released restrictions are asked for too, since the roof may have nothing left by now and still
  // has to be found in the list.
  const { restrictions } = (await books.get('/api/donor-restrictions?include_released=true')).body;
  const ofRoof = restrictions.find((each: ListedRestriction) => each.id === roof.donor_restriction_id);
  assert.ok(Number(ofRoof.remaining_balance) >= 0, 'No money is released twice');
  // The day lies far beyond every date used above, so that the statement takes in all that the
  // crowd booked.
  const position = (await books.get('/api/reports/statement-of-financial-position?asOf=2100-01-01')).body;
  const schedule = (await books.get('/api/reports/schedule-of-net-assets-by-restriction?include_released=true')).body;
  // The same money reached in two ways: as a total of net assets in the statement, and as the sum
  // of what remains of the restrictions in the schedule. Released ones are asked for there as
  // well, so that none is missing from its total.
  assert.equal(position.netAssets.with_donor_restrictions_temporary.total, schedule.grandTotal.remaining);
  for (const { id } of restrictions as ListedRestriction[])
    for (const day of ['2025-06-30', '2025-12-31', '2026-01-31', '2100-01-01']) await sheet(day, id);
  await checkReview(books.companyId);
});
