// What an import did, step by step, for whoever looks for the reason of a strange one. Names of tables and numbers only.
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

export type ImportLog = (message: string) => void;

/** Writes a file of its own for each import where `IMPORT_DEBUG` asks for it, and else nothing. */
export function openImportLog(): ImportLog {
  if (process.env.IMPORT_DEBUG !== 'true') return () => {};
  const folder = process.platform === 'win32' ? 'C:\\ProgramData\\Corvanta Pro\\logs' : '/tmp';
  const path = join(folder, `import-debug-${Date.now()}.log`);
  const write = (text: string) => {
    try {
      mkdirSync(folder, { recursive: true });
      appendFileSync(path, `${text}\n`, { mode: 0o600 });
    } catch (error) {
      console.error('Debug log write failed:', (error as Error).message);
    }
  };
  write('=== IMPORT DEBUG LOG STARTED ===');
  return (message) => {
    const line = `[${new Date().toISOString()}] ${message}`;
    console.log(line);
    write(line);
  };
}
