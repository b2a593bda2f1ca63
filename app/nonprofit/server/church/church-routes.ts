/*
 * Maps the HTTP paths of a church to the functions that do the work: pledges, housing allowances,
 * giving reports, funds, members, gifts and batches. Handlers take the company from the call, turn
 * path ids and query texts into plain values and hand the body on unread, so its checks belong to
 * the function called. Work that needs to know who is acting gets an author instead of a bare
 * company id. New records are wrapped by created, and papers go out through answerPdf. Two smaller
 * lists are spread into the exported one.
 */
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type Call, type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { readPeriod } from '../../../reports/server/engine/report-scope.ts';
import { orgLetterhead } from '../papers/org-paper.ts';
import { readYear } from '../years.ts';
import { recordChurchGift } from './church-gifts.ts';
import { drawCountSheet } from './count-sheet.ts';
import { addFund, changeFund, listFunds } from './funds.ts';
import { readGivingByFund, readLapsedMembers, summarizeGiving } from './giving-reports.ts';
import { addAllowance, changeAllowance, deleteAllowance, findAllowance, readAllowances } from './housing.ts';
import { drawHousingStatement, drawResolution } from './housing-papers.ts';
import { addMember, changeMember, readGiving, readMembers } from './members.ts';
import { deleteBatch, listBatches, loadBatch, postBatch, unpostBatch, upsertBatch } from './offerings.ts';
import { addPledge, changePledge, deletePledge, readPledges } from './pledges.ts';

/** The one that a query names, else this one. */
export const yearOf = ({ query }: Call): number => readYear(query.year) ?? Number(todayLocal().slice(0, 4));

/**
 * Uses the same sentence as findBatch, so an unusable id and an absent batch read alike to the
 * client.
 */
const batchId = (call: CompanyCall) => pathId(call, 'Batch not found');

/**
 * Turns an empty result of loadBatch into a refusal. Both the plain read and the count sheet go
 * through it, so neither has to deal with a missing batch.
 */
async function findBatch(call: CompanyCall) {
  const batch = await loadBatch(call.companyId, batchId(call));
  if (!batch) throw notFound('Batch not found');
  return batch;
}

const allowanceId = (call: CompanyCall) => pathId(call, 'Housing allowance not found');

const commitmentRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/church/pledges',
    // The status is passed on as it came, possibly undefined; readPledges decides what that means.
    handle: ({ companyId, query }) => readPledges(companyId, query.status),
  },
  {
    method: 'POST',
    path: '/api/church/pledges',
    handle: async (call) => created(await addPledge(call.companyId, call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/church/pledges/:id',
    handle: (call) => changePledge(call.companyId, pathId(call, 'Pledge not found'), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/church/pledges/:id',
    // The deletion is awaited before success is answered; without that, a refusal would come too
    // late to reach the client. The other deletions here keep to the same order.
    handle: async (call) => {
      await deletePledge(call.companyId, pathId(call, 'Pledge not found'));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/church/housing',
    // Calls readYear directly instead of yearOf, so a query without a year isn't narrowed to the
    // current one.
    handle: ({ companyId, query }) => readAllowances(companyId, readYear(query.year)),
  },
  {
    method: 'POST',
    path: '/api/church/housing',
    handle: async (call) => created(await addAllowance(call.companyId, call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/church/housing/:id',
    // The body should carry the updated_at that was read: a save with an outdated one is answered
    // with 409, as changed-meanwhile.test.ts checks.
    handle: (call) => changeAllowance(call.companyId, allowanceId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/church/housing/:id',
    handle: async (call) => {
      await deleteAllowance(call.companyId, allowanceId(call));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/church/housing/:id/resolution.pdf',
    handle: async (call) => {
      // Looked up first, so a missing allowance ends the call before the letterhead is read or
      // anything is drawn.
      const allowance = await findAllowance(call.companyId, allowanceId(call));
      const content = await drawResolution(await orgLetterhead(call.companyId), allowance);
      return answerPdf(call, `housing-resolution-${allowance.tax_year}.pdf`, content);
    },
  },
  {
    method: 'GET',
    path: '/api/church/housing/:id/statement.pdf',
    handle: async (call) => {
      const allowance = await findAllowance(call.companyId, allowanceId(call));
      const content = await drawHousingStatement(await orgLetterhead(call.companyId), allowance);
      // Named differently from the resolution, so both papers for 2027 can lie in one folder:
      // housing-statement-2027.pdf and housing-resolution-2027.pdf.
      return answerPdf(call, `housing-statement-${allowance.tax_year}.pdf`, content);
    },
  },
];

const givingReportRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/church/reports/summary',
    // Without a year in the query, yearOf takes the first four characters of today's local date:
    // 2026-12-01 gives 2026.
    handle: (call) => summarizeGiving(call.companyId, yearOf(call)),
  },
  {
    method: 'GET',
    path: '/api/church/reports/by-fund',
    handle: (call) => {
      // The list names the query parameters that hold the first and the last day, in that order.
      const { from, to } = readPeriod(call, ['from', 'to']);
      return readGivingByFund(call.companyId, from, to);
    },
  },
  {
    method: 'GET',
    path: '/api/church/reports/lapsed',
    handle: (call) => readLapsedMembers(call.companyId, yearOf(call)),
  },
];

/**
 * A route added to either smaller list is exported through here as well, so it must not be
 * repeated below.
 */
export const churchRoutes: Route[] = [
  ...commitmentRoutes,
  ...givingReportRoutes,
  { method: 'GET', path: '/api/church/funds', handle: (call) => listFunds(call.companyId, yearOf(call)) },
  {
    method: 'POST',
    path: '/api/church/funds',
    handle: async (call) => created(await addFund(authorOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/church/funds/:id',
    handle: (call) => changeFund(call.companyId, pathId(call, 'Fund not found'), call.body),
  },
  {
    method: 'GET',
    path: '/api/church/members',
    handle: (call) => {
      const { include_inactive: inactive, q: text } = call.query;
      // Only the exact text "true" brings in inactive members; "1", "TRUE" or no value leave them
      // out.
      return readMembers(call.companyId, { year: yearOf(call), withInactive: inactive === 'true', text });
    },
  },
  {
    method: 'POST',
    path: '/api/church/members',
    handle: async (call) => created(await addMember(call.companyId, call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/church/members/:id',
    handle: (call) => changeMember(call.companyId, pathId(call, 'Member not found'), call.body),
  },
  {
    method: 'GET',
    path: '/api/church/members/:id/giving',
    // Uses readId, which takes no sentence for a refusal, so readGiving has to deal with an id
    // that can't be read.
    handle: (call) => readGiving(call.companyId, readId(call.params.id), yearOf(call)),
  },
  {
    method: 'POST',
    path: '/api/church/gifts',
    handle: async (call) => created(await recordChurchGift(authorOf(call), call.body)),
  },
  { method: 'GET', path: '/api/church/batches', handle: ({ companyId }) => listBatches(companyId) },
  { method: 'GET', path: '/api/church/batches/:id', handle: findBatch },
  {
    method: 'POST',
    path: '/api/church/batches',
    // Null in place of an id asks upsertBatch for a new batch; the PUT route below calls the same
    // function with the id from the path.
    handle: async (call) => created(await upsertBatch(authorOf(call), null, call.body)),
  },
  {
    method: 'PUT',
    path: '/api/church/batches/:id',
    // Replaces the whole count instead of single fields, so the client sends the gifts again along
    // with the updated_at it has read.
    handle: (call) => upsertBatch(authorOf(call), batchId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/church/batches/:id',
    handle: async (call) => {
      await deleteBatch(call.companyId, batchId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/church/batches/:id/post',
    // Takes an author, as unposting does, while deleteBatch gets by with the company id.
    handle: (call) => postBatch(authorOf(call), batchId(call)),
  },
  {
    method: 'POST',
    path: '/api/church/batches/:id/unpost',
    handle: (call) => unpostBatch(authorOf(call), batchId(call)),
  },
  {
    method: 'GET',
    path: '/api/church/batches/:id/count-sheet.pdf',
    handle: async (call) => {
      // Goes through findBatch, so drawCountSheet surely gets a batch and the file name has its
      // date.
      const batch = await findBatch(call);
      const content = await drawCountSheet(await orgLetterhead(call.companyId), batch);
      return answerPdf(call, `count-sheet-${batch.batch_date}.pdf`, content);
    },
  },
];
