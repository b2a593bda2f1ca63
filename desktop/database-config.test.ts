/*
 * Checks how the connection settings and the PostgreSQL credentials are stored, read back and
 * turned into the server's environment. The tests that store something open the settings on a new
 * folder, so none depends on what another one left. Two tests go without a settings object: one
 * plays the Windows program that protects bytes, the other calls the translation into environment
 * variables directly.
 */
import { deepEqual, equal, match } from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { SingleConnection } from './bridge.ts';
import { KeyFileSecrets } from './platform/chromium/key-file-secrets.ts';
import type { Folders } from './platform/platform.ts';
import { protectForComputer } from './shell/computer-protection.ts';
import { DatabaseSettings, databaseEnvironment } from './shell/database-config.ts';
import { Log } from './shell/log.ts';
import { makeReleasedFolder, playPrograms } from './testing/shell.ts';

const config: SingleConnection = {
  connectionMode: 'lan',
  host: 'office-server',
  port: '5433',
  database: 'books',
  user: 'ann',
  password: 'Tr0ub4dor',
  setupType: null,
  installationType: 'existing',
  databaseLocation: null,
};

/**
 * Two calls with the same folder give separate objects over the same files, so the second one can
 * know only what was stored. The cast lets two folders pass for the full set, and any other folder
 * would be undefined here.
 */
function openSettings(folder: string): DatabaseSettings {
  const folders = { userData: join(folder, 'user'), sharedData: join(folder, 'shared') };
  mkdirSync(folders.userData, { recursive: true });
  const secrets = new KeyFileSecrets({ user: folders.userData, computer: folders.sharedData });
  return new DatabaseSettings({ folders: folders as Partial<Folders> as Folders, secrets }, new Log(folders.userData));
}

test('the configuration is kept protected, and older files are still read', async () => {
  const folder = makeReleasedFolder();
  const file = join(folder, 'user', 'database-config.json');
  const settings = openSettings(folder);
  equal(await settings.loadDatabaseConfig(), null);

  // The older form is plain JSON in base64, with the id under installation_id. Reading leaves that
  // name as it is.
  writeFileSync(file, Buffer.from(JSON.stringify({ ...config, installation_id: 'old-1' })).toString('base64'));
  deepEqual(await settings.loadDatabaseConfig(), { ...config, installation_id: 'old-1' });

  deepEqual(await settings.saveDatabaseConfiguration(config), { success: true });
  const content = readFileSync(file, 'utf8');
  match(content, /^[\w+/]+=*$/);
  // Base64 alone would still show the host once decoded, so this tells protection from mere
  // encoding.
  equal(Buffer.from(content, 'base64').includes('office-server'), false);
  // Saving moves the id from the older name to installationId and keeps its value, although the
  // saved configuration had none.
  deepEqual(await openSettings(folder).loadDatabaseConfig(), { ...config, installationId: 'old-1' });
  // The environment follows the save at once, without opening the settings again.
  equal(settings.serverEnvironment.DB_PORT, '5433');

  // Damaged content counts as no configuration, and loading does not throw. The last one is valid
  // JSON, but a string and not an object.
  for (const damaged of ['', 'bm90aGluZw==', '"text"']) {
    writeFileSync(file, damaged);
    equal(await settings.loadDatabaseConfig(), null, `a file holding ${damaged}`);
  }
});

test('a configuration that can not be stored changes nothing', async () => {
  const folder = makeReleasedFolder();
  const settings = openSettings(folder);
  // A folder in the place of the file makes writing fail on each system, whatever the user's
  // rights are.
  mkdirSync(join(folder, 'user', 'database-config.json'));
  deepEqual(await settings.saveDatabaseConfiguration(config), { success: false });
  // The host is still the one of this process, or undefined on both sides, and not office-server.
  equal(settings.serverEnvironment.DB_HOST, process.env.DB_HOST);
});

test('an installation gets its id once', async () => {
  const settings = openSettings(makeReleasedFolder());
  await settings.saveDatabaseConfiguration(config);
  const first = (await settings.loadDatabaseConfig())?.installationId;
  match(first!, /^[\da-f-]{36}$/);
  // The configuration given here has no id either, so the second save has to take over the stored
  // one.
  await settings.saveDatabaseConfiguration(config);
  equal((await settings.loadDatabaseConfig())?.installationId, first);
});

test('what Windows protects for the computer comes back as it was', async () => {
  // Gives back what it is given, as protecting and unprotecting together do.
  playPrograms({ 'powershell.exe': 'cat' });
  // The letters ö and ß take two bytes each in UTF-8 and the euro sign three, so a wrong encoding
  // on the way would change the bytes.
  const bytes = Buffer.from('{"password":"Größe €5"}');
  const protectedBytes = await protectForComputer('Protect', bytes);
  deepEqual(Buffer.from(await protectForComputer('Unprotect', protectedBytes)), bytes);
});

test('with two addresses the server prefers the local network', () => {
  // Host and port are left out, so the expected values can come only from the LAN and remote
  // pairs.
  const { host, port, setupType, ...rest } = config;
  const hosts = { lanHost: '192.168.1.10', lanPort: '5432', remoteHost: '100.64.0.7', remotePort: '5433' };
  // The LAN pair becomes the main address and the remote pair the fallback, and the mode "both" is
  // called "dual" for the server.
  deepEqual(databaseEnvironment({ ...rest, ...hosts, connectionMode: 'both' }), {
    DB_HOST: '192.168.1.10',
    DB_PORT: '5432',
    DB_HOST_FALLBACK: '100.64.0.7',
    DB_PORT_FALLBACK: '5433',
    DB_NAME: 'books',
    DB_USER: 'ann',
    DB_PASSWORD: 'Tr0ub4dor',
    DB_CONNECTION_MODE: 'dual',
  });
});

test('saved credentials gain the application user and keep the superuser', async () => {
  const settings = openSettings(makeReleasedFolder());
  deepEqual(await settings.getSavedPostgresCredentials(), { found: false });
  await settings.saveCredentials({ postgresPassword: 'generated', version: '16', serviceName: 'postgresql-x64-16' });
  // An empty host becomes localhost. User, database and port are not given at all and get their
  // defaults.
  await settings.saveAppCredentials({ password: 'secret', host: '' });
  // The time differs with each run, so only its form is checked.
  const { savedAt, ...saved } = await settings.getSavedPostgresCredentials();
  match(savedAt!, /^\d{4}-\d\d-\d\dT[\d:.]+Z$/);
  // The second save adds to the first and does not replace it. The service name is not handed
  // back.
  deepEqual(saved, {
    found: true,
    postgresPassword: 'generated',
    version: '16',
    appUserPassword: 'secret',
    appUser: 'corvanta_pro_user',
    appDatabase: 'corvanta_pro_db',
    appHost: 'localhost',
    appPort: 5432,
  });
});
