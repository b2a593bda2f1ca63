/*
 * Binds the addresses under /api/firm-portal to their handlers, in three lists for three kinds of
 * callers. The first is open to anybody, the second runs behind a portal session, and the third is
 * for signed-in users of the books. An invitation passes through all of them: a firm user creates
 * it through the third list, the invited person looks it up and registers through the first, and
 * the token received there opens the second. Routes within firmRoutes state the right they need,
 * while the deletes at the end leave that check to their handlers.
 */
import { behind, type Route } from '../../frame/server/routes.ts';
import { listInvoices, payInvoice, readGateway, readInvoice, summarizeInvoices } from './books/invoices.ts';
import { readBalanceSheet, readIncomeStatement } from './books/statements.ts';
import {
  deleteDocument,
  downloadForClient,
  downloadForFirm,
  listForClient,
  listForFirm,
  uploadFromClient,
  uploadFromFirm,
} from './exchange/documents.ts';
import { readFigures } from './exchange/figures.ts';
import {
  countUnreadOfClient,
  countUnreadOfFirm,
  readThreadOfClient,
  readThreadOfFirm,
  sendFromClient,
  sendFromFirm,
} from './exchange/messages.ts';
import { notifyOfDocument, notifyOfInvitation, notifyOfMessage } from './exchange/notices.ts';
import { firmRoutes } from './firm-access.ts';
import { listActivity } from './people/activity.ts';
import { createInvitation, listInvitations, listUsers, removeUser, revokeInvitation } from './people/invitations.ts';
import { checkInvitation, register } from './people/registration.ts';
import { authenticateFirmPortal, readBranding, readProfile, signIn, signOut } from './people/sessions.ts';
import { readSettings, saveSettings } from './settings.ts';

/** A file of 10 MB as Base64 within JSON. */
const largestUpload = 15 * 1024 * 1024;

/**
 * Nobody has been identified when these handlers run, so each must protect itself. The two
 * invitation routes and the login send their lookups through limitGuesses, and the branding route
 * gives out only what an enabled portal shows. Registration and login both answer with a token,
 * which the caller then presents to clientRoutes. Registration repeats the check of the invitation
 * itself, so it doesn't depend on the GET having been called before.
 */
export const strangerRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/firm-portal/invite/:code',
    access: 'public',
    failure: 'Failed to validate invitation',
    handle: checkInvitation,
  },
  {
    method: 'POST',
    path: '/api/firm-portal/invite/:code/register',
    access: 'public',
    failure: 'Registration failed',
    handle: register,
  },
  {
    method: 'POST',
    path: '/api/firm-portal/login',
    access: 'public',
    failure: 'Login failed',
    handle: signIn,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/branding/:companyId',
    access: 'public',
    failure: 'Failed to load branding',
    handle: readBranding,
  },
];

/**
 * The session is resolved before any of these handlers runs, and a missing or expired one ends the
 * request with 401. No path here carries a company id: the company is firmClient.companyId, taken
 * from the session, and a new route should keep to that. Only the upload raises the body limit: 10
 * MB are 10,485,760 bytes, which grow to 13,981,016 characters in Base64 and leave about 1.7 MB of
 * the 15 MB for the JSON around them. The invoice summary stands beside /invoices, not below it,
 * so it can't be mistaken for an :id.
 */
export const clientRoutes: Route[] = behind(authenticateFirmPortal, [
  {
    method: 'POST',
    path: '/api/firm-portal/logout',
    failure: 'Logout failed',
    handle: signOut,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/me',
    failure: 'Failed to load user info',
    handle: readProfile,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/documents',
    failure: 'Failed to load documents',
    handle: listForClient,
  },
  {
    method: 'POST',
    path: '/api/firm-portal/client/documents',
    failure: 'Failed to upload document',
    bodyLimit: largestUpload,
    handle: uploadFromClient,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/documents/download/:docId',
    failure: 'Failed to download document',
    handle: downloadForClient,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/messages',
    failure: 'Failed to load messages',
    handle: readThreadOfClient,
  },
  {
    method: 'POST',
    path: '/api/firm-portal/client/messages',
    failure: 'Failed to send message',
    handle: sendFromClient,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/messages/unread-count',
    failure: 'Failed to get unread count',
    handle: countUnreadOfClient,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/invoices',
    failure: 'Failed to load invoices',
    handle: listInvoices,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/invoices/:id',
    failure: 'Failed to load invoice',
    handle: readInvoice,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/invoice-summary',
    failure: 'Failed to load invoice summary',
    handle: summarizeInvoices,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/client/payment-gateway',
    failure: 'Failed to load payment gateway',
    handle: readGateway,
  },
  {
    method: 'POST',
    path: '/api/firm-portal/client/invoices/:id/pay',
    failure: 'Payment failed',
    handle: payInvoice,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/reports/income-statement',
    failure: 'Failed to load report',
    handle: readIncomeStatement,
  },
  {
    method: 'GET',
    path: '/api/firm-portal/reports/balance-sheet',
    failure: 'Failed to load report',
    handle: readBalanceSheet,
  },
]);

