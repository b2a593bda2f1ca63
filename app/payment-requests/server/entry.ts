/*
 * Joins payment requests to the rest of the server: area hands over the schema and both route
 * lists, and connect registers what banking, the ledger and the company switch call back later.
 */
import { whenCompanySwitches } from '../../admin/server/companies.ts';
import { addTransferOwner } from '../../banking/server/transfers/transfer-owners.ts';
import type { Area } from '../../frame/server/area.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { releaseRequests } from './payment/payment-entry.ts';
import { zellePayments } from './payment/zelle-payment.ts';
import { portalRoutes } from './portal/portal-routes.ts';
import { followCompany } from './portal/portal-sync.ts';
import { requestRoutes } from './requests/request-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'payment-requests',
  schema,
  routes: [...requestRoutes, ...portalRoutes],
  connect() {
    addTransferOwner(zellePayments);
    // recordPayment refuses a request that has an entry, so a voided entry must first let go of
    // it.
    beforeEntriesGo(releaseRequests);
    whenCompanySwitches(followCompany);
  },
};
