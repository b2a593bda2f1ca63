/*
 * Maps the HTTP requests of the construction area to the functions that answer them. A handler
 * takes the company, the path's id and the body from the call and leaves the rules to the job,
 * cost and billing functions. Reads pass the company's id straight on. New cost codes and jobs go
 * through saveOnce, pay applications and the release of retainage through postOnce, and changes
 * through a plain transaction; each of these wrappers supplies the client on which the function
 * does its writes.
 */
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { authorOf } from '../../frame/server/audit.ts';
import { transaction } from '../../frame/server/database.ts';
import { answerPdf } from '../../frame/server/downloads.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { postOnce } from '../../ledger/server/journal/balances.ts';
import { timekeeperOf } from '../../time/server/entries/time-entries.ts';
import { drawPayApp } from './billing/g703.ts';
import { createPayApp, readNextTemplate } from './billing/pay-apps.ts';
import { releaseRetainage } from './billing/retainage.ts';
import { createCostCode, listCostCodes, seedCostCodes } from './jobs/cost-codes.ts';
import { listCostEntries, listJobs, readCosting, tagBill, tagHours } from './jobs/job-costs.ts';
import { changeJob, createJob } from './jobs/jobs.ts';

/**
 * For paths whose :id is a job. Bills and pay applications call pathId with a message of their
 * own.
 */
const jobId = (call: CompanyCall) => pathId(call, 'Job not found');

export const constructionRoutes: Route[] = [
  { method: 'GET', path: '/api/construction/cost-codes', handle: ({ companyId }) => listCostCodes(companyId) },
  {
    method: 'POST',
    path: '/api/construction/cost-codes',
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => createCostCode(client, call.companyId, call.body))),
  },
  {
    method: 'POST',
    path: '/api/construction/cost-codes/seed-defaults',
    // Needs no saveOnce, because codes that exist are skipped and a repeated request adds nothing.
    handle: ({ companyId }) => seedCostCodes(companyId),
  },
  { method: 'GET', path: '/api/construction/jobs', handle: ({ companyId, query }) => listJobs(companyId, query) },
  {
    method: 'POST',
    path: '/api/construction/jobs',
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => createJob(client, authorOf(call), call.body))),
  },
  {
    method: 'PATCH',
    path: '/api/construction/jobs/:id',
    handle: (call) => transaction((client) => changeJob(client, authorOf(call), jobId(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/construction/jobs/:id/costing',
    handle: (call) => readCosting(call.companyId, jobId(call)),
  },
  {
    method: 'GET',
    path: '/api/construction/jobs/:id/costs',
    // An empty cost_code_id asks for the entries without a code, not for those of every code.
    handle: (call) => listCostEntries(call.companyId, jobId(call), call.query.cost_code_id),
  },
  {
    method: 'PATCH',
    path: '/api/bills/:id/job-cost',
    handle: (call) =>
      transaction((client) => tagBill(client, call.companyId, pathId(call, 'Bill not found'), call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/time-entries/job-cost',
    // Takes the timekeeper and not just the company, because tagHours also checks whose hours they
    // are.
    handle: (call) => transaction((client) => tagHours(client, timekeeperOf(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/construction/jobs/:id/pay-apps/next-template',
    handle: (call) => readNextTemplate(call.companyId, jobId(call)),
  },
  {
    method: 'POST',
    path: '/api/construction/jobs/:id/pay-apps',
    handle: async (call) => {
      const id = jobId(call);
      // The job is named only in the path, so its id joins the fields that postOnce is given; the
      // same body sent for two jobs would otherwise look like one request. It is spread last, so
      // that an id in the body can't replace it.
      const asked = { ...fieldsOf(call.body), id };
      return created(
        await postOnce(call.companyId, asked, (client) => createPayApp(client, authorOf(call), id, call.body)),
      );
    },
  },
  {
    method: 'GET',
    path: '/api/construction/pay-apps/:id/g703.pdf',
    handle: async (call) => {
      const id = pathId(call, 'Pay application not found');
      return answerPdf(call, `pay-application-${id}.pdf`, await drawPayApp(call.companyId, id));
    },
  },
  {
    method: 'POST',
    path: '/api/construction/jobs/:id/release-retainage',
    // The body serves only postOnce here, as the amount comes from what the applications withheld.
    // The answer isn't wrapped in created, and the tests expect status 200.
    handle: (call) => {
      const id = jobId(call);
      const asked = { ...fieldsOf(call.body), id };
      return postOnce(call.companyId, asked, (client) => releaseRetainage(client, authorOf(call), id));
    },
  },
];
