/*
 * Runs handleCrashes in child processes, since its work ends with the end of the process. For the
 * first child the test plays the crash-report service on a local port and reads the log folder
 * afterwards; the second child loses the readers of its output. Both are judged by their exit
 * code.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';

test('an exception that nothing caught is recorded and reported, and ends the process', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'crash-'));
  releaseAfterTests(() => rmSync(folder, { recursive: true }));
  const reports: any[] = [];
  const service = createServer(async (request, response) => {
    reports.push(await json(request));
    response.end();
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => service.close());
  await once(service, 'listening');

  // The interval would keep the child running, so its end shows that the handler has ended it.
  // Nothing handles the rejection, and Node then raises it as an uncaught exception, which is how
  // it comes to the handler.
  const code = `
    const { handleCrashes } = await import(${JSON.stringify(join(import.meta.dirname, 'crash.ts'))});
    handleCrashes();
    // The service is this test, which may be slow to answer.
    AbortSignal.timeout = () => new AbortController().signal;
    setInterval(() => {}, 1000);
    Promise.reject(new RangeError('nobody expected this'));`;
  const program = spawn(process.execPath, ['--input-type=module', '--eval', code], {
    env: {
      ...process.env,
      LOG_FOLDER: folder,
      CRASH_REPORT_URL: `http://127.0.0.1:${(service.address() as AddressInfo).port}/`,
    },
  });
  // The child exits only after its report is answered, and the service answers only after keeping
  // it. So both the file and the report are there once the exit is seen.
  assert.deepEqual(await once(program, 'exit'), [1, null]);
  const [file = ''] = readdirSync(folder);
  assert.deepEqual(
    JSON.parse(readFileSync(join(folder, file), 'utf8')).map((entry: { message: string }) => entry.message),
    ['nobody expected this'],
  );
  assert.deepEqual([reports.length, reports[0].level, reports[0].error.name], [1, 'fatal', 'RangeError']);
});

test('lines that nobody reads any more do not end the process', async () => {
  // Exit code 7 is neither the 1 of a crash nor the 0 of a normal end: it proves that all twenty
  // rounds of writing went by.
  const code = `
    const { handleCrashes } = await import(${JSON.stringify(join(import.meta.dirname, 'crash.ts'))});
    handleCrashes();
    let lines = 0;
    const write = () => {
      console.log('to nobody');
      console.error('to nobody');
      lines += 1;
      if (lines === 20) process.exit(7);
    };
    process.stdin.once('data', () => setInterval(write, 10));
    console.log('ready');`;
  const program = spawn(process.execPath, ['--input-type=module', '--eval', code]);
  // The order matters: 'ready' says that the handlers are in place, then the pipes are closed, and
  // only 'go' starts the writing.
  await once(program.stdout, 'data');
  program.stdout.destroy();
  program.stderr.destroy();
  program.stdin.write('go');
  assert.deepEqual(await once(program, 'exit'), [7, null]);
});
