// The tools as an operator calls them: an empty database, an old installation that is carried over, and the repair of a
// known fault.
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import test from 'node:test';
import bcrypt from 'bcrypt';
import pg from 'pg';
import { withMaintenanceClient } from '../postgres.ts';
import { makeTestFolder } from '../testing/folder.ts';
import { releaseAfterTests } from '../testing/release.ts';

/**
 * Runs the tools as child processes and checks their output, their exit status and the rows they
 * leave. The tests share one database and one folder and build on each other: the first creates
 * the tables, the third brings the user rosa and her bakery, and the last two work on these. Their
 * order therefore matters, and the later ones can't run alone.
 */
const server = JSON.parse(process.env.TEST_POSTGRES!);
/**
 * The process id keeps test runs that go on side by side out of each other's database.
 */
const settings = { ...server, DB_NAME: `tools_${process.pid}` };
const folder = makeTestFolder();
await withMaintenanceClient(server, (client) => client.query(`CREATE DATABASE ${settings.DB_NAME}`));
// FORCE ends connections that are still open, which would otherwise keep the database from being
// dropped.
releaseAfterTests(() =>
  withMaintenanceClient(server, (client) => client.query(`DROP DATABASE ${settings.DB_NAME} WITH (FORCE)`)),
);

/**
 * Never rejects because a tool fails: its exit code comes as status, and 0 stands for no error.
 * The output has all of stdout first and then stderr, so it doesn't show the order between the
 * two.
 */
function run(tool: string, args: string[] = [], more: object = {}): Promise<{ status: number; output: string }> {
  // What is spread later wins, so more can replace a setting such as DB_NAME for one call.
  // INIT_CWD makes the test folder the one that operatorFolder answers.
  const env = { ...process.env, ...settings, INIT_CWD: folder, ...more };
  return new Promise((resolve) => {
    execFile(process.execPath, [join(import.meta.dirname, `${tool}.ts`), ...args], { env }, (error, output, errors) =>
      resolve({ status: Number(error?.code ?? 0), output: output + errors }),
    );
  });
}

/**
 * Connects anew for each call, so no connection stays open between tests. The rows are of use only
 * for a single statement: for several, the driver answers a list of results, which has no rows of
 * its own.
 */
async function read(sql: string): Promise<any[]> {
  const { DB_HOST: host, DB_PORT: port, DB_USER: user, DB_PASSWORD: password, DB_NAME: database } = settings;
  const client = new pg.Client({ host, port: Number(port), user, password, database });
  await client.connect();
  try {
    return (await client.query(sql)).rows;
  } finally {
    await client.end();
  }
}

test('an empty database gets all tables, and later tools find nothing to add', async () => {
  // The password given as an argument has to win over the wrong one in the environment.
  const created = await run('init-postgresql-auto', [settings.DB_PASSWORD], { DB_PASSWORD: 'wrong' });
  assert.equal(created.status, 0, created.output);
  const [{ count }] = await read("SELECT count(*)::integer FROM pg_tables WHERE schemaname = 'public'");
  // The number printed must be the one that the catalog gives, and [^]* reaches over line breaks
  // to the table's line.
  assert.match(created.output, new RegExp(`Created ${count} tables:\\n[^]* - transactions\\n`));
  // No company exists yet, so the last tool, which takes 1 when no id is given, has to complain.
  // Its status is then 1, which is why only the output is compared.
  for (const [tool, line] of [
    ['add-transaction-id-column', /already exists\n✅ All done!/],
    ['add-bank-account-fields', /✓ Created index on is_bank_account/],
    ['init-company-data', /There is no company 1/],
  ] as const) {
    const { output } = await run(tool);
    assert.match(output, line);
  }
});

test('tools leave the tables of other programs alone', async () => {
  const DB_NAME = `${settings.DB_NAME}_shop`;
  const maintain = (sql: string) => withMaintenanceClient(server, (client) => client.query(sql));
  await maintain(`CREATE DATABASE ${DB_NAME}`);
  const shop = new pg.Client({
    ...{ host: settings.DB_HOST, port: Number(settings.DB_PORT), database: DB_NAME },
    ...{ user: settings.DB_USER, password: settings.DB_PASSWORD },
  });
  await shop.connect();
  // The server has a table of this name too. What marks the database as foreign is that companies
  // and company_users are missing.
  await shop.query('CREATE TABLE transactions (id INTEGER, amount NUMERIC)');
  for (const tool of ['add-transaction-fields', 'seed-demo']) {
    const { status, output } = await run(tool, [], { DB_NAME });
    assert.deepEqual([status, /belongs to another program/.test(output)], [1, true], output);
  }
  // Asks for the columns of the whole public schema, so a table that was added would show up as
  // well.
  const { rows } = await shop.query("SELECT column_name FROM information_schema.columns WHERE table_schema = 'public'");
  assert.deepEqual(rows.map((row) => row.column_name).sort(), ['amount', 'id']);
  await shop.end();
  await maintain(`DROP DATABASE ${DB_NAME}`);
  // The port is refused before a connection is tried. Number would make NaN of this text.
  assert.match((await run('add-transaction-id-column', [], { DB_PORT: '5432x' })).output, /DB_PORT is no port/);
});

