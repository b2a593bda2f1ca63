// One query behind two doors: a route of the application, and a handler with nothing around it.
import fastify from 'fastify';
import pg from 'pg';
import { areas } from '../../app/areas.ts';
import { query } from '../../app/frame/server/database.ts';
import { startServer } from '../../app/frame/server/internal/server.ts';
import type { Route } from '../../app/frame/server/routes.ts';

/**
 * Both doors send this same text, so the difference between them is not one of the database's
 * work.
 */
const twentyAccounts = `
  SELECT id, account_number, account_name, account_type, balance, is_active
  FROM accounts WHERE company_id = $1 ORDER BY id LIMIT 20`;

const route: Route = {
  method: 'GET',
  path: '/api/bench/accounts',
  handle: async ({ companyId }) => (await query(twentyAccounts, [companyId])).rows,
};
/**
 * The route is added to the real areas, so a request to it passes through what the application
 * puts around its routes. Port 0 lets the system choose a free one.
 */
const application = await startServer({ areas: [...areas, { name: 'bench', routes: [route] }], port: 0 });

const { DB_HOST, DB_PORT, DB_NAME, DB_USER, DB_PASSWORD, DB_POOL_MAX } = process.env;
/**
 * The bare handler has a pool of its own and so goes around the application's query function as
 * well.
 */
const pool = new pg.Pool({
  host: DB_HOST,
  port: Number(DB_PORT),
  database: DB_NAME,
  user: DB_USER,
  password: DB_PASSWORD,
  max: Number(DB_POOL_MAX),
});
const bare = fastify();
// The path is the same as the application's, and the company comes straight from the header. The
// token that is sent along goes unread here.
bare.get(
  '/api/bench/accounts',
  async (request) => (await pool.query(twentyAccounts, [request.headers['x-company-id']])).rows,
);
// The addresses are sent only when both servers listen, so the parent can ask at once. Without a
// parent process there is no send, and nothing is reported.
process.send?.({ application: application.url, bare: await bare.listen({ port: 0 }) });
process.once('SIGTERM', () => process.exit());
