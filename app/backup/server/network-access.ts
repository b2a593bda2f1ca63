// Lets other computers of the own network reach the database: the same program there then works in the same books. The
// application's role and database are admitted, and nobody else.
import { execFile } from 'node:child_process';
import { existsSync, globSync } from 'node:fs';
import { chmod, chown, copyFile, open, readFile, realpath, rename, rm, stat } from 'node:fs/promises';
import { networkInterfaces } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { connectionSettings, isConnectionError, query } from '../../frame/server/database.ts';
import type { Route } from '../../frame/server/routes.ts';

interface Step {
  success: boolean;
  message: string;
}

const begin = '# Network access of the accounting program: these lines are written by it';
const end = '# End of network access';
const ownLines = new RegExp(`^${begin}$[^]*?^${end}$\\r?\\n?`, 'gm');
/** Private networks, and the range of private overlay networks. */
const admitted = ['10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '100.64.0.0/10', 'fd00::/8'];
const firewallRule = 'Accounting database';
const isWindows = process.platform === 'win32';
/** A service that has been told to restart may still read what it had noted last. */
const restartLimitMs = 30_000;

export const networkRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/admin/network-info',
    access: 'installationAdmin',
    failure: 'Failed to read the network settings',
    handle: readNetworkInfo,
  },
  {
    method: 'POST',
    path: '/api/admin/enable-network-access',
    access: 'installationAdmin',
    failure: 'Failed to enable network access',
    handle: enableNetworkAccess,
  },
];

