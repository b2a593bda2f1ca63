// The tables that a restored archive has replaced, in the schema `held`. They go after the restore and few at a time: in its
// own transaction this would take more locks than PostgreSQL has room for.
import { database } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';

const tablesAtOnce = 50;

export async function removeReplacedTables(): Promise<void> {
  const views = await readOthersViews();
  const rights = await readRights();
  for (;;) {
    const { rows } = await database.query<{ name: string }>(
      `SELECT oid::regclass::text AS name FROM pg_class
       WHERE relnamespace = to_regnamespace('held') AND relkind = 'r' ORDER BY oid LIMIT $1`,
      [tablesAtOnce],
    );
    if (rows.length === 0) break;
    await database.query(`DROP TABLE IF EXISTS ${rows.map(({ name }) => name).join(', ')} CASCADE`);
  }
  await database.query('DROP SCHEMA IF EXISTS held CASCADE');
  for (const { name, definition } of views) {
    // An older backup may lack what it shows.
    await database
      .query(`CREATE VIEW ${name} AS ${definition.replaceAll(/\bheld\./g, '')}`)
      .catch((error) => console.warn(`The view ${name} is gone with the replaced data: ${error.message}`));
  }
  for (const right of [...rights, ...views.flatMap((view) => view.rights)]) {
    await database.query(right).catch((error) => console.warn(`Not given again: ${right} (${error.message})`));
  }
}

/** Of others, such as reporting tools, as statements that give them again. */
const rightsOfOthers = `ARRAY(
  SELECT format('GRANT %s ON %I TO %s', privilege_type, relname,
    CASE WHEN grantee = 0 THEN 'PUBLIC' ELSE quote_ident(pg_get_userbyid(grantee)) END)
  FROM aclexplode(COALESCE(relacl, acldefault('r', relowner))) WHERE pg_get_userbyid(grantee) <> current_user)`;

async function readRights(): Promise<string[]> {
  const { rows } = await database.query<{ rights: string[] }>(
    `SELECT ${rightsOfOthers} AS rights FROM pg_class
     WHERE relnamespace = to_regnamespace('held') AND relkind IN ('r', 'v') AND relacl IS NOT NULL`,
  );
  return rows.flatMap((row) => row.rights);
}

interface OthersView {
  name: string;
  definition: string;
  rights: string[];
}

/** Such as those of reporting tools. They still show the replaced tables and go with them, so they are made anew. */
async function readOthersViews(): Promise<OthersView[]> {
  const { rows } = await database.query<OthersView>(
    `WITH RECURSIVE shown AS (
       SELECT oid FROM pg_class WHERE relnamespace = to_regnamespace('held')
       UNION
       SELECT ev_class FROM shown JOIN pg_depend ON refclassid = 'pg_class'::regclass AND refobjid = shown.oid
         JOIN pg_rewrite ON classid = 'pg_rewrite'::regclass AND pg_rewrite.oid = objid
     )
     SELECT oid::regclass::text AS name, pg_get_viewdef(oid) AS definition, ${rightsOfOthers} AS rights
     FROM shown JOIN pg_class USING (oid)
     WHERE relkind = 'v' AND relnamespace = 'public'::regnamespace ORDER BY oid`,
  );
  return rows;
}

/** For a restore whose server ended before it could tidy up. */
export const replacedTablesJob: Job = {
  name: 'Removal of what a restore has replaced',
  schedule: '15 3 * * *',
  run: removeReplacedTables,
};
