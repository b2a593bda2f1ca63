// Sales by agent and by supplier, and what each agent is owed, trip by trip.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { field } from '../../frame/browser/form.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { LongRows } from '../../frame/browser/records/long-rows.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { formatMoney, sumCents, toCents } from '../../frame/common/money.ts';
import { countOf } from '../../frame/common/words.ts';
import { labelled } from '../../nonprofit/browser/kit/fields.ts';
import type { AgentSales, AgentStatement, StatementTrip, SupplierSales } from '../common/reports.ts';
import { agentOptions, readTravelLists } from './travel-lists.ts';

const pane = () => document.getElementById('tvPane_reports')!;

// Drawing null takes the fields out of the pane. The next loadTravelReports then finds no
// tvRepFrom and builds the frame and the statement's rows anew.
onCompanyChanged(() => draw(pane(), null));

/**
 * The order matters: the frame holds the fields and tables that the later steps look up, the lists
 * must be read before the agents can be offered, and the run reads the chosen agent from the
 * select. A second visit keeps the frame and the months typed in it, but reads the lists and
 * reports again.
 */
export async function loadTravelReports(): Promise<void> {
  if (!document.getElementById('tvRepFrom')) {
    draw(pane(), frameTemplate());
    // The rows are bound to the tbody of the frame just drawn, so they must be made again whenever
    // the frame is.
    statement = new LongRows(document.querySelector<HTMLTableSectionElement>('#tvStatement tbody')!, 6, statementRow);
  }
  await readTravelLists();
  const agent = field('tvStmtAgent');
  // The choice is held across the redraw of the options. If that agent is no longer offered, the
  // select ends up with an empty value and the run reads the statement of all agents.
  const chosen = agent.value;
  draw(agent, agentOptions('All agents'));
  agent.value = chosen;
  await loadTravelReportsRun();
}

/**
 * A change of either month reads all three reports again. Browsers without a month picker show a
 * plain text field, where the placeholder gives the form to type.
 */
const monthField = (label: string, id: string) =>
  labelled(
    label,
    html`<input class="form-input" type="month" id=${id} placeholder="YYYY-MM" @change=${loadTravelReportsRun}>`,
  );
const loading = html`<p class="text-muted" role="status">Loading…</p>`;

/**
 * Drawn once per pane and then filled by id. renderAgentStatement changes the class of tvStatement
 * and the text of tvStmtNote directly on the elements, so both stay fixed text in this template.
 * The statement's table starts hidden and appears once there are agents to list.
 */
const frameTemplate =
  () => html`<div class="toolbar report-fields">${monthField('From (month)', 'tvRepFrom')}${monthField('To (month)', 'tvRepTo')}
    <p class="text-muted">Leave the months blank for all time.</p></div>
  <section class="stack"><h2>Sales by Rep</h2><div id="tvSalesByRep">${loading}</div></section>
  <section class="stack"><h2>Gross Sales by Vendor</h2><div id="tvGrossByVendor">${loading}</div></section>
  <section class="stack"><div class="toolbar"><h2>Monthly Commission Report</h2><span class="spacer"></span>
      <select class="form-select" id="tvStmtAgent" aria-label="Agent" @change=${loadTravelReportsRun}></select></div>
    <p class="text-muted" id="tvStmtNote">Loading…</p>
    <div class="table-wrap hidden" id="tvStatement"><table class="table"><thead><tr><th class="col-date">Date</th><th>Guest</th><th class="roomy">Supplier</th>
      <th class="col-amount amount roomy">Base (≤80%)</th><th class="col-amount amount roomy">Bonus</th><th class="col-amount amount">Payout</th></tr></thead>
      <tbody></tbody></table></div></section>`;

