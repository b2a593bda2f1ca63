import { savedAnswer } from '../../../documents/server/document-saves.ts';
import { createDocument } from '../../../documents/server/document-writer.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { WrittenBy } from '../../../ledger/server/dimensions/tags.ts';
import type { SavedBill } from '../../common/bills.ts';
import { billKind } from './bill-kind.ts';

/** Saves a new bill in the transaction of an order, a template or whatever else brings one. */
export async function insertBill(
  client: Transaction,
  author: Author,
  body: unknown,
  by?: WrittenBy,
): Promise<SavedBill> {
  return savedAnswer(billKind, await createDocument(client, billKind, author, body, by));
}
