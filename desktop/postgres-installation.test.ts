// The setup page on a Windows computer without PostgreSQL. Its installer is played by a small program, which the page
// downloads and runs like the real one; the database that it leaves behind is real.

import { deepEqual, equal } from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { releaseAfterTests } from '../tools/testing/release.ts';
import { startFreshPostgres } from './testing/fresh-postgres.ts';
import { chooseThisComputer, setupTitle } from './testing/setup-page.ts';
import { makeReleasedFolder, playPrograms, startTestShell, type TestShellOptions } from './testing/shell.ts';

/** Serves an installer behind a redirect, as download sites do. */
async function serveInstaller(script: string): Promise<string> {
  const server = createServer((request, response) => {
    if (request.url === '/latest') response.writeHead(302, { Location: '/installer.exe' }).end();
    else response.end(`#!${process.execPath}\n${script}`);
  });
  await new Promise<void>((resolve) => server.listen(0, resolve));
  releaseAfterTests(() => server.close());
  return `http://localhost:${(server.address() as AddressInfo).port}/latest`;
}

function windowsWithout(postgres: string, address: string, sharedData = makeReleasedFolder()): TestShellOptions {
  return {
    platform: { system: 'win32', folders: { postgres: [postgres], sharedData } },
    settings: { postgresInstaller: { address, approximateSize: 1000, publisher: 'PostgreSQL Publisher' } },
  };
}

playPrograms({
  'powershell.exe': `
    case "$*" in
      *Get-AuthenticodeSignature*) cat > /dev/null; printf 'Valid\\nPostgreSQL Publisher' | base64;;
      *) exit 1;;
    esac`,
});

test('PostgreSQL is installed by itself, and a later installation finds its database again', async () => {
  const port = await startFreshPostgres('not known to anybody');
  const postgres = makeReleasedFolder();
  const sharedData = makeReleasedFolder();
  const installer = `
    const { accessSync, mkdirSync, writeFileSync } = require('node:fs');
    const { Client } = require(${JSON.stringify(createRequire(import.meta.url).resolve('pg'))});
    const password = process.argv[process.argv.indexOf('--superpassword') + 1];
    // The password is safe before it is in use.
    accessSync(${JSON.stringify(join(sharedData, 'postgres-credentials.dat'))});
    const client = new Client('postgres://postgres:not%20known%20to%20anybody@localhost:${port}/postgres');
    client.connect()
      .then(() => client.query("ALTER ROLE postgres PASSWORD '" + password + "'"))
      .then(() => client.end())
      .then(() => {
        const folder = ${JSON.stringify(join(postgres, '16', 'bin'))};
        mkdirSync(folder, { recursive: true });
        writeFileSync(folder + '/postgres.exe', '');
        writeFileSync(folder + '/pg_isready.exe', '#!/bin/sh\\necho accepting connections', { mode: 0o755 });
      });`;
  const computer = windowsWithout(postgres, await serveInstaller(installer), sharedData);
  const { shell, folder, window } = await startTestShell(computer);
  const setup = await window(setupTitle);
  await chooseThisComputer(setup);
  await setup.getByText('PostgreSQL not found on this computer').waitFor();
  await setup.getByText('PostgreSQL is Ready!').waitFor();

  // Nobody has to know the password that the installation made up.
  await setup.getByText('Database software was installed automatically.').waitFor();
  await setup.locator('#dbPort').fill(port);
  await setup.getByRole('button', { name: 'Auto-Create Database' }).click();
  await setup.getByText('Setup Complete!').waitFor();
  const { postgresPassword } = (await shell.database.loadCredentials())!;
  equal(readFileSync(shell.log.file, 'utf8').includes(postgresPassword!), false);
  equal(existsSync(join(folder, 'temporary', 'postgresql-installer.exe')), false);

  const again = await (await startTestShell(computer)).window(setupTitle);
  await chooseThisComputer(again);
  await again.getByText('Found saved database credentials - reconnecting automatically!').waitFor();
  await again.getByText('Setup Complete!').waitFor();
  deepEqual(await again.locator('#summary dd').allTextContents(), [
    'New Installation',
    'This Computer',
    'localhost',
    'corvanta_pro_db',
  ]);
});

test('a failed installation is explained without its password, and none starts after Back', async () => {
  const runs = join(makeReleasedFolder(), 'runs');
  writeFileSync(runs, '');
  const installer = `
    require('node:fs').appendFileSync(${JSON.stringify(runs)}, process.argv[process.argv.indexOf('--superpassword') + 1]);
    console.error('No space left on the disk');
    process.exit(1);`;
  const { shell, window } = await startTestShell(windowsWithout(makeReleasedFolder(), await serveInstaller(installer)));
  const setup = await window(setupTitle);
  await chooseThisComputer(setup);
  const alert = setup.locator('#alert');
  await alert.getByText('Installation failed: ').waitFor();
  const text = await alert.textContent();
  const password = readFileSync(runs, 'utf8');
  deepEqual([text?.includes('No space left'), text?.includes(password), password.length], [true, false, 24]);
  equal(await shell.database.loadCredentials(), null);

  // Two seconds after this step has opened the installation would start. The page's clock stands still until Back is pressed.
  await setup.clock.install();
  await setup.clock.pauseAt(Date.now() + 60_000);
  await setup.getByRole('button', { name: 'Back' }).click();
  await setup.getByRole('button', { name: 'This Computer' }).click();
  await setup.getByRole('button', { name: 'Continue' }).click();
  await setup.getByText('Database Setup Required').waitFor();
  await setup.getByRole('button', { name: 'Back' }).click();
  await setup.clock.runFor(2500);
  await setTimeout(500);
  equal(readFileSync(runs, 'utf8'), password);
});
