// Every company of the demo, told for two months: its books are as sound as those that people keep.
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
import { TOWN_OF_MAPLEWOOD } from '../templates/organizations.ts';
import { TOLD_TEMPLATES } from '../templates/templates.ts';
import { tellStories } from '../told-stories.ts';

const server = await startTestServer();
const owner = await server.register();
Object.assign(process.env, { DEMO_MODE: 'true', DEMO_MONTHS: '2' });

async function checkBooks(companyId: number): Promise<void> {
  await checkReview(companyId);
  await checkReceivables(companyId);
  await readPayables(companyId);
  await readStatement(companyId, 'balance-sheet', { asOfDate: todayLocal() });
}

for (const template of TOLD_TEMPLATES)
  test(`${template.name} has sound books`, async () => {
    await tellStories([template]);
    const { rows } = await query('SELECT company_id FROM demo_stories WHERE story = $1', [template.key]);
    assert.equal(rows.length, 1 + (template.funds?.length ?? 0));
    for (const { company_id } of rows) await checkBooks(company_id);
  });

test('a copied town has its funds together again', async () => {
  const ids = await transaction(async (client) => {
    const told = await holdStory(client, TOWN_OF_MAPLEWOOD.key);
    const actor = { id: owner.userId, ip: '' };
    const copies: number[] = [];
    for (const company of told) copies.push(await copyCompany(client, company, actor));
    await groupAnew(client, told, copies, actor);
    return copies;
  });
  for (const id of ids) await checkBooks(id);
  const { body } = await owner.inCompany(ids[0]!).get('/api/funds');
  assert.deepEqual(
    (body.funds ?? body).map((fund: { company_id: number }) => fund.company_id).toSorted(),
    ids.toSorted(),
  );
});
