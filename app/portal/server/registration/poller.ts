// What has to happen by itself between the forms online and the registrations here. Where nothing is open, nobody is called.
import { isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { type PolledPortal, regPollablePortals, regPullSubmissions, settleDeletedPortals } from './collection.ts';
import { regPublishPortal, regRetireTokensInCloud } from './publication.ts';

const REG_POLL_LIVE_MS = 60_000;
const REG_POLL_NORMAL_MS = 15 * 60_000;
/** A collection just after one minute's tick counts for the next one's, too. */
const slackMs = 15_000;

let isRunning = false;
let lastCollectionAt = 0;

/** One pass of the minutely job. Answers how many registrations have arrived. */
export async function processRegistrationPortals({ force = false } = {}): Promise<number> {
  if (isRunning) return 0;
  isRunning = true;
  try {
    return await runPass(force);
  } catch (error) {
    console.warn('[Registration] Poller error:', (error as Error).message);
    return 0;
  } finally {
    isRunning = false;
  }
}

async function runPass(force: boolean): Promise<number> {
  const { rowCount: retired } = await database.query('SELECT FROM registration_portal_retired_tokens LIMIT 1');
  const portals = await regPollablePortals(null);
  if (portals.length === 0 && retired === 0) return 0;
  const isLive = portals.some(({ live_until }) => live_until && live_until > new Date());
  const waitMs = (isLive ? REG_POLL_LIVE_MS : REG_POLL_NORMAL_MS) - slackMs;
  const isDue = force || Date.now() - lastCollectionAt >= waitMs;
  if (!isDue && retired === 0 && !portals.some((portal) => portal.needs_publish)) return 0;
  if (!(await isKnownToCloud())) return 0;
  await publishMarked(portals);
  if (retired > 0) await regRetireTokensInCloud();
  if (!isDue) return 0;
  lastCollectionAt = Date.now();
  return collect(portals);
}

async function publishMarked(portals: readonly PolledPortal[]): Promise<void> {
  for (const { id, needs_publish } of portals) if (needs_publish) await regPublishPortal(id);
}

async function collect(portals: readonly PolledPortal[]): Promise<number> {
  const stored = await regPullSubmissions(portals);
  await settleDeletedPortals(portals);
  return stored;
}

/** When somebody asks for it, for one company. */
export async function checkNow(companyId: number): Promise<number> {
  if (!(await isKnownToCloud()))
    throw badRequest(
      'This installation has no credential for the cloud service, so it cannot reach the registration relay.',
    );
  try {
    const portals = await regPollablePortals(companyId);
    await publishMarked(portals);
    return await collect(portals);
  } catch (error) {
    throw new Refusal(500, `Could not reach the registration relay: ${(error as Error).message}`);
  }
}
