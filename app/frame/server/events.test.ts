/*
 * Drives the event socket from real clients against a test server in the same process. Because of
 * that, the tests can read `connectedClients` and the log buffer directly, and can call the
 * emitters without a request. A window records whatever arrives, and a test compares that record
 * with what should have come. The first test must run before the takeover test, whose identified
 * windows stay registered and would raise the count of connected users.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { io, type Socket } from 'socket.io-client';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { type Session, startTestServer } from '../../../tools/testing/server.ts';
import { connectedClients, emitImportProgress } from './events.ts';
import { captureServerLog, type LogEntry, serverLogBuffer } from './health/console-capture.ts';

const server = await startTestServer();
const root = await server.register('root');
const owner = await (await server.register('owner')).createCompany();

interface Window {
  socket: Socket;
  /** Event names and payloads as they arrived. */
  received: Array<[string, any]>;
}

/**
 * The recorder is attached before the connection is awaited, so no early event is missed.
 */
async function openWindow(): Promise<Window> {
  const socket = io(server.url, { transports: ['websocket'], forceNew: true });
  releaseAfterTests(() => socket.disconnect());
  const received: Window['received'] = [];
  socket.onAny((event, payload) => received.push([event, payload]));
  await once(socket as never, 'connect');
  return { socket, received };
}

/**
 * The server doesn't acknowledge `identify`, so this watches the registry grow by one. Calls for
 * the same user must follow each other: two at once would both wait for a size of 1, which can
 * pass to 2 between two looks.
 */
async function identify({ socket }: Window, user: Session): Promise<void> {
  const windows = connectedClients.get(user.userId)?.size ?? 0;
  socket.emit('identify', identityOf(user));
  await until(() => connectedClients.get(user.userId)?.size === windows + 1);
}

/**
 * Has no time limit of its own: a condition that never comes true keeps the test waiting.
 */
async function until(condition: () => boolean): Promise<void> {
  while (!condition()) await delay(5);
}

const identityOf = ({ userId, token }: Session) => ({ userId, sessionToken: token });
const received = (window: Window, event: string) => window.received.some(([name]) => name === event);
const lineIn = (window: Window, text: string) =>
  window.received.find(([name, line]) => name === 'serverLog' && line.message.includes(text))?.[1];

/** Long enough for what must not arrive. */
const aMomentMs = 200;

test('notices reach all windows that proved their session', async () => {
  const [closed, first, second, stranger] = await Promise.all([openWindow(), openWindow(), openWindow(), openWindow()]);
  for (const window of [closed, first, second]) await identify(window, owner);
  // Three ways to fail: a token without a session, a valid token with another user's id, and no
  // fields at all.
  stranger.socket.emit('identify', { userId: owner.userId, sessionToken: 'made up' });
  stranger.socket.emit('identify', { ...identityOf(owner), userId: owner.userId + 1 });
  stranger.socket.emit('identify', null);
  closed.socket.disconnect();
  await delay(aMomentMs);

  // No user id becomes NaN, which matches no window, so 39 must reach nobody. The id given as text
  // is converted to a number, so 40 arrives.
  emitImportProgress(undefined, { percentage: 39 });
  emitImportProgress(String(owner.userId), { percentage: 40 });
  await until(() => first.received.length > 0 && second.received.length > 0);
  for (const window of [first, second]) assert.deepEqual(window.received, [['import-progress', { percentage: 40 }]]);
  assert.deepEqual([closed.received, stranger.received], [[], []]);
  // Counts users, not windows: the owner's two open windows share one entry.
  assert.equal(connectedClients.size, 1);
});

test('log lines reach the primary administrator, for as long as the session lasts', async () => {
  const [reader, other, silent] = await Promise.all([openWindow(), openWindow(), openWindow()]);
  // Anybody can administer a company: it takes no more than creating one.
  other.socket.emit('requestLogHistory', identityOf(owner));
  // Sends no token and never identified itself, so the server has no remembered token to fall back
  // on either.
  silent.socket.emit('requestLogHistory', {});
  reader.socket.emit('requestLogHistory', identityOf(root));
  await until(() => received(reader, 'logHistory'));
  // Gives the two refused requests time to be answered wrongly before the silence of their windows
  // is checked.
  await delay(aMomentMs);
  captureServerLog('warn', ['disk', { free: 3 }, 7, new Error('full')]);
  await until(() => lineIn(reader, 'disk'));
  const { level, message } = lineIn(reader, 'disk') as LogEntry;
  assert.deepEqual({ level, message }, { level: 'warn', message: 'disk {"free":3} 7 Error: full' });
  assert.deepEqual([other.received, silent.received], [[], []]);

  await root.post('/api/logout');
  // Logged right after the logout, without waiting for the session check that runs every ten
  // seconds.
  captureServerLog('info', ['after the session']);
  await delay(aMomentMs);
  assert.equal(lineIn(reader, 'after the session'), undefined);
});

test('a sign-in elsewhere signs all windows of the older session out', async () => {
  const user = await server.register();
  const windows = await Promise.all([openWindow(), openWindow()]);
  for (const window of windows) await identify(window, user);
  // A plain request instead of the session helper, because the notice names the browser and system
  // found in this User-Agent.
  await fetch(`${server.url}/api/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'User-Agent': 'Mozilla/5.0 (iPhone; like Mac OS X) Safari/604.1' },
    body: JSON.stringify({ username: user.username, password: 'correct horse' }),
  });
  await until(() => windows.every((window) => window.received.length > 0));
  const message = 'You were signed out because your account signed in from Safari on iOS.';
  for (const window of windows)
    assert.deepEqual(window.received, [['session_invalidated', { reason: 'session_taken_over', message }]]);
});

test('the log keeps its newest lines', () => {
  for (let line = 0; line < 1100; line += 1) captureServerLog('info', [line]);
  assert.deepEqual([serverLogBuffer.length, serverLogBuffer.at(-1)?.message], [1000, '1099']);
});
