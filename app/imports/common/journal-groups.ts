// Accounts that other products name ambiguously, and journal entries that they write as several rows, one for each account.

/** Debits are below 0 here. */
export interface ParsedTransactionRow {
  date: string;
  description?: string;
  name?: string;
  account: string;
  amount: number | string;
  transactionType: string;
  /**
   * May be blank. Rows of one date and type that both lack a number count as one entry.
   */
  transactionNum: string;
  rawData?: unknown;
}

/**
 * At most one of the two amounts is above 0, and a debit loses its minus sign here.
 */
export interface ConsolidatedLine {
  account: string;
  debitAmount: number;
  creditAmount: number;
  description: string;
  entityName: string;
  rawData: unknown;
}

export interface ConsolidatedTransaction extends ParsedTransactionRow {
  amount: number;
  /**
   * The account of the debit for a pair, or a text such as '3 accounts' for longer entries.
   */
  split: string;
  isConsolidated: true;
  isMultiLineJournalEntry?: true;
  /**
   * Present only when an entry has three rows or more. A pair is fully told by account, split and
   * amount.
   */
  journalEntries?: ConsolidatedLine[];
}

/** Groups of rows become one transaction each; a row of its own stays as it is. */
export function consolidateQBDoubleEntries(
  rows: readonly ParsedTransactionRow[],
): (ParsedTransactionRow | ConsolidatedTransaction)[] {
  const transactions: (ParsedTransactionRow | ConsolidatedTransaction)[] = [];
  for (let start = 0; start < rows.length; ) {
    const group = findJournalEntryGroup(rows, start);
    transactions.push(group.length > 1 ? createConsolidatedJournalEntry(group) : group[0]!);
    // A group holds at least the row at `start`, so the loop moves on every time, and each row
    // lands in exactly one group.
    start += group.length;
  }
  return transactions;
}

/**
 * Takes neighbouring rows only: rows of one entry with another between them are not brought
 * together. `start` must be a valid index.
 */
export function findJournalEntryGroup(rows: readonly ParsedTransactionRow[], start: number): ParsedTransactionRow[] {
  const base = rows[start]!;
  // Types other than journal entries stop at two rows, so four matching checks in a row become two
  // pairs and not one entry of four.
  const most = base.transactionType === 'General Journal' ? rows.length : 2;
  let end = start + 1;
  while (end < rows.length && end - start < most && belongsToSameJournalEntry(base, rows[end]!)) end++;
  return rows.slice(start, end);
}

/**
 * Dates and types must be equal as written. Numbers are compared without outer blanks, and a
 * missing one equals an empty one.
 */
export function belongsToSameJournalEntry(base: ParsedTransactionRow, row: ParsedTransactionRow): boolean {
  return (
    base.date === row.date &&
    base.transactionType === row.transactionType &&
    (base.transactionNum ?? '').trim() === (row.transactionNum ?? '').trim()
  );
}

/**
 * Expects at least two rows. Date, type, number and name are taken from the first of them.
 */
export function createConsolidatedJournalEntry(group: readonly ParsedTransactionRow[]): ConsolidatedTransaction {
  const [first] = group as [ParsedTransactionRow];
  const { date, transactionType, transactionNum, name = '' } = first;
  const common = { date, transactionType, transactionNum, name, isConsolidated: true } as const;
  // The first row's description wins, then its name, then the given text. Empty strings fall
  // through as well.
  const described = (otherwise: string) => first.description || name || otherwise;
  const amounts = group.map((row) => Number(row.amount));
  if (group.length === 2) {
    // The pair is swapped only when the credit stands first. Checking 80 and Food -80 give the
    // account Checking, the split Food and the amount 80. In any other order of signs the first
    // row is taken as the debit.
    const isTurned = amounts[0]! > 0 && amounts[1]! < 0;
    const [debit, credit] = (isTurned ? [group[1], first] : [first, group[1]]) as [
      ParsedTransactionRow,
      ParsedTransactionRow,
    ];
    return {
      ...common,
      description: described('Transaction'),
      amount: Math.abs(Number(credit.amount)),
      account: credit.account,
      split: debit.account,
      rawData: { debitEntry: debit.rawData, creditEntry: credit.rawData },
    };
  }
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + Math.abs(value), 0);
  // Sums the two sides apart, without signs. For -50, -50 and 100 both are 100. If they differ,
  // the transaction shows the larger, and rawData keeps both.
  const totalDebits = sum(amounts.filter((amount) => amount < 0));
  const totalCredits = sum(amounts.filter((amount) => amount > 0));
  return {
    ...common,
    description: described('Multi-line Journal Entry'),
    amount: Math.max(totalDebits, totalCredits),
    account: multiLineAccount,
    split: `${group.length} accounts`,
    isMultiLineJournalEntry: true,
    journalEntries: group.map((row, index) => ({
      account: row.account,
      debitAmount: Math.max(-amounts[index]!, 0),
      creditAmount: Math.max(amounts[index]!, 0),
      description: row.description || row.name || '',
      entityName: row.name || '',
      rawData: row.rawData,
    })),
    rawData: { journalEntries: group.map((row) => row.rawData), entryCount: group.length, totalDebits, totalCredits },
  };
}

