/*
 * Drives webhooks from the routes through the queue to a small HTTP program on this computer, and
 * checks what arrives there and what the database keeps. Nobody waits for real minutes: the tests
 * shift the stored due times back and run the delivery job until a condition holds. All tests
 * share one server and one owner but create companies of their own. They also share
 * WEBHOOKS_TO_OWN_NETWORK, which the delivery tests set and the test of refused addresses deletes,
 * so they must not run at the same time.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import { text } from 'node:stream/consumers';
import test from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { freePort } from '../../../../tools/postgres.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { deliveryJob, historyJob } from './deliveries.ts';

const server = await startTestServer();
const owner = await server.register();
const webhooks = '/api/integrations/webhooks';

/** A program that listens on this computer, and may be down for a while. */
async function startProgram() {
  // The request handler reads this same object, so a test that sets program.status changes the
  // next answer. The port is chosen once, so the program comes back at the address the endpoint
  // already has.
  const received: { headers: IncomingHttpHeaders; body: string }[] = [];
  const program = { received, status: 200, port: Number(await freePort()), stop, start };
  let listening: Server | undefined;
  async function start() {
    // The answer is 3000 characters long, more than is kept, and contains the character 0, which a
    // text column cannot hold. Location matters only when the status is a redirect.
    listening = createServer(async (request, response) => {
      received.push({ headers: request.headers, body: await text(request) });
      response
        .writeHead(program.status, { Location: `http://127.0.0.1:${program.port}/elsewhere` })
        .end('Noted\0'.repeat(500));
    }).listen(program.port, '127.0.0.1');
    // Without this a delivery could be tried before the port is open.
    await once(listening, 'listening');
  }
  async function stop() {
    // Also runs after the tests, when a test may already have stopped the program.
    if (listening?.listening) await new Promise((resolve) => listening!.close(resolve));
  }
  await start();
  releaseAfterTests(stop);
  return program;
}

/** Endpoints begin with https://; this one is moved to where the program listens. */
async function listen(
  books: CompanySession,
  port: number,
  fields: object = {},
): Promise<{ id: number; secret: string }> {
  // Goes through the route so that the secret is made and encrypted as for any user. Only the
  // address is changed behind its back, because the route refuses http.
  const { status, body } = await books.post(webhooks, { url: 'https://shop.example/hook', ...fields });
  assert.equal(status, 201, JSON.stringify(body));
  // 'localhost' is a name, so these deliveries pass through the look-up and its check, which a
  // bare number would skip.
  await query('UPDATE webhook_endpoints SET url = $2 WHERE id = $1', [
    body.endpoint.id,
    `http://localhost:${port}/hook`,
  ]);
  return { id: body.endpoint.id, secret: body.signing_secret };
}

/** Moves everything that is planned closer. */
async function letPass(minutes: number): Promise<void> {
  // Both times have to move, since a delivery is claimed only when it is due and its endpoint has
  // finished resting. Rows of all companies are shifted; a NULL stays NULL.
  await query("UPDATE webhook_deliveries SET next_attempt_at = next_attempt_at - $1 * interval '1 minute'", [minutes]);
  await query("UPDATE webhook_endpoints SET rests_until = rests_until - $1 * interval '1 minute'", [minutes]);
}

/** The server's own job may be at the same work, so what it has taken is waited for. */
async function deliverUntil(isDone: () => Promise<boolean> | boolean): Promise<void> {
  // The condition is asked before each round, so nothing runs if it holds already. 5000 rounds
  // with a pause of 10 ms give up after 50 seconds at the earliest.
  for (let round = 0; !(await isDone()); round++) {
    assert.ok(round < 5000, 'The deliveries do not end');
    await deliveryJob.run();
    await delay(10);
  }
}

/**
 * The list begins with the newest endpoint; companies that are asked about here have just one.
 */
async function endpointOf(books: CompanySession) {
  const [endpoint] = (await books.get(webhooks)).body.endpoints;
  return endpoint;
}

/**
 * Newest first and at most 50, so a test that counts with this must stay below that.
 */
const deliveriesOf = async (books: CompanySession, id: number) =>
  (await books.get(`${webhooks}/${id}/deliveries`)).body.deliveries as any[];

