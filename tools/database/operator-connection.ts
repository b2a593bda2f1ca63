// The connection of tools that work without the server: its own role and database, unless the DB_* settings name others.
import pg from 'pg';
import { validatePort } from '../../app/frame/common/ports.ts';

export const operatorRole = () => process.env.DB_USER || 'corvanta_pro_user';

/** Does the work on one connection and closes it, also after a failure. */
export async function withOperatorConnection<T>(
  password: string | undefined,
  work: (client: pg.ClientBase) => Promise<T>,
): Promise<T> {
  const { DB_PORT: port } = process.env;
  // The driver would take the usual port in its place, where another database may listen.
  if (!validatePort(port)) throw new Error('DB_PORT is no port');
  const pool = new pg.Pool({
    host: process.env.DB_HOST || 'localhost',
    port: Number(port || 5432),
    database: process.env.DB_NAME || 'corvanta_pro_db',
    user: operatorRole(),
    password,
    max: 10,
    idleTimeoutMillis: 30_000,
    connectionTimeoutMillis: 2000,
  });
  try {
    const client = await pool.connect();
    try {
      return await work(client);
    } finally {
      client.release();
    }
  } finally {
    await pool.end();
  }
}

/** Settings that the operator keeps in a file of the folder from which the tool was called; npm changes into the project. */
export function loadOperatorSettings(): void {
  try {
    process.loadEnvFile(`${operatorFolder()}/.env`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

export const operatorFolder = (): string => process.env.INIT_CWD || process.cwd();
