/*
 * Runs board packs end to end through the HTTP interface: making and refreshing editions, noticing
 * changed figures, reviewing notes, and sharing links. One server, owner, language model and
 * sharing relay serve all tests, and each test opens companies of its own to keep the books apart.
 * The tests steer the model and the relay by setting their fields, and whatever is set stays for
 * the tests that follow. Where a state can't be reached by request, or isn't shown in an answer,
 * they go to the ledger functions or the database directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { startLanguageModel } from '../../../../tools/testing/language-model.ts';
import { type Answer, type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { startSharingRelay } from '../../../../tools/testing/sharing-relay.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { closeFiscalYear } from '../../../ledger/server/year-end/year-end.ts';
import type { Pack, Revision } from '../../common/packs.ts';
import type { Share } from '../../common/shares.ts';
import { inOrder, sharingJob } from '../sharing/publishing.ts';
import { STANDARD_REPORTS } from './catalog.ts';

/**
 * Awaited at the top level, so that everything is up before the first test is registered. The
 * model is tied to the owner, whose companies the tests use.
 */
const server = await startTestServer();
const owner = await server.register();
const model = await startLanguageModel(owner);
const relay = await startSharingRelay();

/**
 * For requests that have to succeed; the body becomes the message of the failure, which shows the
 * refusal at once. Requests that are meant to fail are checked without it.
 */
