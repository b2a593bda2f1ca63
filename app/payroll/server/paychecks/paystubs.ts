// The paystub on a paycheck's stub: each amount, and what it has come to this year. It is made of stored rows whenever it is
// printed, and counts nothing that was paid later.

import type { StubLine } from '../../../checks/common/printed-check.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import type { PaycheckDetail, PaycheckLine } from '../../common/paychecks.ts';
import { type PayColumn, payLines } from '../runs/pay-lines.ts';

interface PaidLine extends Record<Exclude<PayColumn, 'employer_taxes' | 'other_deductions'>, string> {
  /** The paycheck whose year the line counts for. */
  paycheck_id: number;
  id: number;
  paycheck_detail: PaycheckDetail | null;
}

/** Those of several paychecks, each by the id of its employee line, in the same order. */
export async function buildPaystubLines(
  runner: Runner,
  companyId: number,
  lineIds: readonly number[],
): Promise<StubLine[][]> {
  const { rows } = await runner.query<PaidLine>(
    `SELECT paycheck.id AS paycheck_id, line.id, line.gross_wages, line.federal_tax, line.state_tax, line.social_security,
       line.medicare, line.health_insurance, line.retirement, line.paycheck_detail
     FROM payroll_import_employees paycheck
       JOIN payroll_imports paid ON paid.id = paycheck.payroll_import_id
       JOIN payroll_import_employees line ON line.id = paycheck.id OR line.employee_id = paycheck.employee_id
       JOIN payroll_imports run ON run.id = line.payroll_import_id
     WHERE paycheck.company_id = $1 AND paycheck.id = ANY ($2)
       AND (line.id = paycheck.id OR run.status = 'completed'
         AND run.run_date BETWEEN date_trunc('year', paid.run_date) AND paid.run_date
         AND (run.run_date < paid.run_date OR line.id < paycheck.id))`,
    [companyId, lineIds],
  );
  const byPaycheck = Map.groupBy(rows, (row) => row.paycheck_id);
  return lineIds.map((id) => stubOf(id, byPaycheck.get(id) ?? []));
}

/** By the ids of their entries, for the print queue. */
export async function readPaystubs(
  companyId: number,
  transactionIds: readonly number[],
): Promise<Map<number, StubLine[]>> {
  const { rows } = await database.query<{ id: number; transaction_id: number }>(
    `SELECT line.id, run.transaction_id FROM payroll_imports run
       JOIN payroll_import_employees line ON line.payroll_import_id = run.id
     WHERE run.company_id = $1 AND run.transaction_id = ANY ($2) AND line.paycheck_detail IS NOT NULL`,
    [companyId, transactionIds],
  );
  const lineIds = rows.map(({ id }) => id);
  const stubs = await buildPaystubLines(database, companyId, lineIds);
  return new Map(rows.map(({ transaction_id }, index) => [transaction_id, stubs[index]!]));
}

function stubOf(id: number, paid: readonly PaidLine[]): StubLine[] {
  const lines = paid.find((line) => line.id === id)?.paycheck_detail?.lines ?? [];
  return lines
    .filter(({ kind }) => kind !== 'employer')
    .map((line) => ({
      accountName: line.label,
      amount: line.kind === 'withholding' ? -line.amount : line.amount,
      memo: `YTD ${formatMoney(yearToDate(line, paid))}`,
    }));
}

/** Deductions that the user has named are the same one wherever they are called alike. */
function yearToDate({ kind, key, label }: PaycheckLine, paid: readonly PaidLine[]): number {
  const column = key !== 'other' && Object.hasOwn(payLines, key) && payLines[key as keyof typeof payLines].column;
  const sum = (amounts: readonly (string | number)[]) =>
    amounts.reduce<number>((total, amount) => total + toCents(amount)!, 0);
  if (column) return sum(paid.map((line) => line[column as keyof PaidLine] as string));
  const named = paid.flatMap((line) => line.paycheck_detail?.lines ?? []);
  const isSame = (line: PaycheckLine) => line.kind === kind && line.label.toLowerCase() === label.toLowerCase();
  return sum(named.filter(isSame).map((line) => line.amount));
}
