// What a stored list of transactions by customer or vendor holds. The wizard's page reads its own.
import { join } from 'node:path';
import { badRequest } from '../../../frame/server/refusal.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import type { ReadTransactionList } from '../../common/transaction-lists.ts';
import type { FileToRead } from '../lists/parse-list.ts';
import type { readTransactionListFile } from './transaction-list-worker.ts';

/**
 * Hands a stored file to a worker, which parses it under a time limit, so a huge or damaged file
 * can't block the server's own thread.
 */
const reader = join(import.meta.dirname, 'transaction-list-worker.ts');
const limits = { timeoutMs: 120_000, tooMuch: 'This file is too large or damaged. Export a shorter period.' };

export async function parseTransactionList({ files }: FileToRead): Promise<ReadTransactionList & { success: true }> {
  // Only the first file is read; further ones are ignored, and none at all is refused before a
  // worker is started.
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const asked = { path: file.path, filename: file.filename };
  const read = await runInWorker<typeof readTransactionListFile>(reader, 'readTransactionListFile', asked, limits);
  return { success: true, ...read };
}
