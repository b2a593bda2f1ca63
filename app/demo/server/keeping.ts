// What the hosted demo does by itself: it tells the stories of the day, keeps sandboxes waiting and removes what visitors
// have left behind.

import { todayLocal } from '../../frame/common/local-dates.ts';
import { query, transaction } from '../../frame/server/database.ts';
import type { Job } from '../../frame/server/jobs.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { clearSharedAccount } from './demo-users.ts';
import { fillPool, recycle } from './pool.ts';
import { createOrGetDemoUser, DEMO_USER, refreshShared } from './shared-company.ts';
import { RIVERSTONE_CONSULTING } from './templates/businesses.ts';
import type { DemoTemplate } from './templates/template.ts';
import { TOLD_TEMPLATES } from './templates/templates.ts';
import { tellStories } from './told-stories.ts';

export const demoJob: Job = {
  name: 'Demo',
  schedule: '* * * * *',
  run: async () => {
    if (isDemoMode()) await keepDemo();
  },
};

let keeping: Promise<void> | undefined;

/** The start doesn't wait for the first minute: nobody can enter before the first story was told. */
export function keepDemo(templates: readonly DemoTemplate[] = TOLD_TEMPLATES): Promise<void> {
  keeping ??= keep(templates).finally(() => {
    keeping = undefined;
  });
  return keeping;
}

async function keep(templates: readonly DemoTemplate[]): Promise<void> {
  await removeVisitors();
  await tellStories([RIVERSTONE_CONSULTING]);
  await fillPool();
  await tellStories(templates).catch((error) => console.error('Not every story could be told:', error));
  await renewShared();
  await recycleOutdated();
  await fillPool();
}

/** Once a day, after the last story. */
async function renewShared(): Promise<void> {
  if (!DEMO_USER.username) return;
  const { rows } = await query<{ story: string }>(
    `UPDATE demo_stories SET is_shared = true WHERE NOT is_shared RETURNING story`,
  );
  if (rows.length === 0) return;
  const userId = await createOrGetDemoUser(DEMO_USER.username);
  if (userId !== null) await transaction((client) => clearSharedAccount(client, userId));
  const stories = new Set(rows.map(({ story }) => story));
  await refreshShared(TOLD_TEMPLATES.filter(({ key }) => stories.has(key)));
}

/** Sandboxes that wait since yesterday tell yesterday's story. */
async function recycleOutdated(): Promise<void> {
  const { rows } = await query<{ id: number }>("SELECT id FROM demo_pool WHERE state = 'ready' AND made_on < $1", [
    todayLocal(),
  ]);
  await recycle(rows.map(({ id }) => id));
}

/** A day after they came. Whoever registered here is a visitor, too, and so is whom they invited. */
async function removeVisitors(): Promise<void> {
  const { rows } = await query<{ id: number }>(
    "SELECT id FROM demo_pool WHERE state = 'handed out' AND handed_out_at < now() - interval '1 day'",
  );
  await recycle(rows.map(({ id }) => id));
  await transaction(async (client) => {
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    const { rows: left } = await client.query<{ id: number }>(
      `SELECT id FROM users WHERE is_demo AND created_at < now() - interval '1 day' AND username <> $1
         AND NOT EXISTS (SELECT FROM demo_pool WHERE user_id = users.id)
         AND NOT EXISTS (SELECT FROM companies JOIN demo_stories ON company_id = companies.id WHERE created_by = users.id)`,
      [DEMO_USER.username ?? ''],
    );
    const ids = left.map(({ id }) => id);
    await client.query(
      `DELETE FROM companies WHERE is_demo AND created_at < now() - interval '1 day' AND (
         created_by = ANY($1) OR created_by IS NULL
         OR created_by = (SELECT id FROM users WHERE username = $2)
           AND name NOT IN (SELECT told.name FROM demo_stories JOIN companies told ON told.id = company_id)
       )`,
      [ids, DEMO_USER.username ?? ''],
    );
    await client.query('DELETE FROM users WHERE id = ANY($1)', [ids]);
  });
}
