// Looks once a day whether the records of all companies still agree with each other, and writes down what it finds. It never
// mends by itself: the two repairs are for the administrator.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { logFolder } from '../../../frame/server/health/error-log.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { journalTransaction, recalculateAllAccountBalances } from '../../../ledger/server/journal/balances.ts';
import { isPaidBackSql } from '../../../receivables/server/refunds/refund-source.ts';
import { moveAmountsPaid } from '../../../sales/server/invoices/paid-state.ts';
import type { CheckResult, IntegrityRun, IssueGroup } from '../../common/health.ts';

/**
 * Limits how many files the history reads. Saving a run removes no older file.
 */
const keptRuns = 30;

/**
 * The rows of the query are the faults, so no rows means that all is well. It runs without
 * parameters and must be complete as it stands.
 */
interface Finder {
  type: string;
  message: string;
  /** What it finds, as rows. */
  sql: string;
}

/**
 * The key names the result within a run and must be unique, or a later check would replace an
 * earlier one. The severity holds for a check that finds something or can't run; one that passes
 * is reported as info.
 */
interface Check {
  key: string;
  name: string;
  severity: 'high' | 'critical';
  finders: readonly Finder[];
}

/** Stored balances beside what the lines come to. */
const balancesSql = `
  SELECT account.id, account.company_id, account_number, account_name, account.balance AS stored_balance,
    calculated.balance AS calculated_balance, abs(account.balance - calculated.balance) AS difference
  FROM accounts account
  LEFT JOIN (
    SELECT account_id, sum(COALESCE(debit, 0) - COALESCE(credit, 0)) AS net FROM transaction_entries GROUP BY account_id
  ) lines ON lines.account_id = account.id
  CROSS JOIN LATERAL (
    SELECT CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN 1 ELSE -1 END * COALESCE(lines.net, 0) AS balance
  ) calculated
  WHERE abs(account.balance - calculated.balance) > 0.01`;

/**
 * Paid amounts beside what is applied to the invoices and was not paid back. Drafts and void invoices keep theirs. Where an older
 * version has recorded payments beside those of today, the review of the books tells which of them count.
 */
const paymentsSql = `
  SELECT invoice.id, invoice.company_id, invoice_number, amount_paid AS stored_amount_paid,
    applied.amount AS calculated_amount_paid, abs(amount_paid - applied.amount) AS difference
  FROM invoices invoice
  LEFT JOIN (
    SELECT invoice_id, sum(amount) AS amount FROM (
      SELECT invoice_id, amount FROM invoice_payment_rows
      UNION ALL
      SELECT invoice_id, amount_applied FROM customer_credit_applications WHERE NOT is_reversed
      UNION ALL
      SELECT invoice_id, -refund_amount FROM payment_refunds WHERE ${isPaidBackSql('payment_refunds')}
    ) application GROUP BY invoice_id
  ) paid ON paid.invoice_id = invoice.id
  CROSS JOIN LATERAL (SELECT GREATEST(COALESCE(paid.amount, 0), 0) AS amount) applied
  WHERE abs(amount_paid - applied.amount) > 0.01 AND lower(status) NOT IN ('draft', 'void', 'voided', 'cancelled')
    AND NOT EXISTS (
      SELECT FROM invoice_payments older
      WHERE older.invoice_id = invoice.id
        AND EXISTS (SELECT FROM customer_payment_applications WHERE invoice_id = older.invoice_id)
        AND NOT EXISTS (SELECT FROM customer_payments WHERE transaction_id = older.transaction_id)
    )`;

/**
 * Kept apart from the queries on balances and payments, because the repairs wrap those and need
 * all rows, not the first hundred. It fits only a query that returns id and difference; the id
 * settles the order among equal differences.
 */
const largestFirst = 'ORDER BY difference DESC, id LIMIT 100';

/**
 * The exception is SQL that continues the WHERE, so it must begin with AND and can refer to the
 * transaction as entry. Debits of 100.00 against credits of 99.98 are listed with a difference of
 * 0.02. A transaction without any lines drops out at the join and isn't seen here.
 */
