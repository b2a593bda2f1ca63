// What the customer portal offers to the company's own people.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { state } from '../../frame/browser/state.ts';
import { managePortal } from '../../receivables/browser/places.ts';
import { offerPaymentLink } from '../../sales/browser/places.ts';
import { countPending } from './registration/pending-count.ts';

const paymentLink = () => import('./payment-link.ts');
const registrations = () => import('./registration/registration-portals.ts');
const formBuilder = () => import('./registration/builder.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'registrationPortals',
      contentId: 'registrationPortalsContent',
      title: 'Registration Portals',
      icon: 'phone',
      group: 'Sales',
      count: countPending,
      load: registrations,
    },
  ],
  modals: [{ id: 'regBuilderModal', load: formBuilder }],
  published: [
    offer(paymentLink, 'copyPaymentLink', 'generatePaymentLink', 'showPaymentLinkModal'),
    offer(registrations, 'loadRegistrationPortals', 'regCheckNow', 'regRefreshPendingBadge', 'regSwitchTab'),
    offer(
      formBuilder,
      'regCreateCustomField',
      'regMoveField',
      'regOpenBuilder',
      'regSaveBuilder',
      'regShowNewCustomField',
      'regToggleField',
    ),
    offer(
      () => import('./registration/portal-list.ts'),
      'regDeletePortal',
      'regDownloadQR',
      'regLoadPortalList',
      'regRotate',
      'regSetLive',
      'regTogglePortal',
    ),
    offer(() => import('./registration/review.ts'), 'regApprove', 'regLoadSubmissions', 'regOpenCustomer'),
  ],
  fills: [
    fill(offerPaymentLink, async (invoiceId) => (await paymentLink()).generatePaymentLink(invoiceId)),
    fill(managePortal, () => window.open(`/admin-customer-portal.html?company=${state.companyId}`)),
  ],
};
