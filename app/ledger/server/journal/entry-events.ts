// What other programs hear of journal entries.
import { centsToDecimal } from '../../../frame/common/money.ts';
import { emitWebhook } from '../../../frame/server/webhooks.ts';
import type { BalancedEntry } from './entry-statements.ts';
import { debitTotal } from './journal-lines.ts';

/** Called when the entry is committed. */
export function announceEntry(id: number, { posting, lines }: BalancedEntry): void {
  const { reference_number, transaction_date, transaction_type, entity_type, entity_id } = posting.header;
  // An empty reference number or entity type is told as null and a missing type as 'General
  // Journal', just as `headerRecord` stores them. `??` keeps an `entity_id` of 0. The total counts
  // the debits alone, since the credits of a balanced entry equal them.
  emitWebhook(posting.companyId, 'transaction.created', {
    id,
    reference_number: reference_number || null,
    transaction_date,
    transaction_type: transaction_type || 'General Journal',
    entity_type: entity_type || null,
    entity_id: entity_id ?? null,
    total_amount: centsToDecimal(debitTotal(lines)),
  });
}
