/*
 * Reports a company's loans with totals over them. The query works out the payments and interest
 * of each loan, and the totals are then added up in whole cents and turned into numbers at the
 * end. Some totals cover all the loans and others the active ones, so the two lists must not be
 * mixed up.
 */
import { centsToNumber, sumCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import type { ReportCall } from '../../../reports/server/engine/report-scope.ts';

/**
 * Just the columns that the totals read; the rows carry more. Decimal columns come from the driver
 * as text, while the interest sums are cast to float8 and so come as numbers.
 */
interface LoanRow {
  status: string | null;
  original_amount: string;
  current_balance: string;
  monthly_payment: string | null;
  interest_paid: number;
  total_interest: number;
}

export async function loanSummaryHandler({ companyId }: ReportCall) {
  // The lateral part has no GROUP BY, so it gives exactly one row for each loan, even without a
  // schedule, and no loan is lost or doubled. COALESCE turns the null sum of a loan with nothing
  // paid into 0.
  const { rows: loans } = await database.query<LoanRow>(
    `SELECT loan.*, liability.account_name AS liability_account_name, interest.account_name AS interest_expense_account_name,
       payment.account_name AS payment_account_name, schedule.*
     FROM loans loan
     LEFT JOIN accounts liability ON liability.id = liability_account_id
     LEFT JOIN accounts interest ON interest.id = interest_expense_account_id
     LEFT JOIN accounts payment ON payment.id = payment_account_id
     CROSS JOIN LATERAL (
       SELECT count(*) FILTER (WHERE is_paid)::integer AS payments_made, count(*)::integer AS total_payments,
         COALESCE(sum(interest_amount) FILTER (WHERE is_paid), 0)::float8 AS interest_paid,
         COALESCE(sum(interest_amount), 0)::float8 AS total_interest
       FROM loan_amortization WHERE loan_id = loan.id
     ) schedule
     WHERE loan.company_id = $1 ORDER BY loan.status, loan_name, loan.id`,
    [companyId],
  );
  const active = loans.filter((loan) => loan.status === 'active');
  const original = sumCents(loans.map((loan) => loan.original_amount));
  // Just active loans count here and in the monthly payments; the original amounts and the
  // interest are taken over all loans.
  const outstanding = sumCents(active.map((loan) => loan.current_balance));
  const interestPaid = sumCents(loans.map((loan) => loan.interest_paid));
  return {
    loans,
    summary: {
      total_loans: loans.length,
      active_loans: active.length,
      total_original: centsToNumber(original),
      total_outstanding: centsToNumber(outstanding),
      total_paid_down: centsToNumber(original - outstanding),
      total_interest_paid: centsToNumber(interestPaid),
      total_interest_remaining: centsToNumber(sumCents(loans.map((loan) => loan.total_interest)) - interestPaid),
      total_monthly_payments: centsToNumber(sumCents(active.map((loan) => loan.monthly_payment))),
    },
  };
}
