// What is done with all selected transactions at once.

import { confirmDialog, messageDialog, promptUser } from '../../../frame/browser/dialogs.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import type { RecordList } from '../../../frame/browser/record-list.ts';
import { newRequestKey, RequestError } from '../../../frame/browser/request.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { booksChanged, changeJournal } from '../journal/closed-year.ts';
import { checkReconciledLock } from '../reconciliation/reconciled-guard.ts';
import { exportSelectedTransactions } from './transaction-export.ts';
import type { ListedTransaction } from './transaction-table.ts';

type TransactionList = RecordList<ListedTransaction>;

/** In the order in which they are offered, under the names that the server knows. */
const operations = ['Delete Selected', 'Mark as Reviewed', 'Export Selected', 'Duplicate Selected'];

/** What was asked for last and has no answer yet. It may have been done, and must not be done twice. */
let unanswered: { asked: string; requestKey: string } | undefined;

/** Asks in words what to do with the selection, for callers that can't press the buttons below the list. */
export async function bulkOperations(list: TransactionList): Promise<void> {
  const { length: count } = list.ticked();
  if (count === 0) return askForSelection();
  const offered = operations.map((name, index) => `${index + 1}. ${name}`).join('\n');
  const answer = await promptUser(`Selected ${count} transactions.\n\nChoose operation:\n${offered}`, '', {
    title: 'Bulk Operation',
  });
  // The offer counts from 1: "2" gives index 1, Mark as Reviewed. A closed prompt or a word gives
  // NaN, and "0" or "9" an index outside the list; each finds undefined and nothing runs.
  const operation = operations[Number.parseInt(answer ?? '', 10) - 1];
  if (operation) await executeBulkOperation(list, operation);
}

export async function executeBulkOperation(list: TransactionList, operation: string): Promise<void> {
  const transactionIds = list.ticked().map(({ id }) => id);
  if (transactionIds.length === 0) return askForSelection();
  // Leaves before the question and the request key, which only the operations sent to the bulk
  // address need.
  if (operation === 'Export Selected') return exportSelectedTransactions(transactionIds);
  if (!(await isAgreed(list, operation))) return;
  const asked = JSON.stringify([operation, transactionIds]);
  // The same operation on the same ids, repeated while the last attempt is unanswered, goes out
  // under the same key, so that it can be told from a new request. Other ids, or the same ones in
  // another order, make another string and get a new key.
  if (unanswered?.asked !== asked) unanswered = { asked, requestKey: newRequestKey() };
  try {
    const verb = operation === 'Delete Selected' ? 'delete' : 'create';
    const answer = await changeJournal<{ reopenedYears: ReopenedYear[] }>(verb, 'POST', '/api/transactions/bulk', {
      operation,
      transactionIds,
      request_key: unanswered.requestKey,
    });
    // Cleared before the answer is looked at, so an attempt that ends without one doesn't lend its
    // key to the next. The ticks then stay as they were.
    unanswered = undefined;
    if (!answer) return;
    list.tick([]);
    showNotice(`Bulk operation "${operation}" completed successfully!`, 'success');
    booksChanged(answer);
  } catch (error) {
    // A RequestError counts as an answer and ends the attempt. After any other error the outcome
    // is unknown, so the key is kept for a repeat.
    if (error instanceof RequestError) unanswered = undefined;
    showFailure(error, 'Error: ', 'Bulk operation failed. Please try again.');
  }
}

function askForSelection(): Promise<void> {
  return messageDialog('Bulk Operation', 'Please select transactions first');
}

async function isAgreed(list: TransactionList, operation: string): Promise<boolean> {
  if (operation !== 'Delete Selected') return true;
  // No await lies between the reading of the ids in executeBulkOperation and this one, so the
  // number in the question is the number of ids sent, even if ticks change while the dialog is
  // open.
  const entries = list.ticked();
  const locks = await Promise.all(entries.map(({ id }) => checkReconciledLock(id)));
  // With 5 ticked and 2 locked the message gains a second paragraph; with 0 locked that part is
  // false and is filtered out.
  const reconciled = locks.filter(({ locked }) => locked).length;
  return confirmDialog({
    title: 'Delete transactions',
    message: [
      `Are you sure you want to delete the ${entries.length} selected transactions? This action cannot be undone.`,
      reconciled > 0 &&
        `Already reconciled: ${reconciled} of them. Every statement that you reconcile after theirs will be off by the difference.`,
    ]
      .filter(Boolean)
      .join('\n\n'),
    confirmText: `Delete ${entries.length}`,
    danger: true,
  });
}
