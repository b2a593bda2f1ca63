// What has to be put right between the data of a backup and what the installation keeps: people, memberships, keys. Ids
// mean others on a new computer. All of it is SQL for the transaction of the restore, in which the schema `held` has the
// tables as they were before. Older backups lack some of the tables and columns.
import pg from 'pg';
import { query } from '../../../frame/server/database.ts';
import {
  decrypt,
  encrypt,
  exportEncryptionKey,
  isEncryptedSql,
  SECRET_NAME,
} from '../../../frame/server/encryption.ts';
import { announceReplacedData } from '../../../frame/server/pause.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { tellsMaker } from '../company/people.ts';
import { type Catalog, type CatalogTable, childrenFirst, refersTo } from '../tables/catalog.ts';
import type { Origin } from './origin.ts';

const text = pg.escapeLiteral;
const before = (table: string) => `held.${table}`;
const ids = (list: readonly number[]) => `(ARRAY[${list.join(', ')}]::integer[])`;

/** The tables that are compared with what they were before. */
export function comparedTables({ tables }: Catalog): string[] {
  const revocable = [...tables.values()].filter(({ facts }) => facts.opens).map(({ name }) => name);
  return ['companies', 'system_settings', ...revocable];
}

export interface Settling {
  sql: string;
  /** Users of the backup who are nobody here. What they made is the restoring administrator's now. */
  strangers: string[];
}

/** For the restored rows before their foreign keys are there, since these would refuse people who are missing here. */
export async function planSettling(catalog: Catalog, origin: Origin, administratorId: number): Promise<Settling> {
  const kept = [...catalog.tables.values()].filter(({ kind }) => kind === 'installation');
  const data = [...catalog.tables.values()].filter(({ kind }) => kind !== 'installation');
  const strangers = await findStrangers(origin);
  const statements = [
    ...settlePeople(
      data,
      strangers.map(({ id }) => id),
      administratorId,
    ),
    ...settleMemberships(kept, administratorId),
    ...data.map(settleKeys),
    // The folders are this computer's, not those of the backup's.
    "DELETE FROM system_settings WHERE key LIKE 'backup_dir_%'",
    `INSERT INTO system_settings SELECT * FROM ${before('system_settings')} WHERE key LIKE 'backup_dir_%'`,
    'DELETE FROM backup_origin',
    ...(await settleFieldKey(kept, origin.field_key)),
    announceReplacedData,
  ];
  return {
    sql: statements.filter((statement) => statement !== null).join(';\n'),
    strangers: strangers.map(({ username }) => username),
  };
}

/** Whoever registered here at another moment than in the backup is somebody else, whatever their id. */
async function findStrangers({ people }: Origin): Promise<{ id: number; username: string }[]> {
  const { rows } = await query<{ id: number; username: string }>(
    `SELECT person.key::integer AS id, person.value ->> 'username' AS username FROM json_each($1) person
     WHERE NOT EXISTS (SELECT FROM users
       WHERE id = person.key::integer AND created_at = (person.value ->> 'created_at')::timestamptz)
     ORDER BY 1`,
    [JSON.stringify(people)],
  );
  return rows;
}

function settlePeople(data: readonly CatalogTable[], strangers: readonly number[], administratorId: number): string[] {
  if (strangers.length === 0) return [];
  const isStranger = (column: string) => `${column} = ANY ${ids(strangers)}`;
  const statements: string[] = [];
  for (const table of childrenFirst(data)) {
    for (const column of table.columns.filter((each) => refersTo(each, 'users'))) {
      const isPrivate = table.facts.private === column.name || (column.isRequired && !tellsMaker(column));
      const value = tellsMaker(column) ? administratorId : 'NULL';
      const change = isPrivate ? `DELETE FROM ${table.name}` : `UPDATE ${table.name} SET ${column.name} = ${value}`;
      statements.push(whereThere(`${change} WHERE ${isStranger(column.name)}`));
      if (isPrivate) statements.push(...releaseReferences(data, table.name));
    }
  }
  return statements;
}

