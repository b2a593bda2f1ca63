/*
 * Gathers the schema, routes and jobs of automation into one object for the server to take up.
 * Apart from loading the imports it only describes: the journal and the dashboard get their
 * callbacks once `connect` is called.
 */
import type { Area } from '../../frame/server/area.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { addInsights } from '../../reports/server/dashboard/insights.ts';
import { accrualJob, keepReversedPostings } from './accruals/accrual-posting.ts';
import { accrualRoutes } from './accruals/accrual-routes.ts';
import { approvalRoutes } from './approvals/approval-routes.ts';
import { assetRoutes } from './assets/asset-routes.ts';
import { jobRoutes } from './jobs/job-routes.ts';
import { automatedJobs } from './jobs/run-jobs.ts';
import { loanRoutes } from './loans/loan-routes.ts';
import { findMissingPostings } from './missing-postings.ts';
import { revenueJob } from './revenue/posting.ts';
import { revenueRoutes } from './revenue/routes.ts';
import { schema } from './schema.ts';
import { taskRoutes } from './tasks/task-routes.ts';
import { templateJob } from './templates/processing.ts';
import { templateRoutes } from './templates/template-routes.ts';

export const area: Area = {
  name: 'automation',
  schema,
  routes: [
    ...taskRoutes,
    ...jobRoutes,
    ...templateRoutes,
    ...revenueRoutes,
    ...approvalRoutes,
    ...accrualRoutes,
    ...loanRoutes,
    ...assetRoutes,
  ],
  jobs: [automatedJobs, templateJob, revenueJob, accrualJob],
  // Passes functions of this area on to the dashboard and the journal, so they can be called from
  // there. Until this has run, neither knows of them through this object.
  connect: () => {
    addInsights(findMissingPostings);
    beforeEntriesGo(keepReversedPostings);
  },
};
