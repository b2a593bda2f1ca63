// One appointment, and what comes next: from the booking to the invoice.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { factList } from '../../../frame/browser/record-parts.ts';
import { type MenuItem, openRowMenu } from '../../../frame/browser/records/row-menu.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { viewCustomerDetail } from '../../../receivables/browser/customers/customer.ts';
import {
  type AppointmentStatus,
  formatTime,
  holdsNoTime,
  type ListedAppointment,
  nextStatuses,
} from '../../common/appointments.ts';
import { dovariEditAppointment } from './appointment-form.ts';
import { readSettings } from './basics.ts';
import { appointmentsChanged } from './changes.ts';
import { dovariPaymentBadge, dovariStatusBadge } from './status.ts';

/**
 * Shows one stored appointment in a modal, with the facts in the body and the possible next steps
 * in the footer. Opening fetches the appointment anew, and both halves are drawn from that one
 * answer. The buttons act on that same copy, so its `updated_at` travels with a status change or a
 * deletion as the state the user saw. Each action that alters the appointment asks where needed,
 * sends its request, shows a notice and ends in `done`, which closes the modal and announces the
 * change. Billing runs on its own path and fetches the appointment once more.
 */
const id = 'dovariDetailModal';

mountModal({
  id,
  title: 'Appointment',
  size: 'medium',
  body: html`<div class="aside" id="dovariDetailBody"></div>`,
  footer: html`<span class="toolbar" id="dovariDetailActions"></span>`,
  // Both draws wait for the answer, so a failed request rejects here before either half is
  // touched.
  async onOpen(appointmentId: number) {
    const appointment = await request<ListedAppointment>('GET', `/api/dovari/appointments/${appointmentId}`);
    draw(document.getElementById('dovariDetailBody')!, factsOf(appointment));
    draw(document.getElementById('dovariDetailActions')!, actionsOf(appointment));
  },
});

export const dovariShowDetail = (appointmentId: number): Promise<boolean> => openModal(id, appointmentId);

/**
 * A missing amount counts as 0 cents, so the callers need no null check of their own.
 */
const money = (amount: string | null) => formatMoney(toCents(amount) ?? 0);
/**
 * A completed appointment is not over in this sense: it can still be invoiced, so it keeps the
 * main button.
 */
const isOver = ({ status }: ListedAppointment) => ['cancelled', 'no_show', 'invoiced'].includes(status);

/**
 * The card reference that the form keeps in the staff notes is swapped for the words "Card on
 * file", so the raw tag never appears among the facts.
 */
function factsOf(appointment: ListedAppointment): TemplateResult {
  const { customer_id, customer_name, invoice_id, invoice_number, discount_amount } = appointment;
  // Filtering before the join drops the dash too when one of the two times is empty.
  const times = [formatTime(appointment.start_time), formatTime(appointment.end_time)].filter(Boolean).join(' – ');
  // The customer opens only once this modal has really closed. When `closeModal` resolves to
  // false, the user stays here. The `!` holds because the button is drawn only with a
  // `customer_id`.
  const openCustomer = async () => {
    if (await closeModal(id)) await viewCustomerDetail(customer_id!);
  };
  // The stored price already has the discount taken off. A price of 90.00 with a discount of 10.00
  // therefore reads as 90.00 after 10.00 off, from a full price of 100.00. No discount, or one of
  // zero, adds no words.
  const discount = toCents(discount_amount) ? ` after ${money(discount_amount)} off` : '';
  return factList(`${formatDateOnPaper(appointment.appointment_date)}, ${times}`, [
    ['Status', dovariStatusBadge(appointment.status)],
    [
      'Customer',
      customer_id && html`<button type="button" class="btn-link" @click=${openCustomer}>${customer_name}</button>`,
    ],
    ['Phone', appointment.customer_phone],
    ['Email', appointment.customer_email],
    ['Service', appointment.service_name],
    ['Title', appointment.title],
    ['With', appointment.assigned_user_name],
    ['Place', appointment.location],
    ['Price', appointment.price && `${money(appointment.price)}${discount}`],
    ['Payment', dovariPaymentBadge(appointment.payment_status)],
    [
      'Invoice',
      invoice_id &&
        html`<button type="button" class="btn-link" @click=${() => findOwner('invoice')?.(invoice_id)}>${invoice_number}</button>`,
    ],
    ['Notes', appointment.notes],
    ['For the staff', appointment.internal_notes?.replace(/\[stripe_pm:\w+\]/g, 'Card on file')],
  ]);
}

