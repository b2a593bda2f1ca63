/*
 * Builds the list of HTTP routes under /api/accountant and ties each method and path to the
 * function that answers it. Small builders make the regular entries: they add the prefix, set who
 * may write, and read the id or wrap the result before or after the handler runs. Routes that need
 * another write rule or their own handling stand in the list as plain objects. Where a company is
 * taken from the query, companyToRead settles it first, and the handler gets only its result.
 */
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { requireUser } from './clients.ts';
import { readDashboard } from './dashboard.ts';
import { listMessages, markMessageRead, sendMessage } from './messages.ts';
import { changeNote, createNote, listNotes, missingNote, resolveNote } from './notes.ts';
import { deleteOwn } from './own-rows.ts';
import { readAuditTrail, readTrialBalance, reviewReconciliations } from './review.ts';
import { readReviewQueue, reviewEntry } from './review-queue.ts';
import { reviewStatements } from './statement-review.ts';
import { changeTask, createTask, listTasks, missingTask } from './tasks.ts';
import { readTaxPlan } from './tax-planning.ts';
import { applyTemplate } from './template-applying.ts';
import { changeTemplate, createTemplate, deleteTemplate, listTemplates, missingTemplate } from './templates.ts';
import { changeTimeEntry, createTimeEntry, listTimeEntries, missingTimeEntry } from './time-entries.ts';
import { changeConnection, createConnection, listConnections, missingConnection } from './vpn-connections.ts';
import { createFolder, listWorkingPapers } from './working-papers.ts';

/**
 * Sets no writes, as reading needs no such rule. The handler's result is returned unchanged.
 */
const read = (path: string, handle: (call: CompanyCall) => unknown): Route => ({
  method: 'GET',
  path: `/api/accountant/${path}`,
  handle,
});

/** Records of one's own: whoever may only look at the open company's books keeps them, too. */
const create = (path: string, handle: (call: CompanyCall) => Promise<unknown>): Route => ({
  method: 'POST',
  path: `/api/accountant/${path}`,
  writes: 'viewersToo',
  // The result is awaited first, so a refusal thrown by the handler passes on and is never marked
  // as created.
  handle: async (call) => created(await handle(call)),
});

/**
 * The missing text is used when the path's id is read. Modules export it so that their own lookup
 * can refuse in the same words.
 */
const changeOwn = (
  method: 'PUT' | 'PATCH',
  path: string,
  missing: string,
  handle: (call: CompanyCall, id: number) => unknown,
): Route => ({
  method,
  path: `/api/accountant/${path}/:id`,
  writes: 'viewersToo',
  handle: (call) => handle(call, pathId(call, missing)),
});

/**
 * The table's name is a literal from the list below and must never come from a request. The user's
 * id goes to deleteOwn along with the record's.
 */
const remove = (path: string, table: string): Route => ({
  method: 'DELETE',
  path: `/api/accountant/${path}/:id`,
  writes: 'viewersToo',
  handle: (call) => deleteOwn(table, requireUser(call), readId(call.params.id)),
});

/**
 * Builder calls give the path without the prefix, while plain objects must spell out
 * /api/accountant themselves.
 */
export const workspaceRoutes: Route[] = [
  read('dashboard', readDashboard),

  read('templates', listTemplates),
  create('templates', createTemplate),
  changeOwn('PUT', 'templates', missingTemplate, changeTemplate),
  {
    method: 'DELETE',
    path: '/api/accountant/templates/:id',
    writes: 'viewersToo',
    // Doesn't use remove, because deleteTemplate has to tell system templates apart and refuse
    // them with a message of their own.
    handle: (call) => deleteTemplate(call, pathId(call, missingTemplate)),
  },
  {
    method: 'POST',
    path: '/api/accountant/templates/:id/apply',
    // What counts is the caller's role in the chosen company.
    writes: 'ownRule',
    // The id in the path is the template's; the company to post in comes from the body. The result
    // isn't wrapped in created, unlike that of the create routes.
    handle: (call) => applyTemplate(call, pathId(call, missingTemplate)),
  },

  read('notes', listNotes),
  create('notes', createNote),
  changeOwn('PUT', 'notes', missingNote, changeNote),
  changeOwn('PATCH', 'notes', missingNote, resolveNote),
  remove('notes', 'client_notes'),

  read('tasks', listTasks),
  create('tasks', createTask),
  changeOwn('PUT', 'tasks', missingTask, changeTask),
  remove('tasks', 'accountant_tasks'),

  read('trial-balance', readTrialBalance),
  read('bank-rec-review', reviewReconciliations),
  read('audit-trail', readAuditTrail),
  read('statement-review', async (call) => reviewStatements(await companyToRead(call, call.query.companyId))),
  read('je-review-queue', readReviewQueue),
  {
    method: 'PATCH',
    path: '/api/accountant/je-review/:id',
    // No writes is set, so the exception that lets viewers keep records of their own isn't claimed
    // for this route.
    handle: (call) => reviewEntry(call, pathId(call, 'Transaction not found')),
  },

  read('vpn-connections', listConnections),
  create('vpn-connections', createConnection),
  changeOwn('PUT', 'vpn-connections', missingConnection, changeConnection),
  remove('vpn-connections', 'vpn_connections'),

  read('working-papers', listWorkingPapers),
  create('working-paper-folders', createFolder),

  read('tax-planning', async (call) => {
    // Without a readable year the current one is used: a local date of 2024-03-05 gives '2024' and
    // so 2024. Although this is a GET, the first call for a company and year stores an estimate,
    // so a year asked for by chance leaves a row behind.
    const taxYear = readId(call.query.taxYear) ?? Number(todayLocal().slice(0, 4));
    return readTaxPlan(await companyToRead(call, call.query.companyId), taxYear);
  }),

  read('messages', listMessages),
  create('messages', sendMessage),
  {
    method: 'PATCH',
    path: '/api/accountant/messages/:id/read',
    writes: 'viewersToo',
    handle: markMessageRead,
  },

  read('time-entries', listTimeEntries),
  create('time-entries', createTimeEntry),
  changeOwn('PUT', 'time-entries', missingTimeEntry, changeTimeEntry),
  remove('time-entries', 'accountant_time_entries'),
];
