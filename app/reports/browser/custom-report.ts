// The builder of custom reports: any accounts and days, what their entries are tagged with, and whether they are listed.
import { type Content, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { accountLabel, accountsByType, inHierarchy } from '../../frame/browser/inputs/account-order.ts';
import type { Account } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { countOf } from '../../frame/common/words.ts';
import {
  dpFormatHierLabel,
  dpLoadDimensions,
  dpLoadValues,
} from '../../ledger/browser/dimensions/dimension-pickers.ts';
import { dpLoadSalesReps } from '../../parties/browser/sales-rep-picker.ts';
import { type CustomReportConfig, customReportRow, customReportTable } from '../common/custom-report.ts';
import type { CustomReport } from '../common/ledgers.ts';
import type { TableContext } from '../common/report-table.ts';
import { attachDatePresetDropdown, fillPeriod, getSelectedDatePreset } from './date-preset-fields.ts';
import type { ReadReport, ReportPart, ReportSetup } from './kinds/report-kind.ts';

/** As many lines as the server answers at once. */
const wholePartSize = 5000;
const presetsId = 'customReportPresets';

/** What the last report was made from. */
let config: CustomReportConfig | null = null;
/** The chosen dimension values and sales reps, as the report's heading names them. */
let filterNames: string[] = [];

onCompanyChanged(() => {
  config = null;
  filterNames = [];
});

export const customReportSetup: ReportSetup = {
  async open(place, run) {
    const [accounts, filters] = await Promise.all([
      request<Account[]>('GET', '/api/accounts?includeInactive=true'),
      readFilters(),
    ]);
    draw(place, builderTemplate(accounts, filters, run));
    const inputs = { fromInputId: 'customReportStartDate', toInputId: 'customReportEndDate' };
    attachDatePresetDropdown({ containerId: presetsId, ...inputs });
    if (config) restore(config);
    countAccounts();
  },
  take: collect,
  capture: () => ({ ...config }),
  restore(stored) {
    restore({ ...emptyConfig, ...stored });
    countAccounts();
  },
};

const emptyConfig: CustomReportConfig = {
  accountIds: [],
  date_preset: 'custom',
  startDate: null,
  endDate: '',
  includeTransactions: false,
  trackingFilters: [],
  salesRepIds: [],
};

export async function readCustomReport(): Promise<ReadReport> {
  const { trackingFilters, salesRepIds, ...choice } = config!;
  const chosen = { ...choice, tracking_filters: trackingFilters, sales_rep_ids: salesRepIds };
  const read = (part: object = {}) =>
    request<CustomReport>('POST', '/api/reports/custom-report', { ...chosen, ...part });
  const data = await read();
  const names = filterNames;
  const next = (after: string | null | undefined): ReportPart['next'] => {
    if (!after) return null;
    return async () => {
      const more = await read({ after });
      return { rows: more.transactions!.map(customReportRow), next: next(more.next) };
    };
  };
  const draw = (context: TableContext) => customReportTable(data, { ...context, filters: names });
  const { startDate: from, endDate: to } = config!;
  const only = { tracking_filters: JSON.stringify(trackingFilters), sales_rep_ids: salesRepIds.join(',') };
  return {
    data,
    draw,
    next: next(data.next),
    spans: data.transactions || !from || !to ? undefined : [null, null, { from, to, only, hasClosings: true }],
    async readWhole(context) {
      const table = draw(context);
      for (let { next: after } = data; after; ) {
        const more = await read({ after, limit: wholePartSize });
        for (const line of more.transactions!) table.rows.push(customReportRow(line));
        after = more.next;
      }
      return table;
    },
  };
}

interface FilterList {
  label: string;
  /** Null for the sales reps. */
  dimensionId: number | null;
  choices: { id: number; name: string }[];
}

async function readFilters(): Promise<FilterList[]> {
  const [{ dimensions }, reps] = await Promise.all([dpLoadDimensions(), dpLoadSalesReps()]);
  const used = dimensions.filter((dimension) => dimension.is_enabled);
  const lists = await Promise.all(
    used.map(async ({ id, label_plural: label }): Promise<FilterList> => {
      const values = await dpLoadValues(id);
      const byId = new Map(values.map((value) => [value.id, value]));
      const choices = values.map((value) => ({ id: value.id, name: dpFormatHierLabel(value, byId) }));
      return { label, dimensionId: id, choices };
    }),
  );
  return [...lists, { label: 'Sales reps', dimensionId: null, choices: reps }].filter(
    ({ choices }) => choices.length > 0,
  );
}

function builderTemplate(accounts: readonly Account[], filters: FilterList[], run: () => unknown): TemplateResult {
  const submit = (event: Event) => {
    event.preventDefault();
    return run();
  };
  return html`<form class="report-setup" @submit=${submit} novalidate>
    <div class="toolbar filters">
      <span id=${presetsId}></span>
      <span class="date-range"><input type="date" class="form-input" id="customReportStartDate" aria-label="From">
        <span>to</span><input type="date" class="form-input" id="customReportEndDate" aria-label="To"></span>
      <label class="checkbox"><input type="checkbox" id="includeTransactionsCheckbox"> List the transactions</label>
    </div>
    <div class="report-setup-columns">
      <section @change=${countAccounts}><header><h2>Accounts</h2>
          <label class="search-field">${icon('search')}<span class="visually-hidden">Search accounts</span>
            <input type="search" class="form-input" placeholder="Search accounts" @input=${searchAccounts}></label></header>
        <div id="customReportAccounts">${categoriesOf(accounts).map(categoryTemplate)}</div></section>
      ${filters.length > 0 ? html`<section><header><h2>Only entries of</h2></header>${filters.map(filterTemplate)}</section>` : nothing}
    </div>
    <footer class="toolbar"><button type="submit" class="btn btn-primary">Generate report</button>
      <span class="text-muted" id="customReportCount" role="status"></span></footer>
  </form>`;
}

type Category = ReturnType<typeof accountsByType>[number];

/** Accounts of types that forms don't offer any more have figures too. */
function categoriesOf(accounts: readonly Account[]): Category[] {
  const offered = accountsByType(accounts);
  const types = new Set(offered.map(({ type }) => type));
  const others = Map.groupBy(
    accounts.filter((account) => !types.has(account.account_type)),
    (account) => account.account_type,
  );
  return [...offered, ...[...others].map(([type, group]) => ({ type, accounts: inHierarchy(group) }))];
}

function categoryTemplate({ type, accounts }: Category): TemplateResult {
  const toggle = ({ currentTarget }: Event) =>
    toggleAccountCategory((currentTarget as HTMLElement).closest<HTMLElement>('header')!);
  const tickAll = ({ target }: Event) => {
    const all = target as HTMLInputElement;
    const boxes = all.closest('.account-category')!.querySelectorAll<HTMLInputElement>('li:not(.hidden) input');
    for (const box of boxes) box.checked = all.checked;
  };
  const row = ({ account, depth }: (typeof accounts)[number]): Content =>
    html`<li style=${depth > 0 ? `margin-left: ${depth * 20}px` : nothing}><label class="checkbox"><input type="checkbox"
      class="custom-report-account-checkbox" value=${account.id}> ${accountLabel(account)}</label></li>`;
  return html`<div class="account-category"><header>
      <button type="button" class="btn-link" aria-expanded="true" @click=${toggle}>${icon('down')}${type}</button>
      <label class="checkbox"><input type="checkbox" class="account-category-all" aria-label="All of ${type}" @change=${tickAll}> All</label></header>
    <ul>${accounts.map(row)}</ul></div>`;
}

/** Opens or closes the accounts below the header of their category. */
export function toggleAccountCategory(header: HTMLElement): void {
  const isHidden = header.nextElementSibling!.classList.toggle('hidden');
  header.querySelector('button')!.ariaExpanded = String(!isHidden);
}

function filterTemplate({ label, dimensionId, choices }: FilterList): TemplateResult {
  return html`<label class="field"><span>${label}</span><select multiple class="form-select ${dimensionId === null ? '' : 'crb-dim-filter'}"
    id=${dimensionId === null ? 'customReportSalesRepFilter' : nothing} data-dimension-id=${dimensionId ?? nothing}
    size=${Math.min(Math.max(choices.length, 2), 6)} @mousedown=${tickOption}
    >${choices.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}</select></label>`;
}

/** A click adds a value or takes it away; without this it would need the Ctrl key to keep the others. */
function tickOption(event: MouseEvent): void {
  if (!(event.target instanceof HTMLOptionElement)) return;
  event.preventDefault();
  event.target.selected = !event.target.selected;
  (event.currentTarget as HTMLElement).focus();
}

function searchAccounts({ target }: Event): void {
  const words = (target as HTMLInputElement).value.toLowerCase().split(/\s+/);
  for (const category of document.querySelectorAll('#customReportAccounts .account-category')) {
    const rows = [...category.querySelectorAll('li')];
    for (const row of rows) {
      const text = row.textContent.toLowerCase();
      row.classList.toggle('hidden', !words.every((word) => text.includes(word)));
    }
    category.classList.toggle(
      'hidden',
      rows.every((row) => row.classList.contains('hidden')),
    );
  }
}

const accountBoxes = () => [...document.querySelectorAll<HTMLInputElement>('.custom-report-account-checkbox')];

function countAccounts(): void {
  const count = accountBoxes().filter((box) => box.checked).length;
  field('customReportCount').textContent = `${countOf(count, 'account')} chosen`;
  for (const category of document.querySelectorAll('#customReportAccounts .account-category')) {
    const boxes = [...category.querySelectorAll<HTMLInputElement>('li input')];
    const all = category.querySelector<HTMLInputElement>('.account-category-all')!;
    all.checked = boxes.every((box) => box.checked);
    all.indeterminate = !all.checked && boxes.some((box) => box.checked);
  }
}

/** Takes over what is chosen; false when that makes no report. */
function collect(): boolean {
  const accountIds = accountBoxes().flatMap((box) => (box.checked ? [Number(box.value)] : []));
  if (accountIds.length === 0) {
    showNotice('Please select at least one account', 'warning');
    return false;
  }
  config = {
    accountIds,
    date_preset: getSelectedDatePreset(presetsId),
    startDate: field('customReportStartDate').value || null,
    endDate: field('customReportEndDate').value,
    includeTransactions: field('includeTransactionsCheckbox').checked,
    ...collectCustomReportFilters(),
  };
  filterNames = filterSelects().flatMap((select) => {
    const names = [...select.selectedOptions].map((option) => option.text);
    return names.length > 0 ? [`${select.labels[0]!.querySelector('span')!.textContent}: ${names.join(', ')}`] : [];
  });
  return true;
}

const dimensionSelects = () => [...document.querySelectorAll<HTMLSelectElement>('.crb-dim-filter')];
const salesRepSelect = () => document.getElementById('customReportSalesRepFilter') as HTMLSelectElement | null;
const filterSelects = () => [...dimensionSelects(), salesRepSelect()].filter((select) => select !== null);
const chosenIn = (select: HTMLSelectElement | null) =>
  [...(select?.selectedOptions ?? [])].map((option) => Number(option.value));

function collectCustomReportFilters(): Pick<CustomReportConfig, 'trackingFilters' | 'salesRepIds'> {
  const trackingFilters = dimensionSelects().flatMap((select) =>
    chosenIn(select).map((value_id) => ({ dimension_id: Number(select.dataset.dimensionId), value_id })),
  );
  return { trackingFilters, salesRepIds: chosenIn(salesRepSelect()) };
}

function restore(chosen: CustomReportConfig): void {
  const { accountIds, date_preset: preset, startDate, endDate, includeTransactions, ...filters } = chosen;
  const ids = new Set(accountIds.map(String));
  for (const box of accountBoxes()) box.checked = ids.has(box.value);
  field('customReportStartDate').value = startDate ?? '';
  field('customReportEndDate').value = endDate;
  fillPeriod(presetsId, preset);
  field('includeTransactionsCheckbox').checked = includeTransactions;
  // Those of the report before would narrow down this one, too.
  for (const select of filterSelects()) select.selectedIndex = -1;
  restoreCustomReportFilters(filters.trackingFilters, filters.salesRepIds);
}

/** What is chosen already stays so. */
function restoreCustomReportFilters(
  trackingFilters: CustomReportConfig['trackingFilters'],
  salesRepIds: readonly number[],
): void {
  const choose = (select: HTMLSelectElement | null, ids: readonly number[]) => {
    const values = new Set(ids.map(String));
    for (const option of select?.options ?? []) option.selected ||= values.has(option.value);
  };
  const byDimension = Map.groupBy(trackingFilters.filter(Boolean), (pair) => String(pair.dimension_id));
  for (const select of dimensionSelects())
    choose(
      select,
      (byDimension.get(select.dataset.dimensionId!) ?? []).map((pair) => pair.value_id),
    );
  choose(salesRepSelect(), salesRepIds);
}
