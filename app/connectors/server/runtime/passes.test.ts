/*
 * Drives whole sync passes with a test database and a test relay that plays the service. A small
 * connector named Till, whose notices carry an id and whose records have to be fetched, serves the
 * tests that run passes. Each of these opens a company of its own, connects it, reports sales
 * through the relay, runs a pass and then looks at the books, the events or the list of skipped
 * items. The relay, its records and its fate are shared, and a pass visits every connected
 * company, so what one test leaves pending would count in the next.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { query } from '../../../frame/server/database.ts';
import { initEncryptionKey } from '../../../frame/server/encryption.ts';
import { accountKey, beginConnection, completePendingConnections } from '../connections/connecting.ts';
import { disconnect } from '../connections/disconnecting.ts';
import { anyOf, makeMappingModule } from '../mapping/mapping-module.ts';
import { listSkippedItems, putAwayItem } from '../records/skipped-items.ts';
import { type Connector, type Fields, finish, refuse } from './connector.ts';
import { runSyncPass } from './passes.ts';

await useTestDatabase();
await initEncryptionKey(query);
const relay = await startIntegrationRelay();

/** A service that reports sales by their id alone. */
const till: Connector = {
  slug: 'square',
  label: 'Till',
  emoji: '🧾',
  isHydrated: true,
  mapping: makeMappingModule({
    slug: 'square',
    noun: 'till sales',
    fieldTypes: { sales_account_id: ['Income'], deposit_account_id: ['Bank'] },
    fieldLabels: { sales_account_id: 'Sales', deposit_account_id: 'Bank account' },
    requiredFields: () => ['sales_account_id', 'deposit_account_id'],
    suggest: (pick) => ({
      sales_account_id: pick(['Income'], [anyOf('till', 'shop'), anyOf('sales')]),
      deposit_account_id: pick(['Bank'], [anyOf('operating')], true),
    }),
  }),
  handlers: {
    'sale.made': {
      type: 'sale',
      // Null makes the pass skip the record as unreadable.
      normalize: (sale) => (sale.id ? sale : null),
      // A sale can end in three ways: isOdd throws, isOpen is refused with a message of its own,
      // and any other gives two lines that cancel out, such as 1000 cents to the bank and -1000 to
      // sales.
      build: (sale, mapping) => {
        if (sale.isOdd) throw new TypeError('A record that nobody has thought of');
        if (sale.isOpen) return refuse('open', 'This sale is still open.');
        return finish({
          external_type: 'sale',
          external_id: sale.id,
          date: sale.date,
          memo: `Sale ${sale.id}`,
          reference: sale.id,
          transaction_type: 'Sale',
          lines: [
            { account_id: Number(mapping.deposit_account_id), cents: sale.cents, isMoney: true },
            { account_id: Number(mapping.sales_account_id), cents: -sale.cents },
          ],
        });
      },
    },
  },
  externalIdOf: (payload) => payload.id ?? null,
};

/**
 * Nothing is connected or mapped until a test calls the helpers, so that sales can be reported
 * before there is a mapping.
 */
async function openShop() {
  const { companyId, accounts } = await openBooks();
  const author = { companyId, userId: null, actor: { id: 0, ip: '' } };
  // The relay has to approve between the beginning and the completion. The default account id
  // depends on the company alone, so connecting a shop twice meets the same account.
  const connect = async (account_id = `till of ${companyId}`) => {
    await beginConnection(author, 'square');
    const reference = relay.approve('square', { account_id });
    const [connection] = await completePendingConnections(author);
    return { reference, id: connection!.id };
  };
  const saveMapping = () =>
    till.mapping.saveMapping(
      companyId,
      { sales_account_id: accounts.Sales, deposit_account_id: accounts.Checking },
      {},
      null,
    );
  // Rows come in the order of their ids. The sale is null where the notice carried no id.
  const readEvents = async () => {
    const { rows } = await query(
      "SELECT payload ->> 'id' AS sale, status, attempts, error_message FROM integration_events WHERE company_id = $1 ORDER BY id",
      [companyId],
    );
    return rows.map((row) => [row.sale, row.status, row.attempts, row.error_message]);
  };
  return { companyId, accounts, author, connect, saveMapping, readEvents };
}

/**
 * The record is stored at the relay, and the notice tells only its id. Capitals and the trailing
 * space in the type must not keep it from its handler. The key holds no company: the same id sold
 * in two shops is one record, and the later one replaces the earlier.
 */
function sell(reference: string, sale: Fields) {
  relay.records.set(`square sale ${sale.id}`, { date: '2027-01-04', cents: 1000, ...sale });
  return relay.report(reference, 'SALE.made ', { id: sale.id });
}

