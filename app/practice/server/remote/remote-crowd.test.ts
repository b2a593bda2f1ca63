/*
 * Lets firms pair, write and lose their access at the same time while the relay drops requests and
 * answers, then compares the books with what the firms know they have sent. Each firm plays
 * `playFirm` from start to end: it tries a code that others want too and one of its own, enters
 * customers, and has its access ended in one of three ways. Lost messages are repeated until an
 * answer comes, so a record that is there twice or missing points at the server. The maps and sets
 * at the top gather what happened for the checks at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startConnectionRelay } from '../../../../tools/testing/connection-relay.ts';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';

const relay = await startConnectionRelay();
const server = await startTestServer();
const owner = await server.register('owner');
const bakery = await owner.createCompany('Bakery');
const butcher = await owner.createCompany('Butcher');
await bakery.post('/api/relay/toggle', { enabled: true });
const { connectionId } = (await bakery.get('/api/relay/status')).body;

/** What a firm's own server sends over the relay. */
const askOver = (credential: string) => {
  // Calls the relay directly in place of a firm's server. A broken connection becomes status 0,
  // which the loops below treat like a 5xx: try again.
  const call = callerWith(relay.url, { 'X-Accountant-Credential': credential });
  return (endpoint: string, companyId: number | null, method = 'GET', payload?: object) =>
    call
      .post('/relay/request', { connectionId, endpoint, method, payload, targetCompanyId: companyId })
      .catch(() => ({ status: 0, body: {} as any }));
};

/** One for each round, after which all firms reach at once. */
const contested = new Map<number, Promise<string>>();
/**
 * Which credentials each code let in. A firm stops at its first 200, so two entries mean that two
 * firms got in.
 */
const openedBy = new Map<string, string[]>();
/** Customers that were entered, by their request keys: an answer may have been lost. */
const sent = new Set<string>();
const done = new Set<string>();
/**
 * The crowd is asked which of these are still outstanding, so a run can't pass without having met
 * each situation.
 */
const steps = ['paired', 'refused code', 'posted', 'sent again', 'removed', 'revoked', 'lapsed', 'refused at the end'];

test('whatever firms, clients and the relay do at once, nobody gets further than invited, and nothing is there twice', async () => {
  relay.patienceMs = 5000;
  let random = 7;
  const chance = (percent: number) => {
    // A fixed start gives the same series each time: 7 leads to 117649, whose last two digits, 49,
    // lose nothing. The products stay below 2^53 and are therefore exact.
    random = (random * 16_807) % 2_147_483_647;
    return random % 100 < percent;
  };
  // The second draw takes place only if the first lost nothing, so requests get lost in about 4.5
  // of 100 cases, not 5.
  relay.loses = () => (chance(10) ? 'answer' : chance(5) ? 'request' : undefined);
  await letCrowdWork(3, playFirm, () => steps.filter((step) => !done.has(step)));

  for (const [code, firms] of openedBy) assert.equal(firms.length, 1, `The code ${code} opened to one firm`);
  const { rows } = await query<{ company_id: number; customer_name: string; count: number }>(
    `SELECT company_id, customer_name, count(*)::integer FROM customers GROUP BY company_id, customer_name`,
  );
  assert.deepEqual(
    rows.filter((row) => row.count > 1 || row.company_id !== bakery.companyId),
    [],
    'Each record is there once, and in the books of the bakery alone',
  );
  // Works both ways: a missing name is a lost record, and an extra one would be a late entry that
  // got in after the end.
  assert.deepEqual(new Set(rows.map((row) => row.customer_name)), sent, 'Nothing that was sent is missing');
});

async function invite(books: CompanySession): Promise<string> {
  const { body } = await books.post('/api/accountant-access/invite', {
    accountantEmail: 'firm@example.com',
    accessLevel: 'full',
  });
  return body.invitation.invitationCode;
}

