// Money that the company pays back from an account of its own, such as by check. It uses up a credit of the customer or money
// that they had paid too much, so that nobody gets it twice.
import { takeNumber } from '../../../documents/server/numbers.ts';
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { receivableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import type { CustomerRefund } from '../../common/refunds.ts';

const numbering = { type: 'refund', table: 'customer_refunds', number: { column: 'refund_number', prefix: 'REF-' } };
/**
 * Posting and deleting must name the same owner for the entry, so both take it from here.
 */
const ownerOf = (id: number) => ({ type: 'refund', id });

/**
 * A stored row of customer_refunds. The two names left out come from the joins in listSql.
 */
interface RefundRow extends Omit<CustomerRefund, 'customer_name' | 'refund_account_name' | 'created_at'> {
  company_id: number;
  updated_at: null;
}

/**
 * Everything runs on the caller's transaction: the credit or payment is lowered first, then the
 * refund and its entry are written, and a failure at any step has to undo the lot. The caller must
 * therefore not commit after a throw.
 */
export async function createCustomerRefund(
  client: Transaction,
  author: Author,
  customerId: number,
  body: unknown,
): Promise<{ id: number; refund: RefundRow; reopenedYears: ReopenedYear[] }> {
  const { companyId, userId, actor } = author;
  const columns = readRefund(fieldsOf(body));
  const cents = toCents(columns.refund_amount)!;
  await requireOwn(client, companyId, { customers: [customerId], accounts: [columns.refund_from_account_id] });
  const refund_number = await takeNumber(client, companyId, numbering, null);
  const used = await useUp(client, companyId, customerId, cents, columns);
  // The order of the spreads matters: used overwrites the credit_id and payment_id of the body
  // with the source that really paid. Without it, a refund with no choice would store neither, and
  // deleting it could not give the money back.
  const inserted = { ...columns, ...used, customer_id: customerId, refund_number, created_by: userId };
  const refund = await insertRow<RefundRow>(client, 'customer_refunds', companyId, inserted);
  const memo = refund.memo ?? refund.refund_reason ?? `Refund ${refund_number}`;
  const party = { memo, entity_type: 'customer', entity_id: customerId };
  // A refund of 50.00 debits receivables with 50.00, which uses up what the customer had to their
  // credit there, and credits the account it was paid from with 50.00. Both lines take the one
  // stored amount, so they balance.
  const entry = await postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: refund.refund_date,
      description: memo,
      reference_number: refund.check_number ?? refund_number,
      transaction_type: 'Customer Refund',
      entity_type: 'customer',
      entity_id: customerId,
      owner: ownerOf(refund.id),
    },
    lines: [
      { account_id: await receivableAccount(client, companyId), debit: refund.refund_amount, ...party },
      { account_id: refund.refund_from_account_id, credit: refund.refund_amount, ...party },
    ],
  });
  // The entry needs the refund's id for its owner and the refund needs the entry's id, so the link
  // is written last. The row from insertRow is older than this, hence the transaction_id added to
  // the result.
  await client.query('UPDATE customer_refunds SET transaction_id = $2 WHERE id = $1', [refund.id, entry.id]);
  const summary = `Refund ${refund_number} of ${formatMoney(cents)} paid`;
  auditChange(client, companyId, actor, 'refund', refund.id, 'create', summary);
  return { id: refund.id, refund: { ...refund, transaction_id: entry.id }, reopenedYears: entry.reopenedYears };
}

/**
 * Turns the body into columns or refuses it. Date, amount and account are required; credit_id and
 * payment_id may both be null, which leaves the choice to useUp.
 */
function readRefund(fields: Record<string, unknown>) {
  const refund_date = readDate(fields.refund_date);
  if (!refund_date) throw badRequest('A valid refund date is required');
  const cents = readAmount(fields.refund_amount);
  if (cents === null) throw badRequest('The refund must be above 0');
  const refund_from_account_id = readId(fields.refund_from_account_id);
  if (refund_from_account_id === null) throw badRequest('Please choose the account that the refund is paid from');
  return {
    refund_date,
    refund_amount: centsToDecimal(cents),
    refund_from_account_id,
    refund_method: readText(fields.refund_method),
    credit_id: readId(fields.credit_id),
    payment_id: readId(fields.payment_id),
    refund_reason: readText(fields.refund_reason),
    check_number: readText(fields.check_number),
    memo: readText(fields.memo),
  };
}

