// The cash forecast: in which week money runs short, and what leads there. It is a view of its own and a tab of the CFO
// center; both show the same forecast and case.

import { branding } from '../../../frame/browser/branding.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { askFor, latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { ForecastRun, ListedForecast, MeasuredPeriod, Scenario } from '../../common/forecast/forecast.ts';
import { onAdjustmentsChanged, onForecastsChanged } from '../changes.ts';
import { saveCsv } from '../csv-file.ts';
import { loadAdjustments } from './adjustments-panel.ts';
import styles from './forecast.css' with { type: 'text' };
import { cffChart } from './forecast-chart.ts';
import { cffTable } from './forecast-table.ts';
import { shownForecast } from './shown-forecast.ts';

/**
 * The element the forecast is drawn into. The forecast's own view and the CFO center pass theirs
 * to loadCashFlowForecast, and one of them holds the screen at a time. The functions below that
 * write host! count on it having been set there first.
 */
let host: HTMLElement | null = null;
let forecasts: ListedForecast[] = [];
let scenarios: Scenario[] = [];
/**
 * The projection now on screen, or null while there is none. The CSV export reads it, and
 * runAndRender takes null as the sign that it must draw a waiting text.
 */
let lastRun: ForecastRun | null = null;

addStyles(styles);
// Called without an element, so the list is read again into whichever host was used last.
onForecastsChanged(() => loadCashFlowForecast());
// An adjustment changes the projection but not the list of forecasts, so a new run is enough.
// Before the first load there is no host, and runAndRender returns at once.
onAdjustmentsChanged(() => runAndRender());

/** Draws into this element from now on; what another one showed goes, since its fields have the same ids. */
export async function loadCashFlowForecast(element?: HTMLElement): Promise<void> {
  // Prefers the element given, then the last host, then the body of the separate view. If none
  // exists there is nowhere to draw, and no request is sent.
  const next = element ?? host ?? document.getElementById('cashFlowForecastBody');
  if (!next) return;
  if (host !== next) host?.replaceChildren();
  host = next;
  const asking = askFor(loadCashFlowForecast);
  // The waiting text goes into an empty element only; a reload keeps the former content up until
  // the new one is ready.
  if (!host.hasChildNodes()) draw(host, html`<p class="text-muted" role="status">Loading forecasts...</p>`);
  try {
    const listed = await asking.answer(request<ListedForecast[]>('GET', '/api/forecasts'));
    // No answer means that a newer load has taken over, so this one leaves the shared state alone.
    if (!listed) return;
    forecasts = listed;
    // Holds on the first load, when the id is null, and when the shown forecast is gone from the
    // list. The default one is taken, else the first. The scenario goes back to the base case
    // because scenarios belong to one forecast. With an empty list the id becomes null, which
    // leads to drawEmpty.
    if (!forecasts.some(({ id }) => id === shownForecast.id)) {
      const first = forecasts.find((forecast) => forecast.is_default) ?? forecasts[0];
      Object.assign(shownForecast, { id: first?.id ?? null, scenarioId: null });
    }
    if (shownForecast.id === null) drawEmpty();
    else await runAndRender();
  } catch (error) {
    showError(error, 'Failed to load forecasts');
  }
}

/** For the CFO center, which gives its pane. */
export const render = (pane: HTMLElement): Promise<void> => loadCashFlowForecast(pane);

/**
 * Forgetting the last run keeps the CSV export from writing figures that are no longer on screen.
 */
function drawEmpty(): void {
  lastRun = null;
  draw(
    host!,
    html`<div class="empty-state">${icon('cash', 'icon-large')}<strong>No forecast yet</strong>
      <p>Create one and ${branding().app.nameShort} will project your bank balance forward from your open invoices, bills and recurring transactions — and tell you the week you run short, before you get there.</p>
      <button type="button" class="btn btn-primary writes" @click=${() => openSettings()}>${icon('add')}Create Forecast</button></div>`,
  );
}

