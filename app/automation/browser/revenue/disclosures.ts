// What the notes to the statements say of contract revenue, for a period of the user's choice.
import { type Content, draw, drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type {
  ContractPositionRollforward,
  DeferredRevenueRollforward,
  Grouping,
  PositionChange,
  RemainingObligations,
  RevenueWaterfall,
} from '../../common/revenue/disclosures.ts';

/**
 * Builds one panel with four reports and keeps their settings in module variables: the period, the
 * grouping and whether all contracts are listed. refreshDisclosures takes over the dates from the
 * inputs and runs show for each report; show awaits the report's read function and draws its
 * content, or an error with a Retry button. The read functions take the settings at the moment
 * they run, so a setting has to be changed before show is called. Loading the module draws the
 * frame alone, and the figures come with the first refresh.
 */
const groupings: Record<Grouping, string> = { monthly: 'Monthly', quarterly: 'Quarterly', annual: 'Annual' };
/**
 * The id is made from the label, as in discGroupingMonthly, so a changed label changes the id as
 * well.
 */
const buttonId = (grouping: Grouping) => `discGrouping${groupings[grouping]}`;

/**
 * Only the report by period uses the grouping.
 */
let grouping: Grouping = 'monthly';
/**
 * The period runs from the first of January to today by the user's own calendar: on 2025-08-14 it
 * is 2025-01-01 to 2025-08-14.
 */
let start = `${todayLocal().slice(0, 4)}-01-01`;
let end = todayLocal();
/**
 * Once true it stays so until the page is loaded again, through later refreshes and a change of
 * company.
 */
let showsAllContracts = false;

/** The four reports, by the ids of their areas. Each stands by itself: one that fails leaves the others alone. */
const reports: Record<string, { title: string; isWide?: true; read(): Promise<Content> }> = {
  discDeferredRevenue: { title: 'Deferred revenue', read: renderDeferredRollforward },
  discContractPosition: { title: 'Contract assets and liabilities', read: renderCALRollforward },
  discRemaining: { title: 'Remaining performance obligations', isWide: true, read: renderRPOReport },
  discWaterfall: { title: 'Revenue by period', isWide: true, read: renderRevenueWaterfall },
};

/**
 * Drawn into an element that isn't on the page yet, so the parts are looked up in this panel and
 * not in the document.
 */
export const disclosuresPanel = drawInto(
  document.createElement('div'),
  html`<div class="stack">
    <div class="toolbar filters" role="search">
      <span class="date-range"><input class="form-input" type="date" id="discPeriodStart" aria-label="From" value=${start} @change=${refreshDisclosures}>
        <span>to</span><input class="form-input" type="date" id="discPeriodEnd" aria-label="To" value=${end} @change=${refreshDisclosures}></span>
      <span class="toolbar" role="group" aria-label="Revenue by">${(Object.keys(groupings) as Grouping[]).map(
        (each) => html`<button type="button" class="btn" id=${buttonId(each)} aria-pressed=${each === grouping}
          @click=${() => setDisclosureGrouping(each)}>${groupings[each]}</button>`,
      )}</span>
    </div>
    <div class="disclosures">${Object.entries(reports).map(
      ([id, { title, isWide }]) => html`<section class="report stack ${isWide ? 'wide' : ''}" aria-label=${title}>
        <h2>${title}</h2><div class="stack" id=${id}></div></section>`,
    )}</div></div>`,
);

/** The panel leaves the page while another tab is shown. */
const part = (id: string) => disclosuresPanel.querySelector<HTMLInputElement>(`#${id}`)!;
// It would come back with the figures of the books before, until the new ones are there.
onCompanyChanged(() => {
  // This only empties the areas; new figures come with the next refresh.
  for (const id of Object.keys(reports)) part(id).replaceChildren();
});

/**
 * Moves the pressed state to the chosen button, then reloads the reports. The grouping is set
 * first because the request reads it.
 */
export async function setDisclosureGrouping(chosen: Grouping): Promise<void> {
  grouping = chosen;
  for (const each of Object.keys(groupings) as Grouping[]) part(buttonId(each)).ariaPressed = String(each === chosen);
  await refreshDisclosures();
}

/** An emptied date stays as it was. */
export async function refreshDisclosures(): Promise<void> {
  // A date input answers with empty text when it is cleared or incomplete. The last usable date
  // then stays in force, though the input itself remains empty.
  start = part('discPeriodStart').value || start;
  end = part('discPeriodEnd').value || end;
  // The reports are asked for at the same time. show handles a failed request itself, so one
  // failure doesn't reject the whole.
  await Promise.all(Object.keys(reports).map(show));
}

/**
 * Fills one area by its id. Refreshing, the Retry button and the list of all contracts go through
 * here, so they share the same handling of errors and late answers.
 */
async function show(id: string): Promise<void> {
  // Registered before the request goes out. If the date changes twice quickly and the first answer
  // arrives last, it is no longer the latest and isn't drawn over the newer figures.
  const asking = askFor(part(id));
  let content: Content;
  try {
    content = await reports[id]!.read();
  } catch (error) {
    // A failed request is shown in the report's area; any other error is passed on, so that a
    // mistake in the code doesn't pass for a failed request.
    if (!(error instanceof RequestError)) throw error;
    content = html`<div class="message message-error">${error.message}
      <button type="button" class="btn btn-small" @click=${() => show(id)}>Retry</button></div>`;
  }
  if (asking.isLatest()) draw(part(id), content);
}

/**
 * A function, not a constant, so that each request gets the dates as they are by then.
 */
const ofPeriod = () => `periodStart=${start}&periodEnd=${end}`;

/**
 * Releases arrive as a positive figure and are negated for display, so the column reads as a sum:
 * 1,000.00, 400.00, −300.00. The end is the server's own figure and isn't added up here.
 */
async function renderDeferredRollforward(): Promise<Content> {
  const path = `/api/reports/deferred-revenue-rollforward?${ofPeriod()}`;
  const { beginning, additions, releases, ending } = await request<DeferredRevenueRollforward>('GET', path);
  return html`<table class="report-table"><tbody>
    <tr><td>Beginning</td>${amountCell(beginning)}</tr>
    <tr><td>Billed and not earned yet</td>${amountCell(additions)}</tr>
    <tr><td>Earned of what was billed</td>${amountCell(-releases)}</tr>
    <tr class="report-subresult"><td>End</td>${amountCell(ending)}</tr></tbody></table>`;
}

/**
 * Both positions have the same three figures, so one row function draws them. The note below comes
 * from the server along with the figures.
 */
async function renderCALRollforward(): Promise<Content> {
  const path = `/api/reports/contract-asset-liability-rollforward?${ofPeriod()}`;
  const { contract_asset, contract_liability, note } = await request<ContractPositionRollforward>('GET', path);
  const row = (title: string, { beginning, net_change, ending }: PositionChange) =>
    html`<tr><td>${title}</td>${amountCell(beginning)}${amountCell(net_change)}${amountCell(ending)}</tr>`;
  return html`<table class="report-table">
      <thead><tr><th></th><th class="amount">Beginning</th><th class="amount">Change</th><th class="amount">End</th></tr></thead>
      <tbody>${row('Earned, not billed', contract_asset)}${row('Billed, not earned', contract_liability)}</tbody></table>
    <p class="field-hint">${note}</p>`;
}

/** The contracts with the most left; all of them at a click. */
const contractsAtFirst = 20;

/**
 * Looks ahead from the end of the period; the start has no influence on it.
 */
async function renderRPOReport(): Promise<Content> {
  const report = await request<RemainingObligations>(
    'GET',
    `/api/reports/remaining-performance-obligations?asOf=${end}`,
  );
  // The list is cut here and not sorted, so which contracts come first depends on the server's
  // order. Of 27 contracts, 20 are shown and the button offers 7 more.
  const shown = showsAllContracts ? report.contracts : report.contracts.slice(0, contractsAtFirst);
  const hidden = report.contracts.length - shown.length;
  return html`<dl class="figures">${figure('Total', leadingAmount(report.total_remaining))}
      ${figure('Within a year', leadingAmount(report.within_12_months))}${figure('Within two', leadingAmount(report.within_24_months))}
      ${figure('Later', leadingAmount(report.later))}${figure('No date yet', leadingAmount(report.unscheduled))}</dl>
    ${shown.length > 0 ? contractTable(shown) : html`<p class="text-muted">Nothing is left to be delivered.</p>`}
    ${hidden > 0 ? html`<div><button type="button" class="btn-link" @click=${showAllContracts}>Show ${hidden} more contracts</button></div>` : nothing}`;
}

/**
 * Sets the flag, then asks for this one report again, which draws the full list from fresh
 * figures.
 */
async function showAllContracts(): Promise<void> {
  showsAllContracts = true;
  await show('discRemaining');
}

/**
 * The module for the obligations is imported at the click on a contract's name, so showing the
 * report doesn't load it.
 */
function contractTable(contracts: RemainingObligations['contracts']): TemplateResult {
  return html`<table class="report-table">
    <thead><tr><th>Contract</th><th class="roomy">Customer</th><th class="amount roomy">Allocated</th><th class="amount roomy">Recognized</th>
      <th class="amount">Remaining</th></tr></thead>
    <tbody>${contracts.map(
      (contract) => html`<tr><td><button type="button" class="drill" @click=${async () =>
        (await import('./obligations.ts')).viewRevRecObligations(
          contract.contract_id,
          contract.contract_name,
        )}>${contract.contract_name}</button></td>
        <td class="roomy">${contract.customer_name}</td>${amountCell(contract.allocated, 'roomy')}
        ${amountCell(contract.recognized, 'roomy')}${amountCell(contract.remaining)}</tr>`,
    )}</tbody></table>`;
}

/**
 * Takes the grouping but not the period, so a change of the dates leaves its request the same.
 */
async function renderRevenueWaterfall(): Promise<Content> {
  const report = await request<RevenueWaterfall>('GET', `/api/reports/revenue-waterfall?grouping=${grouping}`);
  if (report.buckets.length === 0)
    return html`<p class="text-muted">No contract has brought or will bring revenue.</p>`;
  // Since the last column is a running sum, its cell in the total row stays empty.
  return html`<table class="report-table">
    <thead><tr><th>Period</th><th class="amount">Recognized</th><th class="amount">To come</th><th class="amount roomy">Together</th>
      <th class="amount roomy">Since the start</th></tr></thead>
    <tbody>${report.buckets.map(
      (bucket) => html`<tr><td>${bucket.label}</td>${amountCell(bucket.recognized)}${amountCell(bucket.future)}
        ${amountCell(bucket.total, 'roomy')}${amountCell(bucket.cumulative, 'roomy')}</tr>`,
    )}
    <tr class="report-subresult"><td>Total</td>${amountCell(report.total_recognized)}${amountCell(report.total_future)}
      ${amountCell(report.total_contracted, 'roomy')}<td class="roomy"></td></tr></tbody></table>`;
}
