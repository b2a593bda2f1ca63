// The connection between a company and its payroll provider: who is connected, which employees the provider has still to
// hear of, and its payroll runs on their way into the books.
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner, withOwnConnection } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { linkEmployees } from '../import/employee-links.ts';
import { postPayrollRun } from '../runs/payroll-run.ts';
import { type EmployeePay, entryParts, totalsOf } from '../runs/run-entry.ts';
import { refuseSameRun } from '../runs/same-run.ts';
import { GustoProvider } from './gusto.ts';
import { externalIdOf, listOf, type NamesById, readProviderRun } from './gusto-payroll.ts';
import {
  type IPayrollProvider,
  type PayrollConnection,
  type ProviderTokens,
  type PushedEmployee,
  type PushResult,
  providerFailure,
} from './payroll-provider.ts';

/**
 * Signing in passes null, as there is no connection yet; the other callers pass the stored row.
 * Upper and lower case don't matter. A name without an implementation fails here, before any
 * request is sent.
 */
export const PayrollProviderFactory = {
  create(provider: string, connection: PayrollConnection | null): IPayrollProvider {
    const name = provider.toLowerCase();
    if (name === 'gusto') return new GustoProvider(connection);
    if (name === 'adp') throw providerFailure('ADP provider not yet implemented');
    throw providerFailure(`Unknown payroll provider: ${provider}`);
  },
};

export interface EmployeeSync {
  success: number;
  failed: number;
  results: PushResult[];
}

/**
 * Amounts are in whole currency units here, converted from the cents in which the run is computed.
 */
export interface ImportedRun {
  transactionId: number;
  totalGrossWages: number;
  employerTaxes: number;
  employeeTaxWithholdings: number;
  benefitDeductions: number;
  netPay: number;
  /** The lines of the journal entry. */
  entriesCreated: number;
}

/** The connection that was made last, where a company has several. */
export async function getConnection(companyId: number): Promise<PayrollConnection | null> {
  const { rows } = await database.query<PayrollConnection>(
    'SELECT * FROM payroll_connections WHERE company_id = $1 AND is_active ORDER BY id DESC LIMIT 1',
    [companyId],
  );
  // Null when the company has no active connection; the syncing and importing functions turn that
  // into a failure.
  return rows[0] ?? null;
}

export async function createConnection(
  runner: Runner,
  companyId: number,
  provider: string,
  { access_token, refresh_token, expires_at }: Omit<ProviderTokens, 'expires_at'> & { expires_at: Date | null },
  externalCompanyId: string | null,
): Promise<PayrollConnection> {
  // Adds a row and leaves earlier ones as they are. As getConnection takes the highest id, the new
  // one is used from then on. The tokens are encrypted before they reach the query.
  const { rows } = await runner.query<PayrollConnection>(
    `INSERT INTO payroll_connections (company_id, provider, access_token_encrypted, refresh_token_encrypted, token_expires_at,
       external_company_id)
     VALUES ($1, $2, $3, $4, $5, $6) RETURNING *`,
    [companyId, provider.toLowerCase(), encrypt(access_token), encrypt(refresh_token), expires_at, externalCompanyId],
  );
  return rows[0]!;
}

export async function disconnectProvider(companyId: number): Promise<void> {
  // Switches off each connection of the company, not just the latest, since otherwise
  // getConnection would fall back to an older one. The rows stay, and the sync log still joins to
  // them.
  await database.query('UPDATE payroll_connections SET is_active = FALSE WHERE company_id = $1', [companyId]);
}

export async function readSyncLog(companyId: number): Promise<object[]> {
  const { rows } = await database.query(
    `SELECT log.*, provider FROM payroll_sync_log log JOIN payroll_connections connection ON connection.id = connection_id
     WHERE company_id = $1 ORDER BY started_at DESC, log.id DESC LIMIT 50`,
    [companyId],
  );
  return rows;
}

