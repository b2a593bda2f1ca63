// Source transactions as journal entries: which accounts and parties their lines mean, and what belongs into an entry of its own.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import type { SourceLine, SourceTransaction } from '../../common/transaction-rows.ts';
import { type AccountFinder, type KnownAccount, suspenseTag } from '../finders/accounts.ts';
import type { ClassFinder } from '../finders/classes.ts';
import { isPay, type PartyFinder, type PartyType } from '../finders/parties.ts';

/**
 * Read once for an import and then asked for each of its transactions. The suspense accounts add
 * what they create to the same account finder, so the two must be made from one another.
 */
export interface HistoryBooks {
  companyId: number;
  userId: number | null;
  batchId: number;
  accounts: AccountFinder;
  parties: PartyFinder;
  classes: ClassFinder;
  /** Owes the sales tax; reports know what was charged by the memo of its lines. */
  salesTaxAccountId: number | null;
  suspense: SuspenseAccounts;
}

/** Accounts for what the chart has no place for, by the name that the file has. */
export interface SuspenseAccounts {
  provide(name: string): Promise<KnownAccount>;
  createdIds: number[];
}

const longestName = 100;

/**
 * Looks by the whole name with its tag, without regard to case, so a suspense account that an
 * earlier import left is used again. Only those inserted here get into createdIds, which the
 * caller must read after the last transaction.
 */
export function suspenseAccounts(client: Transaction, companyId: number, accounts: AccountFinder): SuspenseAccounts {
  const known = new Map(accounts.accounts.values().map((account) => [account.account_name.toLowerCase(), account]));
  const createdIds: number[] = [];
  return {
    createdIds,
    async provide(written) {
      // The name is cut so that a space and the tag still fit: a tag of 10 characters would leave
      // 89 for the name. Long names that differ only behind the cut share one account.
      const name = `${written.trim().slice(0, longestName - suspenseTag.length - 1)} ${suspenseTag}`;
      const found = known.get(name.toLowerCase());
      if (found) return found;
      const { rows } = await client.query<KnownAccount>(
        `INSERT INTO accounts (company_id, account_name, account_type, description)
         VALUES ($1, $2, 'Other Current Asset', 'What an import could not place. Resolve it in the migration wizard.')
         RETURNING id, account_name, account_type, account_number, parent_account_id, is_active, system_account_type`,
        [companyId, name],
      );
      const account = rows[0]!;
      // Without this a second line with the same name would insert the account again.
      known.set(name.toLowerCase(), account);
      accounts.add(account);
      createdIds.push(account.id);
      return account;
    },
  };
}

interface PlacedLine extends SourceLine {
  at: KnownAccount;
}

export interface HistoryEntry {
  posting: Posting;
  /** What the goods of a sale cost, which every invoice here posts by itself. */
  cost: Posting | null;
}

/**
 * Finds the accounts of the lines one after the other, because a line may create the suspense
 * account that the next one needs. Such an account stays even if the transaction is refused later.
 */
export async function entryOf(books: HistoryBooks, transaction: SourceTransaction): Promise<HistoryEntry> {
  const lines: PlacedLine[] = [];
  for (const line of transaction.lines) {
    const at = books.accounts.find(line.account, line.number) ?? (await books.suspense.provide(line.account));
    lines.push({ ...line, at });
  }
  const costs = costLines(transaction, lines);
  // Compares the objects themselves, which works because costLines hands back members of this same
  // list. Two lines with equal amounts are not confused.
  const own = costs ? lines.filter((line) => !costs.includes(line)) : lines;
  return {
    posting: postingOf(books, transaction, own),
    cost: costs && postingOf(books, { ...transaction, type: 'Cost of Goods Sold', memo: 'Cost of goods sold' }, costs),
  };
}

/**
 * Without a memo the description is made of type and name, as 'Invoice - Harbor Tile', or of the
 * one that is there. The batch serves as owner of pay only while posting; postHistory clears that
 * id afterwards.
 */
function postingOf(books: HistoryBooks, transaction: SourceTransaction, lines: readonly PlacedLine[]): Posting {
  const { companyId, userId, batchId } = books;
  const { date, type, num, name, memo } = transaction;
  return {
    companyId,
    userId,
    header: {
      transaction_date: date,
      transaction_type: type || null,
      reference_number: num || null,
      description: memo || [type, name].filter(Boolean).join(' - ') || null,
      import_batch_id: batchId,
      ...partyFields(books, transaction, name),
      ...(isPay(type) && { owner: { type: payrollOwner, id: batchId } }),
    },
    lines: lines.map((line) => entryLine(books, transaction, line)),
    takesInactiveAccounts: true,
    isHistory: true,
  };
}

function entryLine(books: HistoryBooks, transaction: SourceTransaction, line: PlacedLine): EntryLine {
  const name = line.name || transaction.name;
  const isTax = isSale(transaction.type) && line.at.id === books.salesTaxAccountId;
  // Puts the words in front by which reports find the tax: 'State 8%' becomes 'Sales tax - State
  // 8%', an empty memo 'Sales tax - manual rate', and 'Sales Tax 8%' stays as it is.
  const memo = isTax && !/^sales tax/i.test(line.memo) ? `Sales tax - ${line.memo || 'manual rate'}` : line.memo;
  return {
    account_id: line.at.id,
    debit: centsToDecimal(Math.max(line.cents, 0)),
    credit: centsToDecimal(Math.max(-line.cents, 0)),
    memo,
    class_id: books.classes.find(line.class),
    entity_name: name || null,
    ...partyFields(books, transaction, name, line.at),
  };
}

const isSale = (type: string): boolean => /^(invoice|sales receipt|credit memo|refund( receipt)?)$/i.test(type);

const partiesByAccount: Readonly<Record<string, PartyType>> = {
  'Accounts Receivable': 'customer',
  'Accounts Payable': 'vendor',
};

/**
 * The header passes no account, so the type alone decides whom it names, and pay names nobody
 * there. A line on a receivable or payable looks only among customers or only among vendors.
 */
function partyFields(
  { parties }: HistoryBooks,
  { type }: SourceTransaction,
  name: string,
  account?: KnownAccount,
): { entity_type?: PartyType; entity_id?: number } {
  const party = parties.findNamed(name, type, partiesByAccount[account?.account_type ?? ''] ?? null);
  return party ? { entity_type: party.kind, entity_id: party.id } : {};
}

const goodsTypes = ['Inventory', 'Other Current Asset', 'Other Asset'];

/** The lines of an invoice or credit memo that carry what its goods cost, when they balance by themselves. */
function costLines({ type }: SourceTransaction, lines: readonly PlacedLine[]): PlacedLine[] | null {
  if (!/^(invoice|credit memo)$/i.test(type)) return null;
  const costs = lines.filter((line) => line.at.account_type === 'Cost of Goods Sold');
  // Accounts with a system tag are left out, even when their type would fit.
  const goods = lines.filter(
    (line) => goodsTypes.includes(line.at.account_type) && line.at.system_account_type === null,
  );
  const found = [...costs, ...goods];
  const balance = found.reduce((sum, line) => sum + line.cents, 0);
  return costs.length > 0 && goods.length > 0 && balance === 0 && found.length < lines.length ? found : null;
}
