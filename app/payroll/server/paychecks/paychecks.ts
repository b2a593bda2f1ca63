// Paychecks that are written here: the payroll run of one employee, drawn on a bank account. Nothing is worked out but the
// net pay.
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { SavedPaycheck } from '../../common/paychecks.ts';
import { missingEmployee } from '../employees/employees.ts';
import { isPayableSql } from '../runs/pay-accounts.ts';
import { type PayKey, paycheckKeys, payLines } from '../runs/pay-lines.ts';
import { postPayrollRun } from '../runs/payroll-run.ts';
import { netOf, type PayAmount } from '../runs/run-entry.ts';
import { refuseSameRun } from '../runs/same-run.ts';
import { buildPaystubLines } from './paystubs.ts';

/**
 * A paycheck as readPaycheck leaves it: amounts in cents with the gross first, and a net that is
 * never negative. A null account means that the body named none.
 */
interface Paycheck {
  employeeId: number;
  payDate: string;
  amounts: PayAmount[];
  netCents: number;
  wages: number | null;
  taxes: number | null;
  bank: number | null;
  checkNumber: string | null;
  printLater: boolean;
}

/**
 * The body is read and refused before postOnce is called; what needs the database is checked
 * inside it, on its client. Employee, accounts and repeats all come before postPayrollRun, so
 * nothing is posted for a paycheck that one of them refuses.
 */
export function writePaycheck(author: Author, body: unknown): Promise<SavedPaycheck> {
  const { companyId } = author;
  const paycheck = readPaycheck(body);
  // Only a real true counts; the text "true" does not.
  const allowsSameRun = fieldsOf(body).allow_same_run === true;
  return postOnce(companyId, body, async (client) => {
    const employeeName = await readName(client, companyId, paycheck.employeeId);
    await requireAccounts(client, companyId, paycheck);
    const { payDate, amounts, netCents, wages, taxes, bank } = paycheck;
    // With a net of zero there is no check, so the entry gets no number and is not left for the
    // printer, even if the body asks for both.
    const isPaid = netCents > 0;
    // Splitting the text keeps time zones out of it: 2026-01-09 becomes 01/09/2026.
    const [year, month, day] = payDate.split('-');
    const memo = `Paycheck of ${month}/${day}/${year}`;
    // A paycheck is a payroll run with a single employee, so it goes the way of every run, as a
    // list of one.
    const employees = [{ employeeId: paycheck.employeeId, employeeName, amounts, netCents }];
    await refuseSameRun(client, companyId, employees, payDate, allowsSameRun);
    const { id, transactionId, lineIds, reopenedYears } = await postPayrollRun(client, author, {
      employees,
      paymentDate: payDate,
      entry: {
        transaction_type: 'Check',
        description: memo,
        reference_number: isPaid ? paycheck.checkNumber : null,
        print_later: isPaid && paycheck.printLater,
        entity_type: 'employee',
        entity_id: paycheck.employeeId,
      },
      accounts: { wages, taxes, paid: bank },
      keepsDetail: true,
    });
    // The stub is built from stored rows, so this has to follow the posting and use the same
    // client, which already sees them. The detail kept by keepsDetail is what its lines are made
    // from. Without a payment splitLines is undefined, and the answer's check becomes null.
    const [splitLines] = isPaid ? await buildPaystubLines(client, companyId, lineIds) : [];
    const check = splitLines && {
      date: payDate,
      payee: employeeName,
      amount: centsToDecimal(netCents),
      memo,
      checkNumber: paycheck.checkNumber,
      splitLines,
    };
    return { id, transaction_id: transactionId, reopenedYears, check: check ?? null };
  });
}

