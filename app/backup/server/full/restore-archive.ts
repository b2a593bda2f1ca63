// Puts an archive of PostgreSQL's own tools in place of the companies' data, in one transaction. `pg_restore` writes it as
// SQL into `psql`, between statements of our own, and COMMIT is only sent when it has come to the archive's end.
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { database, query } from '../../../frame/server/database.ts';
import type { Catalog } from '../tables/catalog.ts';
import { isCompanyDataTable } from '../tables/table-registry.ts';
import { addKeyForNewRows, dropKey, readForeignKeys } from './foreign-keys.ts';
import { type RunningTool, startTool } from './postgres-tools.ts';

/** Other entries, such as functions, stay as this version has made them. */
const restoredEntry =
  /^\d+; \d+ \d+ (?:TABLE|TABLE DATA|SEQUENCE|SEQUENCE SET|SEQUENCE OWNED BY|DEFAULT|VIEW|CONSTRAINT|INDEX|TRIGGER|FK CONSTRAINT) public (\S+) /;

/** `folder` takes notes: that of the backup may be read-only. */
export async function restoreArchive(
  tools: string,
  path: string,
  folder: string,
  catalog: Catalog,
  settling: string,
): Promise<void> {
  const { moving, staying } = await sortRelations(catalog);
  const listPath = join(folder, 'entries');
  const { child, ended } = await startTool(tools, 'pg_restore', ['--list', path]);
  const [list] = await Promise.all([text(child.stdout!), ended]);
  const entries = list.split('\n').filter((line) => {
    const name = restoredEntry.exec(line)?.[1];
    return name !== undefined && !staying.has(name);
  });
  await writeFile(listPath, entries.join('\n'));
  const keys = await readForeignKeys(database);
  const keysOfKept = keys.filter(({ table, target }) => staying.has(table) && !staying.has(target));
  const settings = await readSettingNames();

  const psql = await startTool(tools, 'psql', [
    '--no-psqlrc',
    '--no-password',
    '--quiet',
    '--set=ON_ERROR_STOP=1',
    '--set=VERBOSITY=terse',
  ]);
  const archive = async (section: string) => {
    const options = [
      `--section=${section}`,
      `--use-list=${listPath}`,
      '--no-owner',
      '--no-privileges',
      '--file=-',
      path,
    ];
    const restoring = await startTool(tools, 'pg_restore', options);
    try {
      for await (const piece of withKnownSettings(restoring.child.stdout!, settings)) await send(psql, piece);
      await restoring.ended;
    } finally {
      restoring.child.kill();
    }
  };
  const run = (...statements: string[]) =>
    send(psql, `${["SET search_path = 'public'", ...statements].join(';\n')};\n`);
  const work = async () => {
    // Members join companies that there were none of before.
    await run('BEGIN', 'SET client_min_messages = error', 'CREATE SCHEMA held', ...keysOfKept.map(dropKey), ...moving);
    await archive('pre-data');
    await archive('data');
    await run('SET client_min_messages = error', raiseSequences, settling);
    await archive('post-data');
    await run('SET client_min_messages = error', ...keysOfKept.map(addKeyForNewRows), 'COMMIT');
    psql.child.stdin!.end();
  };
  psql.child.stdout!.resume();
  psql.child.stdin!.on('error', () => {});
  try {
    await Promise.all([work(), psql.ended]);
  } catch (error) {
    // Where it has ended by itself, its own words say more than the broken connection to it.
    const isBroken = (error as NodeJS.ErrnoException).code === 'EPIPE';
    if (!isBroken) psql.child.kill();
    await psql.ended.catch((reason) => {
      if (isBroken) throw reason;
    });
    throw error;
  }
}

/**
 * What moves into the schema `held`, as SQL, and the names of what stays: also tables that no area knows, and views of
 * extensions and of others, which only these may move.
 */
async function sortRelations({ tables }: Catalog): Promise<{ moving: string[]; staying: ReadonlySet<string> }> {
  const { rows } = await query<{ name: string; kind: string; owner: string | null; is_own: boolean }>(
    `SELECT relname AS name, relkind AS kind, owner.refobjid::regclass::text AS owner,
       pg_has_role(relowner, 'USAGE') AND NOT EXISTS (SELECT FROM pg_depend
         WHERE classid = 'pg_class'::regclass AND objid = pg_class.oid AND deptype = 'e') AS is_own
     FROM pg_class LEFT JOIN pg_depend owner
       ON owner.classid = 'pg_class'::regclass AND objid = pg_class.oid AND deptype IN ('a', 'i')
         AND refclassid = 'pg_class'::regclass AND relkind = 'S'
     WHERE relnamespace = 'public'::regnamespace ORDER BY relname`,
  );
  const { rows: indexes } = await query<{ name: string; table: string }>(
    "SELECT indexname AS name, tablename AS table FROM pg_indexes WHERE schemaname = 'public'",
  );
  const tableOf = new Map(indexes.map(({ name, table }) => [name, table]));
  const moves = (table: string) => tables.has(table) && isCompanyDataTable(table);
  const staying = new Set<string>();
  const moving: string[] = [];
  for (const { name, kind, owner, is_own } of rows) {
    if (kind === 'v' && is_own) moving.push(`ALTER VIEW ${name} SET SCHEMA held`);
    else if (!moves(tableOf.get(name) ?? owner ?? name)) staying.add(name);
    else if (kind === 'r') moving.push(`ALTER TABLE ${name} SET SCHEMA held`);
  }
  return { moving, staying };
}

async function send({ child, ended }: RunningTool, content: string | Buffer): Promise<void> {
  if (!child.stdin!.writable) await ended;
  if (!child.stdin!.write(content)) await Promise.race([once(child.stdin!, 'drain'), ended]);
}

/** Ids that were given since the backup are never given again: kept tables and open pages may still name them. */
const raiseSequences = `
  DO $$ DECLARE name text; BEGIN
    FOR name IN SELECT relname FROM pg_class WHERE relkind = 'S' AND relnamespace = 'held'::regnamespace
      AND to_regclass('public.' || quote_ident(relname)) IS NOT NULL
    LOOP
      EXECUTE format('SELECT setval(%L, GREATEST(mine.last_value, before.last_value)) FROM public.%I mine, held.%I before',
        'public.' || quote_ident(name), name, name);
    END LOOP;
  END $$`;

async function readSettingNames(): Promise<ReadonlySet<string>> {
  const { rows } = await query<{ name: string }>('SELECT name FROM pg_settings');
  return new Set(rows.map(({ name }) => name));
}

/** The tools may be newer than the server, and begin with settings that it doesn't know. */
async function* withKnownSettings(sql: AsyncIterable<Buffer>, known: ReadonlySet<string>): AsyncGenerator<Buffer> {
  const end = "set_config('search_path'";
  let beginning: Buffer | null = Buffer.alloc(0);
  for await (const piece of sql) {
    if (!beginning) {
      yield piece;
      continue;
    }
    beginning = Buffer.concat([beginning, piece]);
    const length = beginning.indexOf(end);
    if (length < 0) continue;
    const settings = beginning.toString('latin1', 0, length);
    yield Buffer.from(
      settings.replace(/^SET (\w+) .*$/gm, (line, name) => (known.has(name) ? line : '')),
      'latin1',
    );
    yield beginning.subarray(length);
    beginning = null;
  }
  if (beginning) yield beginning;
}
