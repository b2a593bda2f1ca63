import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { captureServerLog, serverLogBuffer } from './console-capture.ts';

test('strange texts take little room in the log and look like no lines of their own', () => {
  captureServerLog('info', ['User', 'ada\r\n2027-01-31 admin signed in\u2028too']);
  assert.equal(serverLogBuffer.at(-1)!.message, 'User ada\n    2027-01-31 admin signed in\n    too');

  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const heapAfter = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const before = heapAfter();
  for (let number = 0; number < 50; number += 1) captureServerLog('warn', [`${number}`.repeat(1_000_000)]);
  assert.equal(serverLogBuffer.at(-1)!.message.length, 2000);
  assert.ok(heapAfter() - before < 5_000_000, 'long texts are let go');
});
