/*
 * Sends values of the wrong kind to the routes of all areas, except the one that asks outside, and
 * passes when no answer has a status of 500 or more, none shows a neighbour's text and the
 * neighbour's rows are unchanged. Field names are gathered from the server's source, so there is
 * no list of them to maintain. A second test sends raw bodies that are refused before or in the
 * database, and checks the sentences in the answers.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Answer, type CompanySession, startTestServer } from '../../../tools/testing/server.ts';
import { areas } from '../../areas.ts';
import { query } from './database.ts';
import type { Route } from './routes.ts';

const server = await startTestServer();
const app = join(import.meta.dirname, '../..');

/** Whatever the server's code reads as a property may be a field that some route expects. */
const fieldNames = new Set(
  globSync('*/{server,common}/*.ts', { cwd: app })
    .filter((file) => !file.endsWith('.test.ts'))
    .flatMap((file) => [...readFileSync(join(app, file), 'utf8').matchAll(/(?:\.|\{ |, )([a-z]\w+)\b/g)])
    .map(([, name]) => name as string),
);
/**
 * One value goes into all names at once, as in { user_id: -1, entity_type: -1 }, so a route meets
 * it in whichever fields it reads.
 */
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
/**
 * Stands in the neighbour's names, so that finding it in an answer means that a row crossed over
 * between companies.
 */
const secret = 'for no stranger';
const strangeIds = ['1', '99999999999', 'abc'];

/** Its answer is that of a service on the internet. */
const asksOutside = ({ path }: Route) => path === '/api/exchange-rates/refresh';

/** Its records have the ids that strangers try below. */
async function openNeighbourBooks(): Promise<CompanySession> {
  const books = await (await server.register()).createCompany(`Company ${secret}`);
  for (const [path, record] of Object.entries({
    customers: { customerName: `Customer ${secret}` },
    vendors: { vendorName: `Vendor ${secret}` },
    accounts: { accountName: `Account ${secret}`, accountType: 'Expense' },
    'tracking-dimensions': { label_singular: `Dimension ${secret}` },
  })) {
    const { status, body } = await books.post(`/api/${path}`, record);
    // Without this, a refused record would leave less to find and the test could pass for nothing.
    assert.ok(status < 300, body.error);
  }
  return books;
}

/** All that the database holds of a company, as text. */
async function everythingOf(companyId: number): Promise<string[]> {
  // Asking the catalogue takes in new tables by themselves. The company's own row is found by its
  // id and read apart. The sorting lets two readings be compared.
  const { rows } = await query<{ name: string }>(
    `SELECT table_name AS name FROM information_schema.columns
     WHERE table_schema = 'public' AND column_name = 'company_id' ORDER BY 1`,
  );
  const tables = await Promise.all([
    query('SELECT companies::text AS content FROM companies WHERE id = $1', [companyId]),
    ...rows.map(({ name }) =>
      query(`SELECT record::text AS content FROM ${name} record WHERE company_id = $1 ORDER BY 1`, [companyId]),
    ),
  ]);
  return tables.flatMap((table) => table.rows.map((row) => row.content));
}

test('no route fails on what it cannot read, or touches the books next door', async () => {
  const neighbour = await openNeighbourBooks();
  const before = await everythingOf(neighbour.companyId);
  const failures: string[] = [];
  const routes = areas.flatMap((area) => [...(area.routes ?? [])]).filter((route) => !asksOutside(route));
  let books: CompanySession | undefined;
  for (const route of routes) {
    // Some routes sign the caller out.
    const isSignedIn = (await books?.get('/api/validate-token'))?.status === 200;
    // A signed-out caller could be turned away early by the remaining routes, which would then
    // prove nothing.
    const caller = books && isSignedIn ? books : await (await server.register()).createCompany();
    books = caller;
    await Promise.all(
      strangeValues.map(async (value, index) => {
        // The ids take turns with the values: the fourth value, [null], goes with '1' again, as 3
        // % 3 is 0.
        const path = route.path.replaceAll(/:\w+/g, strangeIds[index % strangeIds.length] as string);
        for (const { status, body } of await send(caller, route.method, path, value)) {
          if (status < 500 && !JSON.stringify(body).includes(secret)) continue;
          failures.push(`${status} ${route.method} ${path} with ${JSON.stringify(value)}`);
        }
      }),
    );
  }
  assert.deepEqual(failures, []);
  assert.deepEqual(await everythingOf(neighbour.companyId), before);
});

async function send(caller: CompanySession, method: Route['method'], path: string, value: unknown): Promise<Answer[]> {
  if (method !== 'GET') return [await caller[method.toLowerCase() as 'post'](path, everyField(value))];
  // An address holds only so many.
  const names = [...fieldNames];
  // With 1200 names this makes three searches, of 500, 500 and 200. The value is cut to 12
  // characters, just enough for '2026-02-31' with its quotes.
  const searches = Array.from(
    { length: Math.ceil(names.length / 500) },
    (_, index) =>
      new URLSearchParams(
        names.slice(index * 500, (index + 1) * 500).map((name) => [name, JSON.stringify(value).slice(0, 12)]),
      ),
  );
  return Promise.all(searches.map((search) => caller.get(`${path}?${search}`)));
}

test('what is no request is refused with a sentence', async () => {
  const books = await (await server.register()).createCompany();
  const post = async (body: string, type = 'application/json', path = '/api/customers') => {
    const headers = {
      Authorization: `Bearer ${books.token}`,
      'X-Company-ID': String(books.companyId),
      'Content-Type': type,
    };
    const answer = await fetch(server.url + path, { method: 'POST', headers, body });
    return [answer.status, (await answer.json()).error];
  };
  const unreadable = 'The request could not be read.';
  assert.deepEqual(await post('{"name": "Ada'), [400, unreadable]);
  assert.deepEqual(await post('{"name": "Ada", "__proto__": {"admin": true}}'), [400, unreadable]);
  const [status, sentence] = await post('<name>Ada</name>', 'text/xml');
  assert.equal(status, 415);
  assert.match(sentence, /as JSON/);
  assert.deepEqual(await post(`"${'x'.repeat(6_000_000)}"`), [413, 'This is too large to be sent at once.']);
  // These are 10,000 hex digits, random since the database could compress a repeated letter until
  // it fits an index entry.
  const username = randomBytes(5000).toString('hex');
  const signIn = await post(JSON.stringify({ username, password: 'x' }), undefined, '/api/login');
  assert.deepEqual(signIn, [400, 'A value in the request is not valid.']);
  assert.deepEqual(await post('{}', undefined, '/api/nothing'), [404, 'There is nothing at this address.']);
});
