// Trends: periods of the user's own beside each other, how they grew, and what that means in words.

import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { accountTypes } from '../../frame/common/account-types.ts';
import { cmpPeriodLabel } from '../common/comparison-periods.ts';
import { generateTrendInsights, type TrendFinding, type TrendPeriod, trendTable } from '../common/trends.ts';
import type { ReadReport, ReportSetup } from './kinds/report-kind.ts';

/**
 * Both dates are strings in the year-month-day form that date inputs read and write, such as
 * 2024-03-31.
 */
interface PeriodChoice {
  label: string;
  startDate: string;
  endDate: string;
}

interface TrendConfig {
  periods: PeriodChoice[];
  /**
   * Null stands for all account types; the select shows it as its empty option.
   */
  accountType: string | null;
}

/**
 * Null until collect has accepted a form, and again after a change of company. Only collect fills
 * it: restore changes the form and leaves this alone.
 */
let config: TrendConfig | null = null;
onCompanyChanged(() => {
  config = null;
});

export const trendSetup: ReportSetup = {
  // The form has to be drawn before restore runs, because restore looks up the period list and the
  // select in the document. Without an accepted setup it starts from the usual periods and all
  // types.
  async open(place, run) {
    draw(place, setupTemplate(run));
    restore(config ?? { periods: usualPeriods(), accountType: null });
  },
  take: collect,
  // A shallow copy is enough, since collect puts a new object in place of the old one and never
  // alters its periods.
  capture: () => ({ ...config }),
  restore: (stored) => restore(stored as unknown as TrendConfig),
};

export async function readTrends(): Promise<ReadReport> {
  // Needs a config, so collect must have returned true before. The account type is read before the
  // request is awaited, so the table names the type that was asked for even if the setup changes
  // meanwhile.
  const { accountType } = config!;
  const data = await request<TrendPeriod[]>('POST', '/api/reports/trend-analysis', config);
  return {
    data,
    // The answer is kept, so the table can be built again for another context without a second
    // request.
    draw: (context) => trendTable(data, accountType, context),
    below: html`<ul class="trend-findings">${generateTrendInsights(data).map(findingTemplate)}</ul>`,
  };
}

/** This year so far, and as much of the two years before. */
function usualPeriods(): PeriodChoice[] {
  const today = todayLocal();
  const year = Number(today.slice(0, 4));
  // The last day of February isn't in every year.
  const day = today.slice(4) === '-02-29' ? '-02-28' : today.slice(4);
  // Oldest year first. On 2024-05-17 this gives January 1 to May 17 of 2022, 2023 and 2024. On
  // 2024-02-29 the earlier two end on February 28, while 2024 still ends on the 29th.
  return [year - 2, year - 1, year].map((each) => {
    const [startDate, endDate] = [`${each}-01-01`, each === year ? today : `${each}${day}`];
    return { label: cmpPeriodLabel(startDate, endDate), startDate, endDate };
  });
}

function setupTemplate(run: () => unknown): TemplateResult {
  // Without preventDefault the browser would send the form itself and load a new page.
  const submit = (event: Event) => {
    event.preventDefault();
    return run();
  };
  return html`<form class="report-setup" @submit=${submit} novalidate>
    <div class="stack" id="trendPeriodsList"></div>
    <div><button type="button" class="btn btn-quiet" @click=${() => addTrendPeriod()}>${icon('add')}Add period</button></div>
    <label class="field"><span>Accounts</span><select class="form-select" id="trendAccountType">
      <option value="">All types</option>${accountTypes.map((type) => html`<option value=${type}>${type}</option>`)}</select></label>
    <footer class="toolbar"><button type="submit" class="btn btn-primary">Generate report</button></footer>
  </form>`;
}

/**
 * The rows on the page are the only record of the periods being edited, so they are looked up
 * afresh each time.
 */
const periodRows = () => [...document.querySelectorAll<HTMLElement>('#trendPeriodsList > .trend-period-item')];

/**
 * Without an argument it adds an empty row named by its position: with two rows present, "Period
 * 3". A given label is kept even if it is empty, since only a missing one falls back to that name.
 */
export function addTrendPeriod({ label, startDate = '', endDate = '' }: Partial<PeriodChoice> = {}): void {
  const name = `Period ${periodRows().length + 1}`;
  const row = document.createElement('div');
  row.className = 'trend-period-item';
  draw(
    row,
    html`<span class="field-label">${name}</span>
      <input class="form-input trend-period-label" aria-label="Label of ${name}" placeholder="Label (e.g., 'Q1 2024')" value=${label ?? name}>
      <span class="date-range"><input type="date" class="form-input trend-period-start" aria-label="Start of ${name}" value=${startDate}>
        <span>to</span><input type="date" class="form-input trend-period-end" aria-label="End of ${name}" value=${endDate}></span>
      <button type="button" class="row-button" title="Remove" aria-label="Remove ${name}" @click=${() => row.remove()}>${icon('close')}</button>`,
  );
  field('trendPeriodsList').append(row);
  followDates(row);
}

/** A name that nobody has typed says which days the period has. */
function followDates(row: HTMLElement): void {
  const [label, start, end] = ['label', 'start', 'end'].map(
    (name) => row.querySelector<HTMLInputElement>(`.trend-period-${name}`)!,
  ) as [HTMLInputElement, HTMLInputElement, HTMLInputElement];
  let given = label.value;
  for (const date of [start, end])
    date.addEventListener('change', () => {
      // The label is replaced only while it still equals the last one set here and both dates are
      // filled. "Period 3" thus becomes a period label once the second date is chosen, and a name
      // typed by the user stays.
      if (label.value !== given || !start.value || !end.value) return;
      given = cmpPeriodLabel(start.value, end.value);
      label.value = given;
    });
}

/** Takes over the periods that have both dates; false when there are too few to compare. */
function collect(): boolean {
  const rows = periodRows();
  const typed = (row: HTMLElement, name: string) =>
    row.querySelector<HTMLInputElement>(`.trend-period-${name}`)!.value.trim();
  const periods = rows
    .map((row) => {
      return { label: typed(row, 'label'), startDate: typed(row, 'start'), endDate: typed(row, 'end') };
    })
    .filter(({ startDate, endDate }) => startDate && endDate);
  // Rows are counted before dates. One row gets the first message; three rows with only one
  // complete get the second. With two complete rows, a third without dates is dropped silently.
  const complaint =
    rows.length < 2
      ? 'Please add at least 2 periods to compare'
      : periods.length < 2
        ? 'Please fill in dates for at least 2 periods'
        : null;
  if (complaint) {
    showNotice(complaint, 'warning');
    return false;
  }
  // Reached only without a complaint, so a refused form leaves the earlier config in place.
  config = { periods, accountType: field('trendAccountType').value || null };
  return true;
}

function restore({ periods, accountType }: TrendConfig): void {
  // Old rows go first; otherwise the periods would be added to them and numbered on from there.
  for (const row of periodRows()) row.remove();
  for (const period of periods) addTrendPeriod(period);
  field('trendAccountType').value = accountType ?? '';
}

const tones = { good: 'text-success', bad: 'text-danger', neutral: 'text-muted' };
const icons = { good: 'complete', bad: 'warning', neutral: 'info' } as const;

function findingTemplate({ tone, point, rest }: TrendFinding): TemplateResult {
  return html`<li><span class=${tones[tone]}>${icon(icons[tone])}</span><span>${point ? html`<strong>${point}</strong>` : nothing}${rest}</span></li>`;
}
