// The payroll runs that were posted last, each with the way to what it consists of.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import type { PayrollRun } from '../../common/payroll-import.ts';
import { openPayrollRun } from '../reports/payroll-run.ts';

/**
 * The caller decides what the import button does: begin is attached to the button of the empty
 * state and to that of the toolbar alike.
 */
export function historyTemplate(runs: readonly PayrollRun[], begin: () => unknown): Content {
  if (runs.length === 0)
    return html`<div class="empty-state">${icon('people')}<strong>No payroll imports yet</strong>
      <p>Import your first payroll CSV to get started</p>
      <button type="button" class="btn btn-primary writes" @click=${begin}>${icon('upload')}Import payroll</button></div>`;
  return html`<div class="toolbar"><h2>Import history</h2><span class="spacer"></span>
      <button type="button" class="btn writes" @click=${begin}>${icon('upload')}Import payroll</button></div>
    ${runsTemplate(runs)}`;
}

/**
 * Stands apart from the heading and the button, so the table can be drawn without them. Its seven
 * headings and the cells of runTemplate have to keep the same order and the same classes.
 */
export function runsTemplate(runs: readonly PayrollRun[]): Content {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-date">Date</th><th>Provider</th><th class="roomy">Pay Period</th>
      <th class="amount spare">Employees</th><th class="col-amount amount">Gross Wages</th>
      <th class="col-amount amount roomy">Net Pay</th><th class="spare">Imported By</th></tr></thead>
    <tbody>${runs.map(runTemplate)}</tbody></table></div>`;
}

function runTemplate(run: PayrollRun): Content {
  // The pay period is shown only if both its ends are known; with one of them missing the cell
  // holds a dash.
  const { pay_period_start: start, pay_period_end: end, status } = run;
  // The import date goes through Date to the local day, while the period and payment dates are
  // formatted as they come. Employee and payment are joined only as far as they exist: without a
  // name the cell reads just "paid" and the date, with no stray comma.
  return html`<tr class=${status === 'voided' ? 'text-muted' : ''}>
    <td><button type="button" class="btn-link row-link" @click=${() => openPayrollRun(run.id)}
      >${formatDateDisplay(localDateStr(new Date(run.import_date)))}</button></td>
    <td class="clip"><span class="badge">${(run.source_provider || 'manual').toUpperCase()}</span>
      ${status === 'voided' ? html`<span class="status status-void">Voided</span>` : ''}
      ${[run.employee_name, run.payment_date && `paid ${formatDateDisplay(run.payment_date)}`].filter(Boolean).join(', ')}</td>
    <td class="roomy">${start && end ? `${formatDateDisplay(start)} – ${formatDateDisplay(end)}` : '—'}</td>
    <td class="amount spare">${run.employee_count ?? 0}</td>${amountCell(run.total_gross_wages)}
    ${amountCell(run.total_net_pay, 'roomy')}<td class="clip spare">${run.imported_by_name ?? '—'}</td></tr>`;
}
