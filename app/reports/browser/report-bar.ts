// The line of fields that narrow a report down: its dates, the basis, what it is compared with, and which entries count.
// Their names are the parameters of the report's request, and of its place in the page's address.
import { draw, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { latest } from '../../frame/browser/latest.ts';
import { accountList, customerList, vendorList } from '../../frame/browser/lists.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { accountPicker, customerPicker, vendorPicker } from '../../frame/browser/picker.ts';
import { filterPanel } from '../../frame/browser/records/list-templates.ts';
import { state } from '../../frame/browser/state.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import {
  loadTrackingSettings,
  trackedKinds,
  trackingLists,
} from '../../ledger/browser/dimensions/class-location-fields.ts';
import { dpLoadDimensions, dpLoadValues } from '../../ledger/browser/dimensions/dimension-pickers.ts';
import { dpLoadSalesReps } from '../../parties/browser/sales-rep-picker.ts';
import { compareModes, isTwoColumnMode, mostComparedPeriods } from '../common/comparison-periods.ts';
import { customerReportColumnPicker, getActiveCustomerReportColumns } from './customer-columns.ts';
import { attachDatePresetDropdown, fillPeriod, getSelectedDatePreset } from './date-preset-fields.ts';
import type { DrawContext, ReportKind } from './kinds/report-kind.ts';

/**
 * Draws the line of fields above a report and translates between them, request parameters and
 * stored settings. The fields themselves hold the state; beside them the module remembers the kind
 * of report shown, the callbacks, the start date that it filled in by itself, and whether a typed
 * date still waits to be run. The template has to be in the page before the bar is started, and a
 * kind has to be shown before visibility and filters can follow it. Changes then end in one of two
 * callbacks: one for new figures, one for drawing the same figures again.
 */
const presetsId = 'reportDatePresets';
const compareKey = 'cv_reportCompareMode';
/**
 * From the checkboxes' ids to the keys they are stored under. Loading and saving both walk through
 * this, so a further box needs its entry here.
 */
const changeKeys = {
  reportShowDollarChange: 'cv_reportShowDollarChange',
  reportShowPercentChange: 'cv_reportShowPercentChange',
};

interface BarActions {
  /** The figures are others now. */
  onChange(): unknown;
  /** The same figures are drawn another way. */
  onRedraw(): unknown;
}

/**
 * The keys are the values of a kind's subject and, with 'Id' added, the names of the parameters:
 * customer becomes customerId. The id with 'Field' added is the element that is shown or hidden.
 */
const subjects = {
  customer: { id: 'customerReportSelect', pick: customerPicker, list: customerList },
  vendor: { id: 'vendorReportSelect', pick: vendorPicker, list: vendorList },
  account: { id: 'accountReportSelect', pick: accountPicker, list: accountList },
};

/**
 * Null until showBarFor has run, which is why it is read with a question mark elsewhere.
 */
let shownKind: ReportKind | null = null;
/**
 * Set by reportBar. Handlers look it up when they fire, so the callbacks given last are the ones
 * that count.
 */
let actions: BarActions;

