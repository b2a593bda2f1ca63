// Housing allowances of ministers.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type HousingEstimate, homeTypes, isLateResolution } from '../../common/commitments.ts';
import { givingChanged } from '../changes.ts';
import { paneHead, readIntoPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * Root of the list, of the single records and of their printed papers.
 */
const path = '/api/church/housing';

/**
 * Asks the server on every showing, as there is no shared list of allowances. An empty answer gets
 * a hint on how to begin instead of a table without rows.
 */
export function paneHousing(pane: HTMLElement): Promise<void> {
  // The click event must not reach chOpenHousing, which would take it for an allowance to edit.
  const add = html`<button type="button" class="btn writes" @click=${() => chOpenHousing()}>${icon('add')}Designate Allowance</button>`;
  return readIntoPane(
    pane,
    vxUi.api<HousingEstimate[]>('GET', path),
    (allowances) => html`${paneHead("Minister's housing allowance", 'ch-housing', add)}
      <p class="vx-hint">The board must designate the allowance <em>before</em> the year it covers (IRC §107). Print the resolution for
        your minutes, record what was paid, and give the minister the year-end statement for their return (and W-2 box 14).</p>
      ${
        allowances.length > 0
          ? tableOf(allowances)
          : vxUi.empty(
              'home',
              'No housing allowance designated',
              "Designate next year's allowance at your December board meeting — the resolution for the minutes prints from here.",
            )
      }`,
  );
}

/**
 * Draws one row for each allowance, with the estimates as the server sent them. An estimate that
 * is not complete gets a note that expenses or rental value are wanting. The helper paper runs
 * while the row is drawn and returns the handler; the PDF is opened only at the click, at a path
 * such as /api/church/housing/12/resolution.pdf.
 */
function tableOf(allowances: readonly HousingEstimate[]): Content {
  return html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-number">Year</th><th>Minister</th>
      <th class="col-type spare">Home</th><th class="col-date roomy">Resolution</th><th class="amount col-amount roomy">Designated</th>
      <th class="amount col-amount">Paid</th><th class="amount col-amount roomy">Est. excludable</th>
      <th class="amount col-amount roomy">Taxable excess</th><th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${allowances.map((allowance) => {
      const { id, tax_year: year, minister_name: name } = allowance;
      const paper = (kind: string) => () => vxUi.openPdf(`${path}/${id}/${kind}.pdf`);
      return html`<tr><td>${year}</td><td>${name}</td><td class="spare">${homeNames[allowance.home_type]}</td>
        <td class="date roomy">${formatDateDisplay(allowance.resolution_date)} ${
          isLateResolution(allowance.resolution_date, year) ? html`<span class="badge badge-warning">late</span>` : null
        }</td>
        ${amountCell(allowance.designated_amount, 'roomy')}${amountCell(allowance.amount_paid)}
        <td class="amount roomy">${vxUi.money(allowance.excludable_estimate)}${
          allowance.complete ? null : html`<div class="vx-hint">needs expenses/FRV</div>`
        }</td>
        ${amountCell(allowance.taxable_excess, 'roomy')}
        <td class="row-actions">
          <button type="button" class="row-button writes" title="Edit" aria-label="Edit ${name} ${year}" @click=${() => chOpenHousing(allowance)}>${icon('edit')}</button>
          <button type="button" class="row-button" title="Resolution" aria-label="Resolution for ${name} ${year}" @click=${paper('resolution')}>${icon('invoice')}</button>
          <button type="button" class="row-button" title="Statement" aria-label="Statement for ${name} ${year}" @click=${paper('statement')}>${icon('print')}</button>
        </td></tr>`;
    })}</tbody></table></div>`;
}

/**
 * Keyed by home_type, for the table as well as for the choices in the form. A type added to
 * homeTypes needs a name here.
 */
const homeNames = { owned: 'Owned by minister', rented: 'Rented by minister', parsonage: 'Church parsonage' };

/** Boards decide about the next year in autumn. */
function usualTaxYear(): number {
  // On 2027-09-30 this gives 2027, from 2027-10-01 on it gives 2028. It is only a proposal for a
  // new allowance; the field can be changed.
  const [year, month] = vxUi.today().split('-').map(Number) as [number, number];
  return month >= 10 ? year + 1 : year;
}

/**
 * Ties the id of each amount field to the property it shows and to its label. The form and the
 * submit function both use these ids, so a wrong one is found by the type check. Without as const,
 * the property names would be plain strings and could not index an allowance.
 */
const amounts = {
  chHsDesignated: ['designated_amount', 'Amount designated'],
  chHsPaid: ['amount_paid', 'Allowance paid during year'],
  chHsExpenses: ['actual_expenses', 'Actual housing expenses (from minister)'],
  chHsRental: ['fair_rental_value', 'Fair rental value + utilities'],
} as const;

/**
 * One form for both cases: with an allowance it shows the stored values and changes that record,
 * without one it offers defaults and creates a new record.
 */
export async function chOpenHousing(allowance?: HousingEstimate): Promise<void> {
  // An amount that is not known leaves the field empty, while a stored zero is shown, because ??
  // gives way only to null and undefined.
  const amountField = (
    id: keyof typeof amounts,
    isRequired = false,
  ) => html`<label class="field"><span>${amounts[id][1]}</span>
    <input class="form-input amount-field" id=${id} ?required=${isRequired} value=${allowance?.[amounts[id][0]] ?? ''}></label>`;
  // A new allowance starts with the usual tax year, today as the date of the resolution and Church
  // Board as the body. No home is marked as selected then, so the browser shows the first of
  // homeTypes.
  const body = html`<div class="form-grid">
      <label class="field"><span>Minister</span>
        <input class="form-input" id="chHsMinister" required placeholder="Rev. Sarah Johnson" value=${allowance?.minister_name ?? ''}></label>
      <label class="field"><span>Tax year</span><input class="form-input" type="number" min="1990" max="2100" id="chHsYear" required
        value=${allowance?.tax_year ?? usualTaxYear()}></label>
      ${amountField('chHsDesignated', true)}
      <label class="field"><span>Resolution date</span><input class="form-input" type="date" id="chHsDate" required
        value=${allowance?.resolution_date ?? vxUi.today()}></label>
      <label class="field"><span>Adopted by</span>
        <input class="form-input" id="chHsBody" value=${allowance?.resolution_body ?? 'Church Board'}></label>
      <label class="field"><span>Home</span><select class="form-select" id="chHsHome">${homeTypes.map(
        (type) => html`<option value=${type} ?selected=${type === allowance?.home_type}>${homeNames[type]}</option>`,
      )}</select></label>
      ${amountField('chHsPaid')}${amountField('chHsExpenses')}${amountField('chHsRental')}
    </div>
    <p class="vx-hint">Excludable = the least of designated, actually spent, and fair rental value + utilities. The allowance is still
      subject to self-employment tax.</p>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`;
  const title = allowance ? 'Edit Housing Allowance' : 'Designate Housing Allowance';
  // The allowance is held as it was when the form opened, including its updated_at, and this is
  // what the submit function compares by.
  await vxUi.openModal(title, body, foot, false, (requestKey) => chSubmitHousing(allowance, requestKey));
}

/**
 * Saves the form and returns whether that succeeded.
 */
async function chSubmitHousing(allowance: HousingEstimate | undefined, request_key: string): Promise<boolean> {
  // Tells an empty field from a zero: the first gives null, the second an amount of 0. The
  // excludable part is the least of three figures, so expenses counted as 0 only because nobody
  // has entered them would bring it down to nothing. Only the amount paid falls back to 0 below,
  // since nothing has been paid as long as nothing is entered.
  const read = (name: keyof typeof amounts) => {
    const cents = readAmountField(field(name));
    return cents === null ? null : centsToDecimal(cents);
  };
  const body = {
    minister_name: vxUi.val('chHsMinister'),
    tax_year: vxUi.val('chHsYear'),
    designated_amount: read('chHsDesignated'),
    resolution_date: vxUi.val('chHsDate'),
    resolution_body: vxUi.val('chHsBody'),
    home_type: vxUi.val('chHsHome'),
    amount_paid: read('chHsPaid') ?? 0,
    actual_expenses: read('chHsExpenses'),
    fair_rental_value: read('chHsRental'),
  };
  // A change carries the updated_at of the record that was opened, so that an edit somebody else
  // made in the meantime can be noticed. The callback sends the body it is handed, not the one
  // above. A new record has no earlier state and carries the request_key instead.
  const saved = allowance
    ? await sendUnlessChanged({ ...body, updated_at: allowance.updated_at }, (sent) =>
        vxUi.api('PATCH', `${path}/${allowance.id}`, sent),
      )
    : await vxUi.api('POST', path, { ...body, request_key });
  // Nothing was saved, so the notice and the announcement are left out.
  if (!saved) return false;
  // A warning comes with a record that has been saved all the same. It takes the place of the
  // success notice, so that only one of them appears.
  if (saved.warning) showNotice(saved.warning, 'warning');
  else showNotice('Housing allowance saved', 'success');
  // No gift has changed, but this announcement is what makes the workspace read its open tab anew,
  // and so the table shows the saved allowance.
  await givingChanged();
  return true;
}
