// Where an appointment is made or changed, with the card that pays for it at once or when the work is done.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  dateField,
  labelled,
  notesField,
  numberField,
  pickerField,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, shareCents, toCents } from '../../../frame/common/money.ts';
import { customerChoice, fillCustomerChoice } from '../../../parties/browser/customer-choice.ts';
import { findActiveGateway } from '../../../receivables/browser/gateways/active-gateway.ts';
import { CardField } from '../../../receivables/browser/gateways/card-field.ts';
import type { DovariSettings, ListedAppointment, PaymentMode } from '../../common/appointments.ts';
import { readServices, readSettings, readTeam, type Service } from './basics.ts';
import { appointmentsChanged } from './changes.ts';

/**
 * Runs the modal form that creates or edits an appointment, including its discount and its card.
 * Opening loads settings, services and team into module variables, draws the choices and then
 * fills the fields, in that order, because a select can only hold a value it has an option for.
 * While the user types, the discount line is recalculated from the fields, and the payment mode
 * opens or closes the card field. Saving reads the same fields again and takes one of three
 * routes: charge and book, update, or create. Whether `edited` is set decides between new and
 * stored throughout.
 */
const id = 'dovariAppointmentModal';
/**
 * The order here is the order in the select. `pay_later` is the one mode that never asks for a
 * card.
 */
const payments: readonly (readonly [PaymentMode, string])[] = [
  ['pay_later', 'Later'],
  ['card_on_file', 'Card, when done'],
  ['prepaid', 'Card, now'],
];

/**
 * Unset until the form first opens, which is why the discount line reads it with `?.`.
 */
let settings: DovariSettings;
let services: Service[] = [];
/**
 * The appointment as it was loaded, or undefined for a new one. It also supplies the agreed
 * discount and the `updated_at` that goes with an update.
 */
let edited: ListedAppointment | undefined;

addStyles(
  `#dovari-stripe-card-element { padding: 8px 12px; border: 1px solid var(--border-field); border-radius: var(--radius); }`,
);

/**
 * Must run before the lines below, which look up elements of this body as soon as the module
 * loads.
 */
const modal = mountModal({
  id,
  title: html`<span id="dovariApptHeading"></span>`,
  size: 'medium',
  saveText: 'Save appointment',
  body: html`<input type="hidden" id="dovariApptId">
    <div class="form-grid">
      ${pickerField('Customer', { id: 'dovariApptCustomer', name: 'customer_id' })}
      ${choiceField('Service', [], { id: 'dovariApptService', name: 'product_id' })}
      ${choiceField('With', [], { id: 'dovariApptAssignedUser', name: 'assigned_user_id' })}
      ${dateField('Date', { id: 'dovariApptDate', name: 'appointment_date', required: true })}
      ${labelled('Start', html`<input class="form-input" type="time" id="dovariApptStartTime" name="start_time" required>`)}
      ${numberField('Minutes', { id: 'dovariApptDuration', name: 'duration_minutes', min: 1, max: 1440 })}
      ${amountField('Price', { id: 'dovariApptPrice' })}
      <label class="field" id="dovariDiscountSection"><span>Discount</span>
        <select class="form-select" id="dovariApptDiscountType" name="discount_type"></select></label>
      ${choiceField('Payment', payments, { id: 'dovariApptPaymentMode', name: 'payment_mode' })}
      <p class="wide text-muted hidden" id="dovariDiscountInfo" aria-live="polite"></p>
      <div class="field wide hidden" id="dovariStripeCardSection"><span>Card</span>
        <div id="dovari-stripe-card-element"></div><small class="field-error" id="dovariStripeCardError" role="alert"></small></div>
      ${textField('Title', { id: 'dovariApptTitle', name: 'title' })}
      ${textField('Place', { id: 'dovariApptLocation', name: 'location' })}
      ${notesField('Notes', { id: 'dovariApptNotes', name: 'notes' })}
      ${notesField('Notes for the staff', { id: 'dovariApptInternalNotes', name: 'internal_notes' })}
    </div>`,
  async onOpen(appointment?: Partial<ListedAppointment>) {
    // Nothing is assigned until all three have arrived, so a failed read leaves the earlier values
    // together as they were.
    const [found, all, team] = await Promise.all([readSettings(), readServices(), readTeam()]);
    // Only an `id` makes it an edit. A draft with just a date and a start time still counts as
    // new, though its values are filled in. `edited` has to be set before `fill`, which reads it
    // for the heading, the discounts and the card.
    [settings, services, edited] = [found, all, appointment?.id ? (appointment as ListedAppointment) : undefined];
    draw(field('dovariApptAssignedUser'), [
      html`<option value="">Anybody</option>`,
      ...team.map((member) => html`<option value=${member.id}>${member.username}</option>`),
    ]);
    draw(field('dovariApptService'), [
      html`<option value="">-- Select Service --</option>`,
      ...services.map((service) => html`<option value=${service.id}>${service.name}</option>`),
    ]);
    await fill(appointment ?? {});
  },
  // Closing drops the card field, so each opening starts without a card from the time before.
  onClose: () => dovariDestroyStripeCard(),
  save: (key) => save(key),
});

