import { equal, match } from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { Log } from './shell/log.ts';
import { runProgram } from './shell/programs.ts';
import { keepSecret, messageOf } from './shell/secrets.ts';
import { makeReleasedFolder } from './testing/shell.ts';

test('a full log begins anew and keeps one older generation', () => {
  const folder = makeReleasedFolder();
  const file = join(folder, 'desktop-log.txt');
  const older = join(folder, 'desktop-log.old.txt');
  writeFileSync(older, 'long ago');
  writeFileSync(file, 'x'.repeat(5 * 1024 * 1024));
  const log = new Log(folder);
  log.write('first');
  log.write('second');
  match(readFileSync(file, 'utf8'), /^\[[\d-]+T[\d:.]+Z\] first\n\[.+\] second\n$/);
  equal(statSync(older).size, 5 * 1024 * 1024);
});

test('a failed program does not give its password away', async () => {
  const folder = makeReleasedFolder();
  keepSecret('hunter22');
  const program = ['-e', 'console.error(process.argv[1]); process.exit(3)', '--superpassword=hunter22'];
  const { failure } = await runProgram(process.execPath, program, { timeoutMs: 60_000 });
  match(failure, /--superpassword=\*\*\*\*/);
  equal(messageOf(new Error('role with hunter22')), 'role with ****');
  const log = new Log(folder);
  log.write(`Running: installer hunter22`);
  equal(readFileSync(log.file, 'utf8').includes('hunter22'), false);
});

test('an ordinary word is masked only where passwords stand', () => {
  for (const password of ['postgres', 'a']) keepSecret(password);
  const lines = {
    'password authentication failed for user "postgres"': 'password authentication failed for user "postgres"',
    'setup.exe --superpassword postgres --port 5432': 'setup.exe --superpassword **** --port 5432',
    'postgres://postgres:postgres@localhost/a': 'postgres://postgres:****@localhost/a',
    '{"user":"a","password":"a"}': '{"user":"a","password":"****"}',
  };
  for (const [line, masked] of Object.entries(lines)) equal(messageOf(line), masked);
});