/** Of rows of others to those that were left out. */
function releaseReferences(data: readonly CatalogTable[], name: string): string[] {
  return data.flatMap((table) =>
    table.columns
      .filter((column) => refersTo(column, name))
      .flatMap((column) => {
        const change = column.isRequired
          ? `DELETE FROM ${table.name}`
          : `UPDATE ${table.name} SET ${column.name} = NULL`;
        const released = whereThere(`${change} WHERE ${column.name} NOT IN (SELECT id FROM ${name})`);
        // What belonged to the rows that went with it goes, too.
        return column.isRequired && table.name !== name
          ? [released, ...releaseReferences(data, table.name)]
          : [released];
      }),
  );
}

/**
 * Members stay where the company behind the id is the same. Those of a company that goes stay too, and `former_companies`
 * remembers which one they mean. A company without anybody is opened to the administrator.
 */
function settleMemberships(kept: readonly CatalogTable[], administratorId: number): string[] {
  const named = kept.flatMap((table) =>
    table.columns.filter((column) => refersTo(column, 'companies')).map((column) => ({ table, column })),
  );
  return [
    `INSERT INTO former_companies SELECT id, created_at FROM ${before('companies')}
     ON CONFLICT (id) DO UPDATE SET created_at = excluded.created_at`,
    `CREATE TEMP TABLE other_companies ON COMMIT DROP AS SELECT id FROM companies
     WHERE (id, created_at) NOT IN (SELECT id, created_at FROM former_companies)`,
    ...named.map(({ table, column }) => {
      const change = column.isRequired ? `DELETE FROM ${table.name}` : `UPDATE ${table.name} SET ${column.name} = NULL`;
      return `${change} WHERE ${column.name} IN (SELECT id FROM other_companies)`;
    }),
    'DELETE FROM former_companies WHERE id IN (SELECT id FROM companies)',
    `INSERT INTO company_users (company_id, user_id, role_id, added_by)
     SELECT id, ${administratorId}, (SELECT id FROM user_roles WHERE role_name = 'admin'), ${administratorId}
     FROM companies WHERE id NOT IN (SELECT company_id FROM company_users)`,
  ];
}

/** Keys and grants that have ended here since the backup don't open anything again. */
function settleKeys({ name, facts }: CatalogTable): string | null {
  if (!facts.opens) return null;
  const { condition, end, key } = facts.opens;
  const who = key ? `id, ${key}` : 'id';
  return whereThere(
    `UPDATE ${name} SET ${end} WHERE ${condition} AND (${who}) NOT IN (SELECT ${who} FROM ${before(name)} WHERE ${condition})
     AND (company_id, (SELECT created_at FROM companies WHERE id = company_id)) IN (SELECT id, created_at FROM ${before('companies')})`,
  );
}

/** The key of the backup becomes the installation's, and what the installation keeps is written anew under it. */
async function settleFieldKey(kept: readonly CatalogTable[], newKey: string): Promise<string[]> {
  const { key, isFixed } = exportEncryptionKey();
  if (!/^[0-9a-f]{64}$/.test(newKey)) throw new Refusal(400, 'Invalid backup file format');
  if (key === newKey) return [];
  if (isFixed) {
    throw new Refusal(
      409,
      'This backup was made with another encryption key than PAYROLL_ENCRYPTION_KEY sets here. Start the server with the ' +
        'key of the old installation, or without that setting, and restore again.',
    );
  }
  const statements = [`UPDATE app_secrets SET secret_value = ${text(newKey)} WHERE secret_name = ${text(SECRET_NAME)}`];
  for (const { name, columns } of kept) {
    for (const column of columns.filter((each) => each.isEncrypted)) {
      const { rows } = await query<{ id: number; value: string }>(
        `SELECT id, ${column.name} AS value FROM ${name} WHERE ${isEncryptedSql(column.name)}`,
      );
      for (const { id, value } of rows) {
        const rewritten = encrypt(decrypt(value), Buffer.from(newKey, 'hex'));
        statements.push(`UPDATE ${name} SET ${column.name} = ${text(rewritten ?? '')} WHERE id = ${id}`);
      }
    }
  }
  return statements;
}

function whereThere(statement: string): string {
  return `DO $there$ BEGIN ${statement}; EXCEPTION WHEN undefined_table OR undefined_column THEN NULL; END $there$`;
}