test('a program that was down for five minutes gets every event of that time, signed', async () => {
  // Lower bound for the signed timestamps, which are whole seconds and are therefore compared with
  // its floor.
  const startedAt = Date.now();
  process.env.WEBHOOKS_TO_OWN_NETWORK = 'true';
  const program = await startProgram();
  const books = await owner.createCompany();
  const others = await owner.createCompany();
  const { id, secret } = await listen(books, program.port);
  // The blanks around the commas are deliberate: readSubscription must trim them, or neither type
  // would match.
  const paidOnly = await listen(others, program.port, { subscribed_events: ' invoice.paid , vendor.created' });
  // Down before the first event is raised, so every delivery has to wait in the queue.
  await program.stop();

  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
  await books.put(`/api/customers/${customer}`, { customer_name: 'Harbour Hotel', email: 'desk@harbour.example' });
  const vendor = (await books.post('/api/vendors', { vendor_name: 'Northern Paper' })).body.id;
  const sale = { customer_id: customer, invoice_date: '2026-03-05', items: [{ description: 'Room', unit_price: 80 }] };
  const invoice = (await books.post('/api/invoices', sale)).body;
  await books.put(`/api/invoices/${invoice.id}`, { notes: 'With breakfast' });
  const accounts = (await books.get('/api/accounts')).body as {
    id: number;
    account_name: string;
    account_type: string;
  }[];
  const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;
  // The invoice is over 80, so 30 leaves it open and 50 settles it: two payments, but a single
  // invoice.paid.
  const pay = (amount: number) =>
    books.post(`/api/customers/${customer}/payments`, {
      payment_date: '2026-03-10',
      payment_amount: amount,
      deposit_to_account_id: bank,
      applications: [{ invoice_id: invoice.id, amount_applied: amount }],
    });
  assert.equal((await pay(30)).status, 201);
  assert.equal((await pay(50)).status, 201);
  const supplies = accounts.find((account) => account.account_type === 'Expense')!.id;
  const purchase = { vendor_id: vendor, bill_date: '2026-03-05', status: 'unpaid' };
  const bill = await books.post('/api/bills', { ...purchase, items: [{ unit_price: 12, account_id: supplies }] });
  assert.equal(bill.status, 201, JSON.stringify(bill.body));
  const lines = [
    { account_id: supplies, debit: 5 },
    { account_id: bank, credit: 5 },
  ];
  const plain = await books.post('/api/transactions', { transaction_date: '2026-03-11', lines });
  assert.equal(plain.status, 201, JSON.stringify(plain.body));

  const raised = {
    'customer.created': 1,
    'customer.updated': 1,
    'vendor.created': 1,
    'invoice.created': 1,
    'invoice.updated': 1,
    'payment.received': 2,
    'invoice.paid': 1,
    'bill.created': 1,
    // The invoice, two payments, the bill and the plain one.
    'transaction.created': 5,
  };
  // 14 events in all, and as many deliveries, since the company has one endpoint that hears
  // everything.
  const count = Object.values(raised).reduce((sum, each) => sum + each, 0);
  // Events may be queued a little after the request that raised them was answered. Attempts can
  // already begin here, but after the first failure the endpoint rests, so the count of failures
  // stops at 1.
  await deliverUntil(async () => (await deliveriesOf(books, id)).length === count);
  // The rest allows one attempt a round, so a minute costs one failure for the whole endpoint and
  // not one for each of the 14 deliveries. Five failures stay below the ten that would switch it
  // off. As the longest due goes first, they fall on different deliveries; one that failed twice
  // would wait five minutes and be missing below.
  for (let minute = 1; minute <= 5; minute++) {
    await deliverUntil(async () => (await endpointOf(books)).consecutive_failures === minute);
    await letPass(1);
  }
  await program.start();
  await deliverUntil(() => program.received.length === count);

  const events = program.received.map(({ headers, body }) => {
    // Computed by hand instead of with signPayload, the way a receiver would: the timestamp, a dot
    // and the body before it is parsed.
    const signed = createHmac('sha256', secret).update(`${headers['x-corvanta-timestamp']}.${body}`).digest('hex');
    assert.equal(headers['x-corvanta-signature'], signed);
    const sentAt = Number(headers['x-corvanta-timestamp']);
    assert.ok(sentAt >= Math.floor(startedAt / 1000) && sentAt <= Date.now() / 1000);
    return JSON.parse(body);
  });
  const types = Map.groupBy(events, (event) => event.type);
  assert.deepEqual(Object.fromEntries([...types].map(([type, each]) => [type, each.length])), raised);
  // Every delivery has an id of its own, so 14 different ids among 14 requests also show that none
  // was sent twice.
  assert.equal(new Set(events.map((event) => event.id)).size, count);
  const dataOf = (type: string) => types.get(type)!.map((event) => event.data);
  // The record is the vendor itself and has no vendor_id, so no name is added to it.
  assert.deepEqual(dataOf('vendor.created'), [{ id: vendor, vendor_name: 'Northern Paper', email: null, phone: null }]);
  // customer_name is not part of the record: writePayloads looks it up by customer_id when the
  // event is queued.
  assert.deepEqual(dataOf('invoice.paid'), [
    {
      id: invoice.id,
      invoice_number: 'INV-0001',
      invoice_date: '2026-03-05',
      customer_id: customer,
      total_amount: '80.00',
      currency: 'USD',
      status: 'paid',
      customer_name: 'Harbour Hotel',
    },
  ]);
  // With no entity there is no party to name, so the payload must not gain an entity_name. The id
  // picks the plain one out of five transactions.
  assert.deepEqual(
    dataOf('transaction.created').find((data) => data.id === plain.body.transactionId),
    {
      id: plain.body.transactionId,
      reference_number: null,
      transaction_date: '2026-03-11',
      transaction_type: 'General Journal',
      entity_type: null,
      entity_id: null,
      total_amount: '5.00',
    },
  );
  // The program notes a request before the server has its answer and records it, so the state may
  // lag behind what was received.
  await deliverUntil(async () => (await deliveriesOf(books, id)).every((each) => each.status === 'delivered'));
  const { consecutive_failures, last_delivery_at, is_active } = await endpointOf(books);
  // The five failures are back at 0, because one success clears them.
  assert.deepEqual([consecutive_failures, last_delivery_at !== null, is_active], [0, true, true]);

  // The customer comes first: had its event been queued in spite of the subscription, it would
  // probably be listed by the time the vendor's is.
  await others.post('/api/customers', { customer_name: 'Harbour Hotel' });
  await others.post('/api/vendors', { vendor_name: 'Northern Paper' });
  await deliverUntil(async () => (await deliveriesOf(others, paidOnly.id)).length > 0);
  assert.deepEqual(
    (await deliveriesOf(others, paidOnly.id)).map((each) => each.event_type),
    ['vendor.created'],
  );
});

