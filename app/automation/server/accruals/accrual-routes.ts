/*
 * Maps the HTTP calls for accrual schedules to the functions that do the work, and shapes their
 * answers. The handlers read the company, and where needed the author, from the call and pass the
 * body on unread, so its checks belong to those functions. A bad id in the path is refused before
 * anything else is done, except for the history.
 */
import { readDate } from '../../../frame/common/body-columns.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { postAccruals, reverseLatestPosting } from './accrual-posting.ts';
import {
  changeSchedule,
  createSchedule,
  deleteSchedule,
  listPostings,
  listSchedules,
  missingSchedule,
  previewPostings,
} from './accruals.ts';

const path = '/api/accrual-schedules';

export const accrualRoutes: Route[] = [
  { method: 'GET', path, handle: async ({ companyId }) => ({ schedules: await listSchedules(companyId) }) },
  {
    method: 'POST',
    path,
    handle: async (call) =>
      created({ message: 'Accrual schedule created', schedule: await createSchedule(authorOf(call), call.body) }),
  },
  {
    method: 'GET',
    path: `${path}/preview`,
    // No date, or an empty one, means today. One that can't be read is refused, not replaced by
    // today.
    handle: ({ companyId, query }) => {
      const day = query.asOfDate ? readDate(query.asOfDate) : todayLocal();
      if (!day) throw badRequest('asOfDate must be a date');
      return previewPostings(companyId, day);
    },
  },
  { method: 'POST', path: `${path}/post`, handle: (call) => postAccruals(authorOf(call), call.body) },
  {
    method: 'PUT',
    path: `${path}/:id`,
    handle: async (call) => {
      const schedule = await changeSchedule(call.companyId, scheduleId(call), call.body);
      return { message: 'Schedule updated', schedule };
    },
  },
  {
    method: 'DELETE',
    path: `${path}/:id`,
    handle: async (call) => {
      await deleteSchedule(call.companyId, scheduleId(call));
      return { message: 'Schedule deleted' };
    },
  },
  {
    method: 'GET',
    path: `${path}/:id/history`,
    // An unreadable id becomes 0, which the serial ids never reach, so it matches no schedule.
    handle: async (call) => ({ history: await listPostings(call.companyId, readId(call.params.id) ?? 0) }),
  },
  {
    method: 'POST',
    path: `${path}/:id/reverse`,
    // The `transaction_id` in the answer is the new reversing entry; the one in the body names the
    // posting to be taken back.
    handle: async (call) => {
      const { id, reopenedYears } = await reverseLatestPosting(authorOf(call), scheduleId(call), call.body);
      return { message: 'Reversing entry created', transaction_id: id, reopenedYears };
    },
  },
];

/**
 * Declared after the routes that use it, which works because handlers run only once the module has
 * loaded.
 */
const scheduleId = (call: CompanyCall) => pathId(call, missingSchedule);
