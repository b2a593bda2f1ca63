/*
 * Checks against a real database the two things that mend older data: the job that sums up account
 * balances, and the migration that gives entries their dimension values. Each test opens books of
 * its own, puts them into the state that older data would have, and runs the repair. Both also
 * check what must stay untouched: balances after the job is done, and values that somebody chose.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { query } from '../../frame/server/database.ts';
import { runMigrations } from '../../frame/server/schema.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import { balanceRebuild } from './balance-rebuild.ts';
import { schema } from './schema.ts';

useTestDatabase();

test('balances are summed up once, while people go on posting', async () => {
  const { companyId, accounts } = await openBooks();
  const post = () =>
    createTransaction(companyId, null, { transaction_date: '2026-03-05' }, [
      { account_id: accounts.Rent, debit: 10 },
      { account_id: accounts.Checking, credit: 10 },
    ]);
  await post();
  // Rent and Equity are now wrong by 7, while Checking stays right: hence two repaired accounts
  // below.
  await query('UPDATE accounts SET balance = balance + 7 WHERE id = ANY ($1)', [[accounts.Rent, accounts.Equity]]);
  // One posting before and 20 during the run make 21 of 10 each, so 210. A posting lost or counted
  // twice would show in the sum.
  await Promise.all([balanceRebuild.run(), ...Array.from({ length: 20 }, post)]);
  assert.deepEqual(await readBalances(companyId), { Checking: -210, Rent: 210 });
  const { rows } = await query<{ value: string }>(
    "SELECT value FROM system_settings WHERE key = 'account_balances_rebuilt'",
  );
  const { scanned, repaired } = JSON.parse(rows[0]!.value);
  assert.deepEqual([scanned, repaired], [Object.keys(accounts).length, 2]);
  // The setting exists by now, so the second run must leave this wrong balance alone.
  await query('UPDATE accounts SET balance = 7 WHERE id = $1', [accounts.Equity]);
  await balanceRebuild.run();
  assert.equal((await query('SELECT FROM accounts WHERE balance = 7')).rowCount, 1);
});

test('older entries get the dimension values that their class and location stand for, and keep those they have', async () => {
  const { companyId, accounts } = await openBooks();
  // One dimension crossed with two classes gives two values, each tied to its class by
  // `legacy_id`. Both the dimension and the classes must be there first, or nothing is inserted.
  const insertValue = `INSERT INTO tracking_dimension_values (company_id, dimension_id, name, legacy_kind, legacy_id)
    SELECT $1, dimension.id, name, 'class', class.id FROM tracking_dimensions dimension, classes class
    WHERE dimension.company_id = $1 AND dimension_key = 'class' AND class.company_id = $1 RETURNING id, legacy_id`;
  await query(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural, is_built_in)
     VALUES ($1, 'class', 'Class', 'Classes', TRUE)`,
    [companyId],
  );
  await query("INSERT INTO classes (company_id, name) VALUES ($1, 'Bar'), ($1, 'Rooms')", [companyId]);
  const { rows: values } = await query<{ id: number; legacy_id: number }>(insertValue, [companyId]);
  // Either row may come first: the test goes by ids, not by names.
  const [bar, rooms] = values as [(typeof values)[0], (typeof values)[0]];
  const post = async () => {
    const header = { transaction_date: '2026-03-05', class_id: bar.legacy_id };
    const lines = [
      { account_id: accounts.Rent, debit: 10 },
      { account_id: accounts.Checking, credit: 10 },
    ];
    return (await createTransaction(companyId, null, header, lines)).id;
  };
  // Both entries carry the class of `bar`. They are posted one after the other, so that the order
  // by `entity_id` is known.
  const [older, chosen] = [await post(), await post()];
  // This value contradicts the entry's class on purpose: only so does it show whether the
  // migration keeps what is there.
  await query(
    `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT company_id, dimension_id, id, 'transaction', $2 FROM tracking_dimension_values WHERE id = $1`,
    [rooms.id, chosen],
  );
  // Forgetting that the section ran makes the migrations run it again, now that there are entries
  // to fill in.
  await query('DELETE FROM schema_sections WHERE name = $1', [schema[0]!.name]);
  await runMigrations(schema);
  const { rows } = await query(
    "SELECT entity_id, value_id FROM tracking_assignments WHERE company_id = $1 AND entity_type = 'transaction' ORDER BY entity_id",
    [companyId],
  );
  assert.deepEqual(rows, [
    { entity_id: older, value_id: bar.id },
    { entity_id: chosen, value_id: rooms.id },
  ]);
});
