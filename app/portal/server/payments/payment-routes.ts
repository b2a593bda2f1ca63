/*
 * Maps the addresses of payment links to their handlers. A signed-in company makes a link, the
 * customer opens its page under `/pay`, and the scripts there call the public portal routes with
 * the same token. Those routes have no session, so each handler looks the token up itself before
 * doing anything else.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { pathId, type Route } from '../../../frame/server/routes.ts';
import { findObstacles, makePaymentLink } from './payment-links.ts';
import { captureAtPaypal, findBankPayment, orderAtPaypal, payWithCard, readPaymentPage } from './payment-page.ts';

const failure = 'The payment could not be processed. Please try again.';

export const paymentRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/invoices/:id/generate-payment-link',
    failure: 'Failed to generate payment link',
    // The link is made first, and `findObstacles` then adds warnings. An obstacle does not prevent
    // the link; it is reported next to it.
    handle: async (call) => {
      const id = pathId(call, 'Invoice not found');
      const link = await makePaymentLink(call.companyId, id);
      return { success: true, ...link, warnings: await findObstacles(authorOf(call), id) };
    },
  },
  {
    method: 'GET',
    path: '/pay/:token',
    access: 'public',
    // The token goes into a header, so it must have exactly the form of a real one, 64 hexadecimal
    // digits. The page is sent for other tokens, too, and the portal route then refuses them.
    handle: ({ reply, params }) => {
      // The invoice is on its way while the page's scripts still load.
      if (/^[0-9a-f]{64}$/.test(params.token ?? ''))
        reply.header('Link', `</api/public/payment-portal/${params.token}>; rel=preload; as=fetch; crossorigin`);
      return reply.sendFile('payment-portal.html');
    },
  },
  {
    method: 'GET',
    path: '/estimate/:token',
    access: 'public',
    handle: ({ reply }) => reply.sendFile('estimate-accept.html'),
  },
  {
    method: 'GET',
    path: '/api/public/payment-portal/:token',
    access: 'public',
    failure: 'Failed to load invoice',
    handle: readPaymentPage,
  },
  { method: 'POST', path: '/api/public/payment-portal/:token/pay', access: 'public', failure, handle: payWithCard },
  {
    method: 'POST',
    path: '/api/public/payment-portal/:token/paypal-order',
    access: 'public',
    failure,
    handle: orderAtPaypal,
  },
  {
    method: 'POST',
    path: '/api/public/payment-portal/:token/paypal-capture',
    access: 'public',
    failure,
    handle: captureAtPaypal,
  },
  {
    method: 'POST',
    path: '/api/public/payment-portal/:token/bank-payment',
    access: 'public',
    failure,
    handle: findBankPayment,
  },
];
