// The register of an outside provider on its way into the books. Reading and preview store nothing; what is confirmed is
// added up anew from the employees, since it has been on somebody's page meanwhile.
import { join } from 'node:path';
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, formatMoney } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { UploadedFile } from '../../../frame/server/uploads.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import {
  type ColumnMapping,
  type ConfirmedImport,
  type EmployeeSummary,
  PAYROLL_FIELDS,
  type ParsedRegister,
  type PayrollRow,
  type PreviewLine,
  type RegisterPreview,
} from '../../common/payroll-import.ts';
import { PAYROLL_PROVIDERS } from '../../common/payroll-providers.ts';
import { nameAccounts } from '../runs/pay-accounts.ts';
import type { PayKey } from '../runs/pay-lines.ts';
import { postPayrollRun } from '../runs/payroll-run.ts';
import { describeImbalance, type EmployeePay, entryParts, type PayAmount, totalsOf } from '../runs/run-entry.ts';
import { findSameRun, refuseSameRun } from '../runs/same-run.ts';
import { linkEmployees } from './employee-links.ts';
import type { readRegisterFile } from './register-file-worker.ts';
import { readPay } from './register-pay.ts';

/**
 * The worker is named by path and its function by a string, so renaming either needs a change
 * here. Its import above is for the type alone and does not load it.
 */
const worker = join(import.meta.dirname, 'register-file-worker.ts');
const limits = { timeoutMs: 60_000, tooMuch: 'This file is too large. Export one payroll at a time.' };

/**
 * Hands all rows to the page, which sends them back for the preview along with the mapping.
 */
export async function parseRegister(file: UploadedFile | undefined): Promise<ParsedRegister> {
  if (!file) throw badRequest('No file uploaded');
  const register = await runInWorker<typeof readRegisterFile>(worker, 'readRegisterFile', file.path, limits);
  return { success: true, fileName: file.filename, ...register };
}

/**
 * Works out what confirming would post, without posting it. Input that cannot be read is refused,
 * while pay that does not add up comes back under problems, so that the page can show it beside
 * the figures.
 */
export async function previewRegister(companyId: number, body: unknown): Promise<RegisterPreview> {
  const fields = fieldsOf(body);
  const mapping = readMapping(fields.columnMapping);
  if (!mapping.gross_wages) throw badRequest('Gross Wages column is required');
  // Either name column will do, since nameOf joins whichever of the two is there.
  if (!mapping.employee_name && !mapping.last_name) throw badRequest('Employee name column is required');
  const { employees, notes } = readPay(readRows(fields.rows), mapping);
  // People whose amounts are all 0 are dropped by readPay, so rows alone do not guarantee an
  // employee.
  if (employees.length === 0) throw badRequest('No employees with pay were found in these rows');
  const paymentDate = readPaymentDate(fields.paymentDate);
  if (paymentDate === null) notes.push('There is no payment date, so these wages will count today.');
  const [names, sameRun] = await Promise.all([
    nameAccounts(database, companyId),
    findSameRun(database, companyId, employees, paymentDate),
  ]);
  // A part has one signed amount: above 0 is a debit, below 0 a credit. So 210000 cents become a
  // debit of 2100 and a credit of 0, and -153900 a debit of 0 and a credit of 1539.
  const journalEntries = entryParts(employees).map(({ account, cents, memo }): PreviewLine => {
    const [debit, credit] = [Math.max(cents, 0), Math.max(-cents, 0)].map(centsToNumber) as [number, number];
    return { account: names(account), debit, credit, description: memo };
  });
  // Gives one sentence for each employee whose net pay differs from what the amounts leave. The
  // run is balanced only if there is none.
  const problems = employees.map(describeImbalance).filter((sentence) => sentence !== null);
  return {
    success: true,
    summary: { ...summarize(employees), isBalanced: problems.length === 0 },
    journalEntries,
    employeeSummaries: employees.map(summaryOf),
    problems,
    notes,
    sameRun,
  };
}

/** Posts the run once, however often it is sent. */
export function confirmRegister(author: Author, body: unknown): Promise<ConfirmedImport> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const summaries = Array.isArray(fields.employeeSummaries) ? fields.employeeSummaries : [];
  // Names and amounts are checked before postOnce is called. The summary that the page sends along
  // is not read, so its totals can't reach the books.
  const read = summaries.map(readSummary);
  const paymentDate = readPaymentDate(fields.paymentDate);
  const provider = readText(fields.sourceProvider);
  // The whole body goes along, as it carries the request key. Everything inside uses the client
  // that is handed over, not the shared database.
  return postOnce(companyId, body, async (client) => {
    // The summaries carry no ids, so people are matched to employee records first; both the check
    // for a same run and the posting work on the result.
    const employees = await linkEmployees(client, companyId, read);
    // Has to come before the posting, or the new run would already be there to be found. Only a
    // real true lets a second one pass, not the text "true" or a 1.
    await refuseSameRun(client, companyId, employees, paymentDate, fields.allow_same_run === true);
    const { id, transactionId, reopenedYears } = await postPayrollRun(client, author, {
      employees,
      paymentDate,
      source: {
        source_provider: provider,
        source_file_name: readText(fields.sourceFileName),
        notes: readText(fields.notes),
        template_id: await findTemplate(client, companyId, fields.templateId),
        pay_period_start: readDate(fields.payPeriodStart),
        pay_period_end: readDate(fields.payPeriodEnd),
      },
      entry: { transaction_type: 'Payroll', description: describeRun(provider, fields) },
    });
    const people = countOf(employees.length, 'employee');
    const gross = formatMoney(totalsOf(employees).gross);
    const message = `Payroll posted for ${people}, ${gross} gross`;
    return { success: true, message, id, transaction_id: transactionId, reopenedYears };
  });
}

