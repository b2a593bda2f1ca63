// What must never happen: books that are neither those of before nor those of the backup, or a part of a backup that
// passes for one.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import pg from 'pg';
import { freePort } from '../../../../tools/postgres.ts';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { readCompanyData } from '../../../../tools/testing/company-data.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { register } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { registerSchema } from '../../../frame/server/schema.ts';

const postgres = await useOwnPostgres();
/**
 * Taken before DB_USER and DB_PASSWORD are replaced below, so administer keeps signing in with the
 * first role while the program inherits the role books.
 */
const { DB_HOST: host, DB_PORT, DB_NAME: database, DB_USER: user, DB_PASSWORD: password } = process.env;

async function administer(sql: string): Promise<void> {
  // One client per call, so no connection of the administrator is held open across a crash of the
  // server.
  const client = new pg.Client({ host, port: Number(DB_PORT), database, user, password });
  await client.connect();
  await client.query(sql).finally(() => client.end());
}

// As the setup leaves it, the program's role is no administrator of the server.
await administer(`
  CREATE ROLE books LOGIN PASSWORD 'of the books';
  CREATE ROLE reports;
  GRANT ALL ON DATABASE ${database} TO books;
  GRANT ALL ON SCHEMA public TO books`);
Object.assign(process.env, { DB_USER: 'books', DB_PASSWORD: 'of the books' });
registerSchema(areas.flatMap((area) => area.schema ?? []));
const folder = makeTestFolder();
/** The computer's temporary folder, as the server sees it. */
const unpacked = makeTestFolder();
const port = await freePort();
let program: ChildProcess;
// Reads the variable when it runs, so the program started last is the one that ends, not the one
// running now.
releaseAfterTests(() => program.kill('SIGKILL'));

async function startProgram(settings: NodeJS.ProcessEnv): Promise<void> {
  // The settings are spread last and win over the inherited environment.
  program = spawn(process.execPath, [join(import.meta.dirname, '../../../main.ts')], {
    env: { ...process.env, PORT: port, BACKUP_FOLDER: folder, TMPDIR: unpacked, ...settings },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  for await (const line of createInterface(program.stdout!)) if (line.startsWith('Server running')) break;
  // Leaving the loop closes the reader and pauses the stream. Without this, a full pipe would in
  // time block the program.
  program.stdout!.resume();
}

async function kill(): Promise<void> {
  // SIGKILL can't be caught, so the program gets no chance to tidy up. Waiting for its exit frees
  // the port before the next start.
  program.kill('SIGKILL');
  await once(program, 'exit');
}

/**
 * The program keeps running here and has to find its way back to the restarted server.
 */
async function crashDatabase(): Promise<void> {
  await postgres.crash();
  await postgres.start();
}

/** Without what the server's jobs note for themselves. */
async function readBooks(): Promise<string> {
  // What is left becomes one string, so that two readings compare with ===.
  const { system_settings, report_cache, review_repair_notices, ...books } = await readCompanyData();
  return JSON.stringify(books);
}

test('whatever ends a backup or a restore, the books are those of before or those of the file', async () => {
  await startProgram({});
  const owner = await register(`http://localhost:${port}`);
  await owner.createCompany('Saved');
  // The view belongs to the administrator and depends on a table that restores refill. It and the
  // rights of reports are checked after the restores of each round.
  await administer(`CREATE VIEW names_for_reports AS SELECT name FROM companies;
    GRANT SELECT ON names_for_reports TO books, reports; GRANT SELECT ON companies TO reports`);
  for (const settings of [{}, { POSTGRES_TOOLS: makeTestFolder() }]) {
    // The settings reach the program only through its environment, so each round needs a new
    // process.
    await kill();
    await startProgram(settings);
    const { body } = await owner.post('/api/backups/create', {});
    const backupPath = body.backup.path;
    const saved = await readBooks();
    for (const end of [crashDatabase, kill]) {
      // Makes the present books differ from the saved ones. In the first round, 'Saved' becomes
      // 'Saved and changed' before the crash, and gets a second ' and changed' before the kill.
      await query("UPDATE companies SET name = name || ' and changed'");
      const present = await readBooks();
      // The rows of the backup are there, and nothing is final.
      const barrier = await raiseBarrier('LOCK TABLE former_companies IN SHARE MODE');
      // Not awaited, since it is to hang at the lock: SHARE MODE holds up writes to the table. The
      // catch is there because the kill cuts the connection.
      const work = owner.post('/api/backups/restore', { backupPath, createSafetyBackup: false }).catch(() => {});
      await barrier.reachedBy(work);
      await end();
      // Lifted only after the end has come; the other way round, the restore could finish first.
      await barrier.lift();
      await work;
      if (end === kill) await startProgram(settings);
      assert.deepEqual(readdirSync(unpacked), [], 'no unpacked books stay behind');
      // After a crash only the present books will do, since an unfinished transaction is lost with
      // the server.
      const books = await readBooks();
      // What the server had sent already may still be done without it.
      assert.ok(books === present || (end === kill && books === saved), `after ${end.name}`);
    }
    const before = readdirSync(folder);
    let isOver = false;
    const work = owner.post('/api/backups/create', {}).finally(() => {
      isOver = true;
    });
    // Marks a rejection as handled during the polling; otherwise Node would end the test process.
    // The same promise is awaited further down.
    work.catch(() => {});
    // Waits for the moment when a part of the backup lies in the folder. isOver ends the loop if
    // the backup is done before a look catches it.
    while (!isOver && !readdirSync(folder).some((name) => name.endsWith('.partial'))) await delay(1);
    await kill();
    await work.catch(() => {});
    await startProgram(settings);
    const { backups } = (await owner.get('/api/backups')).body;
    // The killed backup may be missing from the list, but if it is listed, it must restore like
    // the first one.
    const finished = backups.filter(({ filename }: { filename: string }) => !before.includes(filename));
    for (const path of [backupPath, ...finished.map((backup: { path: string }) => backup.path)]) {
      const { status, body } = await owner.post('/api/backups/restore', {
        backupPath: path,
        createSafetyBackup: false,
      });
      assert.equal(status, 200, JSON.stringify(body));
    }
    // A SELECT without columns still counts rows: one company, one row.
    assert.equal((await query('SELECT FROM names_for_reports')).rowCount, 1, 'views of others still show the books');
    const { rows } = await query(
      `SELECT has_table_privilege('reports', name, 'SELECT') AS may_read FROM unnest(ARRAY['companies', 'names_for_reports']) name`,
    );
    assert.deepEqual(rows, [{ may_read: true }, { may_read: true }]);
  }
});
