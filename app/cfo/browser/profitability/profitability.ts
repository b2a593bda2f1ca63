// The profitability tab of the CFO center: where the money is made, down to the entries.
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, shortAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { showEntries } from '../../../reports/browser/figure-entries.ts';
import type { CountedLines } from '../../../reports/common/ledgers.ts';
import { profitBars } from '../../common/profitability/profit-bars.ts';
import { type ProfitPreset, presetRange, profitPresets } from '../../common/profitability/profit-periods.ts';
import type { Dimension, Member, MemberAccount, Profitability } from '../../common/profitability/profitability.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { detailedFigure, fillBody } from '../center/tab-parts.ts';
import { saveCsv } from '../csv-file.ts';
import {
  columnsOf,
  fileRows,
  goneName,
  goneRow,
  type ProfitColumn,
  type Row,
  sortMembers,
  totalRow,
} from './profit-columns.ts';
import styles from './profitability.css' with { type: 'text' };

/**
 * `method_shared` is put before the answer's own `method` in the help text.
 */
type Answer = Profitability & { method_shared: string };

/**
 * Members beyond these appear in the table alone.
 */
const mostBars = 12;
/**
 * Listed from the largest bound down: 100 million and more without decimals, a million and more
 * with one, 10,000 and more in thousands.
 */
const steps = [
  { from: 100_000_000, unit: 'M', decimals: 0 },
  { from: 1_000_000, unit: 'M', decimals: 1 },
  { from: 10_000, unit: 'K', decimals: 0 },
] as const;

/**
 * Set by `render`, and read by nearly everything below; nothing here can be drawn before that.
 */
let pane: HTMLElement;
/**
 * Null until the first answer. While a later one is loading the old one stays, so the table can
 * still be sorted and exported.
 */
let data: Answer | null = null;
/** Choices stay while the page lives. */
const shown = {
  preset: 'ytd' as ProfitPreset,
  from: '',
  to: '',
  compare: 'none',
  dimension: null as Dimension | null,
  sortKey: 'contribution',
  direction: -1 as 1 | -1,
  /** Members whose accounts are open. */
  open: new Set<string>(),
};

addStyles(styles);

/**
 * Starts without figures and with all members closed, but with the choices made before. The two
 * containers are drawn first because `drawHead` and `load` look them up by id.
 */
export async function render(element: HTMLElement): Promise<void> {
  pane = element;
  data = null;
  shown.open.clear();
  draw(
    pane,
    html`<div class="stack" id="cfoProfitHead"></div>
      <div class="with-drill"><div class="stack" id="cfoProfitBody"></div><aside class="drill-panel hidden"></aside></div>`,
  );
  drawHead();
  await load();
}

/**
 * The id must be one that `render` has drawn; a missing element isn't caught here.
 */
const find = <Kind extends HTMLElement>(id: string) => pane.querySelector<Kind>(`#${id}`)!;
/**
 * Serves the date fields too, since only `value` is read.
 */
const chosen = (event: Event) => (event.target as HTMLSelectElement).value;

/**
 * Drawn again after each answer, because the dimensions on offer and the one in use come with it.
 */
function drawHead(): void {
  const { preset, compare, dimension } = shown;
  // Until there is an answer the dimensions count as present; the CSV button stays disabled
  // through the missing data instead.
  const hasDimensions = !data || data.available_dimensions.length > 0;
  // A change is kept at once, but figures are loaded only when both dates are filled in. The
  // fields begin with the range of the preset used before, which `load` has left in `shown`.
  const dateField = (name: 'from' | 'to', label: string) => {
    const choose = (event: Event) => {
      shown[name] = chosen(event);
      return shown.from && shown.to && load();
    };
    return html`<input type="date" class="form-input" aria-label=${label} value=${shown[name]} @change=${choose}>`;
  };
  draw(
    find('cfoProfitHead'),
    html`<div class="toolbar filters">
      <h2 class="section-title">Where do we make money?</h2><span class="spacer"></span>
      <select class="form-select" id="cfoProfitPreset" aria-label="Period" @change=${choosePreset}>${Object.entries(
        profitPresets,
      ).map(([key, label]) => html`<option value=${key} ?selected=${key === preset}>${label}</option>`)}</select>
      ${preset === 'custom' ? [dateField('from', 'From'), dateField('to', 'To')] : nothing}
      <select class="form-select" id="cfoProfitCompare" aria-label="Compare with" @change=${chooseComparison}>${[
        ['none', 'No comparison'],
        ['prior_period', 'Period before'],
        ['prior_year', 'Year before'],
      ].map(([key, label]) => html`<option value=${key} ?selected=${key === compare}>${label}</option>`)}</select>
      <button type="button" class="btn btn-quiet" ?disabled=${!data || !hasDimensions} @click=${exportCsv}>${icon('download')}CSV</button></div>
      ${
        data && hasDimensions
          ? html`<div class="toolbar"><div class="segments" role="group" aria-label="Break down by">${data.available_dimensions.map(
              ({ key, label }) => html`<button type="button" class=${key === dimension ? 'active' : ''}
                aria-pressed=${key === dimension} @click=${() => chooseDimension(key)}>${label}</button>`,
            )}</div></div>`
          : nothing
      }`,
  );
}

