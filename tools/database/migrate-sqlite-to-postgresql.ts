// `npm run migrate-sqlite-to-postgresql`, called in the data folder of an old installation: carries its users and companies
// over. There each company was a SQLite file of its own.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { areas } from '../../app/areas.ts';
import { importCompanyDataFromJson } from '../../app/backup/server/company/company-import.ts';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { openRoutes } from '../../app/frame/server/internal/server.ts';
import { operatorFolder } from './operator-connection.ts';
import { useServerDatabase } from './server-database.ts';

/**
 * Brings the users first and then the companies, since each company needs a creator. Old files are
 * opened read-only through readOld, and all company files are checked before the first is
 * imported. A company goes from readCompany through completeJournal to the import, and its new id
 * is collected, so that grantAccess can open the companies that came to the old users, also after
 * a failure. At the end connections are closed before the database is released.
 */
interface OldUser {
  username: string;
  email: string | null;
  password: string;
  created_at: string | null;
}

const line = '='.repeat(46);
const folder = operatorFolder();

/**
 * Closes the file whether read succeeds or throws. What read returns has to be complete by then,
 * as a statement that is run later would find the database closed. An error gets the path put
 * before it, which SQLite's own message may lack.
 */
function readOld<T>(path: string, read: (database: DatabaseSync) => T): T {
  try {
    const database = new DatabaseSync(path, { readOnly: true });
    try {
      return read(database);
    } finally {
      database.close();
    }
  } catch (error) {
    throw new Error(`${path} can't be read: ${(error as Error).message}`, { cause: error });
  }
}

/** Answers the names of the users that the old installation had. */
async function migrateUsers(): Promise<string[]> {
  console.log('[1/5] Migrating users...');
  const path = join(folder, 'users.db');
  if (!existsSync(path)) {
    console.log('  ⚠ No users.db found - skipping user migration');
    return [];
  }
  // The old password column goes into password_hash as it is. Nothing is hashed on the way, so it
  // has to hold a hash already.
  const users = readOld(path, (database) => database.prepare('SELECT * FROM users').all() as unknown as OldUser[]);
  for (const { username, email, password, created_at } of users) {
    // Somebody here may have the address already, under another name.
    await query(
      `INSERT INTO users (username, email, password_hash, created_at)
       SELECT $1, CASE WHEN $2 <> '' AND NOT EXISTS (SELECT FROM users WHERE lower(email) = lower($2))
         THEN $2 ELSE $1 || '@example.com' END, $3, COALESCE($4::timestamptz, now())
       WHERE NOT EXISTS (SELECT FROM users WHERE lower(username) = lower($1))`,
      [username, email ?? '', password, created_at || null],
    );
    console.log(`  ✓ Migrated user: ${username}`);
  }
  // Names that were here before are included, so a repeated run still gives them their companies.
  return users.map((user) => user.username);
}

/**
 * Without the folder the list is empty, and the run goes on with the users alone.
 */
function findCompanyFiles(): string[] {
  console.log('\n[2/5] Migrating companies...');
  const companies = join(folder, 'companies');
  if (!existsSync(companies)) {
    console.log('  ⚠ No companies directory found - skipping company migration');
    return [];
  }
  const files = readdirSync(companies).filter((name) => name.endsWith('.db'));
  for (const file of files) refuseDamaged(join(companies, file));
  return files;
}

/** Before any company has come: another run would bring the others a second time. */
function refuseDamaged(path: string): void {
  // The check answers one row: "ok", or the first problem, since 1 is the limit. A file that is no
  // database at all already throws in readOld.
  const [found] = readOld(path, (database) => database.prepare('PRAGMA quick_check(1)').all());
  if (found?.quick_check !== 'ok') throw new Error(`${path} is damaged: ${found?.quick_check}`);
}

/** All tables of the file as the import of companies reads them, which leaves out what it doesn't know. */
function readCompany(path: string): Record<string, Row[]> {
  return readOld(path, (database) => {
    // Leaves out the tables that SQLite keeps for itself, such as sqlite_sequence.
    const tables = database
      .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
      .all() as { name: string }[];
    // A table's name can't be a bound parameter, so it is quoted, with each quote inside it
    // doubled.
    return Object.fromEntries(
      tables.map(({ name }) => [name, database.prepare(`SELECT * FROM "${name.replaceAll('"', '""')}"`).all()]),
    );
  });
}

type Row = Record<string, unknown>;

/** Lines of entries carry the entry's day here, and entries their total, which old files may not have. */
function completeJournal({ transactions = [], transaction_entries: lines = [] }: Record<string, Row[]>): void {
  // The rows are changed in place, and migrateCompany passes the same objects to the import.
  // Missing tables count as empty, so a file without a journal passes.
  const entries = new Map(transactions.map((entry) => [entry.id, entry]));
  const totals = new Map<unknown, number>();
  for (const line of lines) {
    line.transaction_date ??= entries.get(line.transaction_id)?.transaction_date;
    // Debits alone give the total, as they equal the credits of a balanced entry. They are added
    // in whole cents, so that fractions leave no rounding remainder: 120.5 counts as 12050, the
    // credit line adds 0, and the division below gives 120.5.
    totals.set(line.transaction_id, (totals.get(line.transaction_id) ?? 0) + Math.round(Number(line.debit ?? 0) * 100));
  }
  // A total that the file has is kept, even 0; an entry without lines gets 0.
  for (const entry of transactions) entry.total_amount ??= (totals.get(entry.id) ?? 0) / 100;
}

