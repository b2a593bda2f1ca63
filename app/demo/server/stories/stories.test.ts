// Every company of the demo, most of them told for two months: its books are as sound as those that people keep.
import assert from 'node:assert/strict';
import test from 'node:test';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { readStatement } from '../../../../tools/testing/reports.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { copyCompany, groupAnew, holdStory } from '../copies.ts';
import { COASTAL_OUTFITTERS } from '../templates/businesses.ts';
import { GRACE_CHURCH } from '../templates/editions.ts';
import { TOWN_OF_MAPLEWOOD } from '../templates/organizations.ts';
import { TOLD_TEMPLATES } from '../templates/templates.ts';
import { tellStories } from '../told-stories.ts';

/**
 * One server and one registered user serve the tests below.
 */
const server = await startTestServer();
const owner = await server.register();
process.env.DEMO_MODE = 'true';

/** What an accountant sees at the first look: overdrawn accounts, goods that nobody has, taxes that nobody pays. */
async function checkPlausibility(companyId: number): Promise<void> {
  // The inner sum nets the movements of a day, the outer one adds the days up for each account.
  // With 100 in on Monday and 150 out on Tuesday, Tuesday is reported with -50. The order of
  // entries within a day has no effect.
  const { rows: overdrawn } = await query(
    `SELECT account_name, day, held FROM (
       SELECT account_name, transaction_date AS day,
         sum(sum(debit - credit)) OVER (PARTITION BY account.id ORDER BY transaction_date) AS held
       FROM transaction_entries line JOIN accounts account ON account.id = account_id
       WHERE line.company_id = $1 AND account_type = 'Bank' GROUP BY account.id, transaction_date
     ) days WHERE held < 0`,
    [companyId],
  );
  const { rows: missing } = await query(
    'SELECT product_id, quantity_on_hand FROM inventory_stock WHERE company_id = $1 AND quantity_on_hand < 0',
    [companyId],
  );
  // A balance above what was credited in the last 45 days must contain something older. With 900
  // credited in that time, a balance of 1000 is reported. Without recent credits the sum counts as
  // 0, so any positive balance is.
  const { rows: unpaid } = await query(
    `SELECT account_name, balance FROM accounts account
     WHERE company_id = $1 AND account_name LIKE '%Payroll Taxes Payable' AND balance > (
       SELECT COALESCE(sum(credit), 0) FROM transaction_entries
       WHERE account_id = account.id AND transaction_date > $2::date - 45
     )`,
    [companyId, todayLocal()],
  );
  // Compared together, so that a failure shows the rows of all three queries at once.
  assert.deepEqual({ overdrawn, missing, unpaid }, { overdrawn: [], missing: [], unpaid: [] });
}

async function checkBooks(companyId: number): Promise<void> {
  await checkPlausibility(companyId);
  await checkReview(companyId);
  await checkReceivables(companyId);
  await readPayables(companyId);
  await readStatement(companyId, 'balance-sheet', { asOfDate: todayLocal() });
}

/** Whose stories are told whole: the shop, whose shelves empty slowly, and the church, which has the least money. */
const wholeYears = [COASTAL_OUTFITTERS, GRACE_CHURCH];

for (const template of TOLD_TEMPLATES)
  test(`${template.name} has sound books`, async () => {
    // Set anew in each test before the story is told, so the length chosen for one company doesn't
    // carry over to the next.
    process.env.DEMO_MONTHS = wholeYears.includes(template) ? '12' : '2';
    await tellStories([template]);
    const { rows } = await query('SELECT company_id FROM demo_stories WHERE story = $1', [template.key]);
    // A story has a row for its main company and one for each fund: three funds make four rows.
    assert.equal(rows.length, 1 + (template.funds?.length ?? 0));
    for (const { company_id } of rows) await checkBooks(company_id);
  });

test('a copied town has its funds together again', async () => {
  // The ids leave the transaction when it is done, so the checks after it read copies that are
  // complete and already grouped.
  const ids = await transaction(async (client) => {
    const told = await holdStory(client, TOWN_OF_MAPLEWOOD.key);
    const actor = { id: owner.userId, ip: '' };
    const copies: number[] = [];
    // Copied one after another, so that each copy has the same position in its list as its
    // original in told, and groupAnew gets two lists that match.
    for (const company of told) copies.push(await copyCompany(client, company, actor));
    await groupAnew(client, told, copies, actor);
    return copies;
  });
  for (const id of ids) await checkBooks(id);
  const { body } = await owner.inCompany(ids[0]!).get('/api/funds');
  // Both lists are sorted the same way, as text, which is enough to compare them whatever order
  // the route answers in.
  assert.deepEqual(
    (body.funds ?? body).map((fund: { company_id: number }) => fund.company_id).toSorted(),
    ids.toSorted(),
  );
});
