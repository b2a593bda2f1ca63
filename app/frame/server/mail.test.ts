/*
 * Checks the two ways in which mail leaves the server, with HTTP, SMTP and plain TCP servers
 * opened on free local ports. The installation's own mail goes through `sendEmail`, a company's
 * through `sendCompanyMail`, for companies registered on one shared test server. Settings reach
 * the code through `process.env` or the email-settings route, so each test first changes them and
 * then sends. The environment, the configured service and the log buffer belong to the whole
 * process, so the first test needs a start without a delivery service.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createTcpServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { SMTPServer } from 'smtp-server';
import { catchMail } from '../../../tools/testing/mail.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { encryptionOf, sendCompanyMail } from './company-mail.ts';
import { query } from './database.ts';
import { serverLogBuffer } from './health/console-capture.ts';
import { configureMail, isConfigured, sendEmail } from './mail.ts';

const server = await startTestServer();

test('the delivery service gets the message, the log gets recipient and subject', async () => {
  const requests: Array<{ url?: string; authorization?: string; message: Record<string, string> }> = [];
  const service = createServer(async (request, response) => {
    const message = Object.fromEntries(new URLSearchParams(await text(request)));
    requests.push({ url: request.url, authorization: request.headers.authorization, message });
    // The recipient alone decides the answer. A 400 makes `post` throw with the `message` of this
    // JSON, which `sendEmail` turns into its `error`.
    const isKnown = message.to !== 'nobody@example.org';
    response.writeHead(isKnown ? 200 : 400, { 'Content-Type': 'application/json' });
    response.end(JSON.stringify(isKnown ? { id: '<1@mail>' } : { message: 'unknown recipient' }));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => service.close());
  // Port 0 lets the system choose, so `address()` knows the port only once the server listens.
  await once(service, 'listening');

  assert.equal(isConfigured, false);
  // Without a service this counts as success but makes no request; the comparison of `requests`
  // below would show one.
  const simulated = await sendEmail('ada@example.org', 'Your code', '<b>SECRET-1</b>', 'SECRET-1');
  assert.deepEqual(simulated, { success: true, simulated: true });

  Object.assign(process.env, {
    MAILGUN_API_KEY: 'key',
    MAILGUN_DOMAIN: 'mail.example.org',
    MAILGUN_API_URL: `http://127.0.0.1:${(service.address() as AddressInfo).port}`,
    FROM_EMAIL: 'Books <books@example.org>',
  });
  // Changing the environment is not enough: the settings are read only here. `isConfigured` is a
  // live import binding, so the next line sees the new value.
  configureMail();
  assert.equal(isConfigured, true);
  const sent = await sendEmail('ada@example.org', 'Your code', '<b>SECRET-2</b>', 'SECRET-2');
  assert.deepEqual(sent, { success: true, messageId: '<1@mail>' });
  assert.deepEqual(requests, [
    {
      url: '/v3/mail.example.org/messages',
      authorization: `Basic ${btoa('api:key')}`,
      message: {
        from: 'Books <books@example.org>',
        to: 'ada@example.org',
        subject: 'Your code',
        text: 'SECRET-2',
        html: '<b>SECRET-2</b>',
      },
    },
  ]);
  const refused = await sendEmail('nobody@example.org', 'Your code', '', 'SECRET-3');
  assert.deepEqual(refused, { success: false, error: 'unknown recipient' });
  // Here no answer comes at all: `fetch` itself rejects, and `sendEmail` must still resolve. Only
  // `success` is compared, as the error text comes from the system.
  process.env.MAILGUN_API_URL = 'http://127.0.0.1:1';
  configureMail();
  assert.equal((await sendEmail('ada@example.org', 'Your code', '', 'SECRET-4')).success, false);

  // All four bodies held a SECRET: simulated, sent, refused and unreachable. As JSON the buffer is
  // one line, so `.*` can't be stopped by a line break.
  const log = JSON.stringify(serverLogBuffer);
  assert.match(log, /Your code.*ada@example\.org/);
  assert.doesNotMatch(log, /SECRET/);
});

test('a company sends through its own server, and says why it could not', async () => {
  const received: string[] = [];
  // Without STARTTLS on offer the session stays unencrypted, which goes with `smtp_secure: false`
  // below. The umlaut in the password also checks that it survives storing and the login
  // unchanged.
  const catcher = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    onAuth: ({ username, password }, _session, done) =>
      password === 'pässword' ? done(null, { user: username }) : done(new Error('Wrong password')),
    onData: async (stream, _session, done) => {
      // The message is kept before `done` accepts it, so `received` is filled by the time the
      // sender hears of success.
      received.push(await text(stream));
      done();
    },
  });
  // An `error` event that nobody listens to is thrown and would end the test run.
  catcher.on('error', () => {});
  const listening = catcher.listen(0, '127.0.0.1');
  await once(listening, 'listening');
  releaseAfterTests(() => new Promise<void>((resolve) => catcher.close(resolve)));

  const books = await (await server.register()).createCompany('Erika & Sons');
  const mail = { to: 'customer@example.org', subject: 'Invoice 7', html: '<p>Thank you</p>' };
  // The mail stays the same on each call, so different answers can only come from the company's
  // settings or the server they lead to.
  const send = () => sendCompanyMail(books.companyId, mail);
  assert.deepEqual(await send(), { sent: false, reason: 'No email method configured', cause: 'noMethod' });

  const settings = {
    email_method: 'smtp',
    smtp_host: '127.0.0.1',
    smtp_port: (listening.address() as AddressInfo).port,
    smtp_secure: false,
    smtp_user: 'erika@example.org',
    smtp_password: 'pässword',
    reply_to_email: 'office@example.org',
  };
  await books.put(`/api/companies/${books.companyId}/email-settings`, settings);
  assert.deepEqual(await send(), { sent: true });
  // The sender's name is the company's, and its address is the SMTP user, as the settings name no
  // other.
  assert.match(received[0] ?? '', /^From: "Erika & Sons" <erika@example\.org>\r\nTo: customer@example\.org\r\n/);
  assert.match(received[0] ?? '', /^Reply-To: office@example\.org\r$/m);

  // Writes the column directly, past the settings route, so the password is stored exactly as
  // given here.
  const storePassword = (password: string) =>
    query('UPDATE companies SET smtp_password = $2 WHERE id = $1', [books.companyId, password]);
  await storePassword('pässword');
  assert.deepEqual(await send(), { sent: true }, 'a password from before passwords were encrypted');
  // `onAuth` refuses this one, and its error text has to reach the reason that the user reads.
  await storePassword('other');
  const refused = await send();
  assert.match(refused.sent ? '' : refused.reason, /Wrong password/);

  // Something listens here, but it greets with another protocol and hangs up.
  const other = createTcpServer((socket) => socket.end('SSH-2.0-Server\r\n')).listen(0, '127.0.0.1');
  releaseAfterTests(() => other.close());
  await once(other, 'listening');
  // Covers a port that doesn't speak SMTP and one where no server is expected. The pattern allows
  // no digit after the first sentence, so no port, address or error number gets into the reason.
  for (const smtp_port of [(other.address() as AddressInfo).port, 1]) {
    await books.put(`/api/companies/${books.companyId}/email-settings`, { ...settings, smtp_port });
    const answer = await send();
    assert.match(answer.sent ? '' : answer.reason, /^The mail server could not be reached\. [^\d]+$/);
  }
});

test('a message that its reader does not get was not sent, whoever has the copy', async () => {
  const books = await (await server.register()).createCompany();
  // A returned text refuses that reader, `undefined` accepts them; thus one message can be refused
  // for one reader and taken for another.
  await catchMail(books, ({ reader }) => (reader?.startsWith('nobody') ? 'Unknown' : undefined));
  const send = (to: string, copy: string) =>
    sendCompanyMail(books.companyId, { to, cc: [copy], subject: 'Invoice 7', html: '<p>Thank you</p>' });
  // Ann's copy is accepted, yet the message counts as not sent because the reader in `to` was
  // refused. The capitals in the domain must not hide that it is the same address.
  assert.equal((await send('nobody@Example.ORG', 'ann@example.org')).sent, false);
  // The other way round the message is sent, and the refused copy is only reported.
  assert.deepEqual(await send('ann@example.org', 'nobody@example.org'), {
    sent: true,
    refused: ['nobody@example.org'],
  });
});

test('without a choice the service of the maker sends what it can take whole', async () => {
  const taken: unknown[] = [];
  const service = createServer(async (request, response) => {
    const body = JSON.parse(await text(request));
    if (request.url === '/api/email-relay/send') taken.push(body);
    const refusal = { success: false, error: 'This address is blocked' };
    // Both answers have status 200, so the sender has to look at `success` in the body.
    response.end(JSON.stringify(body.to === 'blocked@example.org' ? refusal : { success: true }));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => service.close());
  await once(service, 'listening');
  const books = await (await server.register()).createCompany('Erika & Sons');
  const mail = { to: 'customer@example.org', subject: 'Hello', html: '<p>Thank you</p>' };
  const send = (more = {}) => sendCompanyMail(books.companyId, { ...mail, ...more });
  process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  try {
    assert.deepEqual(await send(), { sent: true });
    const blocked = { sent: false, reason: 'This address is blocked', cause: 'failed' };
    assert.deepEqual(await send({ to: 'blocked@example.org' }), blocked);
    // Attachments, even an empty one, and copies are more than this service takes. Such a mail is
    // answered with `noMethod` instead of being sent without them.
    for (const more of [
      { attachments: [{ filename: 'a.pdf', content: Buffer.of() }] },
      { cc: ['office@example.org'] },
    ]) {
      const kept = await send(more);
      assert.equal(kept.sent ? '' : kept.cause, 'noMethod');
    }
    // Only the two plain mails arrived, the blocked one included; the two from the loop were never
    // posted.
    assert.deepEqual(taken, [
      { ...mail, fromName: 'Erika & Sons' },
      { ...mail, to: 'blocked@example.org', fromName: 'Erika & Sons' },
    ]);
    // Once a company has chosen a method, even one that sends nothing from the server, the service
    // is no longer used: `taken` stays at two.
    await books.put(`/api/companies/${books.companyId}/email-settings`, { email_method: 'mailto' });
    assert.equal((await send()).sent, false);
    assert.equal(taken.length, 2);
  } finally {
    // The variable would outlive this test and give companies without settings a way to send.
    delete process.env.ADMIN_PANEL_URL;
  }
});

// Port 465 speaks TLS from the start, so `secure` is set. On 587 the same wish becomes
// `requireTLS`: the connection begins plain and must be upgraded before it goes on.
test('a secure connection is one on every port', () => {
  assert.deepEqual(encryptionOf(465, true), { port: 465, secure: true, requireTLS: false });
  assert.deepEqual(encryptionOf(587, true), { port: 587, secure: false, requireTLS: true });
  assert.deepEqual(encryptionOf(587, false), { port: 587, secure: false, requireTLS: false });
});
