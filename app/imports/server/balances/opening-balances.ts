// The second phase of a migration: what each account held on the migration date.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { localDateStr, parseLocalDate } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { applyBalanceChanges, invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { closingType } from '../../../ledger/server/year-end/year-end.ts';
import { textOf } from '../../common/master-lists.ts';
import type { OpenedBalances } from '../../common/migration-answers.ts';
import { openingBalanceType } from '../batches/migration-date.ts';
import { keepRecords, runPhase } from '../batches/runs.ts';
import { type AccountFinder, numberedName, readAccountFinder } from '../finders/accounts.ts';
import { alignControlAccounts } from '../finders/control-accounts.ts';
import { createAccounts } from '../lists/account-paths.ts';
import { compareStock } from '../lists/opening-stock.ts';

/** Local midnight of a day as files write it; null for what is none. A plain date is never a moment in another time zone. */
export function parseDateLocal(value: string | null | undefined): Date | null {
  // Null and undefined become empty text, which neither pattern matches, so they end as null like
  // other text that is no day.
  const text = (value ?? '').trim();
  const american = /^(\d{1,2})\/(\d{1,2})\/(\d{2,4})$/.exec(text);
  const plain = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(text);
  // Months count from 0 in a Date. The parts are passed as numbers because new Date('2011-12-31')
  // would mean midnight UTC, which is still December 30 in American time zones.
  if (plain) return new Date(Number(plain[1]), Number(plain[2]) - 1, Number(plain[3]));
  if (!american) {
    const moment = parseLocalDate(text);
    // Cuts off a time of day, so that each path ends at local midnight; null is passed on.
    return moment && new Date(moment.getFullYear(), moment.getMonth(), moment.getDate());
  }
  const year = Number(american[3]);
  // Years of two digits belong to this century: 11 becomes 2011 and 99 becomes 2099.
  return new Date(year < 100 ? year + 2000 : year, Number(american[1]) - 1, Number(american[2]));
}

interface GivenBalance {
  id: number | null;
  name: string;
  number: string | null;
  /**
   * Debit less credit: 1,500.00 in the bank is 150000, a loan of 700.00 is -70000. The sums below
   * rely on this sign.
   */
  cents: number;
  type: string | null;
}

/**
 * A trial balance has no heads and names no platform; apart from that it takes the same path as a
 * balance sheet.
 */
export function executePhase2(author: Author, body: unknown): Promise<OpenedBalances> {
  const { migrationDate, trialBalance, accountTypeOverrides } = fieldsOf(body);
  return openBalances(author, { migrationDate, given: trialBalance, overrides: accountTypeOverrides }, 'Trial balance');
}

export function executeBalanceSheetImport(author: Author, body: unknown): Promise<OpenedBalances> {
  const { migrationDate, records, parentAccounts, accountTypeOverrides, platform } = fieldsOf(body);
  const asked = { migrationDate, given: records, parents: parentAccounts, overrides: accountTypeOverrides };
  return openBalances(author, asked, 'Balance sheet', textOf(platform) || null);
}

interface AskedBalances {
  migrationDate: unknown;
  given: unknown;
  /** Accounts that head others, with their types. */
  parents?: unknown;
  overrides: unknown;
}

/**
 * Input is checked before runPhase is called, so a refused request starts no batch. Inside the run
 * the order matters: missing accounts are created before balances are matched, and the difference
 * to the books is worked out before the entry is posted.
 */
