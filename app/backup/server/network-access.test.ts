/*
 * Plays an installed PostgreSQL service and checks what enabling network access does to its files,
 * its service and its port. installService builds the server, puts a scripted `systemctl` first in
 * PATH and points process.env at the new database, so the functions under test run unchanged. The
 * test then goes through three states in order: closed, refused because a file is missing, and
 * enabled twice. Each state builds on what the one before left in the files and in the log of
 * calls.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { chownSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { delimiter, dirname, join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { startPostgres, withMaintenanceClient } from '../../../tools/postgres.ts';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { closeDatabase, query } from '../../frame/server/database.ts';
import { enableNetworkAccess, readNetworkInfo } from './network-access.ts';

/**
 * PostgreSQL as packages install it: its settings lie in a folder of their own, the program signs in with a role that owns
 * its database alone, and `systemctl` restarts the service. That one is played by a script.
 */
async function installService() {
  const home = makeTestFolder();
  const first = await startPostgres(home);
  const { DB_PORT: port } = first.environment;
  // Signs in with the first server's settings, which stay valid later because the service is given
  // the same port.
  const administer = <T>(sql: string) =>
    withMaintenanceClient(first.environment, async (client) => (await client.query(sql)).rows as T[]);
  await administer("CREATE ROLE books LOGIN PASSWORD 'of the books'");
  // The space in the name makes the test depend on quoting in the rules of pg_hba.conf.
  await administer('CREATE DATABASE "their books" OWNER books');
  // Lets the role see config_file and hba_file, so readServer gets the paths from the server
  // instead of searching the usual folders.
  await administer('GRANT pg_read_all_settings TO books');
  const data = join(home, 'data');
  // The file starts with the path of the server program, and pg_ctl is taken from the same folder.
  const programs = dirname(/^\S+/.exec(readFileSync(join(data, 'postmaster.opts'), 'utf8'))![0]);
  await first.stop();

  const settings = join(home, 'etc');
  mkdirSync(settings);
  const { uid, gid } = statSync(data);
  chownSync(settings, uid, gid);
  for (const name of ['postgresql.conf', 'pg_hba.conf']) renameSync(join(data, name), join(settings, name));
  // pg_ctl is given the settings folder, so the configuration itself has to say where the data and
  // the rules are.
  const place = `data_directory = '${data}'\nhba_file = '${settings}/pg_hba.conf'\nport = ${port}`;
  // The byte e5 is not valid UTF-8 here, so rewriting the file as UTF-8 would change it. Both
  // addresses are loopback, so the server counts as not listening to the network.
  const language = Buffer.from(
    "# Norwegian (Bokm\xe5l)\nlisten_addresses = 'localhost, ::1'\nunix_socket_directories = ''\n",
    'latin1',
  );
  const original = readFileSync(join(settings, 'postgresql.conf'));
  writeFileSync(join(settings, 'postgresql.conf'), Buffer.concat([original, Buffer.from(`\n${place}\n`), language]));

  // PostgreSQL refuses to run as root, so root steps down to the owner of the data.
  const as = process.getuid?.() === 0 ? ['setpriv', `--reuid=${uid}`, `--regid=${gid}`, '--clear-groups'] : [];
  const command = [
    ...as,
    join(programs, 'pg_ctl'),
    '--pgdata',
    settings,
    '--log',
    join(home, 'log'),
    '--wait',
    '--silent',
  ];
  const services = makeTestFolder();
  // Logs its arguments, then hands the first to pg_ctl: 'restart postgresql' is noted whole and
  // runs as 'restart'.
  const script = `#!/bin/sh\necho "$@" >> ${services}/calls\ncd ${home} && exec ${command.join(' ')} "$1"\n`;
  writeFileSync(join(services, 'systemctl'), script, { mode: 0o755 });
  const control = (action: string) => promisify(execFile)(join(services, 'systemctl'), [action]);
  await control('start');
  // The pool closes before the server stops, and the files go once nothing uses them.
  releaseAfterTests(async () => {
    await closeDatabase();
    await control('stop');
    rmSync(home, { recursive: true, force: true });
  });
  const role = { DB_NAME: 'their books', DB_USER: 'books', DB_PASSWORD: 'of the books' };
  Object.assign(process.env, first.environment, role, { PATH: `${services}${delimiter}${process.env.PATH}` });
  // latin1 gives each byte one character, so equal strings mean equal bytes.
  const read = (name: string) => readFileSync(join(settings, name), 'latin1');
  return { port: Number(port), settings, administer, read, calls: () => readFileSync(join(services, 'calls'), 'utf8') };
}

/** At another address than the one at which it always listens. */
function isReached(port: number): Promise<boolean> {
  // The first outcome settles the promise. A connection is enough, as pg_hba.conf is not asked
  // before somebody signs in.
  return new Promise((resolve) => {
    const socket = connect({ port, host: '127.0.0.2' }, () => resolve(true));
    socket.once('error', () => resolve(false)).once('close', () => socket.destroy());
    socket.once('connect', () => socket.end());
  });
}

test('an installed database lets the own network in, once, and stays closed where its files can not be changed', async () => {
  const service = await installService();
  const { port, settings, read, administer } = service;
  const before = { conf: read('postgresql.conf'), rules: read('pg_hba.conf') };
  const closed = await readNetworkInfo();
  assert.deepEqual([closed.networkEnabled, closed.partiallyConfigured, await isReached(port)], [false, false, false]);

  const hba = join(settings, 'pg_hba.conf');
  // postgresql.conf is still written in this run, but without the rules there is no restart, so
  // the running server stays closed.
  renameSync(hba, `${hba}.away`);
  const refused = await enableNetworkAccess();
  assert.match(
    refused.details.pgHbaConf.message,
    /^ENOENT.* By hand: add these lines at the top of .*pg_hba\.conf: host "their books" "books" 10\./,
  );
  assert.match(refused.details.serviceRestart.message, /^Not restarted/);
  renameSync(`${hba}.away`, hba);

  // The first run restarts because the server still listens on loopback alone. The second finds it
  // listening and only reloads.
  for (const calls of ['start\nrestart postgresql\n', 'start\nrestart postgresql\nreload postgresql\n']) {
    const { success, details } = await enableNetworkAccess();
    assert.equal(success, true, JSON.stringify(details));
    assert.equal(service.calls(), calls);
    assert.deepEqual([(await readNetworkInfo()).networkEnabled, await isReached(port)], [true, true]);
    assert.equal((await query('SELECT current_user AS name')).rows[0].name, 'books');
    const [conf, rules] = [read('postgresql.conf'), read('pg_hba.conf')];
    // The new address goes to the end, where the last setting counts, and the rules to the top,
    // where the first match counts.
    assert.ok(conf.startsWith(before.conf) && rules.endsWith(before.rules));
    assert.equal(conf.match(/^listen_addresses = '\*'$/gm)!.length, 1);
    // The second run must not overwrite these copies with files that already hold the program's
    // lines.
    assert.deepEqual(
      [read('postgresql.conf.before-network-access'), read('pg_hba.conf.before-network-access')],
      [before.conf, before.rules],
    );
    const admitted = await administer(
      `SELECT type, database, user_name, address, auth_method, error FROM pg_hba_file_rules ORDER BY line_number LIMIT 5`,
    );
    const rule = {
      type: 'host',
      database: ['their books'],
      user_name: ['books'],
      auth_method: 'scram-sha-256',
      error: null,
    };
    assert.deepEqual(
      admitted,
      ['10.0.0.0', '172.16.0.0', '192.168.0.0', '100.64.0.0', 'fd00::'].map((address) => ({ ...rule, address })),
    );
  }
});
