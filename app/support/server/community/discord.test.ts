/*
 * Runs the whole link against a small local server that plays Discord and writes down what it is
 * asked. A registered user fetches the address, and the callback is then opened without that
 * user's session. The steps share one user and process.env, so their order counts: first without
 * settings, then the refused attempts, then the link that succeeds, and last the disconnecting.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { signToken } from '../../../frame/server/access/token-secret.ts';

/**
 * One line for each request, with method, path, authorization and body, so that a test can compare
 * a whole request as one text.
 */
const asked: string[] = [];
const discord = createServer(async (request, response) => {
  asked.push(`${request.method} ${request.url} ${request.headers.authorization ?? ''} ${await text(request)}`);
  // The code travels in the body of the token request, so that is the request which fails, and
  // completeLink answers token_failed.
  const isWrong = asked.at(-1)!.includes('code=wrong');
  response.writeHead(isWrong ? 400 : 200, { 'Content-Type': 'application/json' });
  // One answer serves all requests: the exchange takes access_token from it, and the question who
  // this is takes id and username.
  response.end(JSON.stringify({ access_token: 'token-1', id: '80351110224678912', username: 'ada' }));
});
// Port 0 lets the system choose a free one. The test reads it from address() when it sets
// DISCORD_API_URL.
discord.listen(0, '127.0.0.1');
await once(discord, 'listening');
releaseAfterTests(() => discord.close());

const server = await startTestServer();
const user = await server.register();
const status = async () => (await user.get('/api/discord/status')).body;

/** In another browser than the one that began: that of the system, beside the desktop program. */
async function comeBack(parameters: Record<string, string>): Promise<string | null> {
  const address = `${server.url}/api/discord/callback?${new URLSearchParams(parameters)}`;
  const answer = await fetch(address, { redirect: 'manual' });
  // Missing parameters and states that don't hold are redirected at once, without the page that
  // asks for agreement.
  if (answer.status === 302) return answer.headers.get('location');
  const page = await answer.text();
  assert.match(page, /Link your Discord account to /);
  // The address stands in an HTML attribute, so its ampersands are escaped and must be turned back
  // before it can be fetched.
  const agreed = /href="([^"]+)"/.exec(page)![1]!.replaceAll('&amp;', '&');
  // For another person's code the agreement doesn't count.
  assert.equal(
    (await fetch(`${server.url}${agreed.replace('code=', 'code=other')}`, { redirect: 'manual' })).status,
    200,
  );
  return (await fetch(`${server.url}${agreed}`, { redirect: 'manual' })).headers.get('location');
}

test('a user links their Discord account, and only what this server has signed is believed', async () => {
  assert.deepEqual(
    [(await user.get('/api/discord/auth-url')).status, (await status()).connected, (await status()).discord_username],
    [500, false, null],
  );
  // Setting these after the server has started is enough, because the code reads process.env at
  // each call.
  Object.assign(process.env, {
    DISCORD_CLIENT_ID: 'client-1',
    DISCORD_REDIRECT_URI: `${server.url}/api/discord/callback`,
    DISCORD_API_URL: `http://127.0.0.1:${(discord.address() as AddressInfo).port}`,
    DISCORD_GUILD_ID: '42',
    DISCORD_BOT_TOKEN: 'bot-1',
  });
  const { url } = (await user.get('/api/discord/auth-url')).body;
  const parameters = new URL(url).searchParams;
  assert.deepEqual([parameters.get('client_id'), parameters.get('scope')], ['client-1', 'identify guilds.join']);
  const state = parameters.get('state')!;
  // A signed token has three parts with dots between them. The altered one keeps the first and the
  // last and changes the claims, so the signature no longer fits.
  const [head, , signature] = state.split('.');
  const altered = Buffer.from(JSON.stringify({ userId: 99, timestamp: Date.now() })).toString('base64url');
  // Eleven minutes is past the ten that are allowed, while the token itself is freshly signed for
  // 60. So it is the timestamp that makes it expired.
  const old = { userId: user.userId, username: user.username, timestamp: Date.now() - 11 * 60_000 };
  const nobody = { userId: 99_999, username: 'nobody', timestamp: Date.now() };
  for (const [sent, error] of [
    [{ state }, 'missing_params'],
    [{ code: 'right', state: `${head}.${altered}.${signature}` }, 'invalid_state'],
    [{ code: 'right', state: user.token }, 'invalid_state'],
    [{ code: 'right', state: await signToken(old, 60) }, 'expired'],
    [{ code: 'wrong', state }, 'token_failed'],
    [{ code: 'right', state: await signToken(nobody, 60) }, 'user_not_found'],
  ] as Array<[Record<string, string>, string]>)
    assert.equal(await comeBack(sent), `/?discord_error=${error}`);
  assert.equal((await status()).connected, false);

  assert.equal(await comeBack({ code: 'right', state }), '/?discord_success=true');
  const linked = await status();
  assert.deepEqual([linked.connected, linked.discord_username], [true, 'ada']);
  // The last request is the joining of the server: the bot authorizes it, and the user's token
  // goes in the body.
  assert.equal(asked.at(-1), 'PUT /guilds/42/members/80351110224678912 Bot bot-1 {"access_token":"token-1"}');

  // The second time nothing is linked any more, and that still counts as success.
  for (let time = 0; time < 2; time += 1) assert.equal((await user.post('/api/discord/disconnect')).status, 200);
  assert.equal((await status()).connected, false);
});
