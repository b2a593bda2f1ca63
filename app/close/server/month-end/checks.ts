// What the system can see of a month by itself. Each check answers one sentence, and none changes anything.
import type { ReportSources } from '../../../cfo/server/report-sources.ts';
import { addDays, formatDateOnPaper as day } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { formatMoney as money, sumCents, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { invoiceDollarsSql } from '../../../parties/server/customers.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { readOpenBills, readOwedByDay } from '../../../reports/server/lists/open-documents.ts';
import { type CheckKey, type CheckResult, checkLabels, type MonthBounds } from '../../common/month-end.ts';
import { type AccountBalance, type JournalFacts, readJournalFacts } from './journal-facts.ts';

/**
 * What every check gets to work with. The month runs from start to end, both days included, and
 * dates are strings that are compared as text.
 */
interface CheckContext {
  client: Runner;
  companyId: number;
  start: string;
  end: string;
  /**
   * Null if the company has never set one.
   */
  lockDate: string | null;
  /** Absent: the ledger is proved without the report. */
  sources?: ReportSources;
  /**
   * Read once, up to the end of the month, and shared by the checks, so that they judge by the
   * same balances and don't each add up the ledger again.
   */
  journal: JournalFacts;
}

/**
 * A check gives its verdict without the label; runChecks adds that from checkLabels.
 */
type Finding = Omit<CheckResult, 'label'>;
type Check = (context: CheckContext) => Finding | Promise<Finding>;

/**
 * Holds only the checks that were asked for. The lock date is there in any case, also if no key
 * was valid.
 */
export interface CheckResults {
  results: Partial<Record<CheckKey, CheckResult>>;
  lockDate: string | null;
}

/** All from one state of the books, on one connection. Keys that are none, and those that come twice, are passed over. */
export function runChecks(
  companyId: number,
  { start, end }: Pick<MonthBounds, 'start' | 'end'>,
  keys: readonly (string | null)[],
  sources?: ReportSources,
): Promise<CheckResults> {
  // The snapshot stays open until the last check is done, so a booking made meanwhile can't make
  // two checks disagree.
  return reportSnapshot(async (client) => {
    const { rows } = await client.query<{ lock_date: string | null }>('SELECT lock_date FROM companies WHERE id = $1', [
      companyId,
    ]);
    const lockDate = rows[0]?.lock_date ?? null;
    // Filtering the known keys by the wanted ones, and not the reverse, does three things: unknown
    // keys and null fall away, a key given twice runs once, and the order is that of CHECKS.
    const wanted = (Object.keys(CHECKS) as CheckKey[]).filter((key) => keys.includes(key));
    const results: CheckResults['results'] = {};
    // Spares the reading of the journal if there is nothing to check.
    if (wanted.length === 0) return { results, lockDate };
    const journal = await readJournalFacts(client, companyId, end);
    const context = { client, companyId, start, end, lockDate, journal, ...(sources && { sources }) };
    // One after another, since they share a connection.
    for (const key of wanted) results[key] = { label: checkLabels[key], ...(await runCheck(key, context)) };
    return { results, lockDate };
  });
}

/** One that fails leaves the others their state of the books. */
async function runCheck(key: CheckKey, context: CheckContext): Promise<Finding> {
  // The await is needed: without it a rejected promise would leave the function before the catch
  // could turn it into a result. The check runs on the client of the inner snapshot, which
  // replaces the one in the context.
  try {
    return await reportSnapshot(async (client) => CHECKS[key]({ ...context, client }));
  } catch (error) {
    // A failed check is reported in the list like any other, with the status error, so the
    // remaining checks still run and the user sees which one is missing.
    const { message } = error as Error;
    console.error(`Close auto-check ${key} failed:`, message);
    return { status: 'error', summary: `This check could not be run: ${message || 'unknown error'}` };
  }
}

/**
 * Matches accounts by the wording of their name, and of their type if a pattern is given. Renaming
 * an account can therefore take it out of a check.
 */
const named = (accounts: readonly AccountBalance[], name: RegExp, type = /./) =>
  accounts.filter((account) => name.test(account.name) && type.test(account.type));

const used = (accounts: readonly AccountBalance[]) => accounts.filter(({ isUsed }) => isUsed);
/**
 * In cents, with debits positive. Accounts that normally stand in credit, such as liabilities,
 * come out negative.
 */
const total = (accounts: readonly AccountBalance[]) => accounts.reduce((sum, { balance }) => sum + balance, 0);
const idsOf = (accounts: readonly AccountBalance[]) => accounts.map(({ id }) => id);

/** Names the first few, and how many there are besides. */
function listSome(items: readonly string[], most = 3): string {
  // Five names with the usual limit of three give the first three "and 2 more"; three or fewer are
  // listed in full.
  const rest = items.length - most;
  return rest > 0 ? `${items.slice(0, most).join(', ')} and ${rest} more` : items.join(', ');
}

/**
 * Compares the last reconciled day of each bank and credit card account with the end of the month.
 * One account that is behind fails the check, and the items show where each one stands.
 */
async function checkReconciled({ client, end, journal }: CheckContext): Promise<Finding> {
  // The bank flag or the type is enough, so an account marked as a bank account counts under any
  // type.
  const accounts = used(journal.accounts).filter(({ isActive, isBankAccount, type }) => {
    return isActive && (isBankAccount || type === 'Bank' || type === 'Credit Card');
  });
  if (accounts.length === 0)
    return { status: 'na', summary: 'No bank or credit card account has activity through this month.' };
  // Sessions that aren't completed prove nothing and are left out; of the others the latest
  // statement day counts.
  const { rows } = await client.query<{ account_id: number; latest: string }>(
    `SELECT account_id, max(statement_date) AS latest FROM reconciliation_sessions
     WHERE account_id = ANY ($1) AND status = 'completed' GROUP BY account_id`,
    [idsOf(accounts)],
  );
  const sessions = new Map(rows.map((row) => [row.account_id, row.latest]));
  const reconciled = accounts.map(({ id, name, lastReconciled }) => {
    // Takes the later of the day noted on the account and that of its sessions, as either may be
    // missing. The empty string sorts before every date, so an account that was never reconciled
    // ends with '' and is behind any month.
    const through = [lastReconciled ?? '', sessions.get(id) ?? ''].sort().at(-1)!;
    return { name, through, ok: through >= end };
  });
  const behind = reconciled.filter(({ ok }) => !ok);
  const link = { view: 'reconciliation', label: 'Open Reconcile' };
  const items = reconciled.map(({ name, through, ok }) => {
    return { label: name, ok, detail: through ? `Reconciled through ${day(through)}` : 'Never reconciled' };
  });
  const count = countOf(accounts.length, 'account');
  if (behind.length === 0)
    return { status: 'pass', summary: `All ${count} reconciled through ${day(end)}.`, items, link };
  const list = listSome(
    behind.map(({ name, through }) => `${name} (${through ? `through ${day(through)}` : 'never reconciled'})`),
  );
  const summary = `${behind.length} of ${count} not reconciled through ${day(end)}: ${list}.`;
  return { status: 'fail', summary, items, link };
}

/** Debits and credits of some accounts within days, in cents. */
async function readTurnover(client: Runner, accounts: readonly AccountBalance[], from: string, to: string) {
  // Both end days count. IS NOT TRUE also keeps the entries whose void mark is null, which a plain
  // comparison with false would lose.
  const { rows } = await client.query<{ debit: string | null; credit: string | null }>(
    `SELECT sum(line.debit) AS debit, sum(line.credit) AS credit
     FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
     WHERE account_id = ANY ($1) AND line.transaction_date BETWEEN $2 AND $3 AND is_voided IS NOT TRUE`,
    [idsOf(accounts), from, to],
  );
  // Without any lines the sums are null and become zero.
  return { debits: toCents(rows[0]!.debit) ?? 0, credits: toCents(rows[0]!.credit) ?? 0 };
}

/**
 * Money may rest in this account for a few days, so a balance isn't wrong by itself. The check
 * fails only if part of it is older than the last week of the month, or if it is negative.
 */
async function checkUndeposited({ client, end, journal }: CheckContext): Promise<Finding> {
  const accounts = used(named(journal.accounts, /^undeposited funds/i));
  if (accounts.length === 0) return { status: 'na', summary: 'No Undeposited Funds account in use.' };
  const link = { view: 'dashboard', action: 'openMakeDepositModal', label: 'Make a deposit' };
  const balance = total(accounts);
  if (balance === 0) return { status: 'pass', summary: `Undeposited Funds is at zero on ${day(end)}.`, link };
  if (balance < 0) {
    const summary = `Undeposited Funds is negative (${money(balance)}) on ${day(end)}: a deposit was recorded without the receipt behind it.`;
    return { status: 'fail', summary, link };
  }
  // Six days back makes seven days with the last one: for a month of 31 days, the 25th to the
  // 31st.
  const weekStart = addDays(end, -6);
  const { debits: inTransit } = await readTurnover(client, accounts, weekStart, end);
  // Deposits are taken to clear the oldest receipts first, so the balance consists of the latest
  // ones. With 500 left and 650 received in the last week, all of it is in transit. With only 300
  // received, 200 must be older, and the check fails.
  if (balance <= inTransit) {
    const summary = `${money(balance)} in Undeposited Funds, all received in the last week of the month (deposits in transit).`;
    return { status: 'pass', summary, link };
  }
  const summary = `${money(balance)} in Undeposited Funds on ${day(end)}; ${money(balance - inTransit)} of it was received before ${day(weekStart)} and has not been deposited.`;
  return { status: 'fail', summary, link };
}

/**
 * Having no such account in use is a pass here and not "na", because an empty suspense account is
 * just what is wanted.
 */
function checkSuspense({ end, journal }: CheckContext): Finding {
  const accounts = used(named(journal.accounts, /suspense|ask my accountant|uncategori[sz]ed/i));
  if (accounts.length === 0) return { status: 'pass', summary: 'No suspense or uncategorized account has a balance.' };
  const link = { view: 'accounts', label: 'Open Chart of Accounts' };
  const items = accounts.map(({ name, balance }) => ({ label: name, ok: balance === 0, detail: money(balance) }));
  // Each account is tested by itself. If the total were tested, 50 in one and -50 in another would
  // cancel out and hide two open items.
  const open = accounts.filter(({ balance }) => balance !== 0);
  if (open.length === 0)
    return { status: 'pass', summary: `Suspense and uncategorized accounts are at zero on ${day(end)}.`, items, link };
  const list = listSome(open.map(({ name, balance }) => `${name} ${money(balance)}`));
  const have = open.length === 1 ? 'account has' : 'accounts have';
  const summary = `${open.length} ${have} a balance on ${day(end)}: ${list}. Re-code these to the right accounts.`;
  return { status: 'fail', summary, items, link };
}

/**
 * Judges today's open balances of invoices dated up to the end of the month. An invoice paid since
 * then is no longer counted, so the sum can differ from the receivables account on that day; the
 * summary says so.
 */
async function checkReceivables({ client, companyId, end }: CheckContext): Promise<Finding> {
  const link = { view: 'reports', action: 'generateARAgingReport', label: 'Open AR aging' };
  const owed = await readOwedByDay(client, companyId, todayLocal());
  const open = owed.filter(({ invoiceDate }) => invoiceDate <= end);
  if (open.length === 0) return { status: 'pass', summary: 'No open customer invoices.', link };
  // A row can stand for several invoices, hence the sum of the counts and not the number of rows.
  const count = open.reduce((sum, each) => sum + each.count, 0);
  // Strictly before: what is due on the day itself isn't late yet. Invoices without a due date are
  // never overdue, though they do count as open.
  const sumDueBefore = (date: string) =>
    sumCents(open.flatMap(({ dueDate, balanceDue }) => (dueDate && dueDate < date ? [balanceDue] : [])));
  // Exactly 90 days past due isn't enough, the 91st day is. Only such invoices raise a warning;
  // younger arrears are just mentioned.
  const veryLate = sumDueBefore(addDays(end, -90));
  const summary = [
    `${money(sumCents(open.map(({ balanceDue }) => balanceDue)))} open across ${countOf(count, 'invoice')}; `,
    `${money(sumDueBefore(end))} overdue at ${day(end)}`,
    veryLate > 0 ? `, ${money(veryLate)} more than 90 days past due` : '',
    '. Balances are as of today.',
  ].join('');
  return { status: veryLate > 0 ? 'warn' : 'info', summary, link };
}

/**
 * Works like the check of receivables, with today's balances, but is stricter: a single bill that
 * is past due gives a warning.
 */
async function checkPayables({ client, companyId, end }: CheckContext): Promise<Finding> {
  const link = { view: 'reports', action: 'generateAPAgingReport', label: 'Open AP aging' };
  const bills = await readOpenBills(client, { companyId, query: {}, body: undefined }, todayLocal());
  const open = bills.filter(({ billDate }) => billDate <= end);
  if (open.length === 0) return { status: 'pass', summary: 'No unpaid bills.', link };
  const late = open.filter(({ dueDate }) => dueDate && dueDate < end);
  // Both sums are made the same way, first for all open bills and then for the late ones; the
  // order of the names follows the order of the lists.
  const [sum, lateSum] = [open, late].map((list) => money(sumCents(list.map(({ balanceDue }) => balanceDue))));
  const summary = `${sum} unpaid across ${countOf(open.length, 'bill')}; ${lateSum} (${late.length}) past due at ${day(end)}. Balances are as of today.`;
  return { status: late.length > 0 ? 'warn' : 'info', summary, link };
}

/**
 * Looks at two things: whether assets were in service at all, and whether the entries scheduled
 * for the month have been posted.
 */
async function checkDepreciation({ client, companyId, start, end }: CheckContext): Promise<Finding> {
  // An asset counts if it was bought by the end of the month and not disposed of before its start,
  // so one sold during the month still counts. An entry is open only if it is neither marked as
  // posted nor tied to a journal entry. Sums without GROUP BY give one row even if nothing is
  // scheduled.
  const { rows } = await client.query<{ assets: number; entries: number; unposted: number; sum: string | null }>(
    `SELECT (
         SELECT count(*)::integer FROM fixed_assets
         WHERE company_id = $1 AND purchase_date <= $3 AND (disposal_date IS NULL OR disposal_date >= $2)
       ) AS assets,
       count(*)::integer AS entries, sum(depreciation_amount) FILTER (WHERE NOT posted AND journal_entry_id IS NULL) AS sum,
       (count(*) FILTER (WHERE NOT posted AND journal_entry_id IS NULL))::integer AS unposted
     FROM depreciation_schedules WHERE company_id = $1 AND period_date BETWEEN $2 AND $3`,
    [companyId, start, end],
  );
  const { assets, entries, unposted, sum } = rows[0]!;
  if (assets === 0) return { status: 'na', summary: 'No fixed assets in service this month.' };
  const link = { view: 'fixed-assets', label: 'Open Fixed Assets' };
  // Assets without a schedule may be depreciated by hand, which can't be seen here, so this
  // informs and doesn't fail.
  if (entries === 0) {
    const summary = `${countOf(assets, 'asset')} in service, but no depreciation is scheduled for this month in Fixed Assets. Record it there or by journal entry.`;
    return { status: 'info', summary, link };
  }
  const noun = entries === 1 ? 'entry' : 'entries';
  // The sum is null if no entry is open, so it may only be read inside this branch.
  if (unposted > 0) {
    const summary = `${unposted} of ${entries} scheduled depreciation ${noun} for the month not posted (${money(toCents(sum)!)}).`;
    return { status: 'fail', summary, link };
  }
  return { status: 'pass', summary: `All ${entries} scheduled depreciation ${noun} for the month posted.`, link };
}

/**
 * Never passes or fails: whether the stock was counted can't be read from the books. It gives the
 * balance and the last adjustment to judge by.
 */
async function checkInventory({ client, companyId, end, journal }: CheckContext): Promise<Finding> {
  // Either the type is Inventory, or the name begins with that word and the type is some kind of
  // asset. The second test keeps out an expense account whose name begins the same way.
  const accounts = used(journal.accounts).filter(({ name, type }) => {
    return type === 'Inventory' || (/^inventory/i.test(name) && /asset/i.test(type));
  });
  if (accounts.length === 0)
    return { status: 'na', summary: 'No inventory has been recorded, so there is nothing to count.' };
  const { rows } = await client.query<{ latest: string | null }>(
    `SELECT max(adjustment_date) AS latest FROM inventory_adjustments
     WHERE company_id = $1 AND adjustment_date <= $2 AND status = 'posted'`,
    [companyId, end],
  );
  // The max over no rows is null, which means that nothing was posted up to the end of the month.
  const latest = rows[0]!.latest;
  const adjusted = latest ? `Last adjustment ${day(latest)}.` : 'No inventory adjustment has been posted yet.';
  const summary = `Inventory on the books: ${money(total(accounts))} at ${day(end)}. ${adjusted}`;
  return { status: 'info', summary, link: { view: 'inventory', label: 'Open Inventory' } };
}

async function checkDrafts({ client, companyId, start, end }: CheckContext): Promise<Finding> {
  // Counts journal entries awaiting approval and draft invoices in one query. The sum belongs to
  // the drafts only and is null without any, so it is read only where drafts is above zero.
  const { rows } = await client.query<{ pending: number; drafts: number; sum: string | null }>(
    `SELECT (
         SELECT count(*)::integer FROM transactions
         WHERE company_id = $1 AND approval_status = 'pending' AND transaction_date BETWEEN $2 AND $3 AND is_voided IS NOT TRUE
       ) AS pending, count(*)::integer AS drafts, sum(${invoiceDollarsSql}) AS sum
     FROM invoices WHERE company_id = $1 AND lower(status) = 'draft' AND invoice_date BETWEEN $2 AND $3`,
    [companyId, start, end],
  );
  const { pending, drafts, sum } = rows[0]!;
  const parts = [
    pending > 0 && `${pending} journal ${pending === 1 ? 'entry' : 'entries'} awaiting approval`,
    drafts > 0 && `${countOf(drafts, 'draft invoice')} (${money(toCents(sum)!)})`,
  ].filter(Boolean);
  if (parts.length === 0) {
    const summary = 'No draft invoices or journal entries awaiting approval are dated in the month.';
    return { status: 'pass', summary };
  }
  // There is room for one link, and approvals come first if both kinds are open.
  const link =
    pending > 0 ? { view: 'je-approvals', label: 'Open approvals' } : { view: 'invoices', label: 'Open invoices' };
  return { status: 'fail', summary: `${parts.join(' and ')} dated in the month.`, link };
}

/**
 * Informs about what is owed and warns only if the accounts stand in debit, which means that more
 * was paid than accrued.
 */
function checkPayroll({ end, journal }: CheckContext): Finding {
  const accounts = used(named(journal.accounts, /payroll/i, /liabilit/i));
  if (accounts.length === 0) return { status: 'na', summary: 'No payroll liability account in use.' };
  const link = { view: 'payroll', label: 'Open Payroll' };
  // Turns the credit balance into a positive debt: -800 becomes 800. Subtracting from zero also
  // avoids the negative zero that a minus sign would make of an empty balance.
  const owed = 0 - total(accounts);
  if (owed < 0) {
    const summary = `Payroll liabilities show a debit balance of ${money(-owed)} at ${day(end)}: more was paid than accrued.`;
    return { status: 'warn', summary, link };
  }
  const list = accounts.map(({ name, balance }) => `${name} ${money(0 - balance)}`).join('; ');
  return { status: 'info', summary: `Payroll liabilities owed at ${day(end)}: ${money(owed)} (${list}).`, link };
}

/**
 * There is no pass here, since the tax return to compare with lies outside the books. A debit
 * balance gives a warning, anything else is for information.
 */
async function checkSalesTax({ client, start, end, journal }: CheckContext): Promise<Finding> {
  const accounts = used(named(journal.accounts, /sales tax/i, /liabilit/i));
  if (accounts.length === 0) return { status: 'na', summary: 'No sales tax payable account in use.' };
  const owed = 0 - total(accounts);
  // Credits raise the debt and debits settle it: 900 credited and 650 debited in the month is a
  // net change of 250.
  const { debits, credits } = await readTurnover(client, accounts, start, end);
  const summary = `Sales tax payable at ${day(end)}: ${money(owed)}; net change in the month ${money(credits - debits)}. Compare with the return.`;
  const link = { view: 'tax-center', label: 'Open Tax Center' };
  return { status: owed < 0 ? 'warn' : 'info', summary, link };
}

/**
 * Limits the entries that are listed, not those that are counted.
 */
const mostListed = 10;

/**
 * Tests each transaction by itself, while checkLedger tests the sums of the whole ledger. Two
 * errors that cancel out there still show up here.
 */
async function checkEntries({ client, companyId, start, end }: CheckContext): Promise<Finding> {
  const { rows } = await client.query<{
    id: number;
    date: string;
    type: string | null;
    reference: string | null;
    debit: string;
    credit: string;
    count: number;
  }>(
    `SELECT entry.id, entry.transaction_date AS date, transaction_type AS type, reference_number AS reference,
       sum(debit) AS debit, sum(credit) AS credit, (count(*) OVER ())::integer AS count
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND entry.transaction_date BETWEEN $2 AND $3 AND is_voided IS NOT TRUE
     GROUP BY entry.id HAVING sum(debit) <> sum(credit)
     ORDER BY entry.transaction_date, entry.id LIMIT ${mostListed}`,
    [companyId, start, end],
  );
  // The count comes with the rows, so no row at all is the sign that everything balances.
  if (!rows[0])
    return { status: 'pass', summary: 'Every transaction dated in the month has equal debits and credits.' };
  const { count } = rows[0];
  return {
    status: 'fail',
    summary: `${countOf(count, 'transaction')} dated in the month ${count === 1 ? 'does' : 'do'} not balance.`,
    items: rows.map(({ id, date, type, reference, debit, credit }) => ({
      label: `${day(date)} · ${type || 'Transaction'}${reference ? ` #${reference}` : ''} (id ${id})`,
      ok: false,
      detail: `Debits ${money(toCents(debit)!)}, credits ${money(toCents(credit)!)}`,
    })),
    link: { view: 'transactions', label: 'Open Transactions' },
  };
}

/**
 * Tests the ledger in up to three ways and gathers every problem into one summary, so that one
 * doesn't hide another.
 */
async function checkLedger({ end, journal, sources }: CheckContext): Promise<Finding> {
  const { debits, credits, strangeLines } = journal;
  // Without sources the whole chain gives undefined. If the report fails, the handler logs it and
  // also returns undefined. Either way the check goes on with the ledger alone, and the text of a
  // pass then speaks only of debits and credits.
  const totals = await sources?.balanceSheet({ asOfDate: end }).then(
    (sheet) => sheet.totals,
    (error: Error) => console.error('Close check: balance sheet report failed:', error.message),
  );
  // In whole cents, so the two sides can be compared exactly. Assets of zero are a valid amount,
  // which is why the tests below ask for undefined and not for a falsy value.
  const assets = totals && toCents(totals.totalAssets)!;
  const claims = totals ? sumCents([totals.totalLiabilities, totals.totalEquity]) : 0;
  const problems = [
    debits !== credits &&
      `the ledger is out of balance by ${money(debits - credits)} (debits ${money(debits)}, credits ${money(credits)})`,
    strangeLines > 0 &&
      `${strangeLines} ${strangeLines === 1 ? 'entry posts' : 'entries post'} to an account that is not in this company's chart of accounts`,
    assets !== undefined &&
      assets !== claims &&
      `the Balance Sheet report shows assets ${money(assets)} against liabilities and equity ${money(claims)}`,
  ].filter((problem) => problem !== false);
  const place = { report: 'balance-sheet', asOfDate: end };
  const link = { view: 'reports', action: 'generateBalanceSheet', place, label: 'Open Balance Sheet' };
  if (problems.length > 0) {
    const text = problems.join('; ');
    return { status: 'fail', summary: `${text.charAt(0).toUpperCase()}${text.slice(1)}.`, link };
  }
  const summary =
    assets === undefined
      ? `Debits equal credits through ${day(end)}.`
      : `Assets ${money(assets)} equal liabilities and equity ${money(claims)} at ${day(end)}.`;
  return { status: 'pass', summary, link };
}

/**
 * Needs only these two fields, so it can also be called without a connection. An open month is
 * pending and not failed, because locking is still to be done.
 */
export function checkLocked({ lockDate, end }: Pick<CheckContext, 'lockDate' | 'end'>): Finding {
  if (!lockDate) return { status: 'pending', summary: 'No lock date is set; this month is still open.' };
  const through = `Books are locked through ${day(lockDate)}`;
  // A lock date later than the month covers it as well.
  if (lockDate >= end) return { status: 'pass', summary: `${through}.` };
  return { status: 'pending', summary: `${through}; this month is still open.` };
}

/**
 * The type demands a check for every key, so a new key can't be forgotten here. The order of the
 * entries is also the order in which runChecks runs them.
 */
export const CHECKS: Record<CheckKey, Check> = {
  bank_reconciled: checkReconciled,
  undeposited_funds: checkUndeposited,
  suspense_clear: checkSuspense,
  ar_aging: checkReceivables,
  ap_aging: checkPayables,
  depreciation_posted: checkDepreciation,
  inventory_used: checkInventory,
  no_drafts: checkDrafts,
  payroll_liabilities: checkPayroll,
  sales_tax_payable: checkSalesTax,
  unbalanced_entries: checkEntries,
  balance_sheet_balances: checkLedger,
  period_locked: checkLocked,
};
