// `npm start`: a working system with nothing prepared. With --watch (`npm run dev`) the server restarts and the pages
// are built again whenever the code changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { type PostgresServer, startPostgres } from './postgres.ts';

const root = join(import.meta.dirname, '..');

const postgres = await startDatabase();
const server = spawn(process.execPath, ['app/main.ts'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, ...postgres?.environment },
});
// A terminal sends these to the server too; it must have ended before its database does.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => server.kill(signal));
const [exitCode] = await once(server, 'exit');
if (postgres && !(await postgres.isInUse())) await postgres.stop();
process.exitCode = exitCode ?? 0;

/** With any `DB_*` setting that server is used, and none of our own. */
async function startDatabase(): Promise<PostgresServer | null> {
  if (Object.keys(process.env).some((name) => name.startsWith('DB_'))) return null;
  return startPostgres(join(root, 'data', 'postgres'));
}
