import type { Area } from '../../frame/server/area.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { beforeYearCloses } from '../../ledger/server/year-end/reserved-income.ts';
import { accountSubtypeRoutes } from './account-subtype-routes.ts';
import { churchRoutes } from './church/church-routes.ts';
import { voidContributions } from './gifts/contributions.ts';
import { giftRoutes } from './gifts/gift-routes.ts';
import { givingRoutes } from './giving/giving-routes.ts';
import { sweepAllOnlineGiving } from './giving/giving-sync.ts';
import { programRoutes } from './program-routes.ts';
import { reportRoutes } from './reports/report-routes.ts';
import { reactivateRestrictions } from './restrictions/releases.ts';
import { closeRestrictedIncome } from './restrictions/restricted-closing.ts';
import { restrictionRoutes } from './restrictions/restriction-routes.ts';
import { schema } from './schema.ts';
import { statementRoutes } from './statements/statement-routes.ts';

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
  ],
  jobs: [{ name: 'online giving', schedule: '*/15 * * * *', run: sweepAllOnlineGiving }],
  edition: [
    { key: 'church', tables: ['ch_offering_batches'] },
    { key: 'nonprofit', tables: ['donor_restrictions'] },
  ],
  connect() {
    beforeYearCloses(closeRestrictedIncome);
    beforeEntriesGo(reactivateRestrictions);
    beforeEntriesGo(voidContributions);
  },
};
