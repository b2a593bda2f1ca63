import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type Call, type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { readYear } from '../gifts/donors.ts';
import { orgLetterhead } from '../papers/org-paper.ts';
import { recordChurchGift } from './church-gifts.ts';
import { drawCountSheet } from './count-sheet.ts';
import { addFund, changeFund, listFunds } from './funds.ts';
import { addMember, changeMember, readGiving, readMembers } from './members.ts';
import { deleteBatch, listBatches, loadBatch, postBatch, unpostBatch, upsertBatch } from './offerings.ts';

/** The one that a query names, else this one. */
export const yearOf = ({ query }: Call): number => readYear(query.year) ?? Number(todayLocal().slice(0, 4));

const batchId = (call: CompanyCall) => pathId(call, 'Batch not found');

async function findBatch(call: CompanyCall) {
  const batch = await loadBatch(call.companyId, batchId(call));
  if (!batch) throw notFound('Batch not found');
  return batch;
}

export const churchRoutes: Route[] = [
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
    handle: async (call) => created(await upsertBatch(authorOf(call), null, call.body)),
  },
  {
    method: 'PUT',
    path: '/api/church/batches/:id',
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
      const batch = await findBatch(call);
      const content = await drawCountSheet(await orgLetterhead(call.companyId), batch);
      return answerPdf(call, `count-sheet-${batch.batch_date}.pdf`, content);
    },
  },
];