/**
 * Without an id nothing in the list matches, so the modal gets undefined and starts a new
 * forecast; with one it gets that forecast's entry.
 */
const openSettings = (id?: number) =>
  openModal(
    'cffForecastModal',
    forecasts.find((forecast) => forecast.id === id),
  );

/** The newest choice wins, however long the one before takes. */
export async function runAndRender(): Promise<void> {
  // Both are read before the first await, so the scenario list and the run are for the same
  // forecast even if the choice changes meanwhile.
  const { id, scenarioId } = shownForecast;
  if (!host || id === null) return;
  host.ariaBusy = 'true';
  // During a rerun the former projection stays readable and is marked busy; the waiting text is
  // for when there is no run to keep.
  if (!lastRun) draw(host, html`<p class="text-muted" role="status">Projecting...</p>`);
  const asking = askFor(runAndRender);
  try {
    const query = scenarioId === null ? '' : `?scenarioId=${scenarioId}`;
    // The two requests go out together. A failed scenario list falls back to an empty one, which
    // leaves Base case as the sole choice, while a failed run rejects the pair and ends in
    // showError.
    const answers = await asking.answer(
      Promise.all([
        request<Scenario[]>('GET', `/api/forecasts/${id}/scenarios`).catch(() => []),
        request<ForecastRun>('GET', `/api/forecasts/${id}/run${query}`),
      ]),
    );
    if (!answers) return;
    // Both are replaced in one step, so the toolbar drawn next offers the scenarios of the
    // forecast that the run belongs to.
    [scenarios, lastRun] = answers;
    drawRun(lastRun);
  } catch (error) {
    showError(error, 'Failed to run forecast');
  } finally {
    // An older call that ends late must not clear the busy mark while a newer one is still
    // waiting.
    if (asking.isLatest()) host.ariaBusy = null;
  }
}

/**
 * An aborted request is no failure to report, so the screen stays as it is. Otherwise the message
 * replaces the whole content, toolbar included, and lastRun goes with it: the export then refuses,
 * and the next run starts with its waiting text.
 */
function showError(error: unknown, usual: string): void {
  if (isAborted(error) || !host) return;
  lastRun = null;
  draw(host, html`<p class="message message-error">${(error as Error).message || usual}</p>`);
}

function drawRun(run: ForecastRun): void {
  const { periods, meta } = run;
  draw(
    host!,
    html`${toolbar()}${assumptionBar(run)}${warningBanner(run)}
      ${meta.is_empty ? nothingToProject() : nothing}
      ${cffChart(periods, meta)}${cffTable(periods)}
      <section id="cffAdjustmentsPanel"></section><section id="cffAccuracyPanel"></section>`,
  );
  // This step and the next look for elements of the template, so both have to follow the draw. The
  // adjustments load on their own; the projection does not wait for them.
  activateHelpTips(host!);
  void loadAdjustments(host!.querySelector('#cffAdjustmentsPanel')!);
}

