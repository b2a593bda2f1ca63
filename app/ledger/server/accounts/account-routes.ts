/*
 * Turns HTTP calls on the chart of accounts into calls of `accounts.ts` and `chart.ts`, and shapes
 * what comes back into the bodies the client gets. Each handler works on the company of the call,
 * apart from the chart itself, which may be asked for another company the caller can read. Rules
 * on names, types and balances are left to the called functions, which throw refusals. Changes
 * that leave an audit entry get the actor from here.
 */
import { packRows } from '../../../frame/common/packed-rows.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { readStatusChange } from '../../../frame/server/switches.ts';
import { recalculateAllAccountBalances } from '../journal/balances.ts';
import { journalFor } from '../journal/journal-view.ts';
import { createAccount, deleteAccount, updateAccount } from './accounts.ts';
import {
  createAccounts,
  patchAccount,
  readAccount,
  readAccountLines,
  readChart,
  reorderAccounts,
  setAccountsActive,
} from './chart.ts';

/**
 * The wording is the one `holdAccount` refuses with, so that both kinds of miss read alike to the
 * caller.
 */
const accountId = (call: CompanyCall) => pathId(call, 'Account not found');

/**
 * PATCH on `reorder` and `bulk-status` also fits the pattern `/api/accounts/:id`. Keep the fixed
 * paths ahead of it, since a router that takes the first match would otherwise treat "reorder" as
 * an id.
 */
export const accountRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accounts',
    failure: 'Failed to fetch accounts',
    handle: async (call) => {
      // Connections of several companies ask for the charts of the others too.
      const companyId = await companyToRead(call, call.query.company_id);
      // Inactive accounts are left out unless the query says exactly "true"; "1" or "TRUE" does
      // not count.
      const accounts = await readChart(database, companyId, call.query.includeInactive === 'true');
      return call.query.packed === 'true' ? packRows(accounts) : accounts;
    },
  },
  {
    method: 'POST',
    path: '/api/accounts',
    handle: async (call) => {
      const { id } = await createAccount(call.companyId, call.body, actorOf(call));
      return { message: 'Account created successfully', id, accountId: id };
    },
  },
  {
    method: 'POST',
    path: '/api/accounts/bulk-create',
    handle: async (call) => {
      const { accounts } = call.body;
      // An empty list is refused like a missing one, so a summary of zeros cannot come from an
      // empty request.
      if (!Array.isArray(accounts) || accounts.length === 0)
        throw badRequest('accounts must be a non-empty array', { success: false });
      const { created, skipped, errors } = await createAccounts(call.companyId, accounts, actorOf(call));
      // Suggestions that cannot be created don't fail the request: `success` stays true, the
      // summary holds their number and `errors` the reasons one by one.
      return { success: true, summary: { created, skipped, errors: errors.length }, errors };
    },
  },
  {
    method: 'PATCH',
    path: '/api/accounts/reorder',
    failure: 'Failed to reorder accounts',
    handle: async ({ companyId, body }) => ({
      success: true,
      updated: await reorderAccounts(companyId, body.orderedIds),
    }),
  },
  {
    method: 'PATCH',
    path: '/api/accounts/bulk-status',
    handle: async (call) => {
      const { ids, isActive } = readStatusChange(call.body);
      const change = await setAccountsActive(call.companyId, ids, isActive, actorOf(call));
      const { updated, blocked, systemAccounts } = change;
      // Two reasons can hold accounts back in the same request, so the warnings are collected and
      // joined into one text. Without any, the answer has no `warning` key at all.
      const warnings: string[] = [];
      if (blocked.length > 0)
        warnings.push(
          `${blocked.length} account(s) were skipped because they still have a non-zero balance. Zero them out or move the entries first, then try again.`,
        );
      if (systemAccounts.length > 0)
        warnings.push(`Invoices or bills post to ${systemAccounts.join(' and ')}: system accounts stay active.`);
      return {
        message: `${updated} account(s) ${isActive ? 'activated' : 'deactivated'}`,
        updated,
        blocked: blocked.length,
        blocked_accounts: blocked,
        ...(warnings.length > 0 && { warning: warnings.join(' ') }),
      };
    },
  },
  {
    method: 'POST',
    path: '/api/accounts/recalculate-balances',
    failure: 'Failed to recalculate account balances',
    handle: async ({ companyId }) => {
      // One transaction spans the whole chart, so a failure halfway leaves the old balances
      // standing.
      await transaction((client) => recalculateAllAccountBalances(client, companyId));
      return { success: true, message: 'All account balances recalculated successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/accounts/:id',
    handle: (call) => readAccount(database, call.companyId, accountId(call)),
  },
  {
    method: 'PUT',
    path: '/api/accounts/:id',
    handle: async (call) => {
      const account = await updateAccount(call.companyId, accountId(call), call.body, actorOf(call));
      return { message: 'Account updated successfully', id: account.id, accountId: account.id, account };
    },
  },
  {
    method: 'PATCH',
    path: '/api/accounts/:id',
    handle: async (call) => ({
      message: 'Account updated',
      account: await patchAccount(call.companyId, accountId(call), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/accounts/:id',
    handle: async (call) => {
      // Awaited before the message is built: a refusal leaves through the exception and never
      // meets the success text.
      await deleteAccount(call.companyId, accountId(call), actorOf(call));
      return { message: 'Account deleted successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/accounts/:id/transactions',
    failure: 'Failed to fetch account register',
    // Which journal the lines are read from depends on the role of the caller, not on the account.
    handle: (call) => readAccountLines(database, call.companyId, journalFor(call.userRole), accountId(call)),
  },
];
