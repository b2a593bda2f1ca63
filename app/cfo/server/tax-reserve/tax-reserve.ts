// Has enough been set aside for income tax? An estimate from the company's own income statement, for planning.
import { centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import type { IncomeStatement } from '../../../reports/common/statements.ts';
import { effectiveRate, type InstallmentSchedule, installmentSchedule } from '../../common/tax-reserve/installments.ts';
import {
  type AccountOption,
  ENTITY_LABELS,
  type Installment,
  type NoTaxReserve,
  type TaxEstimate,
  type TaxReserveSettings,
} from '../../common/tax-reserve/tax-reserve.ts';
import { isIncomeTaxName } from '../covenants/account-roles.ts';
import type { ReportSources } from '../report-sources.ts';
import { loadSettings, readTaxedCompany } from './tax-settings.ts';

const disclaimer =
  'An estimate for planning, and not tax advice. Actual tax depends on deductions, credits and rules that are not modelled here.';

/**
 * Reads the settings, the income statement and two ledger accounts, then does the sums in whole
 * cents and converts them only in the result. `asOf` has to be a valid ISO date, since it is
 * parsed and compared as text further down.
 */
export async function computeTaxReserve(
  companyId: number,
  asOf: string,
  sources: Pick<ReportSources, 'incomeStatement'>,
): Promise<TaxEstimate | NoTaxReserve> {
  const company = await readTaxedCompany(database, companyId);
  const settings = await loadSettings(database, companyId, company);
  const { entity_type: type } = settings;
  const common = { settings, entity_type: type, entity_label: ENTITY_LABELS[type], as_of: asOf, disclaimer };
  // Leaves before any statement or ledger is read, because a nonprofit gets an explanation and no
  // figures.
  if (type === 'nonprofit')
    return {
      ...common,
      applicable: false,
      explanation:
        'Tax-exempt organisations pay no income tax on what they do for their purpose. Income from an unrelated business is taxed all the same: ask your adviser about Form 990-T.',
    };
  const year = fiscalYearContaining(asOf, company.fiscal_year_end);
  const statement = await sources.incomeStatement({ dateFrom: year.start, dateTo: asOf });
  // Null when no account was chosen or the id isn't one of this company's. The estimate still
  // works then, with no payments or a reserve of zero.
  const payments = await readAccount(database, companyId, settings.estimated_payments_account_id);
  const reserve = await readAccount(database, companyId, settings.reserve_account_id);
  const schedule = installmentSchedule(type, year);
  const thisYear = payments ? await paymentsByDay(database, payments.id, year.start, asOf) : [];
  // Payments in the fiscal year but before `paidFrom` belong to the tax year before. They don't
  // count as cover and are reported apart: with 3300 paid on 15 January and 100 the day after,
  // only the 100 counts.
  const paid = thisYear.filter(({ date }) => date >= schedule.paidFrom);
  const reserveCents = reserve ? await balanceAt(database, reserve.id, asOf) : 0;

  const rate = effectiveRate(settings);
  const addedBack = incomeTaxIn(statement, payments);
  // Profit before income tax: a net income of 47,000 after 3000 of booked tax gives 50,000.
  const profit = toCents(statement.totals.netIncome)! + addedBack;
  // Both counts include their first and last day, so `daysElapsed` is 1 on the first day of the
  // year and the division below never meets a zero.
  const [daysElapsed, daysInYear] = [daysBetween(year.start, asOf), daysBetween(year.start, year.end)];
  // A loss owes nothing: it is raised to zero here and can't produce negative tax.
  const taxOn = (cents: number) => Math.round((Math.max(0, cents) * rate.rate) / 100);
  const toDate = taxOn(profit);
  // Assumes that the rest of the year earns at the same daily pace. The profit is scaled before
  // the tax is rounded, so rounding happens once: 50,000 after 182 of 365 days gives 20,054.95 at
  // 20%.
  const fullYear = taxOn((profit * daysInYear) / daysElapsed);
  const sumOf = (payments: readonly Payment[]) => payments.reduce((sum, { cents }) => sum + cents, 0);
  const paidCents = sumOf(paid);
  // Money set aside and money already paid count alike. The gaps are this sum less the tax, so a
  // negative gap is what is lacking: 7000 against 10,000 gives -3000.
  const covered = reserveCents + paidCents;
  const required = requiredPayment(settings, fullYear);
  return {
    ...common,
    applicable: true,
    owed_by: type === 'c_corp' ? 'company' : 'owners',
    fiscal_year: { start: year.start, end: year.end, days_elapsed: daysElapsed, days_in_year: daysInYear },
    basis: statement.accountingMethod,
    rate,
    net_income: statement.totals.netIncome,
    income_tax_added_back: centsToNumber(addedBack),
    pre_tax_profit: centsToNumber(profit),
    tax_to_date: centsToNumber(toDate),
    tax_full_year: centsToNumber(fullYear),
    reserve_account: reserve,
    reserve_balance: centsToNumber(reserveCents),
    payments_account: payments,
    payments: paid.map(({ date, cents }) => ({ date, amount: centsToNumber(cents) })),
    payments_total: centsToNumber(paidCents),
    paid_for_year_before: centsToNumber(sumOf(thisYear) - paidCents),
    covered: centsToNumber(covered),
    gap: centsToNumber(covered - toDate),
    full_year_gap: centsToNumber(covered - fullYear),
    required_annual_payment: centsToNumber(required.cents),
    required_how: required.how,
    installments: installmentRows(schedule, required.cents, paid, asOf),
  };
}

/**
 * The added 1 counts both ends: from 1 January to 1 January is one day, to 1 July 182.
 */
const daysBetween = (from: string, to: string) => Temporal.PlainDate.from(from).until(to).days + 1;

/** Tax isn't estimated on a profit that tax has lowered already. */
function incomeTaxIn(statement: IncomeStatement, payments: AccountOption | null): number {
  const { expenses, otherExpenses, costOfGoodsSold } = statement;
  // An account counts if its name says income tax or if it is the chosen payments account. One
  // filter tests both, so an account that meets both is added once.
  return [expenses, otherExpenses, costOfGoodsSold]
    .flat()
    .filter(({ id, accountName }) => isIncomeTaxName(accountName) || (id !== null && id === payments?.id))
    .reduce((cents, { periodActivity }) => cents + toCents(periodActivity)!, 0);
}

/** What keeps clear of penalties: a part of this year's tax, or as much as last year's. */
function requiredPayment(
  { entity_type: type, safe_harbor_prior_year_tax: lastYear }: TaxReserveSettings,
  fullYear: number,
): { cents: number; how: string } {
  // The first figure is the share of this year's tax, the second that of last year's. For owners,
  // 90% of 20,054.95 is about 18,049 and 110% of 12,000 is 13,200, so 13,200 is required.
  const [ofThisYear, ofLastYear] = type === 'c_corp' ? [100, 100] : [90, 110];
  const current = shareCents(fullYear, ofThisYear, 100);
  const currentHow = `${ofThisYear}% of the full-year estimate`;
  // Null means that last year's tax wasn't entered. Zero is a real answer and goes on to the
  // comparison, where it can bring the requirement down to zero.
  if (lastYear === null)
    return { cents: current, how: `${currentHow}. Enter last year’s tax, and the smaller one counts.` };
  const prior = shareCents(toCents(lastYear)!, ofLastYear, 100);
  return prior < current
    ? { cents: prior, how: `${ofLastYear}% of last year’s tax, which is less than ${currentHow}.` }
    : { cents: current, how: `${currentHow}, which is no more than ${ofLastYear}% of last year’s tax.` };
}

/**
 * The total paid on one day. Dates are ISO text, so comparing them as strings follows the
 * calendar.
 */
interface Payment {
  date: string;
  cents: number;
}

const soonDays = 30;

/** What was paid after the third date counts for the last instalment. */
function installmentRows(
  { dates }: InstallmentSchedule,
  required: number,
  payments: readonly Payment[],
  asOf: string,
): Installment[] {
  // Carried from one instalment to the next, so `dates` must run from the first quarter to the
  // last.
  let paidSoFar = 0;
  return dates.map(({ quarter, nominal, due }, index) => {
    const after = dates[index - 1]?.due ?? '';
    // Each payment falls to one instalment: after the previous due date, up to and including its
    // own. One made on 15 April counts for the first, one on 16 April for the second.
    const paid = payments
      .filter(({ date }) => after < date && (date <= due || quarter === 4))
      .reduce((sum, { cents }) => sum + cents, 0);
    paidSoFar += paid;
    // The share due up to this quarter. A row's own amount is the difference between two such
    // shares, so rounding in one quarter is made up in the next and the rows add up to the whole.
    const suggested = shareCents(required, quarter, 4);
    const days = Temporal.PlainDate.from(asOf).until(due).days;
    // Judged on running totals: paying too much early covers later dates, and a late payment
    // doesn't change the row it missed. An unpaid instalment is already short on its due date,
    // when `days` is 0.
    const isMet = paidSoFar >= suggested;
    return {
      ...{ quarter, label: `Q${quarter}`, due_date: due, nominal_due_date: nominal },
      moved_for_weekend_or_holiday: due !== nominal,
      suggested: centsToNumber(suggested - shareCents(required, quarter - 1, 4)),
      suggested_cumulative: centsToNumber(suggested),
      paid: centsToNumber(paid),
      paid_cumulative: centsToNumber(paidSoFar),
      gap_cumulative: centsToNumber(paidSoFar - suggested),
      status: isMet ? 'met' : days <= 0 ? 'short' : days <= soonDays ? 'due_soon' : 'upcoming',
      days_until_due: days,
    };
  });
}

/**
 * The company is part of the condition, so another company's account id finds nothing. A null id
 * finds nothing either, because SQL equality with null is never true.
 */
async function readAccount(client: Runner, companyId: number, id: number | null): Promise<AccountOption | null> {
  const { rows } = await client.query<AccountOption>(
    `SELECT id, concat_ws(' ', account_number, account_name) AS name, account_type AS type
     FROM accounts WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  return rows[0] ?? null;
}

/**
 * Sums from the first entry and not from the start of the year, as savings carry over. Debits
 * raise the balance, and an account without entries gives zero.
 */
async function balanceAt(client: Runner, accountId: number, day: string): Promise<number> {
  const { rows } = await client.query<{ balance: string }>(
    `SELECT COALESCE(sum(debit - credit), 0) AS balance FROM transaction_entries
     WHERE account_id = $1 AND transaction_date <= $2`,
    [accountId, day],
  );
  return toCents(rows[0]!.balance)!;
}

/** Only debits: credits are tax that was accrued or applied. What was taken back was no payment. */
async function paymentsByDay(client: Runner, accountId: number, from: string, to: string): Promise<Payment[]> {
  // One row a day, in date order, with both ends of the range included. COALESCE is needed because
  // NOT IN yields null for a null type, which would drop ordinary entries that have none. Opening
  // and closing entries move balances without paying any tax.
  const { rows } = await client.query<{ date: string; amount: string }>(
    `SELECT line.transaction_date AS date, sum(debit) AS amount
     FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id
     WHERE account_id = $1 AND line.transaction_date BETWEEN $2 AND $3 AND debit > 0 AND NOT is_voided
       AND COALESCE(transaction_type, '') NOT IN ('Opening Balance', 'Year-End Close')
     GROUP BY line.transaction_date ORDER BY line.transaction_date`,
    [accountId, from, to],
  );
  return rows.map(({ date, amount }) => ({ date, cents: toCents(amount)! }));
}
