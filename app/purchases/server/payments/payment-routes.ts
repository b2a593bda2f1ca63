/*
 * Answers the HTTP calls that list, record, correct, delete, release and move payments of bills.
 * Reads go straight to the query functions, while writes pass through save, which runs them in one
 * journal transaction under the caller's name. Recording, releasing, moving and applying also pass
 * through moveOnce, which ties them to a request key; corrections and deletions go through change
 * and remove without one. Those two serve a whole entry as well as a single part of it, told apart
 * by the PaymentPart they are given.
 */
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, authorOf } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import {
  changeBillPayment,
  type PaymentPart,
  paidFrom,
  readPaymentHeader,
  removeBillPayment,
} from './bill-payments.ts';
import { applyUnappliedPayment, movePayment, releasePayment } from './moving.ts';
import { recordBillPayment } from './payment-form.ts';
import { listBillPayments, readBillPayment, readUnappliedPayments } from './payment-reads.ts';

/**
 * The name is for routes whose parameter isn't called id, such as those that address a whole
 * entry.
 */
const paymentId = (call: CompanyCall, name = 'id') => pathId(call, 'Payment not found', name);

/** One transaction, in the caller's name. */
const save = <Saved>(call: CompanyCall, work: (client: Transaction, author: Author) => Promise<Saved>) =>
  journalTransaction((client) => work(client, authorOf(call)));

/** Money that moves does so once for each form that is sent. */
const moveOnce = <Saved extends object>(
  call: CompanyCall,
  work: (client: Transaction, author: Author) => Promise<Saved>,
) => {
  // The path's parameters are spread last, so a body field called id can't replace the id of the
  // path. They have to be part of the request: the body of a move names the target and the amount,
  // but not the payment that is moved.
  const request = keyedRequest(call.companyId, { ...fieldsOf(call.body), ...call.params });
  // answerOnce works on the transaction's own client, so whatever it records commits or rolls back
  // together with the money.
  return save(call, (client, author) => answerOnce(client, request, () => work(client, author)));
};

/**
 * Payments are addressed in two ways: ':id' is one row of bill_payments, the part that one bill
 * got, and ':transactionId' is the entry, which may hold several such parts.
 */
