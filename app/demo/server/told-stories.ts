// The stories are told once a day, each into companies that are then put aside.
import { openCompany } from '../../admin/server/companies.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { openSession } from '../../frame/server/access/sessions.ts';
import type { Actor } from '../../frame/server/audit.ts';
import { query, transaction, withOwnConnection } from '../../frame/server/database.ts';
import { numberSetting } from '../../frame/server/settings.ts';
import { createDemoUser } from './demo-users.ts';
import { tellStory } from './stories/stories.ts';
import type { DemoTemplate } from './templates/template.ts';

/** Whose name stands on what the stories have entered, until a copy gets that of its visitor. */
const storyteller = 'demo-storyteller';
const tellingLock = 7_301_049;

/** A story mostly waits for the database. More of them at once would keep visitors waiting. */
const toldAtOnce = 3;

/**
 * Tells what hasn't been told today. Who comes meanwhile waits, and finds it done. What one story lacks keeps no other from
 * being told; the first failure is thrown in the end.
 */
export async function tellStories(templates: readonly DemoTemplate[]): Promise<void> {
  await withOwnConnection(async (client) => {
    await client.query('SELECT pg_advisory_lock($1)', [tellingLock]);
    const { rows } = await query<{ story: string }>('SELECT story FROM demo_stories WHERE told_on = $1', [
      todayLocal(),
    ]);
    const untold = templates.filter(({ key }) => !rows.some(({ story }) => story === key));
    if (untold.length === 0) return;
    const storyteller = await openStoryteller();
    await removeAbandoned(storyteller.actor.id);
    const failures: unknown[] = [];
    const tellNext = async () => {
      for (let template = untold.shift(); template; template = untold.shift())
        await tellAnew(template, storyteller).catch((error) => failures.push(error));
    };
    await Promise.all(Array.from({ length: toldAtOnce }, tellNext));
    if (failures.length > 0) throw failures[0];
  });
}

interface Storyteller {
  actor: Actor;
  token: string;
}

async function tellAnew(template: DemoTemplate, { actor, token }: Storyteller): Promise<void> {
  const { id } = await transaction((client) => openCompany(client, companyOf(template), true, actor));
  const today = todayLocal();
  const others = await tellStory({ token, monthCount: numberSetting('DEMO_MONTHS', 12), seed: 7 }, id, template);
  await transaction(async (client) => {
    const companyIds = [id, ...others];
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    await client.query('DELETE FROM companies WHERE id IN (SELECT company_id FROM demo_stories WHERE story = $1)', [
      template.key,
    ]);
    await client.query(
      `INSERT INTO demo_stories (company_id, story, place, told_on)
       SELECT company_id, $2, place - 1, $3 FROM unnest($1::integer[]) WITH ORDINALITY AS told (company_id, place)`,
      [companyIds, template.key, today],
    );
    await client.query('UPDATE companies SET is_active = false, is_demo = true WHERE id = ANY($1)', [companyIds]);
  });
}

function companyOf(template: DemoTemplate) {
  const { name, industry, town, reporting_standard, fund_type } = template;
  const { area, ...place } = town;
  return {
    ...{ name, industry, ...place, address: '100 Main Street', phone: `(${area}) 555-0100`, fiscal_year_end: '12-31' },
    ...{ reporting_standard, fund_type },
  };
}

async function openStoryteller(): Promise<Storyteller> {
  return transaction(async (client) => {
    const { rows } = await client.query<{ id: number }>('SELECT id FROM users WHERE username = $1', [storyteller]);
    // No password has this as its digest.
    const id = rows[0]?.id ?? (await createDemoUser(client, storyteller, 'none'));
    const { token } = await openSession(client, { id, username: storyteller });
    return { actor: { id, ip: '' }, token };
  });
}

/** What a server had begun to tell when it was ended. */
async function removeAbandoned(storytellerId: number): Promise<void> {
  await transaction(async (client) => {
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    await client.query(
      'DELETE FROM companies WHERE created_by = $1 AND id NOT IN (SELECT company_id FROM demo_stories)',
      [storytellerId],
    );
  });
}

/** For an ordinary installation, which keeps the copy only. */
export async function forgetStories(): Promise<void> {
  await transaction(async (client) => {
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    await client.query('DELETE FROM companies WHERE created_by = (SELECT id FROM users WHERE username = $1)', [
      storyteller,
    ]);
    await client.query('DELETE FROM users WHERE username = $1', [storyteller]);
  });
}
