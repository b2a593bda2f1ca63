// An employee as the screens name and describe them, and who hears when a record has changed.
import { announcement } from '../../../frame/browser/announcement.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import type { Employee, EmployeeList, EmployeeName } from '../../common/employees.ts';
import styles from './employee-record.css' with { type: 'text' };

addStyles(styles);

/** Whole records reach only those who run the payroll. */
export type ListedEmployee = EmployeeName & Partial<Employee>;

export const employmentTypeNames: Record<string, string> = {
  'full-time': 'Full-Time',
  'part-time': 'Part-Time',
  contractor: 'Contractor',
};

export const payTypeNames: Record<string, string> = { hourly: 'Hourly', salary: 'Salary' };

export function formatEmploymentType(type: string | null | undefined): string {
  return type ? (employmentTypeNames[type] ?? type) : '-';
}

/** '$52,000.00/yr' */
export function payText({ pay_rate: rate, pay_type: type }: Partial<Employee>): string {
  return rate ? `${payRateText(rate)}${type === 'salary' ? '/yr' : '/hr'}` : '-';
}

/** '$17.355': a wage is never shown rounded. */
export function payRateText(rate: string): string {
  const [, cents, further] = /^(\d+(?:\.\d\d?)?)(\d*)$/.exec(rate)!;
  return formatMoney(toCents(cents)!) + further;
}

/** Unlike other amounts, a wage may have parts of a cent. */
export function payRateField(id: string, isRequired = false) {
  return html`<label class="field"><span>Pay rate, for an hour or a year</span>
    <input class="form-input amount figure-field price-field" id=${id} inputmode="decimal" autocomplete="off"
      ?required=${isRequired}></label>`;
}

/** Whether the user sees what people earn in the open company. */
export function runsPayroll(): boolean {
  return seesPay(state.role ?? '');
}

/** Leaves of a view what everybody may see. Whatever else it has carries the class 'of-pay'. */
export function hidePay(view: Element): void {
  view.classList.toggle('without-pay', !runsPayroll());
}

/** What the list of the staff shows, and so what the switcher beside a record offers. */
export const shownStaff = { withInactive: false };

export async function requestStaff(withInactive = shownStaff.withInactive): Promise<readonly ListedEmployee[]> {
  const path = `/api/employees${withInactive ? '?includeInactive=true' : ''}`;
  return (await request<EmployeeList>('GET', path)).employees;
}

export const [employeesChanged, onEmployeesChanged] = announcement();
