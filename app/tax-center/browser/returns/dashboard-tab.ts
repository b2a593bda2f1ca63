// What the year comes to on the return, and the files that carry it there.

import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { BalanceCheck, ReturnWorksheet, TaxTrialBalance } from '../../common/returns/tax-year.ts';
import { downloadReturnWorksheetCsv, downloadTaxTrialBalance, exportTXF, openReturnWorksheet } from './return-files.ts';
import { shown, shownForm, shownYear } from './tax-year.ts';

/**
 * Shows the year's totals and the ways to take them to a return: worksheet, trial balance, TXF
 * file and the 1099 forms. The worksheet is fetched first and carries the page; if the tab is no
 * longer wanted by then, nothing is drawn. The trial balance is checked in a second request, which
 * needs the box that the first drawing puts into the page. Whether the books balance is decided by
 * the server, and the code here only puts its verdict into words.
 */
export async function showDashboard(container: HTMLElement, isWanted: () => boolean): Promise<void> {
  const worksheet = await request<ReturnWorksheet>('GET', `/api/tax/return-worksheet?taxYear=${shown.taxYear}`);
  if (!isWanted()) return;
  draw(container, dashboard(worksheet));
  await loadTaxTbReadiness();
}

/**
 * Blank means that accounts wait for a connection and no section has a line. The balance lines are
 * left out then. If no account is waiting, an empty worksheet is not called blank.
 */
function dashboard({ checks, formName, basis, sections, unconnected }: ReturnWorksheet): TemplateResult {
  const { labels, totalIncome, totalDeductions, net, balanceSheet } = checks;
  // Nothing on both sides would balance, too.
  const isBlank = unconnected.length > 0 && sections.every(({ lines }) => lines.length === 0);
  // Only a net below zero gets the warning colour; zero does not.
  return html`<dl class="figures">
      ${figure(labels.income, leadingAmount(totalIncome))}
      ${figure(labels.deductions, leadingAmount(totalDeductions))}
      ${figure(labels.net, leadingAmount(net), net < 0 ? 'text-danger' : '')}
    </dl>
    <div class="card tax-card">
      <div class="setting">
        <div><strong>Return worksheet</strong>
          <p>What to enter on each line of ${formName}, with the accounts behind it. On the ${basis} basis.</p>
          ${isBlank ? html`<p>${checkLine(false, 'It is blank until accounts are connected to its lines.')}</p>` : nothing}
          ${balanceSheet && !isBlank ? html`<p>${balanceLine('Balance sheet, beginning of year', balanceSheet.begin)}</p><p>${balanceLine('Balance sheet, end of year', balanceSheet.end)}</p>` : nothing}</div>
        <div class="toolbar">
          <button type="button" class="btn" @click=${downloadReturnWorksheetCsv}>${icon('download')}CSV</button>
          <button type="button" class="btn btn-primary" id="returnWsBtn" @click=${openReturnWorksheet}>Open worksheet</button>
        </div>
      </div>
      <div class="setting">
        <div><strong>Tax trial balance</strong><div class="tax-readiness" id="taxTbReadiness" aria-live="polite"><p>Checking…</p></div></div>
        <div class="toolbar">
          <label class="checkbox"><input type="checkbox" id="taxTbWhole">Whole dollars</label>
          <button type="button" class="btn" id="taxTbCsvBtn" @click=${() => downloadTaxTrialBalance('csv')}>${icon('download')}CSV</button>
          <button type="button" class="btn" id="taxTbXlsxBtn" @click=${() => downloadTaxTrialBalance('xlsx')}>${icon('download')}Excel</button>
        </div>
      </div>
      <div class="setting">
        <div><strong>TXF file</strong>
          <p>Tax programs import it. It carries the lines of Schedule C.</p><p id="txfExportStatus" aria-live="polite"></p></div>
        <button type="button" class="btn" id="exportTxfBtn" @click=${exportTXF}>Export ${shown.taxYear} TXF File</button>
      </div>
      <div class="setting">
        <div><strong>1099 forms</strong><p>What contractors were paid in the year, and their forms.</p></div>
        <button type="button" class="btn" @click=${() => showContent('1099-center', 'dashboard', shownYear())}>Open 1099 Center</button>
      </div>
    </div>`;
}

