// What people have added to the forecast, below its periods.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { openModal } from '../../../frame/browser/modal.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import type { ListedAdjustment } from '../../common/forecast/forecast.ts';
import { adjustmentFrequencies } from '../../common/forecast/forecast-periods.ts';
import { adjustmentsChanged } from '../changes.ts';
import { shownForecast } from './shown-forecast.ts';

/**
 * Fills the panel for the forecast whose id is in shownForecast at the moment of the call, so that
 * id must be set beforehand.
 */
export async function loadAdjustments(panel: HTMLElement): Promise<void> {
  const listed = await latest(
    panel,
    request<ListedAdjustment[]>('GET', `/api/forecasts/${shownForecast.id}/adjustments`),
  );
  // An empty list counts as an answer and clears the panel, so the heading goes with the last
  // adjustment. Without an answer from latest the panel stays as it is.
  if (listed) draw(panel, listed.length > 0 ? tableTemplate(listed) : nothing);
}

function tableTemplate(adjustments: readonly ListedAdjustment[]): TemplateResult {
  return html`<h2 class="section-title">Adjustments</h2><table class="report-table"><thead><tr><th>What</th><th class="roomy">Date</th><th class="spare">Repeats</th>
      <th class="roomy">Certainty</th><th class="amount">Amount</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${adjustments.map(rowTemplate)}</tbody></table>`;
}

function rowTemplate(adjustment: ListedAdjustment): TemplateResult {
  const { id, label, amount, expected_date, confidence, recurs, scenario_name, forecast_id, account_name } = adjustment;
  // Dates are compared as text, which works because the year comes first: '2027-03-09' is before
  // '2027-03-10'. Today isn't past yet, and a repeating adjustment isn't marked even if its first
  // date is long gone.
  const isPast = expected_date < todayLocal() && !recurs;
  // Empty and missing parts are filtered out before joining, so no stray dots appear: a past
  // adjustment of a scenario 'Slow' without an account reads 'Slow · past'.
  const details = [scenario_name, forecast_id === null ? 'every forecast' : '', account_name, isPast ? 'past' : ''];
  // Only the id is handed over. The dialog fetches the adjustment again and so doesn't start from
  // what this table showed.
  const edit = () => openModal('cffAdjModal', id);
  return html`<tr class=${isPast ? 'text-muted' : ''}><td>${label} <small class="text-muted">${details.filter(Boolean).join(' · ')}</small></td>
    <td class="roomy">${formatDateDisplay(expected_date)}</td>
    <td class="spare">${recurs ? adjustmentFrequencies[recurs as keyof typeof adjustmentFrequencies] : ''}</td>
    <td class="roomy">${capitalizeFirst(confidence)}</td>${amountCell(amount)}
    <td><div class="toolbar row-tools writes">${rowButton('edit', 'Edit', edit, `Edit ${label}`)}${rowButton('delete', 'Delete', () => cffDeleteAdjustment(id), `Delete ${label}`)}</div></td></tr>`;
}

/**
 * Used by the row's button and published for the page. The change is announced only if the record
 * was really deleted, and this function leaves the redrawing to those who listen.
 */
export async function cffDeleteAdjustment(id: number): Promise<void> {
  if (await deleteRecord(`/api/forecast-adjustments/${id}`, 'adjustment', 'Delete this adjustment?'))
    await adjustmentsChanged();
}
