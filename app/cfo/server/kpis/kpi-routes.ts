/*
 * Serves the key figures with their targets applied, and lets the targets be read and saved. Each
 * handler takes the company from the request context, hands the work to the KPI modules and wraps
 * the result with a success flag. Bad input is refused with a message before figures are read or
 * targets written.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { KPI_DEFS } from './kpi-definitions.ts';
import { applyTargets, getTargets, type TargetItem, upsertTargets, validateTargets } from './kpi-targets.ts';
import { normalizeAsOf, readKpis } from './kpis.ts';

export const kpiRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/overview',
    failure: 'Failed to calculate KPIs',
    handle: async ({ companyId, query }) => {
      const asOf = normalizeAsOf(query.asOf);
      if (!asOf) throw badRequest('Invalid as-of date. Use YYYY-MM-DD.');
      const overview = await readKpis(companyId, asOf);
      return { success: true, ...applyTargets(overview, await getTargets(companyId)) };
    },
  },
  {
    method: 'GET',
    path: '/api/cfo/kpi-targets',
    failure: 'Failed to load KPI targets',
    handle: async ({ companyId }) => ({
      success: true,
      targets: await getTargets(companyId),
      kpis: KPI_DEFS.map(({ key, label, unit, better }) => ({ key, label, unit, betterDirection: better })),
    }),
  },
  {
    method: 'PUT',
    path: '/api/cfo/kpi-targets',
    failure: 'Failed to save KPI targets',
    handle: async ({ companyId, localUserId, body }) => {
      const { targets } = fieldsOf(body);
      // Accepts a list under targets or a single target as the body itself. The type is only
      // asserted here, so validateTargets has to run before upsertTargets.
      const items: TargetItem[] = Array.isArray(targets) ? targets : [fieldsOf(body)];
      const problem = validateTargets(items);
      if (problem) throw badRequest(problem);
      return { success: true, targets: await upsertTargets(companyId, localUserId, items) };
    },
  },
]);
