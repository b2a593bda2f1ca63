// The company's income statement and balance sheet. All sums are the server's.
import { formatCurrencyWithSymbol as money } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import type { ClientBalanceSheet, ClientIncomeStatement, ReportRow } from '../../common/firm-portal.ts';
import { emptyPlace, fill } from './parts.ts';
import { byId, portal } from './session.ts';

export function renderFinancialsSection(place: HTMLElement): void {
  // The day is text beginning with the year, whose first four characters make the start of the
  // range: on 2024-05-17 the fields start as 2024-01-01 and 2024-05-17.
  const today = todayLocal();
  draw(
    place,
    html`<section class="card stack"><h2>Financial Reports</h2>
        <div class="two-fields">
          <label class="field"><span>From</span><input class="form-input" id="reportDateFrom" type="date" value="${today.slice(0, 4)}-01-01"></label>
          <label class="field"><span>To</span><input class="form-input" id="reportDateTo" type="date" value=${today}></label></div>
        <div class="two-fields"><button type="button" class="btn btn-primary" @click=${loadPortalIncomeStatement}>Income Statement</button>
          <button type="button" class="btn" @click=${loadPortalBalanceSheet}>Balance Sheet</button></div></section>
      <section class="card" id="portalReportOutput">${emptyPlace('Select a Report', 'Choose a date range and click a report button above.')}</section>`,
  );
}

/**
 * Looked up at each use, because the element exists only while the section is drawn.
 */
const output = () => byId('portalReportOutput');
const dateIn = (id: string) => byId<HTMLInputElement>(id).value;
const failure = 'Failed to load report';

/**
 * Both reports are drawn into the same place, so the one asked for later replaces the earlier.
 */
export async function loadPortalIncomeStatement(): Promise<void> {
  // Read once, before the request, so the heading names the range that was asked for even if the
  // fields are changed while it loads.
  const [from, to] = [dateIn('reportDateFrom'), dateIn('reportDateTo')];
  draw(output(), 'Loading Income Statement...');
  const read = () =>
    portal<ClientIncomeStatement>(
      'GET',
      `reports/income-statement?${new URLSearchParams({ dateFrom: from, dateTo: to })}`,
    );
  // The place is looked up again here; if it is gone, fill returns without sending the request,
  // because read is only called by fill.
  await fill(output(), read, (statement) => incomeStatement(statement, from, to), failure);
}

/**
 * Sections without rows vanish, and Gross Profit appears only when there are rows for the cost of
 * goods sold. Net Income is always shown, even for a period without any rows. No sum is worked out
 * here; the totals come with the statement.
 */
function incomeStatement(statement: ClientIncomeStatement, from: string, to: string): Content {
  const { totals, costOfGoodsSold } = statement;
  return html`<h2>Income Statement</h2>
    <p class="text-muted">${formatDateDisplay(from)} to ${formatDateDisplay(to)} | ${statement.accountingMethod} basis</p>
    ${renderReportSection('Income', statement.income, totals.totalIncome)}
    ${renderReportSection('Cost of Goods Sold', costOfGoodsSold, totals.totalCOGS)}
    ${costOfGoodsSold.length > 0 ? result('Gross Profit', totals.grossProfit) : nothing}
    ${renderReportSection('Expenses', statement.expenses, totals.totalExpenses)}
    ${renderReportSection('Other Income', statement.otherIncome, totals.totalOtherIncome)}
    ${renderReportSection('Other Expenses', statement.otherExpenses, totals.totalOtherExpenses)}
    ${result('Net Income', totals.netIncome, 'final')}`;
}

export async function loadPortalBalanceSheet(): Promise<void> {
  // A balance sheet describes a single day, so only the To field counts and From is ignored.
  const date = dateIn('reportDateTo');
  draw(output(), 'Loading Balance Sheet...');
  const read = () =>
    portal<ClientBalanceSheet>('GET', `reports/balance-sheet?${new URLSearchParams({ asOfDate: date })}`);
  await fill(output(), read, (sheet) => balanceSheet(sheet, date), failure);
}

/**
 * The three row counts are added to see whether the sheet is empty. In that case one sentence
 * takes the place of the sections, each of which draws nothing for itself.
 */
function balanceSheet({ accountingMethod, assets, liabilities, equity, totals }: ClientBalanceSheet, date: string) {
  return html`<h2>Balance Sheet</h2><p class="text-muted">As of ${formatDateDisplay(date)} | ${accountingMethod} basis</p>
    ${assets.length + liabilities.length + equity.length === 0 ? html`<p>Nothing was booked up to that day.</p>` : nothing}
    ${renderReportSection('Assets', assets, totals.totalAssets)}
    ${renderReportSection('Liabilities', liabilities, totals.totalLiabilities)}
    ${renderReportSection('Equity', equity, totals.totalEquity)}`;
}

/** Nothing at all without rows. */
function renderReportSection(title: string, rows: readonly ReportRow[], total: number): Content {
  // The cast is there for the type alone: nothing is not a Content by its type, yet the templates
  // accept it as an empty part.
  if (rows.length === 0) return nothing as unknown as Content;
  // The period's activity is preferred and the balance used only where activity is null or
  // undefined, so an activity of 0 is shown as 0. An account without a number gets its name alone;
  // with one it reads like "4000 - Sales".
  return html`<table class="statement"><caption>${title}</caption><tbody>${rows.map(
    ({ accountNumber, accountName, periodActivity, balance }) =>
      html`<tr><td>${accountNumber ? `${accountNumber} - ` : ''}${accountName}</td>
        <td class="amount">${money(periodActivity ?? balance)}</td></tr>`,
  )}</tbody><tfoot><tr><th>Total ${title}</th><td class="amount">${money(total)}</td></tr></tfoot></table>`;
}

/**
 * Only an amount below zero is marked as danger; exactly 0 gets the same look as a profit. The
 * optional look adds a class to the line, as "final" does for Net Income.
 */
const result = (title: string, amount: number, look = ''): Content =>
  html`<p class="statement-result ${look}"><span>${title}</span>
    <span class=${amount < 0 ? 'text-danger' : 'text-success'}>${money(amount)}</span></p>`;
