/*
 * Exercises `query` and `transaction` against a test database with one table, `notes`, which the
 * tests share. Rows stay from one test to the next, so their order matters: the first needs an
 * empty table, and the later ones compare with what is already there or look at the last row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { type EndStep, query, type Transaction, transaction } from './database.ts';

await useTestDatabase();
await query('CREATE TABLE notes (id SERIAL PRIMARY KEY, text TEXT)');

const texts = async () =>
  (await query<{ text: string }>('SELECT text FROM notes ORDER BY id')).rows.map((row) => row.text);
const write = (client: Transaction, text: string) => client.query('INSERT INTO notes (text) VALUES ($1)', [text]);

/** Counts what a transaction does and writes the sum once, at its end. */
const counting: EndStep<{ count: number }> = {
  order: 1,
  create: () => ({ count: 0 }),
  // A savepoint needs a state of its own: adding 10 to a shared object would outlive the rollback
  // and give 111 in the end.
  copy: (state) => ({ ...state }),
  apply: async (client, state) => {
    await client.query('INSERT INTO notes (text) VALUES ($1)', [`counted ${state.count}`]);
  },
};

test('dates and amounts arrive as the text that was stored', async () => {
  // `count(*)` is a bigint in PostgreSQL, and here it must arrive as the number 0, while the
  // decimal keeps its last zero as text.
  const { rows } = await query("SELECT '2026-03-29'::date AS day, 0.10::decimal(15,2) AS amount, count(*) FROM notes");
  assert.deepEqual(rows, [{ day: '2026-03-29', amount: '0.10', count: 0 }]);
});

test('a failed part takes its notes for the end and its notices along, and the rest is written once', async () => {
  const announced: string[] = [];
  await transaction(async (client) => {
    await write(client, 'kept');
    client.atEnd(counting).count += 1;
    client.afterCommit(() => announced.push('kept'));
    const failing = client.savepoint(async () => {
      await write(client, 'undone');
      client.atEnd(counting).count += 10;
      client.afterCommit(() => announced.push('undone'));
      await client.query('SELECT 1 / 0');
    });
    await assert.rejects(failing, /division by zero/);
    // The count goes on from 1, as the failed part's 10 is gone: 1 + 100 = 101.
    client.atEnd(counting).count += 100;
    // Even the notice of the part that succeeded has to wait, since the transaction is still open
    // here.
    assert.deepEqual(announced, []);
  });
  assert.deepEqual(await texts(), ['kept', 'counted 101']);
  assert.deepEqual(announced, ['kept']);
});

test('a failure anywhere leaves nothing, and its connection serves the next', async () => {
  const before = await texts();
  const failing = transaction(async (client) => {
    await write(client, 'never');
    client.afterCommit(() => assert.fail('announced a transaction that was rolled back'));
    throw new Error('changed my mind');
  });
  await assert.rejects(failing, /changed my mind/);
  assert.deepEqual(await texts(), before);
  const broken = transaction(async (client) => {
    // This throws after the commit, when the row can't be taken back, so the transaction must
    // still resolve.
    client.afterCommit(() => {
      throw new Error('the mail server is down');
    });
    await write(client, 'confirmed');
  });
  await assert.doesNotReject(broken);
  assert.equal((await texts()).at(-1), 'confirmed');
});

test('a slow statement is logged without its values', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {});
  // The statement sleeps 10 ms, twice this threshold, and so counts as slow.
  process.env.SLOW_QUERY_THRESHOLD_MS = '5';
  t.after(() => delete process.env.SLOW_QUERY_THRESHOLD_MS);
  await query('SELECT pg_sleep(0.01), $1 AS payee', ['Harbour Hotel']);
  const [, details] = warnings.mock.calls[0]!.arguments;
  // The strict comparison allows no further field, so the payee can't turn up beside the
  // statement's text with its `$1`.
  assert.deepEqual(details, { query: 'SELECT pg_sleep(0.01), $1 AS payee' });
});
