/*
 * Gathers the parts of the portal into one Area value: its schema sections, routes and timed jobs,
 * and its reactions to events elsewhere. The work itself is done in the modules imported here.
 * Through connect, the portal hands its own functions to the admin and receivables modules, which
 * can then call them when a company switches or something is paid for.
 */
import { whenCompanySwitches } from '../../admin/server/companies.ts';
import type { Area } from '../../frame/server/area.ts';
import { whenPaidFor } from '../../receivables/server/gateways/bookings.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { appointmentRoutes } from './appointments/appointment-routes.ts';
import { awaitedPaymentsJob, payAppointment } from './appointments/charges.ts';
import { enrolmentJob } from './appointments/plans.ts';
import { reminderJob } from './appointments/reminders.ts';
import { appointmentSchema } from './appointments/schema.ts';
import { cloudJob } from './cloud-job.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { recordRoutes } from './records/record-routes.ts';
import { followCompany } from './registration/portals.ts';
import { registrationRoutes } from './registration/registration-routes.ts';
import { registrationSchema } from './registration/schema.ts';
import { schema } from './schema.ts';

/**
 * The appointment sections stand last. They alter customers and subscription_plans without
 * creating them, so those tables must exist by then.
 */
export const area: Area = {
  name: 'portal',
  schema: [...schema, registrationSchema, ...appointmentSchema],
  routes: [...paymentRoutes, ...accountRoutes, ...recordRoutes, ...registrationRoutes, ...appointmentRoutes],
  jobs: [cloudJob, reminderJob, awaitedPaymentsJob, enrolmentJob],
  // Nothing is registered by importing this module; the two callbacks take effect only once
  // connect is called.
  connect() {
    whenCompanySwitches(followCompany);
    whenPaidFor(payAppointment);
  },
};
