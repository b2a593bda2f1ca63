// Every area, in the order in which its tables are created: a table stands before those that refer to it.
import { jobs as adminJobs } from './admin/server/jobs.ts';
import { routes as adminRoutes } from './admin/server/routes.ts';
import { schema as adminSchema } from './admin/server/schema.ts';
import { automatedJobs } from './automation/server/jobs/run-jobs.ts';
import { revenueJob } from './automation/server/revenue/posting.ts';
import { routes as automationRoutes } from './automation/server/routes.ts';
import { schema as automationSchema } from './automation/server/schema.ts';
import { templateJob } from './automation/server/templates/processing.ts';
import { backupJob } from './backup/server/full/schedule.ts';
import { routes as backupRoutes } from './backup/server/routes.ts';
import { schema as backupSchema } from './backup/server/schema.ts';
import { revocationJob } from './banking/server/feeds/revocations.ts';
import { routes as bankingRoutes } from './banking/server/routes.ts';
import { schema as bankingSchema } from './banking/server/schema.ts';
import { routes as checkRoutes } from './checks/server/routes.ts';
import { schema as checkSchema } from './checks/server/schema.ts';
import { apiKeyRules } from './connectors/server/api-keys.ts';
import { routes as connectorRoutes } from './connectors/server/routes.ts';
import { schema as connectorSchema } from './connectors/server/schema.ts';
import { deliveryJob, historyJob } from './connectors/server/webhooks/deliveries.ts';
import { queueEvents } from './connectors/server/webhooks/event-queue.ts';
import { routes as consolidationRoutes } from './consolidation/server/routes.ts';
import { schema as consolidationSchema } from './consolidation/server/schema.ts';
import { routes as documentRoutes } from './documents/server/routes.ts';
import { schema as documentSchema } from './documents/server/schema.ts';
import { installationSchema } from './frame/server/cloud.ts';
import { frameRoutes } from './frame/server/frame-routes.ts';
import { languageModelSchema } from './frame/server/language-model.ts';
import { requestKeyJob, requestKeySchema } from './frame/server/request-keys.ts';
import type { Area } from './frame/server/server.ts';
import { tenancySchema } from './frame/server/tenancy-schema.ts';
import { routes as inventoryRoutes } from './inventory/server/routes.ts';
import { schema as inventorySchema } from './inventory/server/schema.ts';
import { schema as lawSchema } from './law/server/schema.ts';
import { routes as ledgerRoutes } from './ledger/server/routes.ts';
import { schema as ledgerSchema } from './ledger/server/schema.ts';
import { routes as matchingRoutes } from './matching/server/routes.ts';
import { matchFeeds } from './matching/server/runs/matching-run.ts';
import { schema as matchingSchema } from './matching/server/schema.ts';
import { routes as partyRoutes } from './parties/server/routes.ts';
import { schema as partySchema } from './parties/server/schema.ts';
import { queuePaychecks } from './payroll/server/paychecks/paystubs.ts';
import { routes as payrollRoutes } from './payroll/server/routes.ts';
import { schema as payrollSchema } from './payroll/server/schema.ts';
import { remoteCallerRules } from './practice/server/remote-callers.ts';
import { schema as practiceSchema } from './practice/server/schema.ts';
import { routes as purchasesRoutes } from './purchases/server/routes.ts';
import { schema as purchasesSchema } from './purchases/server/schema.ts';
import { jobs as receivablesJobs } from './receivables/server/jobs.ts';
import { routes as receivablesRoutes } from './receivables/server/routes.ts';
import { schema as receivablesSchema } from './receivables/server/schema.ts';
import { routes as reconciliationRoutes } from './reconciliation/server/routes.ts';
import { schema as reconciliationSchema } from './reconciliation/server/schema.ts';
import { balanceRebuild } from './repair/server/balance-rebuild.ts';
import { reviewJob } from './repair/server/review-job.ts';
import { routes as repairRoutes } from './repair/server/routes.ts';
import { schema as repairSchema } from './repair/server/schema.ts';
import { routes as reportRoutes } from './reports/server/routes.ts';
import { schema as reportSchema } from './reports/server/schema.ts';
import { routes as salesRoutes } from './sales/server/routes.ts';
import { schema as salesSchema } from './sales/server/schema.ts';
import { integrityJob } from './support/server/health/data-integrity.ts';
import { prepareSupportStore } from './support/server/reports/report-tables.ts';
import { routes as supportRoutes } from './support/server/routes.ts';
import { schema as supportSchema } from './support/server/schema.ts';
import { routes as taxRoutes } from './tax/server/routes.ts';
import { schema as taxSchema } from './tax/server/schema.ts';
import { routes as taxCenterRoutes } from './tax-center/server/routes.ts';
import { schema as taxCenterSchema } from './tax-center/server/schema.ts';
import { cloudPunchJob } from './time/server/clock/cloud-punches.ts';
import { contractorRules } from './time/server/contractors.ts';
import { routes as timeRoutes } from './time/server/routes.ts';
import { schema as timeSchema } from './time/server/schema.ts';
import { schema as travelSchema } from './travel/server/schema.ts';

