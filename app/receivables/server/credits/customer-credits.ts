// Credit memos: what the company owes a customer for a return, an allowance or a billing error. The memo itself takes the
// amount off the customer's receivable; applying it later only says which invoice is paid by it, and posts nothing.
import { takeNumber } from '../../../documents/server/numbers.ts';
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { receivableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import { getOrCreateSalesReturnsAccount } from '../../../sales/server/receivable-accounts.ts';
import { getTaxCodeTotalRate, resolveSalesTaxCreditLines } from '../../../tax/server/tax-split.ts';
import {
  type Application,
  dollarsOf,
  holdInvoices,
  openCents,
  priceApplications,
  readLiveApplications,
  requirePayable,
  reverseApplications,
  storeApplications,
} from '../payments/applications.ts';

/**
 * Amounts come from the database as decimal strings and go through toCents before they are added
 * or compared. `credit_amount` is `subtotal` plus `tax_amount` and stays as written, while
 * `remaining_balance` goes down as the credit is used.
 */
interface CreditRow {
  id: number;
  company_id: number;
  customer_id: number;
  credit_number: string;
  credit_date: string;
  subtotal: string;
  tax_amount: string;
  credit_amount: string;
  remaining_balance: string;
  status: string | null;
  reason: string | null;
  tax_code_id: number | null;
  transaction_id: number | null;
  updated_at: Date;
}

export interface SavedCredit {
  id: number;
  credit_number: string;
  message: string;
  reopenedYears: ReopenedYear[];
}

/**
 * Tells takeNumber where credit numbers are kept and how they begin. The first one of a company is
 * CM-0001.
 */
const numbering = {
  type: 'credit',
  table: 'customer_credits',
  number: { column: 'credit_number', prefix: 'CM-' },
};
/**
 * Marks applications as paid by a credit. Storing, reading and reversing must all use it, or a
 * void would not find what was applied. `as const` keeps the column name a literal type.
 */
const payerOf = (id: number) => ({ column: 'credit_id', id }) as const;

/** Writes a credit memo. With an invoice it pays as much of that as it can, the rest is held for later. */
export async function createCredit(
  client: Transaction,
  author: Author,
  customerId: number,
  body: unknown,
): Promise<SavedCredit> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const columns = readCredit(fields);
  const invoiceId = readId(fields.invoice_id);
  // Checked before anything is written, so a credit cannot be put on a customer of another
  // company.
  await requireOwn(client, companyId, { customers: [customerId] });
  const percent = await getTaxCodeTotalRate(client, companyId, columns.tax_code_id);
  const subtotal = toCents(columns.subtotal)!;
  // The amount in the body is without tax. 100.00 at 8.25 percent gives 8.25 of tax, and the memo
  // is written over 108.25.
  const tax = sumPercentages([{ cents: subtotal, percent }]);
  const amount = centsToDecimal(subtotal + tax);
  const credit_number = await takeNumber(client, companyId, numbering, null);
  const credit = await insertRow<CreditRow>(client, 'customer_credits', companyId, {
    ...columns,
    // A code that the company doesn't have leaves the credit tax-free.
    tax_code_id: percent > 0 ? columns.tax_code_id : null,
    customer_id: customerId,
    credit_number,
    tax_amount: centsToDecimal(tax),
    credit_amount: amount,
    remaining_balance: amount,
    created_by: userId,
  });
  // This lowers the balance in the table, while `credit` keeps the values it was inserted with.
  // That does no harm to postCredit, which works with the full amounts: the entry is the same
  // whether or not an invoice was paid.
  const applied = invoiceId === null ? 0 : await payWhatIsOwed(client, credit, invoiceId);
  const reopenedYears = await postCredit(client, userId, credit);
  const summary = `Credit memo ${credit_number} of ${formatMoney(subtotal + tax)} written`;
  auditChange(client, companyId, actor, 'credit', credit.id, 'create', summary);
  const paid = applied > 0 ? `, ${formatMoney(applied)} of it applied to the invoice` : '';
  return { id: credit.id, credit_number, message: `Credit memo ${credit_number} created${paid}`, reopenedYears };
}

/**
 * Stops at the first field that is missing or invalid, before a number is taken or a row written.
 * Amount, date and reason are required, the rest may be empty.
 */
