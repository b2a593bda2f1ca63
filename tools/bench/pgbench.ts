// The same postings by hand: a pgbench script that writes header, lines, balances and the company's data version.
import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { promisify } from 'node:util';

const clients = 8;

/** Companies whose ids, and whose accounts' ids, follow each other without a gap. */
export interface CompanyRange {
  firstCompanyId: number;
  companyCount: number;
  firstAccountId: number;
  accountsPerCompany: number;
}

/** Accounts are updated in the order of their ids, then the company, as the application does it. */
const posting = `
\\set company random(0, :companyCount - 1)
\\set half :accountsPerCompany / 2
\\set lower :firstAccountId + :company * :accountsPerCompany + random(0, :half - 1)
\\set upper :firstAccountId + :company * :accountsPerCompany + :half + random(0, :half - 1)
\\set company :firstCompanyId + :company
BEGIN;
INSERT INTO transactions (company_id, transaction_date, description, transaction_type, total_amount)
  VALUES (:company, current_date, 'By hand', 'General Journal', 12.34) RETURNING id AS entry \\gset
INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
  VALUES (:company, :entry, current_date, :lower, 12.34, 0), (:company, :entry, current_date, :upper, 0, 12.34);
UPDATE accounts SET balance = balance + 12.34 WHERE id = :lower;
UPDATE accounts SET balance = balance - 12.34 WHERE id = :upper;
UPDATE companies SET data_version = data_version + 1 WHERE id = :company;
COMMIT;
`;

export async function hasPgbench(): Promise<boolean> {
  return promisify(execFile)('pgbench', ['--version']).then(
    () => true,
    () => false,
  );
}

/** Postings a second into these companies. */
export async function measurePgbench(folder: string, companies: CompanyRange, seconds: number): Promise<number> {
  const script = `${folder}/posting.sql`;
  writeFileSync(script, posting);
  const { DB_HOST, DB_PORT, DB_NAME, DB_USER, DB_PASSWORD } = process.env;
  const variables = Object.entries(companies).map(([name, value]) => `--define=${name}=${value}`);
  const { stdout } = await promisify(execFile)(
    'pgbench',
    [
      ...['--no-vacuum', '--protocol=prepared', `--client=${clients}`, '--jobs=4', `--time=${seconds}`],
      ...[`--file=${script}`, ...variables],
    ],
    {
      env: {
        ...process.env,
        PGHOST: DB_HOST,
        PGPORT: DB_PORT,
        PGDATABASE: DB_NAME,
        PGUSER: DB_USER,
        PGPASSWORD: DB_PASSWORD,
      },
    },
  );
  return Number(/tps = ([\d.]+)/.exec(stdout)?.[1]);
}
