// What a sale posts: the customer owes its total, or has paid it; income, taxes and the discount stand against it.
import { postedLines } from '../../../documents/common/line-types.ts';
import { documentTaxes } from '../../../documents/common/taxes.ts';
import { dollarCents } from '../../../documents/common/totals.ts';
import type { DocumentRow, WrittenDocument } from '../../../documents/server/document-kind.ts';
import { centsToDecimal, shareCents, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { resolveSalesTaxCreditLines } from '../../../tax/server/tax-split.ts';
import { findIncomeAccounts } from '../income-accounts.ts';
import { receivableOfInvoice } from '../receivable-accounts.ts';

type Decimal = number | string | null;

export interface PostedInvoice extends PostedSale {
  ar_account_id?: number | null;
}

export interface PostedSale {
  customer_id: number | null;
  /** Of somebody who is no customer on file. */
  customer_name?: string | null;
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
  line_type?: string | null;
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
  const receivable = await receivableOfInvoice(client, companyId, invoice);
  return {
    currency: invoice.currency || 'USD',
    lines: await saleEntry(client, companyId, invoice, lines, receivable),
  };
}

/** What a document of any kind posts that sells: `debitedAccountId` gets its total. */
export function saleLines(
  client: Transaction,
  companyId: number,
  { row, lines }: WrittenDocument,
  debitedAccountId: number,
): Promise<EntryLine[]> {
  return saleEntry(client, companyId, row as DocumentRow & PostedSale, lines as PostedLine[], debitedAccountId);
}

async function saleEntry(
  client: Transaction,
  companyId: number,
  sale: PostedSale,
  lines: PostedLine[],
  debitedAccountId: number,
): Promise<EntryLine[]> {
  const moneyLines = postedLines(lines);
  await findIncomeAccounts(client, companyId, moneyLines);
  const income = moneyLines.map((line) => ({
    account_id: line.account_id!,
    cents: toCents(line.amount)!,
    memo: line.description ?? null,
  }));
  const taxes = await resolveSalesTaxCreditLines(client, companyId, documentTaxes(sale, moneyLines));
  const discounts = await discountOf(client, companyId, sale, income);

  const toDollars = (cents: number) => dollarCents(cents, sale.exchange_rate);
  const total = toDollars(toCents(sale.total_amount) ?? 0);
  const credits: Credit[] = [...income, ...taxes, ...discounts].map((line) => ({
    ...line,
    cents: toDollars(line.cents),
  }));
  settle(credits, total, income.length);
  return [{ account_id: debitedAccountId, cents: -total, memo: null }, ...credits].map((line) => ({
    account_id: line.account_id,
    debit: centsToDecimal(Math.max(-line.cents, 0)),
    credit: centsToDecimal(Math.max(line.cents, 0)),
    memo: line.memo,
    entity_type: 'customer',
    entity_id: sale.customer_id,
    entity_name: sale.customer_id ? null : sale.customer_name,
  }));
}

/** Revenue that a contract brings later is no income yet, and neither is its part of the discount. */
async function discountOf(
  client: Transaction,
  companyId: number,
  sale: PostedSale,
  income: readonly Credit[],
): Promise<Credit[]> {
  const cents = toCents(sale.discount_amount) ?? 0;
  if (cents === 0) return [];
  const deferredIds = await readDeferredRevenueAccounts(client, companyId, income);
  const sums = new Map<number | null, number>();
  for (const line of income) {
    const account = deferredIds.has(line.account_id) ? line.account_id : null;
    sums.set(account, (sums.get(account) ?? 0) + line.cents);
  }
  const parts = shareDiscount(cents, sums);
  return Promise.all(
    parts.map(async ([deferredId, part]) => ({
      account_id:
        deferredId ?? (await findOrCreateAccount(client, companyId, { name: 'Sales Discounts', type: 'Income' })),
      cents: -part,
      memo: 'Invoice discount',
    })),
  );
}

/** By what the lines of each account come to. Returned goods take no part. */
function shareDiscount(cents: number, sums: ReadonlyMap<number | null, number>): [number | null, number][] {
  const sold = [...sums].filter(([, sum]) => sum > 0);
  if (sold.length === 0) return [[null, cents]];
  let [left, rest] = [cents, sold.reduce((whole, [, sum]) => whole + sum, 0)];
  return sold.map(([account, sum]) => {
    const part = shareCents(left, sum, rest);
    left -= part;
    rest -= sum;
    return [account, part];
  });
}

async function readDeferredRevenueAccounts(
  client: Transaction,
  companyId: number,
  income: readonly Credit[],
): Promise<Set<number>> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT deferred_revenue_account_id AS id FROM revenue_contracts
     WHERE company_id = $1 AND deferred_revenue_account_id = ANY ($2)
     UNION SELECT deferred_revenue_account_id FROM performance_obligations
     WHERE company_id = $1 AND deferred_revenue_account_id = ANY ($2)`,
    [companyId, income.map((line) => line.account_id)],
  );
  return new Set(rows.map(({ id }) => id));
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
