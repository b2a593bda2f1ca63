// What the last import of transactions could not read or post: on screen, as a file and on paper.

import { saveFile } from '../../../frame/browser/downloads.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { FailedTransaction } from '../../common/migration-answers.ts';
import { writeSkippedTransactions } from '../../common/skipped-transactions.ts';

/** A file of the wrong kind may fail in every row. */
const shownAtMost = 200;

/**
 * Holds the full list, not the shortened one on screen, so that the CSV file can have every entry.
 * It is replaced as a whole and not added to.
 */
let lastImportSkippedTransactions: readonly FailedTransaction[] = [];
// A null or undefined written from outside becomes an empty list, because the download reads its
// length without a check.
publishValue(
  'lastImportSkippedTransactions',
  () => lastImportSkippedTransactions,
  (transactions) => {
    lastImportSkippedTransactions = transactions ?? [];
  },
);
// The entries belong to one company's books. After a change the download finds an empty list and
// says so.
onCompanyChanged(() => {
  lastImportSkippedTransactions = [];
});

/**
 * Keeps everything but draws at most 200 entries, so a file that fails throughout does not flood
 * the dialog. With 350 entries the note names the first 200 of 350; with exactly 200 there is no
 * note.
 */
export function keepSkippedTransactions(transactions: readonly FailedTransaction[]): void {
  lastImportSkippedTransactions = transactions;
  draw(document.getElementById('skippedTransactionsContent')!, [
    transactions.slice(0, shownAtMost).map(transactionTemplate),
    transactions.length > shownAtMost
      ? html`<p>These are the first ${shownAtMost} of ${transactions.length.toLocaleString('en-US')}. The CSV file has all of them.</p>`
      : null,
  ]);
}

export function downloadSkippedTransactionsCSV(): void {
  const skipped = lastImportSkippedTransactions;
  if (skipped.length === 0) {
    showNotice('No skipped transactions to download', 'info');
    return;
  }
  const name = `skipped_transactions_${todayLocal()}.csv`;
  saveFile(new File([writeSkippedTransactions(skipped)], name, { type: 'text/csv;charset=utf-8' }));
  showNotice(`Downloaded ${skipped.length} skipped transactions to CSV`, 'success');
}

export async function printSkippedTransactions(): Promise<void> {
  // Opened before any other work, while the click still counts as the user's action; browsers tend
  // to block windows opened later. Without a window there is nothing to print into.
  const paper = openPaper('Pop-up blocked! Please allow pop-ups for this site to print reports.');
  if (!paper) return;
  // Takes the entries as they are drawn in the dialog, so the paper is cut at the same 200 and
  // carries the same note. The new page does not have the styles of the app, which is why it
  // brings its own.
  const report = document.getElementById('skippedTransactionsContent')!.innerHTML;
  const page = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Skipped Transactions Report</title><style>
    body { font: 13px/1.4 Arial, sans-serif; margin: 24px; }
    .skipped-transaction { break-inside: avoid; margin-bottom: 16px; }
    .skipped-transaction p { margin: 0; }
    .skipped-transaction table { border-collapse: collapse; font: 11px/1.4 monospace; }
    .skipped-transaction :is(td, th) { padding: 1px 8px 1px 0; text-align: left; }
    </style></head><body><h1>Skipped Transactions Report</h1><p>Generated: ${new Date().toLocaleString()}</p>${report}</body></html>`;
  await printPage(paper, page);
}

function transactionTemplate(transaction: FailedTransaction): Content {
  // Raw rows of the file win over entries when there are any. Both default to empty lists, so an
  // entry with neither still shows its date and reason.
  const { date, type, reference, name, reason, entries = [], rawRecords = [] } = transaction;
  // Missing parts drop out together with their separator: type Check, reference 1042 and no name
  // give "Check · #1042".
  const said = [type, reference && `#${reference}`, name].filter(Boolean).join(' · ');
  return html`<article class="skipped-transaction"><p><strong>${formatDateDisplay(date) || 'No date'}</strong> ${said}</p>
    <p class="text-danger">${reason}</p>
    ${
      rawRecords.length > 0
        ? html`<table class="raw-rows"><tbody>${rawRecords.map(
            ({ date, type, num, name, account, splitAccount, amount, memo }) =>
              html`<tr>${[date, type, num, name, account, splitAccount, amount, memo].map((cell) => html`<td>${cell}</td>`)}</tr>`,
          )}</tbody></table>`
        : entries.map(
            ({ account, debit, credit }) =>
              html`<p>${account} ${debit ? `${formatCurrency(debit)} debit` : credit ? `${formatCurrency(credit)} credit` : nothing}</p>`,
          )
    }</article>`;
}
