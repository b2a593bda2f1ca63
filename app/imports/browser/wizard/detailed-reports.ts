// Two reports that the third phase takes besides the transactions: from them, invoices and bills get their own dates and payments.
import Papa from 'papaparse';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { decodeText } from '../../../frame/common/text-file.ts';
import { countOf } from '../../../frame/common/words.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ImportedDetails } from '../../common/migration-answers.ts';
import { type ListedTransaction, readTransactionList } from '../../common/transaction-lists.ts';
import { ImportProgress } from '../import-progress.ts';
import { emptyStatus, fileField } from './file-field.ts';
import { noReports, qbImportState } from './import-state.ts';

/**
 * The kinds are the stems of the element ids (customerTransactionsInput) and of the state's fields
 * (customerTransactions, customerFile), so a new kind needs both.
 */
const kinds = ['customer', 'vendor'] as const;
type Kind = (typeof kinds)[number];

/** So many rows travel at once. */
const chunkSize = 2000;

/**
 * Rows that could not be read are named in the status up to this number; the rest are only
 * counted.
 */
const namedAtMost = 5;

export const detailedReportsTemplate = () => html`<section class="stack">
  <label class="checkbox"><input type="checkbox" id="importFullBillsInvoices" @change=${toggleDetailedBillInvoiceUpload}>
    I also have the lists of transactions by customer and by vendor</label>
  <div class="stack hidden" id="detailedBillInvoiceSection">
    <p class="text-muted">They also know who owed what before the migration date: begin them with your oldest open invoice or bill. One of the two is enough. They follow the transactions by themselves.</p>
    <div class="import-files">${kinds.map((kind) =>
      fileField({
        id: `${kind}TransactionsInput`,
        title: `Transaction List by ${kind === 'customer' ? 'Customer' : 'Vendor'}`,
        statusId: `${kind}TransactionsStatus`,
        accept: '.csv,.txt',
        onChoose: (event) => readReport(event, kind),
      }),
    )}</div>
    <div class="toolbar"><button type="button" class="btn writes" id="importDetailedRecordsBtn" disabled @click=${importDetailedRecords}>
      Import bills and invoices</button><span id="detailedImportStatus" role="status"></span></div>
  </div></section>`;

export function toggleDetailedBillInvoiceUpload(): void {
  const isWanted = field('importFullBillsInvoices').checked;
  document.getElementById('detailedBillInvoiceSection')!.classList.toggle('hidden', !isWanted);
  // Taking the tick away also forgets the reports that were read, so hidden files cannot be
  // imported later on.
  if (!isWanted) dropReports();
}

export function dropReports(): void {
  // A fresh object replaces the old one before the button is updated, since
  // updateDetailedImportButton decides by this state and not by the file inputs.
  qbImportState.detailedImportData = noReports();
  for (const kind of kinds) {
    field(`${kind}TransactionsInput`).value = '';
    emptyStatus(`${kind}TransactionsStatus`);
  }
  document.getElementById('detailedImportStatus')!.replaceChildren();
  updateDetailedImportButton();
}

/**
 * One report is enough to start. Call it after each change to detailedImportData, or the button
 * shows an outdated state.
 */
export function updateDetailedImportButton(): void {
  const { customerTransactions, vendorTransactions } = qbImportState.detailedImportData;
  const hasReport = Boolean(customerTransactions || vendorTransactions);
  field('importDetailedRecordsBtn').disabled = !hasReport;
  // Only ever enabled here. Without a report the button is left as it is and not disabled, because
  // this function looks at the two reports alone.
  if (hasReport) field('clearPhase3DataBtn').disabled = false;
}

export const readCSVWithEncodingFallback = async (file: File): Promise<string> => decodeText(await file.arrayBuffer());

/**
 * Reads one report, tells in its status line what was found, and stores the rows for
 * importDetailedRecords. Nothing is sent yet.
 */
async function readReport({ target }: Event, kind: Kind): Promise<void> {
  const [file] = (target as HTMLInputElement).files ?? [];
  if (!file) return;
  const status = document.getElementById(`${kind}TransactionsStatus`)!;
  const text = await askFor(status).answer(readCSVWithEncodingFallback(file));
  // An undefined text means that there is no answer to use: the status and the stored rows stay
  // untouched.
  if (text === undefined) return;
  // Parsed without a header option, so each row arrives as an array of cells and
  // readTransactionList has to find the columns itself.
  const read = readTransactionList(Papa.parse<string[]>(text, { skipEmptyLines: true }).data);
  const rows = read?.transactions;
  status.textContent = rows ? countOf(rows.length, 'row') : 'This is no transaction list';
  if (read?.unread.length) {
    // With 8 unread rows, 5 are named and "; and 3 more" follows. With 5 or fewer, the difference
    // is not above 0 and the addition is left out.
    const more = read.unread.length - namedAtMost;
    const named = read.unread.slice(0, namedAtMost).join('; ');
    status.textContent += `. Left out: ${named}${more > 0 ? `; and ${more.toLocaleString('en-US')} more` : ''}`;
  }
  // A list without any rows is stored as null, like a file that is no list, so it does not enable
  // the import. It also replaces a usable report of the same kind that was read before.
  const isUsable = Boolean(rows?.length);
  Object.assign(qbImportState.detailedImportData, {
    [`${kind}Transactions`]: isUsable ? rows : null,
    [`${kind}File`]: isUsable ? file : null,
    importCompleted: false,
  });
  updateDetailedImportButton();
}

