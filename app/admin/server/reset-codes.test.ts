/*
 * Runs the forgotten-password flow over HTTP against a test server, while a small local HTTP
 * server plays the mail service. A request for a code makes the application post a mail there, the
 * local server puts its form fields into `mails`, and nextCode takes them out again so that a test
 * can type the code in. The tests share one database and build on each other in order: the first
 * runs before mail is configured, the second configures it and sets anna's password, and the third
 * signs in with that password.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { callerWith } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';
import { configureMail } from '../../frame/server/mail.ts';

const server = await startTestServer();
/**
 * Reads the answer as JSON whatever the status, so that refusals can be compared whole, status and
 * body together.
 */
const post = async (path: string, body: unknown) => {
  const headers = { 'Content-Type': 'application/json' };
  const answer = await fetch(server.url + path, { method: 'POST', headers, body: JSON.stringify(body) });
  return { status: answer.status, body: await answer.json() };
};

const mails: URLSearchParams[] = [];
/**
 * The form body may come in several chunks, so it is joined before it is parsed. Port 0 lets the
 * system pick a free port, which the second test reads from address().
 */
const deliveryService = createServer(async (request, response) => {
  let body = '';
  for await (const chunk of request) body += chunk;
  mails.push(new URLSearchParams(body));
  response.setHeader('Content-Type', 'application/json').end('{"id":"1"}');
}).listen(0, '127.0.0.1');
// A server that still listens would keep the test process from ending.
releaseAfterTests(() => deliveryService.close());

/** The code of the next mail that arrives. */
async function nextCode(): Promise<string> {
  // The request for a code is answered without waiting for the mail, so the mail may arrive later
  // than the answer. There is no time limit here: if no mail comes, the loop goes on.
  while (mails.length === 0) await new Promise((resolve) => setTimeout(resolve, 10));
  // With the m flag, ^ and $ match at the one line of the text that holds the code, and \S{8} fits
  // codeLength. shift() removes the mail, so no code is read twice.
  return /^your code.*: (\S{8})$/m.exec(mails.shift()!.get('text')!)![1]!;
}

test('without a mail service every address is told so', async () => {
  await server.register('anna');
  const known = await post('/api/auth/forgot-password', { email: 'anna@example.com' });
  const unknown = await post('/api/auth/forgot-password', { email: 'nobody@example.com' });
  assert.equal(known.status, 400);
  assert.match(known.body.error, /can not send e-mail/);
  // sendResetCode checks for a mail service before it counts the request or looks up the address,
  // so nothing in the answer can depend on the address.
  assert.deepEqual(unknown, known);
});

test('a code opens the account once, in small letters too, and known and unknown addresses look the same', async () => {
  const { port } = deliveryService.address() as AddressInfo;
  Object.assign(process.env, {
    MAILGUN_API_KEY: 'key',
    MAILGUN_DOMAIN: 'example.com',
    MAILGUN_API_URL: `http://127.0.0.1:${port}`,
  });
  // The environment was changed after the mail module had been loaded, so its settings must be
  // taken over before the next request.
  configureMail();
  const known = await post('/api/auth/forgot-password', { email: 'ANNA@example.com' });
  const code = await nextCode();
  const unknown = await post('/api/auth/forgot-password', { email: 'nobody@example.com' });
  assert.equal(known.body.success, true);
  assert.deepEqual(unknown, known);

  const reset = (token: string) => post('/api/auth/reset-password', { token, newPassword: 'new secret' });
  const refused = { status: 400, body: { error: 'Invalid or expired reset code. Please request a new one.' } };
  // findUnusedCode compares both sides in capitals, so small letters match. The next line sends
  // the code as it was mailed, and it is refused because the row is now marked as used.
  assert.equal((await reset(code.toLowerCase())).status, 200);
  assert.deepEqual(await reset(code), refused);
  assert.equal((await post('/api/login', { username: 'anna', password: 'new secret' })).status, 200);

  // The second counted request for anna, of the three allowed for one address. Those of the first
  // test were refused before the counting, and ANNA@ and anna@ share one counter.
  await post('/api/auth/forgot-password', { email: 'anna@example.com' });
  const late = await nextCode();
  // Ends the code now instead of waiting 15 minutes. The lookup asks for expires_at > now(), so a
  // code that ends at this moment is already too old.
  await query('UPDATE password_reset_tokens SET expires_at = now() WHERE NOT used');
  assert.deepEqual(await reset(late), refused);
  // Both mails to anna have been taken out, so one that is left would have gone to the unknown
  // address.
  assert.equal(mails.length, 0);
});

test('a code that went to a former address opens nothing', async () => {
  const { userId } = await server.register('ben');
  await post('/api/auth/forgot-password', { email: 'ben@example.com' });
  const token = await nextCode();
  // Needs the password that the second test has set for anna, so this test can not run alone.
  const administrator = (await post('/api/login', { username: 'anna', password: 'new secret' })).body;
  const headers = { Authorization: `Bearer ${administrator.token}` };
  const moved = { username: 'ben', email: 'ben@new.example' };
  assert.equal((await callerWith(server.url, headers).patch(`/api/users/${userId}`, moved)).status, 200);
  // The code is fresh and was not used before, so the change of address is what makes it
  // worthless. A guess limit would answer 429, not 400.
  assert.equal((await post('/api/auth/reset-password', { token, newPassword: 'new secret' })).status, 400);
});

test('codes can not be tried out', async () => {
  const answers = [];
  // One after the other, so that the first and the last answer mean what they say. Twelve tries
  // exceed the 10 that one network may make. The exact turn from 400 to 429 is not checked,
  // because refused codes of the tests before may count too. GUESS0 to GUESS11 have six or seven
  // characters and can't equal a code of eight.
  for (let guess = 0; guess < 12; guess += 1) {
    answers.push((await post('/api/auth/reset-password', { token: `GUESS${guess}`, newPassword: 'secret' })).status);
  }
  assert.equal(answers.at(0), 400);
  assert.equal(answers.at(-1), 429);
});
