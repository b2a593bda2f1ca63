// Using vendor credits: a credit pays a bill, or the vendor pays it back. Each use has an entry of its own, so that what is left
// of a payment on the same day stays visible. Whoever uses a credit holds it first: nobody spends the same rest twice.
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { payableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { PostedEntry } from '../../../ledger/server/journal/posting.ts';
import type { UsedVendorCredit } from '../../common/vendor-credits.ts';
import { type HeldBill, holdBills, isForeign, priceAllocations } from '../payments/allocations.ts';
import { adjustBillPaid, adjustBillsPaid } from '../payments/paid-amounts.ts';
import { buildVendorCreditReliefLines, type RelievedCredit } from './credit-relief.ts';

/**
 * A row of `vendor_credits`. Amounts are decimal text and pass through `toCents` before any sum.
 * `changeRemaining` updates `remaining_amount` and `status` in place, so a held row stays in step
 * with the table for the rest of the transaction.
 */
export interface CreditRow extends RelievedCredit {
  id: number;
  vendor_id: number;
  credit_number: string | null;
  credit_date: string;
  remaining_amount: string;
  status: string;
}

/**
 * One checked entry of a payment's list: this much of this credit goes to this bill. The amount is
 * in whole cents, unlike the text in the rows.
 */
export interface CreditApplication {
  credit_id: number;
  bill_id: number;
  cents: number;
}

/**
 * Entries are posted, and goods moved, under this owner, and `deleteEntries` is given the same one
 * when a use is taken back. Keep it the same in all these places.
 */
export const creditOwner = (id: number) => ({ type: 'vendor credit', id });

/** The list `credit_applications` of a payment. */
export function readCreditApplications(value: unknown): CreditApplication[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest('credit_applications must be an array');
  return value.map((each) => {
    const fields = fieldsOf(each);
    const [credit_id, bill_id, cents] = [readId(fields.credit_id), readId(fields.bill_id), readAmount(fields.amount)];
    // Catches 0 as well as null, so an entry that would use nothing is refused too.
    if (!credit_id || !bill_id || !cents)
      throw badRequest('A credit application needs its credit, its bill and an amount');
    return { credit_id, bill_id, cents };
  });
}

/** Locks credits of the company by id. They come before payments and bills. */
export async function holdCredits(
  client: Transaction,
  companyId: number,
  ids: readonly number[],
): Promise<Map<number, CreditRow>> {
  // Sorting by id makes two transactions that need the same credits lock them in the same order,
  // so they don't block each other for good. This lock keeps out other holders but still lets rows
  // that refer to the credit by foreign key be inserted.
  const { rows } = await client.query<CreditRow>(
    'SELECT * FROM vendor_credits WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE',
    [companyId, ids],
  );
  // Counts different ids, since a payment may name a credit twice: [4, 4] finds one row and that
  // is enough. One missing id, or one of another company, refuses the whole call, which is why
  // callers may read the map without a check.
  if (rows.length < new Set(ids).size) throw notFound('Vendor credit not found');
  return new Map(rows.map((credit) => [credit.id, credit]));
}

/** Pays a part of a bill with a part of a credit. */
export async function applyVendorCreditToBill(
  client: Transaction,
  author: Author,
  creditId: number,
  billId: number,
  cents: number,
  date: string,
): Promise<UsedVendorCredit> {
  const { companyId } = author;
  // The credit is held before the bill, in the order that `holdCredits` asks for. Turning the two
  // round could deadlock with a payment that holds the same rows.
  const credit = (await holdCredits(client, companyId, [creditId])).get(creditId)!;
  const bill = (await holdBills(client, companyId, [billId])).get(billId)!;
  requireMatch(credit, bill);
  priceAllocations(new Map([[billId, bill]]), [{ bill_id: billId, cents }]);
  // Lowers what is owed to vendors, against the lines that `relieve` adds. With a credit of 110.00
  // that includes 10.00 of claimed tax, using 55.00 debits 55.00 here and credits 5.00 to the tax
  // account and 50.00 to the credit's account.
  const payable: EntryLine = {
    account_id: await payableAccount(client, companyId),
    debit: centsToDecimal(cents),
    memo: `Credit on bill ${bill.bill_number}`,
  };
  // Comes before the insert because the application stores the id of its entry;
  // `takeBackApplications` needs that id to find the entry again. This step also refuses a use
  // above what is left.
  const entry = await relieve(client, author, credit, { cents, date, type: 'Vendor Credit', line: payable });
  await client.query(
    `INSERT INTO vendor_credit_applications (company_id, credit_id, bill_id, amount, transaction_id)
     VALUES ($1, $2, $3, $4, $5)`,
    [companyId, creditId, billId, centsToDecimal(cents), entry.id],
  );
  // The application, the credit's remaining amount and the bill's paid amount all move by the same
  // cents. Taking the use back reads the application's amount to reverse the other two.
  await adjustBillPaid(client, companyId, billId, cents);
  return answerOf(credit, entry);
}

/** Records money that the vendor has paid back. */
export async function refundVendorCredit(
  client: Transaction,
  author: Author,
  creditId: number,
  body: unknown,
): Promise<UsedVendorCredit> {
  const fields = fieldsOf(body);
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('The refund must be above 0');
  // There is no fallback to today here, unlike when a credit is applied to a bill: a refund must
  // say when the money came.
  const date = readDate(fields.refund_date);
  if (!date) throw badRequest('A valid refund date is required');
  const account_id = readId(fields.deposit_to_account_id);
  if (account_id === null) throw badRequest('Please choose the account that the money went to');
  // The form is checked in full before the lock is taken, so a bad one doesn't make others wait
  // for the credit.
  const credit = (await holdCredits(client, author.companyId, [creditId])).get(creditId)!;
  const reference = readText(fields.reference_number);
  const line = { account_id, debit: centsToDecimal(cents), memo: readText(fields.memo) };
  const entry = await relieve(client, author, credit, { cents, date, type: 'Vendor Refund', line, reference });
  await client.query(
    `INSERT INTO vendor_credit_refunds (
       company_id, credit_id, refund_date, amount, payment_method, deposit_to_account_id, reference_number, memo, transaction_id
     ) VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9)`,
    [
      author.companyId,
      creditId,
      date,
      centsToDecimal(cents),
      readText(fields.payment_method),
      account_id,
      reference,
      readText(fields.memo),
      entry.id,
    ],
  );
  return answerOf(credit, entry);
}

/**
 * `cents` and the debit of `line` must be the same amount, since the lines built against it come
 * to exactly `cents`. Otherwise the entry wouldn't balance.
 */
interface Relief {
  cents: number;
  date: string;
  type: 'Vendor Credit' | 'Vendor Refund';
  /** What stands against the credit. */
  line: EntryLine;
  reference?: string | null;
}

/** Posts one use of a credit, which the caller holds, and takes it off what remains. */
async function relieve(
  client: Transaction,
  { companyId, userId, actor }: Author,
  credit: CreditRow,
  { cents, date, type, line, reference }: Relief,
): Promise<PostedEntry> {
  const left = toCents(credit.remaining_amount)!;
  const name = `Credit ${credit.credit_number ?? `#${credit.id}`}`;
  // Using exactly what is left is allowed and brings the credit to 0. The check can rely on the
  // row because the caller holds it, so no other use can lower the amount in between.
  if (cents > left) throw badRequest(`${name} has only ${formatMoney(left)} left, not ${formatMoney(cents)}`);
  const lines = [line, ...(await buildVendorCreditReliefLines(companyId, credit, cents, client, name))];
  const party = { entity_type: 'vendor', entity_id: credit.vendor_id };
  const description = type === 'Vendor Credit' ? `${name} applied` : `${name} refunded`;
  // The vendor stands on the header and on each line. A refund without a reference of its own
  // falls back to the credit's number, as applications do.
  const entry = await postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: date,
      transaction_type: type,
      reference_number: reference ?? credit.credit_number,
      description,
      owner: creditOwner(credit.id),
      ...party,
    },
    lines: lines.map((each) => ({ ...each, ...party })),
  });
  await changeRemaining(client, credit, -cents);
  auditChange(client, companyId, actor, 'vendor_credit', credit.id, 'update', `${description}: ${formatMoney(cents)}`);
  return entry;
}

