// Books next door: a company with a record in every table, all of them with the same id, so that a test can name any record
// of another company without knowing what kind a route expects.
import { transaction } from '../../app/frame/server/database.ts';

/** Stands in every text of the neighbour's books. */
export const secret = 'for no stranger';

/** Plants the records and answers the tables that hold one. Whatever refers to another record refers to one of them. */
export async function plantNeighbour(id: number): Promise<string[]> {
  return transaction(async (client) => {
    // Each row names others that aren't there yet.
    await client.query("SET LOCAL session_replication_role = 'replica'");
    const { rows: tables } = await client.query<{ name: string; columns: string; fillers: string }>(columnsOfRecords, [
      id,
      secret,
    ]);
    for (const { name, columns, fillers } of tables)
      await client.query(`INSERT INTO ${name} (${columns}) VALUES (${fillers})`);
    return tables.map(({ name }) => name);
  });
}

/**
 * Columns are filled where they refer to a record, hold a text that no rule restricts, or may not be empty. Where a rule
 * lists the texts that it admits, the first one is taken.
 */
const columnsOfRecords = `
  WITH RECURSIVE planted AS (
    SELECT attrelid AS id FROM pg_attribute WHERE attname = 'company_id'
    UNION
    -- What these refer to, such as groups of companies, which are no company's own, and what refers to them, such as the
    -- milestones of a contract. People are there already.
    SELECT other FROM planted
      JOIN pg_constraint ON contype = 'f' AND planted.id IN (conrelid, confrelid), unnest(ARRAY[conrelid, confrelid]) other
    WHERE other NOT IN ('users'::regclass, 'user_roles'::regclass)
  ), rules AS (
    SELECT conrelid, key AS attnum, min((regexp_match(pg_get_constraintdef(oid), '''([^'']*)''::'))[1]) AS first_text
    FROM pg_constraint, unnest(conkey) key WHERE contype = 'c' GROUP BY conrelid, key
  ), filled AS (
    SELECT t.relname, c.attname, c.attnum, CASE
        WHEN c.atttypid = 'uuid'::regtype THEN 'gen_random_uuid()'
        WHEN c.attname IN ('id', 'company_id') OR c.attname LIKE '%\\_id' AND c.atttypid = 'integer'::regtype THEN $1::text
        WHEN rules.first_text IS NOT NULL THEN quote_literal(rules.first_text)
        WHEN c.atttypid = 'text'::regtype OR c.atttypid = 'varchar'::regtype AND c.atttypmod > 20 OR c.atttypmod = -1 AND c.atttypid = 'varchar'::regtype THEN quote_literal($2::text)
        WHEN NOT c.attnotnull OR c.atthasdef THEN NULL
        WHEN c.atttypid IN ('json'::regtype, 'jsonb'::regtype) THEN '''{}'''
        WHEN c.atttypid IN ('date'::regtype, 'timestamptz'::regtype) THEN 'now()'
        WHEN c.atttypid = 'boolean'::regtype THEN 'true'
        WHEN c.atttypid = 'bytea'::regtype THEN '''x'''
        WHEN c.atttypid = 'varchar'::regtype THEN '''x'''
        ELSE '1' END AS filler
    FROM pg_class t
      JOIN pg_attribute c ON c.attrelid = t.oid AND c.attnum > 0 AND NOT c.attisdropped AND c.attgenerated = ''
      LEFT JOIN rules ON rules.conrelid = t.oid AND rules.attnum = c.attnum
    WHERE t.relkind = 'r' AND t.relnamespace = 'public'::regnamespace
      AND t.oid IN (SELECT id FROM planted)
  )
  SELECT relname AS name, string_agg(attname, ', ' ORDER BY attnum) AS columns, string_agg(filler, ', ' ORDER BY attnum) AS fillers
  FROM filled WHERE filler IS NOT NULL GROUP BY relname ORDER BY relname`;
