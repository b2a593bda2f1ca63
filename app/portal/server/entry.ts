import { whenCompanySwitches } from '../../admin/server/companies.ts';
import type { Area } from '../../frame/server/area.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { cloudJob } from './cloud-job.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { recordRoutes } from './records/record-routes.ts';
import { followCompany } from './registration/portals.ts';
import { registrationRoutes } from './registration/registration-routes.ts';
import { registrationSchema } from './registration/schema.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'portal',
  schema: [...schema, registrationSchema],
  routes: [...paymentRoutes, ...accountRoutes, ...recordRoutes, ...registrationRoutes],
  jobs: [cloudJob],
  connect() {
    whenCompanySwitches(followCompany);
  },
};
