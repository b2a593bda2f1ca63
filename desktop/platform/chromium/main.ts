// `npm run desktop`: the desktop program from its source, in Chromium windows. DESKTOP_DATA names its data folder, PORT
// the server's port, HEADLESS=true leaves the screen alone.

import { resolve } from 'node:path';
import { buildPages } from '../../../tools/build.ts';
import { findBrowser } from '../../../tools/testing/find-browser.ts';
import { startShell } from '../../shell/shell.ts';
import { prepareSourceProgram } from './source-program.ts';

const browser = await findBrowser();
if (!browser) throw new Error('No Chromium was found');
await buildPages();
const data = resolve(process.env.DESKTOP_DATA ?? 'data/desktop');
const { platform, settings } = await prepareSourceProgram(data, { browser, headless: process.env.HEADLESS === 'true' });
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => platform.quit());
await startShell(platform, { ...settings, serverPort: Number(process.env.PORT ?? settings.serverPort) });
await platform.ended;
process.exit(0);
