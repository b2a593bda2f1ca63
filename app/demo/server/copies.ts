// What visitors get: copies of the companies whose stories were told today, with new ids for everything.
import { openCompany } from '../../admin/server/companies.ts';
import { readBooks } from '../../backup/server/books-file/read-books.ts';
import { companyAsJson, describeCompany } from '../../backup/server/company/company-export.ts';
import { importCompanyCore } from '../../backup/server/company/company-import.ts';
import { putMembers } from '../../consolidation/server/groups/groups.ts';
import type { Actor } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';

interface ToldCompany {
  id: number;
  name: string;
  created_by: number;
}

/** The companies of a story, of which a later telling removes none before this transaction has ended. */
export async function holdStory(client: Transaction, story: string): Promise<ToldCompany[]> {
  const { rows } = await client.query<ToldCompany>(
    `SELECT company.id, company.name, company.created_by
     FROM demo_stories JOIN companies company ON company.id = company_id
     WHERE story = $1 ORDER BY place FOR KEY SHARE OF company`,
    [story],
  );
  return rows;
}

/** A new company of the actor with the same books. */
export async function copyCompany(
  client: Transaction,
  told: ToldCompany,
  actor: Actor,
  goesOn = true,
): Promise<number> {
  const { id } = await openCompany(client, { name: told.name }, false, actor);
  await client.query('UPDATE companies SET is_demo = true WHERE id = $1', [id]);
  await copyBooks(client, told, id, actor, goesOn);
  return id;
}

/**
 * Puts the told books in place of the company's. Whatever the storyteller has written is the actor's then. `goesOn` is for
 * the hosted demo, which bills and reminds nobody.
 */
export async function copyBooks(
  client: Transaction,
  told: ToldCompany,
  companyId: number,
  actor: Actor,
  goesOn = true,
): Promise<void> {
  await importCompanyCore(client, readBooks(piecesOf(await readTold(client, told))), {
    ...{ targetCompanyId: companyId, actor, overwriteExisting: true, goesOn },
  });
  await dropWork(client);
}

/** By name, since the next day's telling takes the place of the last one. */
const texts = new Map<string, { id: number; text: string[] }>();

/** Nobody changes what was put aside, so it is read once for all its copies. */
async function readTold(client: Transaction, { id, name, created_by }: ToldCompany): Promise<string[]> {
  const known = texts.get(name);
  if (known?.id === id) return known.text;
  const metadata = { ...(await describeCompany(client, id, created_by)), people: {} };
  const text = await Array.fromAsync(companyAsJson(client, id, metadata));
  texts.set(name, { id, text });
  return text;
}

async function* piecesOf(text: readonly string[]): AsyncGenerator<string> {
  yield* text;
}

/** The next copy of the same transaction begins with tables of the same names. */
async function dropWork(client: Transaction): Promise<void> {
  const { rows } = await client.query<{ names: string | null }>(
    `SELECT string_agg(quote_ident(relname), ', ') AS names FROM pg_class
     WHERE relnamespace = pg_my_temp_schema() AND relkind = 'r'`,
  );
  if (rows[0]!.names) await client.query(`DROP TABLE ${rows[0]!.names}`);
}

/**
 * Groups stay behind when companies move: the copies of a government's funds get theirs anew, in place of one that they
 * had.
 */
export async function groupAnew(
  client: Transaction,
  told: readonly ToldCompany[],
  ids: readonly number[],
  owner: Actor,
): Promise<void> {
  await client.query('DELETE FROM consolidation_groups WHERE parent_company_id = $1', [ids[0]]);
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO consolidation_groups (name, owner_user_id, parent_company_id, group_type, fund_accounting_enabled)
     SELECT name, $1, $2, group_type, fund_accounting_enabled FROM consolidation_groups WHERE parent_company_id = $3
     RETURNING id`,
    [owner.id, ids[0], told[0]!.id],
  );
  const members = ids.map((company_id) => ({ company_id, ownership_pct: null, acquired_date: null }));
  for (const { id } of rows) await putMembers(client, id, members);
}
