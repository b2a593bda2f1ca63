// What the checks of the risk review have in common. They are rules: the same books always give the same flags.
import { addDays } from '../../../../frame/common/dates.ts';
import { formatMoney, toCents } from '../../../../frame/common/money.ts';
import type { Runner } from '../../../../frame/server/database.ts';
import type { RiskFlag } from '../../../common/risk/risk.ts';
import type { Period } from '../../account-figures.ts';

export interface CheckContext {
  client: Runner;
  companyId: number;
  window: Period;
  /** In dollars: from then on an amount is worth a look. */
  materiality: number;
}

export type Check = (context: CheckContext) => Promise<RiskFlag[]>;

/** Half a percent of a year's revenue, in round steps. */
export function materialityOf(revenue: number): number {
  const amount = Math.min(Math.max(revenue * 0.005, 1000), 50_000);
  const step = amount >= 10_000 ? 1000 : amount >= 2000 ? 500 : 100;
  return Math.floor(amount / step + 0.5) * step;
}

/** Entries on receivables, payables and cash matter earlier. */
export const controlFloor = (materiality: number): number => Math.max(500, Math.round(materiality / 5));

/** As many days as the window has, the last one included. */
export const windowOf = (asOf: string, days: number): Period => ({ from: addDays(asOf, 1 - days), to: asOf });

/** '1,234.50': sentences have no currency sign. */
export const written = (amount: number | string): string => formatMoney(toCents(amount)!, '');

const journalTypes = ['Journal Entry', 'General Journal', 'Adjusting Entry'];
export const isJournalType = (type: string | null): boolean => type === null || journalTypes.includes(type);
/** Entries without a type are general ones. */
export const isJournalSql = `(transaction_type IS NULL OR transaction_type IN (${listSql(journalTypes)}))`;
export const isTypedSql = `(transaction_type IS NULL
  OR transaction_type IN (${listSql([...journalTypes, 'Check', 'Deposit', 'Expense', 'Cash Sale', 'Transfer'])}))`;

/** Of `entry`: neither a void nor what it took back says anything. */
export const isLookedAtSql = `NOT entry.is_voided
  AND COALESCE(transaction_type, '') NOT IN ('Opening Balance', 'Year-End Close')`;

/** Of `entry`: bank lines, templates, accruals and imports make plain entries too, on any day of the week. */
export const isManualSql = `entry.owner_id IS NULL AND entry.import_batch_id IS NULL AND ${isTypedSql}
  AND NOT EXISTS (SELECT FROM pending_transactions WHERE imported_transaction_id = entry.id)
  AND NOT EXISTS (SELECT FROM accrual_postings WHERE entry.id IN (transaction_id, reversal_id))
  AND NOT EXISTS (SELECT FROM memorized_transaction_history made
    WHERE made.company_id = entry.company_id AND document_type = 'transaction' AND document_id = entry.id)`;

/** Of the line of `entry` whose larger side is the greatest. */
export const mainAccountSql = `(SELECT account_id FROM transaction_entries
  WHERE transaction_id = entry.id ORDER BY GREATEST(debit, credit) DESC, id LIMIT 1)`;

export const typeLabel = (type: string | null): string => type || 'Journal Entry';

function listSql(types: readonly string[]): string {
  return types.map((type) => `'${type}'`).join(', ');
}
