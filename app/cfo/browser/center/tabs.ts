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
];

export const centerTabs = (): readonly CenterTab[] => [...ownTabs, ...(furtherTabs.content ?? [])];

/** One after the other: each may read much of the ledger, and nobody waits for the sum. */
export async function countAlerts(): Promise<number> {
  let sum = 0;
  for (const { count } of centerTabs()) sum += (await count?.()) ?? 0;
  return sum;
}