/** A payment that still waits for the bank brings less there when it was paid back out of the same cash. */
const waitsIn = (account: string, cents: string) =>
  `CASE WHEN deposit_to_account_id = ${account} AND bank_deposit_id IS NULL AND deposited_amount >= ${cents} THEN ${cents}::numeric ELSE 0 END`;

/**
 * Which source pays: useUp refuses a body that names both, and findUnused fills one and leaves the
 * other null.
 */
interface Unused {
  credit_id: number | null;
  payment_id: number | null;
}

/**
 * Takes the money from the chosen credit or payment; without a choice, from the smallest one that has enough left. What came
 * in later could not be paid back yet.
 */
async function useUp(
  client: Transaction,
  companyId: number,
  customerId: number,
  cents: number,
  chosen: Unused & { refund_from_account_id: number; refund_date: string },
): Promise<Unused> {
  if (chosen.credit_id && chosen.payment_id)
    throw badRequest('Choose either the credit or the payment that is refunded');
  const { credit_id, payment_id, refund_date: day } = chosen;
  // A chosen source isn't looked up first; the conditions of the UPDATE below decide whether it
  // will do.
  const source =
    credit_id || payment_id ? { credit_id, payment_id } : await findUnused(client, companyId, customerId, cents, day);
  const amount = centsToDecimal(cents);
  // Check and subtraction are one statement, so two refunds at once cannot both take the same
  // money. On the right of SET the old balance counts: a credit of 80.00 refunded by 30.00 stays
  // open with 50.00, and one refunded by 80.00 becomes applied with 0. A payment of 100.00 waiting
  // in account 7 and refunded by 30.00 from account 7 has its deposited_amount lowered to 70.00;
  // paid from account 8, only unapplied_amount falls.
  const { rowCount } = source.credit_id
    ? await client.query(
        `UPDATE customer_credits SET remaining_balance = remaining_balance - $4, updated_at = now(),
           status = CASE WHEN remaining_balance > $4 THEN 'open' ELSE 'applied' END
         WHERE id = $1 AND company_id = $2 AND customer_id = $3 AND remaining_balance >= $4 AND credit_date <= $5`,
        [source.credit_id, companyId, customerId, amount, day],
      )
    : await client.query(
        `UPDATE customer_payments SET unapplied_amount = unapplied_amount - $4, updated_at = now(),
           deposited_amount = deposited_amount - ${waitsIn('$5', '$4')},
           withdrawn_amount = withdrawn_amount + ${waitsIn('$5', '$4')}
         WHERE id = $1 AND company_id = $2 AND customer_id = $3 AND unapplied_amount >= $4 AND voided_at IS NULL
           AND payment_date <= $6`,
        [source.payment_id, companyId, customerId, amount, chosen.refund_from_account_id, day],
      );
  // No row changed: too little is left, the money is dated after the refund, it belongs to another
  // customer, or the payment is voided. The one message covers them all.
  if (rowCount === 0)
    throw badRequest(
      `Less than ${formatMoney(cents)} was left by ${formatDateOnPaper(day)} of what you want to refund`,
    );
  return source;
}

async function findUnused(
  client: Transaction,
  companyId: number,
  customerId: number,
  cents: number,
  day: string,
): Promise<Unused> {
  // One source must cover the whole amount; several are never added up. With 20.00, 50.00 and
  // 80.00 unused, a refund of 40.00 takes the 50.00. On a tie the credit wins, because nulls sort
  // last in credit_id. Nothing is locked here, so useUp's UPDATE checks the balance once more.
  const { rows } = await client.query<Unused>(
    `SELECT credit_id, payment_id FROM (
       SELECT id AS credit_id, NULL::integer AS payment_id, remaining_balance AS unused FROM customer_credits
       WHERE company_id = $1 AND customer_id = $2 AND status IS DISTINCT FROM 'voided' AND credit_date <= $4
       UNION ALL
       SELECT NULL, id, unapplied_amount FROM customer_payments
       WHERE company_id = $1 AND customer_id = $2 AND voided_at IS NULL AND payment_date <= $4
     ) money WHERE unused >= $3 ORDER BY unused, credit_id, payment_id LIMIT 1`,
    [companyId, customerId, centsToDecimal(cents), day],
  );
  if (rows[0]) return rows[0];
  throw badRequest(
    `This customer had no credit or unused payment of ${formatMoney(cents)} by ${formatDateOnPaper(day)}. For returned goods, write a credit memo first.`,
  );
}

