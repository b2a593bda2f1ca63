// The three dialogs of the cash forecast: its settings, an adjustment, a scenario.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Adjustment, confidences, type Forecast, type Scenario } from '../../common/forecast/forecast.ts';
import { adjustmentFrequencies } from '../../common/forecast/forecast-periods.ts';
import { adjustmentsChanged, forecastsChanged } from '../changes.ts';
import { shownForecast } from './shown-forecast.ts';

/**
 * The id is for finding the box in the page, the name is the key under which its value is sent.
 */
const tick = (id: string, name: string, text: string, isOn = false) =>
  html`<label class="checkbox"><input type="checkbox" id=${id} name=${name} ?checked=${isOn}> ${text}</label>`;

/**
 * The forecast that the dialog was opened with, or undefined for a new one. It decides between
 * updating and creating, so onOpen sets it every time.
 */
let editedForecast: Forecast | undefined;

/**
 * The dialog is mounted once, when the module is evaluated, and onOpen fills it anew for each use.
 * Fields with a name travel to the server under that name. The floor has none, because it is read
 * and written separately as an amount.
 */
const forecastModal = mountModal({
  id: 'cffForecastModal',
  title: 'Forecast',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="cffName" name="name" maxlength="200" autocomplete="off"></label>
    <div class="form-grid">
      <label class="field"><span>Periods</span><select class="form-select" id="cffHorizonType" name="horizon_type">
        <option value="weekly">Weeks</option><option value="monthly">Months</option></select></label>
      <label class="field"><span>How many</span><input class="form-input amount" type="number" id="cffPeriods" name="horizon_periods" min="1" max="104"></label>
      <label class="field"><span>Starts on</span><input class="form-input" type="date" id="cffStartDate" name="start_date" required></label>
      <label class="field"><span>Customers pay</span><select class="form-select" id="cffLagMode" name="payment_lag_mode">
        <option value="historical">As they usually do</option><option value="due_date">On the due date</option>
        <option value="fixed">So many days later</option></select></label>
      <label class="field" id="cffLagField"><span>Days after the due date</span><input class="form-input amount" type="number" id="cffLagDays" name="payment_lag_days" min="-3650" max="3650"></label>
      <label class="field"><span>Warn below</span><input class="form-input amount amount-field" id="cffFloor" inputmode="decimal" autocomplete="off"></label>
    </div>
    <fieldset class="stack"><legend>What it is made of</legend>
      ${tick('cffIncInvoices', 'include_open_invoices', 'Open invoices', true)}
      ${tick('cffIncBills', 'include_open_bills', 'Open bills', true)}
      ${tick('cffIncRecurring', 'include_recurring', 'Memorized transactions', true)}
      ${tick('cffIncBudget', 'include_budget_fallback', 'What the budget expects beyond that')}
      ${tick('cffIsDefault', 'is_default', 'Show this forecast first')}
    </fieldset>`,
  footer: html`<button type="button" class="btn btn-quiet" id="cffDelete" @click=${() => cffDeleteForecast(editedForecast!.id)}>Delete</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button><button type="submit" class="btn btn-primary">Save</button>`,
  onOpen(forecast?: Forecast) {
    editedForecast = forecast;
    // Starting values of a new forecast. It is ticked as the default only when no forecast is
    // shown yet, so the first one becomes the default unless the tick is removed.
    const fresh = {
      start_date: todayLocal(),
      horizon_periods: 13,
      payment_lag_days: 0,
      is_default: shownForecast.id === null,
    };
    fillForm(forecastModal.querySelector('form')!, { ...(forecast ?? fresh) });
    writeAmountField(field('cffFloor'), toCents(forecast?.negative_floor));
    document.getElementById('cffDelete')!.classList.toggle('hidden', !forecast);
    forecastModal.querySelector('.modal-title')!.textContent = forecast ? 'Forecast settings' : 'New forecast';
    // Must come after the form is filled, since it reads the chosen mode, and filling a field from
    // code fires no change event.
    offerLagDays();
  },
  // Checks the name, builds the body and then creates or updates, depending on editedForecast. A
  // save that didn't go through ends before the shown forecast is touched.
  async save(request_key) {
    const values = readForm(forecastModal.querySelector('form')!);
    if (!values.name) return complainAbout(field('cffName'), 'Give the forecast a name');
    const floor = readAmountField(field('cffFloor'));
    // The entries after the spread replace the texts of the form by numbers: '13' becomes 13, and
    // an empty number of periods becomes null. Empty lag days become 0, while '-5' stays −5. A
    // floor of 0 is sent as an amount, since only null means none.
    const body = {
      ...values,
      horizon_periods: Number.parseInt(values.horizon_periods, 10) || null,
      payment_lag_days: Number.parseInt(values.payment_lag_days, 10) || 0,
      negative_floor: floor === null ? null : centsToDecimal(floor),
      request_key,
    };
    // An update carries the updated_at that the dialog was opened with, so that changes made by
    // others in between can be noticed. A new forecast has nothing to compare with.
    const saved = editedForecast
      ? await sendUnlessChanged({ ...body, updated_at: editedForecast.updated_at }, (sent) =>
          request<Forecast>('PUT', `/api/forecasts/${editedForecast!.id}`, sent),
        )
      : await request<Forecast>('POST', '/api/forecasts', body);
    if (!saved) return false;
    // The saved forecast becomes the shown one. The chosen scenario belonged to the other forecast
    // and is dropped; saving the shown forecast itself keeps it.
    if (saved.id !== shownForecast.id) Object.assign(shownForecast, { id: saved.id, scenarioId: null });
    showNotice(editedForecast ? 'Forecast updated' : 'Forecast created', 'success');
    // Not waited for, so the dialog needn't stay open until the screens have loaded again.
    void forecastsChanged();
  },
});
// Runs once, after mountModal has put the field into the page. It covers choices by hand; onOpen
// covers the filled form.
field('cffLagMode').addEventListener('change', offerLagDays);

/** Only the fixed mode waits for so many days. */
function offerLagDays(): void {
  // The field is only hidden, so a number typed before switching the mode is still there after
  // switching back.
  document.getElementById('cffLagField')!.classList.toggle('hidden', field('cffLagMode').value !== 'fixed');
}

/** Without a forecast it is for a new one. */
export const cffShowForecastModal = (forecast?: Forecast): Promise<boolean> => openModal('cffForecastModal', forecast);
export const cffSaveForecast = (): Promise<boolean> => saveModal('cffForecastModal');

/**
 * Serves the dialog's Delete button and callers from the page. If the record wasn't deleted,
 * dialog and shown forecast stay as they are.
 */
export async function cffDeleteForecast(id: number): Promise<void> {
  const question = 'Delete this forecast? Its scenarios, adjustments and saved snapshots go with it.';
  if (!(await deleteRecord(`/api/forecasts/${id}`, 'forecast', question))) return;
  // What was typed belongs to a forecast that is gone, so the dialog is marked as saved before it
  // is closed.
  markModalSaved('cffForecastModal');
  await closeModal('cffForecastModal');
  // Cleared before the change is announced, so that listeners don't ask for the deleted forecast
  // or its scenario.
  Object.assign(shownForecast, { id: null, scenarioId: null });
  await forecastsChanged();
}

/**
 * Undefined stands for a new adjustment. Both the visible fields and the kind of request in save
 * depend on it.
 */
let editedAdjustment: Adjustment | undefined;

/**
 * Amount and scenario have no name, so save reads these two on their own. The list of scenarios
 * starts empty and is filled by onOpen.
 */
const adjustmentModal = mountModal({
  id: 'cffAdjModal',
  title: 'Adjustment',
  body: html`<label class="field"><span>What is it?</span><input class="form-input" id="cffAdjLabel" name="label" maxlength="255" autocomplete="off"></label>
    <div class="form-grid">
      <label class="field"><span>Amount, below 0 if you pay</span><input class="form-input amount amount-field" id="cffAdjAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Expected on</span><input class="form-input" type="date" id="cffAdjDate" name="expected_date"></label>
      <label class="field"><span>How certain?</span><select class="form-select" id="cffAdjConfidence" name="confidence">${confidences.map(
        (each) => html`<option value=${each}>${capitalize(each)}</option>`,
      )}</select></label>
      <label class="field"><span>Repeats</span><select class="form-select" id="cffAdjRecurs" name="recurs"><option value="">Never</option>${Object.entries(
        adjustmentFrequencies,
      ).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></label>
      <label class="field"><span>Until</span><input class="form-input" type="date" id="cffAdjRecursUntil" name="recurs_until"></label>
      <label class="field" id="cffAdjScenarioField"><span>Counts in</span><select class="form-select" id="cffAdjScenario"></select></label>
    </div>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="cffAdjNotes" name="notes" rows="2"></textarea></label>`,
  // With an id it looks the adjustment up in the list of the shown forecast, so that forecast must
  // be the one whose adjustments are on the screen. Without an id no list is fetched.
  async onOpen(id?: number) {
    const listed = id && (await request<Adjustment[]>('GET', `/api/forecasts/${shownForecast.id}/adjustments`));
    editedAdjustment = listed ? listed.find((adjustment) => adjustment.id === id) : undefined;
    // Without this stop, a deleted adjustment would open as an empty form and be saved as a new
    // one.
    if (id && !editedAdjustment) throw new Error('This adjustment was deleted meanwhile.');
    const fresh = { expected_date: todayLocal(), confidence: 'likely' };
    fillForm(adjustmentModal.querySelector('form')!, { ...(editedAdjustment ?? fresh) });
    writeAmountField(field('cffAdjAmount'), toCents(editedAdjustment?.amount));
    // The scenario can be chosen only for a new adjustment, since an update doesn't send it.
    document.getElementById('cffAdjScenarioField')!.classList.toggle('hidden', editedAdjustment !== undefined);
    if (editedAdjustment) return;
    const scenarios = await request<Scenario[]>('GET', `/api/forecasts/${shownForecast.id}/scenarios`);
    // The first option has an empty value and stands for no particular scenario; save turns it
    // into null.
    const options = [
      new Option('Every case', ''),
      ...scenarios.map(({ id: value, name }) => new Option(name, String(value))),
    ];
    // Replaces what an earlier opening left, which may belong to another forecast.
    document.getElementById('cffAdjScenario')!.replaceChildren(...options);
  },
  async save(request_key) {
    const values = readForm(adjustmentModal.querySelector('form')!);
    const cents = readAmountField(field('cffAdjAmount'));
    if (!values.label) return complainAbout(field('cffAdjLabel'), 'Describe what the adjustment is');
    // Catches both a missing amount and an amount of 0.
    if (!cents) return complainAbout(field('cffAdjAmount'), 'Enter a non-zero amount');
    if (!values.expected_date) return complainAbout(field('cffAdjDate'), 'Pick an expected date');
    const amount = centsToDecimal(cents);
    if (editedAdjustment) {
      // The account has no field in this dialog, so it is sent back as it was loaded. updated_at
      // lets a change made meanwhile be noticed.
      const { id, account_id, updated_at } = editedAdjustment;
      const body = { ...values, amount, account_id, updated_at, request_key };
      if (!(await sendUnlessChanged(body, (sent) => request('PUT', `/api/forecast-adjustments/${id}`, sent))))
        return false;
    } else {
      // The value '7' becomes 7. The empty value of 'Every case' becomes 0 and then null.
      const scenario_id = Number(field('cffAdjScenario').value) || null;
      const body = { ...values, amount, scenario_id, request_key };
      // A new adjustment is created under the shown forecast, whereas an update is addressed by
      // the adjustment's own id.
      await request('POST', `/api/forecasts/${shownForecast.id}/adjustments`, body);
    }
    showNotice('Adjustment saved', 'success');
    void adjustmentsChanged();
  },
});

/** Without an id it is for a new one. */
export const cffShowAdjustmentModal = (id?: number): Promise<boolean> => openModal('cffAdjModal', id);
export const cffSaveAdjustment = (): Promise<boolean> => saveModal('cffAdjModal');

/**
 * This dialog only creates: it has no edited record, and its save always posts to the shown
 * forecast.
 */
const scenarioModal = mountModal({
  id: 'cffScenarioModal',
  title: 'New scenario',
  size: 'small',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="cffScName" name="name" maxlength="200" autocomplete="off"></label>
    <div class="form-grid">
      <label class="field"><span>Money in, times</span><input class="form-input amount figure-field" id="cffScIn" name="inflow_multiplier" placeholder="1"></label>
      <label class="field"><span>Money out, times</span><input class="form-input amount figure-field" id="cffScOut" name="outflow_multiplier" placeholder="1"></label>
      <label class="field"><span>Customers pay later by, days</span><input class="form-input amount" type="number" id="cffScDelay" name="collection_delay_days" min="0" max="3650" placeholder="0"></label>
    </div>`,
  onOpen: () => fillForm(scenarioModal.querySelector('form')!),
  async save(request_key) {
    const { name, inflow_multiplier, outflow_multiplier, collection_delay_days } = readForm(
      scenarioModal.querySelector('form')!,
    );
    if (!name) return complainAbout(field('cffScName'), 'Give the scenario a name');
    // Empty fields take the values of their placeholders: factors of 1 and a delay of 0 days leave
    // the forecast as it is. '0.9' for money in is sent as 0.9.
    const scenario = await request<Scenario>('POST', `/api/forecasts/${shownForecast.id}/scenarios`, {
      name,
      inflow_multiplier: Number(inflow_multiplier) || 1,
      outflow_multiplier: Number(outflow_multiplier) || 1,
      collection_delay_days: Number.parseInt(collection_delay_days, 10) || 0,
      request_key,
    });
    // Chosen before the change is announced, so that what is loaded then already shows the new
    // scenario.
    shownForecast.scenarioId = scenario.id;
    showNotice('Scenario created', 'success');
    void adjustmentsChanged();
  },
});

/**
 * Takes no argument, since the scenario goes to whichever forecast is shown when it is saved.
 */
export const cffShowScenarioModal = (): Promise<boolean> => openModal('cffScenarioModal');
export const cffSaveScenario = (): Promise<boolean> => saveModal('cffScenarioModal');
