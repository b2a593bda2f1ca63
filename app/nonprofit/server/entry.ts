/*
 * Describes the nonprofit area to the frame as one object: its schema, its routes gathered from
 * the feature folders, a recurring job and the tables listed for each edition. What other areas
 * need from it is handed over in connect(), which passes functions to banking, consolidation and
 * the ledger. This area imports their registration functions and gives them its own as callbacks,
 * so it takes part in closing a year or removing an entry without calling either itself.
 */
import { depositTogether } from '../../banking/server/joint-deposits.ts';
import { whenGroupBegins } from '../../consolidation/server/groups/groups.ts';
import type { Area } from '../../frame/server/area.ts';
import { offerChart } from '../../ledger/server/accounts/default-chart.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { beforeYearCloses } from '../../ledger/server/year-end/reserved-income.ts';
import { accountSubtypeRoutes } from './account-subtype-routes.ts';
import { chooseChart } from './charts.ts';
import { churchRoutes } from './church/church-routes.ts';
import { voidContributions } from './gifts/contributions.ts';
import { giftRoutes } from './gifts/gift-routes.ts';
import { givingRoutes } from './giving/giving-routes.ts';
import { sweepAllOnlineGiving } from './giving/giving-sync.ts';
import { nameGeneralFund } from './government/fund-groups.ts';
import { governmentRoutes } from './government/government-routes.ts';
import { programRoutes } from './program-routes.ts';
import { reportRoutes } from './reports/report-routes.ts';
import { reactivateRestrictions } from './restrictions/releases.ts';
import { closeRestrictedIncome } from './restrictions/restricted-closing.ts';
import { restrictionRoutes } from './restrictions/restriction-routes.ts';
import { schema } from './schema.ts';
import { statementRoutes } from './statements/statement-routes.ts';

/**
 * The cron pattern of the job means every quarter of an hour, on the hour and at 15, 30 and 45
 * minutes past.
 */
export const area: Area = {
  name: 'nonprofit',
  schema,
  routes: [
    ...accountSubtypeRoutes,
    ...programRoutes,
    ...restrictionRoutes,
    ...giftRoutes,
    ...churchRoutes,
    ...givingRoutes,
    ...reportRoutes,
    ...statementRoutes,
    ...governmentRoutes,
  ],
  jobs: [{ name: 'online giving', schedule: '*/15 * * * *', run: sweepAllOnlineGiving }],
  edition: [
    { key: 'church', tables: ['ch_offering_batches'] },
    { key: 'nonprofit', tables: ['donor_restrictions'] },
  ],
  // The query takes the company and then the first and last day, both included.
  connect() {
    // Counted on a Sunday, deposited within days of it: the day of the entries is that of the count.
    depositTogether(
      'offering',
      'SELECT id FROM ch_offering_batches WHERE company_id = $1 AND batch_date BETWEEN $2 AND $3',
    );
    offerChart(chooseChart);
    whenGroupBegins(nameGeneralFund);
    beforeYearCloses(closeRestrictedIncome);
    beforeEntriesGo(reactivateRestrictions);
    // Marks the gifts of voided entries, so that they drop out of sums such as the progress of a
    // pledge.
    beforeEntriesGo(voidContributions);
  },
};
