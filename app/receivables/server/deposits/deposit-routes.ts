/*
 * Maps the HTTP calls for deposits, waiting money and customers' saved bank accounts to the
 * functions that do the work. Reads go straight to the database, while changes to deposits run in
 * a transaction that is opened here and handed down, so the deposit, its money and its journal
 * entry are saved together or not at all. The handlers themselves only read ids from the path and
 * shape the answers.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { changeDeposit, createDeposit, deleteDeposit } from './bank-deposits.ts';
import { deleteBankAccount, listBankAccounts } from './customer-bank-accounts.ts';
import {
  listDeposits,
  listWaitingPayments,
  listWaitingReceipts,
  readDeposit,
  readDepositOfEntry,
} from './deposit-reads.ts';

const depositId = (call: CompanyCall) => pathId(call, 'Deposit not found');

export const depositRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/payments/undeposited',
    handle: ({ companyId }) => listWaitingPayments(companyId),
  },
  {
    method: 'GET',
    path: '/api/sales-receipts/undeposited',
    handle: ({ companyId }) => listWaitingReceipts(companyId),
  },
  { method: 'GET', path: '/api/bank-deposits', handle: ({ companyId }) => listDeposits(companyId) },
  {
    method: 'GET',
    path: '/api/bank-deposits/:id',
    handle: (call) => readDeposit(database, call.companyId, depositId(call)),
  },
  {
    method: 'GET',
    path: '/api/bank-deposits/by-transaction/:id',
    handle: (call) => readDepositOfEntry(call.companyId, pathId(call, 'Transaction not found')),
  },
  {
    method: 'POST',
    path: '/api/bank-deposits',
    handle: async (call) => {
      const saved = await postOnce(call.companyId, call.body, async (client) => {
        const deposit = await createDeposit(client, authorOf(call), call.body);
        // The whole deposit is returned under `deposit`, with its id and total repeated at the top
        // level.
        return { id: deposit.id, deposit, total_amount: deposit.total_amount };
      });
      return created(saved);
    },
  },
  {
    method: 'PUT',
    path: '/api/bank-deposits/:id',
    handle: (call) => {
      const id = depositId(call);
      // `id` is spread last, so the id from the path wins over one in the body. `changeDeposit`
      // gets the id separately and reads the body as it was sent.
      return postOnce(call.companyId, { ...call.body, id }, (client) =>
        changeDeposit(client, authorOf(call), id, call.body),
      );
    },
  },
  {
    method: 'DELETE',
    path: '/api/bank-deposits/:id',
    handle: async (call) => {
      // The row is gone once this finishes, so the message takes the number from the copy that
      // `deleteDeposit` returns.
      const deposit = await journalTransaction((client) => deleteDeposit(client, authorOf(call), depositId(call)));
      return { message: `Bank deposit ${deposit.deposit_number} deleted` };
    },
  },
  {
    method: 'GET',
    path: '/api/customers/:id/bank-accounts',
    failure: 'Failed to load bank accounts',
    handle: (call) => listBankAccounts(call.companyId, pathId(call, 'Customer not found')),
  },
  {
    method: 'DELETE',
    path: '/api/customers/:id/bank-accounts/:accountId',
    failure: 'Failed to delete bank account',
    handle: async (call) => {
      // The account id may come out as null here; the delete then matches no row and answers 'Bank
      // account not found'. That is also the message for a bad customer id, so both look the same
      // to the caller.
      await deleteBankAccount(call.companyId, pathId(call, 'Bank account not found'), readId(call.params.accountId));
      return { success: true, message: 'Bank account deleted successfully' };
    },
  },
];
