// Links a user of this installation to their Discord account. Discord asks them in the browser and sends them back here with
// a code, for which it tells who they are.

import { signToken, type TokenClaims, verifyToken } from '../../../frame/server/access/token-secret.ts';
import { query } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { Refusal } from '../../../frame/server/refusal.ts';

/** Why a link was not made, as the page knows it. */
export type LinkError =
  | 'missing_params'
  | 'invalid_state'
  | 'expired'
  | 'token_failed'
  | 'user_fetch_failed'
  | 'user_not_found'
  | 'callback_failed';

/**
 * Measured from the timestamp in the state, this is the time a person has to agree at Discord and
 * come back.
 */
const stateMs = 10 * 60_000;
/** Long enough that an old one is still known as ours. */
const signatureSeconds = 365 * 24 * 60 * 60;
/**
 * For each request by itself. completeLink makes up to three in a row, so it can take 45 seconds.
 */
const timeoutMs = 15_000;
/**
 * A function, so that a change of the setting counts from the next request. The page on which the
 * user agrees has a fixed address and doesn't follow it.
 */
const apiAddress = () => process.env.DISCORD_API_URL || 'https://discord.com/api';

export async function authorizationAddress(user: {
  id: number;
  username: string;
}): Promise<{ url: string; state: string }> {
  const { DISCORD_CLIENT_ID: clientId, DISCORD_REDIRECT_URI: redirectUri = '' } = process.env;
  if (!clientId) throw new Refusal(500, 'Discord integration not configured');
  // The timestamp does two things: readClaims counts the age from it, and its presence tells a
  // state from a session's token.
  const claims = { userId: user.id, username: user.username, timestamp: Date.now() };
  const state = await signToken(claims, signatureSeconds);
  const parameters = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: 'identify guilds.join',
    state,
  });
  // The state is also returned by itself, so that the caller can mark the browser without taking
  // the address apart.
  return { url: `https://discord.com/oauth2/authorize?${parameters}`, state };
}

export async function readLink(userId: number) {
  const { rows } = await query<{
    discord_id: string | null;
    discord_username: string | null;
    linked_at: string | null;
  }>('SELECT discord_id, discord_username, discord_linked_at AS linked_at FROM users WHERE id = $1', [userId]);
  // Takes the account's id out of the answer, which tells only whether there is one. For an
  // unknown user the rest is empty too, and connected is false.
  const { discord_id: id = null, ...link } = rows[0] ?? {};
  return { connected: Boolean(id), ...link };
}

export async function removeLink(userId: number): Promise<void> {
  await query('UPDATE users SET discord_id = NULL, discord_username = NULL, discord_linked_at = NULL WHERE id = $1', [
    userId,
  ]);
}

/** Who began, or why that can't be believed. */
export async function readClaims(state: string | undefined): Promise<TokenClaims | LinkError> {
  const claims = state ? await verifyToken(state) : null;
  // Tokens of sessions are signed alike.
  if (!claims?.timestamp) return 'invalid_state';
  // After 11 minutes 660,000 is more than 600,000, so the state is expired. At exactly ten minutes
  // it still counts.
  return Date.now() - claims.timestamp > stateMs ? 'expired' : claims;
}

/** Null when the link was made. */
export async function completeLink(code: string | undefined, state: string | undefined): Promise<LinkError | null> {
  // The order matters: nothing is asked of Discord before the state holds, and nothing is stored
  // before Discord has told who the account belongs to. Each step that fails ends the work with
  // its own reason.
  if (!code || !state) return 'missing_params';
  const claims = await readClaims(state);
  if (typeof claims === 'string') return claims;
  // logged returns undefined, so a failed request and an answer without a token end alike.
  const token = await exchange(code).catch(logged);
  if (!token) return 'token_failed';
  const account = await ask('GET', '/users/@me', `Bearer ${token}`).catch(logged);
  if (!account?.id) return 'user_fetch_failed';
  const { rowCount } = await query(
    'UPDATE users SET discord_id = $2, discord_username = $3, discord_linked_at = now() WHERE id = $1',
    [claims.userId, String(account.id), account.username ?? null],
  );
  // The signed state outlives a deleted user; then no row is changed.
  if (!rowCount) return 'user_not_found';
  // The link is already stored here. If joining fails, that is logged and the link still counts as
  // made.
  await joinCommunity(String(account.id), token).catch(logged);
  return null;
}

async function exchange(code: string): Promise<string | undefined> {
  const {
    DISCORD_CLIENT_ID: clientId = '',
    DISCORD_CLIENT_SECRET: secret = '',
    DISCORD_REDIRECT_URI: address = '',
  } = process.env;
  // As URLSearchParams the body gets its form content type from fetch itself, which is why ask
  // sets one only for strings. The redirect_uri must be the one that the authorization address
  // named.
  const body = new URLSearchParams({
    client_id: clientId,
    client_secret: secret,
    grant_type: 'authorization_code',
    code,
    redirect_uri: address,
  });
  return (await ask('POST', '/oauth2/token', undefined, body)).access_token;
}

/** Where the settings name the community's server and the program's own account there. */
async function joinCommunity(accountId: string, token: string): Promise<void> {
  const { DISCORD_GUILD_ID: server, DISCORD_BOT_TOKEN: bot } = process.env;
  if (!server || !bot) return;
  const path = `/guilds/${encodeURIComponent(server)}/members/${encodeURIComponent(accountId)}`;
  await ask('PUT', path, `Bot ${bot}`, JSON.stringify({ access_token: token }));
}

async function ask(
  method: string,
  path: string,
  authorization?: string,
  body?: URLSearchParams | string,
): Promise<any> {
  refuseInDemo('The community');
  const answer = await fetch(apiAddress() + path, {
    method,
    headers: {
      ...(authorization && { Authorization: authorization }),
      ...(typeof body === 'string' && { 'Content-Type': 'application/json' }),
    },
    body,
    signal: AbortSignal.timeout(timeoutMs),
  });
  // Only the first part of the path goes into the message, which ends up in the log:
  // /guilds/42/members/7 becomes /guilds, without the ids.
  if (!answer.ok) throw new Error(`Discord answered ${answer.status} to ${method} ${path.split('/', 2).join('/')}`);
  // A 204 has no body, and reading it as JSON would throw.
  return answer.status === 204 ? {} : answer.json();
}

function logged(error: unknown): undefined {
  console.error('The link to Discord failed:', (error as Error).message);
}
