// What each employee gets by the rows of a register and the mapping of its columns. Nothing is left out in silence: a row
// that can't be read, or that is nobody's, is refused with its number.
import { formatMoney } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  type ColumnMapping,
  type PayrollFieldKey,
  type PayrollRow,
  rowNumberKey,
} from '../../common/payroll-import.ts';
import type { PayKey } from '../runs/pay-lines.ts';
import { type EmployeePay, netOf, type PayAmount } from '../runs/run-entry.ts';
import { amountReader } from './register-amounts.ts';
import { employerTaxColumns, hasTotalCell, holdsAllTaxes, isSum, nameOf } from './register-rows.ts';

type AmountField = Exclude<PayrollFieldKey, 'employee_name' | 'last_name'>;

/** Which amount of a pay a column holds. Net pay is what they leave. */
export const amountKeys = {
  gross_wages: 'gross',
  federal_tax: 'federal',
  state_tax: 'state',
  social_security: 'social_security',
  medicare: 'medicare',
  health_insurance: 'health_insurance',
  retirement: 'retirement',
  other_deductions: 'other',
  employer_taxes: 'employer_taxes',
} as const satisfies Record<Exclude<AmountField, 'net_pay'>, PayKey>;

const amountFields = [...Object.keys(amountKeys), 'net_pay'] as AmountField[];

export interface RegisterPay {
  employees: EmployeePay[];
  notes: string[];
}

type Sums = Record<AmountField, number>;

export function readPay(rows: readonly PayrollRow[], mapping: ColumnMapping): RegisterPay {
  const { people, takenForSums } = addUpPeople(rows, mapping);
  turnSigns(people);
  const hasRest = !mapping.other_deductions && Boolean(mapping.net_pay);
  let restCents = 0;
  const employees = [...people.values()]
    .filter(({ sums }) => amountFields.some((field) => sums[field] !== 0))
    .map(({ name, sums }) => {
      const amounts = Object.entries(amountKeys)
        .map(([field, key]): PayAmount => ({ key, cents: sums[field as AmountField] }))
        .filter(({ cents }) => cents !== 0);
      const missing = hasRest ? netOf(amounts) - sums.net_pay : 0;
      // Whoever gets more than is left has a column mapped wrongly, and is named.
      const rest = sums.gross_wages < 0 ? Math.min(missing, 0) : Math.max(missing, 0);
      if (rest !== 0) amounts.push({ key: 'other', cents: rest });
      restCents += rest;
      return {
        employeeId: null,
        employeeName: name,
        amounts,
        netCents: mapping.net_pay ? sums.net_pay : netOf(amounts),
      };
    });
  const notes = describeGaps(mapping, restCents, takenForSums);
  const employerTaxes = employerTaxColumns(rows, mapping);
  if (employerTaxes.length > 1) notes.push(`Employer taxes are the sum of ${employerTaxes.join(', ')}.`);
  if (employees.some(({ amounts, netCents }) => netCents > netOf(amounts))) notes.push(reimbursementAdvice);
  return { employees, notes };
}

const reimbursementAdvice =
  'Somebody gets more than their wages leave. If expenses were paid back with them, choose "-- Skip --" for the net pay, and enter that money as an expense.';

function describeGaps(mapping: ColumnMapping, restCents: number, sums: readonly string[]): string[] {
  const notes: string[] = [];
  if (restCents !== 0)
    notes.push(
      `Other deductions have no column. They are what is missing between gross and net pay: ${formatMoney(restCents)}.`,
    );
  if (holdsAllTaxes(mapping.federal_tax ?? ''))
    notes.push(
      'The taxes of employees have one column, so the state’s part is booked as owed to the federal office, too.',
    );
  if (!mapping.employer_taxes)
    notes.push('Employer taxes have no column, so the books will miss that part of what the staff costs.');
  if (sums.length > 0) notes.push(`Taken for sums, and so for nobody’s pay: ${sums.join(', ')}.`);
  return notes;
}

interface Person {
  name: string;
  sums: Sums;
}

