/*
 * Binds report names to their handlers and exports the resulting routes as one list. Three reports
 * carry a failure message of their own, while the other three keep what `registerReports` gives
 * them.
 */
import type { Route } from '../../../frame/server/routes.ts';
import { registerReports } from '../../../reports/server/engine/report-runner.ts';
import { activitiesHandler } from './activities.ts';
import { financialPositionHandler } from './financial-position.ts';
import { functionalExpensesHandler } from './functional-expenses.ts';
import { grantsHandler } from './grants.ts';
import { fundsAvailableHandler, scheduleHandler } from './restriction-reports.ts';

/**
 * Returns copies with the message set and leaves the given routes as they are. One message goes to
 * the whole list, so a report with its own wording needs its own call.
 */
const failing = (failure: string, routes: readonly Route[]): Route[] => routes.map((route) => ({ ...route, failure }));

export const reportRoutes: Route[] = [
  ...failing(
    'Failed to generate Statement of Functional Expenses',
    registerReports({ 'statement-of-functional-expenses': functionalExpensesHandler }),
  ),
  ...failing(
    'Failed to generate Schedule of Net Assets',
    registerReports({ 'schedule-of-net-assets-by-restriction': scheduleHandler }),
  ),
  ...failing(
    'Failed to generate Funds Available report',
    registerReports({ 'funds-available-for-release': fundsAvailableHandler }),
  ),
  ...registerReports({
    'statement-of-activities': activitiesHandler,
    'statement-of-financial-position': financialPositionHandler,
    'grant-budget-vs-actual': grantsHandler,
  }),
];