/** Tells the provider of everybody who is new or has changed. Two syncs at once would create each of them twice there. */
export function syncEmployees(companyId: number): Promise<EmployeeSync> {
  // The advisory lock belongs to the database session, so one client has to be held for the whole
  // sync. With a client taken from the pool for a single query, the lock would sit on a session
  // that others go on to use.
  return withOwnConnection(async (client) => {
    // The first key names the kind of work and the second the company, so companies don't block
    // each other. Trying doesn't wait: a second sync is refused at once. The time comes from the
    // same query and thus lies before the employees are read.
    const { rows } = await client.query<{ is_free: boolean; started_at: Date }>(
      "SELECT pg_try_advisory_lock(hashtext('payroll sync'), $1) AS is_free, now() AS started_at",
      [companyId],
    );
    if (!rows[0]!.is_free) throw new Refusal(409, 'The employees are being synced already.');
    // Read only after the lock is held, as are the employees, so this sync sees the mappings that
    // an earlier one has written.
    const connection = await getConnection(companyId);
    if (!connection) throw providerFailure('No payroll connection found');
    const employees = await findChangedEmployees(connection);
    // One provider object serves the whole loop, so tokens renewed for one employee are used for
    // the next.
    const provider = PayrollProviderFactory.create(connection.provider, connection);
    const results: PushResult[] = [];
    for (const employee of employees) {
      // Sent singly, although the method takes a list, so that each mapping is stored before the
      // next employee goes out. If the sync breaks off after three, those three are already known.
      const [result] = await provider.syncEmployees([employee]);
      await keepMapping(connection.id, rows[0]!.started_at, result!);
      results.push(result!);
    }
    const failed = results.filter(({ status }) => status === 'failed').length;
    await logSync(database, connection.id, 'employees', 'export', results.length - failed, failed);
    // Set even when some employees failed. Who is sent again depends on the time in the mapping,
    // not on this one.
    await database.query('UPDATE payroll_connections SET last_synced_at = now() WHERE id = $1', [connection.id]);
    return { success: results.length - failed, failed, results };
  });
}

async function findChangedEmployees({ id, company_id }: PayrollConnection): Promise<PushedEmployee[]> {
  // The connection is part of the join condition, so an employee without a mapping for it stays in
  // with nulls and counts as new. In the WHERE clause it would be dropped. After connecting anew
  // the connection's id is different, and everybody is sent again.
  const { rows } = await database.query<PushedEmployee>(
    `SELECT employee.id, external_employee_id, first_name, last_name, email, date_of_birth, ssn, job_title, hire_date,
       pay_rate, pay_type
     FROM employees employee LEFT JOIN employee_payroll_mapping mapping ON employee_id = employee.id AND connection_id = $1
     WHERE company_id = $2 AND (last_synced_at IS NULL OR last_synced_at < updated_at)
     ORDER BY employee.id`,
    [id, company_id],
  );
  return rows;
}

/**
 * Kept at once: whoever is known there, but not here, would be created again by the next sync. What counts is when the
 * records were read, so that whoever was changed meanwhile is pushed again.
 */
async function keepMapping(connectionId: number, readAt: Date, result: PushResult): Promise<void> {
  // Without a mapping, or with its old time, a failed employee is found again by the next sync.
  if (result.status === 'failed') return;
  // If records were read at 10:00:00 and somebody was edited at 10:00:05, the mapping says
  // 10:00:00 and the next sync picks that person up.
  await database.query(
    `INSERT INTO employee_payroll_mapping (employee_id, connection_id, external_employee_id, last_synced_at, sync_status)
     VALUES ($1, $2, $3, $4, 'synced')
     ON CONFLICT (employee_id, connection_id)
       DO UPDATE SET external_employee_id = excluded.external_employee_id, last_synced_at = $4, sync_status = 'synced'`,
    [result.employee_id, connectionId, result.external_id, readAt],
  );
}

async function logSync(
  runner: Runner,
  connectionId: number,
  type: 'employees' | 'payroll run',
  direction: 'export' | 'import',
  processed: number,
  failed = 0,
): Promise<void> {
  // A sync with any failure is partial, even if nobody succeeded; one with nothing to send is a
  // success with zero records.
  await runner.query(
    `INSERT INTO payroll_sync_log (connection_id, sync_type, sync_direction, status, records_processed, records_failed,
       started_at, completed_at)
     VALUES ($1, $2, $3, $4, $5, $6, now(), now())`,
    [connectionId, type, direction, failed === 0 ? 'success' : 'partial', processed, failed],
  );
}

/**
 * Posts a run of the provider, once for each company unless it was voided. The provider is asked before anything is locked. Its
 * register may have been imported as a file already.
 */
