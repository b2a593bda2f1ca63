/*
 * Checks `requireOwn` against a real database: which ids it lets pass, how it words a refusal, and
 * that it keeps the rows locked. The records of two companies are inserted once and shared by both
 * tests, which only read or lock them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { query, transaction } from './database.ts';
import { requireOwn } from './rows.ts';

await useTestDatabase();
const { rows: companies } = await query<{ id: number }>(
  "INSERT INTO companies (name) VALUES ('Ours'), ('Theirs') RETURNING id",
);
const [ours, theirs] = companies.map(({ id }) => id) as [number, number];
/**
 * Ann and Ben belong to the first company, Cleo to the second.
 */
const { rows } = await query<{ id: number }>(
  "INSERT INTO customers (company_id, customer_name) VALUES ($1, 'Ann'), ($1, 'Ben'), ($2, 'Cleo') RETURNING id",
  [ours, theirs],
);
const [ann, ben, cleo] = rows.map(({ id }) => id);

test('only the own records of a company count, in one sentence for whatever is not there', async () => {
  const ask = (named: Parameters<typeof requireOwn>[2]) =>
    transaction((client) => requireOwn(client, ours, named)).then(
      () => 'passed',
      ({ status, message }) => `${status} ${message}`,
    );
  // Ann named twice counts once: two distinct ids match two rows. Nulls are dropped, so accounts
  // aren't even queried. The id 0 finds nothing.
  const cases: [Parameters<typeof ask>[0], string][] = [
    [{ customers: [ann, ben, ann], accounts: [null, undefined] }, 'passed'],
    [{ customers: [ann, cleo] }, '404 Customer not found'],
    [{ customers: [ann], tax_codes: [0] }, '404 Tax code not found'],
    [{ classes: [1] }, '404 Class not found'],
    [{ tracking_locations: [1] }, '404 Location not found'],
    [{ product_categories: [1] }, '404 Category not found'],
  ];
  for (const [named, outcome] of cases) assert.equal(await ask(named), outcome, JSON.stringify(named));
});

test('a record that was asked for stays until the transaction ends', async () => {
  await transaction(async (client) => {
    await requireOwn(client, ours, { customers: [ben] });
    // NOWAIT fails at once; a waiting query would hang, since the transaction can't end before
    // this line does.
    await assert.rejects(
      query('SELECT FROM customers WHERE id = $1 FOR UPDATE NOWAIT', [ben]),
      /could not obtain lock/,
    );
  });
});
