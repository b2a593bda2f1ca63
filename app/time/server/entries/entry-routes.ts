/*
 * Maps the HTTP calls for recorded hours, timers and billing to the functions that do the work,
 * and shapes their results into the answers. Reads pass the caller's company id to the queries, so
 * the company never comes from the request's own parameters. Changes to entries and timers go
 * through `timekeeperOf`, which turns the call into the person acting. The handlers hold no rules
 * about hours themselves: a refusal thrown further down passes through them untouched.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { billEntries, markInvoiced } from './billing.ts';
import { listActiveTimers, listEntries, listUnbilled, readEntry, readTimesheet } from './entry-reads.ts';
import { changeEntry, createEntry, missingOpenEntry, removeEntry, timekeeperOf } from './time-entries.ts';
import { startTimer, stopAllTimers, stopTimer } from './timers.ts';

/** Whoever writes invoices, which contractors don't. */
const roles = ['manager', 'accountant', 'bookkeeper'];

/**
 * Only the two routes that put hours on invoices carry `roles`. Neither path is among the writes
 * in `contractorRules`, so a new billing route needs the same care in both places.
 */
export const entryRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/time-entries',
    handle: ({ companyId, query }) => listEntries(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/time-entries/timesheet',
    handle: async ({ companyId, query }) => ({ timesheet: await readTimesheet(companyId, query) }),
  },
  {
    method: 'GET',
    path: '/api/time-entries/unbilled/:customerId',
    // An id that can't be read is passed on as null and gives an empty list, not an error.
    handle: async ({ companyId, params }) => ({
      timeEntries: await listUnbilled(companyId, readId(params.customerId)),
    }),
  },
  {
    method: 'GET',
    path: '/api/time-entries/:id',
    // The same words as in `readEntry`.
    handle: (call) => readEntry(call.companyId, pathId(call, 'Time entry not found')),
  },
  {
    method: 'POST',
    path: '/api/time-entries',
    handle: async (call) => ({ timeEntry: await createEntry(timekeeperOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/time-entries/:id',
    handle: async (call) => ({
      timeEntry: await changeEntry(timekeeperOf(call), pathId(call, missingOpenEntry), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/time-entries/:id',
    handle: async (call) => {
      // Awaited before the answer, so that a failed removal is never reported as a success.
      await removeEntry(timekeeperOf(call), pathId(call, missingOpenEntry));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/time-entries/timer/active',
    // The user is the caller; no parameter asks for somebody else's timers.
    handle: async ({ companyId, user }) => ({ activeTimers: await listActiveTimers(companyId, user.id) }),
  },
  {
    method: 'POST',
    path: '/api/time-entries/timer/start',
    handle: async (call) => ({ entry: await startTimer(timekeeperOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/time-entries/timer/stop-all',
    handle: async (call) => {
      const count = await stopAllTimers(timekeeperOf(call));
      return { message: `Stopped ${count} active timer(s)`, count };
    },
  },
  {
    method: 'PUT',
    path: '/api/time-entries/timer/:id/stop',
    handle: async (call) => ({
      timeEntry: await stopTimer(timekeeperOf(call), pathId(call, 'Timer not found or already stopped'), call.body),
    }),
  },
  {
    method: 'POST',
    path: '/api/time-entries/mark-invoiced',
    roles,
    // `updated` can be smaller than the number of ids sent, because `markInvoiced` passes over
    // what doesn't fit the invoice. The returned entries tell which ones were taken.
    handle: async ({ companyId, body }) => {
      const timeEntries = await markInvoiced(companyId, body);
      return { updated: timeEntries.length, timeEntries };
    },
  },
  {
    method: 'POST',
    path: '/api/time-entries/create-invoice',
    roles,
    // Takes the author and not just the company, as the draft invoice is inserted in that person's
    // name.
    handle: (call) => billEntries(authorOf(call), call.body),
  },
];