/** Several rows of one employee are one pay. */
function addUpPeople(
  rows: readonly PayrollRow[],
  mapping: ColumnMapping,
): { people: Map<string, Person>; takenForSums: string[] } {
  const columns = amountFields.flatMap((field) => {
    const headers = field === 'employer_taxes' ? employerTaxColumns(rows, mapping) : [mapping[field]];
    return headers.flatMap((header) => (header ? [{ field, header }] : []));
  });
  const cellsOf = (row: PayrollRow) => columns.map(({ header }) => row[header]?.trim() ?? '');
  const read = amountReader(rows.flatMap(cellsOf));
  const people = new Map<string, Person>();
  const everybody = noSums();
  const lastPay = rows.findLast((row) => /\d/.test(row[mapping.gross_wages ?? ''] ?? ''));
  const sums = new GrossSums();
  const takenForSums: string[] = [];
  for (const row of rows) {
    const cells = cellsOf(row);
    // Lines of text between the employees, and headings that are repeated on each page.
    const isText =
      !cells.some((cell) => /\d/.test(cell)) || columns.every(({ header }, index) => cells[index] === header);
    if (isText || isSum(row, mapping)) continue;
    const name = nameOf(row, mapping);
    const amounts = noSums();
    for (const [index, { field, header }] of columns.entries()) {
      const cents = read(cells[index]!);
      if (cents === null) throw badRequest(`${placeOf(row, name)}: "${cells[index]}" in "${header}" is not an amount`);
      amounts[field] += cents;
    }
    const gross = amounts.gross_wages;
    if (!name) {
      if (amountFields.every((field) => amounts[field] === 0)) continue;
      if (!sums.isSum(gross))
        throw badRequest(
          `${placeOf(row, name)} has amounts but no employee. Add the name, or delete the row if it is a sum.`,
        );
      takenForSums.push(placeOf(row, name));
      continue;
    }
    const key = name.toLowerCase();
    // Some registers end with a sum that is called like the company. In a smaller one it might be somebody's pay.
    const isOfEverybody =
      row === lastPay && people.size > 2 && amountFields.every((field) => amounts[field] === everybody[field]);
    if (isOfEverybody || (hasTotalCell(row) && sums.isSum(gross))) {
      takenForSums.push(placeOf(row, name));
      continue;
    }
    const person = people.get(key) ?? { name, sums: noSums() };
    for (const field of amountFields) {
      person.sums[field] += amounts[field];
      everybody[field] += amounts[field];
    }
    people.set(key, person);
    sums.add(key, gross);
  }
  return { people, takenForSums };
}

function noSums(): Sums {
  return Object.fromEntries(amountFields.map((field) => [field, 0])) as Sums;
}

function placeOf(row: PayrollRow, name: string): string {
  const number = row[rowNumberKey];
  return [number ? `Row ${number}` : 'A row', name && `(${name})`].filter(Boolean).join(' ');
}

/** Tells a sum without a word of its own from a pay without a name: it is what the rows above come to. */
class GrossSums {
  private all = 0;
  private sinceSum = 0;
  private ofPerson = 0;
  private person = '';

  add(person: string, cents: number): void {
    this.all += cents;
    this.sinceSum += cents;
    this.ofPerson = (person === this.person ? this.ofPerson : 0) + cents;
    this.person = person;
  }

  isSum(cents: number): boolean {
    if (cents === 0) return false;
    const isOfGroup = cents === this.sinceSum;
    if (isOfGroup) this.sinceSum = 0;
    return isOfGroup || cents === this.all || cents === this.ofPerson;
  }
}

/**
 * Some registers write what is withheld as amounts below 0. That shows against the gross pay of most people: one of them may get
 * a tax back, and in a payroll that takes another one back all amounts are below 0.
 */
function turnSigns(people: ReadonlyMap<string, Person>): void {
  for (const field of amountFields) {
    if (field === 'gross_wages' || field === 'net_pay') continue;
    const opposed = [...people.values()].reduce(
      (count, { sums }) => count - Math.sign(sums[field]) * Math.sign(sums.gross_wages),
      0,
    );
    if (opposed > 0) for (const { sums } of people.values()) sums[field] = -sums[field];
  }
}