function readCredit(fields: Record<string, unknown>) {
  const cents = readAmount(fields.credit_amount);
  if (cents === null) throw badRequest('Please enter a valid credit amount');
  const credit_date = readDate(fields.credit_date);
  if (!credit_date) throw badRequest('A valid credit date is required');
  const reason = readText(fields.reason);
  if (!reason) throw badRequest('Please enter a reason for the credit');
  return {
    subtotal: centsToDecimal(cents),
    credit_date,
    reason,
    reason_code: readText(fields.reason_code),
    notes: readText(fields.notes),
    tax_code_id: readId(fields.tax_code_id),
  };
}

/**
 * Posts the memo as one entry: sales returns and the tax accounts are debited, the receivable is
 * credited. For 100.00 with two taxes that is 100.00 + 6.25 + 2.00 against 108.25.
 */
async function postCredit(client: Transaction, userId: number | null, credit: CreditRow): Promise<ReopenedYear[]> {
  const { company_id: companyId, customer_id: entity_id, reason: memo } = credit;
  const party = { entity_type: 'customer', entity_id };
  // The credit stores its tax as one sum, and the split into accounts is made here. The parts have
  // to add up to that sum, or debits and credits would differ.
  const taxes = [{ taxCodeId: credit.tax_code_id, cents: toCents(credit.tax_amount)! }];
  const lines = [
    { account_id: await getOrCreateSalesReturnsAccount(companyId, client), debit: credit.subtotal, memo, ...party },
    ...(await resolveSalesTaxCreditLines(client, companyId, taxes)).map((line) => ({
      account_id: line.account_id,
      debit: centsToDecimal(line.cents),
      memo: line.memo,
      ...party,
    })),
    { account_id: await receivableAccount(client, companyId), credit: credit.credit_amount, memo, ...party },
  ];
  // `owner` ties the entry to the credit. voidCredit names the same type and id when it has the
  // entry reversed.
  const header = {
    transaction_date: credit.credit_date,
    description: memo,
    reference_number: credit.credit_number,
    transaction_type: 'Credit Memo',
    ...party,
    owner: { type: 'credit', id: credit.id },
  };
  const entry = await postEntry(client, { companyId, userId, header, lines });
  // voidCredit needs this id to find the entry, so it is stored in the same transaction as the
  // posting.
  await client.query('UPDATE customer_credits SET transaction_id = $2 WHERE id = $1', [credit.id, entry.id]);
  return entry.reopenedYears;
}

/** Pays an invoice with as much of the credit as both allow. Answers the cents used. */
async function payWhatIsOwed(client: Transaction, credit: CreditRow, invoiceId: number): Promise<number> {
  // The invoice is held before its open amount is read, because the amount to apply is worked out
  // from it.
  const invoices = await holdInvoices(client, credit.company_id, [invoiceId]);
  const invoice = invoices.get(invoiceId);
  if (!invoice) throw notFound('Invoice not found');
  // Units of the invoice's currency per dollar. A rate that is missing or zero counts as 1, as for
  // an invoice in dollars.
  const rate = Number(invoice.exchange_rate) || 1;
  // Turns the credit's dollars into the invoice's currency. Rounding down keeps the result from
  // being worth more than the credit: 10.01 dollars at 0.9 are 900.9 cents, of which 900 can be
  // used.
  const available = Math.floor(toCents(credit.remaining_balance)! * rate);
  const cents = Math.min(openCents(invoice), available);
  // An invoice with nothing open is no error here: the credit is written all the same and held for
  // later. The application gets the date of the credit, not today's.
  return cents > 0 ? useCredit(client, credit, { invoice_id: invoiceId, cents }, credit.credit_date) : 0;
}

/** Uses a part of a credit on one of the customer's invoices, never more than both have left. */
export async function applyCredit(
  client: Transaction,
  author: Author,
  customerId: number,
  creditId: number,
  body: unknown,
): Promise<{ id: number; message: string }> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  const invoiceId = readId(fields.invoice_id);
  // In the currency of the invoice. useCredit works out what it costs the credit in dollars.
  const cents = readAmount(fields.amount_applied);
  if (invoiceId === null || cents === null) throw badRequest('Please select an invoice and enter a valid amount');
  // Held before its balance is compared, so that two calls at the same time cannot spend the same
  // money. Of two requests for 50.00 out of 78.25 the second is refused.
  const credit = await holdCredit(client, companyId, customerId, creditId);
  const used = await useCredit(client, credit, { invoice_id: invoiceId, cents }, todayLocal());
  const summary = `${formatMoney(used)} of credit memo ${credit.credit_number} applied`;
  auditChange(client, companyId, actor, 'credit', creditId, 'apply', summary);
  return { id: creditId, message: summary };
}

