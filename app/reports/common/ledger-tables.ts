// Trial balance, general ledger and journal as tables, for every way in which they leave the system.
import type { GeneralLedger, GeneralLedgerAccount, JournalEntryOfReport, LedgerLine, TrialBalance } from './ledgers.ts';
import {
  describeDay,
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from './report-table.ts';

const amounts = (...titles: string[]): ReportColumn[] => titles.map((title) => ({ title, type: 'amount' }));

/**
 * The total row repeats the totals of the report and isn't summed from the rows, so hiding
 * accounts doesn't change it. An account with 0 on both sides, where it is shown, has its 0 under
 * Debit.
 */
export function trialBalanceTable({ asOfDate, accounts, totals }: TrialBalance, context: TableContext): ReportTable {
  // One side of each balance is 0, so the sum is above 0 as soon as either side holds something.
  const shown = accounts.filter((account) => !context.hideZeros || account.debit + account.credit > 0);
  return {
    title: 'Trial Balance',
    company: context.company,
    period: describeDay(asOfDate),
    basis: null,
    filters: context.filters ?? [],
    labelTitle: 'Account',
    columns: amounts('Debit', 'Credit'),
    rows: [
      ...shown.map(({ id, accountName, accountNumber, debit, credit }): ReportRow => {
        // The other side is empty, not zero.
        const values = [debit || (credit ? null : 0), credit || null];
        // The row with the id 'others' stands for no single account and so gets no `accountId`.
        const opens = typeof id === 'number' ? { accountId: id } : {};
        return { kind: 'account', label: accountName, number: accountNumber, depth: 0, values, ...opens };
      }),
      { kind: 'grand', label: 'Total', depth: 0, values: [totals.debit, totals.credit] },
    ],
  };
}

/** The ledger's accounts with their balances, without lines. */
export function ledgerSummaryTable(report: GeneralLedger, context: TableContext): ReportTable {
  // Only the movements are totalled. Balances are positive in each account's own normal direction,
  // so adding those of assets and liabilities would give a figure without meaning.
  return {
    ...ledgerHead(report, context),
    labelTitle: 'Account',
    columns: amounts('Opening Balance', 'Debit', 'Credit', 'Closing Balance'),
    rows: [
      ...report.accounts.map((account): ReportRow => {
        const { id, accountName, accountNumber, openingBalance, debit, credit, closingBalance } = account;
        const values = [openingBalance, debit, credit, closingBalance];
        return { kind: 'account', label: accountName, number: accountNumber, depth: 0, values, accountId: id };
      }),
      { kind: 'total', label: 'Total', depth: 0, values: [null, report.totals.debit, report.totals.credit, null] },
    ],
  };
}

function ledgerHead({ dateFrom, dateTo }: GeneralLedger, { company, filters = [] }: TableContext) {
  return { title: 'General Ledger', company, period: describePeriod(dateFrom, dateTo), basis: null, filters };
}

/**
 * `ledgerAccountStart`, `ledgerLineRow` and `ledgerAccountEnd` each give six values in this order.
 * A column added here needs a value in all three, or the amounts shift.
 */
const lineColumns: ReportColumn[] = [
  { title: 'Type', type: 'text' },
  { title: 'Number', type: 'text' },
  { title: 'Name and Memo', type: 'text' },
  ...amounts('Debit', 'Credit', 'Balance'),
];

/** The head of the whole ledger. Its rows come account by account, since nobody holds all of them at once. */
export function ledgerTable(report: GeneralLedger, context: TableContext): ReportTable {
  return { ...ledgerHead(report, context), labelTitle: 'Date', columns: lineColumns, rows: [] };
}

/**
 * Opens an account's block. The opening balance stands in the last column, above the running
 * balances of the lines that follow.
 */
export const ledgerAccountStart = ({
  id,
  accountName,
  accountNumber,
  openingBalance,
}: GeneralLedgerAccount): ReportRow => ({
  kind: 'section',
  label: accountName,
  number: accountNumber,
  depth: 0,
  values: [null, null, null, null, 'Opening balance', openingBalance],
  accountId: id,
});

/**
 * A debit or credit of 0 is left empty, so that each line shows its amount on one side only. The
 * balance keeps its 0, since an account that has come down to nothing is worth showing.
 */
export const ledgerLineRow = (line: LedgerLine): ReportRow => ({
  kind: 'line',
  label: line.date,
  depth: 0,
  values: [
    line.type,
    line.number,
    joinTexts(line.name, line.memo),
    line.debit || null,
    line.credit || null,
    line.balance,
  ],
  transactionId: line.transactionId,
});

/**
 * Closes the block that `ledgerAccountStart` opened, with the closing balance in the same column
 * as the opening one.
 */
export const ledgerAccountEnd = ({
  accountName,
  accountNumber,
  debit,
  credit,
  closingBalance,
}: GeneralLedgerAccount): ReportRow => ({
  kind: 'total',
  label: `Total ${joinTexts(accountNumber, accountName, ' ')}`,
  depth: 0,
  values: [null, null, null, debit, credit, closingBalance],
});

/** The head of the journal, whose rows come entry by entry. */
export function journalTable(
  { dateFrom, dateTo }: { dateFrom: string; dateTo: string },
  context: TableContext,
): ReportTable {
  return {
    title: 'Journal',
    company: context.company,
    period: describePeriod(dateFrom, dateTo),
    basis: null,
    filters: [],
    labelTitle: 'Date',
    columns: [
      { title: 'Type', type: 'text' },
      { title: 'Number', type: 'text' },
      { title: 'Account', type: 'text' },
      { title: 'Name and Memo', type: 'text' },
      ...amounts('Debit', 'Credit'),
    ],
    rows: [],
  };
}

/** Type, number and date stand at an entry's first line. */
export function journalEntryRows(entry: JournalEntryOfReport): ReportRow[] {
  const lines = entry.lines.map((line, index): ReportRow => {
    const [type, number] = index === 0 ? [entry.type, entry.number] : [null, null];
    const account = joinTexts(line.accountNumber, line.accountName, ' ');
    // Only a null memo is replaced by the entry's description; an empty one stays empty and is
    // then dropped by `joinTexts`.
    const text = joinTexts(line.name, line.memo ?? entry.description);
    return {
      kind: 'line',
      label: index === 0 ? entry.date : '',
      depth: 0,
      values: [type, number, account, text, line.debit || null, line.credit || null],
      transactionId: entry.id,
    };
  });
  // One figure serves both sides, as the debits and credits of an entry come to the same sum. The
  // label is empty because the date already stands at the first line.
  return [...lines, { kind: 'total', label: '', depth: 0, values: [null, null, null, null, entry.total, entry.total] }];
}

/**
 * Leaves out null and empty texts together with their separator: '1000' and 'Cash' with a space
 * between give '1000 Cash', a null number gives just 'Cash', and two nulls give an empty text.
 */
export function joinTexts(first: string | null, second: string | null, between = ', '): string {
  return [first, second].filter((text) => text !== null && text !== '').join(between);
}
