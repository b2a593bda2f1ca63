/*
 * Serves the risk review and lets one flag at a time be dismissed or restored. A read goes through
 * fixed steps: the date is checked, the review is read, dismissals are applied, and the ranking by
 * the model comes last and only if the query asks for it, so it works on the view that dismissals
 * have already shaped.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { normalizeAsOf } from '../kpis/kpis.ts';
import { withAiRanking } from './ai-ranking.ts';
import { applyDismissals, dismissFlag, getDismissals, restoreFlag } from './dismissals.ts';
import { readRisk, readWindowDays } from './risk.ts';

const isOn = (value: string | undefined) => value === '1' || value === 'true';

export const riskRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/risk',
    failure: 'Failed to calculate the risk review',
    handle: async ({ companyId, company, query }) => {
      const asOf = normalizeAsOf(query.asOf);
      if (!asOf) throw badRequest('Invalid as-of date. Use YYYY-MM-DD.');
      const review = await readRisk(companyId, asOf, readWindowDays(query.windowDays));
      // The cached review is keyed by date and window alone, so dismissals are read anew for each
      // request and laid over it.
      const view = applyDismissals(review, await getDismissals(companyId), isOn(query.includeDismissed));
      return { success: true, ...(isOn(query.ai) ? await withAiRanking(companyId, company.name, view) : view) };
    },
  },
  {
    method: 'POST',
    path: '/api/cfo/risk/flags/:key/dismiss',
    failure: 'Failed to dismiss the flag',
    handle: async (call) => ({
      success: true,
      dismissed: await dismissFlag(authorOf(call), call.params.key ?? '', call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/cfo/risk/flags/:key/dismiss',
    failure: 'Failed to restore the flag',
    handle: async ({ companyId, params }) => ({ success: true, ...(await restoreFlag(companyId, params.key ?? '')) }),
  },
]);
