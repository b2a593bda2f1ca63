// One payroll run: what each employee got. Here it is taken back, and a paycheck printed once more.
import { saveAndPrintCheck } from '../../../checks/browser/printing/check-print.ts';
import { withPaystub } from '../../../checks/common/paystub.ts';
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { companyIsKnown, state } from '../../../frame/browser/state.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { PayrollRunDetail, RegisterLine } from '../../common/payroll-reports.ts';

/**
 * Shows one payroll run in a modal, with its totals and a line for each employee, and offers to
 * void it or to print its paycheck. openPayrollRun hands the id through openModal to fill, which
 * loads the run into shown and draws the title, the source line and the body from it. voidRun and
 * printAgain work on shown instead of asking again, so a run must have been loaded before either
 * is called.
 */
const modalId = 'payrollRunModal';

const modal = mountModal({
  id: modalId,
  title: html`<span id="payrollRunName"></span>`,
  subtitle: html`<span id="payrollRunSource"></span>`,
  size: 'large',
  body: html`<div class="stack" id="payrollRunBody"></div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="payrollRunVoid"
      @click=${once(voidRun)}>${icon('void')}Void</button><span class="spacer"></span>
    <button type="button" class="btn" id="payrollRunPrint" @click=${once(printAgain)}>${icon('print')}Print paycheck</button>
    <button type="button" class="btn" data-close>Close</button>`,
  onOpen: fill,
});

/**
 * The run that was loaded last. It is null until the first load has succeeded, which is why the
 * handlers below use it with an exclamation mark.
 */
let shown: PayrollRunDetail | null = null;

export function openPayrollRun(id: number): Promise<boolean> {
  return openModal(modalId, id);
}

async function fill(id: number): Promise<void> {
  shown = await request<PayrollRunDetail>('GET', `/api/payroll/import/${id}`);
  const { run, employees, check } = shown;
  const isVoided = run.status === 'voided';
  const { pay_period_start: start, pay_period_end: end, source_provider: provider } = run;
  // Each item is either a text or something falsy, and filter(Boolean) below drops the falsy ones,
  // so no separator stands beside a gap. A run without a provider is called a paycheck only if it
  // has exactly one employee: with a period and check 1042 the line reads "Paycheck • Period ... •
  // Check 1042".
  const source = [
    isVoided && 'Voided: it counts in no figure',
    provider ? `Imported from ${provider}` : employees.length === 1 && 'Paycheck',
    start && end && `Period ${formatDateDisplay(start)} – ${formatDateDisplay(end)}`,
    check?.checkNumber && `Check ${check.checkNumber}`,
    run.notes,
  ];
  document.getElementById('payrollRunName')!.textContent = `Payroll of ${formatDateDisplay(run.run_date)}`;
  document.getElementById('payrollRunSource')!.textContent = source.filter(Boolean).join(' • ');
  draw(document.getElementById('payrollRunBody')!, bodyTemplate(shown));
  // One footer serves every run that is opened, so both classes are set outright: a button hidden
  // for one run has to come back for the next. A voided run can't be voided again, and a run
  // without a check has nothing to print.
  modal.querySelector('#payrollRunVoid')!.classList.toggle('hidden', isVoided);
  modal.querySelector('#payrollRunPrint')!.classList.toggle('hidden', !check);
}

async function voidRun(): Promise<void> {
  const { run, employees } = shown!;
  // A run of one employee is named by that person in the question; the length test also guarantees
  // that the first element exists.
  const whose = employees.length === 1 ? `the paycheck of ${employees[0]!.employee_name}` : 'this payroll';
  // toBooks is handed the id of the run's ledger entry, since the void concerns that entry as well
  // as the payroll figures. The modal closes only if askAndSend reports that it was done.
  const isDone = await askAndSend({
    title: 'Void payroll',
    message: `Take back ${whose}? Its entry is reversed, and no payroll figure counts it any more.`,
    confirmText: 'Void',
    danger: true,
    method: 'POST',
    path: `/api/payroll/import/${run.id}/void`,
    send: toBooks('void', run.transaction_id),
  });
  if (isDone) await closeModal(modalId);
}

function printAgain(): Promise<void> {
  return saveAndPrintCheck(async () => {
    // The paystub carries the company's name, so the company has to be known before state.company
    // is read.
    await companyIsKnown();
    // Without a check the callback gives back the empty value itself and builds no paystub.
    return shown!.check && withPaystub(shown!.check, state.company!.name);
  });
}

/**
 * The headings must stay in step with the cells of lineTemplate: employee, gross, five roomy
 * columns and net make eight, which is also the colspan of the row shown when there are no
 * employees.
 */
function bodyTemplate({ run, employees }: PayrollRunDetail): Content {
  return html`<dl class="figures">${figure('Gross pay', leadingAmount(run.total_gross_wages))}
      ${figure('Net pay', leadingAmount(run.total_net_pay))}
      ${figure('Employer taxes', leadingAmount(run.total_employer_taxes))}</dl>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Employee</th><th class="amount">Gross</th>${[
        'Federal',
        'State',
        'Soc. Sec.',
        'Medicare',
        'Deductions',
      ].map((title) => html`<th class="amount roomy">${title}</th>`)}<th class="amount">Net</th></tr></thead>
      <tbody>${
        employees.length > 0
          ? employees.map(lineTemplate)
          : html`<tr><td colspan="8" class="text-muted">No per-employee detail stored for this run.</td></tr>`
      }</tbody></table></div>`;
}

function lineTemplate(line: RegisterLine): Content {
  const deducted = [line.health_insurance, line.retirement, line.other_deductions];
  // Three kinds of deduction share one column. They are added in cents to avoid binary fractions:
  // 120.10, 80.20 and 5.00 become 12010 + 8020 + 500 = 20530 cents, which is 205.30. An amount for
  // which toCents gives null adds nothing.
  const deductions = centsToNumber(deducted.reduce((cents, amount) => cents + (toCents(amount) ?? 0), 0));
  return html`<tr><td class="clip" title=${line.employee_name}>${line.employee_name}</td>${amountCell(line.gross_wages)}
    ${amountCell(line.federal_tax, 'roomy')}${amountCell(line.state_tax, 'roomy')}${amountCell(line.social_security, 'roomy')}
    ${amountCell(line.medicare, 'roomy')}${amountCell(deductions, 'roomy')}${amountCell(line.net_pay, 'leads')}</tr>`;
}
