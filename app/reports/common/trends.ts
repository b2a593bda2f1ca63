// The answer of a trend analysis, and what it says in words.

export interface TrendPeriod {
  label: string;
  startDate: string;
  endDate: string;
  metrics: {
    revenue: number;
    expenses: number;
    netIncome: number;
    /** Percent of the revenue; 0 without revenue. */
    profitMargin: number;
    assets: number;
  };
  /** Percent more than in the period before; absent in the first one. */
  growth?: { revenueGrowth: number; expenseGrowth: number; netIncomeGrowth: number; assetGrowth: number };
}
