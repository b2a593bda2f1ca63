// An employee as the screens name and describe them, and who hears when a record has changed.
import { state } from '../../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Employee, type EmployeeName, seesPay } from '../../common/employees.ts';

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

const listeners = new Set<() => void>();

export function employeesChanged(): void {
  for (const listener of listeners) listener();
}

export function onEmployeesChanged(listener: () => void): void {
  listeners.add(listener);
}
