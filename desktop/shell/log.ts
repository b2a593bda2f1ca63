import { appendFileSync, renameSync, rmSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { maskSecrets } from './secrets.ts';

const maxBytes = 5 * 1024 * 1024;

/** The shell's log: one file and one older generation of it, so that it never grows without bound. */
export class Log {
  readonly file: string;
  #older: string;
  #bytes: number;

  constructor(folder: string) {
    this.file = join(folder, 'desktop-log.txt');
    this.#older = this.file.replace(/\.txt$/, '.old.txt');
    this.#bytes = statSync(this.file, { throwIfNoEntry: false })?.size ?? 0;
  }

  write(message: string): void {
    const text = maskSecrets(message);
    console.log(text);
    const line = `[${new Date().toISOString()}] ${text}\n`;
    try {
      this.#rotateIfFull();
      appendFileSync(this.file, line, { mode: 0o600 });
      this.#bytes += Buffer.byteLength(line);
    } catch (error) {
      console.error('Failed to write log:', error);
    }
  }

  #rotateIfFull(): void {
    if (this.#bytes < maxBytes) return;
    try {
      rmSync(this.#older, { force: true });
      renameSync(this.file, this.#older);
    } catch {
      // Another program holds the file open: its name stays, its content goes.
      truncateSync(this.file);
    }
    this.#bytes = 0;
  }
}
