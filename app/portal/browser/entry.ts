// What the customer portal offers to the company's own people.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { state } from '../../frame/browser/state.ts';
import { managePortal } from '../../receivables/browser/places.ts';
import { offerPaymentLink } from '../../sales/browser/places.ts';

const paymentLink = () => import('./payment-link.ts');

export const entry: AreaEntry = {
  published: [offer(paymentLink, 'copyPaymentLink', 'generatePaymentLink', 'showPaymentLinkModal')],
  fills: [
    fill(offerPaymentLink, async (invoiceId) => (await paymentLink()).generatePaymentLink(invoiceId)),
    fill(managePortal, () => window.open(`/admin-customer-portal.html?company=${state.companyId}`)),
  ],
};
