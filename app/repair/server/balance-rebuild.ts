// Sums up the balances of all accounts once: older versions didn't always keep them in step with the journal.
import { setTimeout as delay } from 'node:timers/promises';
import { database, type Transaction } from '../../frame/server/database.ts';
import type { Job } from '../../frame/server/jobs.ts';
import {
  applyBalanceChanges,
  journalTransaction,
  recomputeAccountBalances,
} from '../../ledger/server/journal/balances.ts';

/** The setting that says that it is done. */
const BALANCE_REPAIR_KEY = 'account_balances_rebuilt';

/** Postings to these accounts wait while they are summed up. */
const accountsAtOnce = 100;
/**
 * Each batch has its own transaction, so no account is locked during the pause and waiting
 * postings get through.
 */
const pauseMs = 50;

export const balanceRebuild: Job = {
  name: 'Rebuild of account balances',
  schedule: '0 4 * * *',
  run: async () => {
    const { rowCount } = await database.query('SELECT FROM system_settings WHERE key = $1', [BALANCE_REPAIR_KEY]);
    // The setting is written after the last batch only. A run that breaks off starts again from
    // the first account the next time, which does no harm, as the sums come out the same.
    if (rowCount === 0) await rebuildBalances();
  },
};

async function rebuildBalances(): Promise<void> {
  console.log('⏳ Rebuilding cached account balances from the ledger (one-time, background)…');
  const counts = { scanned: 0, repaired: 0 };
  // Goes on after the highest id of the last batch. With 250 accounts the batches have 100, 100,
  // 50 and 0 rows, and the empty one has no last id, which ends the loop.
  for (let lastId: number | undefined = 0; lastId !== undefined; ) {
    // Within the closure TypeScript no longer knows that `lastId` is a number, hence the constant.
    const after: number = lastId;
    const batch = await journalTransaction((client) => rebuildBatch(client, after));
    counts.scanned += batch.scanned;
    counts.repaired += batch.repaired;
    lastId = batch.lastId;
    await delay(pauseMs);
  }
  await database.query(
    `INSERT INTO system_settings (key, value) VALUES ($1, $2)
     ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = now()`,
    [BALANCE_REPAIR_KEY, JSON.stringify({ at: new Date().toISOString(), ...counts })],
  );
  console.log(`✓ Cached account balances rebuilt (${counts.repaired} of ${counts.scanned} accounts corrected)`);
}

async function rebuildBatch(client: Transaction, afterId: number) {
  // The lock holds off other changes of these balances until the batch is committed, but not the
  // foreign key checks of new journal lines.
  const { rows: before } = await client.query<{ id: number; balance: string }>(
    'SELECT id, balance FROM accounts WHERE id > $1 ORDER BY id LIMIT $2 FOR NO KEY UPDATE',
    [afterId, accountsAtOnce],
  );
  const ids = before.map((account) => account.id);
  recomputeAccountBalances(client, ids);
  await applyBalanceChanges(client);
  // Must run after the new balances are written. The database compares them as exact numerics, and
  // an account whose balance was right isn't counted.
  const { rowCount: repaired } = await client.query(
    `SELECT FROM accounts JOIN unnest($1::integer[], $2::numeric[]) AS former (id, balance) USING (id)
     WHERE accounts.balance <> former.balance`,
    [ids, before.map((account) => account.balance)],
  );
  return { lastId: ids.at(-1), scanned: ids.length, repaired };
}
