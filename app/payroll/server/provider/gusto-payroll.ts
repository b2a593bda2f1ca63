// A payroll run as Gusto answers it, read into what each employee gets.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { PayKey } from '../runs/pay-lines.ts';
import { type EmployeePay, netOf, type PayAmount } from '../runs/run-entry.ts';
import { providerFailure } from './payroll-provider.ts';

/**
 * The dates may be null where the run gives none that can be read. The external id stays beside
 * the pay so that the importer can look up its own employee by it.
 */
export interface ProviderRun {
  paymentDate: string | null;
  periodStart: string | null;
  periodEnd: string | null;
  employees: (EmployeePay & { externalId: string })[];
}

/** By the provider's ids: the names of people whom it pays. */
export type NamesById = ReadonlyMap<string, string>;

export function readProviderRun(run: Record<string, unknown>, names: NamesById): ProviderRun {
  const period = fieldsOf(run.pay_period);
  // Excluded people go before the count, so a run in which everybody is excluded is refused just
  // like an empty one.
  const compensations = listOf(run.employee_compensations).filter((each) => each.excluded !== true);
  if (compensations.length === 0) throw providerFailure('This payroll run has no employees');
  return {
    paymentDate: readDate(run.check_date),
    periodStart: readDate(period.start_date),
    periodEnd: readDate(period.end_date),
    employees: compensations.map((each) => readEmployee(each, names)),
  };
}

/** The ids under which the run names its employees. */
export function externalIdOf(compensation: Record<string, unknown>): string {
  // The uuid wins over the older style of id, and with neither the result is an empty text. The
  // importer looks people up through this same function, so both sides agree on the key.
  return String(compensation.employee_uuid ?? compensation.employee_id ?? '');
}

function readEmployee(compensation: Record<string, unknown>, names: NamesById): ProviderRun['employees'][number] {
  const externalId = externalIdOf(compensation);
  const employeeName =
    names.get(externalId) ??
    (readText(`${compensation.first_name ?? ''} ${compensation.last_name ?? ''}`) || `Employee ${externalId}`);
  // A missing amount counts as zero, but one that is there and can't be read stops the whole run,
  // with the employee's name in the message.
  const centsOf = (value: unknown, what: string): number => {
    const cents = toCents((value ?? 0) as string | number);
    if (cents === null) throw providerFailure(`${employeeName}: ${what} cannot be read`);
    return cents;
  };
  const amounts: PayAmount[] = [{ key: 'gross', cents: centsOf(compensation.gross_pay, 'gross pay') }];
  for (const tax of listOf(compensation.taxes))
    amounts.push({ key: taxKey(String(tax.name), tax.employer === true), cents: centsOf(tax.amount, 'a tax') });
  for (const benefit of listOf(compensation.benefits))
    amounts.push({ key: benefitKey(String(benefit.name)), cents: centsOf(benefit.employee_deduction, 'a benefit') });
  const netCents = centsOf(compensation.net_pay, 'net pay');
  // Garnishments and the like come under many names. They are what else is missing.
  const rest = netOf(amounts) - netCents;
  // With gross 100000, taxes of 20000 and benefits of 5000, the computed net is 75000. If the
  // provider paid 70000, the missing 5000 becomes a deduction here. A negative rest adds nothing.
  if (rest > 0) amounts.push({ key: 'other', cents: rest });
  return { externalId, employeeId: null, employeeName, amounts: amounts.filter(({ cents }) => cents !== 0), netCents };
}

function taxKey(name: string, isEmployers: boolean): PayKey {
  // Checked ahead of the other employer taxes, since its name may also say federal: "Federal
  // Unemployment" and "FUTA" give federal_unemployment, "SUTA" gives state_unemployment.
  const isUnemployment = /unemployment|futa|suta/i.test(name);
  if (isEmployers) {
    if (isUnemployment) return /federal|futa/i.test(name) ? 'federal_unemployment' : 'state_unemployment';
    if (/social security/i.test(name)) return 'social_security_company';
    return /medicare/i.test(name) ? 'medicare_company' : 'employer_taxes';
  }
  if (/social security/i.test(name)) return 'social_security';
  if (/medicare/i.test(name)) return 'medicare';
  // The fallback for employees is state, so a local tax lands there too.
  return /federal/i.test(name) ? 'federal' : 'state';
}

function benefitKey(name: string): PayKey {
  // The word boundaries keep "ira" from matching inside a longer word such as "Miracle".
  if (/401|403|retire|pension|\bira\b/i.test(name)) return 'retirement';
  return /health|medical|dental|vision/i.test(name) ? 'health_insurance' : 'other';
}

export function listOf(value: unknown): Record<string, unknown>[] {
  // Anything but an array reads as an empty list, so absent taxes or benefits add no amounts.
  return Array.isArray(value) ? value.map(fieldsOf) : [];
}
