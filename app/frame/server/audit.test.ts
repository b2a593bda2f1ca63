/*
 * Runs the audit log against a test server and its database: entries are written by the server's
 * own functions and read back mostly through its routes. The tests share one owner, one company
 * and one log, and depend on their order. The first counts the company's whole log, so it has to
 * come before the others add rows; these filter by kind of record to count just their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { auditChange, logAuditEvent } from './audit.ts';
import { query, transaction } from './database.ts';

const server = await startTestServer();
const owner = await server.register('owner');
const books = await owner.createCompany();
const others = await owner.createCompany();
// Whatever the setup above has logged would be counted in the totals below.
await query('DELETE FROM accounting_audit_log');

const summaries = (entries: any[]) => entries.map((entry) => entry.changes?.summary);
const search = async (filters: string) => (await books.get(`/api/audit-log?${filters}`)).body;

test('changes are found by who, what and when, within their company', async () => {
  const write = (userId: number, type: string, id: number | null, summary: string, companyId = books.companyId) =>
    logAuditEvent(companyId, userId, type, id, 'update', { summary }, '192.0.2.7');
  await write(owner.userId, 'customer', 7, 'Customer renamed');
  await write(-1, 'account', 7, 'Account renamed by a remote accountant');
  await write(owner.userId, 'account', 8, 'Account of another company', others.companyId);
  await write(owner.userId, 'lock_date', null, 'Late in the evening');
  // Half a second before midnight tells whether an end date takes in its whole day. It also makes
  // the entry written last the oldest, so it closes the list, which has the newest first.
  await query("UPDATE accounting_audit_log SET created_at = '2024-03-31 23:59:59.5' WHERE entity_type = 'lock_date'");
  // Nobody's company: the database refuses the row and the caller notices nothing.
  await write(owner.userId, 'account', 9, 'Never stored', 0);

  const { entries, ...page } = await search('');
  // Five were written: one belongs to the other company and one was refused, which leaves three.
  assert.deepEqual(page, { total: 3, limit: 100, offset: 0 });
  assert.deepEqual(summaries(entries), [
    'Account renamed by a remote accountant',
    'Customer renamed',
    'Late in the evening',
  ]);
  // The -1 is stored as null, so no user is found for it, while the entry itself stays in the
  // list.
  const [remote, local] = entries;
  assert.deepEqual([remote.user_id, remote.username, remote.user_email], [null, null, null]);
  assert.deepEqual([local.username, local.user_email, local.ip_address], ['owner', 'owner@example.com', '192.0.2.7']);

  assert.deepEqual(summaries((await search('end_date=2024-03-31&start_date=2024-03-31')).entries), [
    'Late in the evening',
  ]);
  assert.equal((await search('end_date=2024-03-30')).total, 0);
  assert.equal((await search(`user_id=${owner.userId}&entity_type=customer&entity_id=7&action=update`)).total, 1);
  assert.deepEqual(summaries((await books.get('/api/audit-log/account/7')).body), [
    'Account renamed by a remote accountant',
  ]);
  assert.deepEqual((await books.get('/api/audit-log/kinds')).body, {
    entityTypes: ['account', 'customer', 'lock_date'],
    actions: ['update'],
  });
});

test('a long log comes in pages', async () => {
  await query(
    `INSERT INTO accounting_audit_log (company_id, entity_type, entity_id, action)
     SELECT $1, 'invoice', 5, 'update' FROM generate_series(1, 600)`,
    [books.companyId],
  );
  const { entries, total, limit } = await search('limit=1000&entity_type=invoice');
  // A limit above 500 is cut to 500 and the answer states the one applied; the total still counts
  // all 600 matches.
  assert.deepEqual([entries.length, total, limit], [500, 600, 500]);
  assert.equal((await search('limit=0&entity_type=invoice')).entries.length, 100);
  assert.equal((await search('offset=590&entity_type=invoice')).entries.length, 10);
  assert.equal((await books.get('/api/audit-log/invoice/5')).body.length, 50);
});

test('a change and its record are there together or not at all', async () => {
  const actor = { id: owner.userId, ip: '192.0.2.7' };
  const rename = (name: string, companyId = books.companyId) =>
    transaction(async (client) => {
      // The renamed company stays the same; only the record goes to companyId. With 0 the update
      // itself succeeds, and what fails is the insert of the record at the transaction's end.
      await client.query('UPDATE companies SET name = $2 WHERE id = $1', [books.companyId, name]);
      auditChange(client, companyId, actor, 'company', books.companyId, 'update', `Renamed to ${name}`);
    });
  await rename('Recorded');
  // Nobody's company: this record can't be written, as when the database is lost at that moment.
  await assert.rejects(rename('Unrecorded', 0), /foreign key/);
  const { rows } = await query('SELECT name FROM companies WHERE id = $1', [books.companyId]);
  assert.deepEqual(rows, [{ name: 'Recorded' }]);
  assert.deepEqual(summaries((await search('entity_type=company')).entries), ['Renamed to Recorded']);
});
