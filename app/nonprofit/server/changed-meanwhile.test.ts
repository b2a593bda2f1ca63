/*
 * Saves five kinds of records twice with the same updated_at and expects the second save to be
 * refused. The records are made through the API first, so the stamp sent back is the one a reader
 * would hold. One table of cases drives one loop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChurch } from '../../../tools/testing/church.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';

const owner = await (await startTestServer()).register();

test('whoever saves second hears that a record isn’t the one they have read', async () => {
  const books = await owner.createCompany();
  const { bank, general, member } = await openChurch(books);
  const ann = await member('Ann');
  const count = { deposit_account_id: bank, gifts: [{ donor_id: ann, fund_id: general, amount: 5 }] };
  const allowance = { minister_name: 'Eve', tax_year: 2027, designated_amount: 9, resolution_date: '2026-12-01' };
  // A batch is replaced whole by PUT, so its change is the full count; the others send a single
  // field by PATCH.
  const made: [path: string, record: any, change: object, method: 'patch' | 'put'][] = [
    ['/api/church/batches', (await books.post('/api/church/batches', count)).body, count, 'put'],
    ['/api/church/members', (await books.get('/api/church/members')).body[0], { phone: '5' }, 'patch'],
    ['/api/donors', (await books.post('/api/donors', { donor_name: 'Bob' })).body.donor, { phone: '5' }, 'patch'],
    [
      '/api/donor-restrictions',
      (await books.post('/api/donor-restrictions', { name: 'Roof', restriction_type: 'purpose' })).body,
      { donor_name: 'Ann' },
      'patch',
    ],
    ['/api/church/housing', (await books.post('/api/church/housing', allowance)).body, { notes: 'Late' }, 'patch'],
  ];
  for (const [path, { id, updated_at }, change, method] of made) {
    const save = (): Promise<Answer> => books[method](`${path}/${id}`, { ...change, updated_at });
    // One after the other on purpose: the first save must finish and renew the stamp before the
    // second sends the old one.
    const [first, second] = [await save(), await save()];
    // The path is the message, so a failure names its route.
    assert.deepEqual([first.status, second.status, second.body.changedMeanwhile], [200, 409, true], path);
  }
});