const unbalancedSql = (exception: string) => `
  SELECT entry.id, description, transaction_date, total_debits, total_credits,
    abs(total_debits - total_credits) AS difference
  FROM transactions entry JOIN (
    SELECT transaction_id, sum(COALESCE(debit, 0)) AS total_debits, sum(COALESCE(credit, 0)) AS total_credits
    FROM transaction_entries GROUP BY transaction_id
  ) lines ON lines.transaction_id = entry.id
  WHERE abs(total_debits - total_credits) > 0.01 ${exception} ${largestFirst}`;

/** An entry of a locked period is completed by a later one: only together do they balance. So is the copy of an invoice's. */
const notCompleted = `AND NOT EXISTS (
  SELECT FROM review_repair_log WHERE correcting_transaction_id IS NOT NULL
    AND entry.id IN (correcting_transaction_id, source_transaction_id)
) AND NOT EXISTS (
  SELECT FROM review_repair_log log JOIN invoices ON invoices.id = item_id
  WHERE log.company_id = entry.company_id AND category = 'duplicate_invoice_journal' AND adjusted
    AND invoice_number = entry.reference_number AND lower(entry.transaction_type) = 'invoice'
)`;

/**
 * Builds the list anew for each run, because one query depends on whether a table exists at that
 * moment. The checks run in the order given here.
 */
async function describeChecks(): Promise<Check[]> {
  // to_regclass gives null for a table that isn't there, where naming it in a query would fail.
  // Without this question the balance check would end in an error on a database without
  // review_repair_log.
  const { rows } = await query<{ is_there: boolean }>(
    `SELECT to_regclass('review_repair_log') IS NOT NULL AS is_there`,
  );
  return [
    {
      key: 'foreignKeys',
      name: 'Foreign Key Constraints',
      severity: 'critical',
      finders: [
        {
          type: 'invalid_customer_reference',
          message: 'Invoices reference non-existent customers',
          sql: `SELECT id, invoice_number, customer_id FROM invoices
            WHERE NOT EXISTS (SELECT FROM customers WHERE id = customer_id) ORDER BY id`,
        },
        {
          type: 'invalid_vendor_reference',
          message: 'Bills reference non-existent vendors',
          sql: `SELECT id, bill_number, vendor_id FROM bills
            WHERE NOT EXISTS (SELECT FROM vendors WHERE id = vendor_id) ORDER BY id`,
        },
        {
          type: 'invalid_account_reference',
          message: 'Transaction entries reference non-existent accounts',
          sql: `SELECT id, transaction_id, account_id FROM transaction_entries
            WHERE NOT EXISTS (SELECT FROM accounts WHERE id = account_id) LIMIT 100`,
        },
      ],
    },
    {
      key: 'transactionBalance',
      name: 'Transaction Balance',
      severity: 'critical',
      finders: [
        {
          type: 'unbalanced_transactions',
          message: 'Transactions where debits do not equal credits',
          sql: unbalancedSql(rows[0]!.is_there ? notCompleted : ''),
        },
      ],
    },
    {
      key: 'accountBalances',
      name: 'Account Balance Accuracy',
      severity: 'high',
      finders: [
        {
          type: 'inaccurate_account_balances',
          message: 'Account balances do not match calculated balances',
          sql: `${balancesSql} ${largestFirst}`,
        },
      ],
    },
    {
      key: 'invoicePayments',
      name: 'Invoice Payment Totals',
      severity: 'high',
      finders: [
        {
          type: 'inaccurate_invoice_payments',
          message: 'Invoice amount_paid does not match sum of payments',
          sql: `${paymentsSql} ${largestFirst}`,
        },
      ],
    },
    {
      key: 'orphanedRecords',
      name: 'Orphaned Records',
      severity: 'high',
      finders: [
        orphans('accounts', 'Accounts', 'account_number, account_name'),
        orphans('transactions', 'Transactions', 'description, transaction_date'),
        orphans('invoices', 'Invoices', 'invoice_number'),
      ],
    },
  ];
}

/**
 * Names of tables and columns can't be passed as parameters, so they are put into the text of the
 * query. For that reason only literals from the code, as in the calls above, may come in here.
 */
function orphans(table: string, name: string, columns: string): Finder {
  return {
    type: `orphaned_${table}`,
    message: `${name} without company_id`,
    sql: `SELECT id, ${columns} FROM ${table} WHERE company_id IS NULL LIMIT 100`,
  };
}

