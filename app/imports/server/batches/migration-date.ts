// The day that parts a migration: up to it the opening balances hold all that was, and the history begins after it.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { insertBatch } from './runs.ts';

export const openingBalanceType = 'Opening Balance';

export async function readMigrationDate(client: Runner, companyId: number): Promise<string | null> {
  const { rows } = await client.query<{ migration_date: string }>(
    `SELECT migration_date FROM qb_import_batches
     WHERE company_id = $1 AND import_phase = 2 AND migration_date IS NOT NULL
     ORDER BY import_date DESC, id DESC LIMIT 1`,
    [companyId],
  );
  return rows[0]?.migration_date ?? null;
}

/**
 * The last day that the history leaves out. What was brought in as balances counts, whatever date somebody has set since:
 * otherwise some weeks would be in the books twice.
 */
export async function readHistoryStart(client: Runner, companyId: number): Promise<string | null> {
  const { rows } = await client.query<{ day: string | null }>(
    `SELECT max(transaction_date) AS day FROM transactions entry JOIN qb_import_batches batch ON batch.id = import_batch_id
     WHERE entry.company_id = $1 AND import_phase = 2 AND transaction_type = $2`,
    [companyId, openingBalanceType],
  );
  return rows[0]!.day ?? readMigrationDate(client, companyId);
}

export async function setMigrationDate(author: Author, date: unknown): Promise<{ date: string; isNew: boolean }> {
  if (date === undefined || date === null || date === '') throw badRequest('Migration date is required');
  if (!isCalendarDate(date)) throw badRequest('The migration date is no date');
  return transaction(async (client) => {
    const { rowCount } = await client.query(
      `UPDATE qb_import_batches SET migration_date = $2
       WHERE id = (
         SELECT id FROM qb_import_batches
         WHERE company_id = $1 AND import_phase = 2 AND migration_date IS NOT NULL
         ORDER BY import_date DESC, id DESC LIMIT 1
       )`,
      [author.companyId, date],
    );
    if (rowCount > 0) return { date, isNew: false };
    const [year, month, day] = todayLocal().split('-').map(Number);
    const name = `Migration Date Set - ${month}/${day}/${year}`;
    await insertBatch(client, author, { name, platform: 'Manual', phase: 2, migrationDate: date }, 'completed');
    return { date, isNew: true };
  });
}

export const migrationDateOf = (companyId: number): Promise<string | null> => readMigrationDate(database, companyId);
