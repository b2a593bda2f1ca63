// The reports of a tax package, as the tables in which all reports leave the system.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { cashFlowTable } from '../../../reports/common/cash-flow.ts';
import { trialBalanceTable } from '../../../reports/common/ledger-tables.ts';
import { agingSummaryTable, chartTable } from '../../../reports/common/list-tables.ts';
import type { ReportTable } from '../../../reports/common/report-table.ts';
import { balanceSheetTable, incomeStatementTable } from '../../../reports/common/statement-tables.ts';
import { findReportHandler, runReportHandlerInternally } from '../../../reports/server/engine/report-runner.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { readWhole } from '../../../reports/server/ledger/whole-ledgers.ts';
import { expenseBreakdownTable } from '../../common/package/expense-breakdown.ts';
import { type PackageReport, packageReports, TAX_PACKAGE_REPORT_LABELS } from '../../common/package/package-reports.ts';
import { periodOf } from '../returns/tax-figures.ts';

/** A report with further rows as JSON, part by part: the ledger is long, and only a worker unpacks it. */
export interface PackagePart {
  /**
   * Title, columns and the rows that aren't in parts.
   */
  table: ReportTable;
  /**
   * Each string is a JSON array of rows, in the order of the ledger. Empty for reports that fit in
   * their table.
   */
  parts: string[];
}

interface PackageRequest {
  companyId: number;
  /** Of whoever has it made. */
  userRole: string;
  company: string;
  taxYear: number;
}

/** More than a thousand pages. */
const mostLedgerRows = 120_000;

/** Reads them one after the other, from one state of the books, and tells after each how many there are. */
export function readPackageReports(
  request: PackageRequest,
  selected: readonly PackageReport[],
  onRead: (name: string, done: number, total: number) => void,
): Promise<PackagePart[]> {
  // Filtering the full list, not the selection, gives the package a fixed order, whatever order
  // the user ticked the reports in. A report selected twice still appears once.
  const chosen = packageReports.filter((report) => selected.includes(report));
  return reportSnapshot(async () => {
    const found: PackagePart[] = [];
    // Progress counts reports, not tables: arApAging adds two tables to found but moves the count
    // by one.
    for (const [index, report] of chosen.entries()) {
      found.push(...(await readers[report](request)));
      onRead(TAX_PACKAGE_REPORT_LABELS[report], index + 1, chosen.length);
    }
    return found;
  });
}

/** Beside statements on the cash basis, the accountant must know that these show what was posted. */
const asPosted = (table: ReportTable): ReportTable => ({ ...table, basis: 'accrual' });

/**
 * For reports whose rows are all in the table; several tables stay in the order given.
 */
const whole = (...tables: ReportTable[]): PackagePart[] => tables.map((table) => ({ table, parts: [] }));

/**
 * The Record type makes the compiler demand a reader for each PackageReport, so a new kind of
 * report can't be forgotten here.
 */
const readers: Record<PackageReport, (request: PackageRequest) => Promise<PackagePart[]>> = {
  incomeStatement: async (request) =>
    whole(incomeStatementTable(await run(request, 'income-statement'), contextOf(request))),
  balanceSheet: async (request) => whole(balanceSheetTable(await run(request, 'balance-sheet'), contextOf(request))),
  trialBalance: async (request) =>
    whole(asPosted(trialBalanceTable(await run(request, 'trial-balance'), contextOf(request)))),
  cashFlow: async (request) => whole(asPosted(cashFlowTable(await run(request, 'cash-flow'), contextOf(request)))),
  generalLedger: readLedger,
  // Has no handler of its own: it regroups the figures of the income statement, which is run again
  // for it.
  expenseBreakdown: async (request) =>
    whole(expenseBreakdownTable(await run(request, 'income-statement'), request.company)),
  // Gets today's date where other tables show the tax year, although the query carries that year's
  // dates as well.
  chartOfAccounts: async (request) =>
    whole(chartTable(await run(request, 'chart-of-accounts'), todayLocal(), contextOf(request))),
  // One choice in the package, but two tables: what customers owe, then what is owed to vendors.
  arApAging: async (request) =>
    whole(
      agingSummaryTable(await run(request, 'ar-aging'), 'customer', contextOf(request)),
      agingSummaryTable(await run(request, 'ap-aging'), 'vendor', contextOf(request)),
    ),
};

const contextOf = ({ company }: PackageRequest) => ({ company, hideZeros: true });

/**
 * Uses the handler registered for the report's path, with the role of whoever asked, so the
 * package has the same figures source as the report itself.
 */
function run({ companyId, userRole, taxYear }: PackageRequest, name: string) {
  const handler = findReportHandler(`/api/reports/${name}`);
  return runReportHandlerInternally(handler, { companyId, userRole, query: {}, body: undefined }, queryOf(taxYear));
}

/**
 * Carries both kinds of date, because reports over a period read the first two and reports on a
 * single day read the last. That day is the end of the period, so balances match the movements
 * beside them.
 */
function queryOf(taxYear: number) {
  const { start, end } = periodOf(taxYear);
  return { dateFrom: start, dateTo: end, asOfDate: end };
}

/**
 * Turns each portion of rows into a string as soon as it arrives, so the whole year never stands
 * in memory as objects. What comes back is one table with its rows in parts.
 */
function readLedger({ companyId, userRole, company, taxYear }: PackageRequest): Promise<PackagePart[]> {
  const call = { companyId, userRole, query: queryOf(taxYear), body: undefined };
  return reportSnapshot(async (client) => {
    const ledger = await readWhole('general-ledger', client, call, { company });
    const parts: string[] = [];
    let count = 0;
    for await (const rows of ledger.parts) {
      count += rows.length;
      // Checked before the portion is converted, and a refusal ends the reading at once. A ledger
      // of exactly 120,000 rows still passes.
      if (count > mostLedgerRows)
        throw badRequest(
          'The general ledger of this year is too long for a package. Leave it out, and export it from the reports.',
        );
      parts.push(JSON.stringify(rows));
    }
    // The ledger lists postings too, so it is marked like the trial balance and the cash flow.
    return [{ table: asPosted(ledger.table), parts }];
  });
}
