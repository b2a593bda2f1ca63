// From what each employee gets to one journal entry. The lines are sums over all employees, so that an import of thousands
// stays readable; nobody's pay may be out of balance behind them.

import { formatMoney } from '../../../frame/common/money.ts';
import type { PayLineKind } from '../../common/paychecks.ts';
import { type PayableAccount, type PayColumn, type PayKey, payLines } from './pay-lines.ts';

export interface PayAmount {
  key: PayKey;
  cents: number;
  /** Other than the usual word for it, such as that of a deduction which the user has named. */
  label?: string;
  /** Where it is posted to instead of the standard account. */
  accountId?: number | null;
}

export interface EmployeePay {
  /** Null where the name is nobody's on file. */
  employeeId: number | null;
  employeeName: string;
  amounts: readonly PayAmount[];
  /** As the source says. It has to be what the amounts leave. */
  netCents: number;
}

/** Which account a part goes to, as long as nobody has looked for it. */
export type PartAccount = number | PayableAccount | 'wages' | 'taxes' | 'paid';

export interface EntryPart {
  account: PartAccount;
  /** Debits are above 0. */
  cents: number;
  memo: string;
}

export type PayFiguresInCents = Record<PayColumn, number>;

export function sumFigures(amounts: readonly PayAmount[]): PayFiguresInCents {
  const figures: PayFiguresInCents = {
    gross_wages: 0,
    federal_tax: 0,
    state_tax: 0,
    social_security: 0,
    medicare: 0,
    health_insurance: 0,
    retirement: 0,
    other_deductions: 0,
    employer_taxes: 0,
  };
  for (const { key, cents } of amounts) figures[payLines[key].column] += cents;
  return figures;
}

export interface RunTotals {
  gross: number;
  employeeTaxes: number;
  deductions: number;
  net: number;
  employerTaxes: number;
}

/** In cents. */
export function totalsOf(employees: readonly EmployeePay[]): RunTotals {
  const figures = sumFigures(employees.flatMap(({ amounts }) => amounts));
  return {
    gross: figures.gross_wages,
    employeeTaxes: figures.federal_tax + figures.state_tax + figures.social_security + figures.medicare,
    deductions: figures.health_insurance + figures.retirement + figures.other_deductions,
    net: employees.reduce((sum, { netCents }) => sum + netCents, 0),
    employerTaxes: figures.employer_taxes,
  };
}

/** What the amounts leave to be paid out. */
export function netOf(amounts: readonly PayAmount[]): number {
  const signs: Record<PayLineKind, number> = { earning: 1, withholding: -1, employer: 0 };
  return amounts.reduce((net, { key, cents }) => net + signs[payLines[key].kind] * cents, 0);
}

/** The sentence on an employee whose pay doesn't add up, or null. */
export function describeImbalance({ employeeName, amounts, netCents }: EmployeePay): string | null {
  const left = netOf(amounts);
  if (left === netCents) return null;
  const gross = sumFigures(amounts).gross_wages;
  return `${employeeName}: gross pay of ${formatMoney(gross)} less ${formatMoney(gross - left)} leaves ${formatMoney(left)}, but net pay is ${formatMoney(netCents)}`;
}

/** Where the amount is posted to: an account, or the company's usual one for it. */
export function accountOf({ key, accountId }: PayAmount): PartAccount {
  return accountId ?? payLines[key].payable ?? 'wages';
}

/** The lines of the entry in their order: wages, the employer's taxes, whom they are owed to, and what is paid out. */
export function entryParts(employees: readonly EmployeePay[]): EntryPart[] {
  const parts = new Map<string, EntryPart & { key: PayKey }>();
  for (const amount of employees.flatMap(({ amounts }) => amounts)) {
    const { kind, label } = payLines[amount.key];
    const [account, memo] = [accountOf(amount), amount.label ?? label];
    const place = `${amount.key} ${account} ${memo}`;
    const part = parts.get(place) ?? { account, memo, key: amount.key, cents: 0 };
    part.cents += kind === 'earning' ? amount.cents : -amount.cents;
    parts.set(place, part);
  }
  const inOrder = Object.keys(payLines).flatMap((key) => [...parts.values()].filter((part) => part.key === key));
  const ofKind = (wanted: PayLineKind) => inOrder.filter(({ key }) => payLines[key].kind === wanted);
  const employerCents = ofKind('employer').reduce((sum, { cents }) => sum - cents, 0);
  const netCents = employees.reduce((sum, employee) => sum + employee.netCents, 0);
  const all: EntryPart[] = [
    ...ofKind('earning'),
    { account: 'taxes', cents: employerCents, memo: 'Employer payroll taxes' },
    ...ofKind('withholding'),
    ...ofKind('employer'),
    { account: 'paid', cents: -netCents, memo: 'Net pay' },
  ];
  return all.filter(({ cents }) => cents !== 0).map(({ account, cents, memo }) => ({ account, cents, memo }));
}
