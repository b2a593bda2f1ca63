// How appointments stand, in words and dots.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { Appointment, AppointmentStatus } from '../../common/appointments.ts';

/**
 * The `Record` type demands a word for each status, so a status added to `AppointmentStatus` stops
 * the build until it is named here.
 */
export const statusWords: Readonly<Record<AppointmentStatus, string>> = {
  scheduled: 'Scheduled',
  confirmed: 'Confirmed',
  in_progress: 'In progress',
  completed: 'Completed',
  cancelled: 'Cancelled',
  no_show: 'No-show',
  invoiced: 'Invoiced',
};

/**
 * Endings of the CSS class: `completed` is drawn with `status-soon`. Some statuses share a look,
 * such as `cancelled` and `no_show`, so the word has to tell them apart.
 */
const looks: Readonly<Record<AppointmentStatus, string>> = {
  scheduled: 'pending',
  confirmed: 'paid',
  in_progress: 'partial',
  completed: 'soon',
  cancelled: 'void',
  no_show: 'void',
  invoiced: 'paid',
};

export const dovariStatusBadge = (status: AppointmentStatus): TemplateResult =>
  html`<span class="status status-${looks[status]}">${statusWords[status]}</span>`;

const paymentWords = { pending: 'Not paid', paid: 'Paid', refunded: 'Refunded', waived: 'Waived' } as const;
/**
 * Only `paid` stands out; the other three look alike and differ by their word.
 */
const paymentLooks = { pending: 'void', paid: 'paid', refunded: 'void', waived: 'void' } as const;

export const dovariPaymentBadge = (status: Appointment['payment_status']): TemplateResult =>
  html`<span class="status status-${paymentLooks[status]}">${paymentWords[status]}</span>`;