test('a delivery is given up after six attempts, an endpoint after ten in a row', async () => {
  process.env.WEBHOOKS_TO_OWN_NETWORK = 'true';
  const program = await startProgram();
  // Wherever it redirects to, nobody goes.
  program.status = 307;
  const books = await owner.createCompany();
  const { id } = await listen(books, program.port);
  // This is the first of the six attempts, made within the request itself. 307 is an answer but
  // not a success, so the delivery stays pending.
  const tested = await books.post(`${webhooks}/${id}/test`);
  assert.deepEqual([tested.status, tested.body.success, tested.body.delivery.status], [200, false, 'pending']);
  // Of the 3000 characters the first 1000 are kept. They hold 166 times the character 0, which is
  // removed, so 834 remain.
  assert.deepEqual(
    [tested.body.delivery.response_status, tested.body.delivery.response_body.length > 500],
    [307, true],
  );
  const { event_id, event_type, attempts } = (await deliveriesOf(books, id))[0];
  assert.match(event_id, /^evt_test_[0-9a-f]{16}$/);
  assert.deepEqual([event_type, attempts], ['ping', 1]);

  // recordFailure sets both times in one transaction, where now() stands still. After the second
  // attempt they are 5 and 1 minutes ahead, so 1 + (5 - 1) gives 5, however long the test itself
  // takes. An abandoned delivery has no next attempt and gives null.
  const dueIn = async () => {
    const { rows } = await query<{ minutes: number | null }>(
      // Both moments were set at once, a minute from the attempt on and as long as it waits.
      `SELECT 1 + extract(epoch FROM next_attempt_at - rests_until)::float / 60 AS minutes
       FROM webhook_deliveries JOIN webhook_endpoints endpoint ON endpoint.id = endpoint_id WHERE event_id = $1`,
      [event_id],
    );
    return rows[0]!.minutes;
  };
  const waits = [await dueIn()];
  // Each wait is at least the minute for which the endpoint rests, so passing it ends both. With a
  // single delivery, the endpoint's failures equal its attempts.
  for (let attempt = 2; attempt <= 6; attempt++) {
    await letPass(waits.at(-1)!);
    await deliverUntil(async () => (await endpointOf(books)).consecutive_failures === attempt);
    waits.push(await dueIn());
  }
  // Five waits lie between six attempts. The sixth finds no entry in the schedule, hence the null.
  assert.deepEqual(waits, [1, 5, 30, 120, 600, null]);
  const states = async () => (await deliveriesOf(books, id)).map((each) => each.status);
  assert.deepEqual(await states(), ['abandoned']);
  // Every retry carries the id of the first attempt, by which a receiver can recognise it.
  assert.deepEqual(new Set(program.received.map(({ body }) => JSON.parse(body).id)), new Set([event_id]));

  // The abandoned delivery is not tried again, so new events are needed to bring the endpoint from
  // six failures to ten.
  for (const name of ['Harbour Hotel', 'Old Mill']) await books.post('/api/customers', { customer_name: name });
  // 600 minutes is the longest wait, so something is due in each round whatever failed before.
  // Four attempts on two deliveries cannot use up the six of either. The endpoint must still be
  // active before each, the tenth included.
  for (let attempt = 7; attempt <= 10; attempt++) {
    assert.equal((await endpointOf(books)).is_active, true);
    await letPass(600);
    await deliverUntil(async () => (await endpointOf(books)).consecutive_failures === attempt);
  }
  // At the tenth failure 9 + 1 < 10 no longer holds, so the endpoint is switched off with a
  // reason. The same transaction fails its pending deliveries, while the abandoned one keeps its
  // state.
  const endpoint = await endpointOf(books);
  assert.deepEqual([endpoint.is_active, typeof endpoint.disabled_reason], [false, 'string']);
  // What still waited is never sent.
  assert.deepEqual(await states(), ['failed', 'failed', 'abandoned']);
  const { length } = program.received;
  // Endpoints that are switched off are not looked up when events are queued, so this customer
  // adds no fourth delivery.
  await books.post('/api/customers', { customer_name: 'Late Guest' });
  await letPass(600);
  await deliveryJob.run();
  assert.deepEqual([program.received.length, (await states()).length], [length, 3]);

  // The deliveries go with their endpoint; asking for them afterwards gives an empty list.
  assert.equal((await books.delete(`${webhooks}/${id}`)).status, 200);
  assert.deepEqual(await states(), []);
});

