/*
 * Checks that a database written as JSON can be loaded again without loss, and that damaged files
 * are refused. The first test goes through a real database: it writes all tables, empties them,
 * loads them and compares. The second one gives small texts to `readBooks` alone and cuts them at
 * each position, since a file can break off or be divided anywhere. The last one covers a row
 * whose damage the reader lets pass and which is refused when it is loaded.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks as openAccounts, readBalances } from '../../../../tools/testing/books.ts';
import { readCompanyData } from '../../../../tools/testing/company-data.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { plantNeighbour } from '../../../../tools/testing/neighbour.ts';
import { query, readSnapshot, transaction } from '../../../frame/server/database.ts';
import { readCatalog } from '../tables/catalog.ts';
import { readBooks } from './read-books.ts';
import { databaseAsJson, loadDatabase } from './whole-database.ts';

await useTestDatabase();

/**
 * `readBooks` wants an async iterable. Each string arrives as one piece, so a test decides where
 * the text is divided.
 */
const readAll = (pieces: readonly string[]) =>
  (async function* () {
    yield* pieces;
  })();

test('all rows come back under their ids, and new ones go on behind them', async () => {
  const { companyId } = await openAccounts();
  await plantNeighbour(700);
  await query('UPDATE invoices SET amount_paid = 0'); // lets the table work out its balances
  await query("INSERT INTO users (id, username, email, password_hash) VALUES (700, 'n', 'n@example.com', '')");
  const before = await readCompanyData();
  const pieces: string[] = [];
  // The pieces are collected completely before anything is deleted, as the next transaction
  // empties the tables they come from.
  await readSnapshot(async (client) => {
    for await (const piece of databaseAsJson(client, { made_by: 'test' })) pieces.push(piece);
  });
  const { records, unknown } = await transaction(async (client) => {
    // The tables are emptied in the order of the catalog, whatever refers to them. Deferrable
    // constraints are now checked at the commit, when the rows are back.
    await client.query('SET CONSTRAINTS ALL DEFERRED');
    const { tables } = await readCatalog(client);
    for (const { name, kind } of tables.values())
      if (kind !== 'installation') await client.query(`DELETE FROM ${name}`);
    return loadDatabase(client, readBooks(readAll(pieces)));
  });
  assert.deepEqual(await readCompanyData(), before);
  // The count has to match the rows of all tables together, and no table or user may be reported
  // as unknown.
  assert.deepEqual([records, unknown], [Object.values(before).flat().length, []]);
  assert.deepEqual(await readBalances(companyId), {});
  const { rows } = await query("INSERT INTO companies (name) VALUES ('Next') RETURNING id");
  // Loading rows with given ids doesn't move a sequence by itself. An id above 700 shows that it
  // was set behind the loaded rows.
  assert.ok(rows[0].id > 700);
});

test('whatever is no such file, or breaks off, is refused', async () => {
  const file = '{"metadata":{"a":1},"tables":{"accounts":[{"id":1},{"id":2}],"bills":[{"id":3}]}}';
  // Parses the rows again, so that spaces and line breaks between them make no difference.
  const read = async (...pieces: string[]) => {
    const parts = [];
    for await (const part of readBooks(readAll(pieces)))
      parts.push('rows' in part ? { table: part.table, rows: JSON.parse(part.rows) } : part);
    return parts;
  };
  const expected = [
    { metadata: { a: 1 } },
    { table: 'accounts', rows: [{ id: 1 }, { id: 2 }] },
    { table: 'bills', rows: [{ id: 3 }] },
  ];
  assert.deepEqual(await read(`\uFEFF${file}\n`), expected);
  // The same content with each row on its own line, the layout that `lineReader` is for.
  const asWritten =
    '{\n"metadata":{"a":1},\n"tables":{\n"accounts":[\n{"id":1},\n{"id":2}\n],\n"bills":[\n{"id":3}\n]\n}}';
  assert.deepEqual(await read(`${asWritten}\n`), expected);
  for (const text of [file, asWritten]) {
    // The beginning alone must be refused, and both pieces together must give all three rows.
    // Starting at 1 and ending before the length keeps either piece from being empty. Rows are
    // joined with `flatMap`, because a cut within a table yields it in two parts.
    for (let cut = 1; cut < text.length; cut++) {
      await assert.rejects(read(text.slice(0, cut)), /Invalid backup file format/, text.slice(0, cut));
      const rows = (await read(text.slice(0, cut), text.slice(cut))).flatMap((part) =>
        'rows' in part ? part.rows : [],
      );
      assert.deepEqual(rows, [{ id: 1 }, { id: 2 }, { id: 3 }]);
    }
  }
  // Some of these are valid JSON of the wrong shape. In `{"a":[1]}` the reader takes out objects
  // only, so the 1 is left in the list, and a list that isn't empty at the end is refused.
  for (const other of [
    '',
    '[]',
    '7',
    'PK\x03\x04',
    '{"tables":{}}',
    '{"metadata":{}}',
    '{"metadata":{},"tables":{"a":{"b":{}}}}',
    '{"metadata":{},"tables":{"a":[1]}}',
    '{"metadata":{},"tables":{"a":[[{}]]}}',
    `${file}{}`,
  ])
    await assert.rejects(read(other), /Invalid backup file format/, other);
});

test('a row that nobody can read refuses the file, too', async () => {
  // `lineReader` takes a line that starts with a brace as a row without parsing it, so `{"id":}`
  // gets as far as the database. Its error has to come out as the same refusal as for any other
  // damaged file.
  const damaged = '{\n"metadata":{"a":1},\n"tables":{\n"accounts":[\n{"id":1},\n{"id":}\n]\n}}\n';
  const load = transaction((client) => loadDatabase(client, readBooks(readAll([damaged]))));
  await assert.rejects(load, /Invalid backup file format/);
});
