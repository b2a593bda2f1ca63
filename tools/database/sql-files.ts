// The tables as SQL files, for tools that create them without the server. They are written anew each time: kept by hand,
// they would be older than the program.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Area } from '../../app/frame/server/area.ts';

const files = {
  /** Beside the folder of these tools. */
  'schema-postgresql.sql': join(import.meta.dirname, '..'),
  'add-premium-features-schema.sql': import.meta.dirname,
  'create-inventory-phase1-tables.sql': import.meta.dirname,
};

/** Writes what these areas keep into the file, and answers its path. All of it runs as one request. */
export function writeSqlFile(name: keyof typeof files, areas: readonly Area[]): string {
  const path = join(files[name], name);
  const statements = areas
    .flatMap((area) => area.schema ?? [])
    .flatMap(({ name: section, run }) =>
      // The server takes the steps that are no statements when it starts.
      typeof run === 'string' ? `-- ${section}\n${run.trim().replace(/;?$/, ';')}\n` : [],
    );
  writeFileSync(path, statements.join('\n'));
  return path;
}