/**
 * Parts that are missing fall away: a provider that is unknown or has no url is not named, and a
 * period needs both of its days. With neither, the text is just "Payroll".
 */
function describeRun(provider: string | null, { payPeriodStart, payPeriodEnd }: Record<string, unknown>): string {
  const name = PAYROLL_PROVIDERS.find(({ id, url }) => url && id === provider)?.name;
  const [start, end] = [readDate(payPeriodStart), readDate(payPeriodEnd)];
  return ['Payroll', name && `by ${name}`, start && end && `for ${start} to ${end}`].filter(Boolean).join(' ');
}

/**
 * Keeps only the keys of known fields. An empty heading means that the field is skipped, and it is
 * dropped, so later code need only ask whether a key is there.
 */
function readMapping(given: unknown): ColumnMapping {
  const fields = fieldsOf(given);
  const named = PAYROLL_FIELDS.map(({ key }) => [key, fields[key]]).filter(([, header]) => header);
  if (named.some(([, header]) => typeof header !== 'string')) throw badRequest('A column is named by its heading');
  return Object.fromEntries(named);
}

/**
 * Turns each cell into text, since the code that reads pay trims and matches strings: 12 becomes
 * "12" and null an empty cell. The row number is an entry like the others and stays, so a refusal
 * can still name the row.
 */
function readRows(rows: unknown): PayrollRow[] {
  if (!Array.isArray(rows) || rows.length === 0) throw badRequest('There are no rows to import');
  return rows.map((row) =>
    Object.fromEntries(Object.entries(fieldsOf(row)).map(([header, cell]) => [header, String(cell ?? '')])),
  );
}

/**
 * No date and a wrong date are told apart: the first gives null and is allowed, the second is
 * refused. Only the first ten characters are kept, as in "2026-03-13".
 */
function readPaymentDate(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  if (validateDate(value, todayLocal())) return String(value).slice(0, 10);
  throw badRequest('The payment date must be a day of the calendar');
}

/** How the page calls the amounts of an employee. */
const summaryKeys = {
  grossWages: 'gross',
  federalTax: 'federal',
  stateTax: 'state',
  socialSecurity: 'social_security',
  medicare: 'medicare',
  healthInsurance: 'health_insurance',
  retirement: 'retirement',
  otherDeductions: 'other',
  employerTaxes: 'employer_taxes',
} as const satisfies Record<Exclude<keyof EmployeeSummary, 'name' | 'netPay'>, PayKey>;

/**
 * Turns cents into the figures of the page; an amount that the employee lacks shows as 0.
 * readSummary goes the way back by the same table, so a kind of pay that is not in summaryKeys
 * would be lost between preview and confirming.
 */
function summaryOf({ employeeName, amounts, netCents }: EmployeePay): EmployeeSummary {
  const centsOf = (wanted: PayKey) => amounts.reduce((sum, { key, cents }) => sum + (key === wanted ? cents : 0), 0);
  const figures = Object.entries(summaryKeys).map(([name, key]) => [name, centsToNumber(centsOf(key))]);
  return { name: employeeName, ...Object.fromEntries(figures), netPay: centsToNumber(netCents) };
}

function readSummary(given: unknown): EmployeePay {
  const fields = fieldsOf(given);
  const employeeName = readText(fields.name);
  if (!employeeName) throw badRequest('Each employee needs a name');
  const read = (name: string): number => {
    // An empty field counts as 0, but text that is no amount is refused with the employee's name,
    // so that it can't pass for 0.
    const cents = isEmptyField(fields[name]) ? 0 : readCents(fields[name]);
    if (cents === null) throw badRequest(`${employeeName}: an amount cannot be read`);
    return cents;
  };
  // Zeros are left out just as readPay does, so a confirmed pay has the same form as a previewed
  // one. Amounts below 0 stay, as reversals need them.
  const amounts = Object.entries(summaryKeys)
    .map(([name, key]): PayAmount => ({ key, cents: read(name) }))
    .filter(({ cents }) => cents !== 0);
  // Net pay is taken as sent and not worked out from the amounts, so a mismatch between them can
  // still be noticed.
  return { employeeId: null, employeeName, amounts, netCents: read('netPay') };
}

/**
 * Leaves out isBalanced, which the caller knows from the problems of each employee. Debits and
 * credits are added up from the same parts as the lines of the preview, the ones above 0 apart
 * from those below.
 */
function summarize(employees: readonly EmployeePay[]): Omit<RegisterPreview['summary'], 'isBalanced'> {
  const totals = totalsOf(employees);
  const parts = entryParts(employees);
  return {
    employeeCount: employees.length,
    totalGrossWages: centsToNumber(totals.gross),
    totalEmployeeTaxes: centsToNumber(totals.employeeTaxes),
    totalBenefitDeductions: centsToNumber(totals.deductions),
    totalNetPay: centsToNumber(totals.net),
    totalEmployerTaxes: centsToNumber(totals.employerTaxes),
    totalDebits: centsToNumber(parts.reduce((total, { cents }) => total + Math.max(cents, 0), 0)),
    totalCredits: centsToNumber(parts.reduce((total, { cents }) => total + Math.max(-cents, 0), 0)),
  };
}

/**
 * Finds a template only if it is the company's own or a default one. An id of another company
 * gives null like a missing one, and the run is then posted without a template instead of being
 * refused.
 */
async function findTemplate(runner: Runner, companyId: number, given: unknown): Promise<number | null> {
  const { rows } = await runner.query<{ id: number }>(
    'SELECT id FROM payroll_import_templates WHERE id = $1 AND (company_id = $2 OR is_default)',
    [readId(given) ?? 0, companyId],
  );
  return rows[0]?.id ?? null;
}
