// What the customer portal offers to the company's own people.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { state } from '../../frame/browser/state.ts';
import { managePortal } from '../../receivables/browser/places.ts';
import { offerPaymentLink } from '../../sales/browser/places.ts';
import { countPending } from './registration/pending-count.ts';

/**
 * A loader imports its module when it is called, not when this entry is read. A module is
 * evaluated once and later calls get the same one, so a loader can be named in several places
 * below at no extra cost.
 */
const paymentLink = () => import('./payment-link.ts');
const registrations = () => import('./registration/registration-portals.ts');
/**
 * Stands behind `regBuilderModal` and behind six published functions; whichever is used first
 * starts the import.
 */
const formBuilder = () => import('./registration/builder.ts');
/**
 * The loader of the view `dovari`, and also of the published `dovariSwitchView`.
 */
const appointments = () => import('./appointments/appointments.ts');
const appointmentForm = () => import('./appointments/appointment-form.ts');
const appointmentDetail = () => import('./appointments/appointment-detail.ts');
const serviceForm = () => import('./appointments/service-form.ts');
/**
 * One module holds two dialogs, `dovariPlanModal` and `dovariEnrollModal`, which is why the loader
 * appears twice among the modals.
 */
const planForms = () => import('./appointments/plan-forms.ts');

/**
 * Ties names and ids to loaders, so that the rest of the program can refer to these screens before
 * their code is there. The names after a loader in `offer` are exports of its module, as the three
 * of payment-link.ts show; rename them in both places. `countPending` is imported directly, so the
 * count does not pull in the registration screens. The address for `managePortal` is built when it
 * is called, and so uses the company chosen at that moment.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'dovari',
      contentId: 'dovariContent',
      title: 'Appointments',
      icon: 'calendar',
      group: 'Sales',
      isOffered: isAtHome,
      load: appointments,
    },
    {
      view: 'registrationPortals',
      contentId: 'registrationPortalsContent',
      title: 'Registration Portals',
      icon: 'phone',
      group: 'Sales',
      isOffered: isAtHome,
      count: countPending,
      load: registrations,
    },
  ],
  modals: [
    { id: 'regBuilderModal', load: formBuilder },
    { id: 'dovariAppointmentModal', load: appointmentForm },
    { id: 'dovariDetailModal', load: appointmentDetail },
    { id: 'dovariServiceModal', load: serviceForm },
    { id: 'dovariPlanModal', load: planForms },
    { id: 'dovariEnrollModal', load: planForms },
    { id: 'dovariBlockedTimeModal', load: () => import('./appointments/blocked-time-form.ts') },
  ],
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
    offer(appointments, 'dovariSwitchView'),
    offer(() => import('./appointments/calendar.ts'), 'dovariCalendarNav', 'dovariMonthDayClick'),
    offer(
      appointmentForm,
      'dovariEditAppointment',
      'dovariOpenAppointmentModal',
      'dovariQuickCreate',
      'dovariSaveAppointment',
    ),
    offer(appointmentDetail, 'dovariCompleteAndInvoice', 'dovariShowDetail', 'dovariUpdateStatus'),
    offer(serviceForm, 'dovariEditService', 'dovariOpenServiceModal', 'dovariSaveService'),
    offer(planForms, 'dovariEnrollCustomer', 'dovariOpenPlanModal', 'dovariSavePlan'),
    offer(
      () => import('./appointments/settings.ts'),
      'dovariCopyBookingLink',
      'dovariPreviewCloudBooking',
      'dovariSaveBusinessHours',
      'dovariSaveSettings',
      'dovariSetReadOnly',
      'dovariShowInlinePreview',
    ),
  ],
  quickActions: [
    {
      label: 'Appointment',
      group: 'Sales',
      // The first await yields the module, and the function is then called on it. A failed import
      // rejects the promise that `run` returns.
      run: async () => (await appointmentForm()).dovariOpenAppointmentModal(),
    },
  ],
  fills: [
    fill(offerPaymentLink, async (invoiceId) => (await paymentLink()).generatePaymentLink(invoiceId)),
    fill(managePortal, () => window.open(`/admin-customer-portal.html?company=${state.companyId}`)),
  ],
};
