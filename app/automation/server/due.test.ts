/*
 * Tests how due work behaves when several ask for it, when one item fails and when its day is no
 * longer open. The tests share one server and one company, set up as the module loads. The first
 * and the last write rows for that company; the middle one gets by with plain objects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { holdDue, postUnasked, readOpenDays } from './due.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();

test('a row that several ask for at once is due for one of them only', async () => {
  const { rows } = await query<{ id: number }>(
    `INSERT INTO loans (company_id, loan_name, original_amount, current_balance, annual_interest_rate, term_months,
       start_date, first_payment_date)
     VALUES ($1, 'Van', 100, 100, 0, 1, '2026-01-01', '2026-02-01') RETURNING id`,
    [books.companyId],
  );
  const id = rows[0]!.id;
  // Each call is a transaction of its own. Whoever locks the loan first changes its status; the
  // others wait, find it no longer active and get no row.
  const payOff = () =>
    journalTransaction(async (client) => {
      const due = await holdDue(client, 'loans', books.companyId, [id], `status = 'active'`);
      if (due.length > 0) await client.query("UPDATE loans SET status = 'paid_off' WHERE id = $1", [id]);
      return due.length;
    });
  // Sorted, since any of the three may win.
  assert.deepEqual((await Promise.all([payOff(), payOff(), payOff()])).sort(), [0, 0, 1]);
});

test('one that fails keeps nobody back, and has its reason', async () => {
  const posted: number[] = [];
  const failed = await postUnasked([{ id: 1 }, { id: 2 }, { id: 3 }], async ({ id }) => {
    if (id === 2) throw badRequest('No account for tea');
    posted.push(id);
  });
  assert.deepEqual(posted, [1, 3]);
  assert.deepEqual(failed, [{ item: { id: 2 }, reason: 'No account for tea' }]);
});

test('the first open day lies behind the lock date and all closed years that follow on it', async () => {
  await query("UPDATE companies SET lock_date = '2024-06-30' WHERE id = $1", [books.companyId]);
  await query(
    `INSERT INTO fiscal_year_closings (company_id, fiscal_year_end, covers_from)
     VALUES ($1, '2025-12-31', '2025-01-01'), ($1, '2024-12-31', '2024-01-01')`,
    [books.companyId],
  );
  const openDay = await readOpenDays({ query }, books.companyId);
  const note = 'Originally dated 2024-02-29; posted 2026-01-01, the first open day after it';
  // 2024-02-29 is locked and moves to 2024-07-01, which lies in the closed 2024 and moves to
  // 2025-01-01, which lies in the closed 2025 and moves to 2026-01-01. The closings were inserted
  // latest first, so this also needs the query's order.
  assert.deepEqual(openDay('2024-02-29'), { date: '2026-01-01', note });
  assert.deepEqual(openDay('2026-02-01'), { date: '2026-02-01', note: '' });
});
