// The desktop program on an empty data folder, with real windows, and a user who looks at them and clicks.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { mock } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { freePort } from '../../tools/postgres.ts';
import { makeTestFolder } from '../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../tools/testing/release.ts';
import type { ChromiumPlatform } from '../platform/chromium/chromium-platform.ts';
import { prepareSourceProgram, type SourceOptions } from '../platform/chromium/source-program.ts';
import type { ShellSettings } from '../settings.ts';
import { type Shell, startShell } from '../shell/shell.ts';

export interface TestShell {
  shell: Shell;
  platform: ChromiumPlatform;
  folder: string;
  /** Waits until a window with this title is on the screen. */
  window(title: string): Promise<Page>;
}

export interface TestShellOptions {
  /** The data folder of an earlier run; absent: an empty one. */
  folder?: string;
  platform?: SourceOptions;
  settings?: Partial<ShellSettings>;
}

const patienceMs = 180_000;

// The log file has the same lines.
mock.method(console, 'log', () => {});

export async function startTestShell(options: TestShellOptions = {}): Promise<TestShell> {
  const folder = options.folder ?? makeReleasedFolder();
  const browser = process.env.TEST_BROWSER!;
  const source = await prepareSourceProgram(folder, { browser, headless: true, ...options.platform });
  const settings = { ...source.settings, serverPort: Number(await freePort()), ...options.settings };
  const { platform } = source;
  const shell = await startShell(platform, settings);
  if (!shell) throw new Error('Another instance runs in this folder');
  releaseAfterTests(() => {
    platform.quit();
    return platform.ended;
  });
  return { shell, platform, folder, window: (title) => findWindow(platform, title) };
}

/** The program on the day after its setup, with a server that needs no database. */
export async function startConfiguredShell(options: TestShellOptions = {}): Promise<TestShell> {
  const folder = options.folder ?? makeReleasedFolder();
  mkdirSync(join(folder, 'user'), { recursive: true });
  const config = { connectionMode: 'single', host: 'localhost', port: '5432', database: 'books', user: 'books' };
  // As the first versions wrote it.
  const content = Buffer.from(JSON.stringify({ ...config, password: 'secret', installationId: 'office-1' }));
  writeFileSync(join(folder, 'user', 'database-config.json'), content.toString('base64'));
  const settings = { serverScript: '../desktop/testing/stand-in-server.ts', ...options.settings };
  return startTestShell({ ...options, folder, settings });
}

export function makeReleasedFolder(): string {
  const folder = makeTestFolder();
  releaseAfterTests(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export async function waitUntil(isTrue: () => boolean | Promise<boolean>): Promise<void> {
  for (const end = Date.now() + patienceMs; Date.now() < end; await setTimeout(50)) {
    if (await isTrue()) return;
  }
  throw new Error('It did not happen');
}

async function findWindow(platform: ChromiumPlatform, title: string): Promise<Page> {
  for (const end = Date.now() + patienceMs; Date.now() < end; await setTimeout(50)) {
    for (const page of await platform.pages()) {
      if ((await page.title().catch(() => null)) === title) return page;
    }
  }
  throw new Error(`No window has the title "${title}"`);
}

/** Puts small programs first on the path, which answer as the real ones do. Each is the text of a shell script. */
export function playPrograms(programs: Record<string, string>): void {
  const folder = makeReleasedFolder();
  writePrograms(folder, programs);
  const path = process.env.PATH;
  process.env.PATH = folder + delimiter + path;
  releaseAfterTests(() => {
    process.env.PATH = path;
  });
}

export function writePrograms(folder: string, programs: Record<string, string>): void {
  mkdirSync(folder, { recursive: true });
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
}