export function reportBar(given: BarActions) {
  actions = given;
  const change = () => actions.onChange();
  // Marks the button first, so that it is right even while the new figures are on their way.
  const changeFilter = () => {
    markFilters();
    actions.onChange();
  };
  // Dates don't run the report on change as the other fields do. A browser can report a change for
  // each digit of a year: 0002, 0020, 0202 and then 2024.
  const dateField = (id: string, name: string, label: string) =>
    html`<input type="date" class="form-input" id=${id} name=${name} aria-label=${label} @change=${noteDate} @keydown=${runOnEnter}>`;
  return html`${Object.entries(subjects).map(
    ([subject, { id }]) =>
      html`<span id="${id}Field"><select class="form-select" id=${id} name="${subject}Id" aria-label=${subject} @change=${change}></select></span>`,
  )}<span id="reportDatePresets"></span>
    <span class="date-range" @focusout=${runOnLeave}>
      <span id="reportFromDateField">${dateField('reportDateFrom', 'dateFrom', 'From')}</span>
      <span id="reportToDateField"><span>to </span>${dateField('reportDateTo', 'dateTo', 'To')}</span>
      <span id="reportAsOfDateField">${dateField('reportAsOfDate', 'asOfDate', 'As of')}</span></span>
    <select class="form-select" id="reportCompareMode" name="compareMode" aria-label="Compare to" @change=${chooseComparison}>
      <option value="">No comparison</option>
      ${Object.entries(compareModes).map(([mode, label]) => html`<option value=${mode}>${label}</option>`)}</select>
    <label class="checkbox" id="reportComparePeriodsField"><input type="number" class="form-input" id="reportComparePeriods"
      name="comparePeriods" min="2" max=${mostComparedPeriods} value="3" @change=${change}> periods</label>
    <select class="form-select" id="reportAccountingMethod" name="accountingMethod" aria-label="Accounting method" @change=${change}>
      <option value="">Usual basis</option><option value="accrual">Accrual</option><option value="cash">Cash</option></select>
    <span id="customerReportColumns">${customerReportColumnPicker(() => actions.onRedraw())}</span>
    <span id="reportFilters">${filterPanel('Filters', html`<div class="stack" id="reportFilterFields" @change=${changeFilter}></div>`)}</span>
    <label class="checkbox" id="hideZeroBalancesField"><input type="checkbox" id="hideZeroBalances" checked @change=${() => actions.onRedraw()}> Hide zeros</label>
    <span id="reportCompareChangeField">
      <label class="checkbox"><input type="checkbox" id="reportShowDollarChange" checked @change=${saveCompareChangeColumnPrefs}> Change</label>
      <label class="checkbox"><input type="checkbox" id="reportShowPercentChange" checked @change=${saveCompareChangeColumnPrefs}> in %</label></span>`;
}

/** To be called once the fields are in the page. */
export function startBar(): void {
  // Needs the select elements in the page, as do the calls below it.
  for (const { id, pick } of Object.values(subjects)) pick(field(id) as unknown as HTMLSelectElement, { waits: true });
  attachDatePresetDropdown({
    ...{ containerId: presetsId, fromInputId: 'reportDateFrom', toInputId: 'reportDateTo' },
    onChange(preset, resolved) {
      // A start chosen by name is the user's, even where it equals the usual one. If 'this year'
      // gave 2024-01-01 and this weren't emptied, a report that begins with the month would move
      // it to 2024-05-01.
      usualStart = '';
      // Keeps the single day in step, so that a balance after an income statement is that of the
      // period's end.
      if (resolved) field('reportAsOfDate').value = resolved.endDate!;
      // Choosing 'custom' leaves the dates to the user, so there is nothing to run yet.
      if (preset !== 'custom') actions.onChange();
    },
  });
  loadComparePreferences();
}

/** Customers, vendors and accounts that are read by now can be chosen. */
export async function populateReportEntitySelect(): Promise<void> {
  // All three lists are read at the same time; one that fails makes the whole call fail.
  await Promise.all(Object.values(subjects).map(({ list }) => list.load()));
}

/** Shows the fields that a report of this kind knows, and fills empty dates. */
export function showBarFor(kind: ReportKind): void {
  // Has to come first: markFilters and syncCompareControlVisibility below read the kind from here.
  shownKind = kind;
  const { dates, hasBasis = false, isCompared = false, isFiltered = false } = kind;
  for (const [subject, { id }] of Object.entries(subjects)) show(`${id}Field`, kind.subject === subject);
  show('reportDatePresets', dates !== 'none');
  for (const id of ['reportFromDateField', 'reportToDateField']) show(id, dates === 'period');
  show('reportAsOfDateField', dates === 'day');
  show('reportAccountingMethod', hasBasis);
  // Statements leave out accounts that did nothing.
  show('hideZeroBalancesField', hasBasis || kind.hidesZeros === true);
  show('reportCompareMode', isCompared);
  show('reportFilters', isFiltered);
  markFilters();
  show('customerReportColumns', kind.hasColumnChoice === true);
  fillEmptyDates(kind);
  syncCompareControlVisibility();
}