/**
 * Gives back with positive cents and takes off with negative ones. The new amount is reckoned from
 * the row in memory and not in SQL, so the row must be held and current. A credit of 100.00 used
 * in full goes to 0.00 and 'applied'; taking back 30.00 makes it 30.00 and 'open' again.
 */
async function changeRemaining(client: Transaction, credit: CreditRow, cents: number): Promise<void> {
  credit.remaining_amount = centsToDecimal(toCents(credit.remaining_amount)! + cents);
  credit.status = toCents(credit.remaining_amount)! > 0 ? 'open' : 'applied';
  await client.query('UPDATE vendor_credits SET remaining_amount = $2, status = $3, updated_at = now() WHERE id = $1', [
    credit.id,
    credit.remaining_amount,
    credit.status,
  ]);
}

/** Credits are in dollars and belong to one vendor. */
function requireMatch(credit: CreditRow, bill: HeldBill): void {
  if (bill.vendor_id !== credit.vendor_id) throw badRequest(`Bill ${bill.bill_number} belongs to another vendor`);
  if (isForeign(bill))
    throw badRequest(`Bill ${bill.bill_number} is in ${bill.currency}; credits pay bills in US dollars`);
}

/** Takes back what a credit has paid on bills, or only on the one that is named. The bills owe it again. */
export async function takeBackApplications(
  client: Transaction,
  companyId: number,
  credit: CreditRow,
  applicationId: number | null = null,
): Promise<ReopenedYear[]> {
  // A null id switches the second condition off and finds all applications of the credit. With an
  // id, the credit must match as well, so a use of another credit isn't found.
  const { rows } = await client.query<{ id: number; bill_id: number; amount: string; transaction_id: number | null }>(
    `SELECT id, bill_id, amount, transaction_id FROM vendor_credit_applications
     WHERE credit_id = $1 AND ($2::integer IS NULL OR id = $2) ORDER BY id`,
    [credit.id, applicationId],
  );
  // Only a named application has to exist. A credit that was never applied passes through with
  // empty lists, as happens when an unused one is deleted.
  if (rows.length === 0 && applicationId !== null) throw notFound('This credit is not applied there');
  await holdBills(
    client,
    companyId,
    rows.map((each) => each.bill_id),
  );
  await client.query('DELETE FROM vendor_credit_applications WHERE id = ANY ($1)', [rows.map((each) => each.id)]);
  // A bill may have been paid from this credit more than once. Uses of 20.00 and 30.00 on bill 7
  // become one change of -5000 cents; without the grouping, the map below would keep only the last
  // of them.
  const byBill = Map.groupBy(rows, (each) => each.bill_id);
  const sums = [...byBill].map(([id, ofBill]) => [id, -sumCents(ofBill)] as const);
  await adjustBillsPaid(client, companyId, new Map(sums));
  await changeRemaining(client, credit, sumCents(rows));
  // Applications without an entry still give their amount back, but have nothing to delete in the
  // journal.
  const entryIds = rows.map((each) => each.transaction_id).filter((id) => id !== null);
  return deleteEntries(client, companyId, entryIds, creditOwner(credit.id));
}

