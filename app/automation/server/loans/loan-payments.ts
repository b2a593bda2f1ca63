// Payments on loans. Each posts an entry that belongs to its loan, and they are made and taken back in the schedule's order.
import { readCents, readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import type { LoanPayment } from '../../common/loans.ts';
import { type LoanRow, missingLoan, writeSchedule } from './loans.ts';

/**
 * Answered when no row of the loan has the asked number, a number that couldn't be read included.
 */
const missingPayment = 'The loan has no such payment';
/**
 * Given when the entry is posted and again when it is deleted, so both have to name the loan in
 * the same way. An entry with an owner can't be voided from the list of transactions.
 */
const ownerOf = (id: number) => ({ type: 'loan', id });

/**
 * Amounts are in currency units and not in cents: the first payment on 10,000 at 6 percent over 12
 * months gives a principal of 810.66 and an interest of 50.
 */
export interface RecordedPayment {
  /** What it took off the loan, extra principal included. */
  principal: number;
  interest: number;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Reads and checks the body first, then does the rest through the one client that postOnce hands
 * over: find the row that is due, post its entry, mark it paid, plan the rest anew if needed and
 * set the balance.
 */
export function recordLoanPayment(author: Author, loanId: number, body: unknown): Promise<RecordedPayment> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const date = readDate(fields.payment_date);
  if (!date) throw badRequest('Please select a payment date');
  // An empty field counts as no extra. A value that can't be read gives null and is refused along
  // with negative amounts, which would otherwise raise the debt.
  const extraCents = isEmptyField(fields.extra_principal) ? 0 : readCents(fields.extra_principal);
  if (extraCents === null || extraCents < 0) throw badRequest('The extra principal must be an amount');
  // The id of the path stands after the spread, so an id in the body can't take its place.
  return postOnce(companyId, { ...fields, id: loanId }, async (client) => {
    // Has to come before findNextPayment, which looks by loan alone: this is the step that ties
    // the loan to the company.
    const loan = await holdRecord<LoanRow>(client, 'loans', companyId, loanId, undefined, missingLoan);
    const payment = await findNextPayment(client, loanId, readId(fields.payment_number));
    // The planned row holds what is owed after the regular payment, so just the extra is still to
    // come off. With 8,374.63 planned, an extra of 4,000 leaves 4,374.63, while 9,000 would go
    // below zero and is refused.
    const owedCents = toCents(payment.remaining_balance)! - extraCents;
    if (owedCents < 0)
      throw badRequest(`After this payment only ${formatMoney(toCents(payment.remaining_balance)!)} is still owed`);
    // The entry takes regular and extra principal as one amount, such as 814.71 + 4,000 =
    // 4,814.71. The interest stays as planned, because extra principal lowers it from the next
    // payment on.
    const principalCents = toCents(payment.principal_amount)! + extraCents;
    const interestCents = toCents(payment.interest_amount)!;
    const header = {
      transaction_date: date,
      description: `Loan payment #${payment.payment_number}: ${loan.loan_name}`,
      reference_number: `LOAN-${loanId}-${payment.payment_number}`,
      transaction_type: 'Loan Payment',
      owner: ownerOf(loanId),
    };
    const lines = paymentLines(loan, principalCents, interestCents);
    const { id: transaction_id, reopenedYears } = await postEntry(client, { companyId, userId, header, lines });
    // The planned principal_amount is left alone and the extra is stored beside it, since taking
    // the payment back adds the two up again. The remaining balance is replaced by the one after
    // the extra.
    await client.query(
      `UPDATE loan_amortization SET is_paid = TRUE, paid_date = $2, extra_principal = $3, remaining_balance = $4,
         transaction_id = $5
       WHERE id = $1`,
      [payment.id, date, centsToDecimal(extraCents), centsToDecimal(owedCents), transaction_id],
    );
    // Without an extra the later rows are still right and stay. With one they are planned anew
    // from the next number on, so the row just paid is kept; if nothing is owed any more, no later
    // rows are left.
    if (extraCents > 0) await writeSchedule(client, companyId, loan, payment.payment_number + 1, owedCents);
    await setBalance(client, loanId, owedCents);
    auditChange(client, companyId, actor, 'loan', loanId, 'payment', `${header.description} recorded`);
    const [principal, interest] = [centsToNumber(principalCents), centsToNumber(interestCents)];
    return { principal, interest, transaction_id, reopenedYears };
  });
}

/** Refuses any payment but the first one that isn't paid. */
async function findNextPayment(client: Transaction, loanId: number, number: number | null): Promise<LoanPayment> {
  // Brings the asked row and the first unpaid one, which are the same row when the right payment
  // is asked for. A number of null equals no row in SQL, so it ends as not found. Once everything
  // is paid, the subquery gives null and just the asked row can come.
  const { rows } = await client.query<LoanPayment>(
    `SELECT * FROM loan_amortization
     WHERE loan_id = $1 AND (payment_number = $2 OR payment_number = (
       SELECT min(payment_number) FROM loan_amortization WHERE loan_id = $1 AND NOT is_paid
     )) ORDER BY payment_number`,
    [loanId, number],
  );
  const asked = rows.find((payment) => payment.payment_number === number);
  if (!asked) throw notFound(missingPayment);
  // Must be checked before the order: a paid row has a lower number than the first unpaid one, so
  // it stands first in rows and would pass the next check.
  if (asked.is_paid) throw badRequest(`Payment #${number} is recorded already`);
  // If 2 is asked for while 1 is unpaid, the rows are 1 and 2, and the first of them is named in
  // the refusal.
  if (rows[0] !== asked) throw badRequest(`Payment #${rows[0]!.payment_number} comes first`);
  return asked;
}

/**
 * Debits the debt and the interest and credits the account that pays with their sum, so the entry
 * balances: 810.66 + 50 against 860.66.
 */
function paymentLines(loan: LoanRow, principalCents: number, interestCents: number): EntryLine[] {
  const { liability_account_id: liability, interest_expense_account_id: expense, payment_account_id: paidFrom } = loan;
  // The interest account is needed just when there is interest, so a loan at 0 percent can do
  // without it.
  if (!liability || !paidFrom || (!expense && interestCents > 0))
    throw badRequest('Choose the accounts of this loan first: for the debt, its interest and the payments');
  const lines: [accountId: number | null, memo: string, cents: number][] = [
    [liability, 'Principal', principalCents],
    [expense, 'Interest', interestCents],
  ];
  // Lines of zero are left out. That is also why the account can't be null after the filter: an
  // interest account may be missing when the interest is 0, and then its line is gone.
  return [
    ...lines
      .filter(([, , cents]) => cents > 0)
      .map(([accountId, memo, cents]) => ({ account_id: accountId!, debit: centsToDecimal(cents), memo })),
    { account_id: paidFrom, credit: centsToDecimal(principalCents + interestCents), memo: loan.loan_name },
  ];
}

/** Takes the last payment back: its entry goes, and the schedule is as it was before. */
export function takeBackLoanPayment(
  { companyId, actor }: Author,
  loanId: number,
  number: number,
): Promise<{ reopenedYears: ReopenedYear[] }> {
  // Reverses recordLoanPayment in one transaction: the entry is deleted, the balance raised, and
  // the schedule planned again from the number that is taken back.
  return journalTransaction(async (client) => {
    const loan = await holdRecord<LoanRow>(client, 'loans', companyId, loanId, undefined, missingLoan);
    // Payments are recorded in order, so the paid row with the highest number is the last one.
    const { rows } = await client.query<LoanPayment>(
      'SELECT * FROM loan_amortization WHERE loan_id = $1 AND is_paid ORDER BY payment_number DESC LIMIT 1',
      [loanId],
    );
    const [payment] = rows;
    // With no paid row at all, payment is undefined and differs from any number, so this one check
    // covers both refusals.
    if (payment?.payment_number !== number)
      throw badRequest(
        payment
          ? `Only the last payment, #${payment.payment_number}, can be taken back`
          : 'No payment of this loan is recorded',
      );
    const summary = `Loan payment #${number} taken back: ${loan.loan_name}`;
    const change = { type: 'loan', ids: [loanId], action: 'update', summary };
    // The link to the entry is null if the entry has gone by another way, as the foreign key then
    // clears it. There is nothing to delete in that case, and no year is reopened.
    const reopenedYears = await auditPostings(client, companyId, actor, change, async () =>
      payment.transaction_id === null
        ? []
        : deleteTransaction(payment.transaction_id, companyId, { owner: ownerOf(loanId), client }),
    );
    // Read from the row before writeSchedule deletes it. After an extra of 4,000 this is 814.71 +
    // 4,000 = 4,814.71, and a balance of 4,374.63 goes back to 9,189.34.
    const paidCents = toCents(payment.principal_amount)! + toCents(payment.extra_principal)!;
    const owedCents = toCents(loan.current_balance)! + paidCents;
    // Starts at the number itself, so the paid row is replaced by an unpaid one, and the earlier
    // payments keep theirs.
    await writeSchedule(client, companyId, loan, number, owedCents);
    await setBalance(client, loanId, owedCents);
    return { reopenedYears };
  });
}

/** A loan of which nothing is owed any more is paid off, and active again when a payment is taken back. */
async function setBalance(client: Transaction, loanId: number, owedCents: number): Promise<void> {
  // The balance arrives as text, so the cast makes '0.00' compare equal to 0. In the CASE, status
  // is still the value from before the update; a status such as 'inactive' is kept as long as
  // something is owed.
  await client.query(
    `UPDATE loans SET current_balance = $2, updated_at = now(), status = CASE
       WHEN $2::numeric = 0 THEN 'paid_off' WHEN status = 'paid_off' THEN 'active' ELSE status END
     WHERE id = $1`,
    [loanId, centsToDecimal(owedCents)],
  );
}
