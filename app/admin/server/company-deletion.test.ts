import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { deleteCompany } from './companies.ts';

useTestDatabase();

interface Table {
  name: string;
  /** Columns that can be written, with a value for each. */
  columns: string[];
  values: string[];
  belongsToCompany: boolean;
}

/**
 * Rows of all tables that refer to each other: every id and every reference is the same number. Columns of one type get
 * one value, so that a reference finds its row whatever it consists of.
 */
const valueOfType = `CASE
  WHEN type.typtype = 'e' THEN (SELECT quote_literal(min(enumlabel)) FROM pg_enum WHERE enumtypid = type.oid)
  WHEN type.typcategory = 'A' THEN quote_literal('{}')
  WHEN type.typname IN ('int4', 'int8') THEN '900001'
  WHEN type.typcategory = 'N' THEN '1'
  WHEN type.typcategory = 'D' THEN 'now()'
  WHEN type.typcategory = 'B' THEN 'true'
  WHEN type.typname IN ('json', 'jsonb') THEN quote_literal('{}')
  WHEN type.typname = 'uuid' THEN quote_literal('00000000-0000-4000-8000-000000900001')
  WHEN type.typname = 'inet' THEN quote_literal('127.0.0.1')
  WHEN type.typname IN ('varchar', 'bpchar') AND atttypmod > 0 THEN quote_literal(left('900001', atttypmod - 4))
  ELSE quote_literal('900001') END`;

test('a company goes with everything that belongs to it, whatever refers to what', async () => {
  const { rows: tables } = await query<Table>(
    `SELECT relname AS name, bool_or(attname = 'company_id') AS "belongsToCompany",
            array_agg(quote_ident(attname) ORDER BY attnum) AS columns, array_agg(${valueOfType} ORDER BY attnum) AS values
     FROM pg_class
     JOIN pg_attribute ON attrelid = pg_class.oid AND attnum > 0 AND NOT attisdropped AND attgenerated = ''
     JOIN pg_type type ON type.oid = atttypid
     WHERE relkind = 'r' AND relnamespace = 'public'::regnamespace
     GROUP BY relname ORDER BY relname`,
  );
  // What a row says doesn't matter here, only whom it refers to.
  const { rows: checks } = await query<{ statement: string }>(
    `SELECT format('ALTER TABLE %s DROP CONSTRAINT %I', conrelid::regclass, conname) AS statement
     FROM pg_constraint WHERE contype = 'c' AND conrelid <> 0 AND connamespace = 'public'::regnamespace`,
  );
  await query(checks.map((check) => check.statement).join(';'));
  await transaction(async (client) => {
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    for (const { name, columns, values } of tables)
      await client.query(`INSERT INTO ${name} (${columns}) OVERRIDING SYSTEM VALUE VALUES (${values})`);
  });

  await transaction((client) => deleteCompany(client, 900001));

  const left: string[] = [];
  for (const { name, belongsToCompany } of tables) {
    if (!belongsToCompany) continue;
    const { rowCount } = await query(`SELECT FROM ${name} WHERE company_id = 900001`);
    if (rowCount > 0) left.push(name);
  }
  assert.deepEqual(left, []);
});
