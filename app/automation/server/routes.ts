/*
 * Joins the route lists of tasks, jobs, templates, revenue, approvals, accruals and loans into the
 * one list of the automation area; a new group of routes has to be spread in here.
 */
import type { Route } from '../../frame/server/routes.ts';
import { accrualRoutes } from './accruals/accrual-routes.ts';
import { approvalRoutes } from './approvals/approval-routes.ts';
import { jobRoutes } from './jobs/job-routes.ts';
import { loanRoutes } from './loans/loan-routes.ts';
import { revenueRoutes } from './revenue/routes.ts';
import { taskRoutes } from './tasks/task-routes.ts';
import { templateRoutes } from './templates/template-routes.ts';

export const routes: Route[] = [
  ...taskRoutes,
  ...jobRoutes,
  ...templateRoutes,
  ...revenueRoutes,
  ...approvalRoutes,
  ...accrualRoutes,
  ...loanRoutes,
];