/** Puts back what an address or a memorized report says, and empties the rest. */
export async function restoreBar(settings: Record<string, string>): Promise<void> {
  // A start that is put back belongs to the settings and must not be taken for the one filled in
  // by default.
  usualStart = '';
  const named = Object.entries(subjects).filter(([subject]) => settings[`${subject}Id`]);
  // Options have to exist before values are set, since a select drops a value that it has no
  // option for. Subjects that the settings don't name aren't waited for.
  const lists = Promise.all([fillFilterFields(), ...named.map(([, { list }]) => list.load())]);
  if (!(await latest(restoreBar, lists))) return;
  // Selects for dimensions have no name and are skipped here, as are the checkboxes without one.
  for (const each of fields()) if (each.name) each.value = settings[each.name] ?? initialOf(each);
  // Their values come out of the one parameter tracking_filters, matched by the dimension's id.
  for (const select of dimensionSelects()) select.value = dimensionsOf(settings).get(select.dataset.dimensionId!) ?? '';
  // Comes after the single fields, because a period with a name replaces the dates that were just
  // put back.
  const period = fillPeriod(presetsId, settings.preset ?? 'custom');
  if (period) field('reportAsOfDate').value = period.endDate!;
}

/** The parameters of a report of this kind, as far as they are set. Dates always are. */
export function readBar(kind: ReportKind): URLSearchParams {
  // Before the fields are read, so that no date is missing from the query.
  fillEmptyDates(kind);
  // Hidden fields keep their values, so the kind decides what is sent. A filtered and compared
  // balance sheet with 'previous-year' may send asOfDate, accountingMethod, classId, locationId,
  // sales_rep_ids and compareMode, but not comparePeriods, which that mode doesn't use.
  const names = [
    ...{ period: ['dateFrom', 'dateTo'], day: ['asOfDate'], none: [] }[kind.dates],
    ...(kind.subject ? [`${kind.subject}Id`] : []),
    ...(kind.hasBasis ? ['accountingMethod'] : []),
    ...(kind.isFiltered ? ['classId', 'locationId'] : []),
    ...(kind.isFiltered && !kind.isOfBills ? ['sales_rep_ids'] : []),
    ...(kind.isCompared && field('reportCompareMode').value ? ['compareMode'] : []),
    ...(kind.isCompared && countsPeriods() ? ['comparePeriods'] : []),
  ];
  const query = new URLSearchParams();
  for (const { name, value } of fields()) if (names.includes(name) && value) query.set(name, value);
  // Dimensions have no name to be found by, and are added as one parameter.
  return kind.isFiltered ? getReportDimensionParams(query) : query;
}

/** What stands in the fields, as memorized reports keep it. */
export function captureStandardReportConfig(extras: Record<string, unknown> = {}): Record<string, unknown> {
  // Null both for an empty field and for one that isn't in the page, such as the class filter of a
  // company without classes.
  const textOf = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.value || null;
  // Run on empty parameters just to collect the chosen pairs. They are parsed again below, so that
  // the settings hold a list and not a text within a text.
  const filters = getReportDimensionParams(new URLSearchParams()).get('tracking_filters');
  return {
    date_preset: chosenPreset(),
    startDate: textOf('reportDateFrom'),
    endDate: textOf('reportDateTo'),
    asOfDate: textOf('reportAsOfDate'),
    accountingMethod: textOf('reportAccountingMethod'),
    classId: textOf('reportClassFilter'),
    locationId: textOf('reportLocationFilter'),
    salesRepId: textOf('reportSalesRepFilter'),
    compareMode: field('reportCompareMode').value,
    comparePeriods: textOf('reportComparePeriods'),
    showDollarChange: field('reportShowDollarChange').checked,
    showPercentChange: field('reportShowPercentChange').checked,
    trackingFilters: filters ? JSON.parse(filters) : [],
    ...(shownKind?.subject ? { [`${shownKind.subject}Id`]: textOf(subjects[shownKind.subject].id) } : {}),
    ...extras,
  };
}

