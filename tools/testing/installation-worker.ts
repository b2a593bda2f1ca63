// Serves until whoever has started it says so: what the server leaves behind is released like that of any test.
import { once } from 'node:events';
import { test } from 'node:test';
import { startTestServer } from './server.ts';

const server = await startTestServer();

test('another installation', async () => {
  const ended = once(process, 'message');
  process.send?.(server.url);
  await ended;
  process.disconnect?.();
});
