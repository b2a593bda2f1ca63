/*
 * Answers the calls on vendor credits by passing them on with the company of the call, so that a
 * credit is looked up within that company. Posted forms go through `save`, which gives the work a
 * transaction and the author; deletions run in `journalTransaction` and answer with the fiscal
 * years they reopened. The apply route checks its bill, amount and date here, while a new credit
 * and a refund hand over the raw body, which the saving function checks itself.
 */
import { readAmount, readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, authorOf } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import {
  applyVendorCreditToBill,
  holdCredits,
  refundVendorCredit,
  takeBackApplications,
  takeBackRefund,
} from './credit-uses.ts';
import {
  createVendorCredit,
  deleteVendorCredit,
  listCreditItems,
  listCreditRefunds,
  listVendorCredits,
  readVendorCredit,
} from './vendor-credits.ts';

const creditId = (call: CompanyCall) => pathId(call, 'Vendor credit not found');

/** Saves once for each form that is sent. */
function save<Saved extends object>(
  call: CompanyCall,
  work: (client: Transaction, author: Author) => Promise<Saved>,
): Promise<Saved> {
  // The path's params are spread last, so a body field named `id` can't replace the one in the
  // path. They are also what tells two equal forms apart: 50.00 sent for credit 5 and again for
  // credit 6 makes two different objects.
  return postOnce(call.companyId, { ...fieldsOf(call.body), ...call.params }, (client) => work(client, authorOf(call)));
}

export const creditRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/vendor-credits',
    failure: 'Failed to fetch vendor credits',
    handle: ({ companyId, query }) => listVendorCredits(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/vendor-credits/:id',
    failure: 'Failed to fetch vendor credit',
    handle: (call) => readVendorCredit(call.companyId, creditId(call)),
  },
  {
    method: 'GET',
    path: '/api/vendor-credits/:id/items',
    handle: (call) => listCreditItems(call.companyId, creditId(call)),
  },
  {
    method: 'GET',
    path: '/api/vendor-credits/:id/refunds',
    handle: (call) => listCreditRefunds(call.companyId, creditId(call)),
  },
  {
    method: 'POST',
    path: '/api/vendor-credits',
    failure: 'Failed to create credit',
    handle: async (call) =>
      created(await save(call, (client, author) => createVendorCredit(client, author, call.body))),
  },
  {
    method: 'POST',
    path: '/api/vendor-credits/:id/apply',
    failure: 'Failed to apply credit',
    handle: (call) => {
      const [billId, cents] = [readId(call.body?.bill_id), readAmount(call.body?.amount)];
      if (billId === null || cents === null) throw badRequest('Bill and amount required');
      const given = call.body.application_date;
      // Only an empty date becomes today. One that is filled in but can't be read is refused
      // below, so that a typing mistake doesn't post on the wrong day.
      const date = isEmptyField(given) ? todayLocal() : readDate(given);
      if (!date) throw badRequest('A valid date is required');
      return save(call, (client, author) =>
        applyVendorCreditToBill(client, author, creditId(call), billId, cents, date),
      );
    },
  },
  {
    method: 'POST',
    path: '/api/vendor-credits/:id/refund',
    failure: 'Failed to record refund',
    handle: async (call) => {
      const used = await save(call, (client, author) => refundVendorCredit(client, author, creditId(call), call.body));
      return { ...used, message: 'Refund recorded' };
    },
  },
  {
    method: 'DELETE',
    path: '/api/vendor-credits/:id',
    failure: 'Failed to delete credit',
    handle: async (call) => ({
      success: true,
      reopenedYears: await journalTransaction((client) => deleteVendorCredit(client, authorOf(call), creditId(call))),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/vendor-credits/:id/applications/:applicationId',
    failure: 'Failed to take the credit off the bill',
    // The id from the path is never null here, so `takeBackApplications` takes back this one use
    // and not all uses of the credit.
    handle: (call) => takeBack(call, 'applicationId', takeBackApplications),
  },
  {
    method: 'DELETE',
    path: '/api/vendor-credits/:id/refunds/:refundId',
    failure: 'Failed to remove the refund',
    handle: (call) => takeBack(call, 'refundId', takeBackRefund),
  },
];

/**
 * Shared by both kinds of use. The work gets the held row itself, because it reckons the new
 * remaining amount from that row.
 */
async function takeBack(
  call: CompanyCall,
  name: string,
  work: typeof takeBackRefund,
): Promise<{ success: true; reopenedYears: unknown[] }> {
  const [id, useId] = [creditId(call), pathId(call, 'This credit was not used there', name)];
  const reopenedYears = await journalTransaction(async (client) => {
    // `holdCredits` throws when it doesn't find the credit, so the lookup can't come back empty.
    const credit = (await holdCredits(client, call.companyId, [id])).get(id)!;
    return work(client, call.companyId, credit, useId);
  });
  return { success: true, reopenedYears };
}
