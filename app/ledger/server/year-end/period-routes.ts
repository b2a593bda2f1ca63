// Lock date and fiscal years.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { isDateInClosedYear } from './closings.ts';
import { isDateLocked, readLockDateState, setLockDate } from './period-lock.ts';
import { closeFiscalYear, listClosings, previewUnclosedYears, reopenClosedYear } from './year-end.ts';

/**
 * Checks here cover only the shape of a request. The rules for years and locks sit in the
 * functions that are called, and these refuse by throwing.
 */
export const periodRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/settings/lock-date',
    failure: 'Failed to fetch lock date',
    handle: ({ companyId }) => readLockDateState(companyId),
  },
  {
    method: 'PUT',
    path: '/api/settings/lock-date',
    failure: 'Failed to set lock date',
    writes: 'ownRule',
    handle: async ({ companyId, user, body, ip }) => {
      // A request that says nothing must not open the locked periods.
      const { lock_date: given } = fieldsOf(body);
      // An explicit null asks for removal. A field that is left out is undefined, neither null nor
      // a string, and is refused here.
      if (given !== null && typeof given !== 'string')
        throw badRequest('lock_date must be a date, or null to remove the lock');
      // The answer below is built from what setLockDate returns, not from what the request gave.
      const { lock_date } = await transaction((client) =>
        setLockDate(client, companyId, user.id, given, { source: 'settings', ip }),
      );
      const message = lock_date ? `Financial lock date set to ${lock_date}` : 'Financial lock date removed';
      return { success: true, message, lock_date };
    },
  },
  {
    method: 'GET',
    path: '/api/accounting/fiscal-year-closings',
    failure: 'Failed to fetch fiscal year closings',
    handle: ({ companyId }) => listClosings(companyId),
  },
  {
    method: 'GET',
    path: '/api/accounting/unclosed-years-preview',
    handle: ({ companyId }) => previewUnclosedYears(companyId),
  },
  {
    method: 'GET',
    path: '/api/accounting/check-closed-year',
    handle: async ({ companyId, query }) => {
      if (!query.date) throw badRequest('Date is required');
      // Neither lookup needs the other's result, so they run side by side. A day can be closed,
      // locked, both or neither.
      const [closedYear, isLocked] = await Promise.all([
        isDateInClosedYear(database, companyId, query.date),
        isDateLocked(companyId, query.date),
      ]);
      return { isClosedYear: closedYear !== null, closedYear, isLocked };
    },
  },
  {
    method: 'POST',
    path: '/api/accounting/close-year',
    failure: 'Failed to close fiscal year',
    handle: async (call) => {
      // Both values go on unchecked: closeFiscalYear refuses an end that is no calendar date, and
      // turns missing notes into null.
      const { fiscalYearEnd, notes } = call.body;
      const closed = await closeFiscalYear(call.companyId, actorOf(call), fiscalYearEnd, notes);
      return { success: true, message: `Fiscal year ${fiscalYearEnd} closed successfully`, fiscalYearEnd, ...closed };
    },
  },
  {
    method: 'DELETE',
    path: '/api/accounting/close-year/:fiscalYearEnd',
    failure: 'Failed to reopen fiscal year',
    handle: async (call) => {
      // A full timestamp is accepted too: '2023-12-31T00:00:00.000Z' is cut to '2023-12-31'.
      const yearEnd = call.params.fiscalYearEnd!.slice(0, 10);
      // Text that is no date gets the same answer as a day on which no closing ends.
      if (!isCalendarDate(yearEnd)) throw notFound('Fiscal year closing not found');
      await reopenClosedYear(call.companyId, yearEnd);
      return { success: true, message: `Fiscal year ${yearEnd} reopened successfully` };
    },
  },
  {
    method: 'POST',
    path: '/api/year-end/reopen/:year',
    failure: 'Failed to reopen fiscal year',
    handle: async (call) => {
      const closings = await listClosings(call.companyId);
      // The hyphen makes the year match whole, so '202' does not find 2023. Closings come latest
      // end first: with ends on 2023-06-30 and 2023-12-31, the year 2023 reopens the one of
      // December.
      const closing = closings.find(({ fiscal_year_end }) => fiscal_year_end.startsWith(`${call.params.year}-`));
      if (!closing) throw notFound('Fiscal year closing not found');
      return { success: true, ...(await reopenClosedYear(call.companyId, closing.fiscal_year_end)) };
    },
  },
];