/**
 * A status without a label here gets neither a button nor a menu entry. `invoiced` is left out
 * because it is reached by billing, not by a plain status change.
 */
const steps: Partial<Record<AppointmentStatus, string>> = {
  confirmed: 'Confirm',
  in_progress: 'Start',
  completed: 'Completed',
  cancelled: 'Cancel appointment',
  no_show: 'No-show',
};

/**
 * Divides the allowed next statuses in two: those that give the time back go into the menu beside
 * Delete, the others become buttons in the footer. The two filters are exact opposites, so no
 * status shows up twice or gets lost.
 */
function actionsOf(appointment: ListedAppointment): TemplateResult {
  const next = nextStatuses[appointment.status].filter((status) => steps[status]);
  const step = (status: AppointmentStatus) =>
    html`<button type="button" class="btn writes" @click=${once(() => changeStatus(appointment, status))}>${steps[status]}</button>`;
  const edit = async () => {
    if (await closeModal(id)) await dovariEditAppointment(appointment.id);
  };
  // Delete is added whatever the status, so the menu is never empty.
  const more: MenuItem[] = [
    ...next.filter(holdsNoTime).map((status) => ({
      text: steps[status]!,
      icon: 'void' as const,
      run: () => changeStatus(appointment, status),
    })),
    { text: 'Delete', icon: 'delete', run: () => remove(appointment) },
  ];
  return html`<button type="button" class="btn btn-quiet writes" title="More" aria-label="More for this appointment" aria-haspopup="menu"
      @click=${({ currentTarget }: Event) => openRowMenu(currentTarget as HTMLElement, more)}>${icon('more')}</button>
    <button type="button" class="btn writes" @click=${edit}>Edit</button>
    ${next.filter((status) => !holdsNoTime(status)).map(step)}
    ${
      isOver(appointment)
        ? nothing
        : html`<button type="button" class="btn btn-primary writes" @click=${once(() => dovariCompleteAndInvoice(appointment.id))}>Complete &amp; invoice</button>`
    }`;
}

/** The customer may want it back, or come another time. */
const moneyStays = ({ payment_status, price, customer_name }: ListedAppointment) =>
  payment_status === 'paid'
    ? `\n\nThe payment of ${money(price)} stays with ${customer_name}. You can refund it there.`
    : '';

/**
 * The single way from a button or menu entry to a new status. Only steps that free the time ask
 * first here, while completing may turn into billing, which asks its own question.
 */
async function changeStatus(appointment: ListedAppointment, status: AppointmentStatus): Promise<void> {
  if (holdsNoTime(status)) {
    // Whatever frees the time and is not `cancelled` gets the no-show question, so another such
    // status would need its own words here.
    const message = `${status === 'cancelled' ? 'Cancel this appointment?' : 'Did the customer not come?'} Its time is free again.${moneyStays(appointment)}`;
    if (!(await confirmDialog({ title: steps[status]!, message, confirmText: steps[status], cancelText: 'Go back' })))
      return;
  }
  // Declining the question in `dovariCompleteAndInvoice` leaves the status as it was, because this
  // returns before the plain update.
  if (status === 'completed' && (await isBilledAtOnce(appointment))) return dovariCompleteAndInvoice(appointment.id);
  await dovariUpdateStatus(appointment.id, status, appointment.updated_at);
}