const card = new CardField(
  document.getElementById('dovari-stripe-card-element')!,
  document.getElementById('dovariStripeCardError')!,
);
const customer = field('dovariApptCustomer') as unknown as HTMLSelectElement;
customerChoice(customer);
field('dovariApptService').addEventListener('change', () => dovariServiceChanged());
field('dovariApptPaymentMode').addEventListener('change', () => void dovariPaymentModeChanged());
// Events from the fields bubble up to the modal, so one pair of listeners covers price, discount
// type and whatever else is edited.
for (const type of ['input', 'change']) modal.addEventListener(type, () => dovariRecalcDiscount());

export const dovariOpenAppointmentModal = (appointment?: Partial<ListedAppointment>): Promise<boolean> =>
  openModal(id, appointment);

/**
 * Starts a new appointment at a given date and time; the remaining fields get the usual defaults.
 */
export const dovariQuickCreate = (appointment_date: string, start_time: string): Promise<boolean> =>
  dovariOpenAppointmentModal({ appointment_date, start_time });

/**
 * Fetches the whole appointment first, because the form needs its `updated_at` and discount as
 * well as the visible fields.
 */
export async function dovariEditAppointment(appointmentId: number): Promise<boolean> {
  return dovariOpenAppointmentModal(await request('GET', `/api/dovari/appointments/${appointmentId}`));
}

async function fill(appointment: Partial<ListedAppointment>): Promise<void> {
  // Comes before `fillForm`, so that the stored discount type finds its option in the select.
  dovariPopulateDiscountDropdown();
  document.getElementById('dovariApptHeading')!.textContent = edited ? 'Edit appointment' : 'New appointment';
  field('dovariApptId').value = String(edited?.id ?? '');
  // The appointment is spread last and so wins over the defaults. A new one starts with today, 60
  // minutes and the payment mode and place from the settings.
  fillForm(modal.querySelector('form')!, {
    appointment_date: todayLocal(),
    duration_minutes: 60,
    payment_mode: settings.default_payment_mode,
    location: settings.default_location,
    ...appointment,
  });
  const { product_id, service_name, assigned_user_id, assigned_user_name, price, discount_amount } = appointment;
  // The stored service is passed with its name as well as its id, since the list just drawn may no
  // longer contain it. The same goes for the staff member below.
  if (product_id) chooseStored(field('dovariApptService') as unknown as HTMLSelectElement, product_id, service_name);
  if (assigned_user_id)
    chooseStored(field('dovariApptAssignedUser') as unknown as HTMLSelectElement, assigned_user_id, assigned_user_name);
  await fillCustomerChoice(customer, appointment.customer_id ?? null, appointment.customer_name);
  // The field has the price before the discount, which is taken off again when the form is saved.
  const cents = (toCents(price) ?? 0) + (toCents(discount_amount) ?? 0);
  // A stored price of 90.00 with 10.00 off goes back in as 100.00. Filling in 90.00 would take the
  // discount off a second time at the next save. A sum of zero leaves the field empty.
  writeAmountField(field('dovariApptPrice'), cents || null);
  dovariRecalcDiscount();
  // Comes last because it reads the payment mode that `fillForm` has just set.
  await dovariPaymentModeChanged();
}