export const paymentRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/bill-payments',
    failure: 'Failed to fetch payments',
    handle: ({ companyId, query }) => listBillPayments(companyId, query, readPaging(query, 100)),
  },
  {
    method: 'GET',
    path: '/api/bill-payments/:id',
    failure: 'Failed to fetch payment',
    handle: (call) => readBillPayment(call.companyId, paymentId(call)),
  },
  {
    method: 'GET',
    path: '/api/vendors/:id/unapplied-payments',
    failure: 'Failed to fetch unapplied payments',
    // A single read needs no transaction, so the database itself is the runner.
    handle: (call) => readUnappliedPayments(database, call.companyId, pathId(call, 'Vendor not found')),
  },
  {
    method: 'POST',
    path: '/api/bill-payments/batch',
    failure: 'Failed to record payment',
    // created wraps the result outside moveOnce, so a repeated request gets the same 201 as the
    // first.
    handle: async (call) =>
      created(await moveOnce(call, (client, author) => recordBillPayment(client, author, call.body))),
  },
  {
    method: 'PUT',
    path: '/api/bill-payments/transaction/:transactionId',
    failure: 'Failed to update payment',
    // The list needs to name only the parts that change; parts left out keep their amounts.
    handle: (call) =>
      change(call, { transactionId: paymentId(call, 'transactionId') }, readAmounts(call.body?.allocations)),
  },
  {
    method: 'PUT',
    path: '/api/bill-payments/:id',
    failure: 'Failed to update payment',
    handle: (call) => {
      // The id serves twice: it picks the part to change and is the key of its amount. Wrapping
      // the single amount in a list sends it through the same checks as the allocations of a whole
      // entry.
      const allocationId = paymentId(call);
      return change(call, { allocationId }, readAmounts([{ id: allocationId, amount: call.body?.amount }]));
    },
  },
  {
    method: 'DELETE',
    path: '/api/bill-payments/by-transaction/:transactionId',
    failure: 'Failed to delete payment',
    handle: (call) => remove(call, { transactionId: paymentId(call, 'transactionId') }),
  },
  {
    method: 'DELETE',
    path: '/api/bill-payments/:id',
    failure: 'Failed to delete payment',
    handle: (call) => remove(call, { allocationId: paymentId(call) }),
  },
  {
    method: 'POST',
    path: '/api/bill-payments/:id/unapply',
    failure: 'Failed to unapply payment',
    // The money stays paid to the vendor and waits as unapplied; only its tie to the bill goes.
    handle: (call) => moveOnce(call, (client, author) => releasePayment(client, author, paymentId(call))),
  },
  {
    method: 'POST',
    path: '/api/bill-payments/:id/move',
    failure: 'Failed to move payment',
    handle: (call) => {
      // Target and amount are checked before moveOnce, so an incomplete form is refused without
      // opening a transaction.
      const targetId = readId(call.body?.target_bill_id);
      if (targetId === null) throw badRequest('Choose the bill to move the payment to');
      const cents = requireAmount(call.body?.amount);
      return moveOnce(call, (client, author) => movePayment(client, author, paymentId(call), targetId, cents));
    },
  },
  {
    method: 'POST',
    path: '/api/bills/:id/apply-unapplied-payment',
    failure: 'Failed to apply payment',
    handle: (call) => {
      // Here the path names the bill and the body names the payment, the other way round from a
      // move.
      const billId = pathId(call, 'Bill not found');
      const transactionId = readId(call.body?.transaction_id);
      if (transactionId === null) throw badRequest('Choose the payment to apply');
      const cents = requireAmount(call.body?.amount);
      return moveOnce(call, (client, author) => applyUnappliedPayment(client, author, billId, transactionId, cents));
    },
  },
];

/**
 * The header and its account are settled before save, so what they refuse never opens a
 * transaction. The result of paidFrom follows the spread and so replaces the header's own
 * payment_account_id.
 */
async function change(call: CompanyCall, part: PaymentPart, amounts: ReadonlyMap<number, number>) {
  const header = readPaymentHeader(call.body);
  const changed = { ...header, payment_account_id: paidFrom(header), amounts };
  const reopenedYears = await save(call, (client, author) => changeBillPayment(client, author, part, changed));
  return { message: 'Payment updated successfully', reopenedYears };
}

/**
 * Takes only the given part off its entry. Money of the entry that paid no bill stays behind: an
 * entry of 100 with one part of 30 remains as an entry of 70.
 */
async function remove(call: CompanyCall, part: PaymentPart) {
  const removed = await save(call, (client, author) => removeBillPayment(client, author, part));
  return { message: 'Payment deleted successfully', ...removed };
}

/**
 * Maps the id of each payment row to its new amount. An empty list is valid and gives an empty
 * map, one bad amount refuses the whole list, and of two items with the same id the later one
 * counts.
 */
function readAmounts(value: unknown): Map<number, number> {
  if (!Array.isArray(value)) throw badRequest('allocations must be an array');
  return new Map(
    value.map((each) => {
      const { id, amount } = fieldsOf(each);
      // An id that can't be read becomes 0, which no row has, and is left for the callee to deal
      // with.
      return [readId(id) ?? 0, requireAmount(amount)];
    }),
  );
}

/**
 * Turns the null of readAmount into a refusal, so callers can rely on a number. The amounts of a
 * new payment don't pass here; recordBillPayment gets the body as it came.
 */
function requireAmount(value: unknown): number {
  const cents = readAmount(value);
  if (cents === null) throw badRequest('Enter an amount greater than zero');
  return cents;
}