/** The inverse: a period with a name is worked out for today. */
export async function applyStandardReportConfig(config: Record<string, any>): Promise<void> {
  // Stored names that differ from the fields' names are taken out and given those: startDate
  // becomes dateFrom, and salesRepId becomes sales_rep_ids. The rest already match.
  const { date_preset, datePreset, startDate, endDate, salesRepId, trackingFilters, ...rest } = config;
  const settings = {
    ...rest,
    preset: date_preset ?? datePreset,
    dateFrom: startDate,
    dateTo: endDate,
    sales_rep_ids: salesRepId,
    tracking_filters: trackingFilters?.length > 0 ? JSON.stringify(trackingFilters) : null,
  };
  // Drops what is null, empty, zero or false, and makes texts of the others: { classId: 5,
  // locationId: null } leaves classId as '5'. What is dropped here gets its initial value in
  // restoreBar.
  const texts = Object.entries(settings).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
  await restoreBar(Object.fromEntries(texts));
  // Settings without this entry show the column; only a stored false hides it.
  field('reportShowDollarChange').checked = config.showDollarChange !== false;
  field('reportShowPercentChange').checked = config.showPercentChange !== false;
  // Values set by code fire no change event, so the fields that depend on the comparison have to
  // be brought in line here.
  syncCompareControlVisibility();
}

/** The period's name, when it was chosen by that. */
export const chosenPreset = (): string => getSelectedDatePreset(presetsId);

/** False while a date is typed only in part. One that was emptied is filled again. */
export function hasWholeDates(kind: ReportKind): boolean {
  // A kind without dates has an empty list here, for which every() is true.
  const ids = { period: ['reportDateFrom', 'reportDateTo'], day: ['reportAsOfDate'], none: [] }[kind.dates];
  return ids.every((id) => {
    const { value, validity } = field(id);
    // A date field gives an empty value both when it is empty and when it is half typed. Only the
    // second has badInput.
    if (value === '') return !validity.badInput;
    const year = Number(value.split('-', 1)[0]);
    // Keeps years in the middle of typing from running: 0202-05-01 gives 202 and is refused, while
    // 1900 and 2100 themselves pass.
    return year >= 1900 && year <= 2100;
  });
}

/**
 * What drawing needs besides the figures. It is read from the fields each time, so that a redraw
 * follows them without a request.
 */
export function readDrawing(): DrawContext {
  return {
    company: state.company?.name ?? '',
    filters: shownKind?.isFiltered ? describeFilters() : [],
    hideZeros: field('hideZeroBalances').checked,
    showAmountChange: field('reportShowDollarChange').checked,
    showPercentChange: field('reportShowPercentChange').checked,
    customerColumns: getActiveCustomerReportColumns(),
  };
}

/** Offers the classes, locations, other dimensions and sales reps of the open company. Choices that still exist stay. */
export async function fillFilterFields(): Promise<void> {
  // The settings are awaited although their answer isn't used here: the tracked kinds are asked
  // for further down, after they are loaded.
  const [, { dimensions }, reps] = await Promise.all([loadTrackingSettings(), dpLoadDimensions(), dpLoadSalesReps()]);
  // Classes and locations have selects of their own, made from the tracked kinds; left in, they
  // would appear twice.
  const used = dimensions.filter((each) => each.is_enabled && !['class', 'location'].includes(each.dimension_key));
  const values = await Promise.all(used.map(({ id }) => dpLoadValues(id)));
  const tracked = trackedKinds();
  await Promise.all(tracked.map((kind) => trackingLists[kind].list.load()));
  // Read after all the waiting and right before drawing, so that a choice made in the meantime is
  // kept too.
  const chosen = new Map(filterSelects().map((select) => [select.id, select.value]));
  // Dimensions pass an empty name, which keeps them out of everything that goes by name; their id
  // in the data attribute stands in for it.
  const select = (id: string, name: string, label: string, choices: { id: number; name: string }[], dimension = '') =>
    html`<label class="field"><span>${label}</span><select class="form-select ${dimension && 'report-custom-dim-filter'}" id=${id}
      name=${name} data-dimension-id=${dimension}><option value="">All</option>
      ${choices.map((choice) => html`<option value=${choice.id}>${choice.name}</option>`)}</select></label>`;
  // The values of a dimension are found by its position, so the two lists must keep the same
  // order.
  const templates = [
    ...tracked.map((kind) => {
      const { word, list } = trackingLists[kind];
      return select(`report${word}Filter`, `${kind}Id`, word, list.current());
    }),
    ...used.map(({ id, label_singular }, index) =>
      select(`reportDimension${id}`, '', label_singular, values[index]!, String(id)),
    ),
    ...(reps.length > 0 ? [select('reportSalesRepFilter', 'sales_rep_ids', 'Sales rep', reps)] : []),
  ];
  const nothing = html`<p class="text-muted">Classes, locations and sales reps that you set up can be chosen here.</p>`;
  draw(field('reportFilterFields'), templates.length > 0 ? templates : nothing);
  for (const each of filterSelects()) {
    each.value = chosen.get(each.id) ?? '';
    // A value whose option is gone selects nothing, index -1. That falls back to 'All', so a
    // deleted class stops narrowing the report.
    if (each.selectedIndex < 0) each.value = '';
  }
  // A choice may just have been lost, so the mark on the button is worked out again.
  markFilters();
}