test('old deliveries are forgotten, except those that are shown or still wait', async () => {
  const books = await owner.createCompany();
  const { id } = (await books.post(webhooks, { url: 'https://shop.example/hook' })).body.endpoint;
  // Numbers 1 to 9 are older than the month, and 6 to 55 are the 50 that are shown. Only 1 still
  // waits, and its attempt is an hour away so that no job takes it up meanwhile.
  await query(
    `INSERT INTO webhook_deliveries (endpoint_id, company_id, event_id, event_type, status, created_at, next_attempt_at)
     SELECT $1, $2, 'evt_' || number, 'ping', CASE WHEN number = 1 THEN 'pending' ELSE 'delivered' END,
       now() - CASE WHEN number < 10 THEN interval '31 days' ELSE interval '1 day' END, now() + interval '1 hour'
     FROM generate_series(1, 55) number`,
    [id, books.companyId],
  );
  await historyJob.run();
  // Read from the table, because the route would stop at 50 and hide the one beyond.
  const kept = async () =>
    (
      await query<{ event_id: string }>('SELECT event_id FROM webhook_deliveries WHERE endpoint_id = $1 ORDER BY id', [
        id,
      ])
    ).rows.map((row) => row.event_id);
  // 1 stays because it is pending, 6 to 9 because they are shown. Only 2 to 5 go, which leaves 51
  // of 55.
  assert.deepEqual((await kept()).slice(0, 3), ['evt_1', 'evt_6', 'evt_7']);
  assert.equal((await kept()).length, 51);
});

