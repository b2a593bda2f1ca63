/*
 * Maps the HTTP calls for loans to the functions that do the work, and registers the loan summary
 * as a report in the same list. Handlers take the company from the call and the loan from the
 * path; changes also get the author, for the audit. Checks of the body are left to the called
 * functions, whose refusals pass through here. Creating a loan is answered with status 201.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { registerReports } from '../../../reports/server/engine/report-runner.ts';
import { recordLoanPayment, takeBackLoanPayment } from './loan-payments.ts';
import { loanSummaryHandler } from './loan-summary.ts';
import { changeLoan, createLoan, deleteLoan, listLoans, missingLoan, readLoan } from './loans.ts';

const loanId = (call: CompanyCall) => pathId(call, missingLoan);

export const loanRoutes: Route[] = [
  ...registerReports({ 'loan-summary': loanSummaryHandler }),
  { method: 'GET', path: '/api/loans', handle: ({ companyId }) => listLoans(companyId) },
  { method: 'GET', path: '/api/loans/:id', handle: (call) => readLoan(call.companyId, loanId(call)) },
  {
    method: 'POST',
    path: '/api/loans',
    handle: async (call) => created({ message: 'Loan created', loan: await createLoan(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/loans/:id',
    handle: async (call) => ({
      message: 'Loan updated',
      loan: await changeLoan(authorOf(call), loanId(call), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/loans/:id',
    // The deletion gives nothing back, so the answer is made here once it has succeeded.
    handle: async (call) => {
      await deleteLoan(authorOf(call), loanId(call));
      return { message: 'Loan deleted' };
    },
  },
  {
    method: 'POST',
    path: '/api/loans/:id/payment',
    handle: (call) => recordLoanPayment(authorOf(call), loanId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/loans/:id/payment/:number',
    handle: async (call) => {
      // The third argument names the part of the path to read. It is left out where that part is
      // the id.
      const number = pathId(call, 'The loan has no such payment', 'number');
      const { reopenedYears } = await takeBackLoanPayment(authorOf(call), loanId(call), number);
      return { message: 'Payment taken back', reopenedYears };
    },
  },
];
