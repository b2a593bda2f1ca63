// An employee as the screens name and describe them, and who hears when a record has changed.
import { addStyles } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Employee, type EmployeeList, type EmployeeName, seesPay } from '../../common/employees.ts';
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
  const cents = toCents(rate);
  return cents === null ? '-' : `${formatMoney(cents)}${type === 'salary' ? '/yr' : '/hr'}`;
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

const listeners = new Set<() => void>();

export function employeesChanged(): void {
  for (const listener of listeners) listener();
}

export function onEmployeesChanged(listener: () => void): void {
  listeners.add(listener);
}