/** Reads the three reports for the months and the agent that stand in the fields. */
export async function loadTravelReportsRun(): Promise<void> {
  // A blank month is left out of the query instead of being sent empty. With From at 2027-05 and
  // To blank, the query is from=2027-05.
  const range = new URLSearchParams();
  for (const [name, id] of [
    ['from', 'tvRepFrom'],
    ['to', 'tvRepTo'],
  ] as const)
    if (field(id).value) range.set(name, field(id).value);
  // A copy, so that drawn and the agent's id reach only the statement. The two sales reports cover
  // all agents whichever one is chosen.
  const ofAgent = new URLSearchParams([...range, ['drawn', 'true']]);
  if (field('tvStmtAgent').value) ofAgent.set('sales_rep_id', field('tvStmtAgent').value);
  // One that fails leaves the others to be seen.
  const read = <Row>(report: string, query: URLSearchParams): Promise<Row[]> =>
    request<Row[]>('GET', `/api/travel/reports/${report}?${query}`).catch((error) => {
      // An aborted read is thrown on. Turned into an empty list like other failures, it would be
      // drawn as a range without sales.
      if (isAborted(error)) throw error;
      console.error('A travel report could not be read:', error);
      return [];
    });
  // The three are awaited together, so the sections change at the same time, and the places in
  // this list are the indexes used below.
  const answers = await latest(
    pane(),
    Promise.all([
      read<AgentSales>('by-agent', range),
      read<SupplierSales>('by-supplier', range),
      read<AgentStatement>('agent-statement', ofAgent),
    ]),
  );
  // Without answers nothing is drawn, and the sections keep what they showed.
  if (!answers) return;
  draw(document.getElementById('tvSalesByRep')!, renderSalesByRep(answers[0]));
  draw(document.getElementById('tvGrossByVendor')!, renderGrossByVendor(answers[1]));
  renderAgentStatement(answers[2]);
}

const noSales = html`<p class="text-muted">No sales in this range.</p>`;

const voidNote = (count: number): TemplateResult | typeof nothing =>
  count > 0 ? html`<p class="text-muted">Includes ${countOf(count, 'void booking')}.</p>` : nothing;

/** Groups follow their names by the codes of the letters. */
function groupsOf<Row>(rows: readonly Row[], nameOf: (row: Row) => string): [name: string, rows: Row[]][] {
  // Rows keep their incoming order within a group. Names are unique as keys of the map, so the
  // comparison needs no case for equals. Capitals come before small letters: "Zeta" stands ahead
  // of "alpha".
  return [...Map.groupBy(rows, nameOf)].sort(([one], [other]) => (one < other ? -1 : 1));
}

const totalCell = (amounts: readonly (string | null)[], className = '') =>
  html`<td class="amount ${className}">${formatMoney(sumCents(amounts))}</td>`;

function renderSalesByRep(answer: readonly AgentSales[]): TemplateResult {
  // Ranks by gross sales and commission together, so an agent whose bookings lack a gross still
  // counts by commission. With no gross and 300.00 of commission an agent stands above one with
  // 200.00 and 20.00, as 30000 cents exceed 22000.
  const size = (row: AgentSales) => sumCents([row.gross_sales, row.total_commission]);
  // Agents without bookings are dropped first, so the totals and notes below cover just the rows
  // on show.
  const rows = answer.filter(({ bookings }) => bookings > 0).toSorted((one, other) => size(other) - size(one));
  if (rows.length === 0) return noSales;
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Agent</th><th class="col-quantity amount roomy">Bookings</th>
      <th class="col-amount amount roomy">Gross Sales</th><th class="col-amount amount">Commission</th><th class="col-amount amount">Agent Owed</th></tr></thead>
    <tbody>${rows.map(
      (
        row,
      ) => html`<tr><td class="clip">${row.agent_name ?? row.agent_initials ?? '—'}</td><td class="amount roomy">${row.bookings}</td>
        ${amountCell(row.gross_sales, 'roomy')}${amountCell(row.total_commission)}${amountCell(row.agent_owed)}</tr>`,
    )}</tbody>
    <tfoot><tr><td>TOTAL</td><td class="amount roomy">${rows.reduce((sum, { bookings }) => sum + bookings, 0)}</td>
      ${totalCell(
        rows.map((row) => row.gross_sales),
        'roomy',
      )}${totalCell(rows.map((row) => row.total_commission))}${totalCell(rows.map((row) => row.agent_owed))}</tr></tfoot></table></div>
    ${
      rows.some((row) => toCents(row.gross_sales) === 0)
        ? html`<p class="text-muted">Gross Sales shown as "–" when missing — common for imported bookings. Edit the booking and add the gross to fill it in.</p>`
        : nothing
    }${voidNote(rows.reduce((sum, row) => sum + row.void_bookings, 0))}`;
}

/**
 * Suppliers are listed under their parent's name. A null or empty parent falls under "Other",
 * together with the children of a parent that really has that name.
 */
function renderGrossByVendor(rows: readonly SupplierSales[]): TemplateResult {
  if (rows.length === 0) return noSales;
  // Makes the cells after the label for subtotals and the grand total alike. The first is blank
  // because bookings are not added up here; label, blank and two amounts fill the four columns.
  const sums = (of: readonly SupplierSales[]) =>
    html`<td class="roomy"></td>${totalCell(of.map((row) => row.gross_sales))}${totalCell(of.map((row) => row.commission))}`;
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Supplier</th><th class="col-quantity amount roomy">Bookings</th>
      <th class="col-amount amount">Gross Sales</th><th class="col-amount amount">Commission</th></tr></thead>
    <tbody>${groupsOf(rows, (row) => row.parent_name || 'Other').map(
      ([category, suppliers]) => html`<tr class="travel-group"><th colspan="4" scope="rowgroup">${category}</th></tr>
        ${suppliers.map(
          (
            row,
          ) => html`<tr><td class="clip">${row.supplier_name ?? '—'}</td><td class="amount roomy">${row.bookings}</td>
            ${amountCell(row.gross_sales)}${amountCell(row.commission)}</tr>`,
        )}
        <tr class="travel-subtotal"><td>Total ${category}</td>${sums(suppliers)}</tr>`,
    )}</tbody>
    <tfoot><tr><td>TOTAL</td>${sums(rows)}</tr></tfoot></table></div>
    ${voidNote(rows.reduce((sum, row) => sum + row.void_bookings, 0))}`;
}

