// Taking payments to the bank: what waited in Undeposited Funds reaches the bank account as the one amount that its
// statement will show.
import type { DocumentCaller } from '../../../documents/server/document-writer.ts';
import { takeNumber } from '../../../documents/server/numbers.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { requireRecord } from '../payments/customer-payments.ts';
import type { PaymentRow } from '../payments/payment-entry.ts';
import { findUndepositedFunds } from './undeposited-funds.ts';

export interface DepositRow {
  id: number;
  deposit_number: string;
  deposit_date: string;
  bank_account_id: number;
  memo: string | null;
  total_amount: string;
  transaction_id: number;
  updated_at: Date;
}

const numbering = {
  type: 'bank deposit',
  table: 'bank_deposits',
  number: { column: 'deposit_number', prefix: 'DEP-' },
};
const ownerOf = (id: number) => ({ type: 'bank deposit', id });

export async function createDeposit(client: Transaction, caller: DocumentCaller, body: unknown): Promise<DepositRow> {
  const { companyId, userId, actor } = caller;
  const { paymentIds, ...columns } = readDeposit(body);
  await requireRecord(client, companyId, 'accounts', columns.bank_account_id);
  const deposit_number = await takeNumber(client, companyId, numbering, null);
  const payments = await holdPayments(client, companyId, paymentIds);
  await requireWaiting(client, companyId, payments);
  const total_amount = totalOf(payments);
  const inserted = { ...columns, deposit_number, total_amount };
  const deposit = await insertRow<DepositRow>(client, 'bank_deposits', companyId, inserted);
  await putInto(client, companyId, deposit.id, payments);
  const header = { ...headerOf(deposit), owner: ownerOf(deposit.id) };
  const entry = await postEntry(client, { companyId, userId, header, lines: linesOf(deposit, payments) });
  const summary = `Bank deposit ${deposit_number} of ${formatMoney(toCents(total_amount)!)} made`;
  auditChange(client, companyId, actor, 'bank_deposit', deposit.id, 'create', summary);
  return (await updateRow<DepositRow>(client, 'bank_deposits', companyId, deposit.id, { transaction_id: entry.id }))!;
}

/** `payment_ids` is the new full set: payments that it leaves out wait again. */
export async function changeDeposit(
  client: Transaction,
  caller: DocumentCaller,
  id: number,
  body: unknown,
): Promise<DepositRow> {
  const { companyId, actor } = caller;
  const { paymentIds, ...columns } = readDeposit(body);
  await requireRecord(client, companyId, 'accounts', columns.bank_account_id);
  const stored = await holdRecord<DepositRow>(client, 'bank_deposits', companyId, id, fieldsOf(body).updated_at);
  const change = {
    type: 'bank deposit',
    ids: [id],
    action: 'update',
    summary: `Bank deposit ${stored.deposit_number} changed`,
  };
  return auditPostings(client, companyId, actor, change, async () => {
    const held = await holdPayments(client, companyId, paymentIds, id);
    const payments = held.filter((payment) => paymentIds.includes(payment.id));
    const added = payments.filter((payment) => payment.bank_deposit_id !== id);
    await requireWaiting(client, companyId, added);
    const left = held.filter((payment) => !payments.includes(payment));
    await takeOut(client, left);
    await putInto(client, companyId, id, added);
    const deposit = (await updateRow<DepositRow>(client, 'bank_deposits', companyId, id, {
      ...columns,
      total_amount: totalOf(payments),
      updated_at: new Date(),
    }))!;
    await editEntry(
      client,
      companyId,
      deposit.transaction_id,
      headerOf(deposit),
      linesOf(deposit, payments),
      ownerOf(id),
    );
    return deposit;
  });
}

/** Takes a deposit back that never reached the bank: all of its payments wait again. */
export async function deleteDeposit(client: Transaction, caller: DocumentCaller, id: number): Promise<DepositRow> {
  const { companyId, actor } = caller;
  const deposit = await holdRecord<DepositRow>(client, 'bank_deposits', companyId, id);
  const change = {
    type: 'bank deposit',
    ids: [id],
    action: 'delete',
    summary: `Bank deposit ${deposit.deposit_number} deleted`,
  };
  return auditPostings(client, companyId, actor, change, async () => {
    await takeOut(client, await holdPayments(client, companyId, [], id));
    await client.query('DELETE FROM bank_deposits WHERE id = $1', [id]);
    await deleteTransaction(deposit.transaction_id, companyId, { owner: ownerOf(id), client });
    return deposit;
  });
}