/** Takes back a refund that was entered by mistake. */
export async function takeBackRefund(
  client: Transaction,
  companyId: number,
  credit: CreditRow,
  refundId: number,
): Promise<ReopenedYear[]> {
  // Deleting and reading in one statement means that a second try finds no row and stops below, so
  // the amount is given back to the credit only once.
  const { rows } = await client.query<{ amount: string; transaction_id: number | null }>(
    'DELETE FROM vendor_credit_refunds WHERE id = $1 AND credit_id = $2 RETURNING amount, transaction_id',
    [refundId, credit.id],
  );
  if (!rows[0]) throw notFound('Refund not found');
  await changeRemaining(client, credit, sumCents(rows));
  const entryIds = rows.map((each) => each.transaction_id).filter((id) => id !== null);
  return deleteEntries(client, companyId, entryIds, creditOwner(credit.id));
}

const sumCents = (rows: readonly { amount: string }[]) => rows.reduce((sum, row) => sum + toCents(row.amount)!, 0);

/**
 * Reads the row after `relieve` has changed it, so the answer shows what is left after this use.
 */
function answerOf({ id, remaining_amount, status }: CreditRow, entry: PostedEntry): UsedVendorCredit {
  return { success: true, id, transaction_id: entry.id, remaining_amount, status, reopenedYears: entry.reopenedYears };
}
