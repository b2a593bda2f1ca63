// The whole server on a test database.
import { areas } from '../../app/areas.ts';
import { startServer } from '../../app/frame/server/internal/server.ts';
import { useTestDatabase } from './database.ts';
import { releaseAfterTests } from './release.ts';
import { register, type Session } from './session.ts';

export type { Answer, CompanySession, Session } from './session.ts';

export interface TestServer {
  url: string;
  /** Registers a user. The first one of the database is the primary administrator. */
  register(username?: string): Promise<Session>;
  close(): Promise<void>;
}

let started: Promise<TestServer> | undefined;

/** Starts the server once for this test file, on a database of its own; it ends with the tests. */
export function startTestServer(): Promise<TestServer> {
  started ??= start();
  return started;
}

async function start(): Promise<TestServer> {
  // Templates in other currencies ask for rates by themselves; no test reaches the real service.
  process.env.EXCHANGE_RATE_URL ??= 'http://127.0.0.1:9';
  await useTestDatabase();
  // A job that began by itself would change what a test has just made. Tests run those that they are about.
  const withoutJobs = areas.map((area) => ({ ...area, jobs: [] }));
  const server = await startServer({ areas: withoutJobs, port: 0, host: '127.0.0.1', pages: process.env.TEST_PAGES });
  releaseAfterTests(() => server.close());
  return { url: server.url, close: server.close, register: (username) => register(server.url, username) };
}
