// Slows down whoever guesses passwords or codes, or asks for too much at once. The counters stand in the database,
// since several servers may share it. A window is short, and refused attempts don't prolong it: whoever is held up
// waits for minutes at most.
import { hash } from 'node:crypto';
import { query } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';

const windowMinutes = 5;

export interface Limit {
  /** What is counted: an action and whose it is. */
  key: string;
  /** How many are let through in one window. */
  most: number;
}

/** Answers what the guess finds, and counts it when it finds nothing. Rightful guesses are not limited. */
export async function limitGuesses<Found>(
  limits: Limit[],
  guess: () => Promise<Found | undefined>,
): Promise<Found | undefined> {
  const counted = limits.map(withShortKey);
  await refuseAtLimit(counted, 1);
  const found = await guess();
  // Many guesses at once all pass the first test. The right one among them must not be told apart from the others.
  if (found === undefined) await countAttempt(counted);
  else await refuseAtLimit(counted, 1);
  return found;
}

/** Counts a request whatever becomes of it. */
export async function limitRequests(limits: Limit[]): Promise<void> {
  const counted = limits.map(withShortKey);
  await countAttempt(counted);
  await refuseAtLimit(counted, 0);
}

/** Names and addresses in keys are as long as somebody likes. An index refuses long ones, and nothing would be counted. */
const withShortKey = ({ key, most }: Limit): Limit => ({ most, key: key.length > 300 ? hash('sha256', key) : key });

export async function removeExpiredCounters(): Promise<void> {
  await query('DELETE FROM attempt_counters WHERE window_ends_at < now()');
}

async function countAttempt(limits: Limit[]): Promise<void> {
  await query(
    `INSERT INTO attempt_counters AS counter (key, attempts, window_ends_at)
     SELECT key, 1, now() + make_interval(mins => $2) FROM unnest($1::text[]) AS key ORDER BY key
     ON CONFLICT (key) DO UPDATE SET
       attempts = CASE WHEN counter.window_ends_at < now() THEN 1 ELSE counter.attempts + 1 END,
       window_ends_at = CASE WHEN counter.window_ends_at < now() THEN EXCLUDED.window_ends_at
                             ELSE counter.window_ends_at END`,
    [limits.map((limit) => limit.key), windowMinutes],
  );
}

async function refuseAtLimit(limits: Limit[], upcoming: 0 | 1): Promise<void> {
  const { rows } = await query<{ key: string; attempts: number; seconds_left: number }>(
    `SELECT key, attempts, ceil(extract(epoch FROM window_ends_at - now()))::integer AS seconds_left
     FROM attempt_counters WHERE key = ANY($1) AND window_ends_at > now()`,
    [limits.map((limit) => limit.key)],
  );
  const reached = rows.find(({ key, attempts }) =>
    limits.some((limit) => limit.key === key && attempts + upcoming > limit.most),
  );
  if (!reached) return;
  const minutes = Math.ceil(reached.seconds_left / 60);
  const wait = minutes === 1 ? 'a minute' : `${minutes} minutes`;
  throw new Refusal(429, `Too many attempts. Please wait ${wait} and try again.`);
}
