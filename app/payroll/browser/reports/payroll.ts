// Where payroll begins: what this year has cost, what is owed for it, the last runs, and the way to the provider that works
// the payroll out.
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { currentView, mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { PayrollOverview } from '../../common/payroll-reports.ts';
import { hidePay, runsPayroll } from '../employees/employee-record.ts';
import { runsTemplate } from '../import/payroll-history.ts';
import { openWritePaycheck } from '../paychecks/paycheck-form.ts';
import { checkPayrollMisposting } from './misposting.ts';
import { openPayLiabilitiesModal } from './pay-liabilities.ts';
import styles from './payroll.css' with { type: 'text' };
import { loadPayrollHub, providerCard } from './provider-card.ts';

// Sets up the payroll view when the module loads, and from then on keeps its overview current.
// Showing the view or a change in the journal starts loadOverview, which requests this year's
// figures, passes them to renderPayrollOverview and then has the misposting check put its banner
// on top. Both ways ask runsPayroll first; on showing the view, a user who doesn't run payroll
// gets a notice in place of the amounts.
addStyles(styles);

/**
 * openWritePaycheck is wrapped in an arrow function so that the click event doesn't reach it as an
 * argument; openPayLiabilitiesModal takes none and is passed as it is. The figures start empty,
 * but the element with the class figures must exist, because the drawing functions below look it
 * up.
 */
const section = mountView('payroll', {
  actions: html`<button type="button" class="btn btn-quiet writes of-pay" @click=${() => showContent('payroll-import')}>
      ${icon('upload')}Import payroll</button>
    <button type="button" class="btn writes of-pay" @click=${openPayLiabilitiesModal}>${icon('payment')}Pay liabilities</button>
    <button type="button" class="btn btn-primary writes of-pay" @click=${() => openWritePaycheck()}>${icon('check')}Write paycheck</button>`,
  figures: [],
  body: html`<div class="stack" id="payrollOverviewView"></div>`,
  aside: providerCard(),
});
/**
 * Has to follow mountView, which brings this element into the document.
 */
const overview = document.getElementById('payrollOverviewView')!;

registerView('payroll', {
  async onShow() {
    hidePay(section);
    // Neither load needs the other's answer, so they run side by side. Each deals with its own
    // failed requests, so one that can't be read doesn't stop the other.
    if (runsPayroll()) await Promise.all([loadOverview(), loadPayrollHub()]);
    else showNoPay();
  },
});
// Takes the former company's liabilities and runs off the screen. An empty overview also makes the
// next load show its loading line again.
onCompanyChanged(() => overview.replaceChildren());
// A new entry can change what is owed. Nothing is loaded while another view is on screen, since
// onShow loads afresh anyway. The promise isn't awaited, as loadOverview shows its own errors.
onJournalChanged(() => {
  if (currentView() === 'payroll' && runsPayroll()) void loadOverview();
});

export const showPayrollOverview = (): Promise<void> => showContent('payroll');

/** Opens one of the two reports on screen. */
export function showPayrollReport(kind: string): Promise<void> {
  // The first four characters of the local date are the year, so the report spans the whole
  // current year, days to come included. Any kind other than "register" opens the summary.
  const year = todayLocal().slice(0, 4);
  return showContent('reports', undefined, {
    report: kind === 'register' ? 'payroll-register' : 'payroll-summary',
    dateFrom: `${year}-01-01`,
    dateTo: `${year}-12-31`,
  });
}

function showNoPay(): void {
  // The figures lie outside the overview and are cleared separately, so that no amounts stay
  // visible above the notice.
  draw(section.querySelector('.figures')!, nothing);
  draw(
    overview,
    html`<div class="empty-state">${icon('lock', 'icon-large')}<strong>Pay is not for everybody</strong>
      <p>Administrators, managers and accountants run the payroll of this company.</p></div>`,
  );
}

async function loadOverview(): Promise<void> {
  // Only an empty overview gets the loading line; on a reload the old content stays until the new
  // answer replaces it.
  if (overview.childElementCount === 0)
    draw(overview, html`<p class="text-muted" role="status">Loading payroll overview...</p>`);
  try {
    const year = todayLocal().slice(0, 4);
    const answer = await latest(overview, request<PayrollOverview>('GET', `/api/payroll/overview?year=${year}`));
    // Where latest yields nothing, this load ends without drawing or checking, and what is on
    // screen stays.
    if (!answer) return;
    renderPayrollOverview(answer);
  } catch (error) {
    draw(overview, html`<p class="text-danger" role="alert">${(error as Error).message}</p>`);
    return;
  }
  // Must come after the drawing, because the banner is put in front of what was drawn. After a
  // failed load the return above skips it.
  await checkPayrollMisposting(overview);
}

/**
 * Draws one answer into two places: the figures of the section, and the overview with what is owed
 * and the last runs.
 */
export function renderPayrollOverview({
  year,
  totals,
  liabilities,
  total_owed: owed,
  recent_runs: runs,
}: PayrollOverview) {
  draw(section.querySelector('.figures')!, [
    figure(`Gross wages ${year}`, leadingAmount(totals.gross_wages)),
    figure('Net pay', leadingAmount(totals.net_pay)),
    figure('Employer taxes', leadingAmount(totals.employer_taxes)),
    figure('Owed', leadingAmount(owed)),
    figure('Employees paid', String(totals.employee_count)),
  ]);
  // Number also reads a balance that comes as text: "0.00" becomes 0 and is left out, while a
  // negative balance stays in the list.
  const open = liabilities.filter(({ balance }) => Number(balance) !== 0);
  draw(
    overview,
    html`<section class="stack"><h2>Owed for payroll</h2>${
      open.length > 0 ? owedTemplate(open) : html`<p class="text-muted">Nothing is owed.</p>`
    }</section>
    <section class="stack"><div class="toolbar"><h2>Last payrolls</h2><span class="spacer"></span>
        <button type="button" class="btn btn-small" @click=${showHistory}>Import history</button>
        <button type="button" class="btn btn-small" @click=${() => showPayrollReport('register')}>Payroll register</button>
        <button type="button" class="btn btn-small" @click=${() => showPayrollReport('summary')}>Wages and taxes</button></div>
      ${runs.length > 0 ? runsTemplate(runs) : html`<p class="text-muted">Nobody has been paid yet. Write a paycheck, or import the register of your payroll provider.</p>`}
    </section>`,
  );
}

async function showHistory(): Promise<void> {
  // Imported on the click, so this module doesn't pull in the import screen just to show the
  // overview.
  const { showPayrollHistory } = await import('../import/payroll-import.ts');
  await showPayrollHistory();
}

function owedTemplate(liabilities: PayrollOverview['liabilities']): Content {
  return html`<div class="table-wrap"><table class="table"><tbody>${liabilities.map(
    ({ account_name: name, balance }) =>
      html`<tr><td class="clip">${name}</td>${amountCell(balance, 'col-amount leads')}</tr>`,
  )}</tbody></table></div>`;
}
