/*
 * Maps the HTTP calls of the month-end close onto the functions that read or change months, tasks
 * and templates. Handlers that write pass the author made from the call, while handlers that only
 * name a company pass its id. Months travel as the text found in the path or query, and numeric
 * ids go through idOf first. What the checks need to read is built anew from each call, so nothing
 * is shared between requests.
 */
import { type CfoCenterCall, forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { boardroomSources } from '../../../cfo/server/report-sources.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type Call, readId } from '../../../frame/server/routes.ts';
import { getClose } from './close-state.ts';
import { getHistory } from './history.ts';
import { type CloseOptions, lockPeriod, reopenPeriod } from './lock.ts';
import { applyTemplatesToPeriod } from './periods.ts';
import { updateTask } from './tasks.ts';
import { createTemplate, listTemplates, updateTemplate } from './templates.ts';

const optionsOf = (call: CfoCenterCall): CloseOptions => ({
  sources: boardroomSources(call),
  cfoCenterAccess: call.cfoCenterAccess,
});

/**
 * The name serves only the message: a bad id on the task route gives "Invalid task id". Throwing
 * here means that updateTask and updateTemplate get a number, not null.
 */
function idOf(call: Call, name: string): number {
  const id = readId(call.params.id);
  if (id === null) throw badRequest(`Invalid ${name} id`);
  return id;
}

export const closeRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/close',
    failure: 'Failed to load the month-end close',
    // The period is optional here; getClose picks a default month when the query has none.
    handle: (call) => getClose(call.companyId, call.query.period, boardroomSources(call)),
  },
  {
    method: 'GET',
    path: '/api/cfo/close/history',
    failure: 'Failed to load the close history',
    handle: ({ companyId }) => getHistory(companyId),
  },
  {
    method: 'POST',
    path: '/api/cfo/close/:period/lock',
    failure: 'Failed to lock the month',
    handle: (call) => lockPeriod(authorOf(call), call.params.period!, optionsOf(call)),
  },
  {
    method: 'POST',
    path: '/api/cfo/close/:period/reopen',
    failure: 'Failed to reopen the month',
    handle: (call) => reopenPeriod(authorOf(call), call.params.period!, call.body, optionsOf(call)),
  },
  {
    method: 'POST',
    path: '/api/cfo/close/:period/apply-templates',
    failure: 'Failed to apply the template',
    handle: async (call) => {
      // Must finish before getClose runs, so that the tasks just added are checked and counted in
      // the state sent back beside their number.
      const added = await applyTemplatesToPeriod(authorOf(call), call.params.period!);
      return { added, ...(await getClose(call.companyId, call.params.period, boardroomSources(call))) };
    },
  },
  {
    method: 'PUT',
    path: '/api/cfo/close/tasks/:id',
    failure: 'Failed to update the close task',
    handle: (call) => updateTask(authorOf(call), idOf(call, 'task'), call.body, boardroomSources(call)),
  },
  {
    method: 'GET',
    path: '/api/cfo/close/templates',
    failure: 'Failed to load the checklist template',
    handle: ({ companyId }) => listTemplates(companyId),
  },
  {
    method: 'POST',
    path: '/api/cfo/close/templates',
    failure: 'Failed to add the template task',
    handle: (call) => createTemplate(authorOf(call), call.body),
  },
  {
    method: 'PUT',
    path: '/api/cfo/close/templates/:id',
    failure: 'Failed to update the template task',
    handle: (call) => updateTemplate(authorOf(call), idOf(call, 'template'), call.body),
  },
]);
