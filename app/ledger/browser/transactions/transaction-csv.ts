// What a line of a CSV file says: date, description, account, debit, credit, customer or vendor, reference. The other side
// of each transaction goes to an account for money that has not been assigned yet.
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { type DecimalSign, parseWrittenAmount } from '../../../frame/common/written-amounts.ts';
import { parseCSVDate } from '../../../frame/common/written-dates.ts';
import { getAccountFullPath } from '../accounts/account-path.ts';
import type { EntryToSave } from '../journal/journal-lines.ts';

export { parseCSVDate };

/** A transaction as it is posted, with the two accounts for those who look at it before. */
export interface ImportedTransaction extends EntryToSave {
  accounts: { named: Account; offset: Account };
}

/** The transaction that the cells of a line stand for, or null for a line that is left out. */
export function parseCSVTransaction(
  cells: readonly string[],
  dateFormat: string,
  decimalSign?: DecimalSign,
): EntryToSave | null {
  const read = readLine(cells, dateFormat, decimalSign);
  if (typeof read === 'string') return null;
  const { accounts, ...transaction } = read;
  return transaction;
}

/** The transaction, or a sentence on why the line can't become one. */
export function readLine(
  cells: readonly string[],
  dateFormat: string,
  decimalSign: DecimalSign = '.',
): ImportedTransaction | string {
  const [day = '', description = '', accountName = '', debit = '', credit = '', party = '', reference = ''] = cells;
  if (!day || !description || !accountName) return 'A date, a description and an account are needed';
  const transactionDate = parseCSVDate(day, dateFormat);
  if (!transactionDate) return `"${day}" is no date of the form ${dateFormat}`;
  const cents = readSides(debit, credit, decimalSign);
  if (typeof cents === 'string') return cents;
  const named = findAccount(accountName);
  if (typeof named === 'string') return named;
  const offset = findOffset(named);
  if (!offset) return 'There is no other account for cash or at a bank for the other side';
  const amounts = [Math.max(cents, 0), Math.max(-cents, 0)].map(centsToNumber) as [number, number];
  const shared = { description, entityName: party || null };
  return {
    transactionDate,
    description,
    reference,
    transactionType: 'Import',
    entries: [
      { accountId: named.id, debitAmount: amounts[0], creditAmount: amounts[1], ...shared },
      { accountId: offset.id, debitAmount: amounts[1], creditAmount: amounts[0], ...shared },
    ],
    accounts: { named, offset },
  };
}

/** The debit in cents, a credit below 0. An amount below 0 belongs to the other side. */
function readSides(debit: string, credit: string, decimalSign: DecimalSign): number | string {
  const [debitCents, creditCents] = [debit, credit].map((text) =>
    text === '' ? 0 : parseWrittenAmount(text, decimalSign),
  ) as [number | null, number | null];
  if (debitCents === null) return `"${debit}" can't be read as an amount`;
  if (creditCents === null) return `"${credit}" can't be read as an amount`;
  if (debitCents !== 0 && creditCents !== 0) return 'A line carries either a debit or a credit, not both';
  return debitCents - creditCents || 'The line has no amount';
}

/** The account of that name; its whole path tells apart those that share one. */
function findAccount(name: string): Account | string {
  const accounts = accountsByName().get(name.toLowerCase()) ?? [];
  if (accounts.length === 0) return `There is no account "${name}"`;
  if (accounts.length === 1) return accounts[0]!;
  const paths = accounts.map(({ id }) => getAccountFullPath(id));
  return `Several accounts are named "${name}": write ${paths.join(' or ')}`;
}

let indexed: { accounts: readonly Account[]; byName: Map<string, Account[]> } | null = null;

/** By name and by path, worked out once for each state of the chart. */
function accountsByName(): Map<string, Account[]> {
  const accounts = accountList.current();
  if (indexed?.accounts === accounts) return indexed.byName;
  const names = accounts.flatMap((account) => {
    const path = account.parent_account_id ? [String(getAccountFullPath(account.id))] : [];
    return [account.account_name, ...path].map((name) => ({ name: name.toLowerCase(), account }));
  });
  const byName = new Map<string, Account[]>();
  for (const { name, account } of names) byName.set(name, [...(byName.get(name) ?? []), account]);
  indexed = { accounts, byName };
  return byName;
}

function findOffset(named: Account): Account | undefined {
  const others = accountList.current().filter((account) => account !== named);
  return (
    others.find(({ account_name: name }) => /cash|undeposited/i.test(name)) ??
    others.find(({ account_type: type }) => ['Bank', 'Other Current Asset', 'Current Assets'].includes(type))
  );
}
