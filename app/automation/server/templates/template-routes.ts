/*
 * Connects the HTTP calls for memorized transactions with the functions that do the work. A
 * handler takes the company, the acting user, the id in the path and the body from the call and
 * passes them on; storing and reading goes to templates.ts, while making documents and moving
 * dates goes to processing.ts. What a handler returns becomes the answer, and the failure text of
 * its route is what the caller reads when something unexpected is thrown. The manual run is the
 * one handler with work of its own: it cuts the result down to what the caller may see.
 */
import { actorOf, authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import type { ProcessedNow } from '../../common/templates.ts';
import { advanceNextDate, createNow, processMemorizedTransactions, settleMissed } from './processing.ts';
import {
  changeTemplate,
  createTemplate,
  deleteTemplate,
  listTemplates,
  missingTemplate,
  readTemplate,
  readTemplateHistory,
  reorderTemplates,
} from './templates.ts';

const path = '/api/memorized-transactions';

/**
 * No path with a fixed word shares its method with a route on /:id of the same length, so
 * 'reorder' and 'process-now' cannot be taken for an id. A new GET, PUT or DELETE with one fixed
 * word would have the same shape as /:id.
 */
export const templateRoutes: Route[] = [
  {
    method: 'GET',
    path,
    failure: 'Failed to fetch memorized transactions',
    handle: ({ companyId, query }) => listTemplates(companyId, query),
  },
  {
    method: 'POST',
    path,
    failure: 'Failed to create memorized transaction',
    handle: async (call) => created(await createTemplate(authorOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: `${path}/reorder`,
    failure: 'Failed to reorder memorized transactions',
    // The answer does not tell which entries of the order were found; one that is no id still uses
    // up its position.
    handle: async ({ companyId, body }) => {
      await reorderTemplates(companyId, body.order);
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/process-now`,
    failure: 'Failed to process memorized transactions',
    handle: processNow,
  },
  {
    method: 'GET',
    path: `${path}/:id`,
    failure: 'Failed to fetch memorized transaction',
    handle: (call) => readTemplate(call.companyId, templateId(call)),
  },
  {
    method: 'PUT',
    path: `${path}/:id`,
    failure: 'Failed to update memorized transaction',
    // The body may hold a few fields alone, although this is a PUT: { days_in_advance: 1 } leaves
    // the rest as it was.
    handle: (call) => changeTemplate(call.companyId, actorOf(call), call.localUserId, templateId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/:id`,
    failure: 'Failed to delete memorized transaction',
    handle: async (call) => {
      await deleteTemplate(call.companyId, actorOf(call), templateId(call));
      return { message: 'Memorized transaction deleted successfully' };
    },
  },
  {
    method: 'GET',
    path: `${path}/:id/history`,
    failure: 'Failed to fetch history',
    handle: (call) => readTemplateHistory(call.companyId, templateId(call)),
  },
  {
    method: 'POST',
    path: `${path}/:id/create-now`,
    failure: 'Failed to create transaction',
    handle: (call) => createNow(authorOf(call), templateId(call), call.body),
  },
  {
    method: 'POST',
    path: `${path}/:id/missed`,
    failure: 'Failed to create what was missed',
    handle: (call) => settleMissed(authorOf(call), templateId(call), call.body.action),
  },
  {
    method: 'POST',
    path: `${path}/:id/advance-next-date`,
    failure: 'Failed to advance next date',
    // Makes no document: the body names one that a form has saved already, and the template moves
    // past the date that was expected.
    handle: async (call) => {
      const next_date = await advanceNextDate(call.companyId, templateId(call), call.body);
      return { message: 'Next date advanced successfully', next_date };
    },
  },
];

/**
 * Handlers call this after the module has loaded, so it may stand below the routes; processNow,
 * which the array refers to at once, has to be a hoisted function.
 */
const templateId = (call: CompanyCall) => pathId(call, missingTemplate);

/** Runs for all companies, but tells of no other than the caller's. Whoever comes for one company runs only that one. */
async function processNow({ companyId, boundCompanyId }: CompanyCall): Promise<ProcessedNow> {
  console.log('🔄 Manual trigger: Processing memorized transactions now...');
  const failures = await processMemorizedTransactions(boundCompanyId);
  // Items are cut down to three fields, so no other column of the template goes out with a
  // failure.
  const failed = failures
    .filter(({ item }) => item.company_id === companyId)
    .map(({ item: { id, template_name }, reason }) => ({ id, template_name, reason }));
  // Stays an empty string when nothing of this company failed, and that chooses the message of
  // success below.
  const names = failed.map(({ template_name, reason }) => `${template_name} (${reason})`).join(', ');
  return {
    message: names ? `Not created: ${names}` : 'Memorized transactions processed successfully',
    note: 'Check server console for details on what was created',
    failed,
  };
}
