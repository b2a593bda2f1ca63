/*
 * Serves the tax reserve over HTTP: one route reads the estimate as of a day, the other saves the
 * settings it depends on. Both are wrapped by `forCfoCenter` and leave the arithmetic and the
 * checks on settings to the modules beside this one.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { ENTITY_LABELS, ENTITY_TYPES, type TaxReserve } from '../../common/tax-reserve/tax-reserve.ts';
import { normalizeAsOf } from '../kpis/kpis.ts';
import { boardroomSources } from '../report-sources.ts';
import { computeTaxReserve } from './tax-reserve.ts';
import { accountOptions, saveSettings } from './tax-settings.ts';

export const taxReserveRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/tax-reserve',
    failure: 'Failed to calculate the tax reserve',
    handle: async (call): Promise<TaxReserve & { success: true }> => {
      const asOf = normalizeAsOf(call.query.asOf);
      if (!asOf) throw badRequest('Invalid as-of date. Use YYYY-MM-DD.');
      // Account options and entity types come with either kind of estimate, so the settings can
      // still be changed when no tax applies.
      return {
        success: true,
        ...(await computeTaxReserve(call.companyId, asOf, boardroomSources(call))),
        account_options: await accountOptions(call.companyId),
        entity_types: ENTITY_TYPES.map((key) => ({ key, label: ENTITY_LABELS[key] })),
      };
    },
  },
  {
    method: 'PUT',
    path: '/api/cfo/tax-reserve/settings',
    failure: 'Failed to save the settings',
    // The author comes from the call and not from the body.
    handle: async (call) => ({ success: true, settings: await saveSettings(authorOf(call), call.body) }),
  },
]);
