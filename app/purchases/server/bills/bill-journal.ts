// What a bill posts: the company owes its total; costs, goods and taxes stand against it, and the vendor's discount.

import { postedLines } from '../../../documents/common/line-types.ts';
import { documentTaxes, type TaxedDocument } from '../../../documents/common/taxes.ts';
import { dollarCents } from '../../../documents/common/totals.ts';
import type { DocumentLine, DocumentRow, WrittenDocument } from '../../../documents/server/document-kind.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { GoodsLine } from '../../../inventory/server/costing/document-goods.ts';
import { payableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { CodeTax } from '../../../tax/common/tax-split.ts';
import { getOrCreatePurchaseDiscountAccount } from '../../../tax/server/tax-accounts.ts';
import { resolveBillTaxDebitLines } from '../../../tax/server/tax-split.ts';

/** Debits are above 0 here: most of a bill's lines are. */
interface Debit {
  account_id: number;
  cents: number;
  memo: string | null;
}

/** The journal lines in US dollars, the payable first. */
export async function billJournalLines(
  client: Transaction,
  companyId: number,
  { row, lines }: WrittenDocument,
): Promise<EntryLine[]> {
  const { totalCents, discountCents, lineCents, taxes } = inDollars(row, lines);
  const costs = postedLines(lines).map((line): Debit => {
    return { account_id: line.account_id!, cents: lineCents[lines.indexOf(line)]!, memo: line.description };
  });
  const debits: Debit[] = [...costs, ...(await resolveBillTaxDebitLines(client, companyId, taxes))];
  if (discountCents !== 0) {
    const account_id = await getOrCreatePurchaseDiscountAccount(client, companyId);
    debits.push({ account_id, cents: -discountCents, memo: 'Purchase discount' });
  }
  const payable = { account_id: await payableAccount(client, companyId), cents: -totalCents, memo: null };
  // It would owe nothing, and be paid all the same.
  if (costs.some((cost) => cost.account_id === payable.account_id))
    throw badRequest('A line of a bill cannot go to the account of what vendors are owed. Choose what was bought.');
  return [payable, ...debits].map(({ account_id, cents, memo }) => ({
    account_id,
    debit: centsToDecimal(Math.max(cents, 0)),
    credit: centsToDecimal(Math.max(-cents, 0)),
    memo,
    entity_type: 'vendor',
    entity_id: row.vendor_id,
  }));
}

/** What goods cost in the books, which is what they are worth in stock. */
export function billGoodsLines({ row, lines }: WrittenDocument): GoodsLine[] {
  const { lineCents } = inDollars(row, lines);
  return lines.map(({ product_id, quantity }, index) => {
    return { product_id, quantity, amount: centsToDecimal(lineCents[index]!) };
  });
}

interface DollarBill {
  totalCents: number;
  discountCents: number;
  lineCents: number[];
  taxes: CodeTax[];
}

/**
 * Cents that converting left over go to the largest line, if possible to none with a product: goods that were sold already
 * keep their cost when another line changes.
 */
function inDollars(row: DocumentRow, lines: readonly DocumentLine[]): DollarBill {
  const toDollars = (amount: string | null) => dollarCents(toCents(amount) ?? 0, row.exchange_rate);
  const totalCents = toCents(row.base_currency_total) ?? toDollars(row.total_amount);
  const discountCents = toDollars(row.discount_amount);
  const lineCents = lines.map((line) => toDollars(line.amount));
  const taxes = documentTaxes(row as unknown as TaxedDocument, lines).map((tax) => ({
    ...tax,
    cents: dollarCents(tax.cents, row.exchange_rate),
  }));
  const left = [...lineCents, ...taxes.map((tax) => tax.cents)].reduce(
    (rest, cents) => rest - cents,
    totalCents + discountCents,
  );
  const places = [...lines.keys()].filter((index) => lineCents[index] !== 0);
  const free = places.filter((index) => lines[index]!.product_id === null);
  const [largest] = (free.length > 0 ? free : places).sort((a, b) => Math.abs(lineCents[b]!) - Math.abs(lineCents[a]!));
  if (largest !== undefined) lineCents[largest]! += left;
  return { totalCents, discountCents, lineCents, taxes };
}
