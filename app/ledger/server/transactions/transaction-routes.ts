/*
 * Maps the HTTP calls for transactions to the code that reads, saves, changes and reports journal
 * entries. Handlers check ids and paging first and then hand over; creation and editing go to the
 * entry form, while deletion and voiding open their own journal transaction here. Reads get a
 * journal view chosen by the user's role, and changes to a single existing entry pass the hidden
 * pay check first. Lists are answered in one piece with paging data, but an export is streamed.
 */
import { Readable } from 'node:stream';
import { pickField } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { readPartnerCompany } from '../../../frame/server/access/guards.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { paginationOf } from '../../../frame/server/paging.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { keyedRequest } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../journal/balances.ts';
import { deleteTransaction } from '../journal/journal-delete.ts';
import { journalFor } from '../journal/journal-view.ts';
import { auditPostings } from '../journal/posting-audit.ts';
import { voidEntry } from '../journal/void.ts';
import { runBulkOperation } from './bulk-operations.ts';
import { refuseHiddenPay } from './hidden-pay.ts';
import { readEntry, readOffsetAccount } from './journal-read.ts';
import { exportEntries, findEntries } from './journal-search.ts';
import { findRegisterPage, readRegister } from './register.ts';
import { changeTransaction, saveTransaction } from './transaction-form.ts';

/** The company that the entry is with; undefined when the body says nothing of it, so that an edit keeps it. */
async function readPartner(call: CompanyCall): Promise<number | null | undefined> {
  // The body may use either spelling of the field.
  const names = ['intercompanyPartnerCompanyId', 'intercompany_partner_company_id'];
  const given = pickField(fieldsOf(call.body), names);
  return given === undefined ? undefined : readPartnerCompany(call, given);
}

/** What a list holds at most that is asked for without pages. */
const longestList = 10_000;
const usualPage = 100;

export const transactionRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/transactions',
    // Just the exact text `true` asks for the export; any other value gets the list.
    handle: (call) => (call.query.export === 'true' ? exportList(call) : answerList(call)),
  },
  {
    method: 'POST',
    path: '/api/transactions',
    handle: async (call) => {
      const { companyId, localUserId, userRole, body } = call;
      const author = { userId: localUserId, role: userRole };
      // `readPartner` is awaited while the arguments are built, so a refused partner stops the
      // call before anything is posted.
      const { id, reopenedYears } = await saveTransaction(companyId, author, body, await readPartner(call));
      return created({ message: 'Transaction created successfully', transactionId: id, id, reopenedYears });
    },
  },
  {
    method: 'POST',
    path: '/api/transactions/bulk',
    handle: async (call) => {
      const { operation, transactionIds } = call.body;
      // Anything but an array becomes an empty list, and is then refused like an empty selection.
      const ids = Array.isArray(transactionIds) ? transactionIds.map(readId) : [];
      if (ids.length === 0) throw badRequest('Please select transactions first');
      // One unreadable id refuses the whole selection, so no part of it is silently skipped. After
      // this check the cast to `number[]` below holds.
      if (ids.includes(null)) throw badRequest('transactionIds holds something that is no transaction id');
      const request = keyedRequest(call.companyId, call.body);
      const author = { ...actorOf(call), role: call.userRole };
      const result = await runBulkOperation(call.companyId, author, String(operation), ids as number[], request);
      return { success: true, ...result };
    },
  },
  {
    method: 'GET',
    path: '/api/transactions/:id',
    handle: (call) => readEntry(call.companyId, journalFor(call.userRole), transactionId(call)),
  },
  {
    method: 'PUT',
    path: '/api/transactions/:id',
    handle: async (call) => {
      const id = transactionId(call);
      // Read before `changeTransaction` starts, so that a refusal here leaves the entry untouched.
      // Undefined is passed on as it is and keeps the stored partner.
      const partnerId = await readPartner(call);
      const { companyId, userRole, body } = call;
      const { reopenedYears } = await changeTransaction(companyId, actorOf(call), userRole, id, body, partnerId);
      return { message: 'Transaction updated successfully', transactionId: id, id, reopenedYears };
    },
  },
  {
    method: 'DELETE',
    path: '/api/transactions/:id',
    handle: async (call) => {
      const { companyId, userRole } = call;
      const id = transactionId(call);
      const actor = actorOf(call);
      const change = { type: 'transaction', ids: [id], action: 'delete', summary: 'Transaction deleted' };
      // The pay check, the deletion and its audit share one transaction. The check comes first, so
      // a refusal is thrown before anything is removed.
      const reopenedYears = await journalTransaction(async (client) => {
        await refuseHiddenPay(client, companyId, userRole, [id]);
        // The deletion has to be given `client`, or it would not be tied to the transaction that
        // its audit runs in.
        return auditPostings(client, companyId, actor, change, () => deleteTransaction(id, companyId, { client }));
      });
      return { message: 'Transaction deleted successfully', reopenedYears };
    },
  },
  {
    method: 'POST',
    path: '/api/transactions/:id/void',
    handle: async (call) => {
      const { companyId, localUserId, userRole } = call;
      const id = transactionId(call);
      const actor = actorOf(call);
      const change = { type: 'transaction', ids: [id], action: 'void', summary: 'Transaction voided' };
      // Voiding leaves the entry in place and adds a reversal, whose id is returned as
      // `voidTransactionId`. The order is that of a deletion: the pay check first, then the
      // audited change.
      const { reversalId, reopenedYears } = await journalTransaction(async (client) => {
        await refuseHiddenPay(client, companyId, userRole, [id]);
        return auditPostings(client, companyId, actor, change, () => voidEntry(client, companyId, localUserId, id));
      });
      return {
        message: 'Transaction voided successfully',
        transactionId: id,
        voidTransactionId: reversalId,
        reopenedYears,
      };
    },
  },
  {
    method: 'GET',
    path: '/api/transactions/:id/offset-account',
    handle: async (call) => {
      // The account comes from the query and the entry from the path; a missing account is refused
      // before the entry is looked at.
      const accountId = readId(call.query.accountId);
      if (accountId === null) throw badRequest('Account ID is required');
      const journal = journalFor(call.userRole);
      return { offsetAccount: await readOffsetAccount(call.companyId, journal, transactionId(call), accountId) };
    },
  },
  {
    method: 'GET',
    path: '/api/register-transactions',
    handle: async ({ companyId, userRole, query }) => {
      const accountId = readId(query.accountId);
      if (accountId === null) throw badRequest('Account ID is required');
      // A register page has 100 lines unless asked otherwise, and 1000 at most.
      const { page: askedPage, limit } = readPage(query, usualPage, 1000);
      const filters = {
        dateFrom: query.dateFrom,
        dateTo: query.dateTo,
        search: query.search,
        hideReconciled: query.hideReconciled === 'true',
        directOnly: query.directOnly === 'true',
      };
      const journal = journalFor(userRole);
      const soughtId = readId(query.transactionId);
      // A sought entry decides the page if it is found. With no `transactionId`, or no page found
      // for it, the asked page is used. For example, the oldest of three lines at two a page gives
      // page 2, which skips (2 - 1) * 2 = 2 lines.
      const page = (soughtId && (await findRegisterPage(companyId, journal, accountId, soughtId, limit))) || askedPage;
      const { totalCount, ...register } = await readRegister(
        companyId,
        journal,
        accountId,
        filters,
        limit,
        (page - 1) * limit,
      );
      return { ...register, pagination: paginationOf({ page, pageSize: limit }, totalCount) };
    },
  },
];

