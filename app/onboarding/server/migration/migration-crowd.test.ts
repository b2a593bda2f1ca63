/*
 * Lets customer and operator act on one migration in interleaved steps, then reads the database
 * and the desk to see that nothing happened twice. The job, its history file, the first grant and
 * the first knock are settled before the crowd starts, since the steps build on them. Requests of
 * the operator go through `ask`, which compares `knocks` and `closedAt` to tell whether access was
 * surely gone. Steps that succeed are collected in `done`, and delivery is held back until that
 * set is complete.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdTakeSteps, type Step } from '../../../../tools/testing/crowd.ts';
import { startMigrationDesk } from '../../../../tools/testing/migration-desk.ts';
import { journalExport, type OtherEntry } from '../../../../tools/testing/other-product.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const desk = await startMigrationDesk();
const server = await startTestServer();
const shop = await (await server.register()).createCompany('Tile Shop');
const job = '/api/white-glove/job';
const grant = '/api/white-glove/grant';

/**
 * One sale of 5 a day for 150 days from 1 January 2026; `Date.UTC` carries days past the month's
 * end, so index 31 gives 1 February. They sum to 750, the income that `prove` expects. Each has
 * its own number, by which a second import would show.
 */
const entries = Array.from({ length: 150 }, (_, index): OtherEntry => {
  const date = new Date(Date.UTC(2026, 0, 1 + index)).toISOString().slice(0, 10);
  return { type: 'Sales Receipt', date, num: String(index), lines: { 'Business Checking': 5, 'Sales Revenue': -5 } };
});

const bring = (fileKind: string, content: string) => {
  const form = new FormData();
  form.set('fileKind', fileKind);
  form.set('file', new Blob([content]), 'history.csv');
  return shop.post(`${job}/files`, form);
};

/** Counts the ways in that were tried. While it stands still after a revocation, nobody may get through. */
let knocks = 0;
/**
 * No count of knocks is ever -1, so nothing passes for closed before the first revocation.
 */
let closedAt = -1;
let refusedWithoutAccess = 0;

/**
 * A refusal is demanded only if access was closed at the start and no knock was counted meanwhile.
 * With `closedAt` 4, a request that begins and ends at 4 must fail; if the count has reached 5 by
 * its end, either answer will do.
 */
async function ask(method: string, endpoint: string, body?: unknown) {
  const [before, wasClosed] = [knocks, closedAt === knocks];
  const answer = await desk.ask(method, endpoint, body);
  if (wasClosed && before === knocks) {
    assert.ok(answer.status >= 400, `${endpoint} was admitted without access`);
    refusedWithoutAccess += 1;
  }
  // The relay has lost it, and nobody knows what became of the request; or the customer has just hung up.
  return answer.body?.errorType === 'disconnected' || answer.body?.unanswered ? false : answer;
}

test('whatever customer and operator do at once, the books are moved in and delivered once, and nobody gets in without access', async () => {
  const intake = { platform: 'quickbooks-desktop', cutoverDate: '2025-12-31', recordDetail: 'full' };
  assert.equal((await shop.post(job, intake)).status, 200);
  const history = (await bring('transactions', journalExport(entries))).body.file.id;
  await shop.post(grant);
  await shop.post(`${job}/submit`);
  assert.equal((await desk.knock()).status, 200);
  let random = 3;
  // The sequence is the same in each run, and the product stays below 2^53, so it is exact. It
  // moves on with every call here, but only an import can lose its answer, when the number divides
  // by three.
  desk.relay.loses = (endpoint) => {
    random = (random * 16_807) % 2_147_483_647;
    return endpoint.includes('import') && random % 3 === 0 ? 'answer' : undefined;
  };

  const done = new Set<string>();
  // Counted before and after, so a single knock under way leaves the number odd, and `revoke` then
  // doesn't record a closing.
  const enter: Step = async () => {
    knocks += 1;
    const answer = await desk.knock();
    knocks += 1;
    return answer;
  };
  const steps: Record<string, Step> = {
    read: () => shop.get(job),
    'come and go': async () => {
      const { status, body } = await bring('other', 'x');
      return status === 200 ? shop.delete(`${job}/files/${body.file.id}`) : false;
    },
    // A knock that overlaps the revocation may win or lose, so `closedAt` is set only if the count
    // stood still. The operator then tries at once, which gives `ask` a refusal to check.
    revoke: async () => {
      const before = knocks;
      const answer = await shop.post(`${grant}/revoke`);
      if (before === knocks && before % 2 === 0) closedAt = knocks;
      await ask('GET', '/api/white-glove/operator/job');
      return answer;
    },
    grant: async (seed) => {
      const answer = await shop.post(grant);
      await enter(seed);
      return answer;
    },
    extend: () => shop.post(`${grant}/extend`),
    start: () => ask('POST', `${job}/start`),
    import: () => ask('POST', `/api/white-glove/operator/files/${history}/import`, { parser: 'transactions' }),
    // The tie-out needs a recorded baseline, so a lost or refused answer ends the step here.
    prove: async () => {
      const lines = [
        { checkKind: 'profit-loss', lineKey: '2026-12-31 Sales Revenue', amount: 750 },
        { checkKind: 'ar-aging', lineKey: 'Total', amount: 0 },
      ];
      const recorded = await ask('PUT', `${job}/baseline`, { lines });
      return recorded && recorded.status === 200 ? ask('POST', `${job}/tieout`) : recorded;
    },
  };
  // A step counts as done once it has succeeded at least once; `false`, for an unknown or skipped
  // outcome, does not count.
  const noted = Object.fromEntries(
    Object.entries(steps).map(([name, step]): [string, Step] => [
      name,
      async (seed) => {
        const outcome = await step(seed);
        if (typeof outcome === 'boolean' ? outcome : outcome.status < 300) done.add(name);
        return outcome;
      },
    ]),
  );
  // Afterwards nothing else can succeed.
  const deliver: Step = async () =>
    done.size === Object.keys(steps).length ? ask('POST', `${job}/deliver`) : Promise.resolve(false);
  // `deliver` stays outside `noted`, because `done` is measured against the keys of `steps`, which
  // lack it.
  await letCrowdTakeSteps(4, { ...noted, deliver });

  // A repeated import would raise only the first count, and a lost row would lower both.
  const { rows } = await query<{ count: number; distinct_count: number }>(
    `SELECT count(*)::integer, count(DISTINCT reference_number)::integer AS distinct_count FROM transactions
     WHERE company_id = $1 AND import_batch_id IS NOT NULL`,
    [shop.companyId],
  );
  assert.deepEqual(rows[0], { count: 150, distinct_count: 150 }, 'Each old transaction is here once');
  // An invitation without a connection is kept by the left join, and `GREATEST` passes over its
  // null. Hours are used because 30 calendar days can be an hour longer or shorter when the clocks
  // change.
  const windows = await query(
    `SELECT FROM accountant_invitations invitation
     LEFT JOIN accountant_connections connection ON connection.invitation_id = invitation.id
     WHERE GREATEST(invitation.access_expires_at, connection.access_expires_at) > invitation.created_at + interval '720 hours'`,
  );
  assert.equal(windows.rowCount, 0);
  assert.equal(desk.tickets.length, 1);
  const told = desk.tickets[0]!.messages.filter(({ message }) => message.startsWith('The migration was delivered'));
  assert.equal(told.length, 1);
  // Without at least one such refusal the assertion in `ask` would never have run.
  assert.ok(refusedWithoutAccess > 0);
});