/** What the service usually takes and costs. */
export function dovariServiceChanged(): void {
  const service = services.find((each) => String(each.id) === field('dovariApptService').value);
  if (!service) return;
  field('dovariApptDuration').value = String(service.default_duration_minutes || 60);
  const cents = toCents(service.unit_price);
  if (cents !== null) writeAmountField(field('dovariApptPrice'), cents);
  dovariRecalcDiscount();
}

const discounts = { military: 'Military', senior: 'Senior Citizen' } as const;
type Discount = keyof typeof discounts;

/** A stored appointment keeps what was agreed, whatever is offered since. */
const percentOf = (type: Discount): number =>
  Number(edited?.discount_type === type ? edited.discount_percent : settings[`${type}_discount_percent`]) || 10;

export function dovariPopulateDiscountDropdown(): void {
  // Keeps the fixed order military, senior, whichever of them the settings switch on.
  const offered = (['military', 'senior'] as const).filter((type) => settings[`${type}_discount_enabled`]);
  const stored = edited?.discount_type;
  // If only military is offered but the appointment was stored with senior, both are shown.
  // Without that extra option the select could not hold the stored type, and saving would lose the
  // discount.
  const shown = stored && !offered.includes(stored) ? [...offered, stored] : offered;
  document.getElementById('dovariDiscountSection')!.classList.toggle('hidden', shown.length === 0);
  draw(field('dovariApptDiscountType'), [
    html`<option value="">No Discount</option>`,
    ...shown.map((type) => html`<option value=${type}>${discounts[type]} Discount (${percentOf(type)}% off)</option>`),
  ]);
}

/** In whole cents, as it is stored. */
function readPrice() {
  const type = (field('dovariApptDiscountType').value || null) as Discount | null;
  const full = readAmountField(field('dovariApptPrice'));
  const percent = type && full ? percentOf(type) : 0;
  const off = percent ? shareCents(full!, percent, 100) : 0;
  return { type, full, percent, off, price: full === null ? null : full - off };
}

export function dovariRecalcDiscount(): void {
  const line = document.getElementById('dovariDiscountInfo')!;
  const { type, percent, off, price } = readPrice();
  // A discount type without a price takes nothing off, so the line stays hidden until there is an
  // amount to show.
  const isShown = off > 0 && type !== null;
  line.classList.toggle('hidden', !isShown);
  const isOneOfTwo = settings?.military_discount_enabled && settings.senior_discount_enabled;
  draw(
    line,
    isShown
      ? html`<b>${discounts[type]} Discount:</b> -${formatMoney(off)} (${percent}%) → <b>${formatMoney(price!)}</b>${
          isOneOfTwo ? html`<br><small>Only one discount may be applied per appointment.</small>` : nothing
        }`
      : nothing,
  );
}

/** A card is taken when the appointment is made, never afterwards. */
export async function dovariPaymentModeChanged(): Promise<void> {
  // An edit never opens the card field, whatever mode is chosen, and `save` checks `edited` in the
  // same way.
  const needsCard = !edited && field('dovariApptPaymentMode').value !== 'pay_later';
  document.getElementById('dovariStripeCardSection')!.classList.toggle('hidden', !needsCard);
  if (needsCard) await dovariInitStripeCard();
  else dovariDestroyStripeCard();
}

/**
 * True only while an opened card field is ready to be read. `save` relies on it before calling
 * `card.read`.
 */
let hasCard = false;

/**
 * Failures are written beside the field and not thrown, so the rest of the form still opens and
 * can be saved with payment later.
 */