/**
 * The head is drawn right away so that the date fields come and go without waiting for an answer.
 * Choosing custom loads nothing by itself: the old figures stay until a date is changed.
 */
function choosePreset(event: Event): unknown {
  shown.preset = chosen(event) as ProfitPreset;
  drawHead();
  return shown.preset !== 'custom' && load();
}

/**
 * The breakdown stays the same, so open members stay open.
 */
function chooseComparison(event: Event): Promise<void> {
  shown.compare = chosen(event);
  return load();
}

/**
 * Member keys belong to one dimension, so the open members and the panel of entries would make no
 * sense under another.
 */
function chooseDimension(key: Dimension): Promise<void> {
  shown.dimension = key;
  shown.open.clear();
  closeEntries();
  return load();
}

function load(): Promise<void> {
  // A preset always ends on the current date.
  Object.assign(shown, presetRange(shown.preset, todayLocal()) ?? {});
  // Taken only now, since a preset may just have replaced `from` and `to`.
  const { from, to, compare, dimension } = shown;
  // On the first load no dimension is chosen and the parameter is left out. The answer says which
  // one was used, and `show` keeps it for the next request.
  const query = new URLSearchParams({ from, to, compare, ...(dimension && { dimension }) });
  return fillBody(find('cfoProfitBody'), {
    read: () => request<Answer>('GET', `/api/cfo/profitability?${query}`),
    show(answer) {
      // The data and the dimension must be set before drawing: both draw functions read them, and
      // the head marks the dimension's button as pressed.
      data = answer;
      shown.dimension = answer.dimension;
      drawHead();
      drawBody();
    },
    failure: 'Profitability could not be calculated',
  });
}

/**
 * Draws from the answer at hand without asking the server, so sorting and opening members come
 * through here directly.
 */
function drawBody(): void {
  if (!data) return;
  const body = find('cfoProfitBody');
  const explanation = `${data.method_shared} ${data.method}`;
  // The key is the one `tableTemplate` names in `data-help-tip`. The text is set at each draw
  // because it comes with the answer.
  HELP_TIPS['cfo-profitability'] = {
    title: 'How profitability is measured',
    body: explanation,
    link: cfoDocsUrl('profitability'),
  };
  draw(body, bodyTemplate(data));
  // Comes after drawing, as the element with the help tip has to exist by then.
  activateHelpTips(body);
}

/**
 * Less than a cent either way is rounding; a whole cent already counts.
 */
const isNothing = (amount: number) => Math.abs(amount) < 0.01;

/**
 * Tells three cases apart: no dimension to split by, no activity in the period, and activity
 * without a single member, where the chart gives way to a sentence but the table stays.
 */
function bodyTemplate(answer: Answer): TemplateResult {
  const { available_dimensions, members, unassigned, dimension_label } = answer;
  const empty = (title: string, text: string) =>
    html`<div class="empty-state">${icon('trend', 'icon-large')}<strong>${title}</strong><p>${text}</p></div>`;
  if (available_dimensions.length === 0)
    return empty(
      'Nothing to break profit down by yet',
      'Profitability splits the income statement by class, location, customer, product or project. Add classes or locations in Company Settings, put products and services on invoices, or create invoices for customers, and this tab shows where the money is made.',
    );
  // Both figures are tested, since revenue of 500 with expenses of 500 has a contribution of zero
  // and still is activity.
  const hasNone = members.length === 0 && isNothing(unassigned.revenue) && isNothing(unassigned.contribution);
  return html`<p class="text-muted">${describeBasis(answer)} ${tieTemplate(answer)}</p>
    ${
      hasNone
        ? empty('No income or expenses in this period', 'Choose another period above.')
        : html`${figuresTemplate(answer)}
          ${
            members.length > 0
              ? chartTemplate(answer)
              : html`<p class="message">Nothing in this period is tagged with a ${dimension_label.toLowerCase()}; everything is in Unassigned below.</p>`
          }${tableTemplate(answer)}`
    }`;
}

