/*
 * Keeps a zoom factor in a JSON file: it is read once on construction, and each save updates both
 * memory and file. Failures are logged, and loading then falls back to 1.
 */
import { join } from 'node:path';
import { readJsonFile, replaceFile } from './files.ts';
import type { Log } from './log.ts';
import { messageOf } from './secrets.ts';

const smallest = 0.3;
const largest = 3;

/** The main window's zoom factor, kept from one run to the next. 1 shows pages in their own size. */
export class Zoom {
  #file: string;
  #log: Log;
  factor: number;

  constructor(folder: string, log: Log) {
    this.#file = join(folder, 'zoom-settings.json');
    this.#log = log;
    this.factor = this.#load();
  }

  #load(): number {
    try {
      const settings = readJsonFile(this.#file);
      if (!settings) return 1;
      // Text, a missing field or 0 becomes 1 before the limits apply; a stored 5 becomes 3.
      const factor = limitZoom(Number(settings.zoomFactor) || 1);
      this.#log.write(`Loaded zoom factor: ${percent(factor)}`);
      return factor;
    } catch (error) {
      this.#log.write(`Could not load zoom settings: ${messageOf(error)}`);
      return 1;
    }
  }

  save(factor: number): void {
    // Set before writing, so the factor holds for this run even if the file can't be written. It
    // is stored as given, without limits.
    this.factor = factor;
    try {
      replaceFile(this.#file, JSON.stringify({ zoomFactor: factor }));
      this.#log.write(`Saved zoom factor: ${percent(factor)}`);
    } catch (error) {
      this.#log.write(`Could not save zoom settings: ${messageOf(error)}`);
    }
  }
}

/** Two decimals keep repeated steps of a tenth exact. */
export function limitZoom(factor: number): number {
  // For example, 1.1 + 0.1 gives 1.2000000000000002, which becomes 1.2. NaN passes through.
  return Math.round(Math.min(largest, Math.max(smallest, factor)) * 100) / 100;
}

export const percent = (factor: number) => `${Math.round(factor * 100)}%`;
