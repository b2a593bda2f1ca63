// The reports on goods, as the workspace of the inventory shows them beside each other.
import { draw, drawInPlace, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { state } from '../../frame/browser/state.ts';
import { locationList } from '../../inventory/browser/stock/location-list.ts';
import { loadReport } from './report-list.ts';
import { reportTemplate } from './report-rows.ts';

/** Offers the three reports anew. Nothing is shown until one of them is run. */
export async function loadInventoryReportsView(container: HTMLElement): Promise<void> {
  const locations = await locationList.load();
  const today = todayLocal();
  draw(
    container,
    html`<div class="toolbar">
        <input type="date" class="form-input" id="inventoryValuationDate" aria-label="Valuation as of" value=${today}>
          ${runButton('inventory-valuation', 'Inventory Valuation', () => ({ asOfDate: field('inventoryValuationDate').value }))}
        <span class="toolbar"><span class="date-range">
          <input type="date" class="form-input" id="inventoryActivityFrom" aria-label="Activity from" value="${today.slice(0, 8)}01">
          to <input type="date" class="form-input" id="inventoryActivityTo" aria-label="Activity to" value=${today}></span>
          ${runButton('inventory-activity', 'Inventory Activity', () => ({
            dateFrom: field('inventoryActivityFrom').value,
            dateTo: field('inventoryActivityTo').value,
          }))}</span>
        <span class="toolbar"><select class="form-select" id="stockStatusLocation" aria-label="Stock status of">
          <option value="">All Locations</option>${locations.map(({ id, location_name }) => html`<option value=${id}>${location_name}</option>`)}</select>
          ${runButton('stock-status', 'Stock Status', () => ({ locationId: field('stockStatusLocation').value }))}</span>
      </div>
      <article class="report hidden" id="inventoryReportDisplay"></article>`,
  );
}

function runButton(key: string, title: string, settings: () => Record<string, string>): TemplateResult {
  return html`<button type="button" class="btn" @click=${once(() => run(key, settings()))}>${title}</button>`;
}

async function run(key: string, settings: Record<string, string>): Promise<void> {
  const report = await loadReport(key);
  const display = document.getElementById('inventoryReportDisplay')!;
  try {
    const { draw: drawTable } = await report.read(new URLSearchParams(settings));
    const table = drawTable({
      ...{ company: state.company?.name ?? '', filters: [], hideZeros: false, customerColumns: [] },
      ...{ showAmountChange: false, showPercentChange: false },
    });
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
    display.classList.remove('hidden');
  } catch (error) {
    showFailure(error, `Error generating ${report.title}: `, `Failed to generate ${report.title}. Please try again.`);
  }
}