function describeBasis({ from, to, compare, compare_from, compare_to, companyAccountingMethod }: Answer): string {
  const days = (first: string | null, last: string | null) =>
    `${formatDateDisplay(first)} – ${formatDateDisplay(last)}.`;
  // The figures are on accrual basis whatever the company reports by, so a company on cash basis
  // is told why they can differ from its reports.
  const basis =
    companyAccountingMethod === 'cash'
      ? 'Accrual basis, so sales count when invoiced even though your reports default to cash basis.'
      : 'Accrual basis.';
  // Without a comparison the last part is falsy and is filtered out.
  return [days(from, to), basis, compare && `Compared with ${days(compare_from, compare_to)}`]
    .filter(Boolean)
    .join(' ');
}

/**
 * The verdict and the differences come with the answer; nothing is compared here.
 */
function tieTemplate({ tie_out: { ties, income_statement: statement, differences } }: Answer): TemplateResult {
  const title = `Revenue ${formatCurrency(statement.revenue)} and net income ${formatCurrency(statement.net_income)} on the income statement`;
  return ties
    ? html`<span class="status status-paid" title=${title}>Ties to the income statement</span>`
    : html`<span class="status status-refused">Differs from the income statement by ${formatCurrency(differences.net_income)} of net income</span>`;
}

/**
 * Turns the hyphen of a negative number into a real minus sign: −12.34 becomes “−12.3%”.
 */
const percent = (value: number | null) => (value === null ? '—' : `${value.toFixed(1).replace('-', '−')}%`);
/**
 * Adds only the plus; the sign of a negative amount is left to `shortAmount`.
 */
const signed = (amount: number) => `${amount > 0 ? '+' : ''}${shortAmount(amount, steps)}`;

function figuresTemplate(answer: Answer): TemplateResult {
  const {
    totals,
    comparison_totals: before,
    unassigned,
    member_count: count,
    members,
    dimension_label: label,
  } = answer;
  const compact = (amount: number) => shortAmount(amount, steps);
  const against = (column: 'revenue' | 'contribution') =>
    before ? `${signed(totals[column] - before[column])} vs comparison` : nothing;
  // Share of revenue that carries a tag: 1,000 with 250 unassigned gives 75%. Without positive
  // revenue it is null and shows as a dash, which also avoids dividing by zero.
  const tagged = totals.revenue > 0 ? ((totals.revenue - unassigned.revenue) / totals.revenue) * 100 : null;
  // Takes the first member as the largest, so it depends on the order of the answer and not on how
  // the table is sorted.
  const [best] = members;
  return html`<dl class="figures">
    ${detailedFigure('Revenue', compact(totals.revenue), against('revenue'), { title: formatCurrency(totals.revenue) })}
    ${detailedFigure('Gross margin', percent(totals.gross_margin_pct), compact(totals.gross_margin))}
    ${detailedFigure('Net income', compact(totals.contribution), against('contribution'), { title: formatCurrency(totals.contribution) })}
    ${detailedFigure(`Revenue with a ${label.toLowerCase()}`, percent(tagged), countOf(count, 'member'))}
    ${detailedFigure('Largest contribution', best ? compact(best.contribution) : '—', best?.name ?? nothing)}
  </dl>`;
}

function chartTemplate({ members, unassigned, dimension_label: label }: Answer): TemplateResult {
  // Also keeps the order of the answer, so sorting the table doesn't move the bars.
  const rows = members.slice(0, mostBars);
  // There is one bar for each row, in the same order, measured in percent of the plot. The amount
  // stands at the outer end: for a bar at 40 with width 25 that is 65 for a gain and 40 for a
  // loss. The line at zero is drawn only when there are losses.
  const { bars, zero, hasLosses } = profitBars(rows.map((row) => row.contribution));
  // Unassigned has no bar, so it is mentioned whenever it amounts to a cent or more.
  const shared = isNothing(unassigned.contribution)
    ? ''
    : ` Unassigned activity (${formatCurrency(unassigned.contribution)} contribution${unassigned.contribution < 0 ? ', mostly shared costs' : ''}) is in the table, not the chart.`;
  return html`<section><h3 class="section-title">Contribution by ${label.toLowerCase()}</h3>
    <p class="text-muted">Ranked by contribution margin in dollars. Click a bar for its accounts.${shared}</p>
    <div class="profit-chart">${rows.map((row, index) => {
      const { left, width } = bars[index]!;
      const isLoss = row.contribution < 0;
      const margin = row.contribution_pct === null ? '' : ` (${percent(row.contribution_pct)} of revenue)`;
      const end = isLoss ? left : left + width;
      return html`<button type="button" class="profit-bar" title="${row.name} · contribution ${formatCurrency(row.contribution)}${margin}"
        @click=${() => openMember(row.key)}><span>${row.name}</span><span class="profit-plot">
          <i class=${isLoss ? 'is-loss' : ''} style=${`left: ${left.toFixed(2)}%; width: ${width.toFixed(2)}%`}></i>
          ${hasLosses ? html`<b style=${`left: ${zero.toFixed(2)}%`}></b>` : nothing}
          <span class=${isLoss ? 'is-loss' : ''} style=${`left: ${end.toFixed(2)}%`}>${shortAmount(row.contribution, steps)}</span></span></button>`;
    })}</div>
    ${members.length > mostBars ? html`<p class="text-muted">The ${mostBars} largest of ${members.length} are shown; the table lists all.</p>` : nothing}</section>`;
}

