import { rmSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { PrintAnswer, PrintJob } from '../bridge.ts';
import type { Platform, ShellWindow } from '../platform/platform.ts';
import { messageOf } from './secrets.ts';

/** Fonts and images need a moment after the document has loaded. */
const layoutMs = 250;
/** The spooler reads on after it has taken the job. */
const spoolMs = 2000;

/** Prints a document that a page has put together, in a hidden window of its own. */
export async function printDocument(platform: Platform, job: Partial<PrintJob> | undefined): Promise<PrintAnswer> {
  const { html, deviceName, silent } = job ?? {};
  if (typeof html !== 'string' || !html) return { success: false, error: 'No print content provided' };
  let window: ShellWindow | undefined;
  try {
    window = await platform.openWindow({ title: 'Print', width: 900, height: 1100, hidden: true });
    await loadDocument(window, html, platform.folders.temporary);
    await setTimeout(layoutMs);
    const device = typeof deviceName === 'string' && deviceName ? { deviceName } : {};
    const { success, cancelled, reason } = await window.print({ silent: silent !== false, ...device });
    return success ? { success } : { success, cancelled, error: reason || 'Print failed' };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  } finally {
    if (window) void closeLater(window);
  }
}

/** Browsers refuse data addresses of more than two megabytes, which one large logo fills. */
async function loadDocument(window: ShellWindow, html: string, temporaryFolder: string): Promise<void> {
  try {
    await window.load(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
  } catch {
    const folder = await mkdtemp(join(temporaryFolder, 'print-'));
    try {
      const file = join(folder, 'document.html');
      // The mark tells the browser the encoding, which no header does for a file.
      writeFileSync(file, `\ufeff${html}`, { mode: 0o600 });
      await window.load(pathToFileURL(file).href);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
}

async function closeLater(window: ShellWindow): Promise<void> {
  await setTimeout(spoolMs, undefined, { ref: false });
  if (!window.isDestroyed) await window.close().catch(() => {});
}
