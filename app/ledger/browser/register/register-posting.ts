// What a row of the register stands for in the journal.
import { centsToNumber } from '../../../frame/common/money.ts';
import { type EntryLine, type EntryToSave, type StoredEntry, storedFields } from '../journal/journal-lines.ts';
import { memoOf } from './register-state.ts';

/** A share of the entry that goes to another account than the register's. */
export interface Share {
  accountId: number;
  cents: number;
  memo: string;
}

export interface Payee {
  name: string;
  type: string | null;
  id: number | null;
}

export interface TypedRow {
  date: string;
  reference: string;
  type: string;
  memo: string;
  /** Undefined when an entry's payee was left as it is stored, null for nobody in particular. */
  payee: Payee | null | undefined;
  /** What the register's account is debited with; a payment is less than 0. */
  cents: number;
  /** They add up to `cents`. */
  shares: readonly Share[];
}

export function newEntry(accountId: number, row: TypedRow): EntryToSave {
  const party = partyOf(row.payee ?? null);
  return {
    ...headerOf(row),
    description: row.memo || null,
    entityType: party.entityType,
    entityId: party.entityId,
    entries: [
      { accountId, ...amountsOf(row.cents), ...party },
      ...row.shares.map((share) => ({
        accountId: share.accountId,
        ...amountsOf(-share.cents),
        description: share.memo || null,
        ...party,
      })),
    ],
  };
}

/** An entry of two lines with what the row changed. Everything that the row doesn't show stays as it is stored. */
export function changedEntry(stored: StoredEntry, ownLineId: number, row: TypedRow): EntryToSave {
  const party = row.payee === undefined ? {} : partyOf(row.payee);
  const own = stored.entries.find((line) => line.id === ownLineId)!;
  const isMemoOfLine = !stored.description && own.memo;
  // A field shows a text without its line breaks; they stay as long as nobody changes the text.
  const shownMemo = memoOf({ ...stored, memo: own.memo }).replace(/[\r\n]/g, '');
  const memo = row.memo === shownMemo.trim() ? undefined : row.memo || null;
  return {
    stored,
    ...headerOf(row),
    ...(memo !== undefined && !isMemoOfLine && { description: memo }),
    ...(row.payee !== undefined && { entityType: party.entityType, entityId: party.entityId }),
    entries: stored.entries.map((line) => ({
      ...storedFields(line, stored),
      ...(line === own
        ? { ...amountsOf(row.cents), ...(memo !== undefined && isMemoOfLine && { description: memo }) }
        : { ...amountsOf(-row.cents), accountId: row.shares[0]!.accountId }),
      ...party,
    })),
  };
}

function headerOf({ date, reference, type }: TypedRow) {
  return { transactionDate: date, reference: reference || null, transactionType: type };
}

function partyOf(payee: Payee | null): Pick<EntryLine, 'entityName' | 'entityType' | 'entityId'> {
  return { entityName: payee?.name ?? null, entityType: payee?.type ?? null, entityId: payee?.id ?? null };
}

function amountsOf(cents: number): Pick<EntryLine, 'debitAmount' | 'creditAmount'> {
  return { debitAmount: centsToNumber(Math.max(cents, 0)), creditAmount: centsToNumber(Math.max(-cents, 0)) };
}
