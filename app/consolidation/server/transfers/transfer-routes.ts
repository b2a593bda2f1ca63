/*
 * Maps the requests for recording, reading and voiding a transfer to the functions that do the
 * work. There are no checks of access here beyond being signed in; those functions make them, so a
 * new route needs its own.
 */
import { created, pathId, type Route } from '../../../frame/server/routes.ts';
import { readTransfer, recordTransfer, voidTransfer } from './transfers.ts';

export const transferRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/consolidation/transfers',
    access: 'signedIn',
    failure: 'Failed to record transfer',
    handle: async (call) => created(await recordTransfer(call)),
  },
  {
    method: 'GET',
    path: '/api/consolidation/transfers/:id',
    access: 'signedIn',
    failure: 'Failed to load transfer',
    handle: (call) => readTransfer(call, pathId(call, 'Transfer not found')),
  },
  {
    method: 'POST',
    path: '/api/consolidation/transfers/:id/void',
    access: 'signedIn',
    failure: 'Failed to void transfer',
    handle: (call) => voidTransfer(call, pathId(call, 'Transfer not found')),
  },
];
