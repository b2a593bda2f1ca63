/*
 * Maps the HTTP calls of reconciliation to the functions that do the work, and shapes what they
 * answer. Handlers take the company from the call and never from the body, and turn ids in the
 * path, query or body into arguments. Writes that touch journal lines run inside
 * journalTransaction, which hands one client to everything that must commit together. Starting,
 * completing and adjusting also pass through answerOnce, with a key read from the company and the
 * body. Refusals are thrown, here or further down, and not returned as answers.
 */
import { handlePdfUpload } from '../../banking/server/files/file-routes.ts';
import { actorOf, authorOf } from '../../frame/server/audit.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../frame/server/request-keys.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../frame/server/routes.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { journalFor } from '../../ledger/server/journal/journal-view.ts';
import { postAdjustment } from './adjustments.ts';
import { findChangedLines } from './changed-lines.ts';
import {
  listSessions,
  readAccountHistory,
  readHistory,
  resetMarks,
  resetReconciliation,
  rollBackLatestSession,
  rollBackSession,
} from './history.ts';
import { listOpenLines, listReconciledLines, listStatementAccounts } from './open-lines.ts';
import {
  changeStatement,
  completeSession,
  deleteSession,
  findOpenSession,
  readSession,
  startSession,
} from './sessions.ts';
import { readStatement } from './statement-reading.ts';
import { tickLines } from './ticks.ts';

/** Lists of an account that the company doesn't have are empty. */
const accountId = ({ params }: CompanyCall) => readId(params.accountId);
/**
 * Gives a plain number, as changeStatement and deleteSession require, where accountId may give
 * null. It differs from sessionId only in the message, because these routes work on sessions that
 * aren't completed.
 */
const openSessionId = (call: CompanyCall) => pathId(call, 'Incomplete reconciliation session not found', 'sessionId');
const sessionId = (call: CompanyCall) => pathId(call, 'Reconciliation session not found', 'sessionId');

