/*
 * Ties the HTTP calls for clients' money in trust to the functions that read or change it. Reads
 * get the company's id and, where they filter, the query; writes also get the author taken from
 * the call, and the raw body. Postings run on the client that postOnce hands over, a three-way run
 * on the one from saveOnce, and its sign-off in a plain transaction. The handlers keep no state
 * and catch nothing, so a refusal thrown further down passes through them.
 */
import type { Author } from '../../../frame/server/audit.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { payInvoiceFromTrust } from './invoice-payments.ts';
import { adjustTrust, depositToTrust, payOutOfTrust } from './movements.ts';
import { drawNotice } from './notice.ts';
import { listThreeWayRuns, previewThreeWay, runThreeWay, signOffThreeWay } from './three-way.ts';
import { changeTrustAccount, flagTrustAccount, listTrustAccounts } from './trust-accounts.ts';
import { readClientLedgers, readSubledger, readTrustBalances, readTrustEntry } from './trust-ledgers.ts';
import { voidTrustPosting } from './voiding.ts';

/**
 * The shape `posting` expects: all queries go through the given client, so that they stand or fall
 * together. The body arrives as unknown, so the function has to check it itself.
 */
type Post = (client: Transaction, author: Author, body: unknown) => Promise<object>;

/**
 * The body is used twice: postOnce gets it along with the company, and the posting function reads
 * its fields from it.
 */
const posting = (path: string, post: Post): Route => ({
  method: 'POST',
  path,
  handle: async (call: CompanyCall) =>
    created(await postOnce(call.companyId, call.body, (client) => post(client, authorOf(call), call.body))),
});

export const trustRoutes: Route[] = [
  { method: 'GET', path: '/api/trust/accounts', handle: ({ companyId }) => listTrustAccounts(companyId) },
  {
    method: 'POST',
    path: '/api/trust/accounts',
    handle: async (call) => created(await flagTrustAccount(authorOf(call), call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/trust/accounts/:accountId',
    // The parameter is named because this path has :accountId; the routes with :id leave that
    // argument out.
    handle: (call) => changeTrustAccount(authorOf(call), pathId(call, 'Account not found', 'accountId'), call.body),
  },
  posting('/api/trust/deposit', depositToTrust),
  posting('/api/trust/adjustment', adjustTrust),
  posting('/api/trust/disbursement', (client, author, body) => payOutOfTrust(client, author, 'disbursement', body)),
  posting('/api/trust/refund', (client, author, body) => payOutOfTrust(client, author, 'refund_to_client', body)),
  posting('/api/trust/transfer-to-operating', payInvoiceFromTrust),
  {
    method: 'POST',
    path: '/api/trust/void',
    // Wrapped in postOnce like the other postings but not in `created`, so a void answers 200
    // where a deposit answers 201.
    handle: (call) =>
      postOnce(call.companyId, call.body, (client) => voidTrustPosting(client, authorOf(call), call.body)),
  },
  { method: 'GET', path: '/api/trust/balances', handle: ({ companyId, query }) => readTrustBalances(companyId, query) },
  { method: 'GET', path: '/api/trust/subledger', handle: ({ companyId, query }) => readSubledger(companyId, query) },
  {
    method: 'GET',
    path: '/api/reports/trust-ledger-by-client',
    handle: ({ companyId, query }) => readClientLedgers(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/trust/entries/:id',
    handle: (call) => readTrustEntry(call.companyId, pathId(call, 'Trust entry not found')),
  },
  {
    method: 'GET',
    path: '/api/trust/entries/:id/notice.pdf',
    handle: async (call) => {
      const id = pathId(call, 'Trust transfer entry not found');
      // The notice is drawn before answerPdf is called, so a refusal while drawing comes before
      // any answer has been started.
      return answerPdf(call, `trust-notice-${id}.pdf`, await drawNotice(call.companyId, id));
    },
  },
  {
    method: 'GET',
    path: '/api/trust/three-way-rec/preview',
    handle: ({ companyId, query }) => previewThreeWay(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/trust/three-way-rec',
    handle: ({ companyId, query }) => listThreeWayRuns(companyId, query.trust_account_id),
  },
  {
    method: 'POST',
    path: '/api/trust/three-way-rec/run',
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => runThreeWay(client, authorOf(call), call.body))),
  },
  {
    method: 'POST',
    path: '/api/trust/three-way-rec/:id/signoff',
    handle: (call) =>
      transaction((client) =>
        signOffThreeWay(client, authorOf(call), pathId(call, 'Rec not found or already signed off'), call.body),
      ),
  },
];