/** What was created by the parts before a failure stays listed in the history, which can take it back. */
export async function importDetailedRecords(): Promise<void> {
  // The object is held for the whole import. If dropReports puts a new one into the state
  // meanwhile, importCompleted is set on the old one and not on the fresh one.
  const { detailedImportData } = qbImportState;
  const { customerTransactions, vendorTransactions } = detailedImportData;
  const chunks = chunksOf(customerTransactions ?? [], vendorTransactions ?? []);
  ImportProgress.start({
    title: 'Importing bills and invoices…',
    indeterminate: true,
    label: `Reading ${countOf((customerTransactions?.length ?? 0) + (vendorTransactions?.length ?? 0), 'row')}…`,
  });
  const sums = { invoicesCreated: 0, invoicePaymentsCreated: 0, billsCreated: 0, billPaymentsCreated: 0 };
  const unmatched = new Set<string>();
  let skipped = 0;
  try {
    // Undefined for the first part, so JSON leaves it out. The server's answer brings the id,
    // which then goes with the later parts and ties them together as one import.
    let batchId: number | undefined;
    // The parts go one after the other, since each needs the batchId from the answer before it. Of
    // three parts, only the one with index 2 is sent as the last.
    for (const [index, chunk] of chunks.entries()) {
      const body = { ...chunk, chunkInfo: { batchId, isLast: index === chunks.length - 1 } };
      const answer = await request<ImportedDetails>('POST', '/api/qb-import/import-detailed-bills-invoices', body);
      batchId = answer.batchId;
      // The names in sums are also the names of the answer's fields, so a further count needs only
      // an entry there.
      for (const name of Object.keys(sums) as (keyof typeof sums)[]) sums[name] += answer[name];
      skipped +=
        answer.invoicesSkipped + answer.invoicePaymentsSkipped + answer.billsSkipped + answer.billPaymentsSkipped;
      // The same item can be missing in several parts; the Set names it once.
      for (const item of answer.unmatchedItemNames) unmatched.add(item);
    }
    // Reached only after the last part was accepted. When a part fails, the mark stays false.
    detailedImportData.importCompleted = true;
    const created = `${countOf(sums.invoicesCreated, 'invoice')} and ${countOf(sums.billsCreated, 'bill')}`;
    ImportProgress.finish(`${created} created`);
    showNotice(`${created} imported`, 'success');
    draw(
      document.getElementById('detailedImportStatus')!,
      html`${created}, ${countOf(sums.invoicePaymentsCreated + sums.billPaymentsCreated, 'payment')}.
        ${skipped > 0 ? html`Left out, since they are here already or belong to nobody here: ${skipped.toLocaleString('en-US')}.` : nothing}
        ${unmatched.size > 0 ? html`Without a product here: ${[...unmatched].slice(0, 10).join(', ')}.` : nothing}`,
    );
    journalChanged();
  } catch (error) {
    ImportProgress.fail('Import failed');
    document.getElementById('detailedImportStatus')!.textContent = 'Import failed';
    showFailure(error, 'Failed to import bills and invoices: ');
  }
}

/** Documents of several lines stay together: their rows follow each other and share the number. */
function chunksOf(
  customerTransactions: readonly ListedTransaction[],
  vendorTransactions: readonly ListedTransaction[],
) {
  // Fills parts of up to chunkSize rows, but lets one grow beyond that while a document continues.
  // If rows 2000 and 2001 belong to the same invoice, the first part gets 2001 rows or more. An
  // empty list gives no parts.
  const split = (rows: readonly ListedTransaction[]) => {
    const parts: ListedTransaction[][] = [];
    for (const row of rows) {
      const part = parts.at(-1);
      const last = part?.at(-1);
      // Number, type and name must all agree, as a number alone may occur on different documents.
      // Only the row just before is compared, so the rows must keep the order of the report.
      const continues = last && last.num === row.num && last.type === row.type && last.name === row.name;
      if (part && (part.length < chunkSize || continues)) part.push(row);
      else parts.push([row]);
    }
    return parts;
  };
  // Customer parts go before vendor parts, and no part mixes the two: the other list is sent
  // empty. With 2500 customer rows and 100 vendor rows, and no document across row 2000, three
  // requests result, of 2000, 500 and 100 rows.
  return [
    ...split(customerTransactions).map((part) => ({ customerTransactions: part, vendorTransactions: [] })),
    ...split(vendorTransactions).map((part) => ({ customerTransactions: [], vendorTransactions: part })),
  ];
}
