// Lets other computers of the own network reach the database: the same program there then works in the same books. The
// application's role and database are admitted, and nobody else.
import { execFile } from 'node:child_process';
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { networkInterfaces } from 'node:os';
import { promisify } from 'node:util';
import { connectionSettings, query } from '../../frame/server/database.ts';
import type { Route } from '../../frame/server/routes.ts';

interface Step {
  success: boolean;
  message: string;
}

const begin = '# Network access of the accounting program: these lines are written by it';
const end = '# End of network access';
const ownLines = new RegExp(`^${begin}$[^]*?^${end}$\\n?`, 'gm');
/** Private networks, and the range of private overlay networks. */
const admitted = ['10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '100.64.0.0/10', 'fd00::/8'];
const firewallRule = 'Accounting database';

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

async function readNetworkInfo() {
  const { port, database, user } = await connectionSettings();
  const addresses = Object.values(networkInterfaces())
    .flatMap((each) => each ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
  const isOverlay = (address: string) => /^100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./.test(address);
  const { listens, hbaFile } = await readServer();
  const rules = hbaFile && (await readFile(hbaFile, 'utf8').catch(() => null));
  const configStatus = {
    postgresqlConf: { configured: listens },
    pgHbaConf: { configured: Boolean(rules?.match(ownLines)) },
    firewall: { configured: await isFirewallOpen() },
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
  listens: boolean;
  /** Null where the role may not know. */
  configFile: string | null;
  hbaFile: string | null;
  version: number;
}

async function readServer(): Promise<DatabaseServer> {
  const { rows } = await query<DatabaseServer>(
    `SELECT (SELECT rolsuper FROM pg_roles WHERE rolname = current_user) AS "isSuperuser",
       (SELECT setting FROM pg_settings WHERE name = 'listen_addresses') NOT IN ('', 'localhost', '127.0.0.1') AS listens,
       (SELECT setting FROM pg_settings WHERE name = 'config_file') AS "configFile",
       (SELECT setting FROM pg_settings WHERE name = 'hba_file') AS "hbaFile",
       current_setting('server_version_num')::integer / 10000 AS version`,
  );
  const server = rows[0]!;
  const folder =
    process.platform === 'win32'
      ? `C:/Program Files/PostgreSQL/${server.version}/data`
      : `/etc/postgresql/${server.version}/main`;
  server.configFile ??= `${folder}/postgresql.conf`;
  server.hbaFile ??= `${folder}/pg_hba.conf`;
  return server;
}

async function enableNetworkAccess() {
  const server = await readServer();
  const { port = 5432, database = '', user = '' } = await connectionSettings();
  if (server.isSuperuser) {
    const error =
      'This database stays closed to other computers: the program signs in to it with all rights, and its port may change ' +
      'with each start. Install PostgreSQL as a service, with a role of its own for this program, and connect to that.';
    const skipped = { success: false, message: 'Not changed.' };
    return {
      success: false,
      error,
      details: { postgresqlConf: skipped, pgHbaConf: skipped, firewall: skipped, serviceRestart: skipped },
    };
  }
  const access = admitted.map((network) => `host ${quoted(database)} ${quoted(user)} ${network} scram-sha-256`);
  const details = {
    postgresqlConf: await attempt(`add the line listen_addresses = '*' to ${server.configFile}`, () =>
      // The last line of a setting counts.
      writeOwnLines(server.configFile!, ["listen_addresses = '*'"], 'last'),
    ),
    pgHbaConf: await attempt(`add these lines at the top of ${server.hbaFile}: ${access.join(' | ')}`, () =>
      // The first rule that fits counts.
      writeOwnLines(server.hbaFile!, access, 'first'),
    ),
    firewall: await attempt(`allow incoming connections to TCP port ${port} from your own network`, () =>
      openFirewall(Number(port)),
    ),
    serviceRestart: await attempt('restart the PostgreSQL service, or this computer', () =>
      restartService(server.version),
    ),
  };
  if (Object.values(details).every(({ success }) => success)) return { success: true, details };
  return { success: false, error: 'Some steps have to be done by hand.', details };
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

/** In place of those that an earlier run has written. */
async function writeOwnLines(path: string, lines: readonly string[], place: 'first' | 'last'): Promise<void> {
  const others = (await readFile(path, 'utf8')).replace(ownLines, '');
  const own = `${[begin, ...lines, end].join('\n')}\n`;
  await copyFile(path, `${path}.before-network-access`);
  await writeFile(path, place === 'first' ? own + others : `${others.replace(/\n?$/, '\n')}${own}`);
}

const run = promisify(execFile);

async function isFirewallOpen(): Promise<boolean> {
  if (process.platform !== 'win32') return false;
  return run('netsh', ['advfirewall', 'firewall', 'show', 'rule', `name=${firewallRule}`]).then(
    () => true,
    () => false,
  );
}

async function openFirewall(port: number): Promise<void> {
  if (process.platform !== 'win32') throw new Error('The firewall of this computer is not changed by programs');
  const rule = [`name=${firewallRule}`, 'dir=in'];
  await run('netsh', ['advfirewall', 'firewall', 'delete', 'rule', ...rule]).catch(() => {});
  const allowed = [`localport=${port}`, 'protocol=TCP', 'action=allow', `remoteip=${admitted.slice(0, 4).join(',')}`];
  await run('netsh', ['advfirewall', 'firewall', 'add', 'rule', ...rule, ...allowed]);
}

async function restartService(version: number): Promise<void> {
  if (process.platform !== 'win32') {
    await run('systemctl', ['restart', 'postgresql']);
    return;
  }
  const service = `postgresql-x64-${version}`;
  await run('net', ['stop', service]);
  await run('net', ['start', service]);
}