/**
 * Adds the key rather than toggling it, so a second click on the bar leaves the accounts open.
 */
function openMember(key: string): void {
  shown.open.add(key);
  drawBody();
  // Escaped because a quote in a key would otherwise end the selector early. Looked up after
  // drawing, when the accounts are in place.
  const row = pane.querySelector<HTMLElement>(`tr[data-member="${CSS.escape(key)}"]`);
  row?.scrollIntoView({ block: 'center', behavior: 'smooth' });
  // Focusing would normally jump to the button and cut the smooth scrolling short.
  row?.querySelector('button')?.focus({ preventScroll: true });
}

/**
 * Sorting moves only the members. The row for those cut off, Unassigned, the members gone since
 * the comparison and the total follow below in a fixed order.
 */
function tableTemplate(answer: Answer): TemplateResult {
  const { dimension_label: label, truncated, unassigned } = answer;
  const columns = columnsOf(answer);
  const { sortKey, direction } = shown;
  const head = (key: string, text: string, className = '') => html`<th class=${className}
    aria-sort=${key === sortKey ? (direction === 1 ? 'ascending' : 'descending') : nothing}>
    <button type="button" @click=${() => sortBy(key)}>${text}${key === sortKey ? (direction === 1 ? ' ▲' : ' ▼') : ''}</button></th>`;
  // Used for each row of figures, so members, the gone and the total fill the same columns as the
  // head.
  const cells = (row: Row) => columns.map((column) => cellTemplate(column, row));
  const member = (row: Member, name: string) => memberRows(answer, row, name, cells(row));
  const gone = goneRow(answer);
  // Contribution alone wouldn't do, as revenue and costs can cancel out.
  const hasUnassigned = !isNothing(unassigned.revenue) || !isNothing(unassigned.contribution);
  return html`<section><h3 class="section-title">${label} detail <span data-help-tip="cfo-profitability"></span></h3>
    <p class="text-muted">Click a column to sort and a row for its largest accounts. Contribution = gross margin + other income − expenses tagged to the ${label.toLowerCase()}.</p>
    <table class="report-table profit-table"><thead><tr>${head('name', label)}${columns.map(
      ({ key, label: text, className }) => head(key, text, `amount ${className ?? ''}`),
    )}</tr></thead><tbody>
      ${sortMembers(answer, sortKey, direction).map((row) => member(row, row.name))}
      ${
        truncated
          ? html`<tr><td colspan="2" class="text-muted">${truncated.count} more not listed (revenue ${formatCurrency(truncated.revenue)}, contribution ${formatCurrency(truncated.contribution)}); they are in the totals.</td></tr>`
          : nothing
      }
      ${hasUnassigned ? member(unassigned, `Unassigned (no ${label.toLowerCase()})`) : nothing}
      ${gone ? html`<tr><td class="text-muted">${goneName}</td>${cells(gone)}</tr>` : nothing}
      <tr class="report-total"><td>Total (net income)</td>${cells(totalRow(answer))}</tr>
    </tbody></table></section>`;
}

function cellTemplate({ of, isPercent, className, key }: ProfitColumn, row: Row): TemplateResult {
  const value = of(row);
  const classes = `amount ${className ?? ''}`;
  // Null goes through `percent` even in a column of amounts, as that gives the dash.
  if (isPercent || value === null) return html`<td class=${classes}>${percent(value)}</td>`;
  // Down to −0.004 a value counts as rounding and isn't marked as a loss. Only contribution and
  // its change are marked.
  const isLoss = value < -0.004 && ['contribution', 'change'].includes(key);
  return amountCell(value, `${className ?? ''} ${isLoss ? 'text-danger' : ''}`);
}

/**
 * Gives the member's own row and, when open, its accounts with a closing remark. Unassigned comes
 * through here too and opens in the same way.
 */
