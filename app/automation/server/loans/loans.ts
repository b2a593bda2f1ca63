// Loans with the schedules by which they are paid back.
import { readAmount, readColumns, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { readSnapshot, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import {
  type ListedLoan,
  type Loan,
  type LoanDetail,
  type LoanPayment,
  loanStatuses,
  planPayments,
  regularPayment,
} from '../../common/loans.ts';
import { frequencies, isFrequency } from '../../common/periods.ts';

export const missingLoan = 'Loan not found';

/**
 * As a query gives the row, with updated_at as a Date.
 */
export type LoanRow = Omit<Loan, 'updated_at'> & { updated_at: Date };

/**
 * In months, so a hundred years. It also limits how many rows one loan can plan.
 */
const longestTerm = 1200;

/**
 * Ends in its WHERE clause so that callers can add another condition or an order. The left joins
 * keep loans whose accounts aren't chosen. The company is $1, so further values start at $2.
 */
const loanSql = `
  SELECT loan.*, liability.account_name AS liability_account_name,
    interest.account_name AS interest_expense_account_name, payment.account_name AS payment_account_name
  FROM loans loan
    LEFT JOIN accounts liability ON liability.id = liability_account_id
    LEFT JOIN accounts interest ON interest.id = interest_expense_account_id
    LEFT JOIN accounts payment ON payment.id = payment_account_id
  WHERE loan.company_id = $1`;

export function listLoans(companyId: number): Promise<ListedLoan[]> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<ListedLoan>(`${loanSql} ORDER BY loan.status, loan_name, loan.id`, [companyId]);
    return rows;
  });
}

/**
 * The loan is looked up first, with its company. The schedule is then read by loan alone, so it
 * must not be reached for a loan that wasn't found.
 */
export function readLoan(companyId: number, id: number): Promise<LoanDetail> {
  return readSnapshot(async (client) => {
    const { rows: loans } = await client.query<ListedLoan>(`${loanSql} AND loan.id = $2`, [companyId, id]);
    if (!loans[0]) throw notFound(missingLoan);
    const { rows: schedule } = await client.query<LoanPayment>(
      'SELECT * FROM loan_amortization WHERE loan_id = $1 ORDER BY payment_number',
      [id],
    );
    return { loan: loans[0], schedule };
  });
}

/**
 * Reads the terms and the changeable columns before saving anything, then inserts the loan and
 * plans its schedule with the same client.
 */
export function createLoan(author: Author, body: unknown): Promise<LoanRow> {
  const { companyId, actor } = author;
  const terms = readTerms(fieldsOf(body));
  const columns: Columns = { ...terms, ...readColumns(fieldsOf(body), changeableColumns) };
  // Catches a name that wasn't sent as well as an empty one.
  if (!columns.loan_name) throw badRequest('A loan name is required');
  return saveOnce(companyId, body, async (client) => {
    await requireOwn(client, companyId, accountsOf(columns));
    // What is owed starts as the whole amount, and the regular payment is worked out from the
    // terms: 860.66 for 10,000 at 6 percent over 12 months. These fields stand after the spread,
    // so the body can't set them.
    const loan = await insertRow<LoanRow>(client, 'loans', companyId, {
      ...columns,
      current_balance: terms.original_amount,
      monthly_payment: centsToDecimal(regularPayment(terms)),
      status: 'active',
    });
    // Comes after the insert, because the rows refer to the new id. Without a number and an amount
    // the whole schedule is planned.
    await writeSchedule(client, companyId, loan);
    auditChange(client, companyId, actor, 'loan', loan.id, 'create', `Loan "${loan.loan_name}" created`);
    return loan;
  });
}

/** What doesn't settle the payments can be changed at any time. */
const changeableColumns = {
  loan_name: [readText],
  lender_name: [readText],
  notes: [readText],
  liability_account_id: [readId],
  interest_expense_account_id: [readId],
  payment_account_id: [readId],
} satisfies Parameters<typeof readColumns>[1];

const accountsOf = (columns: Columns) => ({
  accounts: [columns.liability_account_id, columns.interest_expense_account_id, columns.payment_account_id],
});

/**
 * The fields that settle the payments. They are read when a loan is created and at no other time,
 * since a change would no longer fit the schedule. Throws at the first field that is wrong.
 */
