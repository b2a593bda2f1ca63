/*
 * Runs the statements against a test server with a real database: one test follows the amounts
 * from the recorded gifts to the text of the PDF, the other follows the mails through repeated and
 * simultaneous runs. Both start from a fresh church company, so their donors, gifts and counts
 * don't mix although they share one server and one owner. The steps within each test build on one
 * another and can't be reordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChurch } from '../../../../tools/testing/church.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { getContributionStatementData } from './statement-data.ts';
import { statementFileName } from './statement-mails.ts';
import { renderContributionStatementPdf } from './statement-pdf.ts';

const owner = await (await startTestServer()).register();
const path = '/api/contribution-statements';

/**
 * Opens a church with its own books and returns the helpers bound to it. The income account is
 * looked up by name, so the test depends on 'Tithes and Offerings' being in the chart of a new
 * church.
 */
async function parish() {
  const books = await owner.createCompany('Grace Church');
  const church = await openChurch(books);
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const income = accounts.find((account) => account.account_name === 'Tithes and Offerings')!.id;
  // The further fields come last, so they can replace a default such as the date as well as add to
  // it.
  const give = (donor_id: number, amount: number, further: object = {}) =>
    books.post('/api/contributions', {
      donor_id,
      amount,
      contribution_date: '2025-05-01',
      deposit_account_id: church.bank,
      income_account_id: income,
      ...further,
    });
  return { books, ...church, give };
}

test('a statement tells money from goods, and takes off what was received for each gift', async () => {
  const { books, member, give, general } = await parish();
  await books.put(`/api/companies/${books.companyId}`, {
    tax_id: '12-3456789',
    statement_signer_name: 'Eve Miller',
    statement_signer_title: 'Treasurer',
  });
  const ann = await member('Ann & Bob, Inc.', { city: 'Austin', state: 'TX', postal_code: '78701' });
  const dinner = { is_quid_pro_quo: true, goods_services_description: 'Dinner' };
  await give(ann, 100, { ...dinner, goods_services_fmv: 30 });
  // The dinner is worth more than the gift, so only 20 of the 50 may be taken off. Without that
  // cap the total taken off would be 80 instead of 50.
  await give(ann, 20, { ...dinner, goods_services_fmv: 50 });
  // Given through the church's own route to a fund, on the last day of the year: it proves that
  // December 31 is included and puts a fund name on paper.
  await books.post('/api/church/gifts', {
    donor_id: ann,
    fund_id: general,
    amount: 50,
    gift_date: '2025-12-31',
    deposit_account_id: (await books.get('/api/accounts')).body.find((each: any) => each.is_bank_account).id,
  });
  await give(ann, 900, { is_noncash: true, noncash_description: 'A piano' });
  // One day after the year, so it must be missing from every figure below.
  await give(ann, 7, { contribution_date: '2026-01-01' });
  const data = await getContributionStatementData(books.companyId, ann, 2025);
  const { totalCash, totalGoodsServices, deductibleTotal, anyQuidProQuo, giftCount } = data;
  // Money is 100 + 20 + 50 = 170, returns are 30 + 20 = 50, which leaves 120. The count of 4
  // includes the piano, though its 900 is in none of the sums.
  assert.deepEqual([totalCash, totalGoodsServices, deductibleTotal, anyQuidProQuo, giftCount], [170, 50, 120, true, 4]);
  // A run of other characters becomes a single hyphen, so ' & ' and ', ' shrink to one each and
  // the final full stop leaves one at the end.
  assert.equal(statementFileName(data), 'contribution-statement-2025-Ann-Bob-Inc-.pdf');
  const [page] = await readPdf(await renderContributionStatementPdf(data));
  for (const text of [
    /^Grace Church\nEIN: 12-3456789\n/,
    /Ann & Bob, Inc\.\nAustin, TX 78701/,
    /Dec 31, 2025 General Fund \$50\.00/,
    /Total \$170\.00/,
    /May 1, 2025 A piano\n/,
    /\$120\.00 of your gifts/,
    /other than intangible religious benefits\./,
    /Eve Miller\nTreasurer$/,
  ])
    assert.match(page!, text);
  // The recorded value of the piano must not show up anywhere on the page.
  assert.doesNotMatch(page!, /900/);
  await expectRefusal(books.get(`${path}/x/statement.pdf`), 400, 'Invalid donor id');
  // The donor exists, but not in the company that asks.
  await expectRefusal((await owner.createCompany()).get(`${path}/${ann}/statement.pdf`), 404, 'Donor not found');
});