test('what a service reports waits for a mapping, and is then recorded once, however often it comes', async () => {
  const shop = await openShop();
  const { reference, id } = await shop.connect();
  // This date falls before the lock date set below, so the sale has to move to the first open day.
  const first = sell(reference, { id: 'A', date: '2026-12-30' });
  await runSyncPass(till, 'auto');
  assert.deepEqual(await readBalances(shop.companyId), {});

  await query("UPDATE companies SET lock_date = '2026-12-31' WHERE id = $1", [shop.companyId]);
  assert.deepEqual(await till.mapping.suggestMapping(shop.companyId), {
    sales_account_id: shop.accounts.Sales,
    deposit_account_id: shop.accounts.Checking,
  });
  await shop.saveMapping();
  sell(reference, { id: 'B' });
  // The first notice is delivered a second time, and must not add a third posting.
  relay.repeated.push(first);
  assert.equal((await runSyncPass(till, 'auto')).posted, 2);
  const { rows } = await query(
    'SELECT transaction_date, description FROM transactions WHERE company_id = $1 ORDER BY id',
    [shop.companyId],
  );
  assert.deepEqual(rows, [
    {
      transaction_date: '2027-01-01',
      description: 'Sale A. Originally dated 2026-12-30; posted 2027-01-01, the first open day after it',
    },
    { transaction_date: '2027-01-04', description: 'Sale B' },
  ]);

  // The same account connected anew is the same connection, and knows what is in the books.
  await disconnect(shop.author, id);
  const again = await shop.connect();
  assert.equal(again.id, id);
  // A new notice of a sale that is in the books already: the balances stay at two sales of 10
  // each.
  sell(again.reference, { id: 'A' });
  assert.equal((await runSyncPass(till, 'auto')).posted, 0);
  assert.deepEqual(await readBalances(shop.companyId), { Checking: 20, Sales: 20 });
});

test('what could not be recorded says why, and a busy or lost service is asked again', async () => {
  const shop = await openShop();
  const { reference, id } = await shop.connect();
  await shop.saveMapping();
  // The order matters. The pass stops at busy, so late and the notice without an id behind it stay
  // pending and untouched.
  for (const sale of ['open', 'odd', 'broken', 'fine', 'busy', 'late'])
    sell(reference, { id: sale, isOpen: sale === 'open', isOdd: sale === 'odd' });
  relay.report(reference, 'sale.made', {});
  // An answer returned here takes the place of the relay's own; undefined lets the relay answer as
  // usual.
  relay.fate = (_path, { object_id }) => {
    if (object_id === 'broken') return { status: 502, body: { error: 'provider_error' } };
    if (object_id === 'busy') return { status: 429, body: { retry_after: 60 } };
    return undefined;
  };
  const pass = await runSyncPass(till, 'auto');
  // The three skipped are open, odd and broken. The last counts as skipped although it stays
  // pending for another try.
  assert.deepEqual(
    [pass.posted, pass.skipped, pass.details.at(-1)],
    [1, 3, { reason: 'rate_limited', retry_after: 60 }],
  );
  const broken =
    'Till could not return this record. We will try again, and will stop and list it here if it keeps failing.';
  assert.deepEqual(await shop.readEvents(), [
    ['open', 'skipped', 0, 'This sale is still open.'],
    ['odd', 'skipped', 0, 'This record of Till could not be read, so it has not been recorded.'],
    ['broken', 'pending', 1, broken],
    ['fine', 'processed', 0, null],
    ['busy', 'pending', 0, null],
    ['late', 'pending', 0, null],
    [null, 'pending', 0, null],
  ]);

  // Busy is answered normally from here on, while broken goes on failing.
  relay.fate = (_path, { object_id }) =>
    object_id === 'broken' ? { status: 502, body: { error: 'provider_error' } } : undefined;
  relay.records.delete('square sale late');
  // Broken had one attempt behind it. These two passes bring it to three, where it is given up and
  // listed.
  await runSyncPass(till, 'auto');
  await runSyncPass(till, 'auto');
  const events = await shop.readEvents();
  assert.deepEqual(events.slice(2), [
    ['broken', 'skipped', 3, broken],
    ['fine', 'processed', 0, null],
    ['busy', 'processed', 0, null],
    [
      'late',
      'skipped',
      0,
      'This record was deleted in Till before we could record it, so there was nothing to add to your books.',
    ],
    [null, 'skipped', 0, 'This notification arrived without an identifier, so there was nothing to look up.'],
  ]);

  // Access taken back at the provider ends the connection, an old notice of that doesn't.
  relay.report(reference, 'oauth.authorization.revoked', {}, new Date(Date.now() - 86_400_000));
  // The notice is a day older than the connection, so this pass leaves the connection active and
  // the next sale is still asked for.
  await runSyncPass(till, 'auto');
  sell(reference, { id: 'last' });
  // Now the relay itself refuses. The event fails with no attempt counted, because the connection
  // is at fault and not the sale.
  relay.connections.get(reference)!.status = 'refused';
  await runSyncPass(till, 'auto');
  const { rows } = await query('SELECT status, last_error FROM integration_connections WHERE id = $1', [id]);
  const revoked = 'Access was revoked from your Square account. Reconnect to resume recording sales.';
  assert.deepEqual(rows, [{ status: 'disconnected', last_error: revoked }]);
  assert.deepEqual((await shop.readEvents()).at(-1), [
    'last',
    'failed',
    0,
    'Your Till connection was revoked. Reconnect to resume recording.',
  ]);
  // The next tests use the same relay and expect its ordinary answers.
  relay.fate = () => undefined;
});

