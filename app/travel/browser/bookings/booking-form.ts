// A new booking: what the supplier pays on it, and what the agent gets. A scanned confirmation fills it in.

import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { appPrompt } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { checkAmounts, readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { chooseStored } from '../../../frame/browser/inputs/select-options.ts';
import { SmartAutocomplete } from '../../../frame/browser/inputs/smart-autocomplete.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { formatMoney, parseFigure, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import {
  amountField,
  amountOf,
  dateField,
  idOf,
  labelled,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import type { SavedBooking, ScannedConfirmation, Supplier } from '../../common/bookings.ts';
import { agentShare, commissionOn, usualAgentPercent } from '../../common/shares.ts';
import {
  addGuest,
  addSupplier,
  nameWithInitials,
  optionsOf,
  percentOf,
  readTravelLists,
  travelGuests,
  travelReps,
  travelSuppliers,
} from '../travel-lists.ts';

/**
 * Stands among the supplier ids as the value of an option, so it must never equal one.
 * travelSupplierChanged takes it as a command and not as a choice.
 */
const adding = '__add__';

/** Until somebody types a commission, or a document states one, it follows from the supplier's rate. */
let commissionIsAuto = true;
/**
 * Sent with each attempt to save and replaced once the booking is stored. A repeated attempt after
 * a lost answer thus carries the same key, by which the server can tell it from a second booking.
 */
let requestKey = newRequestKey();

const pane = () => document.getElementById('tvPane_entry')!;

// The suppliers and agents on offer belong to one company. With the pane emptied, tvForm is gone,
// and showBookingForm draws a fresh form the next time.
onCompanyChanged(() => draw(pane(), null));

/** Suppliers, agents and percents may have changed since; what stands in the form stays. */
export async function showBookingForm(): Promise<void> {
  // An existing form isn't drawn again: drawForm attaches the combo box and the guest list to its
  // elements, which should happen once for each form.
  if (!document.getElementById('tvForm')) drawForm();
  await refreshBookingDropdowns();
}

function drawForm(): void {
  // The commission field of a new form is empty, so it may follow the supplier's rate again,
  // whatever was typed into the form before.
  commissionIsAuto = true;
  // Drawing comes first, because everything after it looks up elements by id. The two selects have
  // no options yet; offerChoices fills them once the lists are read.
  draw(pane(), formTemplate());
  ComboSelect.attach(select('tvSupplier'), { placeholder: 'Select supplier…', allowClear: false });
  SmartAutocomplete.attach<string>(field('tvGuest'), document.getElementById('tvGuestList')!, {
    // Finds the typed text anywhere in a name and in any case: "ann" offers both "Anna" and
    // "Joanne". The list is read at each call, so guests added since the form was drawn are
    // offered too.
    items: (typed) => travelGuests.filter((name) => name.toLowerCase().includes(typed.trim().toLowerCase())),
    label: (name) => name,
  });
  // Nothing is chosen or typed yet, so this only puts zero amounts in place of the empty totals.
  travelRecalc();
}

const select = (id: string) => document.getElementById(id) as HTMLSelectElement;

/** What follows from a field, while it is typed and once it is left. */
function followField({ target, type }: Event): unknown {
  // The grid listens to both input and change, and a select fires both for one choice.
  const { id } = target as HTMLInputElement;
  // Acting on change alone keeps the question for a new supplier's name from being asked twice.
  if (id === 'tvSupplier') return type === 'change' && travelSupplierChanged();
  // A change of agent replaces the percent but leaves the commission alone, as that depends on the
  // supplier only.
  if (id === 'tvAgent') return type === 'change' && travelRecalc(false, true);
  if (id === 'tvCommission' && type === 'input') return typeCommission();
  // Only the two amounts that a commission can be based on may rework it. Typing in other fields
  // just brings the totals up to date.
  return travelRecalc(id === 'tvGross' || id === 'tvCommissionable');
}

/**
 * The other functions find these fields by id, so an id can't change here alone. The listeners sit
 * on the grid and get the events of all fields inside it; the file input lies outside and has its
 * own. The hidden tvSourceReceipt carries the id of a scanned document to the save. With
 * novalidate, the checks are left to travelSaveBooking.
 */
const formTemplate = () => html`<form class="travel-form" id="tvForm" novalidate @submit=${submit}>
  <div class="stack">
    <div class="toolbar writes"><label class="btn">${icon('upload')}Scan a confirmation<input type="file" class="visually-hidden" id="tvScanFile"
        accept=".pdf,image/*" @change=${travelScanConfirmation}></label>
      <span class="text-muted" id="tvScanStatus" role="status">A PDF or a picture fills in the form.</span></div>
    <input type="hidden" id="tvSourceReceipt">
    <div class="form-grid" @input=${followField} @change=${followField}>
      <div class="field"><label class="field-label" for="tvSupplier">Supplier</label><select id="tvSupplier"></select></div>
      ${labelled('Agent', html`<select class="form-select" id="tvAgent"></select>`)}
      ${labelled(
        "Agent's share, %",
        html`<input class="form-input amount" id="tvAgentPct" inputmode="decimal" autocomplete="off">`,
      )}
      <p class="field-hint wide hidden" id="tvSupplierHint"></p>
      <div class="field"><label class="field-label" for="tvGuest">Guest</label>
        <input class="form-input" id="tvGuest" autocomplete="off" maxlength="255"><div id="tvGuestList"></div></div>
      ${textField('Booking reference', 'tvRef')}${dateField('Travel start', 'tvStart', '')}
      ${labelled('Commission period', html`<input class="form-input" type="month" id="tvPeriod" placeholder="YYYY-MM">`)}
      ${amountField('Gross trip cost', 'tvGross')}${amountField('Commissionable amount', 'tvCommissionable', false, 'The gross')}
      ${amountField('Commission', 'tvCommission')}
    </div>
  </div>
  <aside class="totals travel-split" aria-live="polite">
    <div><span>Commission</span><output id="tvCalcComm"></output></div>
    <div><span>Agent gets</span><output id="tvCalcAgent"></output></div>
    <div class="total"><span>Agency keeps</span><output id="tvCalcMeridale"></output></div>
    <button type="submit" class="btn btn-primary writes" id="tvSave">Save booking</button>
  </aside>
</form>`;

/** Reads the lists anew and offers them; what is chosen stays chosen. */
export async function refreshBookingDropdowns(): Promise<void> {
  await readTravelLists();
  // The form may have gone while the lists were on their way, for example because the company was
  // changed. offerChoices would then fail on the missing selects.
  if (document.getElementById('tvForm')) offerChoices();
}

/**
 * Fills both selects from the lists in memory, without asking the server.
 */
function offerChoices(): void {
  // Must be read before the options are drawn anew, since that can lose the choice. A select
  // without options has no selected one, hence the empty text.
  const [supplier, agent] = [select('tvSupplier'), select('tvAgent')].map(({ value, selectedOptions }) => ({
    value,
    text: selectedOptions[0]?.text ?? '',
  })) as [Chosen, Chosen];
  draw(select('tvSupplier'), [
    optionsOf('Select supplier…', travelSuppliers, (each) => [each.supplier_value_id, labelOfSupplier(each)]),
    html`<option value=${adding}>Add new supplier…</option>`,
  ]);
  // A missing flag counts as active; only an explicit false takes an agent off the list.
  const active = travelReps.filter((rep) => rep.is_active !== false);
  draw(
    select('tvAgent'),
    optionsOf('Select agent…', active, (rep) => [
      rep.id,
      rep.default_commission_percent === null
        ? nameWithInitials(rep)
        : `${nameWithInitials(rep)} — ${Number(rep.default_commission_percent)}%`,
    ]),
  );
  // An answer that was on its way may not know a supplier who was just added.
  chooseStored(select('tvSupplier'), supplier.value, supplier.text);
  // An agent who was chosen and has since become inactive isn't among the new options, so the
  // remembered label goes along with the id.
  chooseStored(select('tvAgent'), agent.value, agent.text);
  const hint = document.getElementById('tvSupplierHint')!;
  // Shown only while the company has no suppliers, when the dropdown offers nothing but adding
  // one.
  hint.classList.toggle('hidden', travelSuppliers.length > 0);
  hint.textContent =
    'No suppliers yet — pick “Add new supplier…” in the dropdown above, or add them under Settings → Tracking Dimensions → Supplier.';
}

/**
 * What a select had chosen before its options were replaced. The text is kept because an id alone
 * can't label an option that the new list lacks.
 */
interface Chosen {
  value: string;
  text: string;
}

/**
 * Number drops trailing zeros, so a rate of "10.00" reads "(10%)". A rate of 0 is shown as well;
 * only null, for no rate, leaves the name alone.
 */
const labelOfSupplier = ({ name, default_commission_percent: rate }: Supplier) =>
  rate === null ? name : `${name} (${Number(rate)}%)`;

/**
 * Handles a choice of supplier, including the option that adds one. A failed request to add isn't
 * caught here; the select is then empty, and nothing was added.
 */
export async function travelSupplierChanged(): Promise<void> {
  // An ordinary choice may bring a new commission, unless one was typed or stated by a document.
  if (select('tvSupplier').value !== adding) return travelRecalc(true);
  // Emptied before the question is asked, so that after a cancel the command doesn't stay behind
  // as the chosen supplier, and offerChoices doesn't remember it as one.
  select('tvSupplier').value = '';
  const name = (
    await appPrompt('New supplier name:', '', { title: 'Add Supplier', placeholder: 'Harbor Cruise Line' })
  )?.trim();
  // A cancelled question gives no name and a blank one is trimmed to nothing; neither adds a
  // supplier.
  if (name) {
    const added = await request<Supplier>('POST', '/api/travel/suppliers', { name });
    // The order matters: the supplier must be in the list before offerChoices draws it, and the
    // option must exist before it can be selected, as a select ignores a value that it has no
    // option for.
    addSupplier(added);
    offerChoices();
    select('tvSupplier').value = String(added.supplier_value_id);
    select('tvAgent').focus();
    showNotice(`Supplier "${name}" added`, 'success');
  }
  // Reached after a cancel too. Without a supplier there is no rate, so a commission in the field
  // stays as it is.
  travelRecalc(true);
}

function typeCommission(): void {
  // Emptied, it is worked out again with the next amount.
  commissionIsAuto = field('tvCommission').value.trim() === '';
  // Called without leave to work out the commission. Otherwise a field that was just emptied would
  // fill up again before the user could type into it.
  travelRecalc();
}

/** Works out the commission, where it may follow from the supplier's rate, and how it is shared. */
export function travelRecalc(mayAutoCommission = false, agentChanged = false): void {
  // Ids are compared as text, because a select's value is a string. With no match there is no
  // rate, and no commission is worked out.
  const supplier = travelSuppliers.find((each) => String(each.supplier_value_id) === select('tvSupplier').value);
  const rate = supplier?.default_commission_percent ?? null;
  // In cents. The commissionable amount goes first and the gross stands in only when that is
  // empty: a gross of 2,000.00 alone gives 200,000. A commissionable amount of 0 counts and isn't
  // replaced by the gross.
  const base = readAmountField(field('tvCommissionable')) ?? readAmountField(field('tvGross'));
  // All four conditions are needed: the caller allows it, nobody has set a commission, the
  // supplier has a rate, and there is an amount. If one fails, the field keeps what it has.
  if (mayAutoCommission && commissionIsAuto && rate !== null && base !== null)
    writeAmountField(field('tvCommission'), commissionOn(base, rate));
  const percent = field('tvAgentPct');
  const agent = travelReps.find((rep) => String(rep.id) === select('tvAgent').value);
  // An agent without a percent of their own gets the usual one. Going through Number turns "60.00"
  // into "60". With no agent chosen it is empty.
  const usual = agent ? String(Number(agent.default_commission_percent ?? usualAgentPercent)) : '';
  // A new agent replaces even a percent that was typed. Otherwise only an empty field is filled,
  // and not while the cursor is in it, so that a user can clear it and type another.
  if (agentChanged || (percent.value.trim() === '' && usual !== '' && document.activeElement !== percent))
    percent.value = usual;
  // Read again from the field, since it may have been written just above. An empty field counts as
  // 0.
  const commission = readAmountField(field('tvCommission')) ?? 0;
  // The figure comes in hundredths, so 60 percent is 6,000 and becomes 0.6. An empty percent gives
  // the agent nothing in this preview.
  const share = (parseFigure(percentOf('tvAgentPct') ?? '') ?? 0) / 10_000;
  const show = (id: string, cents: number) => {
    document.getElementById(id)!.textContent = formatMoney(cents);
  };
  show('tvCalcComm', commission);
  show('tvCalcAgent', agentShare(commission, share));
  // Worked out as the remainder, so the two parts add up to the commission however the agent's
  // share is rounded. Of 10,001 cents, a share of 5,001 leaves 5,000.
  show('tvCalcMeridale', commission - agentShare(commission, share));
}

async function submit(event: Event): Promise<void> {
  // The browser's own submit would load the page anew and lose what was typed.
  event.preventDefault();
  await whileBusy(document.getElementById('tvSave'), 'Saving…', travelSaveBooking);
}

/**
 * Checks supplier, agent and amounts in that order and stops at the first that is lacking, before
 * any request. After a successful save the form is made ready for the next booking; after a
 * failure it keeps its contents.
 */
export async function travelSaveBooking(): Promise<void> {
  const form = document.getElementById('tvForm')!;
  if (!idOf('tvSupplier')) return void complainAbout(select('tvSupplier'), 'Select a supplier');
  if (!idOf('tvAgent')) return void complainAbout(select('tvAgent'), 'Select an agent');
  if (!checkAmounts(form)) return;
  const guest = textOf('tvGuest');
  // A month field gives "2026-03", while the server gets a full date, "2026-03-01". An empty month
  // is sent as it is, without a day added to it.
  const month = textOf('tvPeriod');
  try {
    const saved = await saveToBooks<SavedBooking>('POST', '/api/travel/bookings', {
      request_key: requestKey,
      ...{ supplier_value_id: idOf('tvSupplier'), sales_rep_id: idOf('tvAgent'), guest_name: guest },
      ...{
        agent_commission_percent: percentOf('tvAgentPct'),
        booking_reference: textOf('tvRef'),
        travel_start: textOf('tvStart'),
      },
      ...{ commission_period: month && `${month}-01`, gross_trip_cost: amountOf('tvGross') },
      ...{ commissionable_amount: amountOf('tvCommissionable'), commission_amount: amountOf('tvCommission') },
      source_receipt_id: idOf('tvSourceReceipt'),
    });
    // Without a saved booking the form and the request key stay as they are, ready for another
    // attempt.
    if (!saved) return;
    // The notice uses the amounts that the server worked out and not the preview in the form.
    const { commission, agent_share } = saved.computed;
    const [earned, shared] = [commission, agent_share].map((amount) => formatMoney(toCents(amount)!));
    showNotice(`Booking saved — commission ${earned}, agent gets ${shared}`, 'success');
  } catch (error) {
    // The first attempt was stored, and the form was changed since.
    if (error instanceof RequestError && error.body?.savedRecord) requestKey = newRequestKey();
    // Passed on to the caller with the form untouched. After other failures the key stays the
    // same, because the booking may have been stored although its answer got lost.
    throw error;
  }
  // This booking is stored, so the next one needs another key, or it could be taken for a
  // repetition.
  requestKey = newRequestKey();
  // Lets the autocomplete offer the new name at once, without reading the lists again.
  if (guest) addGuest(guest);
  emptyForm();
}

/** Supplier, agent and month stay, for the next booking of the pile. */
function emptyForm(): void {
  // The source receipt must go as well, or the next booking would be tied to the last scanned
  // document. The agent's percent isn't listed and stays with the agent.
  const passing = ['tvGuest', 'tvRef', 'tvStart', 'tvGross', 'tvCommissionable', 'tvCommission', 'tvSourceReceipt'];
  for (const id of [...passing, 'tvScanFile']) field(id).value = '';
  document.getElementById('tvScanStatus')!.textContent = '';
  // Setting a value by script fires no input event, so the flag and the totals are brought up to
  // date by hand here.
  commissionIsAuto = true;
  travelRecalc();
  field('tvGuest').focus();
}

/** Reads a supplier's document into the form. Nothing is booked until the user saves it. */
export async function travelScanConfirmation(): Promise<void> {
  // The file input can be left without a file, in which case there is nothing to send.
  const file = field('tvScanFile').files?.[0];
  if (!file) return void showNotice('Choose a PDF or image first', 'error');
  const status = document.getElementById('tvScanStatus')!;
  status.textContent = 'Scanning…';
  const form = new FormData();
  form.append('confirmationFile', file);
  try {
    // Filling the form is inside the try as well, so the success notice appears only after both
    // have worked.
    fillFromScan(await request<ScannedConfirmation>('POST', '/api/travel/scan-confirmation', form));
    showNotice('Confirmation scanned — review the form and save', 'success');
  } catch (error) {
    // Takes away "Scanning…", which would otherwise stay beside the error.
    status.textContent = '';
    showFailure(error);
  } finally {
    // Otherwise choosing the same file again would be no change.
    field('tvScanFile').value = '';
  }
}

/**
 * Puts in what the document gave and leaves other fields as they were, so a scan that finds little
 * doesn't wipe out what was typed. No events fire for these values, hence the explicit
 * recalculation further down.
 */
function fillFromScan(scan: ScannedConfirmation): void {
  const { extracted, matched_supplier_value_id: supplier, matched_sales_rep_id: agent } = scan;
  // Tests for each kind of nothing by itself instead of for truth, so a 0 would still be filled
  // in.
  const fill = (id: string, value: string | number | null | undefined) => {
    if (value !== null && value !== undefined && value !== '') field(id).value = String(value);
  };
  const fillAmount = (id: string, amount: number | null | undefined) => {
    // An amount that is missing or can't be read gives null and leaves the field alone; a stated 0
    // is written.
    const cents = toCents(amount);
    if (cents !== null) writeAmountField(field(id), cents);
  };
  // Supplier and agent go in before travelRecalc runs, as it reads the rate and the percent by
  // what the selects hold.
  fill('tvSupplier', supplier);
  fill('tvAgent', agent);
  fill('tvGuest', extracted.guests?.[0]);
  fill('tvRef', extracted.booking_reference);
  fill('tvStart', extracted.travel_start);
  fillAmount('tvGross', extracted.gross_trip_cost);
  fillAmount('tvCommissionable', extracted.commissionable_amount);
  fillAmount('tvCommission', extracted.commission_amount);
  // A commission stated in the document stays, even if the supplier's rate would give another, and
  // 0 counts as stated. Without one, the recalculation below may work it out.
  commissionIsAuto = (extracted.commission_amount ?? null) === null;
  fill('tvSourceReceipt', scan.receipt_id);
  // A matched agent brings their own percent, replacing what stood there. Without a match, the
  // percent is only filled in if it is empty and an agent is already chosen.
  travelRecalc(true, agent !== null);
  // Parts that don't apply come out as false, null or undefined and are filtered out before
  // joining. A confidence of 0.87 reads 87%, and a missing one 0%. Names that were read but not
  // matched are quoted, so the user knows whom to pick.
  const parts = [
    `Confidence ${Math.round((extracted.confidence ?? 0) * 100)}%`,
    !supplier && extracted.supplier && `supplier "${extracted.supplier}" not on file — pick it`,
    !agent && extracted.agent_name && `agent "${extracted.agent_name}" not matched — pick it`,
    extracted.note,
  ];
  document.getElementById('tvScanStatus')!.textContent =
    `Scanned. ${parts.filter(Boolean).join(' · ')}. Review and save.`;
}
