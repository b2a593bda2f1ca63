// What the setup finds on a Windows computer. The programs that Windows and PostgreSQL bring are played.

import { deepEqual } from 'node:assert/strict';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import type { PostgresDetection } from './bridge.ts';
import type { Folders } from './platform/platform.ts';
import { readSettings } from './settings.ts';
import { Log } from './shell/log.ts';
import { PostgresDetector } from './shell/postgres-detection.ts';
import { makeReleasedFolder, playPrograms } from './testing/shell.ts';

const services = join(makeReleasedFolder(), 'services');
playPrograms({
  sc: `[ "$*" = "query state= all" ] && cat ${services}`,
  net: 'echo "The requested service has already been started." >&2; exit 2',
});

const describeService = (name: string, state: string) => `
SERVICE_NAME: ${name}
DISPLAY_NAME: ${name}
        TYPE               : 10  WIN32_OWN_PROCESS
        STATE              : ${state}
`;
const running = describeService('postgresql-x64-16', '4  RUNNING');
const stopped = describeService('postgresql-x64-15', '1  STOPPED');

interface Case {
  name: string;
  /** Below the folder of PostgreSQL's installations. */
  files: string[];
  services?: string;
  isReady?: boolean;
  found: Partial<PostgresDetection>;
}

const cases: Case[] = [
  { name: 'nothing', files: [], found: {} },
  {
    name: 'a complete version wins over leftovers of a higher one',
    files: ['15/bin/psql.exe', '16/bin/readme.txt', '9/bin/psql.exe', '17.1/bin/psql.exe'],
    found: { installed: true, version: '15' },
  },
  {
    name: 'leftovers stay leftovers beside a running service',
    files: ['16/bin/readme.txt'],
    services: running,
    found: { staleInstall: true, version: '16', serviceName: 'postgresql-x64-16', serviceRunning: true },
  },
  { name: 'a version folder without programs', files: ['16/data/readme.txt'], found: {} },
  {
    name: 'a running service alone',
    files: [],
    services: describeService('Spooler', '4  RUNNING') + running + stopped,
    found: { installed: true, serviceName: 'postgresql-x64-16', serviceRunning: true },
  },
  {
    name: 'a stopped service alone',
    files: [],
    services: stopped,
    found: { serviceName: 'postgresql-x64-15' },
  },
  {
    name: 'a server that answers though its service is stopped',
    files: ['15/bin/postgres.exe'],
    services: stopped + running,
    isReady: true,
    found: { installed: true, version: '15', serviceName: 'postgresql-x64-15', serviceRunning: true },
  },
];

const nothing = {
  installed: false,
  version: null,
  serviceName: null,
  serviceRunning: false,
  staleInstall: false,
  canInstall: true,
};

for (const { name, files, services: listed = '', isReady, found } of cases) {
  test(`detection: ${name}`, async () => {
    const base = makeReleasedFolder();
    for (const file of files) createFile(join(base, file));
    if (isReady) {
      createFile(join(base, '15/bin/pg_isready.exe'), '#!/bin/sh\necho "localhost:5432 - accepting connections"');
    }
    writeFileSync(services, listed);
    const { binPath, ...detection } = await createDetector(base).detect();
    deepEqual(detection, { ...nothing, ...found });
    deepEqual(binPath, found.version ? join(base, found.version, 'bin') : null);
  });
}

test('only a service that was listed can be started', async () => {
  writeFileSync(services, running);
  const detector = createDetector(makeReleasedFolder());
  const refused = { success: false, error: 'postgresql-x64-16 is no PostgreSQL service' };
  deepEqual(await detector.startService('postgresql-x64-16'), refused);
  await detector.detect();
  deepEqual(await detector.startService('postgresql-x64-16'), { success: true, message: 'Service already running' });
});

function createDetector(base: string): PostgresDetector {
  const folders = { postgres: [join(base, 'missing'), base] } as Partial<Folders> as Folders;
  const log = new Log(makeReleasedFolder());
  return new PostgresDetector({ system: 'win32', folders }, readSettings('Books', {}), log);
}

function createFile(path: string, content = ''): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  chmodSync(path, 0o755);
}
