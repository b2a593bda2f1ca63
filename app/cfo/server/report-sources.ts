// What others make of the reports: board packs, the month-end close and the tax reserve show the figures of the report screens,
// since they run the same reports.
import { askLanguageModel, textOfAnswer } from '../../frame/server/language-model.ts';
import type { CashFlow } from '../../reports/common/cash-flow.ts';
import type { AgedBill, AgedInvoice, Aging } from '../../reports/common/open-documents.ts';
import type { BalanceSheet, IncomeStatement } from '../../reports/common/statements.ts';
import { findReportHandler, runReportHandlerInternally } from '../../reports/server/engine/report-runner.ts';
import type { ReportCall } from '../../reports/server/engine/report-scope.ts';
import type { Budget, BudgetVariance } from '../common/budgets/budgets.ts';
import { computeBudgetVariance } from './budgets/budget-variance.ts';

type Source<Report> = (query?: ReportCall['query']) => Promise<Report>;

export interface ReportSources {
  incomeStatement: Source<IncomeStatement>;
  balanceSheet: Source<BalanceSheet>;
  cashFlow: Source<CashFlow>;
  arAging: Source<Aging<AgedInvoice>>;
  apAging: Source<Aging<AgedBill>>;
  budgetVariance(budget: Budget, from: string, to: string): Promise<BudgetVariance>;
}

/**
 * The reports as the caller may read them, or as anybody may where a job runs them. Each takes its filters from the query
 * alone.
 */
export function boardroomSources({ companyId, userRole }: Pick<ReportCall, 'companyId' | 'userRole'>): ReportSources {
  const source =
    <Report>(name: string): Source<Report> =>
    async (query = {}) => {
      const call = { companyId, userRole, query: {}, body: {} };
      return runReportHandlerInternally<Report>(findReportHandler(`/api/reports/${name}`), call, query);
    };
  return {
    incomeStatement: source('income-statement'),
    balanceSheet: source('balance-sheet'),
    cashFlow: source('cash-flow'),
    arAging: source('ar-aging'),
    apAging: source('ap-aging'),
    budgetVariance: (budget, from, to) => computeBudgetVariance(budget, companyId, from, to),
  };
}

/** One answer of the language model. Rejects with a sentence for people where none can be had. */
export async function boardroomAiComplete({
  system,
  prompt,
  maxTokens = 2000,
}: {
  system: string;
  prompt: string;
  maxTokens?: number;
}): Promise<string> {
  return textOfAnswer(await askLanguageModel({ system, messages: [{ role: 'user', content: prompt }], maxTokens }));
}
