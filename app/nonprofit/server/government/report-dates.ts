// Pages and other programs name the dates of these reports in two ways.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { type ReportPeriod, readPeriod, readReportDate } from '../../../reports/server/engine/report-scope.ts';

export const dayOf = (call: CompanyCall): string =>
  readReportDate(call, 'as_of') ?? readReportDate(call, 'asOf') ?? todayLocal();

export function periodOf({ companyId, query }: CompanyCall): ReportPeriod {
  const { date_from: dateFrom = query.dateFrom, date_to: dateTo = query.dateTo } = query;
  return readPeriod({ companyId, query: { dateFrom, dateTo }, body: undefined });
}