const multiLineAccount = 'Multi-line Journal Entry';

export interface HierarchyConflict {
  transactionAccountName: string;
  possibleMatches: string[];
}

export interface AccountNameCheck {
  hasDuplicates: boolean;
  duplicates: HierarchyConflict[];
  allAccounts: string[];
  iifAccounts?: string[];
  warnings?: string[];
}

export interface IIFAccountEntry {
  name: string;
  refNum: string;
  type: string;
}

/** The accounts that an exported list names, without any reading of quotes. */
export function parseIIFAccounts(text: string): IIFAccountEntry[] {
  const entries: IIFAccountEntry[] = [];
  for (const line of text.split('\n')) {
    // Leaves out the heading row, which starts with '!ACCNT', and the rows of other lists.
    if (!line.startsWith('ACCNT\t')) continue;
    // Columns are taken by position, whatever the headings say: name, number, one that is passed
    // over, then type. The carriage return of Windows line ends would otherwise stick to the last
    // column.
    const [, name = '', refNum = '', , type = ''] = line.replace(/\r$/, '').split('\t');
    if (name !== '' && name !== 'NAME') entries.push({ name, refNum, type });
  }
  return entries;
}

/** Names by which transactions call accounts, when several of these paths end in them. Without names, all such endings. */
export function findHierarchyConflicts(
  names: readonly string[] | null | undefined,
  paths: readonly string[],
): HierarchyConflict[] {
  const pathsByLeaf = new Map<string, string[]>();
  for (const path of paths) {
    // Without a colon lastIndexOf gives -1, so the slice starts at 0 and the whole path is its own
    // last name.
    const leaf = path.slice(path.lastIndexOf(':') + 1);
    pathsByLeaf.set(leaf, [...(pathsByLeaf.get(leaf) ?? []), path]);
  }
  const known = new Set(paths);
  // A name that is itself a full path points at one account and is not asked about, even if other
  // paths end in it. An empty list of names is treated like none.
  const asked = names && names.length > 0 ? names.filter((name) => !known.has(name)) : [...pathsByLeaf.keys()];
  return asked.flatMap((name) => {
    const possibleMatches = pathsByLeaf.get(name) ?? [];
    return possibleMatches.length > 1 ? [{ transactionAccountName: name, possibleMatches }] : [];
  });
}

/** The account names of these transactions, each once. */
export function accountNamesOf(transactions: readonly (ParsedTransactionRow | ConsolidatedTransaction)[]): string[] {
  // An entry of several lines has its real accounts in journalEntries, so these are gathered
  // beside its own account.
  const names = transactions.flatMap((transaction) => [
    transaction.account,
    ...(('journalEntries' in transaction && transaction.journalEntries) || []).map((line) => line.account),
  ]);
  // Trimming comes before the Set, so that 'Rent' and 'Rent ' count as one name.
  return [...new Set(names.map((name) => (name ?? '').trim()).filter((name) => name !== ''))];
}

export interface ListedAccount {
  full_account_name?: string;
  account_name?: string;
  name?: string;
}

export interface IIFDuplicateCheck {
  hasDuplicates: boolean;
  conflicts: { leafName: string; fullPaths: string[]; count: number }[];
  allAccounts: string[];
  duplicateLeafNames: string[];
}

/** Full paths that a list has twice. Accounts under different parents may share their last name. */
export function checkForDuplicateIIFAccountNames(accounts: readonly ListedAccount[]): IIFDuplicateCheck {
  const counts = new Map<string, number>();
  for (const account of accounts) {
    // The first field that is not empty is taken as the path. Accounts without any of the three
    // are not counted.
    const path = account.full_account_name || account.account_name || account.name;
    if (path) counts.set(path, (counts.get(path) ?? 0) + 1);
  }
  const leafOf = (path: string) => path.slice(path.lastIndexOf(':') + 1).trim();
  // Each conflict stands for one path, with `count` telling how often it occurs: 'Expenses:Rent'
  // listed twice gives a single entry with count 2.
  const conflicts = [...counts]
    .filter(([, count]) => count > 1)
    .map(([path, count]) => ({ leafName: leafOf(path), fullPaths: [path], count }));
  return {
    hasDuplicates: conflicts.length > 0,
    conflicts,
    allAccounts: [...new Set([...counts.keys()].map(leafOf))],
    duplicateLeafNames: conflicts.map((conflict) => conflict.leafName),
  };
}
