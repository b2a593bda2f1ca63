// All revenue contracts at a glance, and how contract revenue works.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { shareCents, toCents } from '../../../frame/common/money.ts';
import { contractMethods, type RevenueDashboard } from '../../common/revenue/contracts.ts';
import { methodTemplate, methodTexts } from './revenue-words.ts';

/**
 * Draws the figures as they arrive in `dashboard`; apart from the percentage per method nothing is
 * calculated here. Without active contracts a sentence replaces the bars, while the table of next
 * entries keeps its headings even when it has no rows. An entry without a date is shown as "Open".
 */
export function dashboardTemplate(dashboard: RevenueDashboard): TemplateResult {
  return html`<dl class="figures">${figure('Total contract value', leadingAmount(dashboard.totalContractValue))}
      ${figure('Recognized', leadingAmount(dashboard.totalRecognized))}${figure('To come', leadingAmount(dashboard.totalDeferred))}
      ${figure('Recognition rate', `${dashboard.recognitionRate}%`)}${figure('Active', dashboard.activeContracts)}
      ${figure('Completed', dashboard.completedContracts)}${figure('Due entries', dashboard.pendingEntries)}
      ${figure('Due', leadingAmount(dashboard.pendingAmount))}</dl>
    <section class="stack"><h2 class="card-title">Progress by method</h2>
      ${dashboard.byMethod.length > 0 ? html`<div class="revenue-progress">${dashboard.byMethod.map(progressLine)}</div>` : html`<p class="text-muted">There is no active contract.</p>`}</section>
    <section class="stack"><h2 class="card-title">Next entries</h2>
      <div class="table-wrap"><table class="table">
        <thead><tr><th class="col-date">Date</th><th>Contract</th><th class="col-amount amount">Amount</th></tr></thead>
        <tbody>${dashboard.upcoming.map(
          (entry) => html`<tr><td class="date">${formatDateDisplay(entry.period_end) || 'Open'}</td>
            <td class="clip">${entry.contract_name}</td>${amountCell(entry.recognition_amount)}</tr>`,
        )}</tbody></table></div></section>`;
}

/**
 * One line of the progress grid: method, bar, amounts and percentage. The four elements come
 * without a wrapper, as direct children of the surrounding `revenue-progress` element.
 */
function progressLine({ recognition_method, total_value, recognized }: RevenueDashboard['byMethod'][number]) {
  // Missing totals count as zero, which leads to 0 % and not to a calculation with null.
  const [value, done] = [toCents(total_value) ?? 0, toCents(recognized) ?? 0];
  // Shares out 100 in the proportion of recognized to total: 300000 of 1200000 cents gives 25. The
  // condition keeps a total of zero from becoming a divisor.
  const percent = value > 0 ? shareCents(100, done, value) : 0;
  // CSS rejects a negative width, so the bar stops at zero when more was taken back than
  // recognized. The percentage in the text still shows the negative number.
  return html`${methodTemplate(recognition_method)}
    <span class="bar revenue-${recognition_method}"><i style="width: ${Math.max(percent, 0)}%"></i></span>
    <span>${formatCurrency(recognized)} / ${formatCurrency(total_value)}</span><span>${percent}%</span>`;
}

/**
 * The steps are fixed text, but the sections below them follow `contractMethods`, so a new method
 * appears here as soon as it has its entry in `methodTexts`. The help text is read without a
 * fallback.
 */
export function guideTemplate(): TemplateResult {
  return html`<div class="stack revenue-guide">
    <p>A customer has agreed to pay for something that you deliver over time. The price becomes revenue as you deliver, whenever the
      invoices are written and paid.</p>
    <ol class="bullets">
      <li>Enter the contract with its value, its term and two accounts: deferred revenue, a liability, and the revenue itself.</li>
      <li>Does it promise several distinct things? Give each an obligation of its own, with its standalone selling price, and
        allocate the contract's price to them.</li>
      <li>Bind the invoices to the contract. Their lines belong to the deferred revenue account, since the contract brings the revenue.</li>
      <li>What is due is posted every hour. Report the progress of work that no calendar knows, and complete milestones, in the
        contract's obligations.</li>
      <li>When the customer wants something else, record a modification. It is applied once somebody has approved it.</li>
    </ol>
    ${contractMethods.map((method) => html`<section><h2>${methodTemplate(method)}</h2><p>${methodTexts[method].help}</p></section>`)}
  </div>`;
}
