// Deleting a receipt, from its view and from its row in the list.
import { confirmDialog } from '../../../frame/browser/modal.ts';
import type { SalesReceipt } from '../../common/sales-receipts.ts';
import { takeBack } from '../take-back.ts';

/** Deletes a receipt after asking. True when it is gone. */
export async function deleteSalesReceipt(receipt: SalesReceipt): Promise<boolean> {
  const { id, receipt_number: number, transaction_id: transactionId } = receipt;
  const agrees = await confirmDialog({
    title: 'Delete sales receipt',
    message: `Delete sales receipt ${number}?\n\nThis removes its journal entry and puts any stock it sold back on the shelf. It cannot be undone.`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  const notice = `Sales receipt ${number} deleted.`;
  const failure = 'Could not delete it: ';
  return takeBack({ verb: 'delete', path: `/api/sales-receipts/${id}`, transactionId, notice, failure });
}
