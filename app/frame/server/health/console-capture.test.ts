/*
 * Checks that logged text can neither pose as further lines nor carry terminal codes, both in the
 * process output behind captureConsole and in the buffer that captureServerLog fills. The buffer
 * belongs to the module and outlives a test, so each check looks at its last entry.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { captureConsole, captureServerLog, serverLogBuffer } from './console-capture.ts';

test('what somebody sends writes neither lines nor codes into the output of the process', (t) => {
  const written: string[] = [];
  // Caught below the console, so that the texts compared are those that would reach the terminal.
  t.mock.method(process.stdout, 'write', (text: string) => written.push(text));
  t.mock.method(process.stderr, 'write', (text: string) => written.push(text));
  const release = captureConsole();
  console.log('Company 7\n🚫 Company 8', { name: 'Ada\x1b[2J\nroot' });
  console.error('Failed:', new Error('no\x1b[2J\nroot'));
  release();
  t.mock.restoreAll();
  assert.equal(written[0], "Company 7\n    🚫 Company 8 { name: 'Ada\\x1B[2J\\nroot' }\n");
  assert.match(written[1]!, /^Failed: Error: no\[2J\n {4}root\n {4}at /);
});

test('strange texts take little room in the log and look like no lines of their own', () => {
  captureServerLog('info', ['User', 'ada\r\n2027-01-31 admin signed in\u2028too']);
  assert.equal(serverLogBuffer.at(-1)!.message, 'User ada\n    2027-01-31 admin signed in\n    too');

  captureServerLog('info', ['Company 7\x1b[2J\x1b]0;title\x07\tis closed']);
  assert.equal(serverLogBuffer.at(-1)!.message, 'Company 7[2J]0;title\tis closed');

  setFlagsFromString('--expose-gc');
  // The flag comes after the start of the process, so gc is fetched from a new context, which has
  // it as a global.
  const collectGarbage = runInNewContext('gc') as () => void;
  const heapAfter = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const before = heapAfter();
  // Fifty texts of one or two million characters come to about 90 MB. The heap stays within 5 MB
  // only if the buffer holds copies of the short cuts and not references into the long texts.
  for (let number = 0; number < 50; number += 1) captureServerLog('warn', [`${number}`.repeat(1_000_000)]);
  assert.equal(serverLogBuffer.at(-1)!.message.length, 2000);
  assert.ok(heapAfter() - before < 5_000_000, 'long texts are let go');
});
