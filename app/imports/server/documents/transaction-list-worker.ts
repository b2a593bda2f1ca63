// Reads lists of what customers and vendors were billed and have paid, in a process of its own.
import { readFileRows } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type ReadTransactionList, readTransactionList } from '../../common/transaction-lists.ts';

export async function readTransactionListFile(file: { path: string; filename: string }): Promise<ReadTransactionList> {
  const rows = await readFileRows(file);
  const read = rows && readTransactionList(rows);
  if (!read || read.transactions.length === 0)
    throw badRequest('This file is no list of transactions by customer or vendor.');
  return read;
}
