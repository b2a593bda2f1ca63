// Entering, correcting and deleting bills.
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { changeOnce, createOnce, savedAnswer } from '../../../documents/server/document-saves.ts';
import { createDocument, type DocumentCaller, deleteDocument } from '../../../documents/server/document-writer.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { SavedBill } from '../../common/bills.ts';
import { reopenOrders } from '../orders/order-kind.ts';
import { listApplied } from '../payments/paid-amounts.ts';
import { appliedRefusal, billKind } from './bill-kind.ts';

/** Saves a new bill, once for each form that is sent. */
export function createBill(caller: DocumentCaller, body: unknown): Promise<SavedBill> {
  return createOnce(billKind, caller, body);
}

/** The same in the transaction of an order, a template or whatever else brings a bill. */
export async function insertBill(client: Transaction, caller: DocumentCaller, body: unknown): Promise<SavedBill> {
  return savedAnswer(billKind, await createDocument(client, billKind, caller, body));
}

export function changeBill(caller: DocumentCaller, id: number, body: unknown): Promise<SavedBill> {
  return changeOnce(billKind, caller, id, body);
}

/** Money that was paid must not lose what it was paid for. */
export function removeBill(caller: DocumentCaller, id: number): Promise<ReopenedYear[]> {
  return journalTransaction(async (client) => {
    const bill = await holdRecord<DocumentRow>(client, 'bills', caller.companyId, id);
    if (Number(bill.amount_paid) !== 0 || (await listApplied(client, id)).length > 0)
      throw await appliedRefusal(client, bill, 'cannot be deleted');
    await reopenOrders(client, caller.companyId, id);
    return deleteDocument(client, billKind, caller, bill);
  });
}
