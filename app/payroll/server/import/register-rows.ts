// Finds the table of employees in a payroll register. Company and dates stand above its headings, sums between and below.
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  type ColumnMapping,
  PAYROLL_FIELDS,
  type ParsedRegister,
  type PayrollFieldKey,
  type PayrollRow,
  rowNumberKey,
} from '../../common/payroll-import.ts';
import { hasAmountShape } from './register-amounts.ts';

/** These columns speak of a tax too, but hold what it is worked out from, or the sum of the year. */
const beside =
  /\b(ytd|year[- ]to[- ]date|hours|taxable|subject|exempt\w*)\b|\b(medicare|security|ss|fica|federal|fed|state) (gross|wages|earnings)\b/;

/** A letterhead stands above the headings of some exports, but not a whole page. */
const mostRowsAbove = 40;
const previewedRows = 10;

export function readRegister(rows: readonly (readonly string[])[]): Omit<ParsedRegister, 'success' | 'fileName'> {
  const top = findHeadings(rows);
  const headers = nameColumns(rows[top] ?? [], rows.slice(top + 1));
  const below = rows.slice(top + 1).flatMap((cells, index) => {
    if (cells.every((cell) => cell === '')) return [];
    const row: PayrollRow = { [rowNumberKey]: String(top + index + 2) };
    for (const [column, header] of headers.entries()) if (header) row[header] = cells[column] ?? '';
    return [row];
  });
  const named = headers.filter((header) => header !== '');
  const autoMapping = detectColumns(named, below);
  const allRows = below.filter((row) => !isSum(row, autoMapping));
  if (named.length < 2 || allRows.length === 0)
    throw badRequest('No employees were found in this file. It needs a row of headings and a row for each employee.');
  return {
    headers: named,
    rowCount: allRows.length,
    previewRows: allRows.slice(0, previewedRows),
    allRows,
    autoMapping,
  };
}

/** The name that a row gives, from one column or two. */
export function nameOf(row: PayrollRow, mapping: ColumnMapping): string {
  const [first, last] = [mapping.employee_name, mapping.last_name].map((header) => (header && row[header]) || '');
  return `${first} ${last}`.trim().replace(/\s+/g, ' ');
}

/** Whether a row adds up others, by what it says in place of a name. */
export function isSum(row: PayrollRow, mapping: ColumnMapping): boolean {
  const name = nameOf(row, mapping);
  return name ? speaksOfTotal(name) : hasTotalCell(row);
}

export function hasTotalCell(row: PayrollRow): boolean {
  return Object.values(row).some(speaksOfTotal);
}

function speaksOfTotal(text: string): boolean {
  return (
    /^((sub|grand|company|report|department|payroll|employee|overall|all)[\s-]*)?totals?\b/i.test(text) ||
    /\b(sub)?totals?:?$/i.test(text) ||
    /^(sum:?|\d+ (employees?|people|workers?))$/i.test(text)
  );
}

/** The first row that names employees and their gross pay, else the fullest one. */
function findHeadings(rows: readonly (readonly string[])[]): number {
  const candidates = rows.slice(0, mostRowsAbove);
  const known = candidates.findIndex((cells) => {
    const fields = matchHeadings(cells.filter((cell) => cell !== ''));
    return fields.gross_wages && (fields.employee_name || fields.last_name || fields.net_pay);
  });
  if (known >= 0) return known;
  const sizes = candidates.map((cells) => cells.filter((cell) => cell !== '' && !hasAmountShape(cell)).length);
  return Math.max(0, sizes.indexOf(Math.max(...sizes)));
}

