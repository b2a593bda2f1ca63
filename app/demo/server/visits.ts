// The way into the demo, and the log of who took it.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readSignedInUser } from '../../admin/server/sign-in.ts';
import { openSession } from '../../frame/server/access/sessions.ts';
import { networkOf } from '../../frame/server/addresses.ts';
import { query, transaction } from '../../frame/server/database.ts';
import type { Call } from '../../frame/server/routes.ts';
import { _checkDemoRateLimit, DEMO_BOT_UA_RE } from './entry-limits.ts';
import { type Sandbox, takeSandbox } from './pool.ts';
import { RIVERSTONE_CONSULTING } from './templates/businesses.ts';

/** The installed program has its pages only as they were built. */
const pageFiles = ['../../public/demo.html', '../../../dist/public/demo.html'].map((path) =>
  join(import.meta.dirname, path),
);
const minuteMs = 60_000;
/**
 * Sent to the page in both waiting cases, before the first story is told and when no sandbox is to
 * be had.
 */
const askAgainMs = 3000;

/** Asked by a page that waits for the first story, so that waiting uses up nothing. */
const isPrepared = async () =>
  (await query('SELECT FROM demo_stories WHERE story = $1', [RIVERSTONE_CONSULTING.key])).rowCount > 0;

/**
 * The order of the steps matters. Agents that match the bot pattern get the bare page before
 * anything is queried or counted. The check for the story comes before the limit, and a sandbox is
 * taken only once the limit has let the visitor through.
 */
export async function enterDemo(call: Call): Promise<string> {
  const agent = call.headers['user-agent'] ?? '';
  if (DEMO_BOT_UA_RE.test(agent)) return answerPage(call, {});
  if (!(await isPrepared()))
    return answerPage(call, { askAgainMs }, 'The companies are being prepared. This takes a few seconds.');
  const entrance = _checkDemoRateLimit(networkOf(call.ip));
  if (!entrance.allowed) {
    // Both figures are rounded up, so that nobody is told to return too early. With 90,000 ms left
    // the text says 2 minutes and Retry-After, which counts in seconds, says 90.
    const minutes = Math.ceil(entrance.retryAfterMs / minuteMs);
    call.reply.status(429).header('Retry-After', Math.ceil(entrance.retryAfterMs / 1000));
    return answerPage(call, {}, `It was opened very often from your address. Please come back in ${minutes} minutes.`);
  }
  const sandbox = await takeSandbox();
  if (!sandbox) return answerPage(call, { askAgainMs }, 'The companies are being prepared. This takes a few seconds.');
  // Whatever isn't exactly 'velmora', a missing value included, becomes 'corvanta', so no free
  // text from the address reaches the log or the page as a brand.
  const brand = call.query.brand === 'velmora' ? 'velmora' : 'corvanta';
  // Logged before signing in, so a visit is on record even if opening its session fails.
  await logVisit({ ip: call.ip, brand, referrer: call.headers.referer ?? null, agent });
  return answerPage(call, { ...(await signVisitorIn(sandbox)), brand }, 'Opening your companies…');
}

/**
 * The answer carries the session's token. If the company has no row, reading its name throws and
 * no visit is handed out.
 */
async function signVisitorIn({ user_id, company_id }: Sandbox): Promise<object> {
  return transaction(async (client) => {
    const user = await readSignedInUser(client, user_id);
    const { rows } = await client.query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [company_id]);
    const { token } = await openSession(client, user);
    return { token, user, companyId: company_id, companyName: rows[0]!.name };
  });
}

/**
 * The page may hold a session token, hence no-store. The message goes in as HTML without escaping,
 * so callers must pass only fixed texts and numbers, as they do here.
 */
function answerPage({ reply }: Call, visit: object, message = ''): string {
  reply
    .type('text/html; charset=utf-8')
    .header('Cache-Control', 'no-store')
    .header('Content-Security-Policy', "default-src 'self'; base-uri 'none'; frame-ancestors 'self'");
  // A company's name could otherwise close the element that holds the data. JSON reads the escape
  // as the same character again.
  const data = JSON.stringify(visit).replaceAll('<', '\\u003c');
  // The first path that exists wins. The replacements are functions because a plain string would
  // have sequences such as $& in the data interpreted.
  return readFileSync(pageFiles.find((path) => existsSync(path))!, 'utf8')
    .replace('id="demoVisit">{}', () => `id="demoVisit">${data}`)
    .replace('role="status">', () => `role="status">${message}`);
}

interface Visit {
  ip: string;
  brand: string;
  referrer: string | null;
  agent: string;
}

/** A visit that can't be written keeps nobody out. */
async function logVisit({ ip, brand, referrer, agent }: Visit): Promise<void> {
  try {
    await insertVisit([ip, brand, referrer, agent]);
  } catch (error) {
    // Errors that don't come from the database have no code or detail, and null is stored for
    // these.
    const { code, message, detail } = error as { code?: string; message: string; detail?: string };
    await query(
      `INSERT INTO demo_session_log_errors (error_code, error_message, error_detail, attempted_ip, attempted_brand)
       VALUES ($1, $2, $3, $4, $5)`,
      [code ?? null, message, detail ?? null, ip, brand],
    ).catch((failure) => console.error('A visit of the demo could not be logged:', failure));
  }
}

/**
 * The values must come in the order of the columns: address, brand, referrer, agent. Failures are
 * thrown to the caller, and logVisit relies on that.
 */
export async function insertVisit(values: (string | null)[]): Promise<{ id: number; created_at: string }> {
  const { rows } = await query<{ id: number; created_at: string }>(
    `INSERT INTO demo_sessions (ip_address, brand, referrer, user_agent) VALUES ($1, $2, $3, $4)
     RETURNING id, created_at AT TIME ZONE 'UTC' AS created_at`,
    values,
  );
  return rows[0]!;
}