/** Never fails: what could not be checked says so in its result. */
export async function runIntegrityChecks(): Promise<IntegrityRun> {
  console.log('🔍 Running data integrity checks...');
  const run: IntegrityRun = { timestamp: new Date().toISOString(), checks: {}, issuesFound: 0, criticalIssues: 0 };
  try {
    for (const check of await describeChecks()) {
      const result = await runCheck(check);
      // Counts groups and not rows: 40 invoices without their customer and 3 bills without their
      // vendor make 2. A check that ended in an error has no issues and adds 0, which is why such
      // checks are gathered separately below.
      const found = result.issues?.length ?? 0;
      run.checks![check.key] = result;
      run.issuesFound += found;
      if (result.severity === 'critical') run.criticalIssues += found;
    }
  } catch (error) {
    console.error('❌ Error running integrity checks:', error);
    const { message } = error as Error;
    // Reached when the list of checks can't be built, since runCheck catches the failures of
    // single queries. This result has no checks and isn't saved, so an earlier one of the same day
    // stays in place.
    return { timestamp: new Date().toISOString(), error: message, issuesFound: 0, criticalIssues: 0 };
  }
  const failed = Object.values(run.checks!).filter(({ status }) => status === 'error');
  for (const { name, error } of failed) console.error(`❌ ${name} could not be checked: ${error}`);
  // Success is announced only if nothing was found and each check could run. With no issues but a
  // failed check, the errors above are all that is logged.
  if (run.issuesFound === 0 && failed.length === 0) console.log('✅ All integrity checks passed!');
  else if (run.issuesFound > 0)
    console.warn(`⚠️ Found ${run.issuesFound} data integrity issues (${run.criticalIssues} critical)`);
  // Saved also when some checks ended in an error, so the history shows which ones could not run.
  saveIntegrityCheckResults(run);
  return run;
}

/**
 * Runs the finders one after the other and keeps a group for each that returns rows. The count is
 * that of the rows read, so where the query stops at 100, 250 faults are reported as 100.
 */
async function runCheck({ name, severity, finders }: Check): Promise<CheckResult> {
  try {
    const issues: IssueGroup[] = [];
    for (const { type, message, sql } of finders) {
      const { rows: records } = await query(sql);
      if (records.length > 0) issues.push({ type, count: records.length, records, message });
    }
    return issues.length > 0
      ? { name, status: 'failed', severity, issues }
      : { name, status: 'passed', severity: 'info', issues };
  } catch (error) {
    // One failing query decides for the whole check: what its other finders had already found is
    // not in the result.
    return { name, status: 'error', severity, error: (error as Error).message };
  }
}

/**
 * One file for each local day, so a second run on the same day replaces the first.
 */
const fileOf = (date: string) => join(logFolder(), `integrity-check-${date}.json`);

function saveIntegrityCheckResults(run: IntegrityRun): void {
  const file = fileOf(todayLocal());
  try {
    mkdirSync(logFolder(), { recursive: true });
    writeFileSync(file, JSON.stringify(run, null, 2));
    console.log(`📝 Integrity check results saved to ${file}`);
  } catch (error) {
    // A full disk or a missing right is logged and no more; the caller still gets the run.
    console.error('Error saving integrity check results:', error);
  }
}

/** Of the latest days, the newest first. */
export function getIntegrityCheckHistory(): IntegrityRun[] {
  try {
    const names = readdirSync(logFolder()).filter((name) => /^integrity-check-.*\.json$/.test(name));
    // Sorting the names as text gives the order of the days only as long as the date in them is
    // written year first and with a fixed width.
    const newest = names.sort().reverse().slice(0, keptRuns);
    // readRun returns a list of one or none, so a damaged file simply drops out. It has used up
    // one of the 30 places by then, and no older file takes it.
    return newest.flatMap(readRun);
  } catch (error) {
    // Before the first run there may be no folder yet. That is an empty history and not worth a
    // line in the log.
    if ((error as { code?: string }).code !== 'ENOENT') console.error('Error reading integrity check history:', error);
    return [];
  }
}

/** A server that was ended while it wrote a result left half of one, which must not hide the others. */
function readRun(name: string): IntegrityRun[] {
  try {
    return [JSON.parse(readFileSync(join(logFolder(), name), 'utf8'))];
  } catch (error) {
    console.error(`The result ${name} cannot be read:`, (error as Error).message);
    return [];
  }
}