/** Adds what is chosen in the line of filters to a request's parameters. */
export function getReportClassLocationParams(params: URLSearchParams): URLSearchParams {
  // Takes the filters as they stand, without asking the kind as readBar does.
  for (const { name, value } of filterSelects()) if (name && value) params.set(name, value);
  return getReportDimensionParams(params);
}

/**
 * Dimension 3 set to value 12 becomes tracking_filters=[{"dimension_id":3,"value_id":12}]. Without
 * a choice the parameter is not set. The parameters passed in are changed and returned.
 */
function getReportDimensionParams(params: URLSearchParams): URLSearchParams {
  const chosen = dimensionSelects().filter((select) => select.value !== '');
  const pairs = chosen.map(({ dataset, value }) => {
    return { dimension_id: Number(dataset.dimensionId), value_id: Number(value) };
  });
  if (pairs.length > 0) params.set('tracking_filters', JSON.stringify(pairs));
  return params;
}

export function syncCompareControlVisibility(): void {
  // The select may still hold a mode from an earlier report, which counts for nothing where the
  // kind can't be compared.
  const mode = shownKind?.isCompared ? field('reportCompareMode').value : '';
  // countsPeriods looks at the select itself, so the mode is checked as well to hide the number
  // for such kinds.
  show('reportComparePeriodsField', countsPeriods() && mode !== '');
  // Change columns are for two columns of figures: a mode made for two, or a count of 2. With the
  // initial 3 and a mode that counts periods they are hidden.
  const hasTwo = isTwoColumnMode(mode) || Number(field('reportComparePeriods').value) === 2;
  show('reportCompareChangeField', mode !== '' && hasTwo);
}

/** What was last compared is offered again. */
function loadComparePreferences(): void {
  const mode = readStored(compareKey) ?? '';
  // A stored mode that is no longer offered falls back to no comparison. Object.hasOwn also keeps
  // out inherited names such as 'toString'.
  field('reportCompareMode').value = Object.hasOwn(compareModes, mode) ? mode : '';
  for (const [id, key] of Object.entries(changeKeys)) {
    const stored = readStored(key);
    // Null means that nothing was stored, and leaves the box checked as it was drawn.
    if (stored !== null) field(id).checked = stored === 'true';
  }
  syncCompareControlVisibility();
}

/**
 * Stores both boxes whichever was clicked. The figures stay the same, so they are only drawn
 * again.
 */
export function saveCompareChangeColumnPrefs(): void {
  for (const [id, key] of Object.entries(changeKeys)) writeStored(key, String(field(id).checked));
  actions.onRedraw();
}

export function markFilters(): void {
  const salesRep = filterSelects().find(isSalesRep);
  // Must happen before the filters are counted, since disabled ones don't count. With nothing but
  // a sales rep chosen, a report of bills shows an unmarked button, and the choice is back with
  // the next report.
  if (salesRep) salesRep.disabled = shownKind?.isOfBills === true;
  field('reportFilters')
    .querySelector('button')!
    .classList.toggle('text-accent', setFilters().length > 0);
}

/**
 * All fields are found from the surrounding search element, so the template has to be placed
 * inside one.
 */
