// Sandboxes: a user and companies for one visitor each. Some always wait, since making one takes longer than anybody would.
import { randomBytes } from 'node:crypto';
import { hashPassword } from '../../admin/server/passwords.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query, type Transaction, transaction } from '../../frame/server/database.ts';
import { numberSetting } from '../../frame/server/settings.ts';
import { copyCompany, groupAnew, holdStory } from './copies.ts';
import { createDemoUser } from './demo-users.ts';
import { RIVERSTONE_CONSULTING } from './templates/businesses.ts';
import { SANDBOX_TEMPLATES } from './templates/templates.ts';

/** Tells sandbox users from all others. */
export const sandboxUserPattern = '^demo-visitor-[0-9a-f]{24}$';

export interface SandboxUser {
  username: string;
  password: string;
}

export interface Sandbox {
  id: number;
  user_id: number;
  company_id: number;
}

const newSandboxUser = (): SandboxUser => ({
  username: `demo-visitor-${randomBytes(12).toString('hex')}`,
  password: randomBytes(24).toString('base64url'),
});

/** A new user with companies that only they can open; the visitor is placed in the first. */
export async function seedFreshIsolatedDemo(user: SandboxUser): Promise<{ userId: number; companyId: number }> {
  const { user_id, company_id } = await openSandbox(user, 'ready');
  await completeSandboxes(user_id);
  return { userId: user_id, companyId: company_id };
}

/** Of a sandbox that was just begun the visitor has the first company; the others follow. */
async function openSandbox({ username, password }: SandboxUser, state: 'ready' | 'handed out'): Promise<Sandbox> {
  const passwordHash = await hashPassword(password);
  return transaction(async (client) => {
    const userId = await createDemoUser(client, username, passwordHash);
    const { rows } = await client.query<Sandbox>(
      `INSERT INTO demo_pool (user_id, state, made_on, handed_out_at)
       VALUES ($1, $2, $3, CASE WHEN $2 = 'handed out' THEN now() END) RETURNING id, user_id`,
      [userId, state, todayLocal()],
    );
    const sandbox = rows[0]!;
    const company_id = await addStory(client, sandbox, RIVERSTONE_CONSULTING.key);
    if (company_id === null) throw new Error('No story of the demo was told yet');
    await client.query('UPDATE demo_pool SET company_id = $2 WHERE id = $1', [sandbox.id, company_id]);
    return { ...sandbox, company_id };
  });
}

/** Answers the story's first company, or null while it wasn't told. */
async function addStory(client: Transaction, sandbox: Sandbox, story: string): Promise<number | null> {
  const told = await holdStory(client, story);
  if (told.length === 0) return null;
  const ids: number[] = [];
  const actor = { id: sandbox.user_id, ip: '' };
  for (const company of told) ids.push(await copyCompany(client, company, actor));
  await groupAnew(client, told, ids, actor);
  await client.query('UPDATE demo_pool SET stories = stories || $2::text WHERE id = $1', [sandbox.id, story]);
  return ids[0]!;
}

/** Adds the companies that sandboxes lack: each in a transaction, so that whatever ends the server leaves whole ones. */
export async function completeSandboxes(userId: number | null = null): Promise<void> {
  const { rows } = await query<Sandbox>(
    'SELECT id, user_id FROM demo_pool WHERE NOT is_whole AND ($1::integer IS NULL OR user_id = $1) ORDER BY id',
    [userId],
  );
  for (const sandbox of rows)
    for (const { key } of SANDBOX_TEMPLATES) await transaction((client) => addMissing(client, sandbox, key));
  // On a new installation some stories are still to be told.
  await query('UPDATE demo_pool SET is_whole = true WHERE NOT is_whole AND stories @> $1', [
    SANDBOX_TEMPLATES.map(({ key }) => key),
  ]);
}

async function addMissing(client: Transaction, sandbox: Sandbox, story: string): Promise<void> {
  // The sandbox may be gone meanwhile, or somebody else completes it.
  const { rowCount } = await client.query('SELECT FROM demo_pool WHERE id = $1 AND $2 <> ALL (stories) FOR UPDATE', [
    sandbox.id,
    story,
  ]);
  if (rowCount > 0) await addStory(client, sandbox, story);
}

/** Hands a waiting sandbox to one visitor. Without one, the visitor gets a new one at once, and null before the first story. */
export async function takeSandbox(): Promise<Sandbox | null> {
  const { rows } = await query<Sandbox>(
    `UPDATE demo_pool SET state = 'handed out', handed_out_at = now()
     WHERE id = (
       SELECT id FROM demo_pool WHERE state = 'ready' AND company_id IS NOT NULL
       ORDER BY is_whole DESC, id LIMIT 1 FOR UPDATE SKIP LOCKED
     ) RETURNING id, user_id, company_id`,
  );
  if (rows[0]) return rows[0];
  const told = await query('SELECT FROM demo_stories WHERE story = $1', [RIVERSTONE_CONSULTING.key]);
  if (told.rowCount === 0) return null;
  const sandbox = await openSandbox(newSandboxUser(), 'handed out');
  setTimeout(addTheRest, pageLoadMs, sandbox.user_id).unref();
  return sandbox;
}

/** The visitor's first page loads meanwhile, which is more urgent. */
const pageLoadMs = 2000;

function addTheRest(userId: number): void {
  completeSandboxes(userId).catch((error) => console.error('A sandbox has to wait for its companies:', error));
}

export async function fillPool(): Promise<void> {
  const wanted = numberSetting('DEMO_POOL_SIZE', 10);
  const waiting = async () => (await query("SELECT FROM demo_pool WHERE state = 'ready'")).rowCount;
  await completeSandboxes();
  while ((await waiting()) < wanted) await seedFreshIsolatedDemo(newSandboxUser());
}

export interface Recycled {
  pool_rows_deleted: number;
  companies_deleted: number;
  users_deleted: number;
}

/** Removes sandboxes with their users and companies. The failure of one keeps no other. */
export async function recycle(ids: readonly number[]): Promise<Recycled> {
  const done = { pool_rows_deleted: ids.length, companies_deleted: 0, users_deleted: 0 };
  for (const id of ids) {
    try {
      const { companies, users } = await transaction((client) => removeSandbox(client, id));
      done.companies_deleted += companies;
      done.users_deleted += users;
    } catch (error) {
      console.error(`[DEMO NUKE] Failed to recycle pool ${id}:`, (error as Error).message);
    }
  }
  return done;
}

async function removeSandbox(client: Transaction, id: number): Promise<{ companies: number; users: number }> {
  const { rows } = await client.query<{ user_id: number }>('DELETE FROM demo_pool WHERE id = $1 RETURNING user_id', [
    id,
  ]);
  if (!rows[0]) return { companies: 0, users: 0 };
  await client.query('SET CONSTRAINTS ALL DEFERRED');
  const companies = await client.query('DELETE FROM companies WHERE created_by = $1 AND is_demo', [rows[0].user_id]);
  const users = await client.query('DELETE FROM users WHERE id = $1 AND username ~ $2', [
    rows[0].user_id,
    sandboxUserPattern,
  ]);
  return { companies: companies.rowCount, users: users.rowCount };
}

export async function emptyPool(): Promise<Recycled> {
  const { rows } = await query<{ id: number }>(
    'SELECT pool.id FROM demo_pool pool JOIN users ON users.id = user_id WHERE username ~ $1 ORDER BY pool.id',
    [sandboxUserPattern],
  );
  return recycle(rows.map(({ id }) => id));
}