export async function importPayrollRun(author: Author, runId: string, allowsSameRun: boolean): Promise<ImportedRun> {
  const { companyId } = author;
  const connection = await getConnection(companyId);
  if (!connection) throw providerFailure('No active payroll connection found for this company');
  const provider = PayrollProviderFactory.create(connection.provider, connection);
  const answer = await provider.getPayrollRun(runId);
  const known = await readKnownEmployees(connection.id);
  // True for an empty list as well, so no names are fetched for a run that readProviderRun will
  // refuse anyway.
  const isKnown = listOf(answer.employee_compensations).every((each) => known.names.has(externalIdOf(each)));
  // The provider's list is fetched only if somebody in the run is unknown here. Known names are
  // spread last, so for the same id the name from the books wins.
  const names = isKnown ? known.names : new Map([...(await readProviderNames(provider)), ...known.names]);
  const run = readProviderRun(answer, names);
  // Linking, both checks, the posting and the log entry share this client, so they belong to one
  // transaction.
  return journalTransaction(async (client) => {
    const linked = await linkEmployees(client, companyId, run.employees);
    // Pairs the two lists by position, so linkEmployees has to keep order and length. An employee
    // known by the provider's id takes precedence over the one that linking found.
    const employees = linked.map((employee, index) => ({
      ...employee,
      employeeId: known.ids.get(run.employees[index]!.externalId) ?? employee.employeeId,
    }));
    // Comes after the ids are settled, as it is given the linked employees. The flag reaches only
    // this check and doesn't lift the refusal of the same provider run below.
    await refuseSameRun(client, companyId, employees, run.paymentDate, allowsSameRun);
    const { transactionId } = await refuseDuplicate(new Refusal(409, 'This payroll run is in the books already.'), () =>
      postPayrollRun(client, author, {
        employees,
        paymentDate: run.paymentDate,
        source: {
          source_provider: connection.provider,
          external_run_id: runId,
          pay_period_start: run.periodStart,
          pay_period_end: run.periodEnd,
        },
        entry: { transaction_type: 'Payroll', description: `Payroll by ${connection.provider}` },
      }),
    );
    // Logged through the transaction's client, so the entry doesn't outlive a posting that is
    // rolled back. The employee sync logs outside any transaction instead, as its pushes can't be
    // taken back.
    await logSync(client, connection.id, 'payroll run', 'import', employees.length);
    return { transactionId, ...summarize(employees) };
  });
}

/**
 * Works from the same employees that were posted and counts the lines with entryParts, so the
 * database needn't be read again.
 */
function summarize(employees: readonly EmployeePay[]): Omit<ImportedRun, 'transactionId'> {
  const totals = totalsOf(employees);
  return {
    totalGrossWages: centsToNumber(totals.gross),
    employerTaxes: centsToNumber(totals.employerTaxes),
    employeeTaxWithholdings: centsToNumber(totals.employeeTaxes),
    benefitDeductions: centsToNumber(totals.deductions),
    netPay: centsToNumber(totals.net),
    entriesCreated: entryParts(employees).length,
  };
}

/** Those whom the provider got from here. */
async function readKnownEmployees(connectionId: number): Promise<{ names: NamesById; ids: Map<string, number> }> {
  // Joining the names with concat_ws skips a missing part, so no stray space is left.
  const { rows } = await database.query<{ external_id: string; id: number; name: string }>(
    `SELECT external_employee_id AS external_id, employee.id, concat_ws(' ', first_name, last_name) AS name
     FROM employee_payroll_mapping JOIN employees employee ON employee.id = employee_id WHERE connection_id = $1`,
    [connectionId],
  );
  return {
    names: new Map(rows.map((row) => [row.external_id, row.name])),
    ids: new Map(rows.map((row) => [row.external_id, row.id])),
  };
}

async function readProviderNames(provider: IPayrollProvider): Promise<NamesById> {
  const people = await provider.getEmployees();
  // Each person is entered under both ids where both exist, because externalIdOf may yield either:
  // id 12 with uuid ab gives two entries with one name. Missing ids are left out.
  return new Map(
    people.flatMap(({ id, uuid, first_name, last_name }) =>
      [id, uuid].filter(Boolean).map((key): [string, string] => [String(key), `${first_name} ${last_name}`]),
    ),
  );
}
