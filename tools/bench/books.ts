// Large books to measure on.
import { query } from '../../app/frame/server/database.ts';
import { settleBooks } from './settle.ts';

export interface LargeBooks {
  /** An account with a line in each of the 500,000 entries. */
  bankAccountId: number;
  /** An account with 20,000 lines. */
  clearingAccountId: number;
  /** A text that 50 lines of each of the two carry. */
  rareText: string;
}

const entryCount = 500_000;
const clearingLineCount = 20_000;
const accountCount = 2000;

/** Gives an empty company 2,000 accounts and 1,000,000 journal lines over the last five years, past the posting core. */
export async function fillBooks(companyId: number): Promise<LargeBooks> {
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type)
     SELECT $1, 10000 + number, 'Project expenses ' || number, 'Expense' FROM generate_series(1, $2::integer) number`,
    [companyId, accountCount],
  );
  const { rows } = await query<{ ids: number[] }>(
    'SELECT array_agg(id ORDER BY id DESC) AS ids FROM accounts WHERE company_id = $1',
    [companyId],
  );
  const [bankAccountId, clearingAccountId, ...others] = rows[0]!.ids as [number, number, ...number[]];
  await query(fillStatement, [companyId, entryCount, clearingLineCount, bankAccountId, clearingAccountId, others]);
  await query(
    `WITH line AS MATERIALIZED (
       SELECT account_id, sum(debit - credit) AS total FROM transaction_entries WHERE company_id = $1 GROUP BY account_id
     )
     UPDATE accounts SET balance = line.total FROM line WHERE accounts.id = line.account_id`,
    [companyId],
  );
  await settleBooks();
  return { bankAccountId, clearingAccountId, rareText: 'Zebra crossing' };
}

/** Each entry takes its amount from the bank account; every 400th of the first 20,000 carries the rare text. */
const fillStatement = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, description, reference_number, total_amount)
    SELECT $1, current_date - (number % 1825)::integer,
      CASE WHEN number <= $3 AND number % 400 = 0 THEN 'Zebra crossing ' ELSE 'Regular delivery ' END || number,
      'R' || number, 10 + number % 90
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount, substr(reference_number, 2)::integer AS number
  )
  INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
  SELECT $1, entry.id, entry.transaction_date, line.account_id, line.debit, line.credit
  FROM entry
  CROSS JOIN LATERAL (VALUES
    (CASE WHEN number <= $3 THEN $5::integer ELSE ($6::integer[])[1 + number % cardinality($6)] END, total_amount, 0),
    ($4::integer, 0, total_amount)
  ) line (account_id, debit, credit)`;