export async function dovariInitStripeCard(): Promise<void> {
  const failure = document.getElementById('dovariStripeCardError')!;
  hasCard = false;
  try {
    const gateway = await findActiveGateway(['stripe']);
    if (gateway) {
      await card.open(gateway);
      // Set only after `open` has finished; until then a prepaid save is turned away.
      hasCard = true;
    } else failure.textContent = 'No active Stripe gateway. Configure in Settings > Payment Gateway.';
  } catch (error) {
    failure.textContent = `Failed to initialize card form: ${(error as Error).message}`;
  }
}

export function dovariDestroyStripeCard(): void {
  card.close();
  hasCard = false;
}

/**
 * Takes the line break before the tag along, so removing a tag leaves no blank line. It is global,
 * so several tags go at once.
 */
const cardTag = /\n?\[stripe_pm:pm_\w+\]/g;

/**
 * Returns false when the user backs out or something is missing, and undefined once the
 * appointment is stored. The checks come before the card is read, and the card before the form,
 * because reading the card may change the staff notes.
 */
async function save(request_key: string): Promise<unknown> {
  const mode = field('dovariApptPaymentMode').value;
  const { type, percent, off, price } = readPrice();
  // Refuses a price of 0 as well as an empty one, after the discount: there has to be something to
  // charge now.
  if (!edited && mode === 'prepaid' && !price)
    return complainAbout(field('dovariApptPrice'), 'Price is required for pre-payment bookings');
  if (!edited && mode === 'prepaid' && !hasCard) {
    showNotice('Card form not initialized', 'error');
    return false;
  }
  let paymentMethod: string | null = null;
  // A kept card is optional: with `card_on_file` and no card field ready, the appointment is saved
  // without a tag, and completing it later bills without a charge.
  if (!edited && mode !== 'pay_later' && hasCard) {
    paymentMethod = await card.read();
    if (paymentMethod === null) return false;
  }
  // A refused save has left its card there: the new one takes its place.
  const notes = field('dovariApptInternalNotes');
  // "Ring twice" becomes "Ring twice" with `[stripe_pm:pm_1a]` on the next line; empty notes
  // become the tag alone. This must happen before `readForm` below, which picks the tag up from
  // the field, and `dovariCompleteAndInvoice` later reads it from there.
  if (paymentMethod && mode === 'card_on_file')
    notes.value = [notes.value.replace(cardTag, '').trim(), `[stripe_pm:${paymentMethod}]`].filter(Boolean).join('\n');
  // The computed values come after the form's own, so they replace what the form holds under the
  // same names. The price sent is the one after the discount.
  const body = {
    ...readForm(modal.querySelector('form')!),
    price: price === null ? null : centsToDecimal(price),
    discount_type: type,
    discount_percent: percent,
    discount_amount: centsToDecimal(off),
  };
  // Payment and booking go in one request, so the browser never holds a charge for which it must
  // still make the appointment.
  if (!edited && mode === 'prepaid') {
    showNotice('Processing payment...', 'info');
    const sent = { payment_method_id: paymentMethod, appointment_data: body, request_key };
    const { amount_charged } = await request<{ amount_charged: number }>('POST', '/api/dovari/charge-and-book', sent);
    showNotice(`Payment of $${amount_charged.toFixed(2)} successful! Appointment confirmed.`, 'success');
  } else if (edited) {
    const path = `/api/dovari/appointments/${edited.id}`;
    const stored = { ...body, updated_at: edited.updated_at as string | undefined };
    // A false answer means the update was not carried out, so the method ends before the notice
    // and the refresh.
    if (!(await sendUnlessChanged(stored, (sent) => request('PUT', path, sent)))) return false;
    showNotice('Appointment updated!', 'success');
  } else {
    await request('POST', '/api/dovari/appointments', { ...body, request_key });
    showNotice('Appointment created!', 'success');
  }
  await appointmentsChanged();
  return undefined;
}

/**
 * Goes through the modal and does not call `save` directly, since the modal supplies the request
 * key.
 */
export const dovariSaveAppointment = (): Promise<boolean> => saveModal(id);
