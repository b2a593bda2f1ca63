// Taking payments and cash sales to the bank: what waited in Undeposited Funds reaches the bank account as the one amount that
// its statement will show.
import { takeNumber } from '../../../documents/server/numbers.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { type ChosenMoney, type DepositedMoney, holdMoney, putIntoDeposit, takeOutOfDeposit } from './waiting-money.ts';

/**
 * A row of `bank_deposits`. Amounts are decimal strings such as '125.50' and are turned into cents
 * before any arithmetic.
 */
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
/**
 * Ties the journal entry to its deposit. Posting, editing and deleting the entry all pass this
 * same owner, and the lookup of a deposit by its entry relies on the type text, so the two must
 * stay equal.
 */
const ownerOf = (id: number) => ({ type: 'bank deposit', id });

/**
 * The steps depend on each other: the money is held first because its amounts make the total, the
 * row is inserted next because the money and the entry's owner both need its id, and the entry is
 * posted last. All of it runs in the caller's transaction, so a refusal on the way leaves neither
 * a deposit nor an entry behind.
 */
export async function createDeposit(client: Transaction, author: Author, body: unknown): Promise<DepositRow> {
  const { companyId, userId, actor } = author;
  const { chosen, ...columns } = readDeposit(body);
  await requireOwn(client, companyId, { accounts: [columns.bank_account_id] });
  const deposit_number = await takeNumber(client, companyId, numbering, null);
  const { added } = await holdMoney(client, companyId, chosen);
  const total_amount = totalOf(added);
  const inserted = { ...columns, deposit_number, total_amount };
  const deposit = await insertRow<DepositRow>(client, 'bank_deposits', companyId, inserted);
  await putIntoDeposit(client, companyId, deposit.id, added);
  const header = { ...headerOf(deposit), owner: ownerOf(deposit.id) };
  const entry = await postEntry(client, { companyId, userId, header, lines: linesOf(deposit, added) });
  const summary = `Bank deposit ${deposit_number} of ${formatMoney(toCents(total_amount)!)} made`;
  auditChange(client, companyId, actor, 'bank_deposit', deposit.id, 'create', summary);
  // The entry's id is known only after posting, so the link back is written in a second step.
  // Returning this row gives the caller the deposit with its `transaction_id` filled in.
  return (await updateRow<DepositRow>(client, 'bank_deposits', companyId, deposit.id, { transaction_id: entry.id }))!;
}