export const areas: Area[] = [
  {
    name: 'frame',
    schema: [...tenancySchema, installationSchema, requestKeySchema, languageModelSchema],
    routes: frameRoutes,
    jobs: [requestKeyJob],
  },
  { name: 'admin', schema: adminSchema, routes: adminRoutes, jobs: adminJobs },
  { name: 'ledger', schema: ledgerSchema, routes: ledgerRoutes },
  { name: 'parties', schema: partySchema, routes: partyRoutes },
  { name: 'inventory', schema: inventorySchema, routes: inventoryRoutes },
  { name: 'tax', schema: taxSchema, routes: taxRoutes },
  { name: 'checks', schema: checkSchema, routes: checkRoutes },
  { name: 'documents', schema: documentSchema, routes: documentRoutes },
  { name: 'sales', schema: salesSchema, routes: salesRoutes },
  { name: 'receivables', schema: receivablesSchema, routes: receivablesRoutes, jobs: receivablesJobs },
  { name: 'purchases', schema: purchasesSchema, routes: purchasesRoutes },
  { name: 'banking', schema: bankingSchema, routes: bankingRoutes, jobs: [revocationJob] },
  { name: 'matching', schema: matchingSchema, routes: matchingRoutes, connect: matchFeeds },
  { name: 'reconciliation', schema: reconciliationSchema, routes: reconciliationRoutes },
  { name: 'reports', schema: reportSchema, routes: reportRoutes },
  { name: 'repair', schema: repairSchema, routes: repairRoutes, jobs: [balanceRebuild, reviewJob] },
  { name: 'tax-center', schema: taxCenterSchema, routes: taxCenterRoutes },
  { name: 'consolidation', schema: consolidationSchema, routes: consolidationRoutes },
  { name: 'payroll', schema: payrollSchema, routes: payrollRoutes, connect: queuePaychecks },
  {
    name: 'automation',
    schema: automationSchema,
    routes: automationRoutes,
    jobs: [automatedJobs, templateJob, revenueJob],
  },
  { name: 'time', schema: timeSchema, routes: timeRoutes, jobs: [cloudPunchJob], callers: contractorRules },
  { name: 'law', schema: lawSchema },
  { name: 'travel', schema: travelSchema },
  { name: 'backup', schema: backupSchema, routes: backupRoutes, jobs: [backupJob] },
  {
    name: 'connectors',
    schema: connectorSchema,
    routes: connectorRoutes,
    jobs: [deliveryJob, historyJob],
    callers: apiKeyRules,
    webhooks: queueEvents,
  },
  { name: 'support', schema: supportSchema, routes: supportRoutes, jobs: [integrityJob], connect: prepareSupportStore },
  { name: 'practice', schema: practiceSchema, callers: remoteCallerRules },
];
