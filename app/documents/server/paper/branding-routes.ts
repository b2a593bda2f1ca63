/*
 * Declares the endpoints for a company's document branding, its logo and the payment block on its
 * invoices. The handlers take the company from the call and leave validation to two stores. Reads
 * are handed the shared database to run on, while saves are given no client here. The routes that
 * write name the manager role; the reads name none.
 */
import { actorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { deleteLogo, readBranding, saveBranding, saveLogo } from './branding-store.ts';
import { readPaymentBlock, savePaymentBlock } from './payment-block-store.ts';

export const brandingRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoice-branding',
    failure: 'Failed to fetch invoice branding settings',
    handle: ({ companyId }) => readBranding(database, companyId),
  },
  {
    method: 'PUT',
    path: '/api/invoice-branding',
    roles: ['manager'],
    failure: 'Failed to save invoice branding settings',
    handle: async ({ companyId, body }) => ({ success: true, branding: await saveBranding(companyId, body) }),
  },
  {
    method: 'POST',
    path: '/api/invoice-branding/logo',
    roles: ['manager'],
    failure: 'Failed to upload logo',
    handle: async ({ companyId, body }) => {
      await saveLogo(companyId, body);
      return { success: true, message: 'Logo uploaded successfully' };
    },
  },
  {
    method: 'DELETE',
    path: '/api/invoice-branding/logo',
    roles: ['manager'],
    failure: 'Failed to delete logo',
    handle: async ({ companyId }) => {
      await deleteLogo(companyId);
      return { success: true, message: 'Logo removed' };
    },
  },
  {
    method: 'GET',
    path: '/api/company/invoice-payment-block',
    failure: 'Failed to load payment block',
    // A company without a stored block gets a small one that is switched off, so the caller
    // receives an object instead of null.
    handle: async ({ companyId }) =>
      (await readPaymentBlock(database, companyId)) ?? { company_id: companyId, show_on_invoices: false },
  },
  {
    method: 'PUT',
    path: '/api/company/invoice-payment-block',
    roles: ['manager'],
    failure: 'Failed to save payment block',
    // Keeps the call whole, because actorOf needs it to tell the store who makes the change.
    handle: (call) => savePaymentBlock(call.companyId, call.body, actorOf(call)),
  },
];
