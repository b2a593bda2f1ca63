// Serves until whoever has started it says so: what the server leaves behind is released like that of any test.
import { once } from 'node:events';
import { test } from 'node:test';
import { startTestServer } from './server.ts';

const server = await startTestServer();

test('another installation', async () => {
  // A test file that is stopped says nothing any more.
  const ended = Promise.race([once(process, 'message'), once(process, 'disconnect')]);
  process.send?.(server.url);
  await ended;
  if (process.connected) process.disconnect?.();
});
