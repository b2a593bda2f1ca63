// Periods with a name, resolved for the company's fiscal year.

import { todayLocal } from '../../frame/common/local-dates.ts';
import { database } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import type { Route } from '../../frame/server/routes.ts';
import { datePresets, resolveDatePreset } from '../common/date-presets.ts';
import { readReportCompany } from './engine/report-scope.ts';

export const datePresetRoutes: Route[] = [
  { method: 'GET', path: '/api/date-presets', handle: () => datePresets },
  {
    method: 'GET',
    path: '/api/date-presets/:key/resolve',
    // The period is worked out anew for each call, from today's date and the fiscal year's end of
    // the caller's company. A key that resolves to nothing is refused as a bad request, so callers
    // never get an empty period.
    handle: async ({ companyId, params }) => {
      const { fiscalYearEnd } = await readReportCompany(database, companyId);
      const resolved = resolveDatePreset(params.key!, todayLocal(), fiscalYearEnd);
      if (!resolved) throw badRequest('Unknown preset key');
      return resolved;
    },
  },
];