/** Each column gets a name of its own; one that is empty all the way down gets none. */
function nameColumns(headings: readonly string[], below: readonly (readonly string[])[]): string[] {
  const width = below.reduce((most, cells) => Math.max(most, cells.length), headings.length);
  const taken = new Set<string>([rowNumberKey]);
  return Array.from({ length: width }, (_, column) => {
    const isEmpty = !headings[column] && below.every((cells) => !cells[column]);
    if (isEmpty) return '';
    const heading = headings[column]?.replace(/\s+/g, ' ') || `Column ${column + 1}`;
    let name = heading;
    for (let copy = 2; taken.has(name); copy++) name = `${heading} (${copy})`;
    taken.add(name);
    return name;
  });
}

const employersOwn = /\b(employer|company|er)\b/;
const onlyEmployers = /\b(futa|fui|suta)\b|\b(federal|state) unemployment\b/;
const taxes = /tax|fica|social security|\bss\b|oasdi|medicare|unemploy|\b(futa|fui|suta|sui|cpp|ei)\b/;
const notTheirs = /\b(employee|ee|id|no|number|rate)\b|[#%]/;

/** One of the taxes that the employer pays on top, and not their total. */
function isEmployerTax(header: string): boolean {
  const text = header.toLowerCase();
  const isTotal = PAYROLL_FIELDS.some(({ key, headings }) => key === 'employer_taxes' && headings.test(text.trim()));
  if (isTotal || beside.test(text) || notTheirs.test(text)) return false;
  return onlyEmployers.test(text) || (employersOwn.test(text) && taxes.test(text));
}

/** The columns that hold what the employer pays: many registers list these taxes one by one, without a total. */
export function employerTaxColumns(rows: readonly PayrollRow[], mapping: ColumnMapping): string[] {
  const { employer_taxes: chosen, ...others } = mapping;
  if (!chosen) return [];
  if (!isEmployerTax(chosen)) return [chosen];
  const taken = new Set(Object.values(others));
  const headers = Object.keys(rows[0] ?? {}).filter((header) => isEmployerTax(header) && !taken.has(header));
  return headers.filter((header) => header === chosen || holdsAmounts(rows, header));
}

/** A column serves a field only when its cells can: "State" may hold taxes or addresses. */
function detectColumns(headers: readonly string[], rows: readonly PayrollRow[]): ColumnMapping {
  const amounts = new Set(headers.filter((header) => holdsAmounts(rows, header)));
  const mapping = matchHeadings(headers, (key, header) => amounts.has(header) === !/_name$/.test(key));
  const employerTax = headers.find((header) => amounts.has(header) && isEmployerTax(header));
  const allTaxes = headers.find((header) => amounts.has(header) && holdsAllTaxes(header));
  const hasTaxes = taxFields.some((key) => mapping[key]);
  return {
    ...(employerTax && { employer_taxes: employerTax }),
    ...(allTaxes && !hasTaxes && { federal_tax: allTaxes }),
    ...mapping,
  };
}

const taxFields = ['federal_tax', 'state_tax', 'social_security', 'medicare'] as const;

/** Some registers have one sum of what is withheld for all offices: it is owed to them, unlike other deductions. */
export function holdsAllTaxes(header: string): boolean {
  return /^(total )?(employee tax(es)?( withheld)?|tax(es)? withheld|withholdings?)$/i.test(header.trim());
}

function holdsAmounts(rows: readonly PayrollRow[], header: string): boolean {
  const cells = rows.map((row) => row[header] ?? '').filter((cell) => cell !== '' && cell !== header);
  return cells.length > 0 && cells.every(hasAmountShape);
}

function matchHeadings(
  headers: readonly string[],
  suits: (key: PayrollFieldKey, header: string) => boolean = () => true,
): ColumnMapping {
  const mapping: ColumnMapping = {};
  const free = new Set(headers.filter((header) => !beside.test(header.toLowerCase())));
  for (const { key, headings } of PAYROLL_FIELDS) {
    const found = [...free].find((header) => headings.test(header.toLowerCase().trim()) && suits(key, header));
    if (!found) continue;
    mapping[key] = found;
    free.delete(found);
  }
  return mapping;
}
