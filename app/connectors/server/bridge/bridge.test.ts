/*
 * Plays automation tools through a test relay and checks what the bridge makes of it. The tests
 * put subscriptions and commands into the relay, call runPass or processQueue by hand instead of
 * waiting for a schedule, and then read what the relay heard or got as results. Server, owner and
 * relay are shared, so what the relay has heard adds up from test to test. Each test therefore
 * works in companies of its own and tells its keys apart by prefix.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { processQueue, signPayload } from '../webhooks/deliveries.ts';
import { runPass } from './bridge.ts';

process.env.WEBHOOKS_TO_OWN_NETWORK = 'true';
const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * Returns the prefix, not the secret, because the relay files hooks and commands under it.
 */
async function createKey(books: CompanySession, scopes = 'read,write'): Promise<string> {
  const { key } = (await books.post('/api/integrations/api-keys', { name: 'Zapier', scopes })).body;
  // The route answers without waiting for the relay, so the key may arrive there a little later. A
  // hook or command set earlier would belong to a key the relay doesn't know.
  while (!relay.keys.some((each) => each.key_prefix === key.key_prefix)) await delay(5);
  return key.key_prefix;
}

test('a new customer starts a hook that was subscribed a moment ago', async () => {
  const books = await owner.createCompany();
  const prefix = await createKey(books);
  // This is the first key made in the file, hence the first in the relay's list. The relay gets
  // the company as text and never the secret.
  const [mirrored] = relay.keys;
  assert.deepEqual(
    [mirrored!.company_ref, mirrored!.revoked, 'secret' in mirrored!],
    [String(books.companyId), false, false],
  );
  // No pass is run between this subscription and the new customer, so the event must find the hook
  // without one.
  relay.hooks.set(prefix, ['customer.created']);
  await books.post('/api/customers', { customer_name: 'Harbour Hotel' });
  while (relay.heard.length === 0) {
    await processQueue();
    await delay(10);
  }
  const { key_prefix, event, timestamp, signature } = relay.heard[0]!;
  assert.deepEqual([key_prefix, event.type, event.data.customer_name], [prefix, 'customer.created', 'Harbour Hotel']);
  // The signature covers the exact text that was sent, so the parsed event has to turn back into
  // the same JSON.
  assert.equal(signature, signPayload(`of ${prefix}`, timestamp, JSON.stringify(event)));

  const endpoints = async () => (await books.get('/api/integrations/webhooks')).body.endpoints;
  assert.deepEqual(
    (await endpoints()).map((each: any) => [each.description, each.is_active]),
    [[`Automation bridge — ${prefix}`, true]],
  );
  // It takes none of the places for a company's own ones, whatever those are called.
  for (let number = 1; number <= 20; number += 1) {
    // The descriptions imitate the bridge's own, so an endpoint that was recognized by its
    // description would be miscounted here.
    const own = { url: `https://example.com/${number}`, description: `Automation bridge — ${number}` };
    assert.equal((await books.post('/api/integrations/webhooks', own)).status, 201);
  }
  // Without a subscription the pass must silence the bridge's endpoint and leave the company's 20
  // alone.
  relay.hooks.clear();
  await runPass('auto');
  assert.equal((await endpoints()).filter((each: any) => each.is_active).length, 20);
  relay.hooks.set(prefix, ['invoice.paid']);
  await runPass('auto');
  // All endpoints are counted here, active or not: 20 own ones and one for the bridge. A second
  // one made beside a silenced one would give 22.
  assert.equal((await endpoints()).length, 21);
});

