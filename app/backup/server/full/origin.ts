// What a backup of all companies says of the installation that made it: who its users are, since their ids mean others on
// another computer, and the key of encrypted fields. Neither stands in the tables that a backup holds.
import { buffer } from 'node:stream/consumers';
import { query } from '../../../frame/server/database.ts';
import { exportEncryptionKey } from '../../../frame/server/encryption.ts';
import { invalidFile, openBooks, readMetadata } from '../books-file/read-books.ts';
import { startTool } from './postgres-tools.ts';

export interface Origin {
  /** By id. */
  people: Record<string, { username: string; created_at: string }>;
  field_key: string;
}

export async function describeOrigin(): Promise<Origin> {
  const { rows } = await query<Pick<Origin, 'people'>>(
    `SELECT COALESCE(json_object_agg(id, json_build_object('username', username, 'created_at', created_at)), '{}') AS people
     FROM users`,
  );
  return { people: rows[0]!.people, field_key: exportEncryptionKey().key };
}

/** PostgreSQL's own tools write tables and nothing else, so it stands in one while they work. */
export async function withStoredOrigin<T>(work: () => Promise<T>): Promise<T> {
  await query('DELETE FROM backup_origin');
  await query('INSERT INTO backup_origin (origin) VALUES ($1)', [JSON.stringify(await describeOrigin())]);
  try {
    return await work();
  } finally {
    await query('DELETE FROM backup_origin').catch(() => {});
  }
}

export async function readArchiveOrigin(tools: string, path: string): Promise<Origin> {
  const options = ['--data-only', '--table=backup_origin', '--file=-', path];
  const { child, ended } = await startTool(tools, 'pg_restore', options);
  const [text] = await Promise.all([buffer(child.stdout!), ended]);
  const row = /^COPY public\.backup_origin .*\n(.+)\n\\\.$/m.exec(text.toString())?.[1];
  if (!row) throw invalidFile();
  return JSON.parse(row.replaceAll('\\\\', '\\'));
}

export async function readJsonOrigin(path: string): Promise<Origin> {
  const { people, field_key } = (await readMetadata(openBooks(path))) as Partial<Origin>;
  // The file of a single company has neither.
  if (!people || !field_key) throw invalidFile();
  return { people, field_key };
}