/**
 * Used by each route with `:id` in its path. It may stand below the table because handlers run
 * after the module has loaded.
 */
const transactionId = (call: CompanyCall) => pathId(call, 'Transaction not found');

async function answerList({ companyId, userRole, query }: CompanyCall) {
  // Without a page the list may hold 10,000 entries; with one it holds 100 unless `limit` says
  // otherwise. A larger `limit` is cut to 10,000 in both cases.
  const { page, limit } = readPage(query, query.page ? usualPage : longestList, longestList);
  const { transactions, totalCount } = await findEntries(
    companyId,
    journalFor(userRole),
    query,
    limit,
    (page - 1) * limit,
  );
  // Who asks for pages or for a number of entries knows that there may be more.
  const limitExceeded = !query.page && !query.limit && totalCount > longestList;
  return { transactions, limitExceeded, pagination: paginationOf({ page, pageSize: limit }, totalCount) };
}

/** One JSON array, sent while it is read: an export may be larger than what fits into memory. */
function exportList({ companyId, userRole, query, reply }: CompanyCall): Readable {
  async function* parts() {
    // The separator also records whether anything was sent. It is `[` before the first entry and a
    // comma with a line break before later ones, so two entries give `[a,` and `b]` on two lines.
    // If it is still `[` at the end, no entry came and the whole array is sent as `[]`.
    let separator = '[';
    for await (const batch of exportEntries(companyId, journalFor(userRole), query)) {
      for (const entry of batch) {
        yield separator + JSON.stringify(entry);
        separator = ',\n';
      }
    }
    yield separator === '[' ? '[]' : ']';
  }
  // The type is set by hand because the answer is a stream of text pieces and not an object.
  reply.type('application/json; charset=utf-8');
  return Readable.from(parts());
}

/**
 * Falls back to page 1 and the usual limit where `readId` gives null. With a usual limit of 100
 * and a largest of 1000, no limit gives 100 and a limit of 5000 gives 1000.
 */
function readPage(
  query: CompanyCall['query'],
  usualLimit: number,
  largestLimit: number,
): { page: number; limit: number } {
  const page = readId(query.page) ?? 1;
  return { page, limit: Math.min(readId(query.limit) ?? usualLimit, largestLimit) };
}
