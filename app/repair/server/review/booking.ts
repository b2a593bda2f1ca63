// Repairs that another area's core carries out: it is let do its work and taken back, which shows what it would post.

import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { readLines } from './plans.ts';

export interface BookedEntry {
  date: string;
  lines: EntryLine[];
}

/** The entry that the work posts. Nothing stays of it. */
export async function rehearseEntry(
  client: Transaction,
  work: () => Promise<number | null>,
): Promise<BookedEntry | null> {
  const done = new Error('The rehearsal is over');
  let booked: BookedEntry | null = null;
  await client
    .savepoint(async () => {
      const entryId = await work();
      if (entryId !== null) booked = await readEntry(client, entryId);
      throw done;
    })
    .catch((error: unknown) => {
      if (error !== done) throw error;
    });
  return booked;
}

async function readEntry(client: Transaction, entryId: number): Promise<BookedEntry> {
  const { rows } = await client.query<{ date: string }>(
    'SELECT transaction_date AS date FROM transactions WHERE id = $1',
    [entryId],
  );
  if (!rows[0]) throw badRequest('Nothing was posted');
  return { date: rows[0].date, lines: await readLines(client, [entryId]) };
}
