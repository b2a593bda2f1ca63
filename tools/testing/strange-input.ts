// What people and programs send by mistake or on purpose, to every route that there is.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { areas } from '../../app/areas.ts';
import { query } from '../../app/frame/server/database.ts';
import type { Route } from '../../app/frame/server/routes.ts';
import { startEfileService } from './efile-service.ts';
import { plantNeighbour, secret } from './neighbour.ts';
import { type Answer, type CompanySession, startTestServer } from './server.ts';

// Companies get credentials for it here, and none that it knows.
await startEfileService();
const server = await startTestServer();
const app = join(import.meta.dirname, '../../app');

/** What the server's code reads of bodies and queries. */
const fieldNames = new Set(
  globSync('*/{server,common}/**/*.ts', { cwd: app })
    .filter((file) => !file.endsWith('.test.ts'))
    .flatMap((file) => {
      const code = readFileSync(join(app, file), 'utf8');
      const taken = [...code.matchAll(/\{([^{}]*)\} = (?:fieldsOf|call\.|body|fields|item|query)/g)];
      return [
        ...code.matchAll(/\b(?:fields|body|query|filters|item|line)\??\.([a-z]\w+)\b(?!\()/g),
        ...code.matchAll(/^ +([a-z]\w+): \[/gm),
        ...taken.flatMap(([, names]) => [...names!.matchAll(/(?:^|,)\s*([a-z]\w+)/g)]),
      ].map(([, name]) => name as string);
    }),
);
const everyField = (value: unknown) => Object.fromEntries([...fieldNames].map((name) => [name, value]));

const strangeValues: unknown[] = [
  {},
  { toString: 1 },
  [{}],
  [null],
  null,
  true,
  -1,
  1e300,
  '',
  '7',
  '2026-02-31',
  'x'.repeat(300),
  '\u0000',
];
const neighbourId = 777_777;
const strangeIds = [String(neighbourId), '99999999999', 'abc'];

/** Its answer is that of a service on the internet. */
const asksOutside = ({ path }: Route) => path === '/api/exchange-rates/refresh';
/**
 * By these answers callers know that there is no payroll provider, e-file service or community: nothing has failed. Some of
 * what they are sent counts as an account at such a service, if it is stored last.
 */
const isUnconnected = (body: any) =>
  /^(No (active )?payroll connection found|TaxBandits (API credentials not|auth failed|did not answer)|Discord integration not configured|The giving page service is unreachable)/.test(
    body?.error,
  );
/** To the first user, who is the primary administrator. */
const opensAnyCompany = ({ path }: Route) =>
  /^\/api\/companies\/(all|:companyId\/(un)?archive)$/.test(path) ||
  /^\/api\/(data-integrity|accountant-access\/(clients|touch|disconnect|proxy))/.test(path);
/** Whatever they are sent, they save all data of the installation, again and again. */
const makesBackup = ({ path }: Route) => ['/api/backups/create', '/api/internal/pre-update-backup'].includes(path);
/** `ROUTES=/api/trips npm test -- app/frame/server/bad-input` tries the routes of one room alone. */
const { ROUTES: start = '' } = process.env;
const everyRoute = areas
  .flatMap((area) => [...(area.routes ?? [])])
  .filter((route) => route.path.startsWith(start) && !asksOutside(route) && !makesBackup(route));
await plantNeighbour(neighbourId);

/** Whatever the server itself writes down of a company soon after its start is left out. */
const otherTables = ['active_sessions', 'session_audit_log', 'review_repair_notices'];

/** All that the database holds of a company, as text. */
async function everythingOf(companyId: number): Promise<string[]> {
  const { rows } = await query<{ name: string }>(
    `SELECT table_name AS name FROM information_schema.columns
     WHERE table_schema = 'public' AND column_name = 'company_id'
       AND table_name <> ALL ($1) ORDER BY 1`,
    [otherTables],
  );
  const tables = await Promise.all([
    query('SELECT companies::text AS content FROM companies WHERE id = $1', [companyId]),
    ...rows.map(({ name }) =>
      // When somebody was last there says nothing of the books.
      query(
        `SELECT (to_jsonb(record) - 'last_activity_at')::text AS content FROM ${name} record
         WHERE company_id = $1 ORDER BY 1`,
        [companyId],
      ),
    ),
  ]);
  return tables.flatMap((table) => table.rows.map((row) => row.content));
}

/** Names what was slowest, which differs from call to call. */
const slowestFirst = '/api/file-health';

/** The others say of themselves that they only read, such as one that has reports worked out anew. */
const isForWriters = (route: Route) =>
  route.method !== 'GET' && route.access !== 'public' && !('writes' in route && route.writes === 'viewersToo');

/** Tries each `shares`th route, from the `first` on: all of them would take one process minutes. */
export function tryRoutes(first: number, shares: number): void {
  const routes = everyRoute.filter((_, index) => index % shares === first);

  test('no route fails on what it cannot read, or touches the books next door', async () => {
    const before = await everythingOf(neighbourId);
    const failures: string[] = [];
    let books: CompanySession = await (await server.register()).createCompany();
    for (const route of routes) {
      // Some routes sign the caller out.
      const isSignedIn = (await books.get('/api/validate-token')).status === 200;
      const caller = isSignedIn && !opensAnyCompany(route) ? books : await (await server.register()).createCompany();
      books = caller;
      await Promise.all(
        strangeValues.map(async (value, index) => {
          const path = route.path.replaceAll(/:\w+/g, strangeIds[index % strangeIds.length] as string);
          for (const { status, body } of await send(caller, route.method, path, value)) {
            const hasFailed = status >= 500 && !isUnconnected(body);
            if (!hasFailed && !JSON.stringify(body).includes(secret)) continue;
            failures.push(
              `${status} ${route.method} ${path} with ${JSON.stringify(value)}: ${JSON.stringify(body).slice(0, 200)}`,
            );
          }
        }),
      );
    }
    assert.deepEqual(failures, []);
    assert.deepEqual(await everythingOf(neighbourId), before);
  });

  test("another company's records look like missing ones, wherever they are named", async () => {
    const books = await (await server.register()).createCompany();
    const differences: string[] = [];
    for (const { method, path } of routes.filter((route) => route.access !== 'public')) {
      if (path === slowestFirst) continue;
      const ask = async (id: number) => {
        const [answer] = await send(books, method, path.replaceAll(/:\w+/g, String(id)), id);
        return `${answer!.status} ${JSON.stringify(answer!.body).replaceAll(/\d+/g, '#')}`;
      };
      const [foreign, missing] = [await ask(neighbourId), await ask(neighbourId + 1)];
      if (foreign !== missing)
        differences.push(`${method} ${path}: ${foreign.slice(0, 200)} | ${missing.slice(0, 200)}`);
    }
    assert.deepEqual(differences, []);
  });

  test('a viewer changes nothing, whatever they send', async () => {
    const books = await (await server.register()).createCompany();
    const viewer = await books.addMember('viewer');
    const { body: customer } = await books.post('/api/customers', { customerName: 'Harbour Hotel' });
    const before = await everythingOf(books.companyId);
    for (const { method, path } of routes.filter(isForWriters))
      await send(
        viewer,
        method,
        path.replace(':companyId', String(books.companyId)).replaceAll(/:\w+/g, customer.id),
        1,
      );
    assert.deepEqual(await everythingOf(books.companyId), before);
  });
}

async function send(caller: CompanySession, method: Route['method'], path: string, value: unknown): Promise<Answer[]> {
  if (method !== 'GET') return [await caller[method.toLowerCase() as 'post'](path, everyField(value))];
  // An address holds only so many.
  const names = [...fieldNames];
  const searches = Array.from(
    { length: Math.ceil(names.length / 500) },
    (_, index) =>
      new URLSearchParams(
        names.slice(index * 500, (index + 1) * 500).map((name) => [name, JSON.stringify(value).slice(0, 12)]),
      ),
  );
  return Promise.all(searches.map((search) => caller.get(`${path}?${search}`)));
}