/** Some companies bill whatever is done. What costs nothing is done without, and so is what another system bills. */
async function isBilledAtOnce({ customer_id, price }: ListedAppointment): Promise<boolean> {
  const { auto_invoice_on_complete: isAutomatic, read_only: isReadOnly } = await readSettings();
  // All four conditions must hold. Otherwise the appointment is just marked as completed and can
  // be invoiced later by hand.
  return isAutomatic && !isReadOnly && customer_id !== null && price !== null;
}

/** With the time of the change that the user has seen, nobody ends an appointment that was paid since. */
export async function dovariUpdateStatus(
  appointmentId: number,
  status: AppointmentStatus,
  updated_at?: string,
): Promise<void> {
  // A refused request throws here, so the success notice is skipped and the modal stays open with
  // what the user saw.
  await request('PATCH', `/api/dovari/appointments/${appointmentId}/status`, { status, updated_at });
  showNotice(`Appointment ${status}`, 'success');
  await done();
}

/**
 * Closes the modal before the change is announced. It runs only after the server has accepted the
 * request.
 */
async function done(): Promise<void> {
  await closeModal(id);
  await appointmentsChanged();
}

async function remove(appointment: ListedAppointment): Promise<void> {
  // Tells the user that deleting the appointment leaves its invoice in place. Without an invoice
  // number the sentence is dropped.
  const invoice = appointment.invoice_number ? ` Invoice ${appointment.invoice_number} stays.` : '';
  const message = `Delete this appointment?${invoice}${moneyStays(appointment)}`;
  if (!(await confirmDialog({ title: 'Delete appointment', message, confirmText: 'Delete', danger: true }))) return;
  await request('DELETE', `/api/dovari/appointments/${appointment.id}`, { updated_at: appointment.updated_at });
  showNotice('Appointment deleted', 'success');
  await done();
}

/**
 * These amounts arrive as numbers, unlike the decimal strings of an appointment, which is why
 * `toFixed` works on them directly.
 */
interface Invoiced {
  invoice_number: string;
  total_amount: number;
}

/** Charges the card that was kept, if there is one, and bills the work. */
export async function dovariCompleteAndInvoice(appointmentId: number): Promise<void> {
  // Callers pass only the id, so price, payment mode and notes are fetched fresh before the user
  // is asked to agree to an amount.
  const path = `/api/dovari/appointments/${appointmentId}`;
  const { payment_mode, internal_notes, price } = await request<ListedAppointment>('GET', path);
  // Staff notes ending in `[stripe_pm:pm_1a]` give `pm_1a`. In another payment mode, or without a
  // tag, the value is falsy and the work is billed without a charge, so a prepaid appointment is
  // not charged again here.
  const card = payment_mode === 'card_on_file' && /\[stripe_pm:(pm_\w+)\]/.exec(internal_notes ?? '')?.[1];
  const message = card
    ? `Complete this appointment and charge the customer's card ${money(price)}?`
    : 'Complete this appointment and generate an invoice?';
  const confirmText = card ? 'Charge and invoice' : 'Complete & invoice';
  if (!(await confirmDialog({ title: 'Complete & invoice', message, confirmText }))) return;
  // The charge comes before the invoice: if it fails, the error leaves the method and no invoice
  // is requested.
  if (card) {
    showNotice('Charging card...', 'info');
    const { amount } = await request<{ amount: number }>('POST', `${path}/charge`, { payment_method_id: card }).catch(
      (error) => {
        // The same error object is thrown on with a longer message, so its type and other
        // properties survive for whoever catches it.
        error.message = `Card charge failed: ${error.message}`;
        throw error;
      },
    );
    showNotice(`Card charged $${amount.toFixed(2)} successfully!`, 'success');
  }
  const { invoice_number, total_amount } = await request<Invoiced>('POST', `${path}/complete-and-invoice`);
  showNotice(`Invoice ${invoice_number} generated for $${total_amount.toFixed(2)}`, 'success');
  await Promise.all([done(), journalChanged()]);
}