async function openBalances(
  author: Author,
  { migrationDate, given, parents, overrides }: AskedBalances,
  report: string,
  platform: string | null = null,
): Promise<OpenedBalances> {
  const moment = typeof migrationDate === 'string' ? parseDateLocal(migrationDate) : null;
  if (!moment) throw badRequest('Migration date is required');
  // From here on the day is plain text, for the batch, the query and the entry alike.
  const day = localDateStr(moment);
  if (!Array.isArray(given) || given.length === 0) throw badRequest('The trial balance holds no accounts');
  const balances = given.map(readBalance);
  // Types chosen by the user, by the name of the account as the report writes it.
  const types = new Map(Object.entries(fieldsOf(overrides)).map(([name, type]) => [name, String(type)]));
  // A head has its name under `name`, where readBalance looks for `accountName`. Heads only help
  // to create accounts; no amount of theirs is posted.
  const heads = (Array.isArray(parents) ? parents : []).map((head) =>
    readBalance({ ...fieldsOf(head), accountName: fieldsOf(head).name }),
  );
  const batch = { name: `${report} of ${day}`, platform, phase: 2, migrationDate: day };
  return runPhase(author, batch, async (client, batchId) => {
    const { companyId, actor } = author;
    const finder = await readAccountFinder(client, companyId);
    const created = await createMissing(client, companyId, finder, balances, heads, types);
    await keepRecords(client, companyId, batchId, 'account', created);
    await alignControlAccounts(client, companyId);
    // Uses the same finder that createMissing was given, so that balances can land on accounts
    // made a moment ago.
    const { targets, unmatched } = matchBalances(finder, balances);
    const missing = await findMissing(client, companyId, day, targets);
    const restCents = await postOpening(client, author, batchId, day, missing);
    if (created.length > 0) await invalidateReportCache(companyId, client);
    const summary = await summarize(client, companyId, missing.size, unmatched, restCents);
    auditChange(client, companyId, actor, 'import', batchId, 'create', `Opening balances of ${day}: ${summary}`);
    const details = { balancesSet: missing.size, failedMatches: unmatched.length, migrationDate: day };
    // All balances go into one entry, so there is one transaction, or none when the books already
    // agree with the report.
    return {
      counts: { accounts: created.length, transactions: missing.size > 0 ? 1 : 0, records: missing.size },
      outcome: { success: true as const, summary, details },
    };
  });
}

/**
 * A side that is left out counts as 0, while one that is no amount refuses the whole import. With
 * a debit of 10.00 and a credit of 4.00 the balance is 600 cents.
 */
function readBalance(record: unknown): GivenBalance {
  const { id, accountName, accountNumber, debit, credit, accountType } = fieldsOf(record);
  const [debitCents, creditCents] = [debit, credit].map((amount) => toCents((amount ?? 0) as number));
  const name = textOf(accountName);
  if (debitCents === null || creditCents === null) throw badRequest(`The balance of ${name} is no amount`);
  const type = textOf(accountType) || null;
  return { id: readId(id), name, number: textOf(accountNumber) || null, cents: debitCents! - creditCents!, type };
}

/** Only those whose type somebody has confirmed, or a section of the report has told. */
async function createMissing(
  client: Transaction,
  companyId: number,
  finder: AccountFinder,
  balances: readonly GivenBalance[],
  heads: readonly GivenBalance[],
  types: ReadonlyMap<string, string>,
): Promise<number[]> {
  // A head is wanted only if a given balance lies below it: "Trucks" counts when there is a
  // "Trucks:Red Truck". The colon keeps "Trucks" from matching "Trucks Leased".
  const isHead = ({ name }: GivenBalance) => balances.some((balance) => balance.name.startsWith(`${name}:`));
  const records = [...heads.filter(isHead), ...balances].flatMap(({ id, name, number, type }) => {
    // What the user chose goes before what the report's section says.
    const account_type = types.get(name) ?? type;
    // Nothing is created for an account the chart already has, by id or by name and number, nor
    // for one without a type. The latter ends up among the unmatched balances.
    if ((id !== null && finder.accounts.has(id)) || !account_type || finder.find(name, number)) return [];
    const written = numberedName(name);
    // A number in a column of its own goes before one written into the name.
    return [{ account_name: written.name, account_number: number ?? written.number, account_type }];
  });
  return createAccounts(client, companyId, finder, records);
}

/**
 * Adds up the cents for each account. An id counts only if the chart has it; otherwise name and
 * number decide.
 */
function matchBalances(finder: AccountFinder, balances: readonly GivenBalance[]) {
  const targets = new Map<number, number>();
  const unmatched: GivenBalance[] = [];
  for (const balance of balances) {
    const isKnown = balance.id !== null && finder.accounts.has(balance.id);
    const id = isKnown ? balance.id : finder.find(balance.name, balance.number)?.id;
    // Two rows may meet on one account, and then they add up: 100.00 and 50.00 make 15000. Setting
    // the value instead would lose the first.
    if (id) targets.set(id, (targets.get(id) ?? 0) + balance.cents);
    else unmatched.push(balance);
  }
  return { targets, unmatched };
}