function memberRows(answer: Answer, row: Member, name: string, cells: TemplateResult[]): TemplateResult {
  const { key, inactive, kind, top_accounts: accounts, account_count: count } = row;
  const isOpen = shown.open.has(key);
  const toggle = () => {
    // `delete` returns false when the key wasn't there, so one line both closes and opens.
    if (!shown.open.delete(key)) shown.open.add(key);
    drawBody();
    // Puts the focus back on the row's button after redrawing, so that someone using the keyboard
    // keeps their place.
    pane.querySelector<HTMLElement>(`tr[data-member="${CSS.escape(key)}"] button`)?.focus();
  };
  // Said only when accounts are left out: with 5 listed of 12 it reads “Top 5 of 12 accounts by
  // size.”
  const more = count > accounts.length ? `Top ${accounts.length} of ${count} accounts by size. ` : '';
  return html`<tr data-member=${key}><td><button type="button" class="btn-link report-name" aria-expanded=${isOpen} @click=${toggle}>${icon('right')}${name}</button>
      ${inactive ? html` <span class="badge">inactive</span>` : nothing}${kind ? html` <span class="badge">time tracking</span>` : nothing}</td>${cells}</tr>
    ${
      isOpen
        ? [
            ...accounts.map((account) => accountRow(answer, row, account)),
            html`<tr class="profit-account"><td colspan="2" class="text-muted">${
              accounts.length === 0 ? 'No activity.' : `${more}Income amounts are credits, costs are debits.`
            }</td></tr>`,
          ]
        : nothing
    }`;
}

function accountRow(answer: Answer, member: Member, account: MemberAccount): TemplateResult {
  const { account_number: number, account_name, account_type, amount } = account;
  // Below the name and the first figure, as some of the columns leave in narrow windows.
  const others = columnsOf(answer).slice(1);
  // The amount opens the entries behind it.
  const figure = html`<button type="button" class="drill" title="Show the entries" @click=${() => openEntries(answer, member, account)}>${formatMoney(toCents(amount)!, '')}</button>`;
  // An account without a number shows its name alone. The amount stands under contribution and the
  // other cells are empty, which keeps the columns aligned.
  return html`<tr class="profit-account"><td colspan="2">${[number, account_name].filter(Boolean).join(' · ')}
      <small class="text-muted">${account_type}</small></td>
    ${others.map(({ key, className }) => html`<td class="amount ${className ?? ''}">${key === 'contribution' ? figure : nothing}</td>`)}</tr>`;
}

/**
 * Only hides the panel. It looks the panel up at each call, so it still works after the tab has
 * been rendered anew.
 */
const closeEntries = () => pane.querySelector('.drill-panel')!.classList.add('hidden');

/**
 * Dimension and period come from the answer, not from `shown`, so the entries belong to the figure
 * clicked even if a choice has changed since.
 */
function openEntries({ dimension, from, to }: Answer, member: Member, account: MemberAccount): Promise<void> {
  const id = String(account.account_id);
  const query = new URLSearchParams({ dimension, key: member.key, account_id: id, from, to });
  // Describes the account in the form `showEntries` takes. Its own `query` has no parameters,
  // because `readLines` sends the one built above, which narrows the lines to this member.
  const of = {
    name: `${member.name}: ${account.account_name}`,
    cents: toCents(account.amount)!,
    accountIds: [account.account_id],
    span: { from, to },
    query: new URLSearchParams(),
    isCash: false,
    async readLines() {
      const counted = await request<CountedLines>('GET', `/api/cfo/profitability/lines?${query}`);
      // The heading names the member; what was done for it says more.
      const lines = counted.lines.map((line) => ({ ...line, name: line.name === member.name ? null : line.name }));
      // Everything else in the answer is passed on unchanged.
      return { ...counted, lines };
    },
  };
  return showEntries(pane.querySelector<HTMLElement>('.drill-panel')!, of, closeEntries);
}

/**
 * A second click on the same column turns the order round. A new column starts with the largest
 * figure, the name with the start of the alphabet.
 */
function sortBy(key: string): void {
  if (shown.sortKey === key) shown.direction = shown.direction === 1 ? -1 : 1;
  else Object.assign(shown, { sortKey: key, direction: key === 'name' ? 1 : -1 });
  drawBody();
}

function exportCsv(): void {
  if (!data) return;
  // Taken from the answer so that the file's name fits its figures, even while another period is
  // loading.
  const { dimension, from, to } = data;
  // Sorted as the table is, so the file lists the members in the order on screen.
  const members = sortMembers(data, shown.sortKey, shown.direction);
  saveCsv(`profitability-by-${dimension}-${from}-to-${to}`, fileRows(data, members));
}