function readDeposit(body: unknown) {
  const fields = fieldsOf(body);
  const deposit_date = readDate(fields.deposit_date);
  if (!deposit_date) throw badRequest('A valid deposit date is required');
  const bank_account_id = readId(fields.bank_account_id);
  if (bank_account_id === null) throw badRequest('Please choose the bank account');
  const paymentIds = Array.isArray(fields.payment_ids) ? fields.payment_ids.map(readId) : [];
  if (paymentIds.length === 0) throw badRequest('Please choose at least one payment');
  if (paymentIds.includes(null)) throw notFound('Payment not found');
  return {
    deposit_date,
    bank_account_id,
    memo: readText(fields.memo),
    paymentIds: [...new Set(paymentIds as number[])],
  };
}

/** Locks these payments and those of the deposit by id. */
async function holdPayments(
  client: Transaction,
  companyId: number,
  ids: readonly number[],
  depositId: number | null = null,
): Promise<PaymentRow[]> {
  const { rows } = await client.query<PaymentRow>(
    `SELECT * FROM customer_payments WHERE company_id = $1 AND (id = ANY ($2) OR bank_deposit_id = $3)
     ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids, depositId],
  );
  const found = new Set(rows.map((payment) => payment.id));
  if (ids.some((id) => !found.has(id))) throw notFound('Payment not found');
  return rows;
}

async function requireWaiting(client: Transaction, companyId: number, payments: readonly PaymentRow[]): Promise<void> {
  const waitingIn = await findUndepositedFunds(client, companyId);
  const other = payments.find(
    (payment) => payment.voided_at || payment.bank_deposit_id || payment.deposit_to_account_id !== waitingIn,
  );
  if (other) throw badRequest(`Payment ${other.payment_number} is not waiting to be deposited any more`);
}

async function putInto(
  client: Transaction,
  companyId: number,
  depositId: number,
  payments: readonly PaymentRow[],
): Promise<void> {
  const ids = payments.map((payment) => payment.id);
  await client.query('UPDATE customer_payments SET bank_deposit_id = $1, updated_at = now() WHERE id = ANY ($2)', [
    depositId,
    ids,
  ]);
  await client.query(
    'INSERT INTO bank_deposit_items (company_id, deposit_id, payment_id) SELECT $1, $2, unnest($3::integer[])',
    [companyId, depositId, ids],
  );
}

async function takeOut(client: Transaction, payments: readonly PaymentRow[]): Promise<void> {
  const ids = payments.map((payment) => payment.id);
  await client.query('UPDATE customer_payments SET bank_deposit_id = NULL, updated_at = now() WHERE id = ANY ($1)', [
    ids,
  ]);
  await client.query('DELETE FROM bank_deposit_items WHERE payment_id = ANY ($1)', [ids]);
}

const totalOf = (payments: readonly PaymentRow[]): string =>
  centsToDecimal(payments.reduce((sum, payment) => sum + toCents(payment.deposited_amount)!, 0));

const headerOf = (deposit: DepositRow) => ({
  transaction_date: deposit.deposit_date,
  description: deposit.memo || 'Bank deposit',
  reference_number: deposit.deposit_number,
  transaction_type: 'Deposit',
});

function linesOf(deposit: DepositRow, payments: readonly PaymentRow[]): EntryLine[] {
  return [
    { account_id: deposit.bank_account_id, debit: deposit.total_amount, memo: deposit.memo },
    ...payments.map((payment) => ({
      account_id: payment.deposit_to_account_id!,
      credit: payment.deposited_amount,
      memo: [payment.payment_number, payment.payment_method, payment.reference_number].filter(Boolean).join(' '),
      entity_type: 'customer',
      entity_id: payment.customer_id,
    })),
  ];
}
