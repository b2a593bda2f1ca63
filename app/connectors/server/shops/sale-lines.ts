// What the sales of all shops have in common: accounts of their mapping, and the lines of their taxes.

import { toCents } from '../../../frame/common/money.ts';
import { readId } from '../../../frame/server/routes.ts';
import { formatTaxRate } from '../../../tax/common/tax-codes.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import { mappingIncomplete } from '../mapping/mapping-store.ts';
import {
  type ConnectorEntry,
  type ConnectorLine,
  type Fields,
  type Payout,
  type Refused,
  refuse,
} from '../runtime/connector.ts';

/** Whole cents of a decimal number or text; 0 for anything else. */
export const centsOf = (value: unknown): number =>
  typeof value === 'number' || typeof value === 'string' ? (toCents(value) ?? 0) : 0;

export const sumOf = <Item>(items: unknown, cents: (item: Item) => number): number =>
  listOf<Item>(items).reduce((sum, item) => sum + cents(item), 0);

export const listOf = <Item = Fields>(value: unknown): Item[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : [];

export const accountOf = (mapping: AccountMapping, field: string): number | null => readId(mapping[field]);

export const unmapped = (what: string, label: string): Refused =>
  refuse(mappingIncomplete, `${what}, and no account is chosen for "${label}". Choose one in the account mapping.`);

export function foreignCurrency(what: string, currency: string, baseCurrency: string): Refused | null {
  if (currency === baseCurrency) return null;
  return refuse('currency_mismatch', `${what} is in ${currency}. Only ${baseCurrency} can be recorded by itself.`);
}

export interface TaxPart {
  /** As the shop calls the tax. */
  label: string;
  /** In percent; null where the shop doesn't say. */
  rate: number | null;
  cents: number;
}

/** Lines as the sales tax report knows them. Cents that rounding has left between the parts and the whole go to the largest one. */
export function taxLines(accountId: number, cents: number, parts: readonly TaxPart[] = []): ConnectorLine[] {
  const named = parts.filter((part) => part.cents !== 0 && part.rate !== null && part.rate > 0);
  const rest = cents - named.reduce((sum, part) => sum + part.cents, 0);
  if (named.length === 0 || Math.abs(rest) > named.length)
    return [{ account_id: accountId, cents: -cents, memo: 'Sales tax - manual rate' }];
  const largest = named.reduce((most, part) => (Math.abs(part.cents) > Math.abs(most.cents) ? part : most));
  return named.map((part) => ({
    account_id: accountId,
    cents: -(part.cents + (part === largest ? rest : 0)),
    memo: `Sales tax - ${part.label || 'Tax'} ${formatTaxRate(part.rate!)}%`,
  }));
}

/** The same parts for a smaller amount of the same sale, such as a refund that doesn't say what it is for. */
export const shareOfTaxes = (parts: readonly TaxPart[], share: (cents: number) => number): TaxPart[] =>
  parts.map((part) => ({ ...part, cents: share(part.cents) }));

/** A payout that failed had left the clearing account, and came back: both are in the bank's statement. */
export function payoutEntries(
  named: Pick<ConnectorEntry, 'external_id' | 'date' | 'reference' | 'memo'>,
  payout: Payout,
  isBack: boolean,
): ConnectorEntry[] {
  const common = { ...named, transaction_type: 'Deposit' };
  const sent: ConnectorEntry = { ...common, external_type: 'payout', lines: [], payout };
  if (!isBack) return [sent];
  const { bankAccountId, clearingAccountId, netCents } = payout;
  const lines = [
    { account_id: clearingAccountId, cents: netCents },
    { account_id: bankAccountId, cents: -netCents },
  ];
  return [sent, { ...common, external_type: 'payout_failure', memo: `${named.memo} came back`, lines }];
}
