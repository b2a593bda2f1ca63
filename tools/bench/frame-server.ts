// One query behind two doors: a route of the application, and a handler with nothing around it.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import pg from 'pg';
import { areas } from '../../app/areas.ts';
import { query } from '../../app/frame/server/database.ts';
import type { Route } from '../../app/frame/server/routes.ts';
import { startServer } from '../../app/frame/server/server.ts';

const twentyAccounts = `
  SELECT id, account_number, account_name, account_type, balance, is_active
  FROM accounts WHERE company_id = $1 ORDER BY id LIMIT 20`;

const route: Route = {
  method: 'GET',
  path: '/api/bench/accounts',
  handle: async ({ companyId }) => (await query(twentyAccounts, [companyId])).rows,
};
const application = await startServer({ areas: [...areas, { name: 'bench', routes: [route] }], port: 0 });

const { DB_HOST, DB_PORT, DB_NAME, DB_USER, DB_PASSWORD, DB_POOL_MAX } = process.env;
const pool = new pg.Pool({
  host: DB_HOST,
  port: Number(DB_PORT),
  database: DB_NAME,
  user: DB_USER,
  password: DB_PASSWORD,
  max: Number(DB_POOL_MAX),
});
const bare = createServer(async (request, response) => {
  const { rows } = await pool.query(twentyAccounts, [request.headers['x-company-id']]);
  const body = JSON.stringify(rows);
  response.writeHead(200, { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }).end(body);
});
bare.listen(0, () => {
  process.send?.({ application: application.url, bare: `http://localhost:${(bare.address() as AddressInfo).port}` });
});
process.once('SIGTERM', () => process.exit());