/** What each account lacks on that day. Closings are left out: the old product had not closed its year either. */
async function findMissing(
  client: Transaction,
  companyId: number,
  day: string,
  targets: ReadonlyMap<number, number>,
): Promise<Map<number, number>> {
  // IS DISTINCT FROM also keeps entries that have no type, which a plain <> would drop. Accounts
  // without any line by that day bring no row.
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account_id, sum(debit - credit) AS amount
     FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
     WHERE entry.company_id = $1 AND account_id = ANY ($2) AND line.transaction_date <= $3
       AND transaction_type IS DISTINCT FROM $4
     GROUP BY account_id`,
    [companyId, [...targets.keys()], day, closingType],
  );
  const booked = new Map(rows.map((row) => [row.account_id, toCents(row.amount)!]));
  // If the report says 150000 and the books have 100000, 50000 is missing. Importing the same
  // report again therefore finds nothing to post, and accounts that already agree are dropped.
  const missing = [...targets].map(([id, cents]) => [id, cents - (booked.get(id) ?? 0)] as const);
  return new Map(missing.filter(([, cents]) => cents !== 0));
}

/**
 * Posts what is missing as one entry and returns what had to go to Opening Balance Equity, in
 * cents with the same sign as balances; 0 means that the amounts cancelled out.
 */
async function postOpening(
  client: Transaction,
  { companyId, userId }: Author,
  batchId: number,
  day: string,
  missing: ReadonlyMap<number, number>,
): Promise<number> {
  if (missing.size === 0) return 0;
  // The counterweight that brings the entry to zero. If 150000 and -140000 are missing, the sum is
  // 10000 and the rest is -10000, a credit of 100.00.
  const restCents = 0 - [...missing.values()].reduce((sum, cents) => sum + cents, 0);
  const lines = [...missing].map(([account_id, cents]) => lineOf(account_id, cents));
  if (restCents !== 0) {
    const equity = { name: 'Opening Balance Equity', type: 'Equity' } as const;
    // The equity account is looked up or created only when there is a rest, so a balanced import
    // doesn't touch it.
    lines.push(lineOf(await findOrCreateAccount(client, companyId, equity), restCents));
  }
  // The entry bears the batch's id, which ties it to this import, and the opening type. Accounts
  // that are inactive today may still have held something on that day, so they are accepted.
  await postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: day,
      transaction_type: openingBalanceType,
      description: `Opening balances of ${day}`,
      import_batch_id: batchId,
    },
    lines,
    takesInactiveAccounts: true,
    isHistory: true,
  });
  return restCents;
}

function lineOf(account_id: number, cents: number): EntryLine {
  // The sign picks the side and the other side gets zero: -70000 becomes a credit of 700.00.
  return { account_id, debit: centsToDecimal(Math.max(cents, 0)), credit: centsToDecimal(Math.max(-cents, 0)) };
}

async function summarize(
  client: Transaction,
  companyId: number,
  set: number,
  unmatched: readonly GivenBalance[],
  restCents: number,
): Promise<string> {
  // `set` counts the accounts that lacked something, not the rows of the report.
  const sentences = [set === 0 ? 'All balances stood there already.' : `${set} balances set.`];
  if (restCents !== 0)
    sentences.push(
      `The report is out of balance by ${formatMoney(Math.abs(restCents))}, which stands in Opening Balance Equity.`,
    );
  if (unmatched.length > 0) sentences.push(`No account was found for ${unmatched.map(({ name }) => name).join(', ')}.`);
  // Pending changes are applied before the books are compared with the stock, so that the
  // comparison comes after this import's own entry.
  await applyBalanceChanges(client);
  for (const { account_name, in_books, on_shelves } of await compareStock(client, companyId)) {
    const [books, shelves] = [in_books, on_shelves].map((amount) => formatMoney(toCents(amount)!));
    sentences.push(`${account_name} holds ${books}, while the goods in stock are worth ${shelves}.`);
  }
  return sentences.join(' ');
}
