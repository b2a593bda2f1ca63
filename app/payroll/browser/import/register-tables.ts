// The tables of a payroll import: what the file holds, and what it comes to.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { EmployeeSummary, PayrollRow, RegisterPreview } from '../../common/payroll-import.ts';
import { describeSameRun } from '../save-payroll.ts';

/**
 * Goes by the headers and not by the keys of a row, so the cells stay under their headings. A
 * value that a row lacks becomes an empty cell.
 */
export function registerRowsTemplate(headers: readonly string[], rows: readonly PayrollRow[]): Content {
  return html`<table class="table"><thead><tr>${headers.map((header) => html`<th>${header}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${headers.map((header) => html`<td>${row[header] ?? ''}</td>`)}</tr>`)}</tbody></table>`;
}

/**
 * The rest, said, holds the problems, the notes and the run that looks the same. They stand above
 * the entry, with the problems first, since those are what keeps the post button disabled.
 */
export function reviewTemplate({ summary, journalEntries, employeeSummaries, ...said }: RegisterPreview): Content {
  const { employeeCount, totalGrossWages, totalEmployeeTaxes, totalBenefitDeductions, totalNetPay } = summary;
  // Adds up two totals of the summary; the other figures are shown as they came.
  const withheld = sumOf([totalEmployeeTaxes, totalBenefitDeductions]);
  return html`<dl class="figures">${figure('Employees', String(employeeCount))}
      ${figure('Gross Wages', leadingAmount(totalGrossWages))}${figure('Taxes + Deductions', leadingAmount(withheld))}
      ${figure('Net Pay', leadingAmount(totalNetPay))}</dl>
    ${said.problems.map((problem) => html`<p class="message message-error" role="alert">${problem}</p>`)}
    ${said.sameRun ? html`<p class="message message-warning">${describeSameRun(said.sameRun)}</p>` : ''}
    ${said.notes.map((note) => html`<p class="message message-warning">${note}</p>`)}
    ${balanceTemplate(summary)}
    <h3>Journal entry</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Account</th><th class="roomy">Description</th><th class="col-amount amount">Debit</th>
        <th class="col-amount amount">Credit</th></tr></thead>
      <tbody>${journalEntries.map(
        ({ account, debit, credit, description }) => html`<tr><td class="clip">${account}</td>
          <td class="clip roomy">${description}</td>${sideCell(debit)}${sideCell(credit)}</tr>`,
      )}</tbody>
      <tfoot><tr><td>Totals</td><td class="roomy"></td><td class="amount">${money(summary.totalDebits)}</td>
        <td class="amount">${money(summary.totalCredits)}</td></tr></tfoot></table></div>
    <h3>Employees</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Name</th><th class="col-amount amount">Gross</th><th class="col-amount amount roomy">Taxes</th>
        <th class="col-amount amount roomy">Deductions</th><th class="col-amount amount">Net</th></tr></thead>
      <tbody>${employeeSummaries.map(employeeTemplate)}</tbody></table></div>`;
}

/**
 * Goes by the summary's own isBalanced, the same flag that enables the post button, and doesn't
 * compare the two totals itself. That way the text and the button can't disagree.
 */
function balanceTemplate({ isBalanced, totalDebits, totalCredits }: RegisterPreview['summary']): Content {
  const [debits, credits] = [money(totalDebits), money(totalCredits)];
  return isBalanced
    ? html`<p class="text-success">✓ Journal entry is balanced — Debits (${debits}) = Credits (${credits})</p>`
    : html`<p class="text-danger">✗ Journal entry is NOT balanced — Debits (${debits}) ≠ Credits (${credits}). Please check
        your column mapping.</p>`;
}

/**
 * Folds seven amounts into two columns. Taxes of 100, 40, 62 and 14.50 are shown as 216.50, and
 * health insurance of 50 with retirement of 30 as 80. The net pay is taken as given and not worked
 * out from the others.
 */
function employeeTemplate(employee: EmployeeSummary): Content {
  const { name, grossWages, federalTax, stateTax, socialSecurity, medicare, netPay } = employee;
  const { healthInsurance, retirement, otherDeductions } = employee;
  return html`<tr><td class="clip">${name}</td>${amountCell(grossWages)}
    ${amountCell(sumOf([federalTax, stateTax, socialSecurity, medicare]), 'roomy')}
    ${amountCell(sumOf([healthInsurance, retirement, otherDeductions]), 'roomy')}${amountCell(netPay, 'leads')}</tr>`;
}

/** Only one side of a line has an amount. */
function sideCell(amount: number): Content {
  // A side without an amount still gets its cell, or the credit would move under the heading of
  // the debit.
  return amount > 0 ? amountCell(amount) : html`<td></td>`;
}

function sumOf(amounts: readonly number[]): number {
  // Adds whole cents, as decimal fractions don't add up exactly: 0.1 + 0.2 is 0.30000000000000004,
  // but 10 + 20 cents is 30, which gives 0.3. An amount that toCents has no value for counts as 0,
  // and so does an empty list.
  return centsToNumber(amounts.reduce((cents, amount) => cents + (toCents(amount) ?? 0), 0));
}

/**
 * For amounts inside a sentence or the row of totals, where amountCell with its own table cell
 * doesn't fit.
 */
function money(amount: number): string {
  return formatMoney(toCents(amount) ?? 0);
}