function toolbar(): TemplateResult {
  const { id, scenarioId } = shownForecast;
  const chosen = (event: Event) => (event.target as HTMLSelectElement).value;
  const button = (name: Parameters<typeof icon>[0], text: string, run: () => unknown, writes = '', title?: string) =>
    html`<button type="button" class="btn btn-quiet btn-small ${writes}" title=${title ?? nothing} @click=${run}>${icon(name)}${text}</button>`;
  return html`<div class="toolbar filters">
      <select class="form-select" id="cffForecastSelect" aria-label="Forecast"
        @change=${(event: Event) => cffSwitchForecast(chosen(event))}>${forecasts.map(
          (each) =>
            html`<option value=${each.id} ?selected=${each.id === id}>${each.name}${each.is_default ? ' (default)' : ''}</option>`,
        )}</select>
      <select class="form-select" id="cffScenarioSelect" aria-label="Scenario"
        @change=${(event: Event) => cffSwitchScenario(chosen(event))}><option value="">Base case</option>${scenarios.map(
          (each) => html`<option value=${each.id} ?selected=${each.id === scenarioId}>${each.name}</option>`,
        )}</select><span data-help-tip="forecast-scenario-multipliers"></span>
      <span class="spacer"></span>
      ${button('add', 'Adjustment', () => openModal('cffAdjModal'), 'writes')}
      ${button('add', 'Scenario', () => openModal('cffScenarioModal'), 'writes')}
      ${button('calendar', 'Snapshot', cffSaveSnapshot, 'writes', 'Save this projection so its accuracy can be measured later')}
      ${button('done', 'Accuracy', cffLoadAccuracy)}
      ${button('download', 'CSV', cffExportCsv)}
      ${button('settings', 'Settings', () => openSettings(id!), 'writes')}
      ${button('add', 'New', () => openSettings(), 'writes')}
    </div>`;
}

/** What the figures rest on: whoever reads them has to be able to judge it. */
function assumptionBar({ meta: { payment_lag: lag, scenario } }: ForecastRun): TemplateResult {
  const { effective_mode: mode, company_median_days: days, customers_with_own_history: own, reason } = lag;
  // The mode picks one of these texts. For due dates, a reason that came with the run takes the
  // place of the general caution about customers paying on time.
  const texts = {
    historical: html`Payment timing from history — customers pay a median <strong>${days} day(s)</strong> after the due date. ${own} customer(s) have enough history for their own rate; the rest use the company median.`,
    fixed: html`Payment timing: fixed <strong>${days} day(s)</strong> after the due date, for every customer.`,
    due_date: reason
      ? html`Payment timing: <strong>due dates</strong>. ${reason}`
      : html`Payment timing: <strong>due dates</strong> — this assumes every customer pays exactly on time, which usually overstates cash.`,
  };
  // A delay of 0 adds no sentence, just like a run without a scenario.
  const delay = scenario?.collection_delay_days;
  return html`<p class=${mode === 'due_date' ? 'message message-warning cff-note' : 'message cff-note'}>${icon('clock')} ${texts[mode]}${
    delay ? html` Scenario adds <strong>${delay} day(s)</strong> of collection delay.` : nothing
  } <span data-help-tip="forecast-payment-lag"></span></p>`;
}

/** Cash below zero is worse than cash below the floor. */
function warningBanner({ meta }: ForecastRun): TemplateResult | typeof nothing {
  // A negative period returns its own banner first, so a single banner shows even when the floor
  // is missed too.
  const { first_negative_period: negative, lowest_point: lowest, forecast } = meta;
  if (negative)
    return html`<p class="message message-error cff-note" role="alert">${icon('warning')} Projected cash goes <strong>negative</strong> in the period starting <strong>${formatDateDisplay(negative)}</strong>. Lowest point: <strong>${formatCurrency(lowest.balance)}</strong>.</p>`;
  // Compared in whole cents, so that fractions left by decimal arithmetic cannot decide. With a
  // floor of 5,000.00, which is 500000 cents, a lowest balance of 4,999.99 gives 499999 and warns,
  // while exactly 5,000.00 does not. A null floor means no warning.
  const floor = toCents(forecast.negative_floor);
  if (floor === null || toCents(lowest.balance)! >= floor) return nothing;
  return html`<p class="message message-warning cff-note" role="alert">${icon('warning')} Cash dips to <strong>${formatCurrency(lowest.balance)}</strong> the week of <strong>${formatDateDisplay(lowest.period_start)}</strong>, below your ${formatCurrency(forecast.negative_floor)} floor.</p>`;
}

function nothingToProject(): TemplateResult {
  return html`<div class="message"><strong>Nothing to project yet</strong>
    <p>There are no open invoices, open bills or recurring transactions in this window, so the line below is just your current bank balance held flat. Add an <strong>Adjustment</strong> for anything you know is coming.</p></div>`;
}

