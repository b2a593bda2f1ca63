/*
 * Connects the HTTP calls for commission payouts to the functions that do the work. The GET routes
 * hand the company and the query, or the id in the path, to the readers and answer what they
 * return. The three calls that change the books run inside a callback and pass the client they are
 * given down to createPayout, voidPayout or deletePayout, so that everything these write goes
 * through that one client. Voiding and deleting both receive a TakenBack and rename its fields for
 * the answer.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { diagnoseEligibility, listPayouts, previewPayout, requirePayoutRun } from './payout-reads.ts';
import { createPayout, deletePayout, voidPayout } from './payouts.ts';
import { drawPayoutStub } from './stub-paper.ts';

const runId = (call: CompanyCall) => pathId(call, 'Payout run not found');

export const payoutRoutes: Route[] = [
  { method: 'GET', path: '/api/travel/payouts', handle: ({ companyId, query }) => listPayouts(companyId, query) },
  {
    method: 'POST',
    path: '/api/travel/payouts',
    handle: async (call) =>
      created(await postOnce(call.companyId, call.body, (client) => createPayout(client, authorOf(call), call.body))),
  },
  {
    method: 'GET',
    path: '/api/travel/payouts/preview',
    handle: ({ companyId, query }) => previewPayout(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/travel/payouts/diagnose-eligibility',
    handle: ({ companyId, query }) => diagnoseEligibility(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/travel/payouts/:id',
    handle: (call) => requirePayoutRun(call.companyId, runId(call)),
  },
  {
    method: 'GET',
    path: '/api/travel/payouts/:id/stub.pdf',
    handle: async (call) => {
      // The stub is drawn from the same run detail that the plain GET by id answers, so the paper
      // and the page rest on the same data.
      const run = await requirePayoutRun(call.companyId, runId(call));
      const content = await drawPayoutStub(call.companyId, run);
      return answerPdf(call, `commission-stub-${run.id}.pdf`, content);
    },
  },
  {
    method: 'POST',
    path: '/api/travel/payouts/:id/void',
    handle: async (call) => {
      const id = runId(call);
      const taken = await journalTransaction((client) => voidPayout(client, authorOf(call), id));
      return {
        success: true,
        voided_transaction_id: taken.transactionId,
        je_lines_deleted: taken.lines,
        bookings_returned_to_eligible: taken.bookings,
        reopenedYears: taken.reopenedYears,
      };
    },
  },
  {
    method: 'DELETE',
    path: '/api/travel/payouts/:id',
    handle: async (call) => {
      const id = runId(call);
      // A run that was voided before can still be deleted. Its entry and its links to bookings are
      // gone by then, so reversed_transaction_id is null and the count of bookings 0.
      const taken = await journalTransaction((client) => deletePayout(client, authorOf(call), id));
      return {
        success: true,
        deleted_run_id: id,
        reversed_transaction_id: taken.transactionId,
        bookings_returned_to_eligible: taken.bookings,
        reopenedYears: taken.reopenedYears,
      };
    },
  },
];
