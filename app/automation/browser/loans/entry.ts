// What loans offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Wrapping import() in a function delays it: a module and its top-level code, which mounts a list
 * or a modal, run only once a loader is called. Later calls get the same module instance, so
 * nothing is mounted twice.
 */
const list = () => import('./loans.ts');
const form = () => import('./loan-form.ts');
const detail = () => import('./loan-detail.ts');
const payment = () => import('./loan-payment.ts');

/**
 * The names given to offer are exports of the module that the loader beside them imports, so
 * renaming an export means changing it here too.
 */
export const entry: AreaEntry = {
  views: [{ view: 'loans', contentId: 'loansContent', title: 'Loans', icon: 'bank', group: 'Accounting', load: list }],
  modals: [
    { id: 'loanModal', load: form },
    { id: 'loanDetailModal', load: detail },
    { id: 'loanPaymentModal', load: payment },
  ],
  published: [
    offer(list, 'loadLoans'),
    offer(form, 'closeLoanModal', 'openLoanModal', 'saveLoan'),
    offer(detail, 'closeLoanDetailModal', 'confirmDeleteLoan', 'viewLoanDetail'),
    offer(payment, 'closeLoanPaymentModal', 'openLoanPaymentModal', 'submitLoanPayment'),
  ],
  reports: [
    {
      title: 'Taxes and Loans',
      load: () => import('./loan-report.ts'),
      reports: [{ key: 'loan-summary', title: 'Loan Summary', text: 'What is left of each loan' }],
    },
  ],
  owners: { loan: async (id) => (await detail()).viewLoanDetail(id) },
};