/** Takes back a refund that was entered by mistake: the customer has the money to their credit again. */
export async function deleteCustomerRefund(
  client: Transaction,
  { companyId, actor }: Author,
  id: number,
): Promise<ReopenedYear[]> {
  const refund = await holdRecord<RefundRow & { updated_at: null }>(client, 'customer_refunds', companyId, id);
  const summary = `Refund ${refund.refund_number} deleted`;
  // A refund has one source, and the other id is null. The first UPDATE then matches no row for a
  // refund of a payment, and putBack returns at once for a refund of a credit, so neither needs a
  // branch here.
  return auditPostings(client, companyId, actor, { type: 'refund', ids: [id], action: 'delete', summary }, async () => {
    await client.query(
      `UPDATE customer_credits SET remaining_balance = remaining_balance + $2, status = 'open', updated_at = now() WHERE id = $1`,
      [refund.credit_id, refund.refund_amount],
    );
    await putBack(client, refund);
    await client.query('DELETE FROM customer_refunds WHERE id = $1', [id]);
    return deleteTransaction(refund.transaction_id!, companyId, { owner: ownerOf(id), client });
  });
}

/**
 * Undoes what useUp did to a payment. The refund doesn't record whether it lowered the waiting
 * cash, so that is judged from the payment: the same account, and at least this much withdrawn. A
 * refund of 30.00 from that account raises deposited_amount from 70.00 to 100.00 and lowers
 * withdrawn_amount by 30.00; from another account only unapplied_amount grows, even when the
 * payment is already in a bank deposit.
 */
async function putBack(client: Transaction, refund: RefundRow): Promise<void> {
  const { payment_id, refund_amount, refund_from_account_id } = refund;
  if (payment_id === null) return;
  const cameFromCash = '(deposit_to_account_id = $3 AND withdrawn_amount >= $2)';
  const { rowCount } = await client.query(
    `UPDATE customer_payments SET unapplied_amount = unapplied_amount + $2, updated_at = now(),
       deposited_amount = deposited_amount + CASE WHEN ${cameFromCash} THEN $2::numeric ELSE 0 END,
       withdrawn_amount = withdrawn_amount - CASE WHEN ${cameFromCash} THEN $2::numeric ELSE 0 END
     WHERE id = $1 AND (bank_deposit_id IS NULL OR NOT ${cameFromCash})`,
    [payment_id, refund_amount, refund_from_account_id],
  );
  // Its deposit was made without this money, which nobody could take to the bank any more.
  if (rowCount === 0)
    throw new Refusal(409, 'The payment was taken to the bank since. Take it out of its deposit first.');
}

const listSql = `SELECT refund.*, customer_name, account_name AS refund_account_name
  FROM customer_refunds refund JOIN customers customer ON customer.id = refund.customer_id
    JOIN accounts account ON account.id = refund_from_account_id`;

export async function listCustomerRefunds(companyId: number): Promise<CustomerRefund[]> {
  const { rows } = await database.query<CustomerRefund>(
    `${listSql} WHERE refund.company_id = $1 ORDER BY refund_date DESC, refund.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Another company's refund is answered as not found, like an id that doesn't exist.
 */
export async function readCustomerRefund(companyId: number, id: number): Promise<CustomerRefund> {
  const { rows } = await database.query<CustomerRefund>(`${listSql} WHERE refund.company_id = $1 AND refund.id = $2`, [
    companyId,
    id,
  ]);
  if (!rows[0]) throw notFound('Refund not found');
  return rows[0];
}