test('everybody gets one statement by mail, however often it is asked for', async () => {
  const { books, member, give } = await parish();
  // One donor for each way through the sending: two who can be mailed, one with no wish stated,
  // one who wants mail but has no address, and one who wants nothing at all.
  const people = {
    Ann: { email: 'ann@example.org' },
    Bob: { email: 'bob@example.org' },
    Cay: {},
    Dan: { statement_delivery: 'email' },
    Eve: { statement_delivery: 'none', email: 'eve@example.org' },
  };
  for (const [name, fields] of Object.entries(people)) await give(await member(name, fields), 300);
  await give(await member('Fay'), 200);
  const preview = async (more = '') => (await books.get(`${path}/preview?year=2025${more}`)).body;
  // Five gifts of 300 and one of 200 make 1700. Only Dan lacks an address that is needed; Cay has
  // none either, but isn't to be mailed. Eve is counted although she gets no statement.
  assert.deepEqual((await preview()).summary, { donor_count: 6, total_cash: 1700, missing_email: 1, already_sent: 0 });
  assert.equal((await preview('&min_amount=250')).donors.length, 5);

  const send = () => books.post(`${path}/send`, { year: 2025 });
  // Sent before catchMail sets up a way to mail, so both mails fail and the three for print are
  // still reported.
  const { body: unsent } = await send();
  assert.deepEqual([unsent.sent_count, unsent.failed_count, unsent.print_count], [0, 2, 3]);
  assert.match(unsent.failed[0].error, /Set up your mail server/);
  const mails = await catchMail(books);
  // The outcome depends on timing: the second run either meets the lock and is refused, or starts
  // after the first has finished and finds nobody left. The checks below accept both, and the list
  // of mails proves that nobody got two.
  const [first, second] = await Promise.all([send(), send()]);
  const answers = [first, second].sort((a, b) => a.status - b.status);
  assert.equal(answers[0]!.body.sent_count, 2);
  if (answers[1]!.status !== 200) assert.match(answers[1]!.body.error, /being sent already/);
  else assert.equal(answers[1]!.body.sent_count, 0);
  assert.deepEqual(answers[0]!.body.needs_printing, [
    { donor_name: 'Cay', reason: 'prefers a printed statement' },
    { donor_name: 'Dan', reason: 'no email address' },
    { donor_name: 'Fay', reason: 'prefers a printed statement' },
  ]);
  assert.deepEqual(mails.flatMap((mail) => mail.to).sort(), ['ann@example.org', 'bob@example.org']);
  assert.match((await readPdf(mails[0]!.part('application/pdf')))[0]!, /Contribution Statement 2025/);
  // Whoever was missed is all that the next run sends to.
  await query("DELETE FROM contribution_statement_runs WHERE sent_to = 'bob@example.org'");
  // With his row gone Bob counts as not sent, while Ann's row still holds her back.
  assert.equal((await send()).body.sent_count, 1);
  assert.equal((await preview()).summary.already_sent, 2);
  const { runs } = (await books.get(`${path}/history?year=2025`)).body;
  // Bob's new row is the latest, so he comes first. The attempt without a mail server has left no
  // rows.
  assert.deepEqual(
    runs.map((run: any) => [run.donor_name, run.status]),
    [
      ['Bob', 'sent'],
      ['Ann', 'sent'],
    ],
  );
});
