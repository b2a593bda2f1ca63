// Fixed assets and taxes of the open company.

import { type AssetRegister, bookValue, type ListedAsset } from '../../../automation/common/depreciation.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatPercent } from '../../../frame/browser/format.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { TaxPlan } from '../../common/workspace.ts';
import { loadReview } from './section-loading.ts';

/**
 * Draws two sections about the open company: its fixed assets and a first estimate of its income
 * tax. Both hand loadReview a path and a way to draw the answer, and loadReview shows the text for
 * a missing company, the failure or the result. Nothing is kept between loads: the tax year
 * travels as an argument, and a choice in the select starts a new load with that year.
 */
export const loadFixedAssets = (): Promise<void> =>
  loadReview<AssetRegister>({
    id: 'fixed-assets',
    withoutCompany: 'Please select a company to view fixed assets',
    // The id is not null here, because loadReview stops earlier when no company is open and a text
    // for that case is set.
    path: (companyId) => `/api/accountant/fixed-assets?companyId=${companyId}`,
    failure: 'Error loading fixed assets',
    // The three figures come ready from the answer and are shown even without assets; only the
    // table gives way to a sentence.
    draw: ({ assets, summary }) => html`<div class="toolbar"><h2 class="card-title">Fixed assets</h2>
        <span class="spacer"></span><button type="button" class="btn" @click=${() => showContent('fixed-assets')}>Open the register</button></div>
      <dl class="figures">${figure('Cost', leadingAmount(summary.totalCost))}${figure('Depreciation', leadingAmount(summary.totalDepreciation))}
        ${figure('Book value', leadingAmount(summary.netBookValue))}</dl>
      ${
        assets.length > 0
          ? html`<div class="table-wrap"><table class="table">
              <thead><tr><th>Asset</th><th class="col-date roomy">Purchased</th><th class="col-amount amount roomy">Cost</th>
                <th class="col-amount amount">Book value</th></tr></thead><tbody>${assets.map(assetRow)}</tbody></table></div>`
          : html`<p>The company has no fixed assets on file.</p>`
      }`,
  });

/**
 * The cost is taken from the record as it is, while the book value is worked out here by bookValue
 * from the whole asset.
 */
function assetRow(asset: ListedAsset): TemplateResult {
  const { id, asset_name: name, purchase_date: date, purchase_cost: cost } = asset;
  // The module with the schedule is imported at the click, so drawing the table does not need it.
  const open = async () => {
    const schedule = await import('../../../automation/browser/assets/depreciation-schedule.ts');
    await schedule.viewDepreciationSchedule(id);
  };
  return html`<tr><td class="clip"><button type="button" class="btn-link row-link" title=${name} @click=${open}>${name}</button></td>
    <td class="date roomy">${formatDateDisplay(date)}</td>${amountCell(cost, 'roomy')}
    ${amountCell(bookValue(asset))}</tr>`;
}

/** Without a year it is the current one. */
export async function loadTaxPlanning(taxYear?: number): Promise<void> {
  // The year is cut from the front of the local date: "2025-03-31" gives 2025.
  const currentYear = Number(todayLocal().slice(0, 4));
  const selectedYear = taxYear ?? currentYear;
  // The choices hang on the current year and not on the selected one, so they do not move when
  // another is picked. In 2025 they are 2026, 2025, 2024 and 2023.
  const years = [currentYear + 1, currentYear, currentYear - 1, currentYear - 2];
  // The value of a select is text. It has to become a number, since the options are compared with
  // ===, and "2024" would match none of them.
  const choose = ({ currentTarget }: Event) => loadTaxPlanning(Number((currentTarget as HTMLSelectElement).value));
  await loadReview<TaxPlan>({
    id: 'tax-planning',
    withoutCompany: 'Please select a company for tax planning',
    // The year is fixed for this load, so a retry after a failure asks for the same one, while
    // loadReview looks up the open company anew.
    path: (companyId) => `/api/accountant/tax-planning?companyId=${companyId}&taxYear=${selectedYear}`,
    failure: 'Error loading tax planning tools',
    // The redraw marks the selected year among the options, so the select agrees with the figures
    // below it.
    draw: ({ taxEstimates: estimates, deductions }) => html`<div class="toolbar"><h2 class="card-title">Income tax</h2>
        <span class="spacer"></span><select class="form-select" aria-label="Tax year" @change=${choose}>${years.map(
          (year) => html`<option value=${year} ?selected=${year === selectedYear}>${year}</option>`,
        )}</select></div>
      <dl class="figures">${figure('Taxable income', leadingAmount(estimates.taxableIncome))}${figure('Estimated tax', leadingAmount(estimates.estimatedTax))}
        ${figure('Effective rate', formatPercent(estimates.effectiveRate))}</dl>
      <div class="table-wrap"><table class="table"><thead><tr><th>Deduction</th><th class="col-amount amount">Amount</th></tr></thead>
        <tbody>${deductions.map(({ name, amount }) => html`<tr><td>${name}</td>${amountCell(amount)}</tr>`)}</tbody></table></div>
      <p class="field-hint">A first estimate from all income and expenses in the books, as they were when this year was first looked at.</p>`,
  });
}
