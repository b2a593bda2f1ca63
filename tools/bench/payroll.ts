// How fast payroll is read and written in a company with 500 employees and five years of weekly runs: 130,000 lines.

import { closeDatabase, database, query } from '../../app/frame/server/database.ts';
import type { ParsedRegister } from '../../app/payroll/common/payroll-import.ts';
import { buildPaystubLines } from '../../app/payroll/server/paychecks/paystubs.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';

const runs = 9;
/**
 * Last year is over, so all its runs lie in the past, whatever the day of the bench.
 */
const year = new Date().getFullYear() - 1;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  await fillPayroll(company.companyId);
  // What a page does with the answer is its own time.
  const read = async (path: string) => {
    const headers = { Authorization: `Bearer ${company.token}`, 'X-Company-ID': String(company.companyId) };
    const answer = await fetch(addresses.url + path, { headers });
    if (answer.status !== 200) throw new Error(await answer.text());
    // `fetch` resolves as soon as the headers are there. Only reading the body to its end counts
    // the whole transfer.
    await answer.arrayBuffer();
  };
  const measure = async (what: string, path: string, atMost: number) =>
    report({ what, value: await medianMs(runs, () => read(path)), unit: 'ms', atMost });
  await measure('Payroll summary of a year with 26,000 lines', `/api/reports/payroll-summary?year=${year}`, 150);
  await measure('Its year-to-date figures', `/api/payroll/employee-ytd?year=${year}`, 150);
  await measure('Its register', `/api/reports/payroll-register?year=${year}`, 150);
  await measure('The overview', `/api/payroll/overview?year=${year}`, 150);
  await measure('What Write Paycheck needs to open', '/api/payroll/paycheck/setup', 100);
  await measure('500 employees', '/api/employees', 100);
  // These two follow the reading, and the import comes last: it posts further runs to the same
  // company, which would make the reports above larger than their titles say.
  await measurePaystub(company.companyId);
  await measureImport(company);
  await closeDatabase();
  await stop();
}

async function measurePaystub(companyId: number): Promise<void> {
  // The highest id is the line written last, as the filling inserts in the order of runs and
  // employees.
  const { rows } = await query<{ id: number }>(
    'SELECT max(id) AS id FROM payroll_import_employees WHERE company_id = $1',
    [companyId],
  );
  // Called directly in this process, so neither the server nor the network is part of this figure.
  const value = await medianMs(runs, () => buildPaystubLines(database, companyId, [rows[0]!.id]));
  report({ what: 'A paystub', value, unit: 'ms', atMost: 20 });
}

async function measureImport(company: CompanySession): Promise<void> {
  // The columns agree with each other: 1000 less 100, 62, 14.50 and 40 leaves 783.50, and the
  // employer's 76.50 is 62 + 14.50.
  const lines = Array.from(
    { length: 5000 },
    (_, index) => `"Worker ${index}",1000.00,100.00,62.00,14.50,40.00,783.50,76.50`,
  );
  const headings = 'Employee Name,Gross Pay,Federal Tax,Social Security,Medicare,State Tax,Net Pay,Employer Taxes';
  // Builds a new form for each request; its text is put together within the measured time.
  const form = () => {
    const data = new FormData();
    data.append('file', new Blob([[headings, ...lines].join('\n')]), 'register.csv');
    return data;
  };
  const parse = async () => (await company.post('/api/payroll/import/parse', form())).body as ParsedRegister;
  report({ what: 'Reading a register of 5,000 employees', value: await medianMs(3, parse), unit: 'ms', atMost: 1000 });
  // Measuring keeps no answer, so the file is read once more for the rows and the mapping that the
  // preview needs.
  const { allRows: rows, autoMapping: columnMapping } = await parse();
  const preview = async () => (await company.post('/api/payroll/import/preview', { rows, columnMapping })).body;
  report({ what: 'Its preview', value: await medianMs(3, preview), unit: 'ms', atMost: 1000 });
  // Likewise fetched once more, outside the measurement, as the input for posting.
  const { employeeSummaries } = await preview();
  const post = async () => {
    // The same summaries are posted in every run, hence `allow_same_run`. Each posting adds
    // another run of 5,000 employees.
    const answer = await company.post('/api/payroll/import/confirm', { employeeSummaries, allow_same_run: true });
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
  };
  report({ what: 'Posting it', value: await medianMs(3, post), unit: 'ms', atMost: 2000 });
}

/**
 * Employees and runs come first, since the lines are made by joining the two.
 */
async function fillPayroll(companyId: number): Promise<void> {
  await query(
    `INSERT INTO employees (company_id, first_name, last_name, department, pay_type, pay_rate)
     SELECT $1, 'Worker', number::text, 'Department ' || number % 9, 'hourly', 25 FROM generate_series(1, 500) number`,
    [companyId],
  );
  // Both ends count, so 259 weeks back from 28 December make 260 runs, 52 of them in the year
  // measured. The totals are those of 500 equal lines: 500 × 1000 gross, 500 × 216.50 = 108,250
  // taxes and 500 × 783.50 = 391,750 net.
  await query(
    `INSERT INTO payroll_imports (company_id, payment_date, run_date, total_gross_wages, total_employee_taxes, total_deductions,
       total_net_pay, employee_count)
     SELECT $1, day, day, 500000, 108250, 0, 391750, 500
     FROM generate_series(make_date($2, 12, 28) - 259 * 7, make_date($2, 12, 28), interval '7 days') AS day`,
    [companyId, year],
  );
  // Joins every run with every employee of the company: 260 × 500 = 130,000 lines, of which 52 ×
  // 500 = 26,000 fall in the year measured. The amounts must stay in step with `detail` and with
  // the totals of the runs.
  await query(
    `INSERT INTO payroll_import_employees (company_id, payroll_import_id, employee_id, employee_name, gross_wages, federal_tax,
       state_tax, social_security, medicare, net_pay, paycheck_detail)
     SELECT $1, run.id, employee.id, concat_ws(' ', first_name, last_name), 1000, 100, 40, 62, 14.5, 783.5, $2
     FROM payroll_imports run JOIN employees employee ON employee.company_id = run.company_id
     WHERE run.company_id = $1 ORDER BY run.id, employee.id`,
    [companyId, JSON.stringify(detail)],
  );
  await query('VACUUM ANALYZE employees, payroll_imports, payroll_import_employees');
}

/**
 * The key serves as the label too, and every line names the same account.
 */
const line = (kind: string, key: string, amount: number) => ({ kind, key, label: key, amount, account_id: 1 });
/**
 * The same paycheck for every line: its withholdings of 100, 62, 14.50 and 40 are the taxes in the
 * columns that `fillPayroll` writes. It is complete before `run` is called, though it stands below
 * its use.
 */
const detail = {
  lines: [
    line('earning', 'gross', 1000),
    line('withholding', 'federal', 100),
    line('withholding', 'social_security', 62),
    line('withholding', 'medicare', 14.5),
    line('withholding', 'state', 40),
  ],
  tax_expense_account_id: 1,
  bank_account_id: 1,
};
