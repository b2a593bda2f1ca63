// The custom report as a table: what moved on the chosen accounts, and below it the lines that did.
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import { balanceDelta, isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import { joinTexts } from './ledger-tables.ts';
import type { CustomReport, CustomReportLine } from './ledgers.ts';
import { describeDays, type ReportRow, type ReportTable, type TableContext } from './report-table.ts';

/** What a custom report was made from, as it is also memorized. */
export interface CustomReportConfig {
  accountIds: number[];
  /** A period with a name is worked out anew whenever the report runs; 'custom' for typed dates. */
  date_preset: string;
  startDate: string | null;
  endDate: string;
  includeTransactions: boolean;
  trackingFilters: { dimension_id: number; value_id: number }[];
  salesRepIds: number[];
}

/**
 * Gives one of two layouts, chosen by whether the report carries `transactions`. An empty list
 * counts as carrying them, so a period without lines still gets the dated layout; only a missing
 * list leads to the plain table of accounts.
 */
export function customReportTable(report: CustomReport, { company, filters = [] }: TableContext): ReportTable {
  const { startDate, endDate, accounts, totals, transactions } = report;
  const head = { title: 'Custom Report', company, period: describeDays(startDate, endDate), basis: null, filters };
  if (transactions) {
    const moved = accounts.map((account): ReportRow => {
      const { id: accountId, accountNumber, accountName, accountType, debit, credit } = account;
      const label = joinTexts(accountNumber, accountName, ' ');
      // The account rows share their columns with the transactions below them, so the two text
      // columns stay empty and the amounts land under Decrease and Increase.
      return {
        kind: 'account',
        label,
        depth: 0,
        values: [null, null, ...bySide(accountType, debit, credit)],
        accountId,
      };
    });
    return {
      ...head,
      labelTitle: 'Date',
      columns: [
        { title: 'Account', type: 'text' },
        { title: 'Description', type: 'text' },
        { title: 'Decrease', type: 'amount' },
        { title: 'Increase', type: 'amount' },
      ],
      rows: [section('Accounts'), ...moved, section('Transactions'), ...transactions.map(customReportRow)],
    };
  }
  // The total leaves Change empty: what counts as growth depends on the type of each account, so
  // these figures have no common sign to add up by.
  return {
    ...head,
    labelTitle: 'Account',
    columns: ['Debit', 'Credit', 'Change'].map((title) => ({ title, type: 'amount' })),
    rows: [
      ...accounts.map(({ id, accountNumber, accountName, accountType, debit, credit }): ReportRow => {
        // Both sides go to cents first and the result comes back from cents, so that fractions
        // which binary numbers can't hold don't show up in the change.
        const change = centsToNumber(balanceDelta(accountType, toCents(debit)!, toCents(credit)!));
        const values = [debit, credit, change];
        return { kind: 'account', label: accountName, number: accountNumber, depth: 0, values, accountId: id };
      }),
      { kind: 'grand', label: 'Total', depth: 0, values: [totals.debit, totals.credit, null] },
    ],
  };
}

export function customReportRow(line: CustomReportLine): ReportRow {
  const { transaction_date, transaction_id, account_name, account_type, description, memo, debit, credit } = line;
  // An empty description falls through to the memo just as a null one does, and '-' stands where
  // both are empty. For an account that debits increase, a debit of 50 gives 0 under Decrease and
  // 50 under Increase.
  const values = [account_name, description || memo || '-', ...bySide(account_type, debit, credit)];
  return { kind: 'line', label: transaction_date, depth: 0, values, transactionId: transaction_id };
}

const section = (label: string): ReportRow => ({ kind: 'section', label, depth: 0, values: [] });

/** What made the account smaller, then what made it grow. */
const bySide = (accountType: string, debit: number, credit: number): [decrease: number, increase: number] =>
  isDebitIncreaseType(accountType) ? [credit, debit] : [debit, credit];
