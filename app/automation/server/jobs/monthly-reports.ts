// Last month's income statement and balance sheet as PDF files, beside the company's backups.
import { writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { findCompanyFolder } from '../../../backup/server/company/company-folders.ts';
import { writeWholeFile } from '../../../backup/server/whole-file.ts';
import { paperSizeOf } from '../../../documents/common/paper/parties.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { ReportTable } from '../../../reports/common/report-table.ts';
import { balanceSheetTable, incomeStatementTable } from '../../../reports/common/statement-tables.ts';
import { drawReportPaper } from '../../../reports/server/paper/paper-routes.ts';
import { balanceSheetHandler } from '../../../reports/server/statements/balance-sheet.ts';
import { incomeStatementHandler } from '../../../reports/server/statements/income-statement.ts';
import type { JobResult } from '../../common/jobs.ts';
import { readCompany } from './job-company.ts';

export async function executeMonthlyReportsJob(companyId: number): Promise<JobResult> {
  // Read once, so that the month and the day handed to both papers agree even if midnight passes
  // during the run.
  const today = todayLocal();
  // The day before the first of this month: on 2027-03-15 it is 2027-02-28, which makes the month
  // 2027-02. In January it leads into the year before.
  const dateTo = addDays(`${today.slice(0, 7)}-01`, -1);
  const month = dateTo.slice(0, 7);
  const company = await readCompany(companyId);
  // Calls the report handlers as a route would, with the dates as query text and no body.
  const read = (query: Record<string, string>) => ({ companyId, query, body: undefined });
  const context = { company: company.name };
  const tables = [
    incomeStatementTable(await incomeStatementHandler(read({ dateFrom: `${month}-01`, dateTo })), context),
    balanceSheetTable(await balanceSheetHandler(read({ asOfDate: dateTo })), context),
  ];
  const folder = await findCompanyFolder(company);
  const save = async (table: ReportTable) => {
    const pdf = await drawReportPaper({ table, today, size: paperSizeOf({ company_country: company.country }) });
    const wanted = join(folder, `${basename(folder)} ${table.title} ${month}.pdf`);
    // The PDF goes to the draft path that writeWholeFile hands over. Only the file's owner may
    // read it, and flush puts the data on disk before the promise resolves.
    return writeWholeFile(wanted, (draft) => writeFile(draft, pdf, { mode: 0o600, flush: true }));
  };
  // One after the other, so that the second paper isn't drawn unless the first is saved. The paths
  // keep this order.
  const paths = [await save(tables[0]!), await save(tables[1]!)];
  return {
    success: true,
    message: `Income Statement and Balance Sheet of ${month} saved to ${dirname(folder)}`,
    details: { month, paths },
  };
}
