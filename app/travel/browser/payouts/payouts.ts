// Pays an agent the shares of commissions that have arrived, and keeps the runs in which that was done.

import { NumberSuggestion } from '../../../checks/browser/checks/number-suggestion.ts';
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { checkAmounts, readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../../frame/browser/state.ts';
import { centsToDecimal, formatMoney, sumCents, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import { dateField, idOf, labelled, textField, textOf } from '../../../nonprofit/browser/kit/fields.ts';
import type { DepositAccount } from '../../common/bookings.ts';
import type { CreatedRun, EligibleBooking, ListedRun, PayoutPreview } from '../../common/payouts.ts';
import { usualAgentPercent } from '../../common/shares.ts';
import { accountOptions, paymentMethods } from '../bookings/receive-form.ts';
import { agentOptions, optionsOf, percentText, readTravelLists } from '../travel-lists.ts';
import { travelPrintCheckForPayout } from './payout-check.ts';
import { travelOpenStub } from './stub.ts';

/**
 * Looked up at each use; the pane is emptied and drawn again while this module stays loaded.
 */
const pane = () => document.getElementById('tvPane_payouts')!;
/**
 * Created once, long before the form exists. That is why it gets the id of the number field and a
 * function for the bank, not the elements.
 */
const checkNumber = new NumberSuggestion({
  numberId: 'tvPayRef',
  // Only checks are tied to a bank account's numbers. For other payment methods the account is
  // given as empty text.
  bankAccountId: () => (field('tvPayMethod').value === 'Check' ? field('tvPayBank').value : ''),
});

/**
 * The answer to which the form on screen belongs, or null while there is none.
 * `travelSubmitPayout` does nothing without it.
 */
let preview: PayoutPreview | null = null;
/**
 * Belongs to one preview and goes along with its posting. A second press after a failed posting
 * sends the same key again; the next preview gets a new one.
 */
let requestKey = newRequestKey();

// Agents, bookings and accounts belong to one company. The emptied pane also makes
// `loadPayoutsPane` draw its frame afresh, as it no longer finds the agent field.
onCompanyChanged(() => {
  preview = null;
  draw(pane(), null);
});

/**
 * Draws the frame only when it is missing, so a preview and what was typed survive a return to the
 * pane. The agents and the history are read again each time.
 */
export async function loadPayoutsPane(): Promise<void> {
  if (!document.getElementById('tvPayRep')) draw(pane(), paneTemplate());
  // The lists have to be here before `agentOptions` is called below. The history draws itself and
  // merely runs alongside.
  await Promise.all([readTravelLists(), loadPayoutHistory()]);
  // Read after the waiting, so a choice made meanwhile counts. It is put back once the options are
  // redrawn; an agent no longer among them leaves the field without a choice.
  const agent = field('tvPayRep').value;
  draw(field('tvPayRep'), agentOptions('Select agent…', 'active'));
  field('tvPayRep').value = agent;
}

const paneTemplate = () => html`<section class="stack"><h2>New payout run</h2>
    <form class="toolbar report-fields" @submit=${submitPreview}>
      ${labelled('Agent', html`<select class="form-select" id="tvPayRep"></select>`)}
      ${labelled('Travel month from', html`<input class="form-input" type="month" id="tvPayFrom" placeholder="YYYY-MM">`)}
      ${labelled('Travel month to', html`<input class="form-input" type="month" id="tvPayTo" placeholder="YYYY-MM">`)}
      <button type="submit" class="btn" id="tvPayShow">Show eligible bookings</button></form>
    <p class="text-muted">Filters by the trip's travel month. So to pay May trips in June, set both to May. Includes bookings
      where commission has been received from the supplier but not yet paid to the agent.</p>
    <div id="tvPayPreview"></div></section>
  <section class="stack"><h2>Payout history</h2><div id="tvPayHistory"><p class="text-muted">Loading…</p></div></section>`;

async function submitPreview(event: Event): Promise<void> {
  // Keeps the browser from sending the form itself, which would load the page anew.
  event.preventDefault();
  await whileBusy(document.getElementById('tvPayShow'), 'Reading…', travelPayoutPreview);
}

/**
 * Reads what can be paid to the chosen agent, along with all the form will need, and only then
 * draws it. Preview, request key and form are renewed together, so they always belong to each
 * other.
 */
export async function travelPayoutPreview(): Promise<void> {
  const agent = field('tvPayRep').value;
  if (!agent) return void complainAbout(field('tvPayRep'), 'Pick an agent first');
  const query = new URLSearchParams({ sales_rep_id: agent });
  // A blank month is left out of the query and sets no limit on that side. May alone takes the
  // same month in both fields, such as 2026-05 and 2026-05.
  const [from, to] = [textOf('tvPayFrom'), textOf('tvPayTo')];
  if (from) query.set('period_start', from);
  if (to) query.set('period_end', to);
  // The accounts aren't used from this answer, but they must be loaded: `travelPayoutAddAdj` later
  // takes them from `accountList.current()` without waiting.
  const answers = await latest(
    pane(),
    Promise.all([
      request<PayoutPreview>('GET', `/api/travel/payouts/preview?${query}`),
      request<DepositAccount[]>('GET', '/api/travel/deposit-accounts'),
      accountList.load(),
    ]),
  );
  // Without an answer the former preview stays, with its own key and form.
  if (!answers) return;
  preview = answers[0];
  // Another list of bookings is another payment and must not go out under the key of the one
  // before.
  requestKey = newRequestKey();
  renderPayoutPreview(preview, answers[1], { from, to });
}

/**
 * The months as they stood when the preview was read. They are handed on to the posting, so
 * changing the fields afterwards doesn't alter the period of the run being paid.
 */
interface Months {
  from: string | null;
  to: string | null;
}

/**
 * Draws either a sentence on why nothing can be paid or the whole form. The ticks, adjustments and
 * totals then live in this form alone; `travelPayoutRecalc` and `travelSubmitPayout` read them
 * back from there.
 */
function renderPayoutPreview(shown: PayoutPreview, banks: readonly DepositAccount[], months: Months): void {
  const place = document.getElementById('tvPayPreview')!;
  const { bookings, total_eligible_for_rep_all_dates: ofAllDates, sales_rep: agent } = shown;
  // Tells two cases apart. With no booking in these months but 3 at all dates, it names the 3 and
  // suggests blank months; with none at any date, nothing is owed to the agent.
  if (bookings.length === 0) {
    const elsewhere = `No booking of ${agent.name} travels in these months. ${countOf(ofAllDates, 'booking')} can be paid at other dates: leave the months blank to see them.`;
    const nowhere = `Nothing is to be paid to ${agent.name}: no supplier has paid a commission that wasn't passed on.`;
    draw(place, html`<p class="message">${ofAllDates > 0 ? elsewhere : nowhere}</p>`);
    return;
  }
  draw(
    place,
    html`<form class="stack" id="tvPayForm" novalidate @submit=${(event: Event) => submitPayout(event, months)}>
      <div class="table-wrap"><table class="table"><thead><tr><th class="col-tick"><input type="checkbox" checked aria-label="Select all" @change=${tickAll}></th>
          <th>Guest</th><th class="roomy">Supplier</th><th class="col-number spare">Reference</th><th class="col-date roomy">Travel start</th>
          <th class="col-amount amount roomy">Commission</th><th class="col-quantity amount roomy">Share</th><th class="col-amount amount">Agent gets</th></tr></thead>
        <tbody @change=${travelPayoutRecalc}>${bookings.map(eligibleRow)}</tbody></table></div>
      <div class="travel-owed">
        <div class="stack"><div class="stack" id="tvPayAdjList" @input=${travelPayoutRecalc} @change=${travelPayoutRecalc}></div>
          <div><button type="button" class="btn btn-quiet" @click=${() => travelPayoutAddAdj()}>${icon('add')}Add adjustment</button></div></div>
        <dl class="totals"><div><dt>Commissions</dt><dd id="tvPayBase"></dd></div><div><dt>Adjustments</dt><dd id="tvPayAdj"></dd></div>
          <div class="total"><dt>Total</dt><dd id="tvPayTotal"></dd></div></dl></div>
      <div class="form-grid" @change=${suggestNumber}>
        ${dateField('Payment date', 'tvPayDate')}
        ${labelled('Paid from', html`<select class="form-select" id="tvPayBank">${accountOptions(banks)}</select>`)}
        ${labelled('Payment method', html`<select class="form-select" id="tvPayMethod">${paymentMethods.map((method) => html`<option>${method}</option>`)}</select>`)}
        ${textField('Check number or reference', 'tvPayRef')}${textField('Notes', 'tvPayNotes')}
      </div>
      ${agent.vendor_id === null ? unlinked(agent.id, agent.name) : nothing}
      <div class="toolbar"><span class="spacer"></span><button type="submit" class="btn btn-primary writes" id="tvPaySubmit">Post payout</button></div>
    </form>`,
  );
  // Starts with the first account. Without any account the field gets the empty text, and the
  // posting later stops at "Pick a bank account".
  field('tvPayBank').value = String(banks[0]?.id ?? '');
  // The suggestion outlives the form, so what it remembers of the former one has to go before a
  // new number is asked for.
  checkNumber.forget();
  // The totals are drawn empty. This fills them in and leaves the cents that the posting reads.
  travelPayoutRecalc();
  // Not awaited: the form can be used while the number is still on its way.
  void suggestNumber();
}

/**
 * Hangs on the whole grid of payment fields, so that a change of bank or method asks again.
 */
const suggestNumber = () => checkNumber.update();

/**
 * The box carries all that is needed later: its value is the booking's id for the posting, and
 * `data-owed` is the amount for the total. What the agent gets comes from the server; the share
 * beside it is only shown, with the usual percentage where the booking has none.
 */
const eligibleRow = (booking: EligibleBooking) => html`<tr>
  <td class="col-tick"><input type="checkbox" class="tvPayRow" checked value=${booking.id} data-owed=${booking.agent_owed}
    aria-label="Pay ${booking.guest_name ?? booking.booking_reference ?? `booking ${booking.id}`}"></td>
  <td class="clip">${booking.guest_name ?? 'No guest'}</td><td class="clip roomy">${booking.supplier_name}</td>
  <td class="clip spare">${booking.booking_reference}</td><td class="date roomy">${formatDateDisplay(booking.travel_start)}</td>
  ${amountCell(booking.commission_amount, 'roomy')}<td class="amount roomy">${percentText(booking.agent_commission_percent ?? usualAgentPercent)}</td>
  ${amountCell(booking.agent_owed, 'leads')}</tr>`;

/** Without a vendor the payment is missing on the agent's 1099. */
const unlinked = (
  id: number,
  name: string,
): TemplateResult => html`<div class="message message-warning" id="tvPayVendor">
  <span>${name} is linked to no vendor, so this payment won't appear on a 1099.</span>
  <button type="button" class="btn btn-small writes" @click=${() => createVendor(id)}>Create vendor</button></div>`;

/**
 * The warning goes only after the request has succeeded. By then the form may have been replaced,
 * so the element may be missing.
 */
async function createVendor(repId: number): Promise<void> {
  await request('POST', `/api/sales-reps/${repId}/create-vendor`, {});
  document.getElementById('tvPayVendor')?.remove();
  showNotice('Vendor created and linked', 'success');
}

/**
 * Reads the boxes from the page each time. There is no second list of ticks that could differ from
 * what is shown.
 */
const boxes = () => [...pane().querySelectorAll<HTMLInputElement>('.tvPayRow')];
const tickedBoxes = () => boxes().filter(({ checked }) => checked);

/**
 * Ticks set by script raise no change event, so the total has to be worked out by hand afterwards.
 */
function tickAll({ target }: Event): void {
  for (const box of boxes()) box.checked = (target as HTMLInputElement).checked;
  travelPayoutRecalc();
}

/**
 * Adjustments, like the ticks, are kept only on the page: one element for each line, its three
 * fields found by name through `part`.
 */
const adjustmentLines = () => [...pane().querySelectorAll<HTMLElement>('.travel-adjustment')];
const part = (line: HTMLElement, name: string) => line.querySelector<HTMLInputElement>(`[name=${name}]`)!;

/**
 * Adds up the ticked bookings and the adjustments in whole cents, so no fractions creep in. With
 * 320.00 and 80.00 ticked and an adjustment of −50.00 it shows 400.00, −50.00 and 350.00. An
 * amount that is empty or can't be read counts as 0 here.
 */
export function travelPayoutRecalc(): void {
  const base = sumCents(tickedBoxes().map((box) => box.dataset.owed));
  const adjusted = adjustmentLines().reduce((sum, line) => sum + (readAmountField(part(line, 'amount')) ?? 0), 0);
  for (const [id, cents] of Object.entries({ tvPayBase: base, tvPayAdj: adjusted, tvPayTotal: base + adjusted })) {
    const place = document.getElementById(id)!;
    place.textContent = formatMoney(cents);
    // `travelSubmitPayout` takes the total from here, so it needn't read back the formatted text.
    place.dataset.cents = String(cents);
  }
}

/**
 * Appends a line to the form without drawing the form again, so ticks and other entries stay as
 * they are.
 */
export function travelPayoutAddAdj(): void {
  // Works at once because the preview has already loaded the accounts. An account without the
  // `is_active` mark counts as active; only an explicit false excludes it.
  const accounts = accountList
    .current()
    .filter((account) => account.is_active !== false && ['Expense', 'Other Expense'].includes(account.account_type));
  // Each line has its own element, so "Remove" can take it away alone. Removing raises no input
  // event, hence the recalculation in its handler.
  const line = document.createElement('div');
  line.className = 'travel-adjustment';
  draw(
    line,
    html`${labelled('Description', html`<input class="form-input" name="description" placeholder="e.g. Q1 bonus" autocomplete="off">`)}
      ${labelled('Amount', html`<input class="form-input amount amount-field" name="amount" inputmode="decimal" placeholder="+ adds / − subtracts" autocomplete="off">`)}
      ${labelled(
        'Account',
        html`<select class="form-select" name="expense_account_id">${optionsOf(
          'Commission Adjustments (default)',
          accounts,
          (account) => [account.id, [account.account_number, account.account_name].filter(Boolean).join(' · ')],
        )}</select>`,
      )}
      ${rowButton('close', 'Remove', () => {
        line.remove();
        travelPayoutRecalc();
      })}`,
  );
  document.getElementById('tvPayAdjList')!.append(line);
  // Only an element that is in the document can take the focus, so this follows the appending.
  part(line, 'description').focus();
}

async function submitPayout(event: Event, months: Months): Promise<void> {
  event.preventDefault();
  await whileBusy(document.getElementById('tvPaySubmit'), 'Posting…', () => travelSubmitPayout(months));
}

/**
 * Gathers the form, checks it and posts it. Checks that need nothing but the page come first, the
 * one on the check number last. Preview, form and key are kept until the posting has succeeded, so
 * each stop leaves everything in place to be corrected.
 */
async function travelSubmitPayout(months: Months): Promise<void> {
  if (!preview) return;
  const { sales_rep: agent } = preview;
  const booking_ids = tickedBoxes().map(({ value }) => Number(value));
  if (booking_ids.length === 0) return void showNotice('Pick at least one booking to pay', 'error');
  // Has to come before the loop. There an unreadable amount would count as 0, and its line would
  // be dropped without a word.
  if (!checkAmounts(document.getElementById('tvPayForm')!)) return;
  const adjustments: object[] = [];
  for (const line of adjustmentLines()) {
    const cents = readAmountField(part(line, 'amount')) ?? 0;
    const description = part(line, 'description').value.trim();
    // A line without an amount is passed over before its description is looked at, so one added by
    // mistake needn't be removed.
    if (cents === 0) continue;
    if (!description) return void complainAbout(part(line, 'description'), 'Say what this is for');
    // The default choice has an empty value, which becomes 0 and then null: no account of its own
    // was picked.
    const expense_account_id = Number(part(line, 'expense_account_id').value) || null;
    adjustments.push({ description, amount: centsToDecimal(cents), expense_account_id });
  }
  if (!idOf('tvPayBank')) return void complainAbout(field('tvPayBank'), 'Pick a bank account');
  if (!textOf('tvPayDate')) return void complainAbout(field('tvPayDate'), 'Enter a payment date');
  // Stops before anything is posted if the number may not be used.
  if (!(await checkNumber.mayUse(requestKey))) return;
  // Noted now because the form is cleared after the posting, when the method could no longer be
  // read.
  const isCheck = field('tvPayMethod').value === 'Check';
  // Sends the run as one request. The total goes along as it was shown, turned from cents into a
  // decimal.
  const posted = await saveToBooks<CreatedRun>('POST', '/api/travel/payouts', {
    request_key: requestKey,
    ...{ sales_rep_id: agent.id, period_start: months.from, period_end: months.to, booking_ids, adjustments },
    ...{ payment_date: textOf('tvPayDate'), bank_account_id: idOf('tvPayBank') },
    ...{ payment_method: textOf('tvPayMethod'), reference_number: textOf('tvPayRef'), notes: textOf('tvPayNotes') },
    total_payout: centsToDecimal(Number(document.getElementById('tvPayTotal')!.dataset.cents)),
  });
  // Not posted: the form stays, and another try uses the same request key.
  if (!posted) return;
  const total = formatMoney(toCents(posted.total_payout)!);
  showNotice(`Posted payout — ${total} (${countOf(posted.booking_count, 'booking')})`, 'success');
  // The bookings are paid, so the preview is void. Clearing it along with the form keeps them from
  // being posted a second time.
  preview = null;
  draw(document.getElementById('tvPayPreview')!, null);
  // After a check one is first asked about printing. The stub opens if nothing went to print, be
  // it for another payment method, "Not now" or a missing start slot.
  if (!(isCheck && (await travelPrintCheckForPayout(posted.run_id)))) await travelOpenStub(posted.run_id);
}

export async function loadPayoutHistory(): Promise<void> {
  const place = document.getElementById('tvPayHistory');
  // The pane may have been emptied, for example by a change of company.
  if (!place) return;
  const runs = await latest(place, request<ListedRun[]>('GET', '/api/travel/payouts'));
  // An empty list is an answer too and draws the sentence for no runs. Without an answer the
  // former list stays.
  if (runs) draw(place, historyTemplate(runs));
}

const historyTemplate = (runs: readonly ListedRun[]) =>
  runs.length === 0
    ? html`<p class="text-muted">No payout runs yet — fill out the form above and click "Show eligible bookings" to start.</p>`
    : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Pay date</th><th>Agent</th><th class="spare">Months of travel</th>
        <th class="col-quantity amount roomy">Bookings</th><th class="col-amount amount spare">Base</th><th class="col-amount amount spare">Adjustments</th>
        <th class="col-amount amount">Total</th><th class="col-number roomy">Reference</th><th class="col-status roomy">Status</th>
        <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
      <tbody>${runs.map(runRow)}</tbody></table></div>
    <p class="text-muted">Void reverses the bank entry and keeps the run in history as a record. Delete reverses the bank entry and
      removes the run entirely. Both make the bookings eligible for payout again.</p>`;

/**
 * A voided run stays in the list, dimmed, and can still be opened or deleted but not voided again.
 * Voiding and deleting are offered only to those who may write.
 */
function runRow(run: ListedRun): TemplateResult {
  const isVoided = run.status === 'voided';
  const agent = run.sales_rep_name ?? run.sales_rep_initials ?? '';
  // Goes into the labels of the buttons, so that equal buttons in different rows can be told apart
  // when read aloud.
  const name = `${agent}, ${run.total_payout}`;
  // A missing end leaves its side of the dash blank. With both missing the run had no limit, and
  // the row says "All".
  const months = [run.period_start, run.period_end].map((day) => (day ? formatDateDisplay(day) : ''));
  return html`<tr class=${isVoided ? 'vx-dimmed' : nothing}><td class="date">${formatDateDisplay(run.payment_date)}</td><td class="clip">${agent}</td>
    <td class="clip spare">${months.some(Boolean) ? months.join(' – ') : 'All'}</td><td class="amount roomy">${run.booking_count}</td>
    ${amountCell(run.base_payout, 'spare')}${amountCell(run.adjustments_total, 'spare')}${amountCell(run.total_payout, 'leads')}
    <td class="clip roomy">${run.reference_number}</td>
    <td class="roomy"><span class="status status-${isVoided ? 'void' : 'paid'}">${isVoided ? 'Voided' : 'Paid'}</span></td>
    <td class="row-actions">${rowButton('print', 'Stub', () => travelOpenStub(run.id), `Stub of ${name}`)}${
      mayWrite() && !isVoided
        ? rowButton('void', 'Void', () => travelVoidPayout(run.id), `Void payout to ${name}`)
        : nothing
    }${mayWrite() ? rowButton('delete', 'Delete', () => travelDeletePayout(run.id), `Delete payout to ${name}`) : nothing}</td></tr>`;
}

/**
 * Asks first, then posts through `toBooks`, since bank entries are reversed. The run itself stays
 * in the history, unlike with `travelDeletePayout`.
 */
export function travelVoidPayout(id: number): Promise<boolean> {
  return askAndSend({
    title: 'Void payout',
    message: `Void this payout run?

This will:
  • Reverse the bank entry (the bank balance goes back up by the check amount)
  • Return the booking(s) to Received status — they'll be eligible for a new payout
  • Keep this run in history with a "Voided" badge so you have an audit trail`,
    confirmText: 'Void',
    danger: true,
    method: 'POST',
    path: `/api/travel/payouts/${id}/void`,
    // The figures come from the server's answer, so the notice tells what was really reversed.
    done: ({ je_lines_deleted: lines, bookings_returned_to_eligible: bookings }) =>
      `Payout voided — reversed ${lines} JE line(s), ${bookings} booking(s) now eligible again`,
    send: toBooks('void'),
  });
}

/**
 * Reverses the bank entry like voiding but removes the run as well. It is offered for voided runs
 * too, which is how those leave the history.
 */
export function travelDeletePayout(id: number): Promise<boolean> {
  return askAndSend({
    title: 'Delete payout',
    message: `DELETE this payout run permanently?

This will:
  • Reverse the bank entry (bank balance restored)
  • Return the booking(s) to Received status (eligible for new payout)
  • REMOVE this run from history (no "Voided" record kept)

Use this when the check was never actually written — the check # is freed for reuse.
Do NOT use if the agent has already cashed the check.`,
    confirmText: 'Delete',
    danger: true,
    method: 'DELETE',
    path: `/api/travel/payouts/${id}`,
    done: ({ bookings_returned_to_eligible: bookings }) => `Payout deleted — ${bookings} booking(s) now eligible again`,
    send: toBooks('delete'),
  });
}
