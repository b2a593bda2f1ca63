// What a company owes its lenders, and by which payments it pays that back.
import { shareCents, toCents } from '../../frame/common/money.ts';
import { dayOfPeriod, type Frequency, periodsInYear } from './periods.ts';

export const loanTypes: Readonly<Record<string, string>> = {
  term: 'Term Loan',
  line_of_credit: 'Line of Credit',
  mortgage: 'Mortgage',
  vehicle: 'Vehicle',
  equipment: 'Equipment',
  sba: 'SBA Loan',
  other: 'Other',
};

export const loanStatuses = ['active', 'inactive', 'defaulted', 'paid_off'] as const;
export type LoanStatus = (typeof loanStatuses)[number];

/** What settles a loan's payments. */
export interface LoanTerms {
  original_amount: string;
  /** Percent a year. */
  annual_interest_rate: string;
  term_months: number;
  first_payment_date: string;
  payment_frequency: Frequency;
}

export interface Loan extends LoanTerms {
  id: number;
  loan_name: string;
  loan_type: string;
  lender_name: string | null;
  current_balance: string;
  start_date: string;
  monthly_payment: string | null;
  liability_account_id: number | null;
  interest_expense_account_id: number | null;
  payment_account_id: number | null;
  status: LoanStatus;
  notes: string | null;
  updated_at: string;
}

export interface ListedLoan extends Loan {
  liability_account_name: string | null;
  interest_expense_account_name: string | null;
  payment_account_name: string | null;
}

export interface LoanPayment {
  id: number;
  payment_number: number;
  payment_date: string;
  payment_amount: string;
  principal_amount: string;
  interest_amount: string;
  extra_principal: string;
  remaining_balance: string;
  is_paid: boolean;
  transaction_id: number | null;
  paid_date: string | null;
}

export interface LoanDetail {
  loan: ListedLoan;
  schedule: LoanPayment[];
}

export interface PlannedPayment {
  number: number;
  date: string;
  principalCents: number;
  interestCents: number;
  /** What is owed after it. */
  remainingCents: number;
}

/** The same amount for every payment: interest on what is owed, the rest principal. */
export function regularPayment(loan: LoanTerms): number {
  const cents = toCents(loan.original_amount)!;
  const count = paymentCount(loan);
  const rate = Number(loan.annual_interest_rate) / 100 / periodsInYear(loan.payment_frequency);
  // 1 − (1 + rate)^−count, which would lose its digits at small rates when it is written like that.
  return rate === 0 ? shareCents(cents, 1, count) : shareCents(cents, rate, -Math.expm1(-count * Math.log1p(rate)));
}

/**
 * The payments from that one on, while so much is owed before it. Each has interest for one period, and the last one takes the
 * cents that are left. Where more was paid than planned the payments stay as high, and end earlier.
 */
export function planPayments(
  loan: LoanTerms,
  firstNumber = 1,
  owedCents = toCents(loan.original_amount)!,
): PlannedPayment[] {
  const payment = regularPayment(loan);
  const count = paymentCount(loan);
  const parts = 100 * periodsInYear(loan.payment_frequency);
  const planned: PlannedPayment[] = [];
  let remainingCents = owedCents;
  for (let number = firstNumber; remainingCents > 0; number++) {
    const interestCents = shareCents(remainingCents, Number(loan.annual_interest_rate), parts);
    const principalCents = number >= count ? remainingCents : Math.min(payment - interestCents, remainingCents);
    remainingCents -= principalCents;
    const date = dayOfPeriod(loan.first_payment_date, loan.payment_frequency, number - 1);
    planned.push({ number, date, principalCents, interestCents, remainingCents });
  }
  return planned;
}

function paymentCount({ term_months: months, payment_frequency: frequency }: LoanTerms): number {
  return Math.ceil((months * periodsInYear(frequency)) / 12);
}
