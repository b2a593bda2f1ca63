/*
 * Maps the HTTP calls under one base path to the functions that read, change and run automated
 * jobs. Handlers get the company from the call and take the job's id from the path, so a job is
 * looked up within that company. The text in failure belongs to its route, while refusals come
 * from the functions called.
 */
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { configureJob, listJobs, missingJob, readJob, readRuns, toggleJob } from './automated-jobs.ts';
import { runJobNow } from './run-jobs.ts';

const jobId = (call: CompanyCall) => pathId(call, missingJob);

const base = '/api/automated-jobs';

export const jobRoutes: Route[] = [
  {
    method: 'GET',
    path: base,
    failure: 'Failed to fetch automated jobs',
    handle: ({ companyId }) => listJobs(companyId),
  },
  {
    method: 'GET',
    path: `${base}/:id`,
    failure: 'Failed to fetch automated job',
    handle: async (call) => {
      const job = await readJob(call.companyId, jobId(call));
      // The history waits for readJob, so an id that isn't the company's ends there.
      return { job, history: await readRuns(call.companyId, job.id) };
    },
  },
  {
    method: 'GET',
    path: `${base}/:id/history`,
    failure: 'Failed to fetch job history',
    handle: (call) => readRuns(call.companyId, jobId(call), call.query.limit),
  },
  {
    method: 'POST',
    path: `${base}/:id/toggle`,
    failure: 'Failed to toggle automated job',
    handle: async (call) => {
      const job = await toggleJob(call, jobId(call));
      // The message follows the state after the toggle.
      return { job, message: job.is_enabled ? 'Job enabled' : 'Job disabled' };
    },
  },
  {
    method: 'PUT',
    path: `${base}/:id`,
    failure: 'Failed to update automated job',
    handle: (call) => configureJob(call, jobId(call)),
  },
  {
    method: 'POST',
    path: `${base}/:id/run`,
    failure: 'Failed to run automated job',
    handle: (call) => runJobNow(call, jobId(call)),
  },
];
