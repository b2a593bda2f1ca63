/*
 * Binds the web addresses for gateways, checkout links, invoice mails and payments, and the card
 * terminal to the functions that do the work. Handlers stay thin: they take company, author and
 * ids from the call, pass the body on unread in nearly all cases, and return what the function
 * answers. Two of them keep an order of their own: charges still open at a gateway are settled
 * before its secret is replaced and before it is removed.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { actorOf, authorOf } from '../../../frame/server/audit.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { emailInvoice } from '../../../sales/server/document-mails.ts';
import { chargeAtTerminal } from './card-charges.ts';
import {
  createCheckoutLink,
  deactivateCheckoutLink,
  deleteCheckoutLink,
  drawCheckoutCode,
  listCheckoutLinks,
} from './checkout-links.ts';
import { listGateways, removeGateway, saveGateway, testConnection } from './gateway-settings.ts';
import { settleChargesAt } from './open-charges.ts';
import { checkInvoicePayment } from './pay-link-payments.ts';
import { findPayLink } from './pay-links.ts';
import { captureInvoiceOrder, createInvoiceOrder } from './paypal-payments.ts';

/**
 * The text is the one that checkout-links.ts uses for a missing row, so both cases read the same
 * to the caller.
 */
const linkId = (call: CompanyCall) => pathId(call, 'Checkout link not found');
const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');

/** These accounts decide where the company's money goes. */
const roles = ['manager'];

export const gatewayRoutes: Route[] = [
  { method: 'GET', path: '/api/payment-gateways', handle: ({ companyId }) => listGateways(companyId) },
  {
    method: 'POST',
    path: '/api/payment-gateways',
    roles,
    // The null stands where the PUT route passes an id: there is no stored gateway to change yet.
    handle: async (call) => created({ message: await saveGateway(call.companyId, actorOf(call), null, call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/payment-gateways/:id',
    roles,
    handle: async (call) => {
      // Read first, so that an unusable id is refused before any charge is looked at.
      const id = pathId(call, 'Payment gateway not found');
      // The new key may be another account's, which knows nothing of them.
      if (fieldsOf(call.body).api_key_secret) await settleChargesAt(call.companyId, id);
      // The save goes ahead whatever settleChargesAt answered, unlike the removal below; only a
      // rejection from it stops the save. A body without api_key_secret skips the settling.
      return { message: await saveGateway(call.companyId, actorOf(call), id, call.body) };
    },
  },
  {
    method: 'POST',
    path: '/api/payment-gateways/test-connection',
    roles,
    // Gets the body alone, without company or id, so what is tested is what the request brings.
    handle: ({ body }) => testConnection(body),
  },
  {
    method: 'DELETE',
    path: '/api/payment-gateways/:id',
    roles,
    handle: async (call) => {
      const id = readId(call.params.id);
      // Has to come before the removal: readChargesAt finds a gateway's open charges by joining
      // its settings row, and with that row gone the join yields nothing. A falsy answer stops
      // here with 409 and the gateway stays.
      if (!(await settleChargesAt(call.companyId, id)))
        throw new Refusal(
          409,
          'A payment was begun here, and only this gateway can say what became of it. Switch it off for now, and remove it later.',
        );
      await removeGateway(call.companyId, actorOf(call), id);
      return { success: true, message: 'Gateway removed successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/payment-gateways/paypal/create-order',
    failure: 'Failed to create PayPal order',
    handle: (call) => createInvoiceOrder(authorOf(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/payment-gateways/paypal/capture-order',
    handle: (call) => captureInvoiceOrder(authorOf(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/checkout-links',
    failure: 'Failed to fetch checkout links',
    handle: ({ companyId }) => listCheckoutLinks(companyId),
  },
  {
    method: 'POST',
    path: '/api/checkout-links',
    failure: 'Failed to create checkout link',
    // The request_key in the body makes a repeated request answer the same link.
    handle: async ({ companyId, body }) => created(await createCheckoutLink(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/checkout-links/:id/deactivate',
    failure: 'Failed to deactivate checkout link',
    handle: (call) => deactivateCheckoutLink(call.companyId, linkId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/checkout-links/:id',
    failure: 'Failed to delete checkout link',
    handle: (call) => deleteCheckoutLink(call.companyId, linkId(call)),
  },
  {
    method: 'GET',
    path: '/api/checkout-links/:id/qr',
    failure: 'Failed to generate QR code',
    handle: (call) => drawCheckoutCode(call.companyId, linkId(call)),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/email',
    failure: 'Failed to email invoice',
    // findPayLink is handed over uncalled, so emailInvoice decides whether and when a pay link is
    // looked up.
    handle: (call) => emailInvoice(authorOf(call), invoiceId(call), call.body, findPayLink),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/check-payment',
    failure: 'Failed to check payment status',
    handle: (call) => checkInvoicePayment(call.companyId, invoiceId(call), call.localUserId),
  },
  {
    method: 'POST',
    path: '/api/virtual-terminal/charge',
    handle: (call) => chargeAtTerminal(authorOf(call), call.body),
  },
];
