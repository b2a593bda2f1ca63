// What the payment form asks for: one vendor is paid, with the credits that are open and with money, in one transaction.
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { SavedBillPayment } from '../../common/bill-payments.ts';
import { applyVendorCreditToBill, holdCredits, readCreditApplications } from '../credits/credit-uses.ts';
import { holdBills, readAllocations } from './allocations.ts';
import { paidFrom, payBills, readPaymentHeader } from './bill-payments.ts';

/**
 * Reads a payment form, checks it against the vendor and the bills, then uses the credits and
 * posts the money. Bills may be paid by credits, by cash or by both, and cash beyond the bills
 * stays with the vendor as unapplied. The checks on the vendor, the amounts and the bills' owner
 * come before the first credit is used. Years that were reopened on either path are gathered into
 * one answer.
 */
export async function recordBillPayment(client: Transaction, author: Author, body: unknown): Promise<SavedBillPayment> {
  const fields = fieldsOf(body);
  const vendorId = readId(fields.vendor_id) ?? 0;
  await requireOwn(client, author.companyId, { vendors: [vendorId] });
  const allocations = readAllocations(fields.allocations);
  const credits = readCreditApplications(fields.credit_applications);
  const allocated = allocations.reduce((sum, each) => sum + each.cents, 0);
  // An empty amount means exactly what the bills get. With 10000 cents allocated, an amount of
  // $120.00 leaves 2000 for later, while $80.00 is refused below.
  const cash = isEmptyField(fields.amount) ? allocated : toCents(fields.amount as string);
  if (cash === null || cash < 0) throw badRequest('The amount that is paid is not a number above 0');
  if (cash < allocated)
    throw badRequest(`${formatMoney(allocated)} are put on bills, more than the ${formatMoney(cash)} paid`);
  // Zero cash is fine as long as credits pay something.
  if (cash === 0 && credits.length === 0) throw badRequest('Please enter the amount that is paid');

  const header = readPaymentHeader(body);
  // All locks of the payment at once, in their order: each credit takes its own again.
  if (credits.length > 0)
    await holdCredits(
      client,
      author.companyId,
      credits.map((each) => each.credit_id),
    );
  // Bills paid by cash and those paid by credits are checked in one call, so a bill of another
  // vendor stops the payment before a credit is used.
  await requireBillsOf(
    client,
    author.companyId,
    vendorId,
    [...allocations, ...credits].map((each) => each.bill_id),
  );
  const reopenedYears: ReopenedYear[] = [];
  for (const { credit_id, bill_id, cents } of credits) {
    const used = await applyVendorCreditToBill(client, author, credit_id, bill_id, cents, header.payment_date);
    reopenedYears.push(...used.reopenedYears);
  }
  const credits_applied = centsToNumber(credits.reduce((sum, each) => sum + each.cents, 0));
  const noPayment = { id: null, transaction_id: null, unapplied_amount: 0, credits_applied };
  // With credits alone no payment entry is posted, so both ids stay null.
  if (cash === 0) return { ...noPayment, reopenedYears };
  const payment = await payBills(client, author, {
    ...header,
    payment_account_id: paidFrom(header),
    print_later: fields.print_later === true,
    allocations,
    rest: { vendor_id: vendorId, cents: cash - allocated },
  });
  // The entry's id doubles as the payment's id, as a payment has no other record.
  return {
    id: payment.transactionId,
    transaction_id: payment.transactionId,
    unapplied_amount: centsToNumber(cash - allocated),
    credits_applied,
    reopenedYears: [...reopenedYears, ...payment.reopenedYears],
  };
}

async function requireBillsOf(
  client: Transaction,
  companyId: number,
  vendorId: number,
  billIds: readonly number[],
): Promise<void> {
  const bills = await holdBills(client, companyId, billIds);
  // One foreign bill is enough to refuse everything; the message names the first one found.
  const stranger = bills.values().find((bill) => bill.vendor_id !== vendorId);
  if (stranger) throw badRequest(`Bill ${stranger.bill_number} belongs to another vendor`);
}
