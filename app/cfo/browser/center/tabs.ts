// The tabs of the CFO center. One more is one more line: its module draws it into an empty pane with `render`, and again
// when another company or the whole center is shown anew.
import { type CenterTab, furtherTabs } from '../places.ts';

const ownTabs: readonly CenterTab[] = [
  {
    key: 'overview',
    title: 'Overview',
    load: () => import('../kpis/overview.ts'),
    count: async () => (await import('../kpis/alert-count.ts')).getAlertCount(),
  },
  { key: 'cash-forecast', title: 'Cash Forecast', load: () => import('../forecast/forecast-screen.ts') },
  { key: 'budget', title: 'Budget vs Actual', load: () => import('../budgets/budget-variance.ts') },
  {
    key: 'covenants',
    title: 'Covenants',
    load: () => import('../covenants/covenants.ts'),
    count: async () => (await import('../covenants/covenant-text.ts')).getAlertCount(),
  },
  { key: 'profitability', title: 'Profitability', load: () => import('../profitability/profitability.ts') },
  {
    key: 'risk',
    title: 'Risk',
    load: () => import('../risk/risk.ts'),
    count: async () => (await import('../risk/alert-count.ts')).getAlertCount(),
  },
  { key: 'scenarios', title: 'Scenarios', load: () => import('../scenarios/scenarios.ts') },
  { key: 'tax-reserve', title: 'Tax Reserve', load: () => import('../tax-reserve/tax-reserve.ts') },
];

export const centerTabs = (): readonly CenterTab[] => [...ownTabs, ...(furtherTabs.content ?? [])];

/** One after the other: each may read much of the ledger, and nobody waits for the sum. */
export async function countAlerts(): Promise<number> {
  let sum = 0;
  for (const { count } of centerTabs()) sum += (await count?.()) ?? 0;
  return sum;
}