function readPaycheck(body: unknown): Paycheck {
  const fields = fieldsOf(body);
  const employeeId = readId(fields.employee_id);
  if (employeeId === null) throw badRequest('Choose the employee');
  if (!validateDate(fields.pay_date, todayLocal())) throw badRequest('A valid pay date is required');
  const gross = readCents(fields.gross);
  if (gross === null || gross <= 0) throw badRequest('Enter the gross pay');
  const lines = Array.isArray(fields.lines) ? fields.lines.map(readLine) : [];
  // Lines of zero are dropped here and never stored. The gross goes first, and the stub and the
  // stored detail keep that order.
  const amounts: PayAmount[] = [{ key: 'gross', cents: gross }, ...lines.filter(({ cents }) => cents !== 0)];
  // For 1000 gross with 250 withheld this is 100000 - 25000 = 75000 cents; the employer's lines
  // don't lower it. Exactly zero is allowed.
  const netCents = netOf(amounts);
  if (netCents < 0) throw badRequest('More is withheld than the gross pay');
  const bank = readReference(fields.bank_account_id);
  // The bank account may be missing only when nothing is paid out.
  if (netCents > 0 && bank === null) throw badRequest('Choose the bank account that the paycheck is drawn on');
  // A paycheck left for the printer is saved without a check number, even if one was typed.
  const printLater = fields.print_later === true;
  return {
    employeeId,
    payDate: String(fields.pay_date).slice(0, 10),
    amounts,
    netCents,
    wages: readReference(fields.wage_account_id),
    taxes: readReference(fields.tax_expense_account_id),
    bank,
    checkNumber: printLater ? null : readText(fields.check_number),
    printLater,
  };
}

/**
 * Only the key decides what a line is; a kind sent along with it is not read.
 */
function readLine(line: unknown): PayAmount {
  const { key: given, label: givenLabel, amount, account_id } = fieldsOf(line);
  const key = [...paycheckKeys, 'other' as const].find((each) => each === given);
  if (!key) throw badRequest('A line of the paycheck is of an unknown kind');
  // Only an 'other' line can be named by the user. The rest keep their fixed label, whatever was
  // sent.
  const label = key === 'other' ? (readText(givenLabel) ?? payLines.other.label) : payLines[key].label;
  // A field left empty is zero, but text that is no amount reads as null and is refused. 14.5
  // becomes 1450.
  const cents = isEmptyField(amount) ? 0 : readCents(amount);
  if (cents === null || cents < 0) throw badRequest(`${label} must be an amount of 0 or more`);
  return { key: key satisfies PayKey, cents, label, accountId: readReference(account_id) };
}

async function readName(client: Runner, companyId: number, employeeId: number): Promise<string> {
  // A key share keeps the employee from being deleted while the paycheck is written.
  const { rows } = await client.query<{ name: string }>(
    `SELECT concat_ws(' ', first_name, last_name) AS name FROM employees
     WHERE id = $1 AND company_id = $2 FOR KEY SHARE`,
    [employeeId, companyId],
  );
  // An employee of another company is not found either, and gets the same answer as an unknown id.
  if (rows[0]) return rows[0].name;
  throw notFound(missingEmployee);
}

/** Withholdings are owed to somebody, and a check is drawn on a bank account. The expense accounts are the run's to check. */
async function requireAccounts(client: Transaction, companyId: number, { amounts, bank }: Paycheck): Promise<void> {
  // The gross has no accountId and a line may have null; both are dropped, as there is no choice
  // to check.
  const payableIds = amounts.map(({ accountId }) => accountId ?? null).filter((id) => id !== null);
  const { rows } = await client.query<{ id: number; is_payable: boolean; is_bank: boolean }>(
    `SELECT id, ${isPayableSql} AS is_payable, account_type = 'Bank' OR is_bank_account IS TRUE AS is_bank
     FROM accounts account WHERE company_id = $1 AND id = ANY ($2)`,
    [companyId, [...payableIds, bank ?? 0]],
  );
  // The query returns this company's accounts only, so an id from another company fails just like
  // an account of the wrong type.
  const isKnown = (id: number, kind: 'is_payable' | 'is_bank') => rows.some((row) => row.id === id && row[kind]);
  // A null bank can pass here, because readPaycheck has already asked for one wherever there is
  // something to pay.
  if (bank !== null && !isKnown(bank, 'is_bank')) throw badRequest('The paycheck must be drawn on a bank account');
  for (const { accountId, label } of amounts) {
    if (typeof accountId === 'number' && !isKnown(accountId, 'is_payable'))
      throw badRequest(`${label} must go to a liability account`);
  }
}
