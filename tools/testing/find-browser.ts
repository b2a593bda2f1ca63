import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { chromium } from 'playwright-core';

const run = promisify(execFile);
const fetchTimeoutMs = 120_000;

const namesOnPath = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
const usualPlaces = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:/Program Files/Google/Chrome/Application/chrome.exe',
];

/** The program of an installed Chromium, or else of a fetched one; null when there is neither. */
export async function findBrowser(): Promise<string | null> {
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => namesOnPath.map((name) => join(folder, name)));
  return [...onPath, ...usualPlaces].find((program) => existsSync(program)) ?? (await fetchBrowser());
}

async function fetchBrowser(): Promise<string | null> {
  const installer = join(import.meta.dirname, '..', '..', 'node_modules', 'playwright-core', 'cli.js');
  const program = chromium.executablePath();
  try {
    if (!existsSync(program)) {
      await run(process.execPath, [installer, 'install', '--no-shell', 'chromium'], { timeout: fetchTimeoutMs });
    }
    // A fetched browser lacks its libraries on a bare machine.
    if (process.platform === 'linux') await run(program, ['--version']);
    return program;
  } catch {
    return null;
  }
}
