/*
 * Joins the schema and the route lists of the separate features into the single object that
 * describes the cfo area. The lists are spread into one flat array, so a feature's routes belong
 * to the area only once they are added there.
 */
import type { Area } from '../../frame/server/area.ts';
import { budgetRoutes } from './budgets/budget-routes.ts';
import { covenantRoutes } from './covenants/covenant-routes.ts';
import { forecastRoutes } from './forecast/forecast-routes.ts';
import { kpiRoutes } from './kpis/kpi-routes.ts';
import { profitabilityRoutes } from './profitability/profitability-routes.ts';
import { riskRoutes } from './risk/risk-routes.ts';
import { scenarioRoutes } from './scenarios/scenario-routes.ts';
import { schema } from './schema.ts';
import { taxReserveRoutes } from './tax-reserve/tax-reserve-routes.ts';

export const area: Area = {
  name: 'cfo',
  schema,
  routes: [
    ...kpiRoutes,
    ...budgetRoutes,
    ...forecastRoutes,
    ...profitabilityRoutes,
    ...covenantRoutes,
    ...riskRoutes,
    ...scenarioRoutes,
    ...taxReserveRoutes,
  ],
};