const bar = () => field('reportDatePresets').closest<HTMLElement>('[role="search"]')!;
const fields = () => [...bar().querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')];
const filterSelects = () => [...field('reportFilterFields').querySelectorAll('select')];
const isSalesRep = ({ name }: HTMLSelectElement) => name === 'sales_rep_ids';
/** Those that narrow down the report on screen. */
const setFilters = () => filterSelects().filter(({ value, disabled }) => value !== '' && !disabled);
const dimensionSelects = () => filterSelects().filter((select) => select.dataset.dimensionId);
const show = (id: string, isShown: boolean) => field(id).classList.toggle('hidden', !isShown);
/**
 * The two named modes set one earlier period beside the current one; the others go by the number
 * of periods.
 */
const countsPeriods = () => !['', 'previous-period', 'previous-year'].includes(field('reportCompareMode').value);

/**
 * Has to agree with the value that the template gives the field.
 */
const initialOf = ({ name }: { name: string }) => (name === 'comparePeriods' ? '3' : '');

/**
 * Ids become texts because option values and data attributes are texts: the pair 3 and 12 is found
 * as '3' and '12'. Without the parameter the map is empty.
 */
function dimensionsOf({ tracking_filters: text }: Record<string, string>): Map<string, string> {
  const pairs: { dimension_id: number; value_id: number }[] = text ? JSON.parse(text) : [];
  return new Map(pairs.map((pair) => [String(pair.dimension_id), String(pair.value_id)]));
}

/**
 * A select labelled Region with North chosen reads 'Region: North'. Disabled selects are left out,
 * as they don't narrow the report.
 */
function describeFilters(): string[] {
  return setFilters().map(
    (select) => `${select.labels[0]!.querySelector('span')!.textContent}: ${select.selectedOptions[0]!.text}`,
  );
}

/** What the period begins with because nobody has chosen that: another report may begin elsewhere. */
let usualStart = '';

function fillEmptyDates({ startsWith }: ReportKind): void {
  const today = todayLocal();
  const start = field('reportDateFrom');
  // A start is replaced while it is empty or still the one filled in here. On 2024-05-17 a report
  // that begins with the year gets 2024-01-01; going on to one that begins with the month moves it
  // to 2024-05-01. A start that somebody chose stays.
  if (['', usualStart].includes(start.value)) {
    usualStart = startsWith === 'month' ? `${today.slice(0, 8)}01` : `${today.slice(0, 4)}-01-01`;
    start.value = usualStart;
  }
  // Fills only what is empty; both end dates otherwise stay as they are.
  for (const id of ['reportDateTo', 'reportAsOfDate']) field(id).value ||= today;
}

function chooseComparison(): void {
  writeStored(compareKey, field('reportCompareMode').value);
  // Shows the fields that belong to the new mode before the report is run with them.
  syncCompareControlVisibility();
  actions.onChange();
}

/**
 * Set by a change and cleared by the run, so that passing through the dates without a change runs
 * nothing.
 */
let isDateChanged = false;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Somebody who types a date is not done with the first digit: the report waits until they have left the dates. */
function noteDate(): void {
  isDateChanged = true;
  // Typed dates are the user's own, even if they equal the usual start, and no longer carry a
  // period's name.
  usualStart = '';
  fillPeriod(presetsId, 'custom');
  clearTimeout(timer);
  // Covers a change after which the focus isn't in a date field, so that leaving one can't start
  // the run. While the focus is still in one, this does nothing and runOnLeave takes over.
  timer = setTimeout(() => {
    if (!isDateField(document.activeElement)) runForDate();
  }, 1200);
}

const isDateField = (target: unknown): boolean => target instanceof HTMLInputElement && target.type === 'date';

/**
 * The timer and leaving the fields both end here. Clearing the timer and the mark makes one run
 * out of one change.
 */
function runForDate(): void {
  clearTimeout(timer);
  if (!isDateChanged) return;
  isDateChanged = false;
  actions.onChange();
}

function runOnLeave({ relatedTarget }: FocusEvent): void {
  // Going from one date to the other isn't leaving. With no next element relatedTarget is null,
  // which counts as leaving.
  if (!isDateField(relatedTarget)) runForDate();
}

function runOnEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter') return;
  event.preventDefault();
  // Enter runs the report even when the date is unchanged: blur fires focusout, and runOnLeave
  // finds this mark set.
  isDateChanged = true;
  const date = event.target as HTMLElement;
  // Leaving the field runs the report. Whoever works by keyboard keeps their place.
  date.blur();
  date.focus();
}
