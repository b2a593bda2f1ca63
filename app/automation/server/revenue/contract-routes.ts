/*
 * Maps the HTTP calls for revenue recognition to the functions that handle contracts, milestones,
 * posting and the dashboard. The handlers take ids from the path, settle defaults and odd input,
 * and pass on the company or, where the author matters, the author. Readings made of one query go
 * to the database directly or through a snapshot, while changes get no client from here. Each
 * route also carries the message for its failure.
 */
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database, readSnapshot } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import {
  changeContract,
  completeMilestone,
  createContract,
  deleteContract,
  listContracts,
  readContract,
  readSchedule,
  reopenMilestone,
} from './contracts.ts';
import { readDashboard } from './dashboard.ts';
import { noContract } from './planning.ts';
import { postDueRevenue, readPending } from './posting.ts';

const contractId = (call: CompanyCall) => pathId(call, noContract);
/**
 * The common start of the paths; the full ones are put together when the module loads.
 */
const path = '/api/revenue-recognition';

export const contractRoutes: Route[] = [
  {
    method: 'GET',
    path: `${path}/contracts`,
    failure: 'Failed to fetch contracts',
    handle: ({ companyId, query }) => listContracts(database, companyId, query.status),
  },
  {
    method: 'GET',
    path: `${path}/contracts/:id`,
    failure: 'Failed to fetch contract',
    // The reading gets the snapshot's client, so whatever it queries goes through that one client.
    handle: (call) => readSnapshot((client) => readContract(client, call.companyId, contractId(call))),
  },
  {
    method: 'POST',
    path: `${path}/contracts`,
    failure: 'Failed to create contract',
    handle: async (call) => created(await createContract(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: `${path}/contracts/:id`,
    failure: 'Failed to update contract',
    handle: (call) => changeContract(authorOf(call), contractId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/contracts/:id`,
    failure: 'Failed to delete contract',
    handle: async (call) => {
      await deleteContract(authorOf(call), contractId(call));
      return { message: 'Contract deleted' };
    },
  },
  {
    method: 'GET',
    path: `${path}/contracts/:id/schedule`,
    failure: 'Failed to fetch schedule',
    handle: async (call) => {
      // An id that can't be read gives an empty schedule here, where the other contract routes use
      // pathId with its message.
      const id = readId(call.params.id);
      return { entries: id === null ? [] : await readSchedule(database, call.companyId, id) };
    },
  },
  {
    method: 'GET',
    path: `${path}/pending`,
    failure: 'Failed to fetch pending entries',
    handle: ({ companyId, query }) => {
      // A missing or empty date means today. One that was sent must be a real calendar date, or
      // the request is refused before anything is read.
      const asOfDate = query.asOfDate || todayLocal();
      if (!isCalendarDate(asOfDate)) throw badRequest('asOfDate is no valid date');
      return readPending(database, companyId, asOfDate);
    },
  },
  {
    method: 'POST',
    path: `${path}/post`,
    failure: 'Failed to post recognition entries',
    handle: (call) => {
      const { contract_ids, post_all } = fieldsOf(call.body);
      // Just the value true counts, not a text such as "true". It comes before the list, so
      // contract_ids is ignored then, and null is passed in place of ids.
      if (post_all === true) return postDueRevenue(authorOf(call), null);
      if (!Array.isArray(contract_ids)) throw badRequest('Choose the contracts whose revenue is to be posted');
      // Ids that can't be read are dropped without a refusal. If none is left, the empty list is
      // passed on, which is not the same as the null above.
      const ids = contract_ids.map(readId).filter((id) => id !== null);
      return postDueRevenue(authorOf(call), ids);
    },
  },
  {
    method: 'POST',
    path: `${path}/milestones/:id/complete`,
    failure: 'Failed to complete milestone',
    handle: async (call) => {
      const id = pathId(call, 'Milestone not found');
      const { completed_date } = fieldsOf(call.body);
      // An empty date is passed as null, and any other value goes on as it came, unchecked here.
      // The company is enough for this call, while reopening also takes the author.
      await completeMilestone(call.companyId, id, isEmptyField(completed_date) ? null : completed_date);
      return { message: 'Milestone completed', milestone_id: id };
    },
  },
  {
    method: 'DELETE',
    path: `${path}/milestones/:id/complete`,
    failure: 'Failed to open the milestone again',
    handle: async (call) => {
      const id = pathId(call, 'Milestone not found');
      // Answered just after the reopening has succeeded, with the id that was read from the path.
      await reopenMilestone(authorOf(call), id);
      return { message: 'Milestone is open again', milestone_id: id };
    },
  },
  {
    method: 'GET',
    path: `${path}/dashboard`,
    failure: 'Failed to fetch dashboard',
    // As with a single contract, the dashboard is read through the client of one snapshot.
    handle: ({ companyId }) => readSnapshot((client) => readDashboard(client, companyId)),
  },
];
