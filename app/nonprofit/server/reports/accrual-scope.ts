import { type ReportScope, readScope } from '../../../reports/server/engine/report-scope.ts';

/** The statements of non-profits and governments know no other basis and no filters. */
export const accrualScope = (companyId: number): ReportScope =>
  readScope({ companyId, query: { accountingMethod: 'accrual' }, body: undefined }, 'accrual');