export function cffSwitchForecast(id: string | number): Promise<void> {
  // A select hands over text, while the ids in the list are numbers compared with ===, hence the
  // conversion. The scenario is dropped because it belongs to the forecast being left.
  Object.assign(shownForecast, { id: Number(id), scenarioId: null });
  return runAndRender();
}

export function cffSwitchScenario(id: string | number): Promise<void> {
  // The Base case option has an empty value: Number('') is 0, and the || turns that into null. The
  // text '7' becomes 7.
  shownForecast.scenarioId = Number(id) || null;
  return runAndRender();
}

/**
 * Saves the case on screen, with a null scenarioId for the base case. The projection is not
 * redrawn, and a failed request rejects before the notice of success.
 */
export async function cffSaveSnapshot(): Promise<void> {
  const { id, scenarioId } = shownForecast;
  const { periods_saved: count } = await request('POST', `/api/forecasts/${id}/snapshot`, { scenarioId });
  showNotice(`Snapshot saved (${count} periods). Accuracy is measured as each period closes.`, 'success');
}

export async function cffLoadAccuracy(): Promise<void> {
  const panel = host!.querySelector<HTMLElement>('#cffAccuracyPanel')!;
  const { id, scenarioId } = shownForecast;
  const path = `/api/forecasts/${id}/accuracy${scenarioId === null ? '' : `?scenarioId=${scenarioId}`}`;
  const answer = await latest(panel, request<{ periods: MeasuredPeriod[] }>('GET', path));
  // No answer means that a newer request for this panel has taken over.
  if (!answer) return;
  draw(panel, accuracyTemplate(answer.periods));
  // With 'nearest' the page moves just far enough to show the panel, and not at all if it is
  // already in view.
  panel.scrollIntoView({ block: 'nearest' });
}

function accuracyTemplate(periods: readonly MeasuredPeriod[]): TemplateResult {
  if (periods.length === 0)
    return html`<h2 class="section-title">Accuracy</h2><p class="text-muted">No period is over yet that a snapshot had foreseen. Save one, and look here when its first period has ended.</p>`;
  return html`<h2 class="section-title">Accuracy</h2><table class="report-table"><thead><tr><th>Period</th><th class="roomy">Snapshot of</th>
      <th class="amount">Projected</th><th class="amount">Actual</th><th class="amount">Difference</th></tr></thead>
    <tbody>${periods.map(
      (each) => html`<tr><td>${formatDateDisplay(each.period_start)} – ${formatDateDisplay(each.period_end)}</td>
        <td class="roomy">${formatDateDisplay(each.made_on)}</td><td class="amount">${formatCurrency(each.projected_closing)}</td>
        <td class="amount">${formatCurrency(each.actual_closing)}</td><td class="amount">${formatCurrency(each.difference)}</td></tr>`,
    )}</tbody></table><p class="text-muted">${countOf(periods.length, 'period')}, each beside the last snapshot from before it began.</p>`;
}

/**
 * Writes the run on screen without asking the server again, so the file agrees with the table. The
 * figures go out as received, not formatted as currency.
 */
export function cffExportCsv(): void {
  if (!lastRun || lastRun.periods.length === 0) {
    showNotice('Nothing to export', 'error');
    return;
  }
  const head = ['Period', 'Start', 'End', 'Opening', 'Money in', 'Money out', 'Net', 'Closing'];
  // The two spreads together give eight values in the order of the head above; a column added to
  // one must be added to the other.
  const rows = lastRun.periods.map((period) => [
    ...[period.label, period.period_start, period.period_end, period.opening_balance, period.projected_inflow],
    ...[period.projected_outflow, period.net_change, period.projected_closing],
  ]);
  saveCsv(`cash-flow-forecast-${todayLocal()}`, [head, ...rows]);
}
