import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();

test('smoke', async () => {
  const anna = await server.register('Anna');
  const company = await anna.createCompany('Acme');
  console.log(await anna.get('/api/companies'), await company.get('/api/companies/current'), await anna.post('/api/companies/open', { companyId: company.companyId }));
  assert.equal((await anna.get('/api/validate-token')).status, 200);
});