export async function readNetworkInfo() {
  const { port, database, user } = await connectionSettings();
  const addresses = Object.values(networkInterfaces())
    .flatMap((each) => each ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
  const isOverlay = (address: string) => /^100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./.test(address);
  const { listens, hbaFile } = await readServer();
  const rules = hbaFile && (await readFile(hbaFile, 'latin1').catch(() => null));
  const isAdmitted = Boolean(rules?.match(ownLines));
  const configStatus = {
    postgresqlConf: { configured: listens },
    pgHbaConf: { configured: isAdmitted },
    // A firewall that isn't there is in nobody's way, which only counts once somebody may come.
    firewall: { configured: isWindows ? await hasFirewallRule() : listens && isAdmitted && !(await findFirewall()) },
  };
  const states = Object.values(configStatus).map(({ configured }) => configured);
  return {
    localIP: addresses.find((address) => !isOverlay(address)) ?? null,
    tailscaleIP: addresses.find(isOverlay) ?? null,
    port,
    database,
    username: user,
    configStatus,
    networkEnabled: states.every(Boolean),
    partiallyConfigured: states.some(Boolean) && !states.every(Boolean),
  };
}

interface DatabaseServer {
  isSuperuser: boolean;
  /** On this computer, whose files these are. */
  isHere: boolean;
  listens: boolean;
  /** Null where they aren't found. */
  configFile: string | null;
  hbaFile: string | null;
  version: number;
}

async function readServer(): Promise<DatabaseServer> {
  const { rows } = await query<DatabaseServer & { port: number }>(
    `SELECT (SELECT rolsuper FROM pg_roles WHERE rolname = current_user) AS "isSuperuser",
       inet_client_addr() IS NOT DISTINCT FROM inet_server_addr() AS "isHere",
       EXISTS (SELECT FROM regexp_split_to_table(current_setting('listen_addresses'), '\\s*,\\s*') address
         WHERE address !~ '^(localhost|127\\..*|::1|)$') AS listens,
       (SELECT setting FROM pg_settings WHERE name = 'config_file') AS "configFile",
       (SELECT setting FROM pg_settings WHERE name = 'hba_file') AS "hbaFile",
       current_setting('port')::integer AS port,
       current_setting('server_version_num')::integer / 10000 AS version`,
  );
  const { port, ...server } = rows[0]!;
  if (!server.isHere) return { ...server, configFile: null, hbaFile: null };
  // Most roles may not know where they are.
  const folder = server.configFile ? dirname(server.configFile) : await findConfigFolder(server.version, port);
  server.configFile ??= folder && join(folder, 'postgresql.conf');
  server.hbaFile ??= folder && join(folder, 'pg_hba.conf');
  return server;
}

/** Where installers put them. Several servers may be installed, and each has a port of its own. */
async function findConfigFolder(version: number, port: number): Promise<string | null> {
  const usual = isWindows
    ? [`C:/Program Files/PostgreSQL/${version}/data`]
    : [`/etc/postgresql/${version}/*`, `/var/lib/pgsql/${version}/data`, '/var/lib/pgsql/data'];
  for (const file of globSync(usual.map((folder) => `${folder}/postgresql.conf`))) {
    const text = await readFile(file, 'latin1').catch(() => null);
    const ports = [...(text ?? '').matchAll(/^\s*port\s*=?\s*'?(\d+)/gm)].map(([, digits]) => Number(digits));
    if (text !== null && (ports.at(-1) ?? 5432) === port) return dirname(file);
  }
  return null;
}

export async function enableNetworkAccess() {
  const server = await readServer();
  const { port = 5432, database = '', user = '' } = await connectionSettings();
  if (!server.isHere)
    return refuse('The database runs on another computer. Let others reach it there, with its own settings.');
  if (server.isSuperuser)
    return refuse(
      'This database stays closed to other computers: the program signs in to it with all rights, and its port may change ' +
        'with each start. Install PostgreSQL as a service, with a role of its own for this program, and connect to that.',
    );
  const access = admitted.map((network) => `host ${quoted(database)} ${quoted(user)} ${network} scram-sha-256`);
  const configFile = server.configFile ?? 'postgresql.conf';
  const hbaFile = server.hbaFile ?? 'pg_hba.conf';
  const files = {
    postgresqlConf: await attempt(`add the line listen_addresses = '*' to ${configFile}`, () =>
      // The last line of a setting counts.
      writeOwnLines(server.configFile, ["listen_addresses = '*'"], 'last'),
    ),
    pgHbaConf: await attempt(`add these lines at the top of ${hbaFile}: ${access.join(' | ')}`, () =>
      // The first rule that fits counts.
      writeOwnLines(server.hbaFile, access, 'first'),
    ),
  };
  const isWritten = files.postgresqlConf.success && files.pgHbaConf.success;
  const details = {
    ...files,
    firewall: await attempt(`allow incoming connections to TCP port ${port} from your own network`, () =>
      openFirewall(Number(port)),
    ),
    serviceRestart: await attempt('restart the PostgreSQL service, or this computer', async () => {
      // It interrupts everybody's work.
      if (!isWritten) throw new Error('Not restarted before its files are changed');
      await renewService(server);
    }),
  };
  if (Object.values(details).every(({ success }) => success)) return { success: true, details };
  return { success: false, error: 'Some steps have to be done by hand.', details };
}

function refuse(error: string) {
  const skipped = { success: false, message: 'Not changed.' };
  const details = { postgresqlConf: skipped, pgHbaConf: skipped, firewall: skipped, serviceRestart: skipped };
  return { success: false, error, details };
}

/** What the computer doesn't allow is told with the way to do it by hand. */
async function attempt(byHand: string, work: () => Promise<unknown>): Promise<Step> {
  try {
    await work();
    return { success: true, message: 'Done.' };
  } catch (error) {
    return { success: false, message: `${(error as Error).message.trim()}. By hand: ${byHand}.` };
  }
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/**
 * In place of those that an earlier run has written. The other lines keep each byte, since installers write names of
 * languages there in letters of their own.
 */
async function writeOwnLines(found: string | null, lines: readonly string[], place: 'first' | 'last'): Promise<void> {
  if (!found) throw new Error('The settings of PostgreSQL were not found on this computer');
  const path = await realpath(found);
  const present = await readFile(path, 'latin1');
  const others = present.replace(ownLines, '');
  const own = Buffer.from(`${[begin, ...lines, end].join('\n')}\n`).toString('latin1');
  const wanted = place === 'first' ? own + others : `${others.replace(/\n?$/, '\n')}${own}`;
  if (wanted === present) return;
  if (others === present) await copyFile(path, `${path}.before-network-access`);
  await replaceFile(path, wanted);
}

/** All or nothing: PostgreSQL, and with it the books, wouldn't start with a part of this file. */
async function replaceFile(path: string, text: string): Promise<void> {
  const { uid, gid, mode } = await stat(path);
  const draft = `${path}.new`;
  try {
    const file = await open(draft, 'w', 0o600);
    try {
      await file.writeFile(text, 'latin1');
      await file.sync();
    } finally {
      await file.close();
    }
    if (!isWindows) await chown(draft, uid, gid);
    await chmod(draft, mode);
    await rename(draft, path);
  } finally {
    await rm(draft, { force: true });
  }
}

const run = promisify(execFile);

function hasFirewallRule(): Promise<boolean> {
  return run('netsh', ['advfirewall', 'firewall', 'show', 'rule', `name=${firewallRule}`]).then(
    () => true,
    () => false,
  );
}

/** The one that is at work on a computer without Windows, or null. */
async function findFirewall(): Promise<string | null> {
  if (/^ENABLED=yes/m.test(await readFile('/etc/ufw/ufw.conf', 'utf8').catch(() => ''))) return 'ufw';
  return existsSync('/run/firewalld') ? 'firewalld' : null;
}

async function openFirewall(port: number): Promise<void> {
  if (!isWindows) {
    const firewall = await findFirewall();
    if (firewall) throw new Error(`The firewall of this computer, ${firewall}, is not changed by this program`);
    return;
  }
  const rule = [`name=${firewallRule}`, 'dir=in'];
  await run('netsh', ['advfirewall', 'firewall', 'delete', 'rule', ...rule]).catch(() => {});
  const allowed = [`localport=${port}`, 'protocol=TCP', 'action=allow', `remoteip=${admitted.slice(0, 4).join(',')}`];
  await run('netsh', ['advfirewall', 'firewall', 'add', 'rule', ...rule, ...allowed]);
}

/** Only new addresses need a restart; who is admitted is read again without one. */
async function renewService({ version, configFile, listens }: DatabaseServer): Promise<void> {
  if (isWindows) {
    const service = `postgresql-x64-${version}`;
    if (listens) return void (await run('sc', ['control', service, 'paramchange']));
    await run('net', ['stop', service]);
    await run('net', ['start', service]);
  } else {
    // Where several servers may be installed, each has a service of its own.
    const [, cluster] = /^\/etc\/postgresql\/(\d+\/[^/]+)\//.exec(configFile ?? '') ?? [];
    const service = cluster ? `postgresql@${cluster.replace('/', '-')}` : 'postgresql';
    await run('systemctl', [listens ? 'reload' : 'restart', service]);
  }
  await waitUntilListening();
}

async function waitUntilListening(): Promise<void> {
  for (const limit = Date.now() + restartLimitMs; ; await delay(200)) {
    try {
      if ((await readServer()).listens) return;
      throw new Error('PostgreSQL has restarted, but another setting keeps it from listening to other computers');
    } catch (error) {
      if (!isConnectionError(error) || Date.now() > limit) throw error;
    }
  }
}
