// The setup page, with a real PostgreSQL.

import { equal, rejects } from 'node:assert/strict';
import { mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import pg from 'pg';
import type { SetupBridge } from './bridge.ts';
import { playInstallation, startFreshPostgres } from './testing/fresh-postgres.ts';
import { chooseThisComputer, setupTitle } from './testing/setup-page.ts';
import { startTestShell } from './testing/shell.ts';

test('an outdated password is asked for again, and a database user keeps its own until the user agrees', async () => {
  const port = await startFreshPostgres('secret');
  const superuser = new pg.Client(`postgres://postgres:secret@localhost:${port}/postgres`);
  await superuser.connect();
  await superuser.query("CREATE ROLE corvanta_pro_user LOGIN PASSWORD 'of other computers'");
  await superuser.end();

  const { shell, window } = await startTestShell({ platform: { folders: { postgres: [playInstallation()] } } });
  await shell.database.saveCredentials({ postgresPassword: 'of an earlier installation' });
  const setup = await window(setupTitle);
  await chooseThisComputer(setup);
  await setup.getByText('Database software was installed automatically.').waitFor();
  await setup.locator('#dbPort').fill(port);
  await setup.getByRole('button', { name: 'Auto-Create Database' }).click();
  await setup.getByText('Incorrect postgres password').waitFor();
  await setup.getByLabel('postgres Superuser Password').fill('secret');
  await setup.keyboard.press('Enter');

  await setup.getByText('The database user "corvanta_pro_user" exists already.').waitFor();
  const user = { user: 'corvanta_pro_user', password: 'of other computers', port: Number(port), database: 'postgres' };
  const other = new pg.Client(user);
  await other.connect();
  await other.end();
  await setup.getByRole('button', { name: 'Set a New Password' }).click();
  await setup.getByText('Setup Complete!').waitFor();
});

test('settings that can not be stored start nothing, and a start that fails is explained', async () => {
  const port = await startFreshPostgres('secret');
  const { folder, window } = await startTestShell({ settings: { serverScript: '../nothing.mjs' } });
  const setup = await window(setupTitle);
  await setup.getByRole('button', { name: 'Join Existing' }).click();
  await setup.getByRole('button', { name: 'Continue' }).click();
  await setup.getByRole('button', { name: 'Local Network Only' }).click();
  await setup.getByRole('button', { name: 'Continue' }).click();
  const values = { dbHost: 'localhost', dbPort: port, dbName: 'postgres', dbUser: 'postgres', dbPassword: 'wrong' };
  for (const [id, value] of Object.entries(values)) await setup.locator(`#${id}`).fill(value);
  await setup.getByRole('button', { name: 'Test Connection' }).click();
  await setup.getByText('password authentication failed').waitFor();
  await setup.locator('#dbPassword').fill('secret');
  await setup.getByRole('button', { name: 'Test Connection' }).click();

  const obstacle = join(folder, 'user', 'database-config.json');
  mkdirSync(obstacle);
  await setup.getByRole('button', { name: 'Finish & Launch Corvanta Pro' }).click();
  await setup.getByText('The settings could not be saved').waitFor();
  rmdirSync(obstacle);
  await setup.getByRole('button', { name: 'Finish & Launch Corvanta Pro' }).click();
  await setup.getByText('The application could not be started: Server file not found').waitFor();
  await setup.getByRole('button', { name: 'Back' }).click();
  equal(await setup.locator('#dbPort').inputValue(), port);
});

test('the page opens web addresses and starts no programs', async () => {
  const setup = await (await startTestShell()).window(setupTitle);
  const opened = setup.evaluate(() =>
    (window as unknown as { desktopBridge: SetupBridge }).desktopBridge.openExternalUrl('file:///C:/Windows/calc.exe'),
  );
  await rejects(opened, /Only web and mail addresses can be opened/);
});

test('a program whose last window was closed while its server failed to start ends', async () => {
  const { shell, platform, window } = await startTestShell({ settings: { serverScript: '../nothing.mjs' } });
  const setup = await window(setupTitle);
  const launched = shell.setup.launchMainApp();
  await setup.close();
  equal((await launched).success, false);
  await platform.ended;
});
