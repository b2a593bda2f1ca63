/*
 * Maps the addresses for rates, settings, costs and unbilled work to the functions that do the
 * work. Handlers take the company from the call, not from the body, and turn ids in the path into
 * numbers through pathId, with a message that fits what was sought. Reads go straight through;
 * changes run with a database client supplied by transaction, saveOnce or postOnce.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { transaction } from '../../../frame/server/database.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { created, pathId, type Route } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { listCosts, tagCost } from './matter-costs.ts';
import { addRate, listRates, readSettings, saveSettings } from './rates.ts';
import { billMatter, listWorkInProgress } from './work-in-progress.ts';

export const billingRoutes: Route[] = [
  { method: 'GET', path: '/api/billing-rates', handle: ({ companyId, query }) => listRates(companyId, query) },
  {
    method: 'POST',
    path: '/api/billing-rates',
    // The new rate is written through the client that saveOnce hands over, so that saving and
    // request key belong together.
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => addRate(client, authorOf(call), call.body))),
  },
  { method: 'GET', path: '/api/law-firm/settings', handle: ({ companyId }) => readSettings(companyId) },
  {
    method: 'PATCH',
    path: '/api/law-firm/settings',
    handle: (call) => transaction((client) => saveSettings(client, authorOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/bills/:id/matter-cost',
    handle: (call) =>
      transaction((client) => tagCost(client, call.companyId, pathId(call, 'Bill not found'), call.body)),
  },
  {
    method: 'GET',
    path: '/api/matters/:id/costs',
    handle: (call) => listCosts(call.companyId, pathId(call, 'Matter not found')),
  },
  {
    method: 'GET',
    path: '/api/reports/wip-by-matter',
    // Without matter_id in the query, undefined is passed on.
    handle: ({ companyId, query }) => listWorkInProgress(companyId, query.matter_id),
  },
  {
    method: 'POST',
    path: '/api/matters/:id/bill-wip',
    // The path's id is spread in last and wins over one in the body: a body with id 9 sent to
    // matter 4 is asked as 4. This also makes the matter part of what postOnce receives.
    handle: async (call) => {
      const id = pathId(call, 'Matter not found');
      const asked = { ...fieldsOf(call.body), id };
      return created(await postOnce(call.companyId, asked, (client) => billMatter(client, authorOf(call), id)));
    },
  },
];
