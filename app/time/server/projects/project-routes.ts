/*
 * Ties the project addresses to the functions that do the work, handing each the caller's company
 * so that it stays within it. Checks and refusals are left to those functions; only the shape of
 * the answer is settled here.
 */
import { created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { listProjectEntries } from '../entries/entry-reads.ts';
import { archiveProject, changeProject, createProject, listProjects, missingProject, readProject } from './projects.ts';

export const projectRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/projects',
    failure: 'Failed to fetch projects',
    handle: ({ companyId, query }) => listProjects(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/projects/:id',
    failure: 'Failed to fetch project',
    handle: (call) => readProject(call.companyId, pathId(call, missingProject)),
  },
  {
    method: 'POST',
    path: '/api/projects',
    failure: 'Failed to create project',
    handle: async (call) => created(await createProject(call.companyId, call.localUserId, call.body)),
  },
  {
    method: 'PUT',
    path: '/api/projects/:id',
    failure: 'Failed to update project',
    handle: (call) => changeProject(call.companyId, pathId(call, missingProject), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/projects/:id',
    failure: 'Failed to delete project',
    handle: async (call) => {
      // Awaited so that an unknown project ends in its refusal before success is reported.
      await archiveProject(call.companyId, pathId(call, missingProject));
      return { success: true, message: 'Project archived' };
    },
  },
  {
    method: 'GET',
    path: '/api/projects/:id/time-entries',
    failure: 'Failed to fetch project time entries',
    // Does not look the project up first, so the `missingProject` refusal plays no part in this
    // route.
    handle: ({ companyId, params }) => listProjectEntries(companyId, readId(params.id)),
  },
];
