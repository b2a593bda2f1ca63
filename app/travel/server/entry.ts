/*
 * Describes the travel area to the frame as one object: its schema, a flat list of routes from six
 * modules, and its edition. Calling connect registers two callbacks, through which the parties and
 * imports code reaches bookings without importing them.
 */
import type { Area } from '../../frame/server/area.ts';
import { beforeBatchGoes } from '../../imports/server/batches/undo.ts';
import { followRepPercent } from '../../parties/server/sales-reps.ts';
import { bookingRoutes } from './bookings/booking-routes.ts';
import { applyAgentPercent } from './bookings/bookings.ts';
import { historyRoutes } from './history/history-routes.ts';
import { releaseBatch } from './history/synthesis.ts';
import { payoutRoutes } from './payouts/payout-routes.ts';
import { reportRoutes } from './reports/reports.ts';
import { scanRoutes } from './scanning/confirmation.ts';
import { schema } from './schema.ts';
import { supplierRoutes } from './suppliers/supplier-routes.ts';

export const area: Area = {
  name: 'travel',
  schema,
  routes: [...supplierRoutes, ...bookingRoutes, ...payoutRoutes, ...reportRoutes, ...scanRoutes, ...historyRoutes],
  edition: { key: 'travel_agency', tables: ['travel_bookings'] },
  // Nothing is registered when the module loads; both hooks exist only after this call.
  connect() {
    followRepPercent(applyAgentPercent);
    beforeBatchGoes(releaseBatch);
  },
};