function readTerms(fields: Record<string, unknown>) {
  const cents = readAmount(fields.original_amount);
  if (cents === null) throw badRequest('The loan amount must be above 0');
  const rate = readRate(fields.annual_interest_rate);
  // The rate is decimal text, so a negative one is known by its sign. Zero is allowed and gives a
  // loan without interest.
  if (rate === null || rate.startsWith('-')) throw badRequest('The interest rate must be 0 or more');
  const term_months = readId(fields.term_months);
  // Covers a term that can't be read as well as one that is too long.
  if (!term_months || term_months > longestTerm) throw badRequest(`The term must be 1 to ${longestTerm} months`);
  const [start_date, first_payment_date] = [readDate(fields.start_date), readDate(fields.first_payment_date)];
  if (!start_date || !first_payment_date) throw badRequest('The start date and the first payment date are required');
  // An empty text also means monthly, not just a missing field.
  const payment_frequency = fields.payment_frequency || 'monthly';
  if (!isFrequency(payment_frequency)) throw badRequest(`payment_frequency must be one of: ${frequencies.join(', ')}`);
  return {
    loan_type: readText(fields.loan_type) ?? 'term',
    original_amount: centsToDecimal(cents),
    annual_interest_rate: rate,
    term_months,
    start_date,
    first_payment_date,
    payment_frequency,
  };
}

/**
 * The same size as the column, DECIMAL(7,4): up to three digits before the point and four after
 * it.
 */
const readRate = decimalColumn('The interest rate', { digits: 7, decimals: 4 });

/**
 * Changes names, notes, accounts and the status. Other fields of the body, the terms among them,
 * are passed over without a refusal.
 */
export function changeLoan({ companyId, actor }: Author, id: number, body: unknown): Promise<LoanRow> {
  const fields = fieldsOf(body);
  const columns = readColumns(fields, { ...changeableColumns, status: [readText] });
  // Null means the name was sent empty, which is refused; undefined means it wasn't sent, and then
  // the old one stays.
  if (columns.loan_name === null) throw badRequest('A loan name is required');
  // The cast lets includes take a value that isn't known to be a status yet.
  if (columns.status !== undefined && !(loanStatuses as readonly unknown[]).includes(columns.status))
    throw badRequest(`status must be one of: ${loanStatuses.join(', ')}`);
  // The id from the path stands last, so the body can't replace it.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // Hands over the updated_at that came with the body, unlike the payments and the deletion,
    // which give none.
    await holdRecord<LoanRow>(client, 'loans', companyId, id, fields.updated_at, missingLoan);
    await requireOwn(client, companyId, accountsOf(columns));
    const loan = await updateRow<LoanRow>(client, 'loans', companyId, id, { ...columns, updated_at: new Date() });
    auditChange(client, companyId, actor, 'loan', id, 'update', `Loan "${loan!.loan_name}" changed`);
    return loan!;
  });
}

/**
 * Refuses as soon as one payment is recorded, because its entry belongs to the loan. Unpaid rows
 * are no hindrance: the foreign key deletes them with the loan.
 */
export function deleteLoan({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const loan = await holdRecord<LoanRow>(client, 'loans', companyId, id, undefined, missingLoan);
    // No columns are selected, since just the number of rows is looked at.
    const { rowCount } = await client.query('SELECT FROM loan_amortization WHERE loan_id = $1 AND is_paid LIMIT 1', [
      id,
    ]);
    if (rowCount > 0) throw badRequest('Cannot delete loan with recorded payments. Set status to inactive instead.');
    await client.query('DELETE FROM loans WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'loan', id, 'delete', `Loan "${loan.loan_name}" deleted`);
  });
}

/** Plans the payments from that one on anew, for what is owed before it. */
export async function writeSchedule(
  client: Transaction,
  companyId: number,
  loan: LoanRow,
  firstNumber?: number,
  owedCents?: number,
): Promise<void> {
  // Planned in cents and written as decimals. The payment amount is the sum of its two parts, so
  // the three always agree.
  const rows = planPayments(loan, firstNumber, owedCents).map((payment) => ({
    payment_number: payment.number,
    payment_date: payment.date,
    payment_amount: centsToDecimal(payment.principalCents + payment.interestCents),
    principal_amount: centsToDecimal(payment.principalCents),
    interest_amount: centsToDecimal(payment.interestCents),
    remaining_balance: centsToDecimal(payment.remainingCents),
  }));
  // Deletes paid rows too if their number is in the range, so callers must start after the last
  // payment they want to keep: at 3 when 2 has just been paid, at 2 when 2 is taken back. Without
  // a number it starts at 1 and clears everything.
  await client.query('DELETE FROM loan_amortization WHERE loan_id = $1 AND payment_number >= $2', [
    loan.id,
    firstNumber ?? 1,
  ]);
  // Writes the rows in one statement, from a JSON list whose column names must match the keys
  // above. An empty list inserts nothing, as when the loan is paid off. Paid state and extra
  // principal aren't named and take their defaults.
  await client.query(
    `INSERT INTO loan_amortization (company_id, loan_id, payment_number, payment_date, payment_amount, principal_amount,
       interest_amount, remaining_balance)
     SELECT $1, $2, payment_number, payment_date, payment_amount, principal_amount, interest_amount, remaining_balance
     FROM json_to_recordset($3) AS planned (payment_number integer, payment_date date, payment_amount numeric,
       principal_amount numeric, interest_amount numeric, remaining_balance numeric)
     ORDER BY payment_number`,
    [companyId, loan.id, JSON.stringify(rows)],
  );
}
