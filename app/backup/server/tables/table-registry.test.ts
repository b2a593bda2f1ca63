/*
 * Holds what the areas declare about their tables against a real database. The catalog is read
 * once, when the module loads, and the tests share it along with the tables that move with a
 * company. Most tests gather the names that break a rule and compare them with an empty list, so a
 * failure prints exactly the offending tables or columns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { database, query } from '../../../frame/server/database.ts';
import { readCatalog, transferableTables } from './catalog.ts';
import {
  getCategoryForTable,
  getInstallationTables,
  registeredTables,
  validateTableRegistry,
} from './table-registry.ts';

// Has to be finished before the catalog is read, as the catalog describes whatever tables the
// database holds at that moment.
await useTestDatabase();
const catalog = await readCatalog(database);
/**
 * The companies table is added by hand, so that its own columns are held to the same rules for ids
 * and secrets.
 */
const movingTables = [...transferableTables(catalog), catalog.tables.get('companies')!];

/** What to do about a name that one of the tests lists stands in the architecture's section on backups. */
const none: string[] = [];

test('every table belongs to a company, or its area says what it is', () => {
  // Compares both ways: `unknown` are tables in the database that no area declares, `missing` are
  // declared ones that the database lacks.
  const { unknown, missing } = validateTableRegistry([...catalog.tables.keys()]);
  assert.deepEqual({ unknown, missing }, { unknown: none, missing: none });
  const undeclared = [...catalog.tables.values()].filter(({ kind, company }) => !kind && !company);
  assert.deepEqual(
    undeclared.map(({ name }) => name),
    none,
  );
});

test('of every id that moves with a company it is known which table it names', () => {
  const unclear = movingTables.flatMap((table) =>
    table.columns.filter(({ ids }) => ids === 'unknown').map(({ name }) => `${table.name}.${name}`),
  );
  assert.deepEqual(unclear, none);
});

test('no secret moves with a company by accident: it is encrypted, or copies get another value', () => {
  // A column is suspected by the end of its name: `api_token` is, `token_hint` is not. It passes
  // if it is encrypted or has an entry in `inCopies`.
  const secrets = movingTables.flatMap(({ name, columns, facts }) =>
    columns
      .filter((column) => column.type === 'text' && /(token|secret|password|pin|key_hash)$/.test(column.name))
      .filter((column) => !column.isEncrypted && facts.inCopies?.[column.name] === undefined)
      .map((column) => `${name}.${column.name}`),
  );
  assert.deepEqual(secrets, none);
});

test('what areas say of tables is true of the database', async () => {
  const wrong: string[] = [];
  // Shared by all tables of the loop, as a word may stand for one table only.
  const words = new Set<string>();
  for (const [name, facts] of registeredTables()) {
    const columns = catalog.tables.get(name)?.columns.map((column) => column.name) ?? [];
    const named = [facts.ids, facts.inCopies].flatMap((each) => Object.keys(each ?? {}));
    const all = [
      ...named,
      ...(facts.encrypted ?? []),
      ...(facts.reaches ?? []),
      ...(facts.private ? [facts.private] : []),
    ];
    // A table that the catalog lacks has no columns here, so each column named for it is reported.
    wrong.push(...all.filter((column) => !columns.includes(column)).map((column) => `${name}.${column} is missing`));
    for (const [column, sql] of Object.entries(facts.inCopies ?? {})) {
      // With LIMIT 0 no row comes back, yet the database still has to parse the expression and
      // find its columns. A mistake in it rejects the query and fails the test.
      await query(`SELECT ${sql} AS ${column} FROM ${name} LIMIT 0`);
    }
    for (const condition of [facts.ownsWhile, facts.opens?.condition])
      if (condition) await query(`SELECT FROM ${name} WHERE ${condition} LIMIT 0`);
    for (const word of facts.calledAs ?? []) {
      if (words.has(word)) wrong.push(`Two tables are called "${word}"`);
      words.add(word);
    }
  }
  assert.deepEqual(wrong, none);
});

test('a table that no area has created is unknown', () => {
  assert.equal(getCategoryForTable('users'), 'installation');
  assert.equal(getCategoryForTable('report_cache'), 'company_data');
  const { valid, unknown, missing } = validateTableRegistry([...registeredTables().keys(), 'somebodys_notes']);
  assert.deepEqual([valid, unknown, missing], [false, ['somebodys_notes'], []]);
  // Empties the list that this call returned. The next call builds its own, so `users` is still in
  // it.
  getInstallationTables().length = 0;
  assert.ok(getInstallationTables().includes('users'));
});
