// The maker's central store of problem reports: a PostgreSQL database of its own, which SUPPORT_DATABASE_URL names.
// Unset, as in every installation that was not told otherwise, nothing is reported.
import pg from 'pg';

const timeoutMs = 10_000;

export function hasSupportStore(): boolean {
  return Boolean(process.env.SUPPORT_DATABASE_URL);
}

/** Runs the work on a connection that ends with it: reports are too rare to keep one open. */
export async function withSupportStore<T>(work: (client: pg.Client) => Promise<T>): Promise<T> {
  const client = new pg.Client({
    connectionString: process.env.SUPPORT_DATABASE_URL,
    connectionTimeoutMillis: timeoutMs,
    query_timeout: timeoutMs,
  });
  client.on('error', () => {});
  try {
    await client.connect();
    return await work(client);
  } finally {
    await client.end().catch(() => {});
  }
}
