/*
 * Ties the HTTP calls under one base path to the functions that keep memorized reports and their
 * folders. A handler boils its call down to a Keeper, takes the id from the path and hands the
 * body on unread, so that checks of fields and rights happen behind it. What is decided here is
 * the shape of the answer: new rows go out through created, deletions answer with a short message.
 */
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  changeFolder,
  changeReport,
  createFolder,
  createReport,
  deleteFolder,
  deleteReport,
  type Keeper,
  listReports,
  readReport,
  touchReport,
} from './memorized-reports.ts';

/**
 * The role counts only through mayShare, and any role but 'viewer' gets it, a new one too.
 */
const keeperOf = ({ companyId, localUserId, userRole }: CompanyCall): Keeper => ({
  companyId,
  userId: localUserId,
  mayShare: userRole !== 'viewer',
});

const reportId = (call: CompanyCall) => pathId(call, 'Memorized report not found');
const folderId = (call: CompanyCall) => pathId(call, 'Folder not found');

const base = '/api/memorized-reports';

export const memorizedReportRoutes: Route[] = [
  { method: 'GET', path: base, handle: (call) => listReports(keeperOf(call)) },
  { method: 'GET', path: `${base}/:id`, handle: (call) => readReport(keeperOf(call), reportId(call)) },
  {
    method: 'POST',
    path: base,
    writes: 'ownRule',
    handle: async (call) => created(await createReport(keeperOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: `${base}/:id`,
    writes: 'ownRule',
    handle: (call) => changeReport(keeperOf(call), reportId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${base}/:id`,
    writes: 'ownRule',
    handle: async (call) => {
      await deleteReport(keeperOf(call), reportId(call));
      return { message: 'Deleted' };
    },
  },
  {
    method: 'POST',
    path: `${base}/:id/touch`,
    writes: 'viewersToo',
    // Uses the words with which touchReport itself refuses a report that the caller can't see.
    handle: (call) => touchReport(keeperOf(call), pathId(call, 'Not found')),
  },
  {
    method: 'POST',
    path: `${base}/folders`,
    writes: 'ownRule',
    handle: async (call) => created(await createFolder(keeperOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: `${base}/folders/:id`,
    writes: 'ownRule',
    handle: (call) => changeFolder(keeperOf(call), folderId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${base}/folders/:id`,
    writes: 'ownRule',
    handle: async (call) => {
      await deleteFolder(keeperOf(call), folderId(call));
      return { message: 'Deleted' };
    },
  },
];