test('an old installation keeps its passwords and its books', async () => {
  const users = new DatabaseSync(join(folder, 'users.db'));
  users.exec('CREATE TABLE users (id INTEGER PRIMARY KEY, username TEXT, email TEXT, password TEXT, created_at TEXT)');
  // 4 is the lowest cost that bcrypt takes, which keeps the test quick.
  const hash = await bcrypt.hash('old secret', 4);
  users.prepare('INSERT INTO users VALUES (4, ?, ?, ?, ?)').run('rosa', '', hash, '2019-05-01 10:00:00');
  users.close();
  mkdirSync(join(folder, 'companies'));
  const books = new DatabaseSync(join(folder, 'companies', 'Main_Street_Bakery.db'));
  // Lines have no date and entries no total here, so completeJournal has to fill them in. The
  // till's balance of 7 disagrees with its line of 120.5, which shows below whether balances
  // follow the entries. The column old_code is one that the import has to leave out.
  books.exec(`
    CREATE TABLE accounts (id INTEGER PRIMARY KEY, account_number TEXT, account_name TEXT, account_type TEXT, balance REAL, old_code TEXT);
    CREATE TABLE customers (id INTEGER PRIMARY KEY, customer_name TEXT, email TEXT);
    CREATE TABLE vendors (id INTEGER PRIMARY KEY, vendor_name TEXT);
    CREATE TABLE transactions (id INTEGER PRIMARY KEY, transaction_date TEXT, description TEXT);
    CREATE TABLE transaction_entries (id INTEGER PRIMARY KEY, transaction_id INTEGER, account_id INTEGER, debit REAL, credit REAL);
    INSERT INTO accounts VALUES (1, '1000', 'Till', 'Bank', 7, 'x'), (2, '4000', 'Bread', 'Income', 0, 'y');
    INSERT INTO customers VALUES (1, 'Harbour Hotel', 'inn@example.org');
    INSERT INTO transactions VALUES (9, '2020-02-03', 'Market day');
    INSERT INTO transaction_entries VALUES (1, 9, 1, 120.5, 0), (2, 9, 2, 0, 120.5);`);
  books.close();

  const damaged = join(folder, 'companies', 'Zoo.db');
  // Long enough to have a full header, but not that of a SQLite file, so reading it throws.
  writeFileSync(damaged, 'Nothing that a database would begin with, and long enough to be taken for one.'.repeat(20));
  const failed = await run('migrate-sqlite-to-postgresql');
  assert.match(failed.output, /Zoo\.db can't be read/);
  // The bakery's file is sound, yet it must not have come either, as all files are checked before
  // the first import.
  assert.deepEqual(await read('SELECT name FROM companies'), []);
  rmSync(damaged);
  // The first run has already brought rosa, so this one also shows that users may come twice.
  const { status, output } = await run('migrate-sqlite-to-postgresql');
  assert.equal(status, 0, output);
  const [user] = await read("SELECT password_hash, email FROM users WHERE username = 'rosa'");
  assert.deepEqual([await bcrypt.compare('old secret', user.password_hash), user.email], [true, 'rosa@example.com']);
  const found = await read(
    `SELECT company.name, account_name, balance FROM companies company JOIN accounts ON company_id = company.id
     WHERE balance <> 0 ORDER BY account_number`,
  );
  // Both balances are positive, since income counts its credits as plus: the same 120.5 is a debit
  // of the till and a credit of the bread.
  assert.deepEqual(found, [
    { name: 'Main Street Bakery', account_name: 'Till', balance: '120.50' },
    { name: 'Main Street Bakery', account_name: 'Bread', balance: '120.50' },
  ]);
  const members = await read('SELECT username FROM company_users JOIN users ON users.id = user_id');
  assert.deepEqual(members, [{ username: 'rosa' }]);
});

test('adjustments of stock leave the income, with a balance that is summed up', async () => {
  // Moves the one credit line, 120.50, from the bread to a new account of the type that the tool
  // looks for.
  await read(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type)
     SELECT id, '4950', 'Inventory Adjustments', 'Other Income' FROM companies;
     UPDATE transaction_entries SET account_id = (SELECT id FROM accounts WHERE account_number = '4950') WHERE credit > 0`,
  );
  const { status, output } = await run('fix-inventory-adjustments-account');
  assert.equal(status, 0, output);
  // A credit of 120.50 less a debit of 0, under the number that the repair gives.
  assert.match(output, /Account 3200: Balance = \$120\.50/);
  const accounts = await read(
    "SELECT account_type, balance FROM accounts WHERE account_name = 'Inventory Adjustments'",
  );
  assert.deepEqual(accounts, [{ account_type: 'Equity', balance: '120.50' }]);
  // The account is Equity by now, so the tool's query finds nothing.
  assert.match(
    (await run('fix-inventory-adjustments-account')).output,
    /No Inventory Adjustments accounts need fixing/,
  );
});

test('a sample company comes beside the others, and leaves nobody behind who told its story', async () => {
  const months = { DEMO_MONTHS: '1' };
  // Without a primary administrator the tool has to refuse; the next line makes rosa one.
  assert.match((await run('seed-demo', [], months)).output, /Create your account first/);
  await read("UPDATE users SET is_primary_admin = true WHERE username = 'rosa'");
  // The second run has to succeed too, and the list below still expects a single sample company.
  for (const _ of [1, 2]) {
    const { status, output } = await run('seed-demo', [], months);
    assert.equal(status, 0, output);
  }
  const companies = await read(
    `SELECT name, is_demo, role_name FROM companies company
     JOIN company_users ON company_id = company.id JOIN user_roles role ON role.id = role_id ORDER BY company.id`,
  );
  assert.deepEqual(companies, [
    { name: 'Main Street Bakery', is_demo: false, role_name: 'admin' },
    { name: 'Riverstone Consulting LLC', is_demo: true, role_name: 'admin' },
  ]);
  // Users that were made for the sample's story must be gone again after both runs.
  assert.deepEqual(await read('SELECT username FROM users'), [{ username: 'rosa' }]);
});
