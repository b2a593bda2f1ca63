/*
 * Binds the web addresses of the bank feeds to the functions that do the work; no rule about banks
 * is decided here. A handler takes from the call what its function needs, such as the company, the
 * user, the body or an id from the path, and returns that function's promise as the answer. Plaid,
 * Stripe and the invitations to clients share the one table, and nothing is kept between calls.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { cancelInvitation, claimInvitations, inviteClient, listInvitations } from './invitations.ts';
import {
  createLinkToken,
  disconnectPlaidAccount,
  exchangeToken,
  listPlaidAccounts,
  mapPlaidAccount,
  syncPlaidAccount,
} from './plaid-accounts.ts';
import {
  completeSession,
  createSession,
  disconnectStripeAccount,
  listLinkableAccounts,
  listStripeAccounts,
  mapStripeAccount,
  readAvailability,
} from './stripe-accounts.ts';
import { refreshBalance, refreshTransactions } from './stripe-refresh.ts';

/**
 * The sentence is the one that findPlaidAccount gives for an id the company does not have, so a
 * caller reads the same words in both cases.
 */
const feedId = (call: CompanyCall) => pathId(call, 'Linked account not found');

export const feedRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/bank-feeds/linkable-accounts',
    handle: ({ companyId }) => listLinkableAccounts(companyId),
  },

  { method: 'GET', path: '/api/plaid/accounts', handle: ({ companyId }) => listPlaidAccounts(companyId) },
  {
    method: 'POST',
    path: '/api/plaid/link-token',
    handle: ({ companyId, body }) => createLinkToken(companyId, body),
  },
  {
    method: 'POST',
    path: '/api/plaid/exchange',
    handle: ({ companyId, localUserId, body }) => exchangeToken(companyId, localUserId, body),
  },
  {
    method: 'POST',
    path: '/api/plaid/accounts/:id/map',
    handle: (call) => mapPlaidAccount(call.companyId, feedId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/plaid/accounts/:id/sync',
    handle: (call) => syncPlaidAccount(call.companyId, call.localUserId, feedId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/plaid/accounts/:id',
    // Has its own sentence because disconnectPlaidAccount says "Account not found" when its delete
    // meets no row.
    handle: (call) => disconnectPlaidAccount(call.companyId, pathId(call, 'Account not found')),
  },

  {
    method: 'GET',
    path: '/api/stripe-fc/availability',
    handle: ({ companyId }) => readAvailability(companyId),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/create-session',
    failure: 'Failed to create Financial Connections session',
    handle: ({ companyId, company }) => createSession(companyId, company.name),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/sessions/:sessionId/complete',
    // A session is named by text from the path, so it does not go through feedId as the accounts
    // do.
    handle: ({ companyId, localUserId, params }) => completeSession(companyId, localUserId, params.sessionId!),
  },
  { method: 'GET', path: '/api/stripe-fc/accounts', handle: ({ companyId }) => listStripeAccounts(companyId) },
  {
    method: 'POST',
    path: '/api/stripe-fc/accounts/:id/map',
    handle: (call) => mapStripeAccount(call.companyId, feedId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/accounts/:id/refresh',
    // The two refreshes take an author made from the whole call, where the other account routes
    // pass the company's id.
    handle: (call) => refreshTransactions(authorOf(call), feedId(call)),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/accounts/:id/refresh-balance',
    handle: (call) => refreshBalance(authorOf(call), feedId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/stripe-fc/accounts/:id',
    handle: (call) => disconnectStripeAccount(call.companyId, feedId(call)),
  },

  {
    method: 'POST',
    path: '/api/stripe-fc/invitations/create',
    handle: ({ companyId, company, body }) => inviteClient(companyId, company.name, body),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/invitations/list',
    writes: 'viewersToo',
    // Listing is a POST although listInvitations stores nothing in the database; no other route in
    // the table carries this mark.
    handle: ({ companyId }) => listInvitations(companyId),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/invitations/claim',
    handle: ({ companyId }) => claimInvitations(companyId),
  },
  {
    method: 'POST',
    path: '/api/stripe-fc/invitations/cancel',
    handle: ({ companyId, body }) => cancelInvitation(companyId, body),
  },
];
