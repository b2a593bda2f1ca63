// What an invoice posts: the customer owes its total; income, taxes and the discount stand against it.
import { documentTaxes } from '../../../documents/common/taxes.ts';
import { dollarCents } from '../../../documents/common/totals.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { resolveSalesTaxCreditLines } from '../../../tax/server/tax-split.ts';
import { findIncomeAccounts } from '../income-accounts.ts';
import { receivableOfInvoice } from '../receivable-accounts.ts';

type Decimal = number | string | null;

export interface PostedInvoice {
  customer_id: number | null;
  ar_account_id?: number | null;
  currency?: string | null;
  /** Units of the invoice's currency for one US dollar. */
  exchange_rate?: Decimal;
  tax_rate?: Decimal;
  tax_code_id?: number | null;
  tax_amount: Decimal;
  discount_amount: Decimal;
  total_amount: Decimal;
}

export interface PostedLine {
  description?: string | null;
  amount: Decimal;
  account_id?: number | null;
  product_id?: number | null;
  tax_rate?: Decimal;
  tax_code_id?: number | null;
}

/** Credits are above 0 here: most of an invoice's lines are. */
interface Credit {
  account_id: number;
  cents: number;
  memo: string | null;
}

/**
 * The journal lines of an invoice in US dollars, the receivable first, and the invoice's currency. Accounts that the
 * company lacks are created.
 */
export async function buildInvoiceJournalEntries(
  companyId: number,
  invoice: PostedInvoice,
  lines: PostedLine[],
  client: Transaction,
): Promise<{ lines: EntryLine[]; currency: string }> {
  const moneyLines = lines.filter((line) => toCents(line.amount));
  await findIncomeAccounts(client, companyId, moneyLines);
  const income = moneyLines.map((line) => ({
    account_id: line.account_id!,
    cents: toCents(line.amount)!,
    memo: line.description ?? null,
  }));
  const taxes = await resolveSalesTaxCreditLines(client, companyId, documentTaxes(invoice, moneyLines));
  const discounts = await discountOf(client, companyId, invoice);
  const receivable = await receivableOfInvoice(client, companyId, invoice);

  const toDollars = (cents: number) => dollarCents(cents, invoice.exchange_rate);
  const total = toDollars(toCents(invoice.total_amount) ?? 0);
  const credits: Credit[] = [...income, ...taxes, ...discounts].map((line) => ({
    ...line,
    cents: toDollars(line.cents),
  }));
  settle(credits, total, income.length);
  return {
    currency: invoice.currency || 'USD',
    lines: [{ account_id: receivable, cents: -total, memo: null }, ...credits].map((line) => ({
      account_id: line.account_id,
      debit: centsToDecimal(Math.max(-line.cents, 0)),
      credit: centsToDecimal(Math.max(line.cents, 0)),
      memo: line.memo,
      entity_type: 'customer',
      entity_id: invoice.customer_id,
    })),
  };
}

async function discountOf(client: Transaction, companyId: number, invoice: PostedInvoice): Promise<Credit[]> {
  const cents = toCents(invoice.discount_amount) ?? 0;
  if (cents === 0) return [];
  const account_id = await findOrCreateAccount(client, companyId, { name: 'Sales Discounts', type: 'Income' });
  return [{ account_id, cents: -cents, memo: 'Invoice discount' }];
}

/** Cents that converting left over go to the largest income line. */
function settle(credits: Credit[], total: number, incomeLines: number): void {
  const left = total - credits.reduce((sum, line) => sum + line.cents, 0);
  if (left === 0 || credits.length === 0) return;
  const largest = credits
    .slice(0, incomeLines || undefined)
    .reduce((found, line) => (Math.abs(line.cents) > Math.abs(found.cents) ? line : found));
  largest.cents += left;
}
