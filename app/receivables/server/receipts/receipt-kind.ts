// Sales receipts among the kinds of documents: sales that are paid at once, so that nobody is left owing anything.
import { dollarCents } from '../../../documents/common/totals.ts';
import type { DocumentKind, WrittenDocument } from '../../../documents/server/document-kind.ts';
import { readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { findIncomeAccounts } from '../../../sales/server/income-accounts.ts';
import { saleLines } from '../../../sales/server/invoices/invoice-journal.ts';

/**
 * Tells the shared document code how sales receipts are stored, read, checked and posted. The
 * customer is optional, so a sale over the counter can go without one. The body's `tax_amount` is
 * kept apart as `typed_tax_amount`, so that `settleReceipt` can tell a typed tax from a calculated
 * one.
 */
export const receiptKind: DocumentKind = {
  type: 'sales receipt',
  tagged: null,
  table: 'sales_receipts',
  itemTable: 'sales_receipt_items',
  itemOwner: 'receipt_id',
  number: { column: 'receipt_number', prefix: 'SR-' },
  dateColumn: 'receipt_date',
  party: { column: 'customer_id', table: 'customers', type: 'customer', isOptional: true },
  columns: {
    customer_name: [readText],
    payment_method: [(value) => readText(value) ?? 'Cash'],
    deposit_account_id: [readDepositAccount],
    tax_code_id: [readId],
    typed_tax_amount: [readTypedTax, 'tax_amount'],
    notes: [readText],
  },
  itemColumns: {},
  references: { tax_code_id: 'tax_codes', deposit_account_id: 'accounts' },
  columnsOfReaders: `party.customer_name AS linked_customer_name,
    (SELECT account_name FROM accounts WHERE id = deposit_account_id) AS deposit_account_name`,
  // No balance is compared here, as the money comes with the sale.
  statusAfter: () => 'paid',
  settle: settleReceipt,
  // Holds back a receipt whose money is tied up elsewhere, either in a bank deposit or in a card
  // charge that removing the record would not undo.
  release: async (_client, _companyId, receipt) => {
    if (receipt.bank_deposit_id)
      throw badRequest(`${receipt.receipt_number} is part of a bank deposit. Take it out of the deposit first.`);
    if (receipt.gateway_provider)
      throw badRequest(
        `The card of ${receipt.receipt_number} was charged, and deleting the receipt would not pay that back. Refund it at Stripe, and record the refund as a journal entry.`,
      );
  },
  posting: {
    entryType: 'Sales Receipt',
    goods: 'sold',
    // There is no draft stage, so a receipt counts as issued from the start.
    isIssued: () => true,
    findAccounts: findIncomeAccounts,
    journalLines,
  },
};

/**
 * The account is required because the journal entry debits it. A field that is left out is refused
 * like an empty one.
 */
function readDepositAccount(value: unknown): number {
  const id = readId(value);
  if (id === null) throw badRequest('Choose where the money went — the account it was deposited into.');
  return id;
}

/**
 * Null means that no tax was typed, and the calculated one stays. A typed 0 is a value and
 * replaces it. Emptiness is tested first because a null from `readDecimal` stands for unreadable
 * text.
 */
function readTypedTax(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const tax = readDecimal(value);
  if (tax === null || tax.startsWith('-')) throw badRequest('The sales tax is not an amount');
  return tax;
}

/** A tax that was typed stands in place of the calculated one. */
async function settleReceipt(client: Transaction, _companyId: number, { row, lines }: WrittenDocument): Promise<void> {
  if (lines.length === 0) throw badRequest('Add at least one line before saving.');
  if (row.typed_tax_amount !== null) {
    // For 20.00 with a typed tax of 1.60 and no discount, 2000 + 160 - 0 gives 2160 cents, or
    // 21.60.
    const total = toCents(row.subtotal)! + toCents(row.typed_tax_amount)! - toCents(row.discount_amount)!;
    // The row in memory is changed along with the table, so that code which goes on with this
    // document sees the stored totals.
    row.tax_amount = row.typed_tax_amount;
    row.total_amount = centsToDecimal(total);
    row.base_currency_total = centsToDecimal(dollarCents(total, row.exchange_rate));
    await client.query(
      'UPDATE sales_receipts SET tax_amount = $2, total_amount = $3, base_currency_total = $4 WHERE id = $1',
      [row.id, row.tax_amount, row.total_amount, row.base_currency_total],
    );
  }
  // Comes after the typed tax, so it judges the final total. A line of 5 with a discount of 6 is
  // refused, while a total of exactly zero passes.
  if (toCents(row.total_amount)! < 0) throw badRequest('A sales receipt cannot come to less than zero');
}

/**
 * Relies on `saleLines` giving the debit of the deposit account first; the other lines are passed
 * on unchanged.
 */
async function journalLines(client: Transaction, companyId: number, receipt: WrittenDocument): Promise<EntryLine[]> {
  const { row } = receipt;
  const [deposit, ...sold] = await saleLines(client, companyId, receipt, row.deposit_account_id);
  // A fee of null also turns into 0 here, so sales without a card take this way out.
  if (Number(row.gateway_fee) === 0) return [deposit!, ...sold];
  // The fee is split off the debit and not added to it, so the entry still balances: 100.00 with a
  // fee of 3.00 debits 97.00 to the deposit account and 3.00 to the fee account.
  const deposited = toCents(deposit!.debit)! - toCents(row.gateway_fee)!;
  return [
    { ...deposit!, debit: centsToDecimal(deposited) },
    ...sold,
    { account_id: row.fee_account_id, debit: row.gateway_fee, memo: 'Processing fee' },
  ];
}
