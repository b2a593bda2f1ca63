/*
 * Builds the shell and the server into a folder of their own, then starts the server there as a
 * separate process and uses it over HTTP. The order matters: the port is found and both builds are
 * done before the start, the server's output tells when requests can begin, and the session of the
 * registered owner carries the later calls.
 */
import { equal, match } from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { test } from 'node:test';
import { freePort } from '../tools/postgres.ts';
import { useTestDatabase } from '../tools/testing/database.ts';
import { releaseAfterTests } from '../tools/testing/release.ts';
import { register } from '../tools/testing/session.ts';
import { buildServer, buildShell } from './build-program.ts';
import { makeReleasedFolder } from './testing/shell.ts';

useTestDatabase();

test('the packaged program runs without the repository around it', async () => {
  const folder = makeReleasedFolder();
  const program = join(folder, 'Programs', 'app.asar.unpacked', 'server');
  await Promise.all([buildServer(program), buildShell(join(folder, 'shell'))]);
  for (const file of ['main.cjs', 'preload.cjs', 'pages/setup.html', 'pages/setup.js', 'pages/icon.ico']) {
    equal(existsSync(join(folder, 'shell', file)), true, file);
  }

  const port = await freePort();
  // Taken out so that the server falls back to its default backup folder, which is looked at
  // below.
  const { BACKUP_FOLDER, ...environment } = process.env;
  const server = spawn(process.execPath, [join(program, 'app', 'main.mjs')], {
    cwd: join(program, 'app'),
    env: { ...environment, PORT: port, LOG_FOLDER: folder, HOME: folder },
  });
  releaseAfterTests(async () => {
    // kill() gives false when the process is gone already. Its exit event would then never come,
    // and the wait would not end.
    if (server.kill()) await once(server, 'exit');
  });
  const output: Buffer[] = [];
  // Can only reject, so a crash during the start fails the test with the error output instead of
  // leaving it waiting.
  const ended = once(server, 'exit').then(() => Promise.reject(new Error(`The server ended: ${output.join('')}`)));
  // The cleanup stops the server too, which rejects this promise when nobody waits for it any
  // more. Without a handler that would count as an unhandled rejection.
  ended.catch(() => {});
  server.stderr.on('data', (part: Buffer) => output.push(part));
  // The words may be split over two chunks, so all output so far is joined before each look.
  while (!output.join('').includes('Server running'))
    output.push(...(await Promise.race([once(server.stdout, 'data'), ended])));

  const address = `http://localhost:${port}`;
  match(await (await fetch(address)).text(), /<title>Corvanta Pro<\/title>/);
  // Hashes a password, with a module that is compiled for each system.
  const owner = await register(address, 'ann');
  equal(owner.username, 'ann');
  // An update replaces the program's own folder, with all that lies in it.
  const { default_full_backup_dir } = (await owner.get('/api/backup-settings')).body;
  equal(relative(folder, default_full_backup_dir).split(sep)[0], 'AppData');
  // Long papers are drawn by workers, which have files of their own.
  const books = await owner.createCompany();
  const row = { kind: 'line', label: 'Bread', depth: 0, values: [1] };
  const table = { title: 'Sales', columns: [{ title: 'Amount', type: 'amount' }], rows: Array(400).fill(row) };
  const paper = await books.post('/api/reports/pdf', table);
  equal(paper.status, 200, JSON.stringify(paper.body));
});
