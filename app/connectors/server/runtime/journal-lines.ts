/*
 * Splits signed cents into the two sides of a ledger line: 1000 is a debit of 10, -1000 a credit.
 */
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { ConnectorLine } from './connector.ts';

export const toJournal = ({ account_id, cents, memo }: ConnectorLine): EntryLine => ({
  account_id,
  debit: centsToDecimal(Math.max(cents, 0)),
  credit: centsToDecimal(Math.max(-cents, 0)),
  memo: memo || null,
});