export const routes: Route[] = [
  { method: 'GET', path: '/api/bank-accounts', handle: ({ companyId }) => listStatementAccounts(companyId) },
  {
    method: 'GET',
    path: '/api/bank-accounts/:accountId/unreconciled-transactions',
    // Only the exact text "true" brings in reconciled lines. A missing value, "1" or "TRUE" leaves
    // them out.
    handle: (call) =>
      listOpenLines(
        call.companyId,
        journalFor(call.userRole),
        accountId(call),
        call.query.includeReconciled === 'true',
      ),
  },
  {
    method: 'GET',
    path: '/api/bank-accounts/:accountId/changed-lines',
    handle: async (call) => ({
      changed: await findChangedLines(call.companyId, journalFor(call.userRole), accountId(call)),
    }),
  },
  {
    method: 'POST',
    path: '/api/reconciliation/parse-statement',
    access: 'upload',
    ...handlePdfUpload,
    handle: readStatement,
  },
  {
    method: 'POST',
    path: '/api/reconciliation/start',
    // answerOnce gets the same client as startSession, so what it writes through that client
    // commits or rolls back together with the new session.
    handle: (call) =>
      journalTransaction((client) =>
        answerOnce(client, keyedRequest(call.companyId, call.body), () =>
          startSession(client, authorOf(call), call.body),
        ),
      ),
  },
  {
    method: 'POST',
    path: '/api/reconciliation/mark-transactions',
    handle: async ({ companyId, body }) => {
      const { transactionEntryIds, isReconciled, reconciliationBatchId } = body;
      // An empty list is refused here, before a transaction is opened.
      if (!Array.isArray(transactionEntryIds) || transactionEntryIds.length === 0)
        throw badRequest('Transaction entry IDs array is required');
      // Entries that readId can't read become null and are dropped without a refusal, so tickLines
      // may get fewer ids than were sent, or none.
      const ids = transactionEntryIds.map(readId).filter((id) => id !== null);
      // The batch id is kept only as text, the form in which completeSession writes it to the
      // lines. The number 12 becomes null, while "12" goes through.
      const batchId = typeof reconciliationBatchId === 'string' ? reconciliationBatchId : null;
      const ticked = await journalTransaction((client) =>
        tickLines(client, companyId, ids, isReconciled === true, batchId),
      );
      // The answer repeats the request's own values, including ids that were dropped above. They
      // stand after the spread, so they win over fields of the same name from tickLines.
      return { ...ticked, isReconciled, transactionEntryIds };
    },
  },
  {
    method: 'GET',
    path: '/api/reconciliation/incomplete/:accountId',
    // Null says that there is none, where other routes answer an empty object.
    handle: async (call) => {
      // The body is returned as finished JSON text, so its type has to be named here. With no open
      // session the text is the word null.
      call.reply.type('application/json; charset=utf-8');
      return JSON.stringify(await findOpenSession(call.companyId, accountId(call)));
    },
  },
  {
    method: 'PUT',
    path: '/api/reconciliation/sessions/:sessionId',
    handle: async (call) => {
      // Needs no journalTransaction: it is one UPDATE on the session row and touches no journal
      // lines.
      await changeStatement(call.companyId, openSessionId(call), call.body);
      return { message: 'Reconciliation session updated successfully' };
    },
  },
  {
    method: 'DELETE',
    path: '/api/reconciliation/sessions/:sessionId',
    handle: async (call) => {
      // Unticking the lines and deleting the row share one transaction, so a failure between them
      // undoes both.
      await journalTransaction((client) => deleteSession(client, call.companyId, openSessionId(call)));
      return { message: 'Reconciliation session deleted successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/reconciliation/complete',
    handle: (call) =>
      journalTransaction((client) =>
        answerOnce(client, keyedRequest(call.companyId, call.body), () =>
          completeSession(client, authorOf(call), call.body),
        ),
      ),
  },
  {
    method: 'POST',
    path: '/api/reconciliation/adjustment',
    handle: (call) =>
      journalTransaction((client) =>
        answerOnce(client, keyedRequest(call.companyId, call.body), async () => {
          const { id, reopenedYears } = await postAdjustment(client, authorOf(call), call.body);
          // The same number is answered under two names, id and transactionId.
          return { message: 'Adjustment recorded', id, transactionId: id, reopenedYears };
        }),
      ),
  },
  {
    method: 'GET',
    path: '/api/reconciliation-sessions/:sessionId',
    handle: async (call) => {
      // Read first even when lines are wanted: a session of another company is refused here,
      // before its lines are listed.
      const session = await readSession(call.companyId, sessionId(call));
      if (call.query.lines !== 'true') return session;
      return { ...session, lines: await listReconciledLines(call.companyId, journalFor(call.userRole), session.id) };
    },
  },
  { method: 'GET', path: '/api/reconciliation-history', handle: ({ companyId }) => readHistory(companyId) },
  {
    method: 'GET',
    path: '/api/bank-accounts/:accountId/reconciliation-history',
    handle: (call) => readAccountHistory(call.companyId, accountId(call)),
  },
  {
    method: 'GET',
    path: '/api/bank-accounts/:accountId/reconciliation-history-simple',
    handle: (call) => listSessions(call.companyId, accountId(call)),
  },
  {
    method: 'POST',
    path: '/api/reconciliation/rollback',
    handle: async (call) => {
      // Refuses a missing, empty or zero id. Other values that readId can't read go on to rollBack
      // as null.
      if (!call.body.sessionId) throw badRequest('Session ID is required');
      const { lineCount } = await rollBack(call, readId(call.body.sessionId));
      return { message: 'Reconciliation session rolled back successfully', affectedTransactions: lineCount };
    },
  },
  {
    method: 'POST',
    path: '/api/reconciliation-sessions/:sessionId/rollback',
    handle: async (call) => {
      // Does the same as the route above, but takes the session from the path and names the count
      // transactionsUnreconciled instead of affectedTransactions.
      const { session, lineCount } = await rollBack(call, sessionId(call));
      return {
        message: 'Reconciliation session rolled back successfully',
        sessionId: session.id,
        transactionsUnreconciled: lineCount,
      };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-accounts/:accountId/rollback-reconciliation',
    handle: async (call) => {
      const { session, lineCount } = await journalTransaction((client) =>
        rollBackLatestSession(client, call.companyId, actorOf(call), accountId(call)),
      );
      // The caller named only an account, so the answer says which session was rolled back, by id
      // and date.
      return {
        message: 'Reconciliation rolled back successfully',
        sessionId: session.id,
        sessionDate: session.session_date,
        transactionsUnreconciled: lineCount,
      };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-accounts/:accountId/reset-reconciliation',
    handle: async (call) => ({
      message: 'Reconciliation status reset successfully',
      entriesUpdated: await journalTransaction((client) =>
        resetMarks(client, call.companyId, actorOf(call), accountId(call)),
      ),
    }),
  },
  {
    method: 'POST',
    path: '/api/bank-accounts/:accountId/reset-reconciliation-full',
    handle: async (call) => {
      const reset = await journalTransaction((client) =>
        resetReconciliation(client, call.companyId, actorOf(call), accountId(call)),
      );
      // The spread stands last, so a field of the result would replace message or accountId if it
      // had the same name.
      return { message: 'All reconciliation data reset successfully', accountId: accountId(call), ...reset };
    },
  },
];

/**
 * Shared by the two routes that name a session. It is a const declared below the table, which
 * works because the handlers look it up only when a request arrives; calling it while the table is
 * being built would throw.
 */
const rollBack = (call: CompanyCall, id: number | null) =>
  journalTransaction((client) => rollBackSession(client, call.companyId, actorOf(call), id));
