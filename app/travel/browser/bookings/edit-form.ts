// Changes a stored booking. What the journal could not follow is told in a message that the user closes.
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import {
  amountField,
  amountOf,
  dateField,
  formFoot,
  idOf,
  labelled,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { ChangedBooking, DiagnosedBooking, ListedBooking } from '../../common/bookings.ts';
import { agentOptions, optionsOf, percentOf, readTravelLists, statusTexts, travelSuppliers } from '../travel-lists.ts';

/**
 * Reads the booking again instead of taking the row of the list, and sends its updated_at back
 * when saving. The lists are read alongside, because the template draws its options from them; if
 * either read fails, no form opens.
 */
export async function travelEditBooking(id: number): Promise<boolean> {
  const [{ booking: stored }] = await Promise.all([
    request<DiagnosedBooking>('GET', `/api/travel/bookings/${id}/diagnose`),
    readTravelLists(),
  ]);
  // The double cast switches off the compiler's check. That the fields used below are there rests
  // on what the diagnose route sends.
  const booking = stored as unknown as ListedBooking;
  const opened = vxUi.openModal(
    booking.guest_name ? `Booking of ${booking.guest_name}` : 'Edit booking',
    bodyTemplate(booking),
    formFoot('Save'),
    false,
    (requestKey) => travelSubmitEdit(booking, requestKey),
  );
  // Has to follow openModal: the fields are found by their ids in the page, and a select takes a
  // value only when its options are already drawn.
  fill(booking);
  return opened;
}

const bodyTemplate = (booking: ListedBooking) => html`<div class="form-grid">
    ${labelled('Supplier', html`<select class="form-select" id="tvEdSupplier">${optionsOf('No supplier', withStored(booking), (each) => [each.supplier_value_id, each.name])}</select>`)}
    ${labelled('Agent', html`<select class="form-select" id="tvEdAgent">${agentOptions('No agent')}</select>`)}
    ${amountField('Commission', 'tvEdCommission')}
    ${labelled("Agent's share, %", html`<input class="form-input amount" id="tvEdAgentPct" inputmode="decimal" autocomplete="off">`)}
    ${amountField('Gross trip cost', 'tvEdGross')}${amountField('Commissionable amount', 'tvEdCommissionable')}
    ${dateField('Travel start', 'tvEdStart', '')}
    ${labelled('Commission period', html`<input class="form-input" type="month" id="tvEdPeriod" placeholder="YYYY-MM">`)}
    ${textField('Booking reference', 'tvEdRef')}
    ${labelled(
      'Status',
      html`<select class="form-select" id="tvEdStatus" ?disabled=${statusesOf(booking).length < 2}>${statusesOf(
        booking,
      ).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>`,
    )}
  </div>
  <label class="field"><span>Notes</span><textarea class="form-input" id="tvEdNotes" rows="2"></textarea></label>
  ${booking.source_receipt_id === null ? nothing : html`<p class="text-muted">Filled from a scanned confirmation.</p>`}`;

/** A supplier who was put aside since stays with the booking. */
function withStored({ supplier_value_id: id, supplier_name: name }: ListedBooking) {
  // Without the added entry, fill would set the select to an id that has no option. Nothing would
  // be selected, and saving any other change would lose the supplier.
  if (id === null || travelSuppliers.some((supplier) => supplier.supplier_value_id === id)) return travelSuppliers;
  // The percentage is only there to match the shape of the others; the select uses id and name.
  return [...travelSuppliers, { supplier_value_id: id, name: name ?? '', default_commission_percent: null }];
}

/** Received and paid follow from the money. Of imported bookings people may say so: their money stands in the imported books. */
function statusesOf(booking: ListedBooking): [string, string][] {
  // Both conditions count. An imported booking with a booked commission of its own is treated like
  // one entered here.
  const isImported = booking.synthesized_from_import && booking.booked_commission === null;
  const byHand = isImported ? ['booked', 'commission_received', 'void'] : ['booked', 'void'];
  // A status that cannot be set by hand becomes the only option. For a paid booking the list is
  // just paid, the select is disabled for having fewer than two choices, and travelSubmitEdit then
  // leaves the status out.
  const offered = byHand.includes(booking.status) ? byHand : [booking.status];
  return offered.map((status) => [status, statusTexts[status] ?? status]);
}

/**
 * Puts the stored values into the drawn fields. The percentage goes through Number, so "50.00"
 * shows as 50, and the period is cut from "2024-03-01" to "2024-03", the only form a month input
 * accepts.
 */
function fill(booking: ListedBooking): void {
  const texts: Record<string, string | number | null> = {
    tvEdSupplier: booking.supplier_value_id,
    tvEdAgent: booking.sales_rep_id,
    tvEdAgentPct: booking.agent_commission_percent === null ? null : Number(booking.agent_commission_percent),
    tvEdStart: booking.travel_start,
    tvEdPeriod: booking.commission_period?.slice(0, 7) ?? null,
    tvEdRef: booking.booking_reference,
    tvEdNotes: booking.notes,
    tvEdStatus: booking.status,
  };
  // Only null and undefined become empty: a share of 0 percent stays a visible 0.
  for (const [id, text] of Object.entries(texts)) field(id).value = String(text ?? '');
  writeAmountField(field('tvEdCommission'), toCents(booking.commission_amount));
  writeAmountField(field('tvEdGross'), toCents(booking.gross_trip_cost));
  writeAmountField(field('tvEdCommissionable'), toCents(booking.commissionable_amount));
}

/**
 * Gives false when nothing was saved and undefined after a save. Every field goes out, changed or
 * not, except the status, which has a condition.
 */
async function travelSubmitEdit({ id, updated_at }: ListedBooking, requestKey: string): Promise<boolean | undefined> {
  // The month goes back as its first day, "2024-03" as "2024-03-01", which reverses the cut made
  // in fill. An empty month is sent as it is, without a day appended.
  const month = textOf('tvEdPeriod');
  // The field itself is kept, not just its value, because a disabled select must not send its
  // status: that one follows from the money.
  const status = field('tvEdStatus');
  const saved = await saveToBooks<ChangedBooking>('PATCH', `/api/travel/bookings/${id}`, {
    ...{ request_key: requestKey, updated_at },
    ...{ supplier_value_id: idOf('tvEdSupplier'), sales_rep_id: idOf('tvEdAgent') },
    ...{ commission_amount: amountOf('tvEdCommission'), agent_commission_percent: percentOf('tvEdAgentPct') },
    ...{ gross_trip_cost: amountOf('tvEdGross'), commissionable_amount: amountOf('tvEdCommissionable') },
    ...{ travel_start: textOf('tvEdStart'), commission_period: month && `${month}-01` },
    ...{ booking_reference: textOf('tvEdRef'), notes: textOf('tvEdNotes') },
    ...(!status.disabled && status.value && { status: status.value }),
  });
  if (!saved) return false;
  // The booking is saved in either case. The dialog is not awaited, so this function ends without
  // waiting for the user to close it.
  if (saved.gl_drift_warning)
    void messageDialog('Booking updated', `Booking updated, but heads up:\n\n${saved.gl_drift_warning}`);
  else showNotice('Booking updated', 'success');
  return undefined;
}
