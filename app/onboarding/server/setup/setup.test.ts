import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { businessTypes } from '../../common/plan.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const path = '/api/accounting-flow-wizard';
const ask = (business_type?: string) => books.post(path, { answers: { business_type }, business_description: 'Tiles' });
/**
 * Counts the rows of the whole table, so the tests compare a count before with one after instead
 * of expecting a fixed number.
 */
const countKept = async () => (await query('SELECT id FROM accounting_flow_wizard_submissions')).rowCount;

test('every kind of business has its template, and adding its accounts twice adds none', async () => {
  for (const [slug, name] of Object.entries(businessTypes)) {
    const { body } = await ask(slug);
    const { template } = (await books.get(`/api/accounting-flow-templates/${slug}`)).body;
    assert.equal(body.recommendations.template_used, template.name, name);
    // Run twice for each template: the first run must report no errors, the second must skip as
    // many accounts as the template has. Accounts pile up in one company, so templates that share
    // some are tried together too.
    const create = () => books.post('/api/accounts/bulk-create', { accounts: template.accounts });
    assert.deepEqual((await create()).body.errors, [], slug);
    assert.equal((await create()).body.summary.skipped, template.accounts.length);
  }
  // count(account_number) ignores nulls: accounts without a number form one group that counts 0
  // and is not taken for duplicates.
  const { rows } = await query(
    'SELECT account_number FROM accounts WHERE company_id = $1 GROUP BY 1 HAVING count(account_number) > 1',
    [books.companyId],
  );
  assert.deepEqual(rows, []);
});

test('without an analysis the first template that fits answers, and each plan is kept once', async () => {
  const before = await countKept();
  // Two ways to the same template: a missing kind matches the first one, while 'submarines'
  // matches none and falls back to it.
  for (const type of [undefined, 'submarines'])
    assert.equal((await ask(type)).body.recommendations.template_used, 'General business');
  assert.equal((await books.post(path, { answers: ['retail'] })).body.error, 'Answers object is required');
  // Three requests were sent, but the array was refused before the insert, so two rows are added.
  assert.equal((await countKept()) - before, 2);
  const { submissions } = (await books.get(`${path}/history`)).body;
  // The history stops at 10, and this test adds only two, so at least eight must be left from the
  // first test. The newest comes first, hence 'submarines'.
  assert.deepEqual([submissions.length, submissions[0].answers], [10, { business_type: 'submarines' }]);
  assert.deepEqual((await books.get(`${path}/saved-plan`)).body, { success: true, plan: null });
  assert.equal((await books.post(`${path}/accept-plan`, { plan_id: 4 })).status, 400);

  // This change stays in the shared database, so it has to come after the first test, which looks
  // templates up by slug.
  await query("UPDATE accounting_flow_templates SET is_active = false WHERE slug = 'farming'");
  const apply = (slug: string) => books.post(`/api/accounting-flow-templates/${slug}/apply`);
  assert.equal((await apply('farming')).status, 404);
  // Sent together on purpose: a counter that was read and then written back could lose one and end
  // at 1 instead of 2.
  await Promise.all([apply('retail'), apply('retail')]);
  const { templates } = (await books.get('/api/accounting-flow-templates')).body;
  assert.equal(templates.find((template: { slug: string }) => template.slug === 'retail').times_used, 2);
});

test('the cloud service analyses; what has not the shape of a plan counts as no analysis', async () => {
  const cloud = await startBankCloud();
  const plan = {
    workflow: { use_invoices: true, accounting_method: 'cash' },
    suggested_accounts: [{ name: 'Tiles', type: 'COGS' }],
    tips: ['Count them.'],
  };
  // A proper plan, a reply with status 200 but the wrong shape, and an error status. Only the
  // first may count as an analysis.
  const answers: [status: number, body: unknown, source: string][] = [
    [200, { plan }, 'ai'],
    [200, { plan: { workflow: {}, tips: 'none' } }, 'template'],
    [429, { error: 'Too many' }, 'template'],
  ];
  for (const [status, body, source] of answers) {
    cloud.services.set('wizard', () => ({ status, body }));
    const before = await countKept();
    const answer = await ask('trades');
    assert.equal(answer.body.source, source);
    // The plan must come through unchanged, with no products_services added, although that part is
    // missing from it.
    if (source === 'ai') assert.deepEqual(answer.body.recommendations, plan);
    assert.equal((await countKept()) - before, 1);
  }
  cloud.services.set('wizard', ({ path }) => ({ status: 403, body: { success: true, plan: { id: 7 }, path } }));
  assert.deepEqual((await books.get(`${path}/saved-plan`)).body, { success: true, plan: { id: 7 }, path: 'plan' });
  assert.equal((await books.post(`${path}/accept-plan`, { plan_id: 7 })).body.path, 'plan/accept');
});
