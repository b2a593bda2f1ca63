// The desktop program on an empty data folder, with real windows, and a user who looks at them and clicks.

import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { freePort } from '../../tools/postgres.ts';
import { makeTestFolder } from '../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../tools/testing/release.ts';
import type { ChromiumOptions, ChromiumPlatform } from '../platform/chromium/chromium-platform.ts';
import { prepareSourceProgram } from '../platform/chromium/source-program.ts';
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
  /** What is in the data folder already. */
  prepare?(folder: string): void;
  platform?: Partial<ChromiumOptions>;
  settings?: Partial<ShellSettings>;
}

const patienceMs = 30_000;

export async function startTestShell(options: TestShellOptions = {}): Promise<TestShell> {
  const folder = makeTestFolder();
  releaseAfterTests(() => rmSync(folder, { recursive: true, force: true }));
  const browser = process.env.TEST_BROWSER!;
  const source = await prepareSourceProgram(folder, { browser, headless: true, ...options.platform });
  options.prepare?.(folder);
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

async function findWindow(platform: ChromiumPlatform, title: string): Promise<Page> {
  for (const end = Date.now() + patienceMs; Date.now() < end; await setTimeout(50)) {
    for (const page of await platform.pages()) {
      if ((await page.title().catch(() => null)) === title) return page;
    }
  }
  throw new Error(`No window has the title "${title}"`);
}

/** Puts small programs first on the path, which answer as the real ones do. Each is the text of a shell script. */
export function playPrograms(programs: Record<string, string>): string {
  const folder = makeTestFolder();
  mkdirSync(folder, { recursive: true });
  for (const [name, script] of Object.entries(programs)) {
    const file = join(folder, name);
    writeFileSync(file, `#!/bin/sh\n${script}\n`);
    chmodSync(file, 0o755);
  }
  const path = process.env.PATH;
  process.env.PATH = folder + delimiter + path;
  releaseAfterTests(() => {
    process.env.PATH = path;
    rmSync(folder, { recursive: true, force: true });
  });
  return folder;
}
