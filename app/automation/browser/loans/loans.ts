// The company's loans and what is still owed on them.

import { addStyles, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { type ListedLoan, loanTypes } from '../../common/loans.ts';
import { onLoansChanged } from '../changes.ts';
import { loanStatus } from './loan-status.ts';
import styles from './loans.css' with { type: 'text' };

addStyles(styles);

/**
 * The count covers all loans, the other members only the active ones. Amounts are decimal strings,
 * as the server sends them for a single loan.
 */
interface LoanSummary {
  count: number;
  outstanding: string;
  paidDown: string;
  hasActive: boolean;
}

/**
 * Imported on use, so the form is not loaded with the list. Without a loan it opens for a new one.
 */
const openForm = async (loan?: ListedLoan) => (await import('./loan-form.ts')).openLoanModal(loan);

/**
 * Only the id is passed on, because the detail modal fetches the loan with its schedule itself.
 */
async function openDetail({ id }: ListedLoan): Promise<void> {
  await (await import('./loan-detail.ts')).viewLoanDetail(id);
}

/**
 * Two signals are followed because a balance changes in two ways: recording or taking back a
 * payment goes through the journal, while creating, editing or deleting a loan calls loansChanged.
 */
const loanList = mountRecordList<ListedLoan, LoanSummary>('loans', {
  records: 'loans',
  follows: [onJournalChanged, onLoansChanged],
  columns: [
    { title: 'Loan', show: nameWithShare },
    { title: 'Type', className: 'col-type spare', show: (loan) => loanTypes[loan.loan_type] ?? loan.loan_type },
    { title: 'Lender', className: 'roomy', show: (loan) => loan.lender_name ?? '-' },
    { title: 'Original', className: 'col-amount spare', show: (loan) => loan.original_amount },
    { title: 'Balance', className: 'col-amount', leads: true, show: (loan) => loan.current_balance },
    {
      title: 'Rate',
      className: 'col-number amount roomy',
      show: (loan) => `${Number(loan.annual_interest_rate).toFixed(2)}%`,
    },
    { title: 'Payment', className: 'col-amount roomy', show: (loan) => loan.monthly_payment },
    { title: 'First payment', className: 'col-date spare', show: (loan) => loan.first_payment_date },
    { title: 'Status', className: 'col-status roomy', show: loanStatus },
  ],
  nameOf: (loan) => loan.loan_name,
  figures: [
    { title: 'Loans', count: ({ count }) => count, id: 'loanCountStat' },
    { title: 'Outstanding', amount: ({ outstanding }) => outstanding, id: 'loanOutstandingStat' },
    { title: 'Paid down', amount: ({ paidDown }) => paidDown, id: 'loanPaidDownStat' },
    {
      title: 'Next payment',
      text: ({ hasActive }) => (hasActive ? 'See details' : '--'),
      id: 'loanNextPaymentStat',
    },
  ],
  ids: { body: 'loansTableBody' },
  // Rows and figures come from the same answer, so the totals at the top cannot disagree with the
  // rows they were summed from.
  async read() {
    const rows = await request<ListedLoan[]>('GET', '/api/loans');
    return { rows, summary: summarize(rows) };
  },
  open: openDetail,
  rowActions: [
    { text: 'View', icon: 'eye', reads: true, run: (loan) => void openDetail(loan) },
    { text: 'Edit', icon: 'edit', run: (loan) => void openForm(loan) },
  ],
  create: { text: 'New Loan', icon: 'add', run: () => openForm() },
  empty: {
    icon: 'bank',
    title: 'No loans yet',
    text: 'Enter what you have borrowed. Its payments are worked out, and each one you record is split into interest and principal.',
  },
});

export const loadLoans = (): Promise<void> => loanList.load();

/** Loans that are paid off or given up count, but owe nothing here. */
function summarize(loans: readonly ListedLoan[]): LoanSummary {
  // Paid-off, inactive and defaulted loans drop out of the sums here. With one active loan of
  // 10,000 that still owes 7,500 and a paid-off one of 5,000, the count is 2, outstanding 7,500
  // and paid down 2,500.
  const active = loans.filter(({ status }) => status === 'active');
  // Added up in whole cents, because adding decimals as floating-point numbers would drift.
  // Without active loans the sum is 0.
  const sum = (column: 'original_amount' | 'current_balance') =>
    active.reduce((cents, loan) => cents + toCents(loan[column])!, 0);
  const [borrowed, owed] = [sum('original_amount'), sum('current_balance')];
  // Paid down stops at zero, in case more is owed than was borrowed.
  return {
    count: loans.length,
    outstanding: centsToDecimal(owed),
    paidDown: centsToDecimal(Math.max(borrowed - owed, 0)),
    hasActive: active.length > 0,
  };
}

function nameWithShare(loan: ListedLoan): TemplateResult {
  // The guard on borrowed avoids a division by zero. Of 1,250,000 borrowed with 1,132,084 still
  // owed, 0.0943 is paid, which rounds to 9%.
  const borrowed = toCents(loan.original_amount)!;
  const share = borrowed > 0 ? Math.round((1 - toCents(loan.current_balance)! / borrowed) * 100) : 0;
  // The bar is capped at its maximum of 100, while the text beside it shows the share as computed.
  // The bar is hidden from screen readers because that text says the same.
  return html`<span class="loan-name" title="${loan.loan_name}, ${formatCurrency(loan.current_balance)} owed">${loan.loan_name}</span>
    <span class="loan-share"><progress max="100" value=${Math.min(share, 100)} aria-hidden="true"></progress>${share}% paid</span>`;
}
