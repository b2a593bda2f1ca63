// A first estimate of a client's income tax, kept as it was when somebody first looked at that year.
import { centsToDecimal, centsToNumber, multiplyCents, sumCents, toCents } from '../../../frame/common/money.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import type { TaxPlan } from '../../common/workspace.ts';

/**
 * Amounts are decimal text here and pass through cents before readTaxPlan hands them out as
 * numbers. Columns may be null, for which readTaxPlan has a fallback each.
 */
interface PlanRow {
  taxable_income: string | null;
  estimated_tax: string | null;
  total_deductions: string | null;
  effective_rate: string | null;
  deductions: TaxPlan['deductions'] | null;
  projections: object | null;
}

/**
 * In percent. The estimate divides it by 100 to compute the tax, but stores it undivided as the
 * effective rate.
 */
const taxRate = 21;

/**
 * Finding and, if need be, creating the plan share one transaction. Calling this can therefore
 * write, although it reads like a plain lookup.
 */
export function readTaxPlan(companyId: number, taxYear: number): Promise<TaxPlan> {
  return transaction(async (client) => {
    const { rows: companies } = await client.query<{ name: string | null }>(
      'SELECT name FROM companies WHERE id = $1',
      [companyId],
    );
    // The accounts are summed only when no plan is stored for that company and year. Once there is
    // a row, later changes in the accounts no longer reach the result.
    const stored = (await findPlan(client, companyId, taxYear)) ?? (await estimate(client, companyId, taxYear));
    // The rate takes the same way as the amounts: 21 becomes 2100 hundredths and then 21 again.
    // Null counts as 0.
    const numberOf = (amount: string | null) => centsToNumber(toCents(amount) ?? 0);
    return {
      companyName: companies[0]?.name || 'Unknown Company',
      taxEstimates: {
        taxableIncome: numberOf(stored.taxable_income),
        estimatedTax: numberOf(stored.estimated_tax),
        totalDeductions: numberOf(stored.total_deductions),
        effectiveRate: numberOf(stored.effective_rate),
      },
      deductions: stored.deductions ?? [],
      projections: stored.projections ?? {},
    };
  });
}

async function findPlan(client: Transaction, companyId: number, taxYear: number): Promise<PlanRow | undefined> {
  const { rows } = await client.query<PlanRow>(
    'SELECT * FROM tax_planning_data WHERE company_id = $1 AND tax_year = $2',
    [companyId, taxYear],
  );
  return rows[0];
}

/** Where two look at the same moment, the first one's figures count. */
async function estimate(client: Transaction, companyId: number, taxYear: number): Promise<PlanRow> {
  const { rows: accounts } = await client.query<{ account_type: string; balance: string }>(
    `SELECT account_type, balance FROM accounts
     WHERE company_id = $1 AND account_type IN ('Income', 'Expense', 'Cost of Goods Sold', 'Other Expense')`,
    [companyId],
  );
  // Whatever the query selects that isn't Income is summed as an expense, so a type added to the
  // SQL list lands on that side unless this test changes too.
  const sumOf = (isIncome: boolean) =>
    sumCents(
      accounts.filter((account) => (account.account_type === 'Income') === isIncome).map(({ balance }) => balance),
    );
  const expenses = sumOf(false);
  // All in cents: an income of 1000.00 and expenses of 400.00 give 100000 - 40000 = 60000, and 21
  // percent of that is 12600, a tax of 126.00.
  const taxable = sumOf(true) - expenses;
  // Only the first line carries a figure; the other two are fixed at 0, so the list adds up to the
  // expenses stored as total_deductions.
  const deductions = [
    { name: 'Business Expenses', amount: centsToNumber(expenses) },
    { name: 'Depreciation', amount: 0 },
    { name: 'Retirement Contributions', amount: 0 },
  ];
  await client.query(
    `INSERT INTO tax_planning_data (company_id, tax_year, taxable_income, estimated_tax, effective_rate, total_deductions, deductions)
     VALUES ($1, $2, $3, $4, $5, $6, $7) ON CONFLICT (company_id, tax_year) DO NOTHING`,
    [
      companyId,
      taxYear,
      centsToDecimal(taxable),
      centsToDecimal(multiplyCents(taxable, taxRate / 100)),
      taxable > 0 ? taxRate : 0,
      centsToDecimal(expenses),
      JSON.stringify(deductions),
    ],
  );
  // Read again instead of using RETURNING, because DO NOTHING returns no row on a conflict. A row
  // exists by now, either this one or the one it collided with; seeing the latter needs an
  // isolation level that shows rows committed since the transaction began.
  return (await findPlan(client, companyId, taxYear))!;
}