/**
 * On success repaired is set, on failure error. After a failure the result doesn't tell how many
 * were put right before it.
 */
interface RepairResult {
  success: boolean;
  repaired?: number;
  error?: string;
}

/** Postings of a company wait while its accounts are summed up, so that none is lost. */
export function repairAccountBalances(): Promise<RepairResult> {
  return repairCompanies('account balances', balancesSql, async (client, companyId) => {
    // Must come before the recalculation, after which these accounts would no longer differ and
    // the count would be lost. The SELECT names no columns because only the number of rows is
    // needed.
    const { rowCount } = await client.query(`SELECT FROM (${balancesSql}) wrong WHERE company_id = $1`, [companyId]);
    await recalculateAllAccountBalances(client, companyId);
    return rowCount;
  });
}

/**
 * Looks for the wrong invoices of a company, locks them and looks again, then moves their paid
 * amounts by what is missing or too much. The first look serves only to know what to lock.
 */
export function repairInvoicePayments(): Promise<RepairResult> {
  return repairCompanies('invoice payment totals', paymentsSql, async (client, companyId) => {
    const wrongOnes = `SELECT * FROM (${paymentsSql}) wrong WHERE company_id = $1 ORDER BY id`;
    const { rows: seen } = await client.query<{ id: number }>(wrongOnes, [companyId]);
    // Locking in the order of the ids keeps two transactions that want the same invoices from each
    // holding what the other waits for.
    await client.query('SELECT FROM invoices WHERE id = ANY($1) ORDER BY id FOR NO KEY UPDATE', [
      seen.map(({ id }) => id),
    ]);
    // A payment may have been under way: what counts is what is wrong now that none can be.
    const { rows } = await client.query(wrongOnes, [companyId]);
    // An invoice that turned wrong between the two looks isn't locked, so it is left for the next
    // repair. One that was put right in the meantime is missing from the second look and isn't
    // moved.
    const held = new Set(seen.map(({ id }) => id));
    // Each move is a signed change in whole cents. With 120.00 stored and 100.00 calculated it is
    // 10000 - 12000 = -2000. The difference column of the query can't serve here, since it has
    // lost the sign.
    const moves = rows
      .filter(({ id }) => held.has(id))
      .map((row) => ({
        invoice_id: row.id,
        cents: toCents(row.calculated_amount_paid)! - toCents(row.stored_amount_paid)!,
      }));
    await moveAmountsPaid(client, companyId, moves);
    return moves.length;
  });
}

/** Company by company, so that nobody waits for the books of others. */
async function repairCompanies(
  what: string,
  wrongSql: string,
  repair: (client: Transaction, companyId: number) => Promise<number>,
): Promise<RepairResult> {
  console.log(`🔧 Repairing ${what}...`);
  try {
    // Rows without a company are left out, as there are no books to repair them in; for invoices
    // and accounts the check for orphaned records lists them.
    const { rows } = await query<{ company_id: number }>(
      `SELECT DISTINCT company_id FROM (${wrongSql}) wrong WHERE company_id IS NOT NULL ORDER BY company_id`,
    );
    let repaired = 0;
    // Each company has its own transaction, and the next begins when the last has ended. If the
    // third fails, the first two stay repaired and the rest are not tried.
    for (const { company_id: companyId } of rows)
      repaired += await journalTransaction((client) => repair(client, companyId));
    console.log(`✅ Repaired ${repaired} ${what}`);
    return { success: true, repaired };
  } catch (error) {
    console.error(`❌ Error repairing ${what}:`, error);
    return { success: false, error: (error as Error).message };
  }
}

export const integrityJob: Job = {
  name: 'Check of the data of all companies',
  schedule: '40 3 * * *',
  // Does nothing when the newest saved run is from today, for instance because somebody started
  // one by hand. The timestamp is in UTC and must become a local date first: five hours behind
  // UTC, 2027-01-02T04:30Z still belongs to January 1. A run that could not be saved doesn't count
  // as done.
  run: async () => {
    const latest = getIntegrityCheckHistory()[0];
    if (!latest || localDateStr(new Date(latest.timestamp)) !== todayLocal()) await runIntegrityChecks();
  },
};