/**
 * The one place where a credit is spent, both when it is written and when it is applied later. It
 * checks the invoice and the balance before it stores anything, and answers the dollar cents used,
 * which can differ from the cents asked for when the invoice is in another currency.
 */
async function useCredit(
  client: Transaction,
  credit: CreditRow,
  application: Application,
  day: string,
): Promise<number> {
  const { id, company_id: companyId, customer_id: customerId } = credit;
  const invoices = await holdInvoices(client, companyId, [application.invoice_id]);
  requirePayable(invoices, customerId, [application]);
  // Prices the application in dollars, since the balance of the credit is in dollars while the
  // amount asked for is in the invoice's currency.
  const priced = await priceApplications(client, invoices, [application]);
  const dollars = dollarsOf(priced);
  const left = toCents(credit.remaining_balance)! - dollars;
  // `left` is below zero here, so adding `dollars` back gives the balance before the attempt:
  // 78.25 - 78.26 = -0.01, and the message says $78.25.
  if (left < 0)
    throw badRequest(
      `Credit memo ${credit.credit_number} has ${formatMoney(left + dollars)} left, less than was asked for`,
    );
  await storeApplications(client, companyId, payerOf(id), priced, day);
  // Exactly zero makes the credit 'applied'; a single cent left keeps it 'open'. Balance and
  // status change in one statement, so they cannot disagree.
  await client.query(
    'UPDATE customer_credits SET remaining_balance = $2, status = $3, updated_at = now() WHERE id = $1',
    [id, centsToDecimal(left), left > 0 ? 'open' : 'applied'],
  );
  return dollars;
}

/** Takes a credit back: it stays on record, its entry is reversed, and its invoices are owed again. */
export async function voidCredit(
  client: Transaction,
  author: Author,
  customerId: number,
  creditId: number,
  body: unknown,
): Promise<SavedCredit> {
  const { companyId, userId, actor } = author;
  // Refuses a credit that is voided already, so its entry cannot be reversed twice.
  const credit = await holdCredit(client, companyId, customerId, creditId);
  const { credit_number } = credit;
  // Read before anything is reversed, since both the check below and the reversal need the
  // applications as they stand.
  const live = await readLiveApplications(client, payerOf(creditId));
  // What is left plus what invoices got must make up the whole credit. 108.25 with 0 left and
  // 30.00 + 50.00 + 28.25 applied passes. If 58.25 were left and 30.00 applied, 20.00 would have
  // gone elsewhere, and the void is refused.
  if (toCents(credit.credit_amount)! > toCents(credit.remaining_balance)! + dollarsOf(live))
    throw badRequest(`Part of credit memo ${credit_number} was paid out to the customer, so it cannot be voided`);
  const message = `Credit ${credit_number} voided`;
  const change = { type: 'credit', ids: [creditId], action: 'void', summary: message };
  // The reversal runs inside auditPostings, which gets the description of the change along with
  // it. Everything that touches invoices or the ledger belongs in this callback.
  return auditPostings(client, companyId, actor, change, async () => {
    const ids = live.map((each) => each.invoice_id);
    // The invoices are held before their applications are reversed, as their open amounts go up
    // again. A credit that was never applied gives an empty list.
    const invoices = await holdInvoices(client, companyId, ids);
    await reverseApplications(client, companyId, payerOf(creditId), invoices, live);
    // The balance goes to 0 and is not restored, so the credit cannot be used again.
    // `credit_amount` stays as the record of what was written.
    await client.query(
      `UPDATE customer_credits SET status = 'voided', remaining_balance = 0, void_reason = $2, voided_at = now(), updated_at = now()
       WHERE id = $1`,
      [creditId, readText(fieldsOf(body).void_reason)],
    );
    const owner = { type: 'credit', id: creditId };
    // The entry id can be relied on because createCredit posts the entry and stores its id before
    // it answers.
    const { reopenedYears } = await voidEntry(client, companyId, userId, credit.transaction_id!, owner);
    return { id: creditId, credit_number, message, reopenedYears };
  });
}

/**
 * Both applying and voiding start here, so the checks on customer and status are made in one
 * place.
 */
async function holdCredit(
  client: Transaction,
  companyId: number,
  customerId: number,
  creditId: number,
): Promise<CreditRow> {
  const credit = await holdRecord<CreditRow>(client, 'customer_credits', companyId, creditId);
  // A credit of another customer gets the same answer as one that does not exist, so the customer
  // in the path has to be the right one.
  if (credit.customer_id !== customerId) throw notFound('Credit not found');
  if (credit.status === 'voided') throw badRequest(`Credit memo ${credit.credit_number} was voided already`);
  return credit;
}
