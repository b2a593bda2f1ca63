/*
 * Maps the demo's addresses to their handlers and decides who gets through to them. A call passes
 * a guard first, which returns it or throws a refusal: demo mode for visitors, a secret in a
 * header for the operator, and administrator access for the cleanup of databases. The handlers
 * leave the work to the pool, the shared company, the statistics and the old databases, and turn
 * the results into answers.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import { Answer, behind, type Call, type Route } from '../../frame/server/routes.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { cleanUpDatabases } from './old-databases.ts';
import { emptyPool } from './pool.ts';
import { findSharedCompany, seedDemoCompany } from './shared-company.ts';
import { buildAndPostDemoStats, readStatistics, readVisitErrors, readVisitsFrom, testVisitLog } from './statistics.ts';
import { enterDemo } from './visits.ts';

/** An ordinary installation has nothing at these addresses. */
async function inDemo(call: Call): Promise<Call> {
  if (!isDemoMode()) throw notFound('Not found');
  return call;
}

/** Visitors' addresses are nobody's business but the operator's. */
async function operatorReads(call: Call): Promise<Call> {
  // The order matters: without demo mode or without a configured token the address seems not to
  // exist (404), and only then does a wrong token get a 401.
  await inDemo(call);
  if (!process.env.DEMO_STATS_TRIGGER_TOKEN) throw notFound('Not found');
  if (!isSecret(call.headers['x-demo-stats-token'], process.env.DEMO_STATS_TRIGGER_TOKEN))
    throw new Refusal(401, 'Invalid or missing X-Demo-Stats-Token header');
  return call;
}

async function operatorResets(call: Call): Promise<Call> {
  // An unset DEMO_POOL_NUKE_SECRET refuses everybody, since isSecret is false without a secret.
  if (!isSecret(call.headers['x-nuke-secret'], process.env.DEMO_POOL_NUKE_SECRET))
    throw new Refusal(401, 'Unauthorized');
  return call;
}

/** Digests have one length, so that the comparison tells nothing of the secret's. */
function isSecret(given: string | undefined, secret: string | undefined): boolean {
  // A missing or empty value on either side never matches, so an unset secret can't be met by an
  // absent header.
  if (!given || !secret) return false;
  const digest = (text: string) => createHash('sha256').update(text).digest();
  // timingSafeEqual throws when its buffers differ in length; two SHA-256 digests have 32 bytes
  // each, whatever was sent.
  return timingSafeEqual(digest(given), digest(secret));
}

export const routes: Route[] = [
  ...behind(inDemo, [{ method: 'GET', path: '/demo', handle: enterDemo }]),
  { method: 'GET', path: '/api/demo-company', access: 'public', handle: describeSharedCompany },
  ...behind(
    async (call) => {
      // Outside demo mode this address answers 403, unlike the reset below, whose inDemo answers
      // 404.
      if (!isDemoMode()) throw forbidden('Only available in demo mode');
      return operatorResets(call);
    },
    [{ method: 'POST', path: '/api/demo-pool-nuke', handle: nukePool }],
  ),
  ...behind(
    async (call) => operatorResets(await inDemo(call)),
    [{ method: 'POST', path: '/api/demo-company/reset', handle: resetSharedCompany }],
  ),
  ...behind(operatorReads, [
    { method: 'GET', path: '/api/demo-stats', failure: 'Failed to load stats', handle: readStatistics },
    { method: 'POST', path: '/api/demo-stats/post-now', handle: postStatistics },
    {
      method: 'GET',
      path: '/api/demo-stats/debug',
      handle: async () => {
        const tested = await testVisitLog();
        // The status follows the result of the test, so a monitor needn't read the body.
        return new Answer(tested.ok ? 200 : 500, tested);
      },
    },
    { method: 'GET', path: '/api/demo-stats/errors', failure: 'Failed to load errors', handle: readVisitErrors },
    {
      method: 'GET',
      path: '/api/demo-sessions/by-ip/:ip',
      failure: 'Failed to load sessions',
      handle: ({ params }: Call) => readVisitsFrom(params.ip!),
    },
  ]),
  {
    method: 'POST',
    path: '/api/admin/cleanup-databases',
    access: 'installationAdmin',
    handle: cleanUp,
  },
];

async function describeSharedCompany(): Promise<object> {
  // Undefined while no active demo company has the shared name, apart from those of sandbox users;
  // the answer is then exists: false, not a 404.
  const company = await findSharedCompany();
  return company ? { exists: true, company } : { exists: false };
}

async function nukePool(): Promise<object> {
  const note = 'Warmer cron will refill the pool over the next several minutes using the current seed code.';
  // Nothing is refilled here: the demo job runs each minute in demo mode, and its fillPool makes
  // sandboxes until enough are waiting.
  return { success: true, ...(await emptyPool()), note };
}

async function resetSharedCompany(): Promise<object> {
  try {
    await seedDemoCompany();
  } catch (error) {
    // Logged and thrown on, so that the caller never gets the success message after a failed
    // reset.
    console.error('Demo reset error:', error);
    throw error;
  }
  return { success: true, message: 'Demo company data has been reset to fresh state' };
}

async function postStatistics(): Promise<Answer> {
  try {
    const posted = await buildAndPostDemoStats();
    // Skipped is no failure of the post, so it gets a 503 with the reason, while an exception ends
    // as a 500 below.
    if (posted.skipped) return new Answer(503, { ok: false, reason: posted.reason });
    const { total, yesterdayTotal, velmoraCount: velmora, corvantaCount: corvanta, embed } = posted;
    console.log(`📊 Demo stats posted via manual trigger (yesterday: ${yesterdayTotal}, total: ${total})`);
    const yesterday = { total: yesterdayTotal, velmora, corvanta };
    return new Answer(200, { ok: true, total, yesterday, posted_to_discord: true, embed_title: embed.title });
  } catch (error) {
    const { message } = error as Error;
    console.error('⚠️ Manual demo-stats post failed:', message);
    return new Answer(500, { ok: false, error: message });
  }
}

async function cleanUp(): Promise<Answer> {
  try {
    const { cleanedFiles, remainingFiles } = await cleanUpDatabases();
    const message = `Cleaned up ${cleanedFiles.length} old test database(s)`;
    // remainingFiles counts all .db files still in the folder, not only test databases: of 5 files
    // with 2 put aside, 3 remain.
    return new Answer(200, { success: true, message, cleanedFiles, remainingFiles });
  } catch (error) {
    console.error('Database cleanup error:', error);
    return new Answer(500, { success: false, error: (error as Error).message });
  }
}
