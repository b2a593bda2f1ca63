// Forecasts are open to all members; the CFO center shows them too.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { registerReports } from '../../../reports/server/engine/report-runner.ts';
import type { ReportCall } from '../../../reports/server/engine/report-scope.ts';
import {
  changeAdjustment,
  changeScenario,
  createAdjustment,
  createScenario,
  deleteAdjustment,
  deleteScenario,
  listAdjustments,
} from './adjustments.ts';
import {
  changeForecast,
  createForecast,
  deleteForecast,
  listForecasts,
  listScenarios,
  requireForecast,
} from './forecasts.ts';
import { generateForecast, missingForecast } from './run.ts';
import { getAccuracy, saveSnapshot } from './snapshots.ts';

/**
 * A bad id in the path is refused with the same text that requireForecast uses for a forecast that
 * the company doesn't have.
 */
const forecastId = (call: CompanyCall) => pathId(call, missingForecast);
const adjustmentId = (call: CompanyCall) => pathId(call, 'Adjustment not found');
const scenarioId = (call: CompanyCall) => pathId(call, 'Scenario not found');

/**
 * The report and the run route both answer through here, so they read the scenario and the day
 * alike. An empty `asOf` in the query counts as none.
 */
function answerRun({ companyId, query: { scenarioId, asOf } }: ReportCall, id: number) {
  return generateForecast(companyId, id, { scenarioId: readId(scenarioId), asOf: asOf || null });
}

/** The company's default forecast, else its oldest one. */
async function forecastReport(call: ReportCall) {
  const { companyId, query } = call;
  // In PostgreSQL true sorts above false, so descending order puts the default first. Age and then
  // id settle the rest, which keeps the choice stable between calls.
  const { rows } = await database.query<{ id: number }>(
    'SELECT id FROM cash_flow_forecasts WHERE company_id = $1 ORDER BY is_default DESC, created_at, id LIMIT 1',
    [companyId],
  );
  // A `forecastId` that can't be read becomes 0 and not the default: whoever asks for a certain
  // forecast isn't shown the figures of another one.
  const id = query.forecastId ? (readId(query.forecastId) ?? 0) : rows[0]?.id;
  // A company without forecasts gets an empty report instead of a refusal, even if it names an id.
  // The report page can then tell "nothing set up" from a failure by `no_forecast`.
  if (id === undefined || rows.length === 0)
    return { periods: [], meta: { no_forecast: true, is_empty: true }, message: 'No forecast configured yet.' };
  return answerRun(call, id);
}

/**
 * The first entry spreads the routes of the report engine, which serve the forecast under
 * /api/reports/cash-flow-forecast. The others follow with a failure text each.
 */
export const forecastRoutes: Route[] = [
  ...registerReports({ 'cash-flow-forecast': forecastReport }),
  {
    method: 'GET',
    path: '/api/forecasts',
    failure: 'Failed to fetch forecasts',
    handle: ({ companyId }) => listForecasts(companyId),
  },
  {
    method: 'POST',
    path: '/api/forecasts',
    failure: 'Failed to create forecast',
    handle: async (call) => created(await createForecast(authorOf(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/forecasts/:id',
    failure: 'Failed to fetch forecast',
    // The two reads run one after the other, so an unknown forecast is refused before its
    // scenarios are asked for.
    handle: async (call) => ({
      forecast: await requireForecast(database, call.companyId, forecastId(call)),
      scenarios: await listScenarios(database, call.companyId, forecastId(call)),
    }),
  },
  {
    method: 'PUT',
    path: '/api/forecasts/:id',
    failure: 'Failed to update forecast',
    handle: (call) => changeForecast(authorOf(call), forecastId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/forecasts/:id',
    failure: 'Failed to delete forecast',
    handle: async (call) => {
      // The deletion is awaited before the answer is built, so a refusal can't come out as a
      // success.
      await deleteForecast(authorOf(call), forecastId(call));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/forecasts/:id/run',
    failure: 'Failed to run forecast',
    handle: (call) => answerRun(call, forecastId(call)),
  },
  {
    method: 'POST',
    path: '/api/forecasts/:id/snapshot',
    failure: 'Failed to save snapshot',
    handle: async (call) => {
      // A snapshot is posted, so its scenario comes from the body, where the run and the accuracy
      // take theirs from the query.
      const chosen = readId(fieldsOf(call.body).scenarioId);
      // No `asOf` is passed here, unlike in answerRun: what gets saved can't be a run that the
      // caller has dated back.
      const run = await generateForecast(call.companyId, forecastId(call), { scenarioId: chosen });
      // The same `chosen` goes to the run and to the snapshot. If they differed, the figures would
      // be filed under a scenario that didn't produce them.
      const count = await saveSnapshot(call.companyId, forecastId(call), chosen, run);
      return created({ success: true, periods_saved: count, generated_at: run.meta.generated_at });
    },
  },
  {
    method: 'GET',
    path: '/api/forecasts/:id/accuracy',
    failure: 'Failed to compute accuracy',
    handle: async (call) => {
      // The forecast is checked against the company first, so a foreign id ends as not found and
      // not as an empty list of periods.
      await requireForecast(database, call.companyId, forecastId(call));
      return getAccuracy(call.companyId, forecastId(call), { scenarioId: readId(call.query.scenarioId) });
    },
  },
  {
    method: 'GET',
    path: '/api/forecasts/:id/adjustments',
    failure: 'Failed to fetch adjustments',
    handle: (call) => listAdjustments(call.companyId, forecastId(call)),
  },
  {
    method: 'POST',
    path: '/api/forecasts/:id/adjustments',
    failure: 'Failed to create adjustment',
    handle: async (call) => created(await createAdjustment(authorOf(call), forecastId(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/forecast-adjustments/:id',
    failure: 'Failed to update adjustment',
    // The path names the adjustment alone, without its forecast. The company of the author has to
    // go along, as it is what ties the id to its owner.
    handle: (call) => changeAdjustment(authorOf(call), adjustmentId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/forecast-adjustments/:id',
    failure: 'Failed to delete adjustment',
    handle: async (call) => {
      await deleteAdjustment(authorOf(call), adjustmentId(call));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/forecasts/:id/scenarios',
    failure: 'Failed to fetch scenarios',
    // No check is needed before this call, since listScenarios requires the forecast itself.
    handle: (call) => listScenarios(database, call.companyId, forecastId(call)),
  },
  {
    method: 'POST',
    path: '/api/forecasts/:id/scenarios',
    failure: 'Failed to create scenario',
    handle: async (call) => created(await createScenario(authorOf(call), forecastId(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/forecast-scenarios/:id',
    failure: 'Failed to update scenario',
    handle: (call) => changeScenario(authorOf(call), scenarioId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/forecast-scenarios/:id',
    failure: 'Failed to delete scenario',
    handle: async (call) => {
      // Adjustments that were made for this scenario go with it, while those of the forecast as a
      // whole stay.
      await deleteScenario(authorOf(call), scenarioId(call));
      return { success: true };
    },
  },
];