test('a command is done once, though its result was lost, and within the rights of its key', async () => {
  const books = await owner.createCompany();
  const [prefix, reader] = [await createKey(books), await createKey(books, 'read')];
  const customer_id = (await books.post('/api/customers', { customer_name: 'Ann Lee', email: 'ann@lee.example' })).body
    .id;
  const invoice = { customer_id, invoice_date: '2026-12-30', items: [{ description: 'Work', unit_price: 100 }] };
  const created = relay.command(prefix, 'CREATE_INVOICE', invoice);
  // Only the report of this one command fails. The invoice is already made by then, which is the
  // moment when a repeated command would make another.
  relay.fate = (path) => (path === `bridge/commands/${created}/result` ? 'down' : undefined);
  await runPass('auto');
  assert.equal(relay.results.size, 0);
  relay.fate = () => undefined;
  await runPass('auto');
  const { status, http_status, result } = relay.results.get(created)!;
  assert.deepEqual([status, http_status], ['done', 201]);
  // A single invoice, with the id from the late report, proves that the second pass delivered the
  // result without doing the work again.
  const { rows } = await query('SELECT id FROM invoices WHERE company_id = $1', [books.companyId]);
  assert.deepEqual(rows, [{ id: result.id }]);

  const payment = {
    payment_date: '2026-12-31',
    payment_amount: 100,
    deposit_to_account_id: (await books.get('/api/accounts')).body.find((each: any) => each.account_type === 'Bank').id,
    applications: [{ invoice_id: result.id, amount_applied: 100 }],
  };
  const others = await owner.createCompany();
  // The owner of the key may change this customer in the other company; the key may not, and finds
  // nothing.
  const foreign = (await others.post('/api/customers', { customer_name: 'Not theirs' })).body.id;
  // Key, action, payload and the expected HTTP status, which is null where the action is unknown
  // and no request is made. The id with '/../../users' must not lead to another route, and a path
  // that begins with '//' must not lead to another server.
  const asked: [string, string, object, unknown][] = [
    [prefix, 'record_payment', { customer_id, ...payment }, 201],
    [prefix, 'record_payment', { customer_id, ...payment, process_gateway: true }, 403],
    [prefix, 'update_customer', { id: customer_id, phone: '555 0100' }, 200],
    [prefix, 'update_customer', { id: foreign, phone: '555 0100' }, 404],
    [prefix, 'update_customer', { id: `${customer_id}/../../users`, phone: '1' }, 403],
    [reader, 'create_customer', { customer_name: 'Nobody' }, 403],
    [reader, 'find_customer', { query: { search: 'ann' } }, 200],
    [reader, 'api_request', { path: '/api/customers?search=nobody', query: { includeInactive: true } }, 200],
    [reader, 'api_request', { path: '/api/integrations/api-keys' }, 403],
    [reader, 'api_request', { path: '//example.com/api/customers' }, 403],
    [reader, 'delete_everything', {}, null],
    ['cvk_live_unknown', 'find_customer', {}, 401],
  ];
  const ids = asked.map(([key, action, payload]) => relay.command(key, action, payload));
  // One pass takes all twelve commands, and a refused one must not hold up those after it.
  await runPass('auto');
  // The third argument prints the errors of all commands when a status differs.
  assert.deepEqual(
    ids.map((id) => relay.results.get(id)!.http_status),
    asked.map((each) => each[3]),
    JSON.stringify(ids.map((id) => relay.results.get(id)!.error)),
  );
  // The place is the row in the table above, counted from 0.
  const found = (place: number) =>
    relay.results.get(ids[place]!)!.result.map((each: any) => [each.customer_name, each.email, each.phone]);
  // Row 6 shows the phone number that row 2 set, so the earlier command was done first. Row 7
  // searches for 'nobody' and finds none, which also shows that the customer refused in row 5 was
  // not created.
  assert.deepEqual([found(6), found(7)], [[['Ann Lee', 'ann@lee.example', '555 0100']], []]);
  assert.equal(relay.results.get(ids[10]!)!.error, 'Unknown action "delete_everything".');

  // The bridge's header with a made-up value names no key, and without a token the request stays a
  // stranger's.
  const strange = await fetch(`${server.url}/api/customers`, { headers: { 'X-Corvanta-Bridge': '1' } });
  assert.equal(strange.status, 401);
});

test('whoever may no longer use a key hears of nothing through it', async () => {
  const books = await owner.createCompany();
  const manager = await books.addMember('manager');
  const [own, left] = [await createKey(books), await createKey(manager)];
  for (const prefix of [own, left]) relay.hooks.set(prefix, ['customer.created']);
  await runPass('auto');
  // The prefix is the last word of the bridge's description. Sorting makes the order of the
  // endpoints irrelevant.
  const listening = async () => {
    const { endpoints } = (await books.get('/api/integrations/webhooks')).body;
    return endpoints.flatMap((each: any) => (each.is_active ? [each.description.split(' ').at(-1)] : [])).sort();
  };
  assert.deepEqual(await listening(), [own, left].sort());
  // The manager's key is neither revoked nor expired. Its owner's departure is enough for the next
  // pass to silence it.
  await query('DELETE FROM company_users WHERE user_id = $1 AND company_id = $2', [manager.userId, books.companyId]);
  await runPass('auto');
  assert.deepEqual(await listening(), [own]);
  const { keys } = (await books.get('/api/integrations/api-keys')).body;
  const { id } = keys.find((key: any) => key.key_prefix === own);
  assert.equal((await books.delete(`/api/integrations/api-keys/${id}`)).status, 200);
  // No pass has run since the revocation: the route removes the endpoint itself, in the same
  // transaction.
  assert.deepEqual(await listening(), []);
  // The relay still holds the subscription, and a pass must not bring the endpoint back for a
  // revoked key.
  await runPass('auto');
  assert.deepEqual(await listening(), []);
});

test('two systems that write back what they hear from each other come to rest', async () => {
  const books = await owner.createCompany();
  const prefix = await createKey(books);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Ann Lee' })).body.id;
  const invoice = { customer_id, invoice_date: '2026-12-30', items: [{ description: 'Work', unit_price: 100 }] };
  const { id } = (await books.post('/api/invoices', invoice)).body;
  relay.hooks.set(prefix, ['customer.updated', 'invoice.updated']);
  await runPass('auto');
  // Earlier tests have left events in the relay, so only what comes on top of this number counts.
  const heard = relay.heard.length;
  // The second round repeats the first and changes nothing. Two real changes to each of two
  // records make four events, where six commands were given.
  for (const phone of ['555 0100', '555 0100', '555 0101']) {
    relay.command(prefix, 'update_customer', { id: customer_id, phone });
    relay.command(prefix, 'update_invoice', { id, notes: phone });
  }
  await runPass('auto');
  while (relay.heard.length < heard + 4) {
    await processQueue();
    await delay(10);
  }
  // The wait above ends at the fourth event, so a surplus one could still be on its way. The
  // stored deliveries show it even then.
  const { rows } = await query('SELECT event_type FROM webhook_deliveries WHERE company_id = $1 ORDER BY event_type', [
    books.companyId,
  ]);
  const [customer, document] = ['customer.updated', 'invoice.updated'];
  assert.deepEqual(
    rows.map((row) => row.event_type),
    [customer, customer, document, document],
  );
});
