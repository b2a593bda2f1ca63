// The one way in which wages reach the books. Registers of providers and paychecks bring what each employee gets; run,
// employee lines and journal entry are written together, and taken back together.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type Columns, insertRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryHeader } from '../../../ledger/server/journal/posting.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import type { PaycheckDetail } from '../../common/paychecks.ts';
import { getPayableAccount, payrollTaxExpense, resolveExpenseAccount, wageExpense } from './pay-accounts.ts';
import { payLines } from './pay-lines.ts';
import {
  accountOf,
  describeImbalance,
  type EmployeePay,
  type EntryPart,
  entryParts,
  type PartAccount,
  sumFigures,
  totalsOf,
} from './run-entry.ts';

export interface NewPayrollRun {
  employees: readonly EmployeePay[];
  /** Without one the run counts today. */
  paymentDate: string | null;
  /** Further columns of the run. */
  source?: {
    source_provider?: string | null;
    source_file_name?: string | null;
    /** The provider's id of the run, which a company has once. */
    external_run_id?: string | null;
    notes?: string | null;
    template_id?: number | null;
    pay_period_start?: string | null;
    pay_period_end?: string | null;
  };
  /** What the entry is called, and how it is paid. */
  entry: Omit<EntryHeader, 'transaction_date' | 'owner'>;
  /** Chosen instead of the company's usual accounts. */
  accounts?: { wages?: number | null; taxes?: number | null; paid?: number | null };
  /** Keeps the single amounts of each employee, for paystubs and the next paycheck. */
  keepsDetail?: boolean;
}

export interface PostedRun {
  /** The run's. */
  id: number;
  transactionId: number;
  /** Those of the employee lines, in the order of the employees. */
  lineIds: number[];
  reopenedYears: ReopenedYear[];
}

/** Whose pay is out of balance is named; then nothing is written. */
export async function postPayrollRun(
  client: Transaction,
  { companyId, userId, actor }: Author,
  run: NewPayrollRun,
): Promise<PostedRun> {
  const { employees, paymentDate, source = {}, entry } = run;
  if (employees.length === 0) throw badRequest('This payroll has no employees');
  refuseImbalance(employees);
  const runDate = paymentDate ?? todayLocal();
  const parts = entryParts(employees);
  if (parts.length === 0) throw badRequest('This payroll has no amounts');
  const accounts = await findAccounts(client, companyId, parts, run.accounts ?? {});

  const { id } = await insertRow<{ id: number }>(client, 'payroll_imports', companyId, {
    ...source,
    ...totalColumns(employees),
    payment_date: paymentDate,
    run_date: runDate,
    imported_by: userId,
  });
  const { id: transactionId, reopenedYears } = await postEntry(client, {
    companyId,
    userId,
    header: { ...entry, transaction_date: runDate, owner: { type: payrollOwner, id } },
    lines: parts.map(({ account, cents, memo }) => ({
      account_id: accounts.get(account)!,
      debit: centsToDecimal(Math.max(cents, 0)),
      credit: centsToDecimal(Math.max(-cents, 0)),
      memo,
      ...partyOf(employees),
    })),
  });
  await client.query('UPDATE payroll_imports SET transaction_id = $2 WHERE id = $1', [id, transactionId]);
  const lineIds = await insertLines(client, companyId, id, run, accounts);
  const people = employees.length === 1 ? employees[0]!.employeeName : `${employees.length} employees`;
  auditChange(client, companyId, actor, 'payroll_run', id, 'create', `Payroll of ${runDate} posted for ${people}`);
  return { id, transactionId, lineIds, reopenedYears };
}

/** Takes a run back everywhere: its entry is reversed, and no payroll figure counts it any more. */
export function voidPayrollRun(
  { companyId, userId, actor }: Author,
  id: number,
): Promise<{ reopenedYears: ReopenedYear[] }> {
  return journalTransaction(async (client) => {
    const { rows } = await client.query<{ status: string; transaction_id: number | null; run_date: string }>(
      'SELECT status, transaction_id, run_date FROM payroll_imports WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
      [id, companyId],
    );
    const [run] = rows;
    if (!run) throw notFound('Payroll run not found');
    if (run.status === 'voided') throw badRequest('This payroll run is already voided');
    const { transaction_id: entryId } = run;
    const change = { type: payrollOwner, ids: [id], action: 'void', summary: `Payroll of ${run.run_date} voided` };
    return auditPostings(client, companyId, actor, change, async () => {
      await client.query("UPDATE payroll_imports SET status = 'voided' WHERE id = $1", [id]);
      if (entryId === null) return { reopenedYears: [] };
      const { reopenedYears } = await voidEntry(client, companyId, userId, entryId, { type: payrollOwner, id });
      return { reopenedYears };
    });
  });
}

const namedAtMost = 5;