async function done(answer: Promise<Answer>) {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

/**
 * The period that most tests generate; the usual bookings lie in it or in the month before.
 */
const september = { periodStart: '2026-09-01', periodEnd: '2026-09-30' };

/**
 * The figures that the tests count on: sales of 900 in August and 1200 in September, and rent of
 * 500 in September. That makes a net income of 900 for August and 700 for September.
 */
async function openCompany(name: string) {
  const books = await owner.createCompany(name);
  const { accounts } = await openBooks(books.companyId);
  // Two lines of the same amount, so every entry balances. It returns the entry, whose id is
  // needed for voiding.
  const book = (date: string, debit: number, credit: number, amount: number) =>
    createTransaction(books.companyId, null, { transaction_date: date }, [
      { account_id: debit, debit: amount },
      { account_id: credit, credit: amount },
    ]);
  await book('2026-08-15', accounts.Checking, accounts.Sales, 900);
  await book('2026-09-15', accounts.Checking, accounts.Sales, 1200);
  await book('2026-09-20', accounts.Rent, accounts.Card, 500);
  return { books, accounts, book };
}

/**
 * The language model is off unless a test asks for it, since settings are spread last and win.
 */
const createPack = async (books: CompanySession, settings: object): Promise<Pack> =>
  (await done(books.post('/api/boardroom/packs', { name: 'For the bank', ai_enabled: false, ...settings }))).pack;

const generate = async (books: CompanySession, pack: Pack, body: object = september): Promise<Revision> =>
  (await done(books.post(`/api/boardroom/packs/${pack.id}/generate`, body))).revision;

/**
 * Takes the first pack of the list, so it suits companies that have a single one.
 */
const listed = async (books: CompanySession): Promise<Pack> => (await done(books.get('/api/boardroom/packs'))).packs[0];

// Takes the keys from the catalogue itself, so a report that is added there is tested without a
// change here.
test('every report of the catalogue has its page, also in empty books', async () => {
  const { books } = await openCompany('All reports');
  const reports = STANDARD_REPORTS.map(({ key }) => key);
  const pack = await createPack(books, { reports, comparatives: ['prior_period', 'prior_year'] });
  const revision = await generate(books, pack);
  assert.deepEqual(
    revision.reports.map(({ key }) => key),
    reports,
  );
  // Two sections come before those of the reports, hence the slice.
  assert.deepEqual(
    revision.sections.slice(2).map(({ key }) => key),
    reports,
  );
  // The table model behind a page is read from the database, where the sections are stored with
  // it.
  const { rows } = await query('SELECT sections FROM board_pack_revisions WHERE id = $1', [revision.id]);
  const income = rows[0].sections.find(({ key }: { key: string }) => key === 'profit_loss').model;
  // One column for the period, one for each comparison, and the change against the prior period.
  assert.deepEqual(
    income.columns.map(({ label, sub }: { label: string; sub?: string }) => [label, sub].filter(Boolean).join(' ')),
    ['September 2026', 'August 2026', 'September 2025', 'Change vs August 2026'],
  );
  // Values follow the columns: sales of 1200 against 900 and 0 differ by 300 from August. Net
  // income is 1200 - 500 = 700, which is 200 below the 900 of August. Headings such as Income have
  // no values, so their label stands alone.
  assert.deepEqual(
    income.rows.map(({ label, values = [] }: { label: string; values?: number[] }) => [label, ...values].join(' ')),
    [
      ...['Income', 'Sales 1200 900 0 300', 'Total Income 1200 900 0 300', 'Gross Profit 1200 900 0 300', 'Expenses'],
      ...['Rent 500 0 0 500', 'Total Expenses 500 0 0 500', 'Net Income 700 900 0 -200'],
    ],
  );
  // Books without a single entry must still give a page for each report, not an error.
  const empty = await owner.createCompany('Nothing yet');
  const first = await generate(empty, await createPack(empty, { reports }));
  assert.equal(first.reports.length, reports.length);
});

// Follows one edition through a change, its reversal, the closing of the year, and a change after
// that. The two flags are checked as a pair each time, as the second depends on the period being
// closed.
test('a pack turns stale when its figures change, and red only when closed books did', async () => {
  const { books, accounts, book } = await openCompany('Changing');
  const pack = await createPack(books, { reports: ['profit_loss', 'ar_aging_summary'] });
  const { id } = await generate(books, pack);
  // Asks the list afresh on every call, so it compares the books as they are now with the latest
  // revision.
  const state = async () => {
    const { latest } = await listed(books);
    return [latest!.stale, latest!.closed_period_changed];
  };
  assert.deepEqual(await state(), [false, false]);
  // One entry the day after the period and one within it. The later one stays in the books, so
  // when voiding the other brings back [false, false], that also proves that October doesn't
  // count.
  await book('2026-10-01', accounts.Rent, accounts.Card, 1);
  const mistake = await book('2026-09-01', accounts.Rent, accounts.Card, 70);
  assert.deepEqual(await state(), [true, false]);
  await done(books.post(`/api/transactions/${mistake.id}/void`));
  // Voiding leaves the figures at what they were when the pack was generated, although there is
  // more in the journal than before.
  assert.deepEqual(await state(), [false, false], 'What was taken back is no change');
  await query('UPDATE transaction_entries SET is_reconciled = 2 WHERE company_id = $1', [books.companyId]);
  // September now lies in a closed year. From here on a difference has to raise both flags, while
  // the closing itself must raise none.
  await closeFiscalYear(books.companyId, { id: owner.userId, ip: '' }, '2026-12-31');
  assert.deepEqual(await state(), [false, false], 'Neither is closing the year');

  // Changed by SQL, past whatever guards closed books, and without any new entry. Rent moves from
  // the expenses to the cost of goods sold: gross profit falls from 1200 to 1200 - 500 = 700, and
  // net income stays at 700.
  await query('UPDATE accounts SET account_type = $2 WHERE id = $1', [accounts.Rent, 'Cost of Goods Sold']);
  assert.deepEqual(await state(), [true, true]);
  const { revision } = await done(books.get(`/api/boardroom/revisions/${id}`));
  assert.equal(revision.warnings[0], 'This period is closed, but its data has changed since this pack was generated.');
  // Refreshing adds a revision to the same edition. Its summary compares with the one before, and
  // the new one matches the books again.
  const refreshed = await done(books.post(`/api/boardroom/editions/${revision.edition_id}/refresh`));
  assert.deepEqual(refreshed.revision.change_summary.map(({ label, from, to }: any) => [label, from, to]).slice(0, 1), [
    ['Gross profit', 1200, 700],
  ]);
  assert.deepEqual(await state(), [false, false]);
  const { editions } = await done(books.get(`/api/boardroom/packs/${pack.id}/editions`));
  // The newest revision comes first. The old one is kept as it was, and stays stale.
  assert.deepEqual(
    editions[0].revisions.map(({ revision_no, stale }: any) => [revision_no, stale]),
    [
      [2, false],
      [1, true],
    ],
  );
});

// Two packs on the same books, one by accrual and one by cash, show that each is judged by its own
// basis. Taking a payment off its bill concerns the second alone.
test('on the cash basis, a payment that is taken off its bill changes closed books without an entry', async () => {
  const { books, accounts } = await openCompany('By cash');
  const { id: vendor_id } = await done(books.post('/api/vendors', { vendorName: 'Landlord' }));
  const items = [{ account_id: accounts.Rent, description: 'Rent', quantity: 1, unit_price: 300 }];
  const bill = await done(books.post('/api/bills', { vendor_id, bill_date: '2026-09-05', items }));
  // The bill of 300 is dated and paid within September, so at first it counts on both bases: 1200
  // - 500 - 300 = 400.
  const payment = { vendor_id, payment_date: '2026-09-20', payment_account_id: accounts.Checking };
  const allocations = [{ bill_id: bill.id, amount: 300 }];
  await done(books.post('/api/bill-payments/batch', { ...payment, allocations }));
  // Set after the bill and its payment are in, as both are dated before it. It closes September
  // without closing the year.
  await done(books.put('/api/settings/lock-date', { lock_date: '2026-09-30' }));
  const packs = [
    await createPack(books, { name: 'Accrual', reports: ['profit_loss'] }),
    await createPack(books, { name: 'Cash', reports: [{ key: 'profit_loss', filters: { accountingMethod: 'cash' } }] }),
  ];
  for (const pack of packs) await generate(books, pack);
  // The payment was made as a batch, so its own id is looked up by the bill.
  const { rows } = await query<{ id: number }>('SELECT id FROM bill_payments WHERE bill_id = $1', [bill.id]);
  // Gives one flag per pack; the comparisons below expect Accrual before Cash.
  const state = async () => {
    const list: Pack[] = (await done(books.get('/api/boardroom/packs'))).packs;
    return list.map(({ latest }) => latest!.closed_period_changed);
  };
  assert.deepEqual(await state(), [false, false]);
  await done(books.post(`/api/bill-payments/${rows[0]!.id}/unapply`));
  // The bill still stands, so accrual stays at 400. By cash the rent of 300 is no longer paid, and
  // net income rises to 700.
  assert.deepEqual(await state(), [false, true]);
  // Generating a period again continues its edition, which is why there is a summary of changes to
  // look at.
  const refreshed: Revision = (await done(books.post(`/api/boardroom/packs/${packs[1]!.id}/generate`, september)))
    .revision;
  assert.deepEqual(
    refreshed.change_summary.map(({ label, from, to }) => [label, from, to]),
    [['Net income (Profit and loss, filtered)', 400, 700]],
  );
});

// Covers two kinds of repetition: separate requests at the same moment, which each get a revision,
// and the same request sent twice, which must not.
test('many generate the same edition at once, and one who asks again gets the first answer', async () => {
  const { books } = await openCompany('Eager');
  const pack = await createPack(books, { reports: ['balance_sheet'] });
  // All six share one edition and get the numbers 1 to 6 without a gap or a double. They are
  // sorted because the answers may come in any order.
  const made = await Promise.all(Array.from({ length: 6 }, () => generate(books, pack)));
  assert.deepEqual(made.map(({ revision_no }) => revision_no).sort(), [1, 2, 3, 4, 5, 6]);
  assert.equal(new Set(made.map(({ edition_id }) => edition_id)).size, 1);
  // With a request_key, the second call returns the revision of the first instead of making an
  // eighth.
  const body = { ...september, request_key: 'the-same-click' };
  const [first, second] = [await generate(books, pack, body), await generate(books, pack, body)];
  assert.equal(first.id, second.id);
  // Half a period, a date of the figures before the period begins, and a 31 September, which has
  // the right form but is no day.
  const refusals = [
    [{ periodEnd: '2026-09-30' }, 'Pass both periodStart and periodEnd, or neither'],
    [{ ...september, asOf: '2026-08-31' }, 'asOf must be on or after the start of the period'],
    [{ periodStart: '2026-09-31', periodEnd: '2026-10-01' }, 'periodStart and periodEnd must be YYYY-MM-DD dates'],
  ] as const;
  for (const [asked, sentence] of refusals)
    assert.equal((await books.post(`/api/boardroom/packs/${pack.id}/generate`, asked)).body.error, sentence);
});

// Goes from the reply of the model to the printed page: notes start as drafts, hold up sharing,
// and appear once they are approved.
test('notes of the language model are shown when somebody has approved them', async () => {
  const { books } = await openCompany('Notes');
  // The balance sheet is closed to the model by ai: false, which matters for the third note below.
  const reports = ['profit_loss', { key: 'balance_sheet', ai: false }, 'close_status'];
  const pack = await createPack(books, { reports, ai_enabled: true, commentary_enabled: true });
  const note = (text: string, report_key = 'profit_loss') => ({ report_key, text });
  // Three notes go in and two come out, because the last is about the report without ai. The
  // markup in the second is there to test the escaping.
  const notes = [note('Sales grew.'), note('Rent <b>rose</b>.'), note('Of nobody', 'balance_sheet')];
  // The JSON sits between sentences, as models tend to answer, and has to be found in there.
  model.answer = () => ({ text: `Here it is: ${JSON.stringify({ insights: notes })} I hope it helps.` });
  const revision = await generate(books, pack);
  assert.deepEqual(
    revision.ai_insights.map(({ text, status }) => [text, status]),
    [
      ['Sales grew.', 'draft'],
      ['Rent <b>rose</b>.', 'draft'],
    ],
  );
  assert.ok(!revision.html.includes('Sales grew.'));
  const [sales, rent] = revision.ai_insights;
  const path = `/api/boardroom/revisions/${revision.id}`;
  // Refused with 409 while notes are undecided. The code and the revision_id tell the caller what
  // to review first.
  const shared = await books.post(`${path}/share`, {});
  assert.deepEqual([shared.status, shared.body.code, shared.body.revision_id], [409, 'review_required', revision.id]);
  // Two reviewers at once: neither undoes what the other has decided.
  await Promise.all([
    done(books.put(`${path}/insights`, { insights: [{ id: sales!.id, status: 'approved' }] })),
    done(books.put(`${path}/insights`, { insights: [{ id: rent!.id, status: 'approved' }] })),
  ]);
  // The line break is sent in the Windows form and expected back as a plain \n.
  await done(books.put(`${path}/commentary`, { commentary: 'A good\r\nmonth' }));
  const { revision: reviewed } = await done(books.get(path));
  // The approved note is on the page with its markup as text, so nothing that the model writes
  // becomes HTML.
  assert.ok(reviewed.html.includes('Rent &lt;b&gt;rose&lt;/b&gt;.') && reviewed.html.includes('A good\nmonth'));
  assert.ok(reviewed.ai_reviewed_at);
  // Blank text is refused and not taken as a wish to delete.
  const empty = await books.put(`${path}/insights`, { insights: [{ id: sales!.id, text: ' ' }] });
  assert.equal(empty.body.error, 'An insight cannot be empty. Delete it instead.');

  // A reply without any JSON costs the notes but not the pack: the revision is made and carries a
  // warning.
  model.answer = () => ({ text: 'No idea' });
  const second = await generate(books, pack);
  assert.ok(second.warnings.some((warning) => /the AI reply could not be read/.test(warning)));
});

// Follows two links through a lost answer, a relay that is down, a changed PIN and the deletion of
// the pack. One follows the latest revision, the other stays with the first.
test('a link shows the latest revision that was reviewed, and ends with its pack', async () => {
  const { books, accounts, book } = await openCompany('Shared');
  const pack = await createPack(books, { reports: ['balance_sheet'] });
  const revision = await generate(books, pack);
  const create = (body: object) => done(books.post(`/api/boardroom/revisions/${revision.id}/share`, body));
  const request = { label: 'Savings bank', pin: '2468', request_key: 'link-for-the-bank' };
  // The relay does its part but the answer gets lost, so the caller sees 503 although a link may
  // exist. Asking again with the same request_key must lead to that link and not to a second one.
  relay.losesAnswer = () => true;
  assert.equal((await books.post(`/api/boardroom/revisions/${revision.id}/share`, request)).status, 503);
  relay.losesAnswer = () => false;
  const { share }: { share: Share } = await create(request);
  assert.equal((await create(request)).share.id, share.id);
  assert.equal(relay.links.size, 1, 'One link, however often it was asked for');
  const { share: fixed }: { share: Share } = await create({ follow_latest: false, expiry: 'none' });
  // Gives the number of the revision that a visitor sees, or the HTTP status if there is none to
  // see. A page that names no revision counts as '1'.
  const shownBy = async ({ url }: Share, pin = '') => {
    const answer = await fetch(`${url}?pin=${pin}`);
    return answer.ok ? (/Revision (\d)/.exec(await answer.text())?.[1] ?? '1') : answer.status;
  };
  assert.deepEqual([await shownBy(share), await shownBy(share, '2468'), await shownBy(fixed)], [401, '1', '1']);

  // Another entry and another revision while the relay is down: generating must succeed although
  // nothing can be published.
  await book('2026-09-02', accounts.Rent, accounts.Card, 10);
  relay.isDown = true;
  const later = await generate(books, pack);
  // An empty job that takes its turn after the work already queued for the company. Once it is
  // through, the attempt to publish has been made, and the link can be checked without a race.
  await inOrder(books.companyId, async () => {});
  assert.equal(await shownBy(share, '2468'), '1');
  relay.isDown = false;
  // Nothing but this request comes between the return of the relay and the check, so asking for
  // the list is enough to catch up.
  const { shares } = await done(books.get(`/api/boardroom/packs/${pack.id}/shares`));
  // The newest share comes first, so the link for the bank is the second. Its two views are the
  // two openings with the right PIN; the refused one without a PIN isn't counted.
  const [, first] = shares;
  assert.deepEqual([first.published_revision_id, first.pending, first.view_count], [later.id, null, 2]);
  assert.deepEqual([await shownBy(share, '2468'), await shownBy(fixed)], ['2', '1']);

  await done(books.patch(`/api/boardroom/shares/${share.id}`, { pin: null }));
  assert.equal(await shownBy(share), '2');
  // Neither revoking a link nor deleting the pack may hang on the relay. Both succeed here, and
  // the links are left to be taken back later.
  relay.isDown = true;
  assert.equal((await done(books.delete(`/api/boardroom/shares/${fixed.id}`))).pending, true);
  await done(books.delete(`/api/boardroom/packs/${pack.id}`));
  relay.isDown = false;
  // A link that a restored backup knows nothing of.
  await query(`INSERT INTO board_pack_links (relay_token, created_at) VALUES ('link-9', now() - interval '1 day')`);
  // Live at the relay and known to board_pack_links, but without a row in board_pack_shares.
  relay.links.set('link-9', { ...relay.links.get('link-1')!, isRevoked: false });
  // One run has to take back all three: the revoked link, the one of the deleted pack, and the one
  // without a share.
  await sharingJob.run();
  assert.ok([...relay.links.values()].every(({ isRevoked }) => isRevoked));
  // Counts the whole table and not one company, so a link that any test leaves open would show up
  // here.
  assert.equal((await query('SELECT FROM board_pack_links')).rowCount, 0);
});

// Memorized reports are referred to by key and looked up when a pack is saved and generated, so
// the test also deletes one in between.
test('a pack holds memorized reports, and refuses what it could not show', async () => {
  const { books } = await openCompany('Memorized');
  const memorize = async (name: string, report_type: string, config = {}) =>
    (await done(books.post('/api/memorized-reports', { name, report_type, config }))).id;
  const income = await memorize('By cash', 'standard:income_statement', { accountingMethod: 'cash' });
  const trial = await memorize('Trial balance', 'standard:trial_balance');
  const key = `memorized:${income}`;
  // The key is given twice and kept once, and the scenario ids 5, 5, 7 become 5, 7. Repetitions
  // are dropped without a refusal.
  const pack = await createPack(books, {
    reports: [key, key, { key: 'scenario_comparison', filters: { scenario_ids: [5, 5, 7] } }],
  });
  // The filters of the memorized report stay empty here: its cash basis isn't copied into the
  // pack, yet the revision below shows it.
  assert.deepEqual(pack.reports, [
    { key, filters: {} },
    { key: 'scenario_comparison', filters: { scenario_ids: [5, 7] } },
  ]);
  const revision = await generate(books, pack);
  assert.ok(revision.html.includes('cash basis'));
  assert.equal(revision.figures[`${key}.net_income`]!.label, 'Net income (By cash)');
  // A report that has gone since the pack was saved doesn't stop generating; it is left out, and a
  // warning says so.
  await done(books.delete(`/api/memorized-reports/${income}`));
  assert.ok((await generate(books, pack)).warnings.some((warning) => warning.includes('left out')));
  // A type that can't be shown is refused on saving already, not when the pack is generated.
  const refused = await books.put(`/api/boardroom/packs/${pack.id}`, { reports: [`memorized:${trial}`] });
  assert.match(refused.body.error, /its report type has no pack renderer/);
  // Another user with a company of their own gets 404 for changing the pack and for reading the
  // revision, which doesn't give away that either exists.
  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.put(`/api/boardroom/packs/${pack.id}`, { name: 'Mine' })).status, 404);
  assert.equal((await stranger.get(`/api/boardroom/revisions/${revision.id}`)).status, 404);
});