/** A trip, or what stands above and below the trips of an agent. */
type Line = { id: number } & ({ trip: StatementTrip } | { heading: string } | { sumOf: string; cents: number });

/**
 * Set by loadTravelReports before its first run; renderAgentStatement counts on that.
 */
let statement: LongRows<Line> | undefined;

/**
 * Flattens the agents into one list of lines, since LongRows takes a single run of rows. Each id
 * is the line's position: an agent with two trips takes 0 for the heading, 1 and 2 for the trips
 * and 3 for the sum, and the next heading gets 4.
 */
function renderAgentStatement(agents: readonly AgentStatement[]): void {
  const lines: Line[] = [];
  for (const { agent, owed, trips } of agents) {
    lines.push({ id: lines.length, heading: agent });
    for (const trip of trips) lines.push({ id: lines.length, trip });
    // The sum is the owed amount as answered, not an addition of the trips listed above it. The
    // grand total is likewise built from the owed amounts.
    lines.push({ id: lines.length, sumOf: `Total ${agent}`, cents: toCents(owed)! });
  }
  const total = sumCents(agents.map(({ owed }) => owed));
  if (agents.length > 0) lines.push({ id: lines.length, sumOf: 'TOTAL OWED', cents: total });
  document.getElementById('tvStatement')!.classList.toggle('hidden', agents.length === 0);
  const voided = agents.reduce((sum, agent) => sum + agent.void_trips, 0);
  const note = voided > 0 ? `Includes ${countOf(voided, 'void booking')}.` : '';
  document.getElementById('tvStmtNote')!.textContent = agents.length === 0 ? 'No commissions in this range.' : note;
  // The empty list is handed over too, so that the rows follow the latest answer even while the
  // table is hidden.
  statement!.show(lines);
}

/**
 * Tells the kinds of line apart by the property each alone carries; what is left is a trip. Every
 * kind must fill six columns: the sum does it with a label across two, three blanks and the
 * amount.
 */
function statementRow(line: Line): TemplateResult {
  if ('heading' in line)
    return html`<tr class="travel-group"><th colspan="6" scope="rowgroup">${line.heading}</th></tr>`;
  if ('sumOf' in line)
    return html`<tr class="travel-subtotal"><td colspan="2">${line.sumOf}</td><td class="roomy"></td><td class="roomy"></td><td class="roomy"></td>
      <td class="amount">${formatMoney(line.cents)}</td></tr>`;
  // A trip is a tuple read by position, so this order has to match StatementTrip; a swap would put
  // amounts under the wrong heading.
  const [day, guest, supplier, base, bonus, payout] = line.trip;
  return html`<tr><td class="date">${day ? formatDateDisplay(day) : '—'}</td><td>${guest ?? '—'}</td>
    <td class="roomy">${supplier ?? '—'}</td>${amountCell(base, 'roomy')}${amountCell(bonus, 'roomy')}${amountCell(payout, 'leads')}</tr>`;
}