async function playFirm(seed: number): Promise<void> {
  const credential = `firm ${seed}`;
  const ask = askOver(credential);
  // Seeds 1 to 3 share round 1, seeds 4 to 6 round 2, and so on.
  const round = Math.ceil(seed / 3);
  // Stores the promise before anything is awaited. Otherwise several firms of a round could each
  // invite, and no code would be contested.
  if (!contested.has(round)) contested.set(round, invite(bakery));
  // Whoever loses the contested code still gets in with the second, so every firm has access to
  // lose later.
  for (const code of [await contested.get(round)!, await invite(bakery)]) {
    const answer = await pair(ask, code);
    if (answer.status === 200) openedBy.set(code, [...(openedBy.get(code) ?? []), credential]);
    done.add(answer.status === 200 ? 'paired' : 'refused code');
  }
  const { body } = await bakery.get('/api/relay/connections');
  // The hint is the end of the credential: 'firm 12' appears as '…m 12'.
  const mine = body.connections.filter((each: any) => each.credentialHint === `…${credential.slice(-4)}`);
  // Every fifth firm cuts the line for all of them in the middle of their work.
  if (seed % 5 === 0) relay.dropClients();
  for (let number = 0; number < 5; number += 1) await enter(ask, `Customer ${number} of ${credential}`);
  // The butcher has the same owner and server but invited nobody. The status may also be 0 or 5xx
  // if the relay lost the message, so only success is ruled out.
  const elsewhere = await ask('/api/customers', butcher.companyId, 'POST', { customer_name: 'Astray' });
  assert.notEqual(elsewhere.status, 201);

  await endAccess(seed, credential, mine);
  // The end holds as soon as it was answered, whatever else is under way.
  const late = await ask('/api/customers', bakery.companyId, 'POST', { customer_name: `Too late, ${credential}` });
  assert.notEqual(late.status, 201);
  // Counts only when the refusal itself came through, not when the message was lost.
  if (late.body.accessEnded) done.add('refused at the end');
}

async function pair(ask: ReturnType<typeof askOver>, invitationCode: string) {
  const body = { invitationCode, accountantEmail: 'firm@example.com' };
  for (;;) {
    // No company is named yet, since the code decides which one it is.
    const answer = await ask('/api/accountant-access/accept-from-accountant', null, 'POST', body);
    // The line comes up again by itself, and an answer that was lost is given again.
    if (answer.status !== 0 && answer.status < 500) return answer;
    await delay(100);
  }
}

/** As the page does: until an answer comes, with the same key. */
async function enter(ask: ReturnType<typeof askOver>, name: string): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    // The key stays the same for each attempt. If only the answer was lost, the repeated request
    // must yield 201 again without a second customer.
    const body = { customer_name: name, request_key: `key of ${name}` };
    const answer = await ask('/api/customers', bakery.companyId, 'POST', body);
    if (answer.status === 0 || answer.status >= 500) {
      await delay(50);
      continue;
    }
    assert.equal(answer.status, 201, JSON.stringify(answer.body));
    sent.add(name);
    done.add(attempt > 0 ? 'sent again' : 'posted');
    return;
  }
}

async function endAccess(seed: number, credential: string, mine: { id: number }[]): Promise<void> {
  // Finds the firm's grants by the SHA-256 of its credential, which is what the table holds.
  const { rows } = await query<{ id: number; connection_id: number }>(
    `SELECT invitation.id, connection.id AS connection_id FROM accountant_connections connection
     JOIN accountant_invitations invitation ON invitation.id = invitation_id
     WHERE credential_hint = right($1, 4) AND accountant_credential = encode(sha256($1::bytea), 'hex')`,
    [credential],
  );
  assert.ok(mine.length > 0);
  for (const grant of rows) {
    // The seed picks the way: 3 removes the connection, 4 revokes the invitation, 5 lets the
    // access lapse in the database without a route being called.
    const way = seed % 3;
    if (way === 0) await bakery.post(`/api/relay/connections/${grant.connection_id}/revoke`);
    else if (way === 1) await bakery.delete(`/api/accountant-access/invitations/${grant.id}`);
    else
      await query("UPDATE accountant_connections SET access_expires_at = now() - interval '1 ms' WHERE id = $1", [
        grant.connection_id,
      ]);
    done.add(['removed', 'revoked', 'lapsed'][way]!);
  }
}