test('an id that no index takes holds up nothing behind it', async () => {
  const shop = await openShop();
  const { reference } = await shop.connect();
  await shop.saveMapping();
  // 20,000 characters, and random ones, since a repeated letter could be compressed until an index
  // took it.
  const overlong = randomBytes(10_000).toString('hex');
  relay.report(reference, 'sale.made', { id: overlong });
  // The record odd is still at the relay from the test before, so this one is fetched and then
  // skipped. With the overlong id that makes two skipped.
  relay.report(reference, 'sale.made', { id: 'odd', order: { payment_method: overlong } });
  sell(reference, { id: 'behind' });
  const { posted, skipped } = await runSyncPass(till, 'auto');
  assert.deepEqual([posted, skipped], [1, 2]);
});

test('what people have put away stays away, but something new about it is told', async () => {
  const shop = await openShop();
  const { reference } = await shop.connect();
  await shop.saveMapping();
  sell(reference, { id: 'A', isOpen: true });
  await runSyncPass(till, 'auto');
  const list = () => listSkippedItems(shop.companyId, 'square');
  const [item] = await list();
  await putAwayItem(shop.author, item!.id);
  await assert.rejects(putAwayItem(shop.author, item!.id), /Item not found/);
  // Replaces the record as a whole, so isOpen is gone unless it is given again, and returns what
  // was posted, what was skipped and how many items are listed.
  const again = async (sale: Fields) => {
    sell(reference, { id: 'A', ...sale });
    const { posted, skipped } = await runSyncPass(till, 'auto');
    return [posted, skipped, (await list()).length];
  };
  assert.deepEqual(await again({ isOpen: true }), [0, 0, 0]);
  // The sale could be recorded now, but a record put away is not posted either.
  assert.deepEqual(await again({}), [0, 0, 0]);
  assert.deepEqual(await again({ isOdd: true }), [0, 1, 1]);
  // The query isn't limited to a company, so it holds only while no other test before it puts an
  // item away.
  const { rows } = await query(
    "SELECT changes ->> 'summary' AS summary FROM accounting_audit_log WHERE action = 'put_away'",
  );
  assert.deepEqual(rows, [{ summary: 'Skipped item put away: This sale is still open.' }]);
});

test('a mapping names every problem at once', async () => {
  const [shop, other] = [await openShop(), await openShop()];
  // One account is of the wrong type and the other belongs to another company; both must be told
  // in one answer.
  const mapping = { sales_account_id: shop.accounts.Checking, deposit_account_id: other.accounts.Checking };
  assert.deepEqual(await till.mapping.validateMapping(shop.companyId, mapping), {
    valid: false,
    errors: [
      'Sales: "Checking" is a Bank account. Choose Income instead.',
      'Bank account: that account does not exist in this company.',
    ],
    warnings: [],
  });
  // The missing choice is named before the wrong one, and text that is no id is treated as an
  // unknown account.
  const { errors } = await till.mapping.validateMapping(shop.companyId, { sales_account_id: 'abc' });
  assert.deepEqual(errors, [
    'Bank account must be chosen before till sales can be recorded.',
    'Sales: that account does not exist in this company.',
  ]);
});

// A number, its base64 form and a global id that ends in it give one key. Other text is kept as it
// is, and empty text gives null.
test('an account is the same in all forms of its id', () => {
  const global = Buffer.from('gid://Jobber/Account/12345').toString('base64');
  assert.deepEqual([12345, global, Buffer.from('12345').toString('base64'), 'abc', ''].map(accountKey), [
    '12345',
    '12345',
    '12345',
    'abc',
    null,
  ]);
});
