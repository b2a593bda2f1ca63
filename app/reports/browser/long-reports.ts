// General ledger and journal may hold more lines than a page should. The screen reads them part by part; paper and files
// get all of them.
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { request } from '../../frame/browser/request.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import { accountDetailRow, openingRow } from '../common/activity-tables.ts';
import {
  journalEntryRows,
  journalTable,
  ledgerAccountEnd,
  ledgerAccountStart,
  ledgerLineRow,
  ledgerTable,
} from '../common/ledger-tables.ts';
import type { GeneralLedger, JournalPage, LedgerLinePage } from '../common/ledgers.ts';
import type { ReportRow, ReportTable, TableContext } from '../common/report-table.ts';
import type { ReportPart } from './kinds/report-kind.ts';

/** As many as the server answers at once. */
const wholePartSize = { lines: '5000', entries: '2000' };

/** Lines of an account as they stand below it, in the columns of the accounts. */
export async function readLedgerPart(query: URLSearchParams, accountId: number, after?: string): Promise<ReportPart> {
  const { lines, next } = await readLines(query, accountId, after);
  const rows = lines.map((line): ReportRow => {
    const { date, type, number, name, memo, debit, credit, balance, transactionId } = line;
    // Empty fields are dropped before joining, so no separators stand next to each other: an
    // invoice 12 without name and memo gives the date, 'Invoice' and '12' with two dots between.
    const label = [formatDateDisplay(date), type, number, name, memo].filter(Boolean).join(' · ');
    // The first of the accounts' four columns has nothing to show for a line. A debit or credit of
    // 0 becomes null, but a balance of 0 stays a figure.
    const values = [null, debit || null, credit || null, balance];
    return { kind: 'line', label, depth: 1, values, transactionId };
  });
  // The continuation keeps the query and the account and changes only the marker; null says that
  // the account has no more lines.
  return { rows, next: next === null ? null : () => readLedgerPart(query, accountId, next) };
}

/**
 * Reads one account after another, and each page by page, since every request needs the marker
 * from the one before. This also keeps the rows in the order of the accounts.
 */
export async function readWholeLedger(
  query: URLSearchParams,
  report: GeneralLedger,
  context: TableContext,
): Promise<ReportTable> {
  const rows: ReportRow[] = [];
  for (const account of report.accounts) {
    rows.push(ledgerAccountStart(account));
    // undefined asks for the first page and null ends the loop, so each account is read at least
    // once. One without lines still gets its start and end rows.
    for (let after: string | null | undefined; after !== null; ) {
      const part = await readLines(query, account.id, after, wholePartSize.lines);
      for (const line of part.lines) rows.push(ledgerLineRow(line));
      after = part.next;
    }
    rows.push(ledgerAccountEnd(account));
  }
  return { ...ledgerTable(report, context), rows };
}

export async function readWholeJournal(query: URLSearchParams, context: TableContext): Promise<ReportTable> {
  const rows: ReportRow[] = [];
  // The empty marker asks for the first page. The loop has no condition of its own: the page whose
  // `next` is null ends it by returning, and that last page also supplies the head of the table.
  for (let after: string | null = ''; ; ) {
    const parameters = new URLSearchParams([...query, ['limit', wholePartSize.entries], ['after', after]]);
    const page: JournalPage = await request('GET', `/api/reports/journal?${parameters}`);
    for (const entry of page.transactions) rows.push(...journalEntryRows(entry));
    if (page.next === null) return { ...journalTable(page, context), rows };
    after = page.next;
  }
}

/** An account's lines with what it was before them, for the report on one account. */
export async function readAccountPart(query: URLSearchParams, after?: string, limit?: string) {
  const page = await readLines(query, Number(query.get('accountId')), after, limit);
  // The answer names the account's type, which settles once for all lines of the part whether
  // debits raise the balance.
  const growsWithDebits = isDebitIncreaseType(page.account.accountType);
  return { ...page, rows: page.lines.map((line) => accountDetailRow(line, growsWithDebits)) };
}

export async function readWholeAccount(query: URLSearchParams, head: ReportTable): Promise<ReportTable> {
  const rows: ReportRow[] = [];
  for (let after: string | null | undefined; after !== null; ) {
    const part = await readAccountPart(query, after, wholePartSize.lines);
    // `after` is undefined in the first round only, so the opening balance goes in once, ahead of
    // the lines, however many parts follow.
    if (after === undefined) rows.push(openingRow(part.openingBalance));
    for (const row of part.rows) rows.push(row);
    after = part.next;
  }
  return { ...head, rows };
}

function readLines(query: URLSearchParams, accountId: number, after?: string, limit = ''): Promise<LedgerLinePage> {
  // Without a marker or limit both go out as empty strings: the start of the account, and as many
  // lines as the server chooses.
  const parameters = { accountId: String(accountId), after: after ?? '', limit };
  // An accountId in the query, as in the report on one account, is taken out first; otherwise the
  // name would be sent twice.
  const others = [...query].filter(([name]) => name !== 'accountId');
  const all = new URLSearchParams([...others, ...Object.entries(parameters)]);
  return request<LedgerLinePage>('GET', `/api/reports/general-ledger/lines?${all}`);
}
