/*
 * Answers the HTTP calls for what-if scenarios: listing, saving, changing, deleting, running and
 * comparing them, plus the lists from which a form picks customers, vendors and accounts. The
 * handlers stay thin: they take the company, author and body from the call and pass them on, to
 * scenarios.ts for what is stored and to scenario-runs.ts for what is computed. A company needs a
 * cash forecast before a run gives figures, so the list answer says whether one is missing and
 * base-forecast makes it. The whole table is wrapped by forCfoCenter, so a new route belongs
 * inside that array.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId } from '../../../frame/server/routes.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import {
  EXPENSE_CATEGORIES,
  type ExpenseCategory,
  mostCompared,
  type ScenarioList,
  type ScenarioLookups,
  TYPES,
} from '../../common/scenarios/scenarios.ts';
import { compareScenarios, previewScenario, runSaved } from './scenario-runs.ts';
import {
  createDefaultForecast,
  createScenario,
  deleteScenario,
  listForecasts,
  listScenarios,
  missingScenario,
  updateScenario,
} from './scenarios.ts';

/**
 * Takes the same sentence as a scenario that is not found, so a malformed id and an unknown one
 * read alike to the caller.
 */
const scenarioId = (call: CompanyCall) => pathId(call, missingScenario);
/**
 * Caps the customers and the vendors separately. Beyond it the names last in the alphabet are left
 * out of the list.
 */
const mostParties = 5000;

async function lookups(companyId: number): Promise<ScenarioLookups> {
  // The company id is put in front of the other parameters, so it is $1 in each query here and a
  // query's own parameters start at $2.
  const read = async <Row>(text: string, ...params: unknown[]) =>
    (await database.query<Row>(text, [companyId, ...params])).rows;
  // The party goes into the SQL as text, for the table and for the column. That is possible
  // because it is one of two fixed words and never comes from the request.
  const parties = (party: 'customer' | 'vendor') =>
    read<{ id: number; name: string }>(
      `SELECT id, ${party}_name AS name FROM ${party}s
       WHERE company_id = $1 AND is_active IS NOT FALSE ORDER BY ${party}_name, id LIMIT ${mostParties}`,
    );
  // The three reads run one after the other. An account without a number shows its name alone,
  // since concat_ws skips nulls: 6100 and Rent give "6100 Rent", null and Rent give "Rent". A null
  // is_active counts as active.
  return {
    customers: await parties('customer'),
    vendors: await parties('vendor'),
    expense_accounts: await read(
      `SELECT id, concat_ws(' ', account_number, account_name) AS name, account_type AS type FROM accounts
       WHERE company_id = $1 AND is_active IS NOT FALSE AND account_type = ANY ($2::text[])
       ORDER BY account_type, account_number NULLS LAST, account_name`,
      expenseTypes,
    ),
    expense_categories: Object.entries(EXPENSE_CATEGORIES).map(([key, { label }]) => {
      // Object.entries widens the keys to string, hence the cast back.
      return { key: key as ExpenseCategory, label };
    }),
    types: TYPES,
  };
}

export const scenarioRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/scenarios',
    failure: 'Failed to load scenarios',
    handle: async ({ companyId }): Promise<ScenarioList & { success: true }> => {
      // The awaits inside the array literal run in turn, not side by side.
      const [scenarios, forecasts] = [await listScenarios(companyId), await listForecasts(database, companyId)];
      const needs_forecast = forecasts.length === 0;
      // The limit travels with the list, so that a client can hold to the same number that
      // compareScenarios enforces.
      return { success: true, scenarios, forecasts, needs_forecast, max_compare: mostCompared };
    },
  },
  {
    method: 'GET',
    path: '/api/cfo/scenarios/lookups',
    failure: 'Failed to load the lists',
    handle: ({ companyId }) => lookups(companyId),
  },
  {
    method: 'POST',
    path: '/api/cfo/scenarios',
    failure: 'Failed to save the scenario',
    handle: async (call) => created({ scenario: await createScenario(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/cfo/scenarios/:id',
    failure: 'Failed to save the scenario',
    handle: async (call) => ({ scenario: await updateScenario(authorOf(call), scenarioId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/cfo/scenarios/:id',
    failure: 'Failed to delete the scenario',
    handle: async (call) => {
      // A scenario that is not there makes this throw, so success is reported only after a real
      // delete.
      await deleteScenario(authorOf(call), scenarioId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/cfo/scenarios/base-forecast',
    failure: 'Failed to create the forecast',
    // Answers with the company's first forecast whether it was made just now or stood there
    // already, so repeating the call does no harm.
    handle: async (call) => created(await createDefaultForecast(authorOf(call))),
  },
  {
    method: 'POST',
    path: '/api/cfo/scenarios/preview',
    writes: 'viewersToo',
    failure: 'Failed to run the scenario',
    // A POST because the scenario comes in the body, though nothing is stored. Hence the writes
    // setting, which lets viewers in as well; the run and compare routes carry it too.
    handle: ({ companyId, body }) => previewScenario(companyId, fieldsOf(body)),
  },
  {
    method: 'POST',
    path: '/api/cfo/scenarios/:id/run',
    writes: 'viewersToo',
    failure: 'Failed to run the scenario',
    handle: (call) => runSaved(call.companyId, scenarioId(call)),
  },
  {
    method: 'POST',
    path: '/api/cfo/scenarios/compare',
    writes: 'viewersToo',
    failure: 'Failed to compare the scenarios',
    handle: ({ companyId, body }) => compareScenarios(companyId, fieldsOf(body).ids),
  },
]);