/** A company comes with its books or not at all. */
async function migrateCompany(file: string, creatorId: number): Promise<number> {
  // Main_Street_Bakery.db becomes "Main Street Bakery".
  const name = file.slice(0, -'.db'.length).replaceAll('_', ' ');
  const tables = readCompany(join(folder, 'companies', file));
  completeJournal(tables);
  const books = { metadata: { company_name: name }, tables };
  const { company_id } = await importCompanyDataFromJson(books, {
    ...{ targetCompanyId: 0, isNew: true, newCompanyName: name },
    ...{ actor: { id: creatorId, ip: '' }, overwriteExisting: true },
  });
  console.log(`  ✓ Migrated company: ${name} (ID: ${company_id})`);
  return company_id;
}

/** Whoever creates a company may open it, so it is one of its own people, unless only the companies were brought. */
async function findCreator(usernames: readonly string[]): Promise<number | undefined> {
  // In descending order true comes before false, so users of the old installation precede the
  // others, and the lowest id wins among equals. An empty list of names matches nobody, which
  // leaves the lowest id of all; an empty table gives undefined.
  const { rows } = await query<{ id: number }>('SELECT id FROM users ORDER BY username = ANY ($1) DESC, id LIMIT 1', [
    usernames,
  ]);
  return rows[0]?.id;
}

async function grantAccess(usernames: readonly string[], companyIds: readonly number[]): Promise<void> {
  console.log('\n[4/5] Setting up user-company relationships...');
  const { rows } = await query<{ id: number }>("SELECT id FROM user_roles WHERE role_name = 'admin'");
  if (!rows[0]) {
    console.log('  ⚠ Admin role not found');
    return;
  }
  // The cross join pairs each old user with each company that came: 2 users and 3 companies make 6
  // rows. Pairs that exist already are passed over and keep their role.
  await query(
    `INSERT INTO company_users (company_id, user_id, role_id, added_by)
     SELECT company.id, users.id, $3, company.created_by FROM companies company CROSS JOIN users
     WHERE company.id = ANY ($1) AND username = ANY ($2) ON CONFLICT DO NOTHING`,
    [companyIds, usernames, rows[0].id],
  );
  console.log(`  ✓ Set up ${usernames.length} users with access to ${companyIds.length} companies`);
}

async function countRows(): Promise<void> {
  console.log('\n[5/5] Verifying migration...');
  const tables = {
    Users: 'users',
    Companies: 'companies',
    Accounts: 'accounts',
    Customers: 'customers',
    Vendors: 'vendors',
  };
  for (const [title, table] of Object.entries(tables)) {
    // The cast makes the driver answer a number, where the bigint of count would come as text.
    // Rows from before the run are counted too.
    const { rows } = await query<{ count: number }>(`SELECT count(*)::integer AS count FROM ${table}`);
    console.log(`  ✓ ${title}: ${rows[0]!.count}`);
  }
}

const release = await useServerDatabase();
let close: (() => Promise<void>) | undefined;
console.log(`\n${line}\nCorvanta Pro - Data Migration\nSQLite → PostgreSQL\n${line}\n`);
try {
  close = await openRoutes(areas);
  const usernames = await migrateUsers();
  const files = findCompanyFiles();
  const creatorId = await findCreator(usernames);
  // Can only be told once the users have come, and must be told before the first import. Without
  // company files nobody is needed.
  if (files.length > 0 && creatorId === undefined) throw new Error('There is no user who could open the companies');
  if (files.length > 0) console.log('\n[3/5] Migrating company data...');
  // Companies come one after the other, so the length of this list is also the index of the file
  // in work: if the third fails, it is 2, and files[2] is named in the error.
  const companyIds: number[] = [];
  try {
    for (const file of files) companyIds.push(await migrateCompany(file, creatorId!));
  } catch (error) {
    // Each import makes a new company, so files left in the folder would come a second time in the
    // next run.
    const hint = companyIds.length > 0 ? ' Take the files of those that have come out of the folder.' : '';
    throw new Error(`${files[companyIds.length]} could not be brought.${hint}`, { cause: error });
  } finally {
    // Stands in finally so that companies which came before a failure can be opened by their
    // people.
    await grantAccess(usernames, companyIds);
  }
  await countRows();
  console.log(`\n${line}\n✓ Migration completed successfully!\n${line}\n`);
} catch (error) {
  console.error('\n✗ Migration failed:', error);
  process.exitCode = 1;
}
// Without a successful openRoutes there is no close to call, and the connections are closed
// directly.
if (close) await close();
else await closeDatabase();
await release();
// Ends the process even if something is still open that would keep it alive. Without an argument
// it keeps the exit code set above.
process.exit();