test('no address of the own network is reached, however it is written', async () => {
  // Earlier tests have set this in the same process, and with it every address below would be let
  // through.
  delete process.env.WEBHOOKS_TO_OWN_NETWORK;
  const program = await startProgram();
  const books = await owner.createCompany();
  const { id } = await listen(books, program.port);
  const hosts = [
    'localhost',
    '127.0.0.1',
    '2130706433',
    '0.0.0.0',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '10.1.2.3',
    '[fd12::1]',
  ];
  // Written straight into the table, because the route would refuse http before the address itself
  // is judged.
  for (const host of hosts) {
    await query('UPDATE webhook_endpoints SET url = $2 WHERE id = $1', [id, `http://${host}:${program.port}/`]);
    // No answer came, so the status is null and the reason stands where the body of an answer
    // would.
    const { success, delivery } = (await books.post(`${webhooks}/${id}/test`)).body;
    assert.deepEqual([success, delivery.response_status], [false, null]);
    assert.match(delivery.response_body, /own network/, host);
  }
  // The program was listening all the time, so it is the refusal that kept requests away and not a
  // closed port.
  assert.equal(program.received.length, 0);
});

test('administrators and managers add endpoints of their company', async () => {
  const books = await owner.createCompany();
  const others = await owner.createCompany();
  const manager = await books.addMember('manager');
  // Blanks, a scheme in capitals and 300 characters at once: the first are trimmed, the second is
  // kept as typed, the third cut to 255.
  const added = await manager.post(webhooks, { url: ' HTTPS://shop.example/hook ', description: 'x'.repeat(300) });
  // Six characters of marker, then 24 random bytes as 48 hex digits.
  assert.match(added.body.signing_secret, /^[a-z_]{6}[0-9a-f]{48}$/);
  const { endpoint } = added.body;
  assert.deepEqual(
    [endpoint.url, endpoint.description.length, endpoint.subscribed_events, endpoint.is_active],
    ['HTTPS://shop.example/hook', 255, '*', true],
  );
  const { rows } = await query('SELECT signing_secret_encrypted AS kept FROM webhook_endpoints WHERE id = $1', [
    endpoint.id,
  ]);
  assert.ok(!rows[0].kept.includes(added.body.signing_secret));
  const [listed] = (await books.get(webhooks)).body.endpoints;
  // Looks at the names of the fields, so the encrypted form must not be listed either.
  assert.deepEqual([listed.id, Object.keys(listed).some((name) => name.includes('secret'))], [endpoint.id, false]);

  const httpsOnly = 'Webhook URLs must start with https:// so the payload is encrypted in transit.';
  await expectRefusal(books.post(webhooks, { url: 'http://shop.example/hook' }), 400, httpsOnly);
  await expectRefusal(books.post(webhooks, {}), 400, httpsOnly);
  // Only 'ping' and 'invoice.lost' are complained of: '*' and a known type may stand together.
  const unknown = { url: 'https://shop.example', subscribed_events: 'ping, *,invoice.paid,invoice.lost' };
  await expectRefusal(books.post(webhooks, unknown), 400, 'Unknown event(s): ping, invoice.lost');
  // Blank entries are dropped, and what is left is an empty choice, not the default of all events.
  const none = { url: 'https://shop.example', subscribed_events: ' , ' };
  await expectRefusal(books.post(webhooks, none), 400, 'Name at least one event, or * for all of them.');
  // A foreign endpoint is answered like one that does not exist.
  await expectRefusal(others.delete(`${webhooks}/${endpoint.id}`), 404, 'Webhook endpoint not found');
  await expectRefusal(others.post(`${webhooks}/${endpoint.id}/test`), 404, 'Webhook endpoint not found');
  // This role may not see endpoints, but the names of the events are open to it.
  const accountant = await books.addMember('accountant');
  await expectRefusal(accountant.get(webhooks), 403, 'Only an admin or manager can manage API access.');
  assert.equal((await accountant.get('/api/integrations/webhook-events')).body.events.length, 9);

  // A new company, so that the count begins at 0.
  const other = await owner.createCompany();
  const add = () => other.post(webhooks, { url: 'https://shop.example/hook' });
  const statuses: number[] = [];
  // One after the other, so the 20th is the last to fit and the 21st is refused.
  for (let number = 1; number <= 21; number++) statuses.push((await add()).status);
  assert.deepEqual(statuses.slice(-2), [201, 400], 'Each event goes to all of them');
});