function refuseImbalance(employees: readonly EmployeePay[]): void {
  const sentences = employees.map(describeImbalance).filter((sentence) => sentence !== null);
  if (sentences.length === 0) return;
  const more = sentences.length > namedAtMost ? `; and ${sentences.length - namedAtMost} more` : '';
  throw badRequest(`${sentences.slice(0, namedAtMost).join('; ')}${more}`);
}

/** A check names its employee on every line, so that registers and the print queue show whom it pays. */
function partyOf([only, another]: readonly EmployeePay[]) {
  if (!only || another) return {};
  return { entity_type: 'employee', entity_id: only.employeeId, entity_name: only.employeeName };
}

type ChosenAccounts = NonNullable<NewPayrollRun['accounts']>;
type FoundAccounts = ReadonlyMap<PartAccount, number>;

/** A chosen account has to be of the right kind also where this pay has no amount for it: it is kept for the next one. */
async function findAccounts(
  client: Transaction,
  companyId: number,
  parts: readonly EntryPart[],
  chosen: ChosenAccounts,
): Promise<FoundAccounts> {
  const expenses = (['wages', 'taxes'] as const).filter((account) => (chosen[account] ?? null) !== null);
  const found = new Map<PartAccount, number>();
  for (const account of new Set<PartAccount>([...parts.map((part) => part.account), ...expenses]))
    found.set(account, await findAccount(client, companyId, account, chosen));
  return found;
}

async function findAccount(
  client: Transaction,
  companyId: number,
  account: PartAccount,
  chosen: ChosenAccounts,
): Promise<number> {
  if (typeof account === 'number') return account;
  if (account === 'wages') return resolveExpenseAccount(client, companyId, chosen.wages ?? null, wageExpense);
  if (account === 'taxes') return resolveExpenseAccount(client, companyId, chosen.taxes ?? null, payrollTaxExpense);
  if (account === 'paid') return chosen.paid ?? getPayableAccount(client, companyId, 'net');
  return getPayableAccount(client, companyId, account);
}

/** The totals of a run are the sums of its lines, whoever has added them up before. */
function totalColumns(employees: readonly EmployeePay[]): Columns {
  const { gross, employeeTaxes, deductions, net, employerTaxes } = totalsOf(employees);
  return {
    total_gross_wages: centsToDecimal(gross),
    total_employee_taxes: centsToDecimal(employeeTaxes),
    total_deductions: centsToDecimal(deductions),
    total_net_pay: centsToDecimal(net),
    total_employer_taxes: centsToDecimal(employerTaxes),
    employee_count: employees.length,
  };
}

async function insertLines(
  client: Transaction,
  companyId: number,
  runId: number,
  { employees, keepsDetail }: NewPayrollRun,
  found: FoundAccounts,
): Promise<number[]> {
  const lines = employees.map((employee) => ({
    ...Object.fromEntries(
      Object.entries(sumFigures(employee.amounts)).map(([column, cents]) => [column, centsToDecimal(cents)]),
    ),
    employee_id: employee.employeeId,
    employee_name: employee.employeeName,
    net_pay: centsToDecimal(employee.netCents),
    paycheck_detail: keepsDetail ? detailOf(employee, found) : null,
  }));
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO payroll_import_employees (company_id, payroll_import_id, employee_id, employee_name, gross_wages,
       federal_tax, state_tax, social_security, medicare, health_insurance, retirement, other_deductions, net_pay,
       employer_taxes, paycheck_detail)
     SELECT $1, $2, employee_id, employee_name, gross_wages, federal_tax, state_tax, social_security, medicare,
       health_insurance, retirement, other_deductions, net_pay, employer_taxes, paycheck_detail
     FROM jsonb_to_recordset($3) AS line (employee_id INTEGER, employee_name TEXT, gross_wages NUMERIC,
       federal_tax NUMERIC, state_tax NUMERIC, social_security NUMERIC, medicare NUMERIC, health_insurance NUMERIC,
       retirement NUMERIC, other_deductions NUMERIC, net_pay NUMERIC, employer_taxes NUMERIC, paycheck_detail JSONB)
     RETURNING id`,
    [companyId, runId, JSON.stringify(lines)],
  );
  return rows.map((row) => row.id);
}

/** With the accounts that were posted to, so that the next paycheck offers the same ones. */
function detailOf({ amounts }: EmployeePay, found: FoundAccounts): PaycheckDetail {
  return {
    lines: amounts.map((amount) => ({
      kind: payLines[amount.key].kind,
      key: amount.key,
      label: amount.label ?? payLines[amount.key].label,
      amount: centsToNumber(amount.cents),
      account_id: found.get(accountOf(amount)) ?? null,
    })),
    tax_expense_account_id: found.get('taxes') ?? null,
    bank_account_id: found.get('paid') ?? null,
  };
}