/**
 * A balanced sheet names one amount, as both sides are the same: "1250 on both sides". Otherwise
 * both are named, say 1250 and 1200, so that the difference can be seen. Which form is used
 * depends on the flag, not on comparing the two amounts here.
 */
function balanceLine(title: string, { assets, liabilitiesAndEquity, balanced }: BalanceCheck): TemplateResult {
  const [left, right] = [assets, liabilitiesAndEquity].map((amount) => formatMoney(toCents(amount)!));
  return checkLine(balanced, balanced ? `${title}: ${left} on both sides` : `${title}: ${left} and ${right}`);
}

/** Icon and words say the same, for those who see no colours. */
export function checkLine(isGood: boolean, content: unknown): TemplateResult {
  // The content may be plain text or a template. It stands outside the coloured span, so a caller
  // that wants its words coloured has to do that itself.
  return html`<span class="check-line ${isGood ? 'text-success' : 'text-danger'}">${icon(isGood ? 'done' : 'close')}</span>${content}`;
}

/**
 * Drops the sign, because the words beside it, such as "Debits" and "Credits", already tell the
 * side: -500 and 500 read the same.
 */
const amount = (value: number) => formatMoney(Math.abs(toCents(value)!));

/** Fills the box with what the trial balance says of the books. */
export async function loadTaxTbReadiness(): Promise<void> {
  const box = document.getElementById('taxTbReadiness');
  // The function is also published to the page, so it can be called while the dashboard is not
  // shown.
  if (!box) return;
  try {
    const path = `/api/tax/trial-balance-export?taxYear=${shown.taxYear}&format=json`;
    // The request is tied to the box through latest. Where that yields no answer, the box keeps
    // what it shows.
    const answer = await latest(box, request<TaxTrialBalance>('GET', path));
    if (answer) draw(box, describeTrialBalance(answer));
  } catch {
    // A failed check stays inside the box: the rest of the dashboard remains usable, and the
    // promise does not reject.
    draw(box, html`<p>Could not check the trial balance. You can still download it.</p>`);
  }
}

function describeTrialBalance({ formName, rows, basis, totals, unconnected, form }: TaxTrialBalance): TemplateResult {
  const count = rows.length;
  // Added up in cents and divided once at the end, so that fractions do not pile up errors: 0.10
  // and 0.20 are 10 + 20 = 30 cents, thus 0.3. Amounts of opposite sign offset each other: 150 and
  // -50 leave 100.
  const left = unconnected.reduce((sum, account) => sum + toCents(account.amount)!, 0) / 100;
  // Used only in the last paragraph, and only for a form that has a balance sheet.
  const place = form === 'f990' ? 'Part X' : 'Schedule L';
  // Two separate findings follow: whether debits equal credits, and whether each account that
  // belongs on the return has a line. The books can be in balance while accounts still lack a
  // connection, so each has its own mark.
  return html`<p>Return: ${formName} · ${countOf(count, 'account')} with a balance · ${basis} basis</p>
    <p>${checkLine(
      totals.balanced,
      html`Debits ${amount(totals.debits)} · Credits ${amount(totals.credits)} ${
        totals.balanced ? '— in balance' : html`<span class="text-danger">— out of balance</span>`
      }`,
    )}</p>
    <p>${
      unconnected.length === 0
        ? checkLine(true, 'Every account that belongs on this return is connected to a tax line.')
        : checkLine(
            false,
            html`<span class="text-danger">${countOf(unconnected.length, 'account')} not connected to a tax line</span> (${amount(left)}).
              They export as "NOT CONNECTED". <button type="button" class="btn-link" @click=${() => showContent('tax-center', 'categories')}>Connect them in Tax Categories →</button>`,
          )
    }</p>
    <p class="tax-note">${
      shownForm().hasBalanceSheet
        ? `Balance-sheet accounts carry their ${place} lines and are checked above too.`
        : 'Schedule C has no balance sheet: balance-sheet accounts are included with their year-end balances and no tax line.'
    }</p>`;
}
