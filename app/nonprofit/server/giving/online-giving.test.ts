import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { openChurch } from '../../../../tools/testing/church.ts';
import { addGateways, startGateways, type Thing } from '../../../../tools/testing/gateways.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { MemberGift } from '../../common/church.ts';
import type { GivingSettings, GivingSync, OnlineGift, RecurringGifts } from '../../common/online-giving.ts';

const gateways = await startGateways();
const pages = await startGivingHost();
const owner = await (await startTestServer()).register();

/** The maker's service for giving pages: it keeps what is published, and refuses when a test says so. */
async function startGivingHost() {
  // Both fields are shared with the tests: they read the latest page with published.at(-1) and set
  // refusal to make the next calls fail. A refused body is not kept, so published counts only what
  // was accepted.
  const host = { published: [] as any[], refusal: null as string | null };
  const server = createServer(async (request, response) => {
    const body = await json(request);
    if (host.refusal) return response.writeHead(500).end(JSON.stringify({ error: host.refusal }));
    host.published.push(body);
    return response.writeHead(200).end('{}');
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => server.close());
  // address() gives null until the server listens, so the port, which the system picks because 0
  // was asked for, can be read only after this event.
  await once(server, 'listening');
  process.env.GIVING_RELAY_BASE = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return host;
}

const readPage = async (books: CompanySession) => (await books.get('/api/church/giving')).body as GivingSettings;
const sync = async (books: CompanySession) => (await books.post('/api/church/giving/sync', {})).body as GivingSync;
const readGiving = async (books: CompanySession, member: number) =>
  ((await books.get(`/api/church/members/${member}/giving`)).body as MemberGift[]).map((gift) => gift.amount);
const readGifts = async (books: CompanySession) => (await books.get('/api/church/giving/gifts')).body as OnlineGift[];

/**
 * Each call makes a new company, so the gifts of one test never show in the books of another. The
 * given settings are spread last and win over the defaults. The returned page is the snapshot as
 * first published; later saves don't change it.
 */
async function openPage(settings: object = {}) {
  const books = await owner.createCompany();
  const church = await openChurch(books);
  await addGateways(books);
  const online_funds = [church.general, church.missions];
  await books.put('/api/church/giving', { presets: [50], offer_fee_coverage: false, online_funds, ...settings });
  const published = await books.post('/api/church/giving/publish', {});
  assert.equal(published.status, 200, JSON.stringify(published.body));
  return { books, church, page: pages.published.at(-1).snapshot };
}

/** Somebody gives over the page's link for $50. */
function give(page: any, fundId: number, giver: { name?: string; email?: string }): Thing {
  const { url } = page.funds.find((fund: { id: number }) => fund.id === fundId).amounts.one_time['50'].plain;
  // The page knows a link only by its url, while the gateway is paid by id, so the link is looked
  // up among everything the gateway holds.
  const link = [...gateways.things.values()].find((thing) => thing.url === url)!;
  const intent = gateways.pay(link.id).payment_intent as Thing;
  // Who gave is told by the billing details of the charge alone. An empty object makes a gift from
  // nobody known.
  intent.latest_charge.billing_details = giver;
  return intent;
}

test('the page shows each fund with its links, and follows the settings while it is live', async () => {
  const books = await owner.createCompany();
  const { general } = await openChurch(books);
  const publish = () => books.post('/api/church/giving/publish', {});
  await expectRefusal(publish(), 400, 'Turn on at least one fund for online giving first.');
  const save = (settings: object) => books.put('/api/church/giving', settings);
  // The text is split at its commas; "abc" and -5 are dropped and the rest sorted, which leaves
  // 25, 50 and 100.
  const saved = await save({ presets: '50,25,abc,-5,100', online_funds: [general] });
  assert.deepEqual(saved.body.config.presets, [25, 50, 100]);
  await expectRefusal(publish(), 400, /^Connect Stripe first/);
  await addGateways(books);
  // The first publish below makes 13 links: 3 amounts, times once or monthly, times plain or with
  // the fee, is 12, and the open amount adds one. The second makes none, as the links of the first
  // are used again.
  const before = pages.published.length;
  // Each amount once and monthly, plain and with the fee, and one whose amount the giver types.
  assert.deepEqual([(await publish()).body.links_created, (await publish()).body.links_created], [13, 0]);
  const { snapshot, publish_token: token } = pages.published.at(-1);
  assert.deepEqual(snapshot.funds[0].amounts.one_time['25'].fee_covered.charge, 26.03);

  // A save on a live page publishes it again by itself. No warning means that the host took it.
  assert.equal((await save({ headline: 'Give with joy', presets: [25] })).body.warning, undefined);
  assert.equal(pages.published.at(-1).snapshot.headline, 'Give with joy');
  assert.deepEqual(Object.keys(pages.published.at(-1).snapshot.funds[0].amounts.monthly), ['25']);
  // When the host refuses, the save still succeeds and carries the host's words as a warning. The
  // refusal must be cleared before the unpublish below, which calls the same host.
  pages.refusal = 'The service sleeps.';
  assert.match((await save({ headline: 'Give' })).body.warning, /The service sleeps/);
  pages.refusal = null;

  assert.equal((await books.post('/api/church/giving/unpublish', {})).status, 200);
  assert.deepEqual([pages.published.at(-1).is_live, (await readPage(books)).config.is_live], [false, false]);
  // This looks at every payment link in the shared gateways, including those for 50 and 100 that
  // the page no longer offers. A test placed before this one that leaves a page live would
  // therefore break it. String() lets the check hold for a stored boolean as well as for text.
  const links = [...gateways.things.values()].filter((thing) => thing.id.startsWith('plink'));
  assert.ok(
    links.every((link) => String(link.active) === 'false'),
    'old links take no more gifts',
  );
  await save({ headline: 'Later' });
  // Four bodies were accepted since the count was taken: two publishes, the save of "Give with
  // joy" and the unpublish. The refused save was not kept, and the save of "Later" sends nothing
  // because the page is no longer live.
  assert.equal(pages.published.length, before + 4);
  // The publish token goes to the host only; neither reading nor saving the settings may hand it
  // out.
  assert.ok(!JSON.stringify([await readPage(books), saved.body]).includes(token));
});

test('gifts get into the books once, less the fee, and on the record of whoever gave them', async () => {
  const { books, church, page } = await openPage();
  const ann = await church.member('Ann Lee', { email: 'Ann@Example.org' });
  // Name and letter case both differ from the member's record, so only a match by email that
  // ignores case can find Ann.
  give(page, church.missions, { name: 'A. Lee', email: 'ann@example.ORG' });
  give(page, church.general, {});
  // Two syncs at once compete for the same two payments. Together they must record 2, however they
  // share them, and the errors spread into the array must add nothing to it.
  const runs = await Promise.all([sync(books), sync(books)]);
  assert.deepEqual([runs[0]!.recorded + runs[1]!.recorded, ...runs.flatMap((run) => run.errors)], [2]);
  assert.equal((await sync(books)).recorded, 0);

  // The placeholder donor is made during the sync, after Ann, so it has the higher id and comes
  // first in descending order.
  const [unknown, known] = (await readGifts(books)).sort((a, b) => b.donor_id - a.donor_id);
  assert.deepEqual([known!.donor_id, known!.needs_donor_review, known!.fund_name], [ann, false, 'Missions']);
  assert.deepEqual([unknown!.member_name, unknown!.needs_donor_review], ['Online donor', true]);
  const { rows } = await query(
    `SELECT account_name, debit, credit, entity_name FROM transaction_entries line
     JOIN accounts ON accounts.id = account_id JOIN ch_online_gifts gift ON gift.transaction_id = line.transaction_id
     WHERE gift.id = $1 ORDER BY line.id`,
    [known!.id],
  );
  // The gift of 50.00 splits into 48.25 to be deposited and a fee of 1.75, while income is
  // credited in full. join() writes a null as nothing, hence the space at the end of the lines
  // without a name.
  assert.deepEqual(
    rows.map((line) => Object.values(line).join(' ')),
    [
      'Undeposited Funds 48.25 0.00 ',
      'Merchant Processing Fees 1.75 0.00 ',
      'Missions Contributions 0.00 50.00 Ann Lee',
    ],
  );
  // The restriction grows by the gross 50.00, not by the 48.25 that arrives.
  const restrictions = (await books.get('/api/donor-restrictions')).body.restrictions;
  assert.equal(restrictions.find((each: { name: string }) => each.name === 'Missions').remaining_balance, '50.00');

  // The unknown giver turns out to be Ann.
  const assign = `/api/church/giving/gifts/${unknown!.id}/assign-donor`;
  assert.equal((await books.post(assign, { donor_id: ann })).body.removed_placeholder, true);
  assert.deepEqual(await readGiving(books, ann), ['50.00', '50.00']);
  const { needs_review, gifts, total } = (await readPage(books)).stats;
  assert.deepEqual([needs_review, gifts, total], [0, 2, '100.00']);
});

test('what Stripe pays back leaves the books, the restriction and the giving record, once', async () => {
  const { books, church, page } = await openPage();
  const ann = await church.member('Ann Lee', { email: 'ann@example.org' });
  const payment = give(page, church.missions, { email: 'ann@example.org' });
  await sync(books);
  const state = async () => {
    const { restrictions } = (await books.get('/api/donor-restrictions')).body;
    const missions = restrictions.find((each: { name: string }) => each.name === 'Missions');
    return [(await readGifts(books))[0]!.status, missions.remaining_balance, ...(await readGiving(books, ann))];
  };
  // The refund is made at Stripe, past the application, which learns of it only by syncing. The
  // amount is in cents. Syncing twice shows that a refund is counted once: [1, 0].
  const refund = async (amount: number) => {
    await fetch(`${process.env.STRIPE_API_URL}/v1/refunds`, {
      method: 'POST',
      body: new URLSearchParams({ payment_intent: payment.id, amount: String(amount) }),
    });
    return [(await sync(books)).refunded, (await sync(books)).refunded];
  };
  // Of 50.00, 20.00 goes back and leaves 30.00, still a recorded gift. The other 30.00 then
  // empties it: the status turns to refunded and the member's giving list has no entry left, so
  // the state has two items instead of three.
  assert.deepEqual(await refund(2000), [1, 0]);
  assert.deepEqual(await state(), ['recorded', '30.00', '30.00']);
  assert.deepEqual(await refund(3000), [1, 0]);
  assert.deepEqual(await state(), ['refunded', '0.00']);
});

test('a gift that cannot be posted is told, and found again', async () => {
  const { books, church, page } = await openPage();
  // Read before the account is taken away, as it is needed to put it back further down.
  const income = (await books.get('/api/church/funds')).body.find((fund: { id: number }) => fund.id === church.general);
  give(page, church.general, { name: 'Bob' });
  await query('UPDATE ch_funds SET income_account_id = NULL WHERE id = $1', [church.general]);
  // The failure is reported in errors and doesn't fail the call. Nothing is recorded, so a later
  // sync can pick the same payment up again.
  const { recorded, errors } = await sync(books);
  assert.deepEqual(
    [recorded, errors],
    [0, [`$50.00 from Bob on ${todayLocal()}: Fund "General Fund" has no income account`]],
  );
  await query('UPDATE ch_funds SET income_account_id = $2 WHERE id = $1', [church.general, income.income_account_id]);
  // Nobody closes today; whoever does gets the gift on the first open day, and the giver theirs.
  const locked = await books.put('/api/settings/lock-date', { lock_date: todayLocal() });
  assert.ok(locked.status < 300, JSON.stringify(locked.body));
  assert.equal((await sync(books)).recorded, 1);
  // With today locked, the entry in the books is dated later than the contribution, which keeps
  // the day of giving.
  const { rows } = await query(
    `SELECT transaction_date > contribution_date AS moved FROM contribution_details gift
     JOIN transactions entry ON entry.id = transaction_id WHERE gift.company_id = $1`,
    [books.companyId],
  );
  assert.deepEqual(rows, [{ moved: true }]);
});

test('monthly gifts are recorded from their invoices, listed, and cancelled by the church that gets them', async () => {
  const { books, church } = await openPage();
  const metadata = (companyId: number) => ({
    cv_giving: '1',
    cv_company_id: String(companyId),
    cv_fund_id: String(church.general),
    cv_fee_covered: '0',
  });
  const price = { unit_amount: 4000, currency: 'usd' };
  const subscribe = (companyId: number, status: string) =>
    gateways.add('sub', {
      status,
      metadata: metadata(companyId),
      customer: { name: 'Cleo', email: 'cleo@example.org' },
      items: { data: [{ price, current_period_end: 1_900_000_000 }] },
    });
  const active = subscribe(books.companyId, 'active');
  const failing = subscribe(books.companyId, 'past_due');
  // Any company id other than the church's own will do. This gift must show neither in the list
  // nor be open to cancelling.
  const foreign = subscribe(books.companyId + 1, 'active');
  const intent = gateways.add('pi', { amount: 4000, amount_received: 4000, currency: 'usd', status: 'succeeded' });
  intent.latest_charge = gateways.add('ch', { balance_transaction: { fee: 146, currency: 'usd' }, amount_refunded: 0 });
  const invoice = gateways.add('in', {
    status: 'paid',
    customer_name: 'Cleo',
    customer_email: 'cleo@example.org',
    parent: { subscription_details: { subscription: active.id, metadata: active.metadata } },
  });
  // The invoice itself doesn't name its payment; this record ties it to the intent, from whose
  // charge the fee of 146 cents is read.
  gateways.add('inpay', { invoice: invoice.id, payment: { payment_intent: intent } });

  assert.deepEqual(await sync(books), { recorded: 1, refunded: 0, errors: [] });
  assert.equal((await sync(books)).recorded, 0);
  const [gift] = await readGifts(books);
  assert.deepEqual(
    [gift!.kind, gift!.subscription_id, gift!.gross, gift!.fee],
    ['recurring', active.id, '40.00', '1.46'],
  );

  const list = async () => (await books.get('/api/church/giving/recurring')).body as RecurringGifts;
  const listed = await list();
  assert.deepEqual(
    [listed.active.map((each) => each.id), listed.failing.map((each) => each.id)],
    [[active.id], [failing.id]],
  );
  // Both of the church's subscriptions are for 40.00, but the failing one doesn't count, or this
  // would be 80.
  assert.equal(listed.monthly_total, 40);
  const cancel = (id: string) => books.post(`/api/church/giving/recurring/${id}/cancel`, {});
  await expectRefusal(cancel(foreign.id), 404, 'Recurring gift not found');
  assert.equal((await cancel(active.id)).status, 200);
  assert.deepEqual((await list()).active, []);
});
