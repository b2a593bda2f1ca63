// The reports on goods, as the workspace of the inventory shows them beside each other.
import { draw, drawInPlace, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { latest } from '../../frame/browser/latest.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { state } from '../../frame/browser/state.ts';
import { locationList } from '../../inventory/browser/stock/location-list.ts';
import { loadReport } from './report-list.ts';
import { reportTemplate } from './report-rows.ts';

/**
 * The keys do three jobs: they are the values of the select, the `data-of` marks on the fields and
 * the keys given to `loadReport`. The list of reports in `kinds/entry.ts` has to know them too.
 */
const reportTitles = {
  'inventory-valuation': 'Inventory Valuation',
  'inventory-activity': 'Inventory Activity',
  'stock-status': 'Stock Status',
};
type Key = keyof typeof reportTitles;

/** Shows what the goods are worth today. Another report, or another day, follows at once. */
export async function loadInventoryReportsView(container: HTMLElement): Promise<void> {
  // The locations are needed first, because the select is drawn with them.
  const locations = await locationList.load();
  const today = todayLocal();
  // One listener on the toolbar hears every field, since change events bubble. The activity starts
  // on the first of the month: `2024-05-17` is cut to `2024-05-` and gets `01`.
  draw(
    container,
    html`<div class="toolbar filters" role="search" @change=${showChosen}>
        <select class="form-select" id="inventoryReportKind" aria-label="Report">
          ${Object.entries(reportTitles).map(([key, title]) => html`<option value=${key}>${title}</option>`)}</select>
        <input type="date" class="form-input" id="inventoryValuationDate" aria-label="Valuation as of" value=${today} data-of="inventory-valuation">
        <span class="date-range" data-of="inventory-activity">
          <input type="date" class="form-input" id="inventoryActivityFrom" aria-label="Activity from" value="${today.slice(0, 8)}01">
          to <input type="date" class="form-input" id="inventoryActivityTo" aria-label="Activity to" value=${today}></span>
        <select class="form-select" id="stockStatusLocation" aria-label="Stock status of" data-of="stock-status">
          <option value="">All Locations</option>${locations.map(({ id, location_name }) => html`<option value=${id}>${location_name}</option>`)}</select>
      </div>
      <article class="report hidden" id="inventoryReportDisplay"></article>`,
  );
  // Must follow the drawing, as it reads the fields. The first option is chosen then, which is the
  // valuation.
  await showChosen();
}

async function showChosen(): Promise<void> {
  const key = field('inventoryReportKind').value as Key;
  // Only the fields of the chosen report stay visible. The hidden ones keep their values, so going
  // back to a report finds its dates again.
  for (const element of document.querySelectorAll<HTMLElement>('[data-of]'))
    element.classList.toggle('hidden', element.dataset.of !== key);
  // An empty location stands for all of them, as the first option of that select says.
  const settings: Record<Key, Record<string, string>> = {
    'inventory-valuation': { asOfDate: field('inventoryValuationDate').value },
    'inventory-activity': {
      dateFrom: field('inventoryActivityFrom').value,
      dateTo: field('inventoryActivityTo').value,
    },
    'stock-status': { locationId: field('stockStatusLocation').value },
  };
  await run(key, settings[key]);
}

async function run(key: string, settings: Record<string, string>): Promise<void> {
  const report = await loadReport(key);
  const display = document.getElementById('inventoryReportDisplay')!;
  try {
    // A user may change fields faster than reports arrive. Without a result the display is left
    // alone.
    const read = await latest(display, report.read(new URLSearchParams(settings)));
    if (!read) return;
    // This workspace has no controls for these options, so they are fixed: no filters, no hidden
    // zeros and no columns of change.
    const table = read.draw({
      ...{ company: state.company?.name ?? '', filters: [], hideZeros: false, customerColumns: [] },
      ...{ showAmountChange: false, showPercentChange: false },
    });
    // The table template expects these handlers. Here they do nothing, so figures and rows don't
    // open.
    const closed = {
      openFigure: () => undefined,
      openRow: () => undefined,
      isOpen: () => false,
      isUnfolded: () => undefined,
    };
    drawInPlace(
      display,
      html`<header><h2>${report.title}</h2><p>${report.text}</p></header>${reportTemplate(table, closed)}`,
    );
    // The display starts hidden and appears with the first report that succeeds. When a later one
    // fails, the report before it remains in view.
    display.classList.remove('hidden');
  } catch (error) {
    showFailure(error, `Error generating ${report.title}: `, `Failed to generate ${report.title}. Please try again.`);
  }
}
