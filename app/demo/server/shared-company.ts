// The shared account of the demo and its companies, which everybody may try out and which are as new each day.
import { hashPassword } from '../../admin/server/passwords.ts';
import type { Actor } from '../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import { copyBooks, copyCompany, groupAnew, holdStory } from './copies.ts';
import { createDemoUser } from './demo-users.ts';
import { RIVERSTONE_CONSULTING } from './templates/businesses.ts';
import type { DemoTemplate } from './templates/template.ts';
import { forgetStories, tellStories } from './told-stories.ts';

export const DEMO_COMPANY = RIVERSTONE_CONSULTING.name;

/** Read when they are asked for, as tools set them before. */
export const DEMO_USER = {
  get username(): string | undefined {
    return process.env.DEMO_USERNAME || undefined;
  },
  get password(): string | undefined {
    return process.env.DEMO_PASSWORD || undefined;
  },
};

/** Fills the shared company anew, in one transaction: whoever works there sees the old books or the new ones. */
export async function seedDemoCompany(): Promise<void> {
  await tellStories([RIVERSTONE_CONSULTING]);
  await refreshShared([RIVERSTONE_CONSULTING]);
}

/** The same as a sample in an installation of one's own, where the company is its owner's and jobs would act on it. */
export async function seedSampleCompany(): Promise<void> {
  // Without somebody who could open it there is no story to tell.
  await findOwner();
  try {
    await tellStories([RIVERSTONE_CONSULTING]);
    await refreshShared([RIVERSTONE_CONSULTING], { isHosted: false });
  } finally {
    await forgetStories();
  }
}

export async function refreshShared(
  templates: readonly DemoTemplate[],
  { isHosted } = { isHosted: true },
): Promise<void> {
  const owner = await findOwner();
  for (const { key } of templates) await transaction((client) => refreshStory(client, key, owner, isHosted));
}

async function refreshStory(client: Transaction, story: string, owner: Actor, isHosted: boolean): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('shared demo'))");
  const companies = await holdStory(client, story);
  const ids: number[] = [];
  for (const told of companies) {
    const { rows } = await client.query<{ id: number }>(
      `SELECT company.id FROM companies company JOIN company_users ON company_id = company.id AND user_id = $1
       WHERE name = $2 AND company.is_demo ORDER BY company.id LIMIT 1 FOR UPDATE OF company`,
      [owner.id, told.name],
    );
    const id = rows[0]?.id ?? (await copyCompany(client, told, owner, isHosted));
    if (rows[0]) await copyBooks(client, told, id, owner, isHosted);
    else if (isHosted) await takeAdministration(client, id, owner);
    ids.push(id);
  }
  if (ids.length > 0) await groupAnew(client, companies, ids, owner);
}

/** Nobody administers what belongs to all visitors. */
async function takeAdministration(client: Transaction, companyId: number, owner: Actor): Promise<void> {
  await client.query(
    `UPDATE company_users SET role_id = (SELECT id FROM user_roles WHERE role_name = 'manager')
     WHERE company_id = $1 AND user_id = $2`,
    [companyId, owner.id],
  );
}

/** The shared account, which is made when it is missing. An ordinary installation has its primary administrator. */
async function findOwner(): Promise<Actor> {
  const { username } = DEMO_USER;
  const id = username ? await createOrGetDemoUser(username) : await findAdministrator();
  if (id === null)
    throw new Refusal(
      400,
      'Nobody could open the demo company. Create your account first, or set DEMO_USERNAME and DEMO_PASSWORD.',
    );
  return { id, ip: '' };
}

async function findAdministrator(): Promise<number | null> {
  const { rows } = await query<{ id: number }>('SELECT id FROM users WHERE is_primary_admin');
  return rows[0]?.id ?? null;
}

/** An account of that name keeps its password. */
export async function createOrGetDemoUser(username: string): Promise<number | null> {
  const { rows } = await query<{ id: number }>('UPDATE users SET is_demo = true WHERE username = $1 RETURNING id', [
    username,
  ]);
  if (rows[0]) return rows[0].id;
  const { password } = DEMO_USER;
  if (!password) return null;
  const passwordHash = await hashPassword(password);
  return transaction((client) => createDemoUser(client, username, passwordHash));
}

/** The company that `seedDemoCompany` fills; a sandbox of somebody is none. */
export async function findSharedCompany(): Promise<{ id: number; name: string; created_at: Date } | undefined> {
  const { rows } = await query<{ id: number; name: string; created_at: Date }>(
    `SELECT company.id, name, company.created_at FROM companies company
     WHERE name = $1 AND is_demo AND is_active AND NOT EXISTS (SELECT FROM demo_pool WHERE user_id = created_by)
     ORDER BY id LIMIT 1`,
    [DEMO_COMPANY],
  );
  return rows[0];
}