/**
 * Listing invitations needs 'manage' although it only reads, because its answer contains the
 * decrypted codes, and whoever has a pending code can open an account with it. The last segment
 * changes its meaning with the method: in GET /invitations/:companyId it is a company, in DELETE
 * /invitations/:id an invitation, and the same goes for users. That is why the deletes stand
 * outside firmRoutes. Their 'signedIn' proves only that there is a user; revokeInvitation and
 * removeUser load the row and then ask requireFirmRow for 'manage'.
 */
export const memberRoutes: Route[] = [
  ...firmRoutes([
    {
      method: 'GET',
      path: '/api/firm-portal/settings/:companyId',
      needs: 'read',
      failure: 'Failed to load portal settings',
      handle: readSettings,
    },
    {
      method: 'PUT',
      path: '/api/firm-portal/settings/:companyId',
      needs: 'manage',
      failure: 'Failed to update portal settings',
      handle: saveSettings,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/invitations',
      needs: 'manage',
      failure: 'Failed to create invitation',
      handle: createInvitation,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/invitations/:companyId',
      needs: 'manage',
      failure: 'Failed to load invitations',
      handle: listInvitations,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/users/:companyId',
      needs: 'read',
      failure: 'Failed to load portal users',
      handle: listUsers,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/documents',
      needs: 'write',
      failure: 'Failed to upload document',
      bodyLimit: largestUpload,
      handle: uploadFromFirm,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/documents/:companyId',
      needs: 'read',
      failure: 'Failed to load documents',
      handle: listForFirm,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/documents/:companyId/download/:docId',
      needs: 'read',
      failure: 'Failed to download document',
      handle: downloadForFirm,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/messages/:companyId',
      needs: 'read',
      failure: 'Failed to load messages',
      handle: readThreadOfFirm,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/messages',
      needs: 'write',
      failure: 'Failed to send message',
      handle: sendFromFirm,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/messages/:companyId/unread-count',
      needs: 'read',
      failure: 'Failed to get unread count',
      handle: countUnreadOfFirm,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/activity/:companyId',
      needs: 'read',
      failure: 'Failed to load activity log',
      handle: listActivity,
    },
    {
      method: 'GET',
      path: '/api/firm-portal/analytics/:companyId',
      needs: 'read',
      failure: 'Failed to load analytics',
      handle: readFigures,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/notify/invitation',
      needs: 'manage',
      failure: 'Failed to send invitation email',
      handle: notifyOfInvitation,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/notify/message',
      needs: 'write',
      failure: 'Failed to send notification',
      handle: notifyOfMessage,
    },
    {
      method: 'POST',
      path: '/api/firm-portal/notify/document',
      needs: 'write',
      failure: 'Failed to send notification',
      handle: notifyOfDocument,
    },
  ]),
  // What these delete says whose it is.
  {
    method: 'DELETE',
    path: '/api/firm-portal/invitations/:id',
    access: 'signedIn',
    failure: 'Failed to revoke invitation',
    handle: revokeInvitation,
  },
  {
    method: 'DELETE',
    path: '/api/firm-portal/users/:id',
    access: 'signedIn',
    failure: 'Failed to revoke portal access',
    handle: removeUser,
  },
  {
    method: 'DELETE',
    path: '/api/firm-portal/documents/:id',
    access: 'signedIn',
    failure: 'Failed to delete document',
    handle: deleteDocument,
  },
];
