// What is left of each loan, as a table for every way in which reports leave the system.
import { describeDay, type ReportTable, type TableContext } from '../../reports/common/report-table.ts';
import { columnsOf, grand, headOf, line } from '../../reports/common/table-parts.ts';

/**
 * Amounts of a single loan come as decimal texts, except the interest paid, while the sums are
 * numbers already.
 */
export interface LoanSummary {
  loans: {
    loan_name: string;
    status: string | null;
    original_amount: string;
    current_balance: string;
    monthly_payment: string | null;
    interest_paid: number;
    payments_made: number;
    total_payments: number;
  }[];
  summary: {
    total_original: number;
    total_outstanding: number;
    total_monthly_payments: number;
    total_interest_paid: number;
  };
}

/**
 * Cells are matched to columns by position: two texts, then four amounts, in each loan's row and
 * in the total. The total is taken from `summary` rather than added up here, so it agrees with the
 * rows only if the caller's figures do.
 */
export function loansTable({ loans, summary }: LoanSummary, today: string, context: TableContext): ReportTable {
  const { total_original, total_outstanding, total_monthly_payments, total_interest_paid } = summary;
  return {
    ...headOf('Loan Summary', describeDay(today), context),
    labelTitle: 'Loan',
    columns: [
      ...columnsOf('text', 'Status', 'Payments'),
      ...columnsOf('amount', 'Original', 'Balance', 'Monthly', 'Interest Paid'),
    ],
    rows: [
      ...loans.map((loan) => {
        // A loan without a monthly payment counts as 0, and `Number` below turns the decimal texts
        // into figures.
        const amounts = [loan.original_amount, loan.current_balance, loan.monthly_payment ?? 0, loan.interest_paid];
        const payments = `${loan.payments_made} of ${loan.total_payments}`;
        return line(loan.loan_name, [loan.status, payments, ...amounts.map(Number)]);
      }),
      grand([null, null, total_original, total_outstanding, total_monthly_payments, total_interest_paid]),
    ],
  };
}
