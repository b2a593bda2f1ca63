// Deleting a receipt, from its view and from its row in the list.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { SalesReceipt } from '../../common/sales-receipts.ts';

/** Deletes a receipt after asking. True when it is gone. */
export async function deleteSalesReceipt(receipt: SalesReceipt): Promise<boolean> {
  const { id, receipt_number: number, transaction_id: transactionId } = receipt;
  const question = `Delete sales receipt ${number}?\n\nThis removes its journal entry and puts any stock it sold back on the shelf. It cannot be undone.`;
  return deleteRecord(`/api/sales-receipts/${id}`, 'sales receipt', question, {
    done: `Sales receipt ${number} deleted.`,
    refused: 'Could not delete it: ',
    send: toBooks('delete', transactionId),
  });
}
