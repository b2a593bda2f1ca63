// The periods of a forecast, each with the lines behind its figures.
import { drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type { ForecastLine, ForecastPeriod, LineSource } from '../../common/forecast/forecast.ts';

/** More would take long to draw, and nobody reads them here. */
const mostLines = 200;

/**
 * What a line shows and opens, by its source. The Record type makes the type check fail when a
 * source has no entry here. For invoices and bills the click does nothing if no owner is found.
 * The deposit entry ignores the id and leads to the view of bank deposits.
 */
const CFF_SOURCE_LABEL: Record<
  LineSource,
  { name: string; icon: Parameters<typeof icon>[0]; open(id: number): unknown }
> = {
  invoice: { name: 'Invoice', icon: 'invoice', open: (id) => findOwner('invoice')?.(id) },
  bill: { name: 'Bill', icon: 'bill', open: (id) => findOwner('bill')?.(id) },
  entry: { name: 'Dated ahead', icon: 'journal', open: (id) => editTransaction(id) },
  deposit: { name: 'To deposit', icon: 'deposit', open: () => showContent('bank-deposits') },
  recurring: {
    name: 'Recurring',
    icon: 'repeat',
    // The editor's module is loaded on the first click, so the forecast does not bring it along
    // from the start; later clicks reuse the loaded module.
    open: async (id) =>
      (await import('../../../automation/browser/templates/template-editor.ts')).editMemorizedTransaction(id),
  },
  budget: {
    name: 'Budget',
    icon: 'calendar',
    open: (id) => openModal('budgetDetailModal', id),
  },
  adjustment: {
    name: 'Adjustment',
    icon: 'edit',
    open: (id) => openModal('cffAdjModal', id),
  },
};

/**
 * The table has six columns, and toggleLines spans its extra row over them with a fixed colspan,
 * so a new column means changing both. The roomy mark must sit on the same columns in head and
 * rows.
 */
export function cffTable(periods: readonly ForecastPeriod[]): TemplateResult {
  return html`<table class="report-table cff-table"><thead><tr><th>Period</th><th class="amount roomy">Opening</th><th class="amount">Money in</th>
      <th class="amount">Money out</th><th class="amount roomy">Net</th><th class="amount">Closing</th></tr></thead>
    <tbody>${periods.map(periodRow)}</tbody></table>`;
}

function periodRow(period: ForecastPeriod): TemplateResult {
  const { label, period_start, period_end, is_negative, below_floor } = period;
  // Negative outranks below the floor, so a period that is both gets the graver class alone.
  const className = is_negative ? 'is-negative' : below_floor ? 'is-below-floor' : '';
  return html`<tr class=${className}><td><button type="button" class="btn-link report-name" aria-expanded="false"
      @click=${(event: Event) => toggleLines(event, period)}>${icon('right')}${label}</button>
      <small class="text-muted">${formatDateDisplay(period_start)}<span class="roomy"> – ${formatDateDisplay(period_end)}</span></small></td>
    ${amountCell(period.opening_balance, 'roomy')}${amountCell(period.projected_inflow)}${amountCell(period.projected_outflow)}
    ${amountCell(period.net_change, 'roomy')}<td class="amount"><strong>${formatMoney(toCents(period.projected_closing)!, '')}</strong></td></tr>`;
}

/**
 * The button's aria-expanded holds the state, so no list of open periods is kept elsewhere. The
 * lines are built on opening and removed on closing, which spares the first draw of the table from
 * building them.
 */
function toggleLines({ currentTarget }: Event, period: ForecastPeriod): void {
  const button = currentTarget as HTMLElement;
  const row = button.closest('tr')!;
  const isOpen = button.ariaExpanded === 'true';
  button.ariaExpanded = String(!isOpen);
  // Closing relies on the lines being the very next row, where row.after puts them; a row placed
  // in between would be removed in their stead.
  if (isOpen) row.nextElementSibling!.remove();
  else
    row.after(
      drawInto(
        document.createElement('tbody'),
        html`<tr class="cff-lines"><td colspan="6">${cffDrilldown(period)}</td></tr>`,
      ),
    );
}

function cffDrilldown({ lines, line_count: count }: ForecastPeriod): TemplateResult {
  if (lines.length === 0) return html`<p class="text-muted">Nothing scheduled in this period.</p>`;
  // Counts from line_count, not from the lines drawn: with 230 lines the list shows 200 and the
  // text says 'And 30 more.' At 200 or fewer the result is not positive and the text is left out.
  const further = count - mostLines;
  return html`<ul class="plain-list">${lines.slice(0, mostLines).map(lineTemplate)}</ul>
    ${further > 0 ? html`<p class="text-muted">And ${further} more.</p>` : nothing}`;
}

function lineTemplate(line: ForecastLine): TemplateResult {
  const {
    source,
    source_id: id,
    label,
    committed,
    confidence,
    expected_date,
    lag_days: lag,
    amount,
    scenario_amount,
  } = line;
  const { name, icon: sign, open } = CFF_SOURCE_LABEL[source];
  // A difference of up to half a cent counts as rounding: 100 against 100.004 stays unmarked,
  // while 100 against 90 gets the asterisk and its title.
  const isScaled = Math.abs(scenario_amount - amount) > 0.005;
  // A lag of 5 reads (+5d) and one of -3 reads (-3d), since a negative number brings its own sign.
  // A lag of 0 or none gives an empty text, which also leaves out the element below.
  const shift = lag ? `(${lag > 0 ? '+' : ''}${lag}d)` : '';
  // The whole line is one button, which hands source_id to the opener of its source. The amount
  // shown is the scenario's, and its sign picks the colour; zero counts as positive.
  return html`<li><button type="button" class="cff-line" @click=${() => open(id)}>
    <span class="cff-source">${icon(sign)}${name}</span>
    <span class="cff-label">${label}${committed ? nothing : html` <span class="badge">projected</span>`}${confidence ? html` <span class="text-muted">${confidence}</span>` : nothing}</span>
    <span class="text-muted">${formatDateDisplay(expected_date)}${
      shift
        ? html` <small title="Shifted from the due date by this customer's payment history">${shift}</small>`
        : nothing
    }</span>
    <span class="amount ${scenario_amount < 0 ? 'text-danger' : 'text-success'}" title=${isScaled ? 'Adjusted by the scenario multiplier' : nothing}>${formatMoney(toCents(scenario_amount)!, '')}${isScaled ? ' *' : ''}</span>
  </button></li>`;
}
