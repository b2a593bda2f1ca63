// `npm run package`: the installer for Windows, in dist/desktop/installer. It can be signed on Windows only, where
// electron-builder takes the certificate from its own variables. RELEASE_FEED_URL names where updates are published.
// Further arguments go to electron-builder, which is fetched here: nobody else needs its hundreds of packages.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { productBranding } from '../app/frame/common/branding.ts';
import { buildServer, buildShell } from './build-program.ts';
import { readSettings } from './settings.ts';

const builder = 'electron-builder@26.18.1';
const root = join(import.meta.dirname, '..');
const output = join(root, 'dist', 'desktop');
const shell = join(output, 'shell');
const server = join(output, 'server');

const { app, company } = productBranding;
const { version, devDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));

/** Where the shell looks for the server: a program can't be started from within the archive. */
const unpacked = 'app.asar.unpacked/server';

const packaging = {
  appId: `example.${app.nameTechnical}`,
  productName: app.name,
  electronVersion: devDependencies.electron.replace('^', ''),
  directories: { output: join(output, 'installer') },
  files: ['**/*'],
  extraResources: [
    { from: server, to: unpacked, filter: ['**/*'] },
    // Left out of the line above, whatever its filter says.
    { from: join(server, 'node_modules'), to: `${unpacked}/node_modules`, filter: ['**/*'] },
  ],
  npmRebuild: false,
  win: {
    target: 'nsis',
    icon: 'pages/icon.png',
    signtoolOptions: { publisherName: readSettings(app.name, process.env).updatePublisher },
  },
  publish: { provider: 'generic', url: process.env.RELEASE_FEED_URL ?? `${company.website}/updates` },
};

await Promise.all([buildShell(shell), buildServer(server)]);
const description = { name: app.nameTechnical, version, description: app.tagline, author: company.name };
writeFileSync(join(shell, 'package.json'), JSON.stringify({ ...description, main: 'main.cjs' }));
const configuration = join(output, 'electron-builder.json');
writeFileSync(configuration, JSON.stringify(packaging));

const options = ['--win', '--x64', '--publish', 'never', '--project', shell, '--config', configuration];
const npm = process.env.npm_execpath;
if (!npm) throw new Error('Run this as `npm run package`.');
const run = [npm, 'exec', '--yes', '--', builder, ...options, ...process.argv.slice(2)];
const [exitCode] = await once(spawn(process.execPath, run, { stdio: 'inherit' }), 'exit');
process.exitCode = exitCode ?? 1;
