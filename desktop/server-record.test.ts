import { deepEqual } from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { releaseAfterTests } from '../tools/testing/release.ts';
import { Log } from './shell/log.ts';
import { ServerRecord } from './shell/server-record.ts';
import { makeReleasedFolder } from './testing/shell.ts';

test('only the very server that an earlier run started is ended', async () => {
  const folder = makeReleasedFolder();
  const script = join(folder, 'server.mjs');
  writeFileSync(script, 'console.log("up"); setInterval(() => {}, 1000);');
  const start = async (): Promise<ChildProcess> => {
    const child = spawn(process.execPath, [script]);
    releaseAfterTests(() => child.kill('SIGKILL'));
    await once(child.stdout, 'data');
    return child;
  };
  const file = join(folder, 'server-process.json');
  const record = new ServerRecord(folder, new Log(folder));

  const server = await start();
  await record.note(server.pid!, script);
  const noted = JSON.parse(readFileSync(file, 'utf8'));
  const strangers = { startedAt: 'Fri Jan  1 00:00:00 2027', script: '/opt/other/server.mjs' };
  for (const [field, value] of Object.entries(strangers)) {
    writeFileSync(file, JSON.stringify({ ...noted, [field]: value }));
    await record.endOrphan();
    deepEqual([server.exitCode, server.signalCode], [null, null], `another ${field}`);
  }

  writeFileSync(file, JSON.stringify(noted));
  const ended = once(server, 'exit');
  await record.endOrphan();
  deepEqual(await ended, [null, 'SIGKILL']);
});