/** `payment_ids` and `receipt_ids` are the new full set: what they leave out waits again. */
export async function changeDeposit(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<DepositRow> {
  const { companyId, actor } = author;
  const { chosen, ...columns } = readDeposit(body);
  await requireOwn(client, companyId, { accounts: [columns.bank_account_id] });
  const stored = await holdRecord<DepositRow>(client, 'bank_deposits', companyId, id, fieldsOf(body).updated_at);
  const change = {
    type: 'bank deposit',
    ids: [id],
    action: 'update',
    summary: `Bank deposit ${stored.deposit_number} changed`,
  };
  return auditPostings(client, companyId, actor, change, async () => {
    // Sorts the money by comparing the new set with what the deposit holds. With 100, 50 and 25.50
    // stored and the 50 left out of the body, `kept` has two items, `added` none and `left` the
    // 50, which makes the new total 125.50.
    const { kept, added, left } = await holdMoney(client, companyId, chosen, id);
    const money = [...kept, ...added];
    await takeOutOfDeposit(client, left);
    await putIntoDeposit(client, companyId, id, added);
    // Has to come before the entry is edited: the header and the debit line are built from the row
    // returned here, so an older row would post the old date, account and total.
    const deposit = (await updateRow<DepositRow>(client, 'bank_deposits', companyId, id, {
      ...columns,
      total_amount: totalOf(money),
      updated_at: new Date(),
    }))!;
    // The lines cover kept and added money alike, because they describe the whole deposit and not
    // just the change.
    await editEntry(client, companyId, deposit.transaction_id, headerOf(deposit), linesOf(deposit, money), ownerOf(id));
    return deposit;
  });
}

/** Takes a deposit back that never reached the bank: all of its money waits again. */
export async function deleteDeposit(client: Transaction, author: Author, id: number): Promise<DepositRow> {
  const { companyId, actor } = author;
  const deposit = await holdRecord<DepositRow>(client, 'bank_deposits', companyId, id);
  const change = {
    type: 'bank deposit',
    ids: [id],
    action: 'delete',
    summary: `Bank deposit ${deposit.deposit_number} deleted`,
  };
  return auditPostings(client, companyId, actor, change, async () => {
    // Choosing nothing puts everything that the deposit holds into `left`, so all of it is
    // released before the row is deleted.
    await takeOutOfDeposit(client, (await holdMoney(client, companyId, { payments: [], receipts: [] }, id)).left);
    await client.query('DELETE FROM bank_deposits WHERE id = $1', [id]);
    await deleteTransaction(deposit.transaction_id, companyId, { owner: ownerOf(id), client });
    return deposit;
  });
}

/**
 * Shared by creating and changing, so both follow the same rules. `chosen` is kept apart from the
 * other fields because those go straight into the table as columns.
 */
function readDeposit(body: unknown) {
  const fields = fieldsOf(body);
  const deposit_date = readDate(fields.deposit_date);
  if (!deposit_date) throw badRequest('A valid deposit date is required');
  const bank_account_id = readId(fields.bank_account_id);
  if (bank_account_id === null) throw badRequest('Please choose the bank account');
  const chosen: ChosenMoney = {
    payments: readIds(fields.payment_ids, 'Payment not found'),
    receipts: readIds(fields.receipt_ids, 'Sales receipt not found'),
  };
  // Either list may be empty, but not both: a deposit of cash sales alone is fine.
  if (chosen.payments.length + chosen.receipts.length === 0) throw badRequest('Please choose at least one payment');
  return { deposit_date, bank_account_id, memo: readText(fields.memo), chosen };
}

/**
 * A missing list counts as empty, while one unreadable id refuses the whole request instead of
 * quietly depositing less. Repeated ids are merged, so [7, 7] becomes [7] and its amount is not
 * counted twice.
 */
function readIds(value: unknown, missing: string): number[] {
  const ids = Array.isArray(value) ? value.map(readId) : [];
  if (ids.includes(null)) throw notFound(missing);
  return [...new Set(ids as number[])];
}

/**
 * Adds whole cents, so no fractions drift: '40.00' and '12.50' become 4000 + 1250 = 5250, and so
 * '52.50'.
 */
const totalOf = (money: readonly DepositedMoney[]): string =>
  centsToDecimal(money.reduce((sum, each) => sum + toCents(each.deposited_amount)!, 0));

/**
 * `||` rather than `??`, so an empty memo also falls back to 'Bank deposit'.
 */
const headerOf = (deposit: DepositRow) => ({
  transaction_date: deposit.deposit_date,
  description: deposit.memo || 'Bank deposit',
  reference_number: deposit.deposit_number,
  transaction_type: 'Deposit',
});

/**
 * One debit to the bank for the total, and one credit for each item to the account where it lay.
 * The sides balance as long as `money` is the same set that `total_amount` was summed from: 52.50
 * against 40.00 and 12.50. A sale without a customer record names no party on its line.
 */
function linesOf(deposit: DepositRow, money: readonly DepositedMoney[]): EntryLine[] {
  return [
    { account_id: deposit.bank_account_id, debit: deposit.total_amount, memo: deposit.memo },
    ...money.map((each) => ({
      account_id: each.deposit_to_account_id,
      credit: each.deposited_amount,
      memo: [each.payment_number, each.payment_method, each.reference_number].filter(Boolean).join(' '),
      entity_type: each.customer_id === null ? null : 'customer',
      entity_id: each.customer_id,
    })),
  ];
}
